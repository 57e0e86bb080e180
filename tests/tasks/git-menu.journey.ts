/** The Git menu of a task, on a computer where Git hasn't been configured. */
import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { launchForAda } from "../accounts.ts";
import { freePort, goTo, until } from "../launch.ts";
import { newTask } from "../new-task.ts";

// One project goes through the whole test, so each step needs the state that the one before it
// left: repository, commit, remote, push, branch, rejected commit, merge, and a push that is
// retried.
test("a new project is committed, connected and pushed, and failures are explained", async () => {
  const remote = mkdtempSync(join(tmpdir(), "velmo-remote-"));
  execFileSync("git", ["init", "-q", "--bare", "-b", "main", remote]);
  // With useConfigOnly, git refuses to guess an identity from the user and host name, so the first
  // commit has to ask for a name and an address. The variable is set before the launch, and the
  // git commands of this test inherit it too.
  const settings = join(remote, "settings");
  writeFileSync(settings, "[user]\n\tuseConfigOnly = true\n");
  vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
  const { app } = await launchForAda();
  const { page } = app;
  const { id, folder } = await newTask(page, "Tide clock");
  writeFileSync(join(folder, "clock.txt"), "high water\n");
  await goTo(page, `/local/${id}`);
  await page.getByRole("button", { name: "Show the panel" }).click();

  const menu = page.getByRole("menu");
  // The button is found by the start of its name, which changes during the test, for example from
  // "main" to "tides".
  async function choose(item: string) {
    await page.getByRole("button", { name: /^(?:No Git|main|Git\b|tides)/ }).click();
    await menu.getByRole("menuitem", { name: item }).click();
  }
  async function say(label: string, text: string) {
    const box = page.getByRole("textbox", { name: label });
    await box.fill(text);
    await box.press("Enter");
  }
  const told = (text: string | RegExp, timeout = 30_000) =>
    page.getByRole("region", { name: "Notifications" }).getByText(text).waitFor({ timeout });

  await choose("Start a Git repository");
  await told("Git repository created.");
  await choose("Commit changes…");
  const dialog = page.getByRole("dialog", { name: "Commit changes" });
  await dialog.getByText("Commits 2 files").waitFor();
  // The test itself wrote only clock.txt; .gitignore is new as well and counts as the second file.
  expect(await dialog.getByRole("listitem").allTextContents()).toEqual([".gitignore (new)", "clock.txt (new)"]);
  await say("What changed", "The first tide");
  await say("Your name, as others will read it", "Ada");
  await say("Your email address", "ada@example.com");
  await told("Committed 2 file(s).");
  await page.locator("[aria-haspopup=menu]:focus").waitFor();
  // Comparing the whole log shows that there is exactly one commit, under the name that was typed
  // in.
  expect(execFileSync("git", ["log", "--format=%an: %s"], { cwd: folder, encoding: "utf8" })).toBe("Ada: The first tide\n");

  await choose("Connect an existing repository…");
  await say("Repository URL", `file://${remote}`);
  await told("Remote configured.");
  await choose("Push");
  const question = await app.dialog(`Push main to file://${remote}?`);
  await question.getByRole("button", { name: "Push" }).click();
  await told("Pushed main to origin.");

  await choose("New branch…");
  await say("Branch name", "tides");
  await told("On a new branch, tides.");
  writeFileSync(join(folder, "clock.txt"), "low water\n");
  // Git runs a hook only if it is executable, hence the mode. Exit code 1 stops the commit, and
  // the echoed line is what the notification has to contain.
  writeFileSync(join(folder, ".git/hooks/pre-commit"), "#!/bin/sh\necho 'No tide today.'\nexit 1\n", { mode: 0o755 });
  // The count may not be up to date when the menu opens, so a failed look after 3 seconds leads to
  // another click.
  await until(async () => {
    await page.getByRole("button", { name: /^tides/ }).click();
    await menu.getByText("tides · 1 change").waitFor({ timeout: 3_000 });
  });
  // The loop leaves the menu open, so the item is clicked directly instead of through `choose`.
  await menu.getByRole("menuitem", { name: "Commit changes…" }).click();
  await say("What changed", "Low water");
  await told("No tide today.");

  // The commit message is restored, and a merge can be finished without other changes.
  await choose("Commit changes…");
  const message = page.getByRole("textbox", { name: "What changed" });
  await until(async () => expect(await message.inputValue()).toBe("Low water"));
  await message.press("Escape");
  // The hook would stop the next commit as well.
  rmSync(join(folder, ".git/hooks/pre-commit"));
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder });
  git("commit", "-qam", "Low water");
  git("switch", "-q", "main");
  // main has not moved since tides branched off, so git would only fast-forward without --no-ff.
  // The "ours" strategy keeps main's files as they are, and --no-commit leaves a merge to finish
  // with no changed file.
  git("merge", "-q", "--no-ff", "--no-commit", "-s", "ours", "tides");
  await until(async () => {
    await page.getByRole("button", { name: /^main/ }).click();
    await menu.getByText("main · merge not finished").waitFor({ timeout: 3_000 });
  });
  await menu.getByRole("menuitem", { name: "Commit changes…" }).click();
  await say("What changed", "Both tides");
  await told("The merge is finished.");

  // Nothing listens on this port yet, so the first push fails and has to be queued.
  const port = await freePort();
  git("remote", "set-url", "origin", `git://127.0.0.1:${port}/`);
  await choose("Push");
  await (await app.dialog(/^Push main to git:/)).getByRole("button", { name: "Push" }).click();
  await told(/It will be retried automatically/);
  const daemon = join(execFileSync("git", ["--exec-path"], { encoding: "utf8" }).trim(), "git-daemon");
  // The URL has the path "/", which --base-path maps to the bare repository itself. The daemon
  // refuses pushes unless receive-pack is enabled.
  const options = ["--export-all", "--enable=receive-pack", `--base-path=${remote}`, "--listen=127.0.0.1", `--port=${port}`];
  const server = spawn(daemon, options);
  try {
    // A retry before the server was available delays the next one.
    await told("Pushed main to origin. (retried after reconnect)", 80_000);
  } finally {
    server.kill();
  }
});
