/*
 * Takes one temporary repository through a series of states with the real `git` and checks the
 * answer after each. Every step builds on the remotes, settings and commits left by the earlier
 * ones, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { githubPagesFor } from "./repository-pages.ts";

test("a folder's pages follow its remotes, its branch and its last commit", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-pages-"));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  // Passed with each command, so that the commit works on a machine where Git has no identity
  // configured.
  const who = ["-c", "user.name=Ada", "-c", "user.email=ada@example.com"];
  const git = (...args: string[]) => execFileSync("git", [...who, ...args], { cwd: dir, encoding: "utf8", stdio: "pipe" }).trim();
  const refused = (message: string) => ({ ok: false, message });
  expect(await githubPagesFor(dir)).toEqual(refused("This folder is not a Git repository."));
  git("init", "-q", "-b", "new/tea");
  expect(await githubPagesFor(dir)).toEqual(refused("This repository has no remote."));
  git("remote", "add", "backup", "https://example.com/ada/tea.git");
  expect(await githubPagesFor(dir)).toEqual(refused("The remote is not a github.com repository."));

  // "origin" now takes precedence over "backup". Its address is read as configured, so "gh:" isn't
  // expanded and no GitHub repository is recognised.
  git("remote", "add", "origin", "gh:ada/tea");
  git("config", "url.git@github.com:.insteadOf", "gh:");
  expect(await githubPagesFor(dir)).toMatchObject({ ok: false });
  git("remote", "set-url", "origin", "https://github.com/ada/tea.git");
  // The opposite case: Git would now fetch from the mirror path, yet the pages still follow the
  // configured github.com address.
  git("config", "url./srv/mirror/.insteadOf", "https://github.com/");
  const repo = "https://github.com/ada/tea";
  // Before the first commit the branch already has a name, but HEAD leads to no hash.
  const empty = await githubPagesFor(dir);
  expect(empty).toMatchObject({ ok: true, remote: "origin", branch: "new/tea", pages: { repo, branch: `${repo}/tree/new/tea` } });
  expect(empty).not.toHaveProperty("pages.commit");
  git("commit", "-q", "--allow-empty", "-m", "Tea");
  const sha = git("rev-parse", "HEAD");
  // Detaching keeps the commit but leaves no current branch, so `commits` falls back to the
  // address without one.
  git("switch", "-q", "--detach");
  const detached = await githubPagesFor(dir);
  expect(detached).toMatchObject({ sha, pages: { commit: `${repo}/commit/${sha}`, commits: `${repo}/commits` } });
  expect(detached).not.toHaveProperty("branch");
});
