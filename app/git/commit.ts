/** Creates repositories and commits the person's files, without secrets. */
import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { GitAnswer, GitRepository, SecretFile } from "../bridge/workspace-records.ts";
import { isKeynote } from "../common/keynote.ts";
import { looksSecret } from "../common/looks-secret.ts";
import { failure, refusal } from "./failures.ts";
import { ensureGitignore, ensureIgnoredSecrets, LINKED } from "./gitignore.ts";
import { runGit } from "./run-git.ts";
import { gitStatus, ownRepository } from "./status.ts";

const MAX_READ = 1_000_000;
/** Maximum number of file names per command: the length of a command line is limited. */
const NAMES_AT_ONCE = 500;
/** Timeout in ms. A first commit may hold gigabytes, and a hook may run all tests of a project. */
const LONG = { timeoutMs: 600_000 };
const LINK_TO_REPOSITORY = "160000";

/** Returns the files that look like a credential, by name or by current content. */
export async function findSecrets(dir: string, files: readonly string[]): Promise<SecretFile[]> {
  const found: SecretFile[] = [];
  for (const path of files) {
    const file = path.replaceAll("\\", "/");
    const byName = isKeynote(join(dir, path)) ? null : looksSecret(file);
    const reason = byName ?? looksSecret("", await smallText(join(dir, path)));
    if (reason) found.push({ file, reason });
  }
  return found;
}

/** Returns null for a folder, a link, a file above `MAX_READ` bytes, or an unreadable file. */
async function smallText(file: string): Promise<string | null> {
  try {
    const about = await lstat(file);
    return about.isFile() && about.size <= MAX_READ ? await readFile(file, "utf8") : null;
  } catch {
    return null;
  }
}

export async function gitInit(dir: string): Promise<GitAnswer> {
  const status = await gitStatus(dir);
  if (!status.ok) return { ...status, action: "init" };
  if (status.repo && !status.nested) return { ok: true, already: true };
  let made = await runGit(dir, ["init", "-b", "main"]);
  // Git before 2.28 doesn't know `-b`.
  if (made.code !== 0 && !made.missing) made = await runGit(dir, ["init"]);
  if (made.code !== 0) return failure("init", made);
  return withIgnored("init", async () => ({ ok: true, already: false, gitignoreAdded: await ensureGitignore(dir) }));
}

/** Turns an error of `work` into a failed result. `work` reads or writes `.gitignore`, for which permission may be missing. */
async function withIgnored<Answer>(action: string, work: () => Promise<Answer>): Promise<Answer | GitAnswer> {
  try {
    return await work();
  } catch (error) {
    const detail = (error as Error).message;
    const message = "The file .gitignore can’t be read or written, and without it secrets could get into the repository.";
    return { ...refusal(action, "permission", detail === LINKED ? LINKED : message), detail };
  }
}

type Staged = { path: string; from: string; to: string };

/** Lists the differences between the index and `base` (a commit or a tree; by default HEAD). */
async function stagedFiles(dir: string, base: string[]): Promise<Staged[] | GitAnswer> {
  const options = "diff --cached --raw -z -M --no-abbrev --no-ext-diff --ignore-submodules=none".split(" ");
  const listed = await runGit(dir, [...options, ...base]);
  if (listed.code !== 0) return failure("commit", listed);
  const fields = listed.stdout.split("\0");
  const files: Staged[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [from = "", to = "", , , kind = ""] = fields[at]!.slice(1).split(" ");
    // Renamed and copied files are listed with both paths: old, then new.
    if (/^[RC]/.test(kind)) at++;
    files.push({ path: fields[at + 1]!, from, to });
  }
  return files;
}

/** Resets files in the index to `base` (by default HEAD). Returns whether Git succeeded. */
export async function unstage(dir: string, files: readonly string[], base: string[] = [], settings: string[] = []) {
  let isDone = true;
  for (let at = 0; at < files.length; at += NAMES_AT_ONCE) {
    const names = files.slice(at, at + NAMES_AT_ONCE);
    const { code } = await runGit(dir, [...settings, "--literal-pathspecs", "reset", "-q", ...base, "--", ...names]);
    isDone &&= code === 0;
  }
  return isDone;
}

