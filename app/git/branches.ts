import { devNull } from "node:os";
import type { GitAnswer, GitBranches } from "../bridge/workspace-records.ts";
import { isDetached } from "./commit.ts";
import { failure } from "./failures.ts";
import { runGit } from "./run-git.ts";
import { ownRepository } from "./status.ts";

/** A change of branch never runs code that the repository carries. */
export const NO_HOOKS = ["-c", `core.hooksPath=${devNull}`];
/** A change that is cut off leaves files of two branches. */
const WHOLE = { timeoutMs: null };

/** A name that is one in every command and address. */
export const validBranchName = (name: unknown): name is string =>
  typeof name === "string" && /^[A-Za-z\d][\w./-]{0,99}$/.test(name) && !/\.\.|\/\/|(?:\/|\.lock|\.)$/.test(name);

const refuse = (message: string) => ({ ok: false, message }) as const;

export async function gitBranches(dir: string): Promise<GitBranches | (GitAnswer & { ok: false })> {
  const listed = await runGit(dir, ["for-each-ref", "--format=%(refname:short)", "refs/heads"]);
  if (listed.code !== 0) return failure("listing branches", listed);
  const current = await runGit(dir, ["symbolic-ref", "--short", "-q", "HEAD"]);
  const branches = listed.stdout.split("\n").filter(Boolean).sort();
  return { ok: true, current: current.stdout.trim() || null, branches };
}

export async function gitCreateBranch(dir: string, name: unknown): Promise<GitAnswer> {
  if (!validBranchName(name)) {
    return refuse("A branch name uses letters, numbers and . _ - /, and starts with a letter or number.");
  }
  const status = await ownRepository(dir, "creating the branch");
  if (!status.ok) return status;
  const known = await gitBranches(dir);
  if (known.ok && known.branches.includes(name)) return refuse(`There is already a branch called ${name}.`);
  const made = await runGit(dir, [...NO_HOOKS, "switch", "-c", name], WHOLE);
  if (made.code !== 0) return failure("creating the branch", made);
  return { ok: true, branch: name, message: `On a new branch, ${name}.` };
}

export async function gitSwitchBranch(dir: string, name: unknown): Promise<GitAnswer> {
  if (!validBranchName(name)) return refuse("That is not a branch name.");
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
  if (/would be overwritten|overwritten by checkout|local changes/i.test(changed.stderr)) {
    const why = `you have uncommitted changes that ${name} would overwrite. Commit them (or set them aside) first, and nothing is lost.`;
    return refuse(`Git did not switch: ${why}`);
  }
  return refuse(failure("switch", changed).message ?? "");
}

/** Whether something else than the folder itself still leads to its last commit. */
async function isKept(dir: string): Promise<boolean> {
  const places = ["refs/heads", "refs/remotes", "refs/tags"];
  const { stdout } = await runGit(dir, ["for-each-ref", "--count=1", "--contains=HEAD", "--format=kept", ...places]);
  return stdout !== "";
}
