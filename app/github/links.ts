/** What a remote address of Git says about GitHub, and the web pages of a repository there. */
import type { GithubPageName, GithubPages } from "../bridge/workspace-records.ts";

/** Other hosts lay their pages out in other ways, subdomains of this one included. */
export const GITHUB = "github.com";

/** As the agent may name them. */
export const GITHUB_PAGE_NAMES: readonly GithubPageName[] = [
  "repo",
  "commit",
  "commits",
  "branch",
  "branches",
  "pulls",
  "compare",
];

export type GithubRepository = { owner: string; repo: string };

const REMOTE =
  /^(?:https?:\/\/(?:[^/@\s]*@)?|ssh:\/\/(?:[^/@\s]*@)?|[^/@\s]+@)github\.com(?::\d+)?[/:]([^/\s]+)\/([^/\s]+?)(?:\.git)?\/?$/i;
const NAME = /^(?:_|[a-z\d](?:[\w.-]{0,98}[\w-])?)$/i;

/** The repository that a remote address leads to; null for anything that isn't one at GitHub. */
export function parseGithubRemote(remote: unknown): GithubRepository | null {
  const [, owner = "", repo = ""] = REMOTE.exec(typeof remote === "string" ? remote.trim() : "") ?? [];
  return NAME.test(owner) && NAME.test(repo) ? { owner, repo } : null;
}

/** The addresses of a repository's pages; those that need a branch or a commit are missing without one. */
export function githubPages(
  { owner, repo }: GithubRepository,
  { branch = "", sha = "" }: { branch?: string | undefined; sha?: string | undefined } = {},
): GithubPages {
  const base = `https://${GITHUB}/${owner}/${repo}`;
  const named = /^[^\s~^:?*[\\]+$/.test(branch) && !branch.includes("..");
  const path = named && branch.split("/").map(encodeURIComponent).join("/");
  return {
    repo: base,
    branches: `${base}/branches`,
    pulls: `${base}/pulls`,
    commits: path ? `${base}/commits/${path}` : `${base}/commits`,
    ...(path && { branch: `${base}/tree/${path}`, compare: `${base}/compare/${path}?expand=1` }),
    ...(/^[\da-f]{7,40}$/i.test(sha) && { commit: `${base}/commit/${sha}` }),
  };
}
