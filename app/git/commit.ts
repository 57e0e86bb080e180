/** Begins a repository, and keeps in it what the person has made. */
import { lstat, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { GitAnswer, GitRepository, SecretFile } from "../bridge/workspace-records.ts";
import { looksSecret } from "../common/looks-secret.ts";
import { failure, refusal } from "./failures.ts";
import { ensureGitignore, ensureIgnoredSecrets, LINKED } from "./gitignore.ts";
import { runGit } from "./run-git.ts";
import { gitStatus, ownRepository } from "./status.ts";

const MAX_READ = 1_000_000;
/** A command line holds only so many names. */
const NAMES_AT_ONCE = 500;
/** A first commit may hold gigabytes, and a hook may run all tests of a project. */
const LONG = { timeoutMs: 600_000 };
const LINK_TO_REPOSITORY = "160000";

/** The files that look like a credential, by their names or by what they hold now. */
export async function findSecrets(dir: string, files: readonly string[]): Promise<SecretFile[]> {
  const found: SecretFile[] = [];
  for (const path of files) {
    const file = path.replaceAll("\\", "/");
    const reason = looksSecret(file) ?? looksSecret("", await smallText(join(dir, path)));
    if (reason) found.push({ file, reason });
  }
  return found;
}

/** Null for whatever is no file, too large, or can't be read: there is nothing in it to leak. */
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
  // An older Git doesn't know how to name the first branch.
  if (made.code !== 0 && !made.missing) made = await runGit(dir, ["init"]);
  if (made.code !== 0) return failure("init", made);
  return withIgnored("init", async () => ({ ok: true, already: false, gitignoreAdded: await ensureGitignore(dir) }));
}

/** Does what writes the `.gitignore`, which may be closed to us. */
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

/** How what is staged differs from `base`: a commit or a tree, the last commit where there is none. */
async function stagedFiles(dir: string, base: string[]): Promise<Staged[] | GitAnswer> {
  const options = "diff --cached --raw -z -M --no-abbrev --no-ext-diff --ignore-submodules=none".split(" ");
  const listed = await runGit(dir, [...options, ...base]);
  if (listed.code !== 0) return failure("commit", listed);
  const fields = listed.stdout.split("\0");
  const files: Staged[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [from = "", to = "", , , kind = ""] = fields[at]!.slice(1).split(" ");
    // What got another name is listed with both.
    if (/^[RC]/.test(kind)) at++;
    files.push({ path: fields[at + 1]!, from, to });
  }
  return files;
}

/** Makes files again what they are in `base`, the last commit by itself. Gives whether Git did so. */
export async function unstage(dir: string, files: readonly string[], base: string[] = [], settings: string[] = []) {
  let isDone = true;
  for (let at = 0; at < files.length; at += NAMES_AT_ONCE) {
    const names = files.slice(at, at + NAMES_AT_ONCE);
    const { code } = await runGit(dir, [...settings, "--literal-pathspecs", "reset", "-q", ...base, "--", ...names]);
    isDone &&= code === 0;
  }
  return isDone;
}

/** The tree that Git itself makes of both sides of a merge, and whether it left the marks of a conflict in a file there. */
type Merge = { tree: string; hasMarks: (file: string) => boolean };

async function mergedByGit(dir: string): Promise<Merge> {
  const options = "merge-tree --write-tree --allow-unrelated-histories --name-only --no-messages -z".split(" ");
  const merged = await runGit(dir, [...options, "HEAD", "MERGE_HEAD"], LONG);
  // An older Git can't do it again. It has kept the tree, but not where the marks are.
  if (merged.code !== 0 && merged.code !== 1) return { tree: "AUTO_MERGE", hasMarks: () => true };
  const [tree = "", ...open] = merged.stdout.split("\0");
  return { tree, hasMarks: (file) => open.includes(file) };
}

/** Those of the staged files that the project ignores by now. */
async function ignoredAmong(dir: string, files: readonly string[]): Promise<Set<string>> {
  const ignored = new Set<string>();
  const list = ["--literal-pathspecs", ..."ls-files --cached --ignored --exclude-standard -z --".split(" ")];
  for (let at = 0; at < files.length; at += NAMES_AT_ONCE) {
    const { stdout } = await runGit(dir, [...list, ...files.slice(at, at + NAMES_AT_ONCE)]);
    for (const name of stdout.split("\0")) ignored.add(name);
  }
  return ignored;
}

/** Folders with a repository of their own, of which only a link would be kept. */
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

/** Files in conflict that nobody has settled yet. In a text whose marks are gone, somebody has, until they are there again. */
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

/** Who commits in this repository; null when these are no name and address. */
export function readIdentity(name: unknown, email: unknown): Identity | null {
  const isName = typeof name === "string" && /^[^\s<>-][^<>\r\n]{0,99}$/.test(name);
  const isEmail = typeof email === "string" && /^[^\s<>@-][^\s<>@]*@[^\s<>@]+$/.test(email);
  return isName && isEmail ? { name, email } : null;
}

/** Commits everything but what looks like a secret. `identity` is who does it, when Git didn't know. */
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
  // In a merge, only what Git's own would not give is the person's, and whatever is left out stays as both sides together have it.
  const base = merge ? [merge.tree] : [];
  const staged = await stagedFiles(dir, base);
  if (!Array.isArray(staged)) return staged;

  const repositories = await lostRepositories(dir, staged);
  if (repositories.length) {
    await unstage(dir, repositories, base);
    return refuseRepositories(repositories);
  }

  // What is taken out of the repository leaks nothing.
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
  // Git's own failures end otherwise, and a hook may print anything.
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
