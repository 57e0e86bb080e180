/** Creates a GitHub repository for a folder, with the `gh` command. */
import { failure, refusal } from "../git/failures.ts";
import { runCommand } from "./gh.ts";
import { readGhAccount } from "./gh-account.ts";
import { GITHUB } from "./links.ts";

const ACTION = "create-repo";

/** Returns whether `gh` is installed and signed in. */
export async function githubCli(): Promise<{ installed: boolean; authed: boolean }> {
  const account = await readGhAccount(runCommand);
  return { installed: account !== null, authed: Boolean(account?.signedIn) };
}

/** Replaces characters that GitHub doesn't allow in a repository name. */
export function githubRepoName(name: unknown): string {
  const words = String(name ?? "").trim();
  return (
    words
      .replace(/[^\w.-]+/g, "-")
      .replace(/^-+|-+$/g, "")
      .slice(0, 100) || "velmo-project"
  );
}

/** Creates the repository and adds it as the remote `origin`. Doesn't push. */
export async function createGithubRepo(dir: string, name: string, { visibility = "private" }: { visibility?: string } = {}) {
  const { installed, authed } = await githubCli();
  if (!installed) return refusal(ACTION, "gh-missing", "The GitHub CLI (gh) is not installed.");
  if (!authed) return refusal(ACTION, "auth", "Signing in to GitHub is needed to create the repository.");
  const repo = githubRepoName(name);
  const access = visibility === "public" ? "--public" : "--private";
  const made = await runCommand("gh", ["repo", "create", repo, access, "--source", dir, "--remote", "origin"], {
    dir,
    timeoutMs: 120_000,
    env: { LC_ALL: "C" },
  });
  if (made.code !== 0) return failure(ACTION, made);
  const [url = null] = new RegExp(`https://${GITHUB}/\\S+`).exec(made.stdout) ?? [];
  return { ok: true as const, repo, url };
}
