import type { GithubPagesAnswer } from "../bridge/workspace-records.ts";
import { currentBranch } from "../git/branches.ts";
import { failure } from "../git/failures.ts";
import { readGit } from "../git/run-git.ts";
import { GITHUB, githubPages, parseGithubRemote } from "./links.ts";

/** Returns the GitHub pages of the repository that contains the folder. */
export async function githubPagesFor(dir: string): Promise<GithubPagesAnswer> {
  /** Returns Git's output, or undefined if the command failed. */
  const ask = async (...args: string[]) => {
    const { code, stdout } = await readGit(dir, args);
    return code === 0 ? stdout.trim() : undefined;
  };
  const listed = await readGit(dir, ["remote"]);
  if (listed.code !== 0) {
    const { category, message = "" } = failure("remote", listed);
    return { ok: false, message: category === "not-repo" ? "This folder is not a Git repository." : message };
  }
  const remotes = listed.stdout.split("\n").filter(Boolean);
  const remote = remotes.includes("origin") ? "origin" : remotes[0];
  if (!remote) return { ok: false, message: "This repository has no remote." };
  const [address, branch, sha] = await Promise.all([
    // The URL as configured. `git remote get-url` would apply `insteadOf`, which may replace github.com with a mirror.
    ask("config", "--get", `remote.${remote}.url`),
    currentBranch(dir),
    ask("rev-parse", "--verify", "-q", "HEAD"),
  ]);
  const repository = parseGithubRemote(address);
  if (!repository) return { ok: false, message: `The remote is not a ${GITHUB} repository.` };
  return { ok: true, remote, ...(branch && { branch }), ...(sha && { sha }), pages: githubPages(repository, { branch, sha }) };
}