/** The tree that `git merge-tree` creates from both sides. `hasMarks`: whether a file of this tree contains conflict markers. */
type Merge = { tree: string; hasMarks: (file: string) => boolean };

async function mergedByGit(dir: string): Promise<Merge> {
  const options = "merge-tree --write-tree --allow-unrelated-histories --name-only --no-messages -z".split(" ");
  const merged = await runGit(dir, [...options, "HEAD", "MERGE_HEAD"], LONG);
  // Git before 2.38 can't repeat the merge. AUTO_MERGE is the tree it stored, without a list of conflicts.
  if (merged.code !== 0 && merged.code !== 1) return { tree: "AUTO_MERGE", hasMarks: () => true };
  const [tree = "", ...open] = merged.stdout.split("\0");
  return { tree, hasMarks: (file) => open.includes(file) };
}

/** Returns the staged files that `.gitignore` excludes by now. */
async function ignoredAmong(dir: string, files: readonly string[]): Promise<Set<string>> {
  const ignored = new Set<string>();
  const list = ["--literal-pathspecs", ..."ls-files --cached --ignored --exclude-standard -z --".split(" ")];
  for (let at = 0; at < files.length; at += NAMES_AT_ONCE) {
    const { stdout } = await runGit(dir, [...list, ...files.slice(at, at + NAMES_AT_ONCE)]);
    for (const name of stdout.split("\0")) ignored.add(name);
  }
  return ignored;
}

/** Returns folders that contain a repository and aren't submodules. A commit would store only a link to them, without their files. */
async function lostRepositories(dir: string, staged: readonly Staged[]): Promise<string[]> {
  const links = staged.filter(({ from, to }) => to === LINK_TO_REPOSITORY && from !== LINK_TO_REPOSITORY);
  if (!links.length) return [];
  const known = await runGit(dir, [..."config --file .gitmodules --null --get-regexp".split(" "), "\\.path$"]);
  const paths = new Set(known.stdout.split("\0").map((entry) => entry.slice(entry.indexOf("\n") + 1)));
  return links.map(({ path }) => path).filter((path) => !paths.has(path));
}

function refuseRepositories(names: readonly string[]) {
  const why = `${names.join(", ")} has a Git repository of its own, so its files would be missing here.`;
  return refusal("commit", "nested", `Not committed: ${why} Ask the agent to make it a part of this one.`);
}

const MARKS = /^(?:<{7}|>{7}) /m;

/** Returns files with unresolved conflicts. A text without conflict markers counts as resolved, even if Git lists the file as unmerged. */
async function openConflicts(dir: string, { files }: GitRepository, merge: Merge | null): Promise<string[]> {
  const open: string[] = [];
  for (const { path, code } of files) {
    if (code === "DD") continue;
    if (code.includes("U") || code === "AA") {
      const text = code === "UU" || code === "AA" ? await smallText(join(dir, path)) : null;
      if (text === null || text.includes("\0") || MARKS.test(text)) open.push(path);
    } else if (merge?.hasMarks(path) && MARKS.test((await smallText(join(dir, path))) ?? "")) open.push(path);
  }
  return open;
}

export type Identity = { name: string; email: string };

/** Returns the author for commits in this repository, or null if the name or the email address is invalid. */
export function readIdentity(name: unknown, email: unknown): Identity | null {
  const isName = typeof name === "string" && /^[^\s<>-][^<>\r\n]{0,99}$/.test(name);
  const isEmail = typeof email === "string" && /^[^\s<>@-][^\s<>@]*@[^\s<>@]+$/.test(email);
  return isName && isEmail ? { name, email } : null;
}

/**
 * Commits all changes. Leaves out secrets that `.gitignore` excludes, and fails if any other file looks like a secret. `identity` is stored
 * as the repository's author, for when Git has none.
 */
