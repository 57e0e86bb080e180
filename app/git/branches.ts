import { devNull } from "node:os";
import type { GitAnswer, GitBranches } from "../bridge/workspace-records.ts";
import { isDetached } from "./commit.ts";
import { failure } from "./failures.ts";
import { readGit, runGit } from "./run-git.ts";
import { ownRepository, withoutFilters } from "./status.ts";

/** Disables hooks and the fsmonitor program: switching branches never runs code from the repository. */
export const NO_HOOKS = ["-c", `core.hooksPath=${devNull}`, "-c", "core.fsmonitor=false"];
/** No timeout: an interrupted switch leaves files of two branches. */
const NO_TIMEOUT = { timeoutMs: null };

/** Accepts names that are safe as a command-line argument and in a URL. */
export const validBranchName = (name: unknown): name is string =>
  typeof name === "string" && /^[A-Za-z\d][\w./-]{0,99}$/.test(name) && !/\.\.|\/\/|(?:\/|\.lock|\.)$/.test(name);

/** Config keys of programs that rewrite files. A filter in the person's global settings, such as Git LFS, may run the `lfs.*` programs. */
const FILTERS = "^(filter\\..*\\.(clean|smudge|process)|lfs\\.(extension|customtransfer)\\..*)$";

/**
 * Returns the filter programs that the repository's own settings name, one per line, or "". Git runs them when it writes files. Without
 * them the files may be unusable, so the person decides whether they may run.
 */
export async function ownFilters(dir: string): Promise<string | (GitAnswer & { ok: false })> {
  const named = await readGit(dir, ["config", "--null", "--show-scope", "--get-regexp", FILTERS]);
  // `git config` exits with 1 if nothing matches.
  if (named.code !== 0 && named.code !== 1) return failure("switch", named);
  const entries = named.stdout.matchAll(/(\w+)\0[^\0\n]*\n?([^\0]*)\0/g);
  return [...entries].flatMap(([, scope, program]) => (/^(?:local|worktree)$/.test(scope!) ? [program] : [])).join("\n");
}

const failedWith = (message: string) => ({ ok: false, message }) as const;

/**
 * Returns the name of the checked-out branch, or "" with a detached HEAD. `symbolic-ref` gives the plain name even if a tag has the same
 * name.
 */
export const currentBranch = async (dir: string) =>
  (await readGit(dir, ["symbolic-ref", "-q", "HEAD"])).stdout.trim().replace(/^refs\/heads\//, "");

const isMain = (branch: string) => branch === "main" || branch === "master";

/** Lists `main` or `master` first, then the other branches by last commit, newest first. */
export async function gitBranches(dir: string): Promise<GitBranches | (GitAnswer & { ok: false })> {
  const listed = await readGit(dir, ["for-each-ref", "--sort=-committerdate", "--format=%(refname:lstrip=2)", "refs/heads"]);
  if (listed.code !== 0) return failure("listing branches", listed);
  const names = listed.stdout.split("\n").filter(Boolean);
  const branches = [...names.filter(isMain), ...names.filter((name) => !isMain(name))];
  return { ok: true, current: (await currentBranch(dir)) || null, branches };
}

export async function gitCreateBranch(dir: string, name: unknown): Promise<GitAnswer> {
  if (!validBranchName(name)) {
    return failedWith("A branch name uses letters, numbers and . _ - /, and starts with a letter or number.");
  }
  const status = await ownRepository(dir, "creating the branch");
  if (!status.ok) return status;
  const known = await gitBranches(dir);
  if (known.ok && known.branches.includes(name)) return failedWith(`There is already a branch called ${name}.`);
  // Filters are off: creating a branch writes no files, and Git would only run them to compare files.
  const filters = await withoutFilters(dir);
  if (!Array.isArray(filters)) return failure("creating the branch", filters);
  const made = await runGit(dir, [...NO_HOOKS, ...filters, "switch", "-c", name], NO_TIMEOUT);
  if (made.code !== 0) return failure("creating the branch", made);
  return { ok: true, branch: name, message: `On a new branch, ${name}.` };
}

export async function gitSwitchBranch(dir: string, name: unknown): Promise<GitAnswer> {
  // Existing branches may have names that `validBranchName` rejects. A leading "-" would be read as an option (argument injection).
  if (typeof name !== "string" || !name || name.startsWith("-")) return failedWith("That is not a branch name.");
  const status = await ownRepository(dir, "switch");
  if (!status.ok) return status;
  const known = await gitBranches(dir);
  if (!known.ok) return known;
  if (!known.branches.includes(name)) return failedWith(`There is no branch called ${name}.`);
  if (known.current === name) return { ok: true, branch: name, message: `Already on ${name}.` };
  if ((await isDetached(dir)) && !(await isReferenced(dir))) {
    return failedWith("Git did not switch: your last commits are on no branch and would be lost. Choose “New branch…” first.");
  }
  const changed = await runGit(dir, [...NO_HOOKS, "switch", "--no-overwrite-ignore", name], NO_TIMEOUT);
  if (changed.code === 0) return { ok: true, branch: name, message: `Switched to ${name}.` };
  if (/local changes/i.test(changed.stderr)) {
    const why = `you have uncommitted changes that ${name} would overwrite. Commit them (or set them aside) first, and nothing is lost.`;
    return failedWith(`Git did not switch: ${why}`);
  }
  return failure("switch", changed);
}

/** Returns whether a branch or tag contains HEAD. Otherwise, switching away would lose the commits of a detached HEAD. */
async function isReferenced(dir: string): Promise<boolean> {
  const places = ["refs/heads", "refs/remotes", "refs/tags"];
  const { stdout } = await runGit(dir, ["for-each-ref", "--count=1", "--contains=HEAD", "--format=kept", ...places]);
  return stdout !== "";
}
