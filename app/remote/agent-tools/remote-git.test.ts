import { expect, test } from "vitest";
import { diffHeaderPath, githubCompareUrl, PROTECTED_BRANCH } from "./remote-git.ts";

test("only GitHub repositories have a compare URL, which never contains credentials", () => {
  const page = (remote: string) => githubCompareUrl(remote, "main", "a/b", "");
  const on = "https://github.com/ada/shop.js/compare/main...a%2Fb?expand=1";
  for (const remote of [
    "https://github.com/ada/shop.js.git",
    "https://ada:token@github.com/ada/shop.js/",
    "git@github.com:ada/shop.js.git",
    "ssh://git@github.com/ada/shop.js",
  ]) {
    expect(page(remote), remote).toBe(on);
  }
  for (const remote of [
    "",
    "https://github.com.example/ada/shop",
    "https://x/github.com/ada/shop",
    "git@github.com:ada/shop/more",
  ]) {
    expect(page(remote), remote).toBeNull();
  }
});

test("recognises protected branches", () => {
  const isProtected = (name: string) => PROTECTED_BRANCH.test(name);
  expect(["main", "Master", "release/2.0", "release-2", "deploy-staging"].every(isProtected)).toBe(true);
  expect(["releases", "mainline", "hotfix", "my/main"].some(isProtected)).toBe(false);
});

test("parses quoted file names in diff headers", () => {
  expect(['"b/a\\tb \\"c\\""', "b/plain name\t", "b/b/x"].map(diffHeaderPath)).toEqual(['a\tb "c"', "plain name", "b/x"]);
});
