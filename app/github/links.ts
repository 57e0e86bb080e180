/** Parses GitHub remotes and builds URLs of a repository's pages. */
import type { GithubPageName, GithubPages } from "../bridge/workspace-records.ts";

/** Only this host: GitHub Enterprise servers and subdomains have other URLs. */
export const GITHUB = "github.com";

/** Page names that the agent may use. */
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

/** Parses a remote URL. Returns null if it isn't a repository on github.com. */
export function parseGithubRemote(remote: unknown): GithubRepository | null {
  const [, owner = "", repo = ""] = REMOTE.exec(typeof remote === "string" ? remote.trim() : "") ?? [];
  return NAME.test(owner) && NAME.test(repo) ? { owner, repo } : null;
}

/** Returns the URLs of a repository's pages. Pages that need a branch or a commit are left out without one. */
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