export async function gitCommit(dir: string, message: unknown, identity: Identity | null = null): Promise<GitAnswer> {
  const text = (typeof message === "string" && message.trim()) || "Update project";
  const status = await ownRepository(dir, "commit");
  if (!status.ok) return status;
  const merges = status.underWay === "merge";
  if (status.clean && !merges) return { ok: true, noop: true, message: "Nothing to commit." };
  const merge = merges ? await mergedByGit(dir) : null;
  const conflicts = await openConflicts(dir, status, merge);
  if (conflicts.length) {
    return { ...refusal("commit", "conflict", "Resolve the merge conflicts first."), detail: conflicts.join("\n") };
  }
  return withIgnored("commit", async () => {
    await ensureIgnoredSecrets(dir, status.lastCommit === null);
    const onNoBranch = status.lastCommit !== null && (await isDetached(dir));
    return commitAll(dir, text, { identity, onNoBranch, merge });
  });
}

export const isDetached = async (dir: string) => (await runGit(dir, ["symbolic-ref", "-q", "HEAD"])).code === 1;

type How = { identity: Identity | null; onNoBranch: boolean; merge: Merge | null };

async function commitAll(dir: string, message: string, { identity, onNoBranch, merge }: How): Promise<GitAnswer> {
  const added = await runGit(dir, ["add", "-A"], LONG);
  const empty = /'(.+?)\/?' does not have a commit checked out/.exec(added.stderr)?.[1];
  if (empty) return refuseRepositories([empty]);
  if (added.code !== 0) return failure("commit", added);
  // In a merge, the files are compared with Git's own merge result: only the differences are the person's work. Excluded files keep the
  // merged version.
  const base = merge ? [merge.tree] : [];
  const staged = await stagedFiles(dir, base);
  if (!Array.isArray(staged)) return staged;

  const repositories = await lostRepositories(dir, staged);
  if (repositories.length) {
    await unstage(dir, repositories, base);
    return refuseRepositories(repositories);
  }

  // A deleted file can't leak a secret.
  const kept = staged.filter(({ to }) => !/^0+$/.test(to)).map(({ path }) => path);
  const secrets = await findSecrets(dir, kept);
  const names = secrets.map(({ file }) => file);
  const torn = names.filter((name) => merge?.hasMarks(name));
  if (torn.length) {
    const why = `${torn.join(", ")} looks like a secret, and a merge isn’t finished yet.`;
    return refusal("commit", "secrets", `Not committed: ${why} Ask the agent to finish it.`);
  }
  const ignored = names.length ? await ignoredAmong(dir, names) : new Set<string>();
  await unstage(dir, names, base);
  const refused = secrets.filter(({ file }) => !ignored.has(file));
  if (refused.length) {
    const files = refused.map(({ file }) => file).join(", ");
    const message = `Not committed: ${refused.length} file(s) look like secrets (${files}). Add them to .gitignore or remove the keys.`;
    return { ...refusal("commit", "secrets", message), secrets: refused };
  }
  const leftOut = names.length ? ` Left out, since it looks like a secret: ${names.join(", ")}.` : "";
  const files = staged.length - names.length;
  if (!files && !merge) return { ok: true, noop: true, message: `Nothing to commit.${leftOut}` };

  if (identity) {
    await runGit(dir, ["config", "user.name", identity.name]);
    await runGit(dir, ["config", "user.email", identity.email]);
  }
  const committed = await runGit(dir, ["commit", "-m", message], LONG);
  // `git commit` exits with 1 if a hook rejects the commit, and with 128 for Git's own errors. The hook's output can be anything.
  if (committed.code === 1) {
    const why = "Not committed: the project’s own check (a Git hook) turned it down.";
    return { ...failure("commit", committed), category: "unknown", message: why };
  }
  if (committed.code !== 0) return failure("commit", committed);
  const { stdout } = await runGit(dir, ["log", "-1", "--format=%h", "--no-show-signature"]);
  const where = onNoBranch ? " It is on no branch yet: choose “New branch…” to keep it." : "";
  const done = merge ? "The merge is finished." : `Committed ${files} file(s).`;
  return { ok: true, sha: stdout.trim(), files, message: `${done}${leftOut}${where}` };
}
