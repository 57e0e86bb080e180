/** Sets remotes, pushes and pulls. */
import type { GitAnswer } from "../bridge/workspace-records.ts";
import { defaultRemote } from "../common/default-remote.ts";
import { currentBranch, NO_HOOKS } from "./branches.ts";
import { failure, redactUrl, refusal } from "./failures.ts";
import { runGit } from "./run-git.ts";
import { gitStatus, ownRepository } from "./status.ts";

/** Timeout in ms without any output. A slow transfer may take hours in total. */
const OUTPUT_TIMEOUT = { quietMs: 120_000 };

const REMOTE_URLS = [
  /^https?:\/\/[\w.-]+(?::\d+)?\/[\w./~-]+$/i,
  /^git@[\w.-]+:[\w./~-]+$/,
  /^ssh:\/\/[\w.@:][\w.@:-]*\/[\w./~-]+$/,
  /^file:\/\/\/?.+$/,
];
export const validRemoteUrl = (url: string) => REMOTE_URLS.some((form) => form.test(url.trim()));

type RemoteOptions = { name?: string; replace?: boolean };

export async function gitSetRemote(
  dir: string,
  address: unknown,
  { name = "origin", replace = false }: RemoteOptions = {},
): Promise<GitAnswer> {
  const url = typeof address === "string" ? address.trim() : "";
  if (!validRemoteUrl(url)) {
    return refusal("remote", "invalid-url", "That does not look like a Git remote URL (https://…, git@…, or file://…).");
  }
  const status = await ownRepository(dir, "remote");
  if (!status.ok) return status;
  const present = await runGit(dir, ["remote", "get-url", name]);
  const current = present.code === 0 ? present.stdout.trim() : null;
  if (current === url) return { ok: true, already: true };
  if (current !== null && !replace) {
    const shown = redactUrl(current);
    return { ...refusal("remote", "remote-exists", `The remote "${name}" already points to ${shown}.`), current: shown };
  }
  const set = await runGit(dir, ["remote", current === null ? "add" : "set-url", name, url]);
  if (set.code !== 0) return failure("remote", set);
  return { ok: true, ...(current !== null && { replaced: true }) };
}

/** What a push uploads. `address` lists all push URLs of the remote, joined with " and ". */
export type PushPlan = { branch: string; remote: string; address: string };

export async function planPush(dir: string): Promise<(PushPlan & { ok: true }) | (GitAnswer & { ok: false })> {
  const status = await ownRepository(dir, "push", { mayBeNested: true });
  if (!status.ok) return status;
  const remote = defaultRemote(status.remotes)?.name;
  if (!remote) return refusal("push", "no-remote", "Add a remote (GitHub repository) before pushing.");
  const addresses = await runGit(dir, ["remote", "get-url", "--push", "--all", remote]);
  if (addresses.code !== 0) return failure("push", addresses);
  if (!status.lastCommit) return refusal("push", "no-commits", "Commit something before pushing.");
  const branch = await currentBranch(dir);
  if (!branch) return refusal("push", "unknown", "Your last commits are on no branch. Choose “New branch…” first, then push.");
  const address = redactUrl(addresses.stdout.trim().split("\n").join(" and "));
  return { ok: true, branch, remote, address };
}

/** Pushes exactly this branch, even if another one is checked out by now. */
export async function gitPush(dir: string, branch: string, remote = "origin"): Promise<GitAnswer> {
  const named = `refs/heads/${branch}`;
  const upstream = await runGit(dir, ["for-each-ref", "--format=%(upstream)", named]);
  const tracks = upstream.stdout.trim() ? [] : ["-u"];
  const pushed = await runGit(dir, ["push", "--progress", ...tracks, remote, `${named}:${named}`], OUTPUT_TIMEOUT);
  if (pushed.code !== 0) return failure("push", pushed);
  const status = await gitStatus(dir);
  return {
    ok: true,
    branch,
    remote,
    upToDate: /Everything up-to-date/i.test(pushed.stderr),
    ahead: status.ok && status.repo ? status.ahead : 0,
    message: `Pushed ${branch} to ${remote}.`,
  };
}

/**
 * Returns the branch to pull from: the upstream, or else the branch of the same name on the default remote. Null with a detached HEAD or no
 * remote.
 */
async function sourceOf(dir: string): Promise<{ remote: string; branch: string; tracks: boolean } | null> {
  const branch = (await runGit(dir, ["symbolic-ref", "-q", "HEAD"])).stdout.trim();
  if (!branch) return null;
  const format = "--format=%(upstream:remotename)%00%(upstream:remoteref)";
  const [remote, tracked] = (await runGit(dir, ["for-each-ref", format, branch])).stdout.trim().split("\0");
  if (remote && tracked) return { remote, branch: tracked, tracks: true };
  const names = (await runGit(dir, ["remote"])).stdout.split("\n").filter(Boolean);
  const first = defaultRemote(names.map((name) => ({ name })));
  return first ? { remote: first.name, branch, tracks: false } : null;
}

/**
 * Fetches, then fast-forwards the branch; never creates a merge commit. `whyNot` returns why the folder's files may not change now, or
 * null. It is called after the fetch, right before files change.
 */
export async function gitPull(dir: string, whyNot: () => string | null = () => null): Promise<GitAnswer> {
  const status = await ownRepository(dir, "pull");
  if (!status.ok) return status;
  const noUpstream = refusal("pull", "no-upstream", "Push once first so this branch tracks the remote.");
  const source = await sourceOf(dir);
  if (!source) return noUpstream;
  const fetched = await runGit(dir, ["fetch", "--progress", source.remote, source.branch], OUTPUT_TIMEOUT);
  if (/couldn't find remote ref/i.test(fetched.stderr)) return noUpstream;
  if (fetched.code !== 0) return failure("pull", fetched);
  const busy = whyNot();
  if (busy) return refusal("pull", "busy", busy);
  // In a branch without commits, `git merge` would overwrite ignored files. `switch` doesn't.
  const bring = status.lastCommit ? ["merge", "--ff-only"] : [...NO_HOOKS, "switch", "-C", status.branch ?? "main"];
  const merged = await runGit(dir, [...bring, "--no-overwrite-ignore", "FETCH_HEAD"], { timeoutMs: null });
  if (merged.code !== 0) return failure("pull", merged);
  if (!source.tracks)
    await runGit(dir, ["branch", `--set-upstream-to=${source.remote}/${source.branch.replace("refs/heads/", "")}`]);
  const upToDate = /Already up to date/i.test(merged.stdout);
  return { ok: true, upToDate, message: upToDate ? "Already up to date." : "Pulled the latest changes." };
}
