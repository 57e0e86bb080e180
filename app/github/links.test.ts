/*
 * Checks which remote addresses count as github.com repositories and which page URLs follow from a
 * repository, a branch and a commit.
 */
import { expect, test } from "vitest";
import { githubPages, parseGithubRemote } from "./links.ts";

const SHOP = { owner: "ada", repo: "tea.shop" };
test.each([
  ["https://github.com/ada/tea.shop", SHOP],
  ["https://ghp_secret@GitHub.com/ada/tea.shop.git/", SHOP],
  ["ssh://git@github.com:22/ada/tea.shop.git", SHOP],
  [" git@github.com:ada/tea.shop.git\n", SHOP],
  ["https://gist.github.com/ada/tea", null],
  ["https://github.com.example/ada/tea", null],
  ["https://example.com/@github.com/ada/tea", null],
  ["https://github.com/ada/tea/issues", null],
  ["git@github.com:-ada/tea", null],
  ["https://github.com/ada/tea.", null],
  [undefined, null],
])("%s leads to %o", (remote, repository) => {
  expect(parseGithubRemote(remote)).toEqual(repository);
});

test("pages of a branch or a commit are left out without one", () => {
  const sha = "0123456789abcdef0123456789abcdef01234567";
  // The space makes this an impossible branch name, so the pages that need a branch are dropped.
  expect(githubPages(SHOP, { branch: "new/tea & cake#1", sha })).not.toHaveProperty("compare");
  // Each part between slashes is encoded by itself, which keeps the slash while "&" becomes %26
  // and "#" becomes %23.
  expect(githubPages(SHOP, { branch: "new/tea&cake#1", sha })).toEqual({
    repo: "https://github.com/ada/tea.shop",
    branches: "https://github.com/ada/tea.shop/branches",
    pulls: "https://github.com/ada/tea.shop/pulls",
    commits: "https://github.com/ada/tea.shop/commits/new/tea%26cake%231",
    branch: "https://github.com/ada/tea.shop/tree/new/tea%26cake%231",
    compare: "https://github.com/ada/tea.shop/compare/new/tea%26cake%231?expand=1",
    commit: `https://github.com/ada/tea.shop/commit/${sha}`,
  });
  // Neither value is usable: ".." can't occur in a branch name and "HEAD" isn't a hexadecimal
  // hash.
  const { commits, branch, commit } = githubPages(SHOP, { branch: "a..b", sha: "HEAD" });
  expect([commits, branch, commit]).toEqual(["https://github.com/ada/tea.shop/commits", undefined, undefined]);
});
