/** GitHub rejects a push by the agent: the person signs in with a code, and the agent continues. */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test, vi } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { startGitHub } from "../github-server.ts";
import { makeGh, startCodePages, TOKEN } from "../github-sign-in.ts";
import { answer, goTo, until } from "../launch.ts";
import { newTask } from "../new-task.ts";

/**
 * Exists only in the app's window, so it can be used only inside callbacks given to `evaluate`.
 */
declare const velmoDesktop: VelmoDesktop;

/**
 * These variables are filled once in `beforeAll` and shared by the tests, which therefore depend
 * on the sign-in state that the previous one left.
 */
let git: Awaited<ReturnType<typeof startGitHub>>;
let github: Awaited<ReturnType<typeof startCodePages>>;
let gh: ReturnType<typeof makeGh>;
let app: Awaited<ReturnType<typeof launchForAda>>["app"];
let folder: string;
let model: Awaited<ReturnType<typeof launchForAda>>["model"];

beforeAll(async () => {
  git = await startGitHub();
  github = await startCodePages();
  gh = makeGh();
  // A process keeps the environment that it was started with, so the variables are set before the
  // launch.
  vi.stubEnv("GIT_CONFIG_GLOBAL", git.settings);
  vi.stubEnv("PATH", gh.path);
  // A login shell would set its own PATH.
  vi.stubEnv("SHELL", "/bin/false");
  vi.stubEnv("VELMO_TEST_GITHUB_BASE", github.base);
  vi.stubEnv("VELMO_GITHUB_CLIENT_ID", "client-1234");
  ({ app, model } = await launchForAda());
  const task = await newTask(app.page, "Tea shop");
  // `run` reads this variable at each call, so it must be set before the first git command.
  folder = task.folder;
  run("init", "-q", "-b", "main");
  run("remote", "add", "origin", "https://github.com/acme/private.git");
  // An empty commit is enough to give main something to push. The identity is given with -c and
  // applies to this command only.
  run("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "-q", "--allow-empty", "-m", "Tea");
  await goTo(app.page, `/local/${task.id}`);
});

/**
 * With "pipe", git's output stays out of the test's own, and its error text ends up in the
 * exception.
 */
const run = (...args: string[]) => execFileSync("git", ["-C", folder, ...args], { stdio: "pipe" });
/**
 * The scripted model asks for this command as if the agent had chosen it. The URL is part of the
 * command, so the push doesn't depend on the remote named origin.
 */
const push = {
  calls: [{ name: "bash", args: { command: "git push https://github.com/acme/private.git main", description: "Pushes" } }],
};
const card = () => app.page.getByRole("region", { name: "GitHub sign-in" });

/** Requests a push, allows it, and waits for the sign-in code that follows. */
async function askForPush() {
  const { page } = app;
  const box = page.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await box.isEnabled()).toBe(true), 20_000);
  await box.fill("Put it online");
  await box.press("Enter");
  const allow = page.getByRole("button", { name: "Allow once" });
  await allow.waitFor({ timeout: 60_000 });
  await answer(allow);
  await card().getByText("TEAP-0T42").waitFor({ timeout: 60_000 });
}

test("a push that the person stopped isn't resumed after the sign-in", async () => {
  // The promise never resolves, which keeps the agent's turn open until Stop is clicked.
  model.say(push, { text: "One moment.", until: new Promise(() => {}) });
  await askForPush();
  await app.page.getByText("One moment.").waitFor();
  await app.page.getByRole("button", { name: "Stop", exact: true }).click();
  await app.page.getByText("Stopped", { exact: true }).first().waitFor();
  // The approval comes after the stop, so the sign-in is completed while no agent is working.
  github.approve();
  await expect.poll(() => gh.read("account")).toBe("ada\n");
  // The agent continues only when the person clicks Retry.
  await card().getByRole("button", { name: "Retry" }).waitFor();
  // `count` doesn't wait. Zero means something only because the Retry button has appeared by now,
  // so the sign-in has already been dealt with.
  expect(await app.page.getByText("GitHub is connected now").count()).toBe(0);
  // The next test uses the same app and has to start signed out.
  expect(await app.page.evaluate(() => velmoDesktop.github.signOut())).toMatchObject({ installed: true, signedIn: false });
});

