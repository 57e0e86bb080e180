/*
 * Runs repository creation against a fake `gh` found through PATH, whose stored values steer its
 * answers and whose recorded calls show the command line.
 */
import { tmpdir } from "node:os";
import { expect, test, vi } from "vitest";
import { makeGh } from "../../tests/github-sign-in.ts";
import { createGithubRepo } from "./create-repository.ts";

test("a repository is private by default, gets a valid name, and needs a signed-in account", async () => {
  const gh = makeGh();
  vi.stubEnv("PATH", gh.path);
  const dir = tmpdir();
  expect(await createGithubRepo(dir, "tea")).toMatchObject({ ok: false, category: "auth" });
  gh.set("account", "ada");
  // Spaces are trimmed, then " & " and "!" each become one hyphen. Cutting the outer hyphens from
  // "--Tea-cake-" leaves "Tea-cake".
  const made = await createGithubRepo(dir, " --Tea & cake! ");
  expect(made).toEqual({ ok: true, repo: "Tea-cake", url: "https://github.com/ada/Tea-cake" });
  expect(gh.read("calls")).toContain(`repo create Tea-cake --private --source ${dir} --remote origin\n`);
  expect(await createGithubRepo(dir, "taken")).toMatchObject({ ok: false, category: "exists" });
  expect(await createGithubRepo(dir, "✨")).toMatchObject({ repo: "velmo-project" });
});
