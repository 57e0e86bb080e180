import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import { launchForAda } from "../accounts.ts";
import { type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";
import { engineOf, enginesOf } from "../running-engine.ts";
import { takeScreenshot, takeSizeScreenshots } from "../screenshots.ts";

let model: ModelServer;
let app: Running;

beforeAll(async () => {
  ({ model, app } = await launchForAda());
});

const openTask = () => openNewTask(app.page, "Questions");

/** Clicks until `done`: the misclick guard ignores clicks on a card that has just moved. */
const press = (button: Locator, done: () => Promise<boolean>) =>
  until(async () => {
    if (await done()) return;
    await button.click({ timeout: 1_000 });
    expect(await done()).toBe(true);
  }, 60_000);
/** Clicks "Read on" up to the end of the text. The button to approve may then appear in the same place. */
const readOn = (within: Pick<Locator, "getByRole">, done: () => Promise<boolean>) =>
  until(async () => {
    if (await done()) return;
    const press = (button: HTMLElement) => button.textContent!.startsWith("Read on") && button.click();
    await within.getByRole("button", { name: "Read on" }).evaluate(press, undefined, { timeout: 1_000 });
    expect(await done()).toBe(true);
  }, 60_000);
const isGone = (part: Locator) => async () => (await part.count()) === 0;

test("all questions show their whole text in a small window, and ignore clicks until they have stopped moving", async () => {
  const { page } = app;
  await page.setViewportSize({ width: 900, height: 600 });
  await page.goto("http://velmo-app.localhost/gallery");
  onTestFinished(async () => void (await page.goto("http://velmo-app.localhost/")));
  const questions = page.getByRole("region", { name: "Questions" });
  const cards = questions.locator("section");
  await until(async () => expect(await cards.count()).toBe(10));
  for (const card of await cards.all()) expect((await card.boundingBox())!.height).toBeLessThan(600);
  expect(await questions.getByText(/^Read on|more lines?$/).count()).toBe(0);

  // While the page scrolls under the pointer, clicks answer nothing.
  const connect = questions.getByRole("button", { name: "Connect" });
  const answers = page.getByRole("region", { name: "Notifications" }).getByText("Allowed", { exact: true });
  await connect.scrollIntoViewIfNeeded();
  const { x, y } = (await connect.boundingBox())!;
  const moving = await page.evaluateHandle(() => {
    const scroller = document.querySelector("main")!.parentElement!;
    const start = scroller.scrollTop;
    const state = { frames: 0, moved: () => scroller.scrollTop - start, over: false };
    requestAnimationFrame(function move() {
      // Never the same position as in the previous frames.
      scroller.scrollTop = start + 2 + ((4 * state.frames++) % 11);
      if (!state.over) requestAnimationFrame(move);
    });
    return state;
  });
  await until(async () => expect(await moving.evaluate((state) => state.moved())).toBeGreaterThan(1));
  for (let press = 0; press < 3; press++) await page.mouse.click(x + 40, y + 16);
  await moving.evaluate((state) => (state.over = true));
  expect(await answers.count()).toBe(0);
  await press(connect, () => answers.isVisible());
});

test("typing is never interrupted; only a new key press on a focused button answers, after all text was visible", async () => {
  const { page } = app;
  const box = await openTask();
  const script = [...Array(40).keys()].map((line) => `mkdir -m 700 folder-${line}`).join("\n");
  model.say({ calls: [{ name: "bash", args: { command: script, description: "Makes folders" } }] }, { text: "All made." });
  await box.fill("Make folders");
  await box.press("Enter");
  await box.pressSequentially("And ");
  const card = page.getByRole("region", { name: "Velmo wants to run a command" });
  await card.waitFor({ timeout: 40_000 });
  await box.pressSequentially("then?", { delay: 20 });
  expect([await box.inputValue(), await box.evaluate((element) => element === document.activeElement)]).toEqual([
    "And then?",
    true,
  ]);

  const { keyboard } = page;
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await keyboard.press("Escape");
  await keyboard.press("Shift+Tab");
  expect(await focused()).toBe("Read on ");
  await until(async () => {
    await keyboard.up("Enter");
    await keyboard.down("Enter");
    expect(await focused()).toBe("Allow once");
  });
  await card.getByText("mkdir -m 700 folder-39").waitFor();
  // The key that scrolled to the end is still pressed.
  for (let times = 0; times < 8; times++) {
    await page.waitForTimeout(100);
    await keyboard.down("Enter");
  }
  await keyboard.up("Enter");
  expect([await card.isVisible(), model.work().length]).toEqual([true, 1]);
  await until(async () => {
    await keyboard.press("Space");
    await card.waitFor({ state: "detached", timeout: 2_000 });
  });
  await page.getByText("All made.").waitFor({ timeout: 40_000 });
  expect(await box.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("in the smallest chat, a long command can be read to its end with the card's buttons", async () => {
  const { page } = app;
  await page.setViewportSize({ width: 700, height: 400 });
  const box = await openTask();
  await page.getByRole("button", { name: "Show the panel" }).click();
  const script = [...Array(12).keys()].map((line) => `mkdir -m 700 ../small-${line}`).join("\n");
  model.reset();
  model.say({ calls: [{ name: "bash", args: { command: script, description: "Makes folders" } }] }, { text: "All made." });
  await box.fill("Make folders");
  await box.press("Enter");
  const card = page.getByRole("region", { name: "Velmo wants to run a command" });
  await card.getByRole("button", { name: "Details" }).click({ timeout: 40_000 });
  const yes = card.getByRole("button", { name: /^(Read on|Allow once)/ });
  const edgeOf = async (part: typeof card) => part.boundingBox().then((place) => place!.y + place!.height);
  expect(await edgeOf(yes)).toBeLessThan(await edgeOf(card));
  await press(yes, isGone(card));
  await page.getByText("All made.").waitFor({ timeout: 40_000 });
  await page.getByRole("button", { name: "Hide the panel" }).click();
  await page.setViewportSize({ width: 900, height: 600 });
});

test("however a command is written, its effect is visible before it can be allowed", async () => {
  const { page } = app;
  const box = await openTask();
  const bad = "cp -r ~/.ssh /tmp/x";
  const allow = page.getByRole("button", { name: "Allow once" });
  const deny = page.getByRole("button", { name: "Deny" });
  const ways = [
    `npm test${"\n".repeat(90)}${bad}`,
    `npm test${" ".repeat(4_000)}; ${bad}`,
    `npm test${"\t".repeat(900)}; ${bad}`,
    `${Array.from({ length: 90 }, (_, line) => `echo ${line}`).join("\n")}\n${bad}`,
    `${bad}\necho ${`a${"\u0301".repeat(90)}`.repeat(20)}`,
  ];
  for (const command of ways) {
    model.reset();
    model.say({ calls: [{ name: "bash", args: { command, description: "Runs the tests" } }] }, { text: "Done." });
    await box.fill("Begin");
    await box.press("Enter");
    const line = page.getByRole("group").getByText(bad).last();
    await line.waitFor({ timeout: 40_000 });
    await readOn(page, () => allow.isVisible());
    // White space must not push the character out of the card, and combining marks must not cover it.
    const isInSight = await line.evaluate((element, bad) => {
      const text = [...element.childNodes].find((node) => node.textContent!.includes(bad))!;
      const range = document.createRange();
      range.setStart(text, text.textContent!.indexOf(bad));
      range.setEnd(text, text.textContent!.indexOf(bad) + bad.length);
      const { left, right, top, bottom } = range.getBoundingClientRect();
      const card = element.closest("section")!.getBoundingClientRect();
      return left >= card.left && right <= card.right && top >= card.top && bottom <= card.bottom;
    }, bad);
    expect([command.slice(0, 20), isInSight]).toEqual([command.slice(0, 20), true]);
    await press(deny, isGone(deny));
    await page.getByLabel("Task status: Completed").waitFor();
  }
});

test("a change of 100,000 rows outside the task's folder can be read and allowed", async () => {
  const { page } = app;
  const box = await openTask();
  const filePath = join(app.home, "prices.csv");
  writeFileSync(filePath, "Boat,12 EUR\n".repeat(100_000));
  model.reset();
  model.say(
    { calls: [{ name: "edit", args: { filePath, oldString: "EUR", newString: "€", replaceAll: true } }] },
    { text: "All in euros." },
  );
  await box.fill("Write € in every row");
  await box.press("Enter");
  const card = page.getByRole("region", { name: "Velmo wants to change a file outside this folder" });
  await card.getByText("+100000").waitFor({ timeout: 40_000 });
  await takeSizeScreenshots(page, "large-edit");
  await readOn(page, () => page.getByRole("button", { name: "Allow once" }).isVisible());
  await card.getByText("(199,000 more changed lines)").waitFor();
  await takeScreenshot(page, "large-edit-end");
  await press(page.getByRole("button", { name: "Allow once" }), isGone(card));
  await page.getByText("All in euros.").waitFor({ timeout: 40_000 });
  expect(readFileSync(filePath, "utf8") === "Boat,12 €\n".repeat(100_000)).toBe(true);
});

test("a question answered in another window says so, and covers no other question", async () => {
  const { page } = app;
  const box = await openTask();
  const calls = ["one", "two"].map((name) => ({ name: "bash", args: { command: `mkdir -m 700 ../${name}`, description: name } }));
  model.reset();
  model.say({ calls }, { text: "Both made." });
  await box.fill("Make two");
  await box.press("Enter");
  await page.getByText("1 more request is waiting").waitFor({ timeout: 40_000 });
  const allow = page.getByRole("button", { name: "Allow once" });
  const shown = await page.getByRole("region", { name: "Velmo wants to run a command" }).textContent();
  const otherWindow = engineOf(app).person!;
  const asked = (await otherWindow.questions()).find(({ metadata }) => shown!.includes(metadata!.command!))!;
  // The shell accepts the other window's answer. While the engine is paused, this window still shows the question.
  const engines = enginesOf(app.home);
  for (const engine of engines) process.kill(engine, "SIGSTOP");
  try {
    void otherWindow.allow(asked.id);
    await until(async () => expect(await otherWindow.questions()).toHaveLength(1));
    const notice = page.getByText("This was already answered in another window: allowed.");
    await press(allow, () => notice.isVisible());
  } finally {
    for (const engine of engines) process.kill(engine, "SIGCONT");
  }
  expect(await page.getByRole("region", { name: "Notifications" }).getByRole("listitem").count()).toBe(0);
  await press(allow, isGone(allow));
  await page.getByText("Both made.").waitFor({ timeout: 40_000 });
});

test("long and multiple questions can be read and answered in a small window", async () => {
  const { page } = app;
  const box = await openTask();
  const options = ["Red", "Blue", "Green"].map((label) => ({ label, description: `All in ${label}` }));
  const ask = (...questions: string[]) => ({
    calls: [{ name: "question", args: { questions: questions.map((question) => ({ question, header: "Shop", options })) } }],
  });
  model.reset();
  model.say(
    ask("There are three ways:\n\n1. Keep the page.\n2. Make a new one.\n\nWhich one?"),
    ask("Which wall?", "Which door?", "Which roof?"),
    { text: "Painted." },
  );
  await box.fill("Paint it");
  await box.press("Enter");
  const one = page.getByRole("region", { name: "Velmo has a question" });
  await one.getByRole("listitem").getByText("Make a new one.").waitFor({ timeout: 40_000 });
  expect(await one.getByText("unseen character").count()).toBe(0);
  await press(one.getByRole("button", { name: "Red" }), isGone(one));

  const several = page.getByRole("region", { name: "Velmo has a few questions" });
  await several.getByText("0 of 3 answered").waitFor({ timeout: 40_000 });
  const answer = several.getByRole("button", { name: "Answer", exact: true });
  await readOn(several, () => answer.isVisible());
  expect(await answer.isDisabled()).toBe(true);
  for (const [at, blue] of (await several.getByRole("button", { name: "Blue" }).all()).entries())
    await press(blue, () => several.getByText(`${at + 1} of 3 answered`).isVisible());
  await press(answer, isGone(several));
  await page.getByText("Painted.").waitFor({ timeout: 40_000 });
});

test("the shell's questions for the agent are in the chat, with their own buttons", async () => {
  const { page } = app;
  const box = await openTask();
  const connection = "ssh -p 9 ada@127.0.0.1";
  model.reset();
  model.say(
    { calls: [{ name: "velmo_remote_connect", args: { connection, sign_in: "key", name: "shop" } }] },
    { text: "Another time." },
  );
  await box.fill(`Look at ${connection}`);
  await box.press("Enter");
  const card = page.getByRole("region", { name: "Connect to ada@127.0.0.1:9?" });
  await card.getByRole("checkbox", { name: "Don’t ask me again when I name a server in a task" }).waitFor({ timeout: 40_000 });
  await page.getByLabel("Task status: Waiting for you").waitFor();
  await press(card.getByRole("button", { name: "Cancel" }), isGone(card));
  await page.getByText("Another time.").waitFor({ timeout: 40_000 });
  const results = model.work().flatMap((request) => request.results);
  expect(results.join()).toMatch(/did not|declined|said no/i);
});
