import { devNull } from "node:os";
import type { GitAnswer, GitBranches } from "../bridge/workspace-records.ts";
import { isDetached } from "./commit.ts";
import { failure } from "./failures.ts";
import { readGit, runGit } from "./run-git.ts";
import { ownRepository, withoutFilters } from "./status.ts";

/** A change of branch never runs code that the repository carries. */
export const NO_HOOKS = ["-c", `core.hooksPath=${devNull}`, "-c", "core.fsmonitor=false"];
/** A change that is cut off leaves files of two branches. */
const WHOLE = { timeoutMs: null };

/** A name that is one in every command and address. */
export const validBranchName = (name: unknown): name is string =>
  typeof name === "string" && /^[A-Za-z\d][\w./-]{0,99}$/.test(name) && !/\.\.|\/\/|(?:\/|\.lock|\.)$/.test(name);

/** A filter of the person's own may start the latter in its turn. */
const FILTERS = "^(filter\\..*\\.(clean|smudge|process)|lfs\\.(extension|customtransfer)\\..*)$";

/**
 * The programs that files pass through when Git writes them, as far as the folder's own settings name them: "" for none. Without them
 * its files may be of no use, so only the person can say whether they may run.
 */
export async function ownFilters(dir: string): Promise<string | (GitAnswer & { ok: false })> {
  const named = await readGit(dir, ["config", "--null", "--show-scope", "--get-regexp", FILTERS]);
  // It ends with 1 where there are none.
  if (named.code !== 0 && named.code !== 1) return failure("switch", named);
  const entries = named.stdout.matchAll(/(\w+)\0[^\0\n]*\n?([^\0]*)\0/g);
  return [...entries].flatMap(([, scope, program]) => (/^(?:local|worktree)$/.test(scope!) ? [program] : [])).join("\n");
}

const refuse = (message: string) => ({ ok: false, message }) as const;

/** The branch that the folder is on, by its plain name also where a tag is called the same; "" on none. */
export const currentBranch = async (dir: string) =>
  (await readGit(dir, ["symbolic-ref", "-q", "HEAD"])).stdout.trim().replace(/^refs\/heads\//, "");

const isMain = (branch: string) => branch === "main" || branch === "master";

/** The main branch first, then those that somebody worked on last. */
export async function gitBranches(dir: string): Promise<GitBranches | (GitAnswer & { ok: false })> {
  const listed = await readGit(dir, ["for-each-ref", "--sort=-committerdate", "--format=%(refname:lstrip=2)", "refs/heads"]);
  if (listed.code !== 0) return failure("listing branches", listed);
  const names = listed.stdout.split("\n").filter(Boolean);
  const branches = [...names.filter(isMain), ...names.filter((name) => !isMain(name))];
  return { ok: true, current: (await currentBranch(dir)) || null, branches };
}

export async function gitCreateBranch(dir: string, name: unknown): Promise<GitAnswer> {
  if (!validBranchName(name)) {
    return refuse("A branch name uses letters, numbers and . _ - /, and starts with a letter or number.");
  }
  const status = await ownRepository(dir, "creating the branch");
  if (!status.ok) return status;
  const known = await gitBranches(dir);
  if (known.ok && known.branches.includes(name)) return refuse(`There is already a branch called ${name}.`);
  // It writes no file, and would only compare them.
  const filters = await withoutFilters(dir);
  if (!Array.isArray(filters)) return failure("creating the branch", filters);
  const made = await runGit(dir, [...NO_HOOKS, ...filters, "switch", "-c", name], WHOLE);
  if (made.code !== 0) return failure("creating the branch", made);
  return { ok: true, branch: name, message: `On a new branch, ${name}.` };
}

export async function gitSwitchBranch(dir: string, name: unknown): Promise<GitAnswer> {
  // Git may know names that nobody could give here, and takes one that begins so for an option.
  if (typeof name !== "string" || !name || name.startsWith("-")) return refuse("That is not a branch name.");
  const status = await ownRepository(dir, "switch");
  if (!status.ok) return status;
  const known = await gitBranches(dir);
  if (!known.ok) return known;
  if (!known.branches.includes(name)) return refuse(`There is no branch called ${name}.`);
  if (known.current === name) return { ok: true, branch: name, message: `Already on ${name}.` };
  if ((await isDetached(dir)) && !(await isKept(dir))) {
    return refuse("Git did not switch: your last commits are on no branch and would be lost. Choose “New branch…” first.");
  }
  const changed = await runGit(dir, [...NO_HOOKS, "switch", "--no-overwrite-ignore", name], WHOLE);
  if (changed.code === 0) return { ok: true, branch: name, message: `Switched to ${name}.` };
  if (/local changes/i.test(changed.stderr)) {
    const why = `you have uncommitted changes that ${name} would overwrite. Commit them (or set them aside) first, and nothing is lost.`;
    return refuse(`Git did not switch: ${why}`);
  }
  return failure("switch", changed);
}

/** Whether something else than the folder itself still leads to its last commit. */
async function isKept(dir: string): Promise<boolean> {
  const places = ["refs/heads", "refs/remotes", "refs/tags"];
  const { stdout } = await runGit(dir, ["for-each-ref", "--count=1", "--contains=HEAD", "--format=kept", ...places]);
  return stdout !== "";
}
