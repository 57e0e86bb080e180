/** Runs Git in a folder on a server. Hooks are disabled, because the agent may have written them. */
import type { Result } from "../../bridge/records.ts";
import { isSecretFile, looksSecret, SECRET_BY_NAME } from "../../common/looks-secret.ts";
import { servesThisComputer } from "../../common/loopback.ts";
import { refuse } from "../../common/refuse.ts";
import { isPlainConfig } from "../../engine/permissions/git-rules.ts";
import { redactUrl } from "../../git/failures.ts";
import { currentSignal } from "../../tools/call-context.ts";
import SETTINGS from "./git-settings.sh?raw";
import { type Account, MAX_COMMAND_MS, runScript, type ScriptRun } from "./shell-script.ts";

const MAX_CHECKED_DIFF = 4_000_000;
const MAX_OUTPUT = 400_000;
/** Branches that are deployed or shared. */
export const PROTECTED_BRANCH = /^(?:main|master|trunk|production|prod|live|(?:release|deploy)(?:[/-].*)?)$/is;
const GITHUB =
  /^(?:https:\/\/(?:[^@/]+@)?github\.com\/|git@github\.com:|ssh:\/\/git@github\.com\/)([\w.-]+)\/([\w.-]+?)(?:\.git)?\/?$/;

/** Blocks fetching missing objects of a partial clone, for read-only commands. Older versions of Git support only the second variable. */
export const NO_FETCH = "export GIT_NO_LAZY_FETCH=1 GIT_ALLOW_PROTOCOL=none";

export const NAMES_PROGRAMS = "The repository’s settings may name programs that Git runs, such as filters.";

type GitOptions = { input?: string; timeoutMs?: number; maxBytes?: number };

/** Runs Git. `cwd` null: the account's home. */
export function git(session: Account, cwd: string | null, args: readonly string[], options: GitOptions = {}): Promise<ScriptRun> {
  const script = `cd -- "$1" || exit 1
shift
case $1 in status|diff|log|show|rev-parse) ${NO_FETCH} ;; esac
GIT_TERMINAL_PROMPT=0 GIT_OPTIONAL_LOCKS=0 exec git -c core.hooksPath=/dev/null -c core.fsmonitor=false -c diff.ignoreSubmodules=dirty "$@"`;
  const limits = { timeoutMs: MAX_COMMAND_MS, maxBytes: MAX_OUTPUT, signal: currentSignal(), ...options };
  return runScript(session, script, [cwd ?? ".", ...args], limits);
}

/**
 * Whether the repository of one of these folders has settings that name programs, which even `git status` would run. `adds`: also checks
 * the repositories inside, which `git add` enters.
 */
export async function namesPrograms(session: Account, folders: readonly (string | null)[], adds = false): Promise<boolean> {
  const args = [adds ? "add" : "", ...folders.map((folder) => folder ?? ".")];
  const { code, whole, text } = await runScript(session, SETTINGS, args, { timeoutMs: 20_000, maxBytes: MAX_OUTPUT });
  return code !== 0 || !whole || !isPlainConfig(text);
}

/** Names source and target explicitly, so that the repository's settings can't redirect the push. */
export const pushRefspec = (branch: string) => `refs/heads/${branch}:refs/heads/${branch}`;

async function answer(session: Account, cwd: string | null, ...args: string[]): Promise<string | null> {
  const { code, text } = await git(session, cwd, args);
  return code === 0 ? text.trim() : null;
}

/** Returns the current branch, or null for a detached HEAD. */
export async function currentBranch(session: Account, cwd: string | null): Promise<string | null> {
  const name = await answer(session, cwd, "rev-parse", "--abbrev-ref", "HEAD");
  return name === "HEAD" ? null : name;
}

export async function defaultBranch(session: Account, cwd: string | null): Promise<string> {
  const name = await answer(session, cwd, "symbolic-ref", "--short", "refs/remotes/origin/HEAD");
  return name?.startsWith("origin/") ? name.slice("origin/".length) : "main";
}

export const originUrl = (session: Account, cwd: string | null) => answer(session, cwd, "remote", "get-url", "origin");

/** Returns the URLs that a push goes to. There may be several, other than the fetch URL. */
export async function pushAddresses(session: Account, cwd: string | null): Promise<string[]> {
  const addresses = await answer(session, cwd, "remote", "get-url", "--push", "--all", "origin");
  const plain = redactUrl(addresses ?? "").split("\n");
  const found = plain.filter(Boolean);
  return found.length ? found : ["origin"];
}

/** Whether a Git URL leads to another server than the one with these host names. False for a local path. */
export function isElsewhere(address: string, own: readonly string[]): boolean {
  const [, url, short] =
    /^(?:(?:https?|ssh|git):\/\/(?:[^/@]*@)?(\[[^\]]+\]|[^/:]+)|(?:[^/:@]+@)?([^/:]+):(?!:|\/\/))/i.exec(address) ?? [];
  const host = (url ?? short)?.toLowerCase();
  return host !== undefined && !servesThisComputer(host) && !own.includes(host);
}

