/** Makes a repository at GitHub for a folder that has none there, through `gh`. */
import { failure, refusal } from "../git/failures.ts";
import { runCommand } from "./gh.ts";
import { readGhAccount } from "./gh-account.ts";
import { GITHUB } from "./links.ts";

const ACTION = "create-repo";

/** Whether `gh` is there and signed in, as far as anybody knows. */
export async function githubCli(): Promise<{ installed: boolean; authed: boolean }> {
  const account = await readGhAccount(runCommand);
  return { installed: account !== null, authed: Boolean(account?.signedIn) };
}

/** A name that GitHub takes. */
export function githubRepoName(name: unknown): string {
  const words = String(name ?? "").trim();
  return (
    words
      .replace(/[^\w.-]+/g, "-")
      .replace(/^-+|-+$/g, "")
      .slice(0, 100) || "velmo-project"
  );
}

/** Nothing is pushed: the folder's repository gets the new one as `origin`. */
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
