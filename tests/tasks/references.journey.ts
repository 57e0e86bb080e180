import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { launchForAda } from "../accounts.ts";
import { startGitHub } from "../github-server.ts";
import { answer } from "../launch.ts";
import { newTask, openPageOf } from "../new-task.ts";

test("the agent reads another repository after the person has allowed the download", async () => {
  const github = await startGitHub();
  github.commit("acme/web", { "src/login.ts": "export const attempts = 3;\n", "README.md": "# Web\n" });
  vi.stubEnv("GIT_CONFIG_GLOBAL", github.settings);
  const { model, app } = await launchForAda();
  const { page, home } = app;

  const { id, folder } = await newTask(page, "Notes");
  const call = (tool: string, args: object) => ({ name: `velmo_reference_${tool}`, args: { directory: folder, ...args } });
  model.say(
    { calls: [call("read", { directory: "/usr" }), call("read", { directory: home })] },
    { calls: [call("add", { repo: "https://github.com/acme/web", ref: "main" })] },
    {
      calls: [call("read", { repo: "acme/web", path: "src/login.ts" }), call("search", { repo: "acme/web", pattern: "att.*3" })],
    },
    { text: "It allows three attempts." },
  );
  const box = await openPageOf(page, id);
  await box.fill("Make the login like the one of acme/web");
  await box.press("Enter");

  const question = page.getByRole("region", { name: "Fetch acme/web@main from GitHub as a reference?" });
  await question.getByText("outside your project").waitFor({ timeout: 60_000 });
  expect(github.requests).toEqual([]);
  await answer(question.getByRole("button", { name: "Fetch", exact: true }));
  await page.getByText("It allows three attempts.").waitFor({ timeout: 60_000 });

  const [first, ...others] = model.work();
  expect(first!.tools).toEqual(expect.arrayContaining(["add", "read", "search"].map((name) => `velmo_reference_${name}`)));
  expect(others.map(({ results }) => results)).toEqual([
    ["/usr", home].map((dir) => expect.stringContaining(`${dir} is not a folder chosen in Velmo.`)),
    [expect.stringMatching(/^Fetched and attached acme\/web@main [\s\S]*\nTop level:\nsrc\/\nREADME\.md$/)],
    ["acme/web@main: src/login.ts\n1: export const attempts = 3;", "src/login.ts:1:export const attempts = 3;"],
  ]);
  expect(existsSync(join(home, "config/Velmo Test/references/acme__web/main/README.md"))).toBe(true);
  expect(readdirSync(folder)).toEqual([]);
});