/** Returns GitHub's page for a new pull request, or null if the repository isn't on GitHub. */
export function githubCompareUrl(remote: string | null, base: string, head: string, title: string): string | null {
  const [, owner, repository] = GITHUB.exec(remote?.trim() ?? "") ?? [];
  if (!owner) return null;
  const query = new URLSearchParams({ expand: "1", ...(title && { title }) });
  const ends = `${encodeURIComponent(base)}...${encodeURIComponent(head)}`;
  return `https://github.com/${owner}/${repository}/compare/${ends}?${query}`;
}

/** Splits a list of names. The last name of a truncated list is dropped, because it may be incomplete. */
const names = (list: string) => list.split("\0").slice(0, -1);
const isWhole = ({ code, whole }: ScriptRun) => code === 0 && whole;

/** `more`: too many files were staged to list all of them. */
type StagedFiles = { files: string[]; more?: boolean };

/** Stages all changes and returns the file names. */
export async function stageAll(session: Account, cwd: string | null): Promise<Result<StagedFiles>> {
  const added = await git(session, cwd, ["add", "-A"]);
  if (added.code !== 0) return refuse(added.error || "git add failed.");
  const staged = await git(session, cwd, ["diff", "--cached", "--name-only", "-z"]);
  if (staged.code !== 0) return refuse("The staged files could not be listed, so nothing was committed.");
  return { ok: true, files: names(staged.text), more: !staged.whole };
}

/**
 * Like `stageAll`, but fails if the changes look like secrets or can't be checked. Everything is then unstaged again, except files that
 * were removed from the index before.
 */
export async function stageChecked(session: Account, cwd: string | null): Promise<Result<StagedFiles>> {
  const removed = await git(session, cwd, "diff --cached --name-only --no-renames --diff-filter=D -z".split(" "));
  const undo = async (why: string) => {
    let { code } = await git(session, cwd, ["reset", "-q"]);
    if (code === 0 && removed.text) {
      const top = await answer(session, cwd, "rev-parse", "--show-toplevel");
      ({ code } = await git(session, top ?? cwd, "update-index -z --force-remove --stdin".split(" "), { input: removed.text }));
    }
    return refuse(`Nothing was committed: ${why}${code === 0 ? "" : " (What was staged could not be put back as it was.)"}`);
  };
  const added = await git(session, cwd, ["add", "-A"]);
  if (added.code !== 0) return refuse(added.error || "git add failed.");
  const staged = await git(session, cwd, ["diff", "--cached", "--name-only", "-z"]);
  if (!isWhole(staged)) return undo("Velmo could not list the staged files to check them for secrets.");
  const files = names(staged.text);
  if (!files.length) return { ok: true, files };
  const kept = await git(session, cwd, ["diff", "--cached", "--name-only", "--diff-filter=d", "-z"]);
  if (!isWhole(kept)) return undo("Velmo could not list the staged files to check them for secrets.");
  // These options override the repository's diff settings, so that the check sees the text as committed.
  const asked = "diff --cached --text --no-color --no-ext-diff --no-textconv -U0 --src-prefix=a/ --dst-prefix=b/".split(" ");
  const diff = await git(session, cwd, ["-c", "core.quotePath=false", ...asked], { maxBytes: MAX_CHECKED_DIFF });
  if (!isWhole(diff)) {
    return undo(
      `the changes are too large for Velmo to check for secrets (over ${MAX_CHECKED_DIFF / 1e6} MB). Commit them in smaller pieces, or ask the user to commit them.`,
    );
  }
  const hits = findSecrets(names(kept.text), diff.text);
  if (!hits.length) return { ok: true, files };
  return undo(`${hits.join("; ")}. Remove the secret (or add the file to .gitignore) first.`);
}

function findSecrets(files: readonly string[], diff: string): string[] {
  const hits = new Map<string, string>();
  const note = (file: string, why: string | null) => why && !hits.has(file) && hits.set(file, `${file}: ${why}`);
  for (const file of files) note(file, isSecretFile(file) ? SECRET_BY_NAME : null);
  for (const section of diff.split(/^diff --git /m).slice(1)) {
    const lines = section.split("\n");
    const hunk = lines.findIndex((line) => line.startsWith("@@"));
    if (hunk < 0) continue;
    const header = lines.slice(0, hunk).find((line) => line.startsWith("+++ ")) ?? "";
    const added = lines.slice(hunk).filter((line) => line.startsWith("+"));
    const text = added.map((line) => line.slice(1)).join("\n");
    note(diffHeaderPath(header.slice(4)), looksSecret("", text));
  }
  return [...hits.values()];
}

/** Returns the path in a `+++` line of a diff. */
export function diffHeaderPath(header: string): string {
  const path = header.replace(/\t$/, "");
  const quoted = /^"(.*)"$/s.exec(path)?.[1];
  const letters: Record<string, string> = { t: "\t", n: "\n" };
  const plain = quoted?.replace(/\\([0-7]{3}|.)/gs, (_all, code: string) =>
    code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (letters[code] ?? code),
  );
  return (plain ?? path).replace(/^b\//, "") || "?";
}