test("a push rejected by GitHub leads to a sign-in code, and the agent retries after the person's approval", async () => {
  const { page } = app;
  // The first question about the code is answered with "not approved yet", so the app has to ask
  // again.
  github.answers = [{ error: "authorization_pending" }];
  // The first two replies belong to the turn in which the push is rejected. The other two are used
  // up only when the agent is resumed after the sign-in.
  model.say(
    push,
    { text: "GitHub did not let me in." },
    { calls: [{ name: "velmo_browser_github_page", args: { page: "commit" } }] },
    { text: "It is there now." },
  );
  // The previous test may have opened pages too, so only those after this count are compared.
  const opened = app.opened().length;
  await askForPush();
  await page.getByText("GitHub did not let me in.").waitFor({ timeout: 60_000 });
  await card().getByRole("link", { name: "Open GitHub again" }).click();
  const codePage = `${github.base}/login/device`;
  // The link accounts for one of the two pages; the other was opened without a click on it.
  await until(() => expect(app.opened().slice(opened)).toEqual([codePage, codePage]));
  github.approve();

  await page.getByText("Let Velmo Code use github.com?").waitFor({ timeout: 60_000 });
  await answer(page.getByRole("button", { name: "Don’t allow" }));
  await page.getByText("It is there now.").waitFor({ timeout: 60_000 });
  // Exactly one such message means that the agent was resumed once.
  expect(await page.getByText("GitHub is connected now. Please retry").count()).toBe(1);
  expect(model.work().at(-1)!.results.at(-1)).toMatch(/^The user did not allow Velmo Code to use github\.com/);
  expect(gh.read("token").trim()).toBe(TOKEN);

  // The token is stored encrypted only.
  const data = join(app.home, "config/Velmo Test");
  // The application still writes files there, and a file may disappear while it is being read.
  await until(() => {
    const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    // Finding the token's own file first proves that the search below covers the folder where it
    // is stored.
    expect(files.map(({ name }) => name)).toContain("github-token.json");
    // The files are searched as raw bytes, so binary files are covered as well as text.
    const spilled = files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(TOKEN));
    expect(spilled.map(({ name }) => name)).toEqual([]);
  });
  expect(app.output()).not.toContain(TOKEN);
});

test("a push from the menu that GitHub rejected needs a new confirmation after the sign-in", async () => {
  const { page } = app;
  // The previous test ended signed in, and GitHub would not have to ask for a code.
  await page.evaluate(() => velmoDesktop.github.signOut());
  run("remote", "set-url", "origin", "http://github.com/acme/private.git");
  // The setting goes into this repository's own configuration, so other repositories don't use the
  // proxy.
  run("config", "http.proxy", git.proxy);
  github.answers = [{ error: "authorization_pending" }];
  const panel = page.getByRole("button", { name: "Show the panel" });
  // The panel may still be open from before, in which case there is no button to show it.
  if (await panel.count()) await panel.click();
  await page.getByRole("button", { name: /^main/ }).click();
  await page.getByRole("menuitem", { name: "Push", exact: true }).click();
  const asked = "Push main to http://github.com/acme/private.git?";
  await (await app.dialog(asked)).getByRole("button", { name: "Push" }).click();
  await card().getByText("TEAP-0T42").waitFor({ timeout: 60_000 });
  github.approve();
  // The same question appears a second time, which shows that the push isn't simply repeated after
  // the sign-in. Cancelling it must not undo the sign-in.
  await (await app.dialog(asked)).getByRole("button", { name: "Cancel" }).click();
  await card().getByText("Signed in as @ada").waitFor();
});
