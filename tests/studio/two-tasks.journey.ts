/*
 * Tests the tasks that run on this computer: drafts, scrolling, questions, queued messages, and an
 * engine that crashes or freezes. The tests share one app and one model server, and script the
 * agent's next answers with model.say before they send a message; the server is reset before each
 * test, but the tasks stay in the list. An answer can be held open, so that a test can switch
 * tasks, press Stop or kill the engine in the middle of it. The test of the restart replaces the
 * shared app. The last test overwrites the stored conversations, so a test added after it would
 * start with damaged ones.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { launchForAda } from "../accounts.ts";
import { answer, launch, type Running, until } from "../launch.ts";
import type { ModelServer } from "../model-server.ts";
import { newNamedTask } from "../new-task.ts";
import { enginesOf } from "../running-engine.ts";
import { takeScreenshot, takeSizeScreenshots } from "../screenshots.ts";

/**
 * Exists in the app's pages, not in the test process. Use it just inside functions passed to
 * evaluate, which run in the page.
 */
declare const velmoDesktop: VelmoDesktop;

let model: ModelServer;
let app: Running;
beforeAll(async () => {
  ({ model, app } = await launchForAda());
});
beforeEach(() => model.reset());

/** Creates a task with this title, and waits until the list shows it. */
async function newTask(title: string) {
  const task = await newNamedTask(app.page, title);
  await row(title).waitFor();
  return task;
}
/**
 * These locators are functions because the app is assigned in beforeAll and replaced by a later
 * test; a constant would stay bound to the old page. The title matches as a substring, and tasks
 * of earlier tests are still listed, so no title should be part of another one.
 */
const row = (title: string) => app.page.locator("nav a[href^='/local/']", { hasText: title });
const mark = (title: string) => row(title).getByRole("img");
const box = () => app.page.getByRole("textbox", { name: "Message" });
const button = (name: string) => app.page.getByRole("button", { name, exact: true });
const text = (words: string) => app.page.getByText(words, { exact: true });
async function say(words: string) {
  await until(async () => expect(await box().isEnabled()).toBe(true));
  await box().fill(words);
  await box().press("Enter");
}
/** An answer that stays unfinished until `end` is called. */
function openAnswer(words: string | string[]) {
  // Holds a placeholder until the promise is created. Its callback runs at once, so the function
  // returned below is already the real one. The local "until" hides the imported helper within
  // this function.
  let end = () => {};
  const until = new Promise<void>((resolve) => {
    end = resolve;
  });
  model.say({ text: words, until });
  return { end };
}
/**
 * Climbs two levels from the first message to the element that scrolls. It needs at least one
 * message in the chat, and has to be adapted if the markup around the messages changes.
 */
const chat = () => app.page.locator("article").first().locator("xpath=../..");

test("opening another task keeps the draft and the scroll position, and the sidebar shows what has happened", async () => {
  await newTask("Roses");
  await newTask("Tulips");
  await row("Roses").click();
  // The blank line after each one makes it a paragraph of its own, so the 120 lines, from 0 to
  // 119, are long enough to scroll through.
  const lines = Array.from({ length: 120 }, (_, line) => `Line ${line}\n\n`);
  model.say({ text: lines });
  await say("Write a lot");
  await text("Line 119").waitFor({ timeout: 90_000 });
  await app.page.getByLabel("Task status: Completed").waitFor();
  await chat().hover();
  await app.page.mouse.wheel(0, -1_500);
  await button("To the latest").waitFor();
  // Lets the scrolling come to rest before its position is read. Otherwise the comparison after
  // the return could start from a value that was still changing.
  await app.page.waitForTimeout(500);
  const before = await chat().evaluate((element) => element.scrollTop);
  await box().fill("Not sent yet");

  await row("Tulips").click();
  await app.page.getByRole("heading", { name: "Tulips" }).waitFor();
  // Drafts belong to their task: the text typed in Roses must not show up here.
  expect(await box().inputValue()).toBe("");
  const answer = openAnswer("Half of it");
  await say("Answer slowly");
  await text("Half of it").waitFor({ timeout: 40_000 });
  await row("Roses").click();
  await text("Line 60").waitFor({ timeout: 5_000 });
  expect(await box().inputValue()).toBe("Not sent yet");
  // The position may be restored shortly after the text appears, so it is checked repeatedly for
  // up to three seconds. A difference of less than three pixels passes.
  await until(
    async () => expect(Math.abs((await chat().evaluate((element) => element.scrollTop)) - before)).toBeLessThan(3),
    3_000,
  );
  // Roses is open while Tulips is still being answered, so the sidebar is what tells the person
  // about it. The mark goes from "Working" to "New answer" when the answer ends, and disappears
  // once the task is opened.
  expect(await mark("Tulips").getAttribute("aria-label")).toBe("Working");
  answer.end();
  await until(async () => expect(await mark("Tulips").getAttribute("aria-label")).toBe("New answer"));
  await row("Tulips").click();
  await text("Half of it").waitFor({ timeout: 5_000 });
  await until(async () => expect(await mark("Tulips").count()).toBe(0));
});

test("a question of another task names that task, and links to it", async () => {
  const { folder } = await newTask("Ferns");
  await newTask("Moss");
  await row("Moss").click();
  // Keeps Moss busy until the end of the test, so that the sidebar has to show two different
  // states at once: Ferns needs the person while Moss works.
  const writing = openAnswer("Half of it");
  await say("Answer slowly");
  await text("Half of it").waitFor({ timeout: 40_000 });
  await row("Ferns").click();
  await app.page.getByRole("heading", { name: "Ferns" }).waitFor();
  const add = { name: "velmo_reference_add", args: { directory: folder, repo: "https://github.com/acme/web" } };
  model.say({ calls: [add] }, { text: "Then without it." });
  await say("Make the login like the one of acme/web");
  const question = app.page.getByRole("region", { name: /^Fetch acme\/web/ });
  await question.waitFor({ timeout: 40_000 });
  // In its own task the question doesn't say which task it is for. That line appears just where
  // the person is looking at something else.
  expect(await question.getByText("For the task").count()).toBe(0);
  await row("Moss").click();
  await app.page.getByRole("heading", { name: "Moss" }).waitFor();
  const link = question.getByRole("link", { name: "the task “Ferns”" });
  await link.waitFor();
  await takeScreenshot(app.page, "others-question");
  expect([await mark("Ferns").getAttribute("aria-label"), await mark("Moss").getAttribute("aria-label")]).toEqual([
    "Needs you",
    "Working",
  ]);
  // Moss itself isn't waiting for anything, so the question of Ferns must not change the status
  // shown in this chat.
  expect(await text("Waiting for your answer").count()).toBe(0);
  await link.click();
  await app.page.getByRole("heading", { name: "Ferns" }).waitFor();
  // Without an open chat, the question is shown as a native dialog.
  await app.page.getByRole("link", { name: "New task" }).click();
  const dialog = await app.dialog(/^Fetch acme\/web/);
  await dialog.getByText("For the task “Ferns”.").waitFor();
  // Declining still completes the agent's call, so the model is asked again and gives the second
  // of the two scripted answers.
  await dialog.getByRole("button", { name: /^Don’t/ }).click();
  await row("Ferns").click();
  await text("Then without it.").waitFor({ timeout: 40_000 });
  writing.end();
});

test("scrolling up stops auto-scroll during an answer, and scrolling to the end resumes it", async () => {
  await newTask("Scroll");
  await row("Scroll").click();
  // Tells how many pixels are left below the visible part: with 5,000 pixels of content, 800
  // visible and 4,200 scrolled past, it is 0.
  const end = () => chat().evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop);
  model.say({ text: Array.from({ length: 1_500 }, (_, line) => `Row ${line}\n\n`) });
  await say("Write on and on");
  await text("Row 60").waitFor({ timeout: 40_000 });
  await chat().hover();
  // Even a small move of 30 pixels up must stop the following. The position is then compared
  // exactly while rows up to 300 arrive below it; the 1,500 rows keep the answer going long enough
  // for that.
  await app.page.mouse.wheel(0, -30);
  await button("To the latest").waitFor();
  const place = await chat().evaluate((element) => element.scrollTop);
  await text("Row 300").waitFor();
  expect(await chat().evaluate((element) => element.scrollTop)).toBe(place);
  await button("To the latest").click();
  await text("Row 1499").waitFor();
  await until(async () => expect(await end()).toBeLessThan(3));
  expect(await button("To the latest").count()).toBe(0);
});

test("queued messages can be cancelled; answering a question keeps the focus in the composer", async () => {
  const { folder } = await newTask("Cards");
  await row("Cards").click();
  const call = (command: string) => ({ name: "bash", args: { command, description: "Touches a file" } });
  // After the approval, the command creates one file and then waits for a file named b. The test
  // writes that file further down, so it decides how long the step lasts and can queue and cancel
  // a message in the meantime.
  model.say({ calls: [call("touch a && until [ -e b ]; do sleep 0.1; done")] }, { text: "Touched." });
  await say("Touch it");
  await button("Allow once").waitFor({ timeout: 40_000 });
  await box().pressSequentially("And th");
  await answer(button("Allow once"));
  // Types into whatever has the focus, unlike a call on the box, which would focus it first. The
  // text becomes "And then" just when approving the command has left the focus in the composer.
  await app.page.keyboard.type("en");
  expect(await box().inputValue()).toBe("And then");
  await box().press("Enter");
  await app.page.getByText("Read after the current step").waitFor();
  expect(await app.page.getByText("Thinking", { exact: true }).count()).toBe(0);
  await button("Take back").click();
  await until(async () => expect(await box().inputValue()).toBe("And then"));
  writeFileSync(join(folder, "b"), "");
  await text("Touched.").waitFor({ timeout: 40_000 });
  // The last request is the one made after the command ended. A message that was taken back must
  // be missing there, and not merely from the page.
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).not.toContain("And then");
  expect(await app.page.locator("article", { hasText: "And then" }).count()).toBe(0);
});

test("a partial answer to the agent's question survives opening another task, and a reload", async () => {
  await newTask("Baker");
  await newTask("Cookbook");
  await row("Baker").click();
  const options = ["Red", "Blue"].map((label) => ({ label, description: "" }));
  const questions = [
    { question: "Which colour?", header: "Colour", options },
    { question: "Which bread?", header: "Bread", options: [] },
  ];
  model.say({ calls: [{ name: "question", args: { questions } }] }, { text: "Baked." });
  await say("Bake");
  const red = app.page.getByRole("button", { name: "Red" });
  const bread = app.page.getByRole("textbox", { name: "Your own answer: Which bread?" });
  await red.click({ timeout: 40_000 });
  await bread.fill("Half a loaf");
  // Opening another task keeps the page alive, while a reload clears its memory, so the second
  // round passes just when the partial answer is stored somewhere.
  for (const leave of [() => row("Cookbook").click(), () => app.page.reload()]) {
    await leave();
    await row("Baker").click();
    await until(async () => expect(await bread.inputValue()).toBe("Half a loaf"));
    expect(await red.getAttribute("aria-pressed")).toBe("true");
  }
  await button("Answer").click();
  await text("Baked.").waitFor({ timeout: 40_000 });
  // Both answers reach the agent in the order of the questions. The s flag lets the pattern match
  // across line breaks.
  expect(model.work().at(-1)!.results.join()).toMatch(/Red.*Half a loaf/s);
});

test("messages queued when the person presses Stop are marked, and can be sent or cancelled", async () => {
  await newTask("Elsewhere");
  await newTask("Stopped");
  await row("Stopped").click();
  // Never ended here, so the agent is busy until Stop is pressed, and the three messages below
  // have to wait.
  openAnswer("On my way");
  await say("Go north");
  await text("On my way").waitFor({ timeout: 40_000 });
  for (const words of ["Go south", "Take a map", "And a hat"]) {
    await say(words);
    // Without this, the next message could be filled in over one that hasn't left the composer
    // yet.
    await until(async () => expect(await box().inputValue()).toBe(""));
  }
  await button("Stop").click();
  await app.page.getByLabel("Task status: Stopped").waitFor();
  await until(async () => expect(await app.page.getByText("Not read yet").count()).toBe(3));
  // The engine responds after the person has opened another task.
  await row("Elsewhere").evaluate((other: HTMLElement) => {
    const takeBacks = [...document.querySelectorAll("button")].filter((button) => button.textContent === "Take back");
    takeBacks.at(-1)!.click();
    other.click();
  });
  await app.page.getByRole("heading", { name: "Elsewhere" }).waitFor();
  await app.page.waitForTimeout(500);
  expect(await box().inputValue()).toBe("");
  await row("Stopped").click();
  await until(async () => expect(await box().inputValue()).toBe("And a hat"));
  model.say({ text: "Southwards, with a map." });
  await button("Send now").click();
  await text("Southwards, with a map.").waitFor({ timeout: 40_000 });
  const read = JSON.stringify(model.work().at(-1)!.body.messages);
  // The two remaining messages are sent together; the one that was taken back isn't among them.
  expect(["Go south", "Take a map", "And a hat"].map((words) => read.includes(words))).toEqual([true, true, false]);
  expect(await app.page.getByText("Not read yet").count()).toBe(0);
});

test("two windows on one task have separate drafts, and the last one is stored", async () => {
  const { id } = await newTask("Shared");
  await row("Shared").click();
  await box().fill("Mine");
  const pages = () => app.browser.contexts().flatMap((context) => context.pages());
  // The new window is found by comparison with the pages that were open before, as the first
  // window shows the same address.
  const before = new Set(pages());
  await app.page.evaluate((id) => velmoDesktop.openWindow(`/local/${id}`), id);
  const other = await until(() => {
    const opened = pages().find((page) => !before.has(page) && page.url().endsWith(id));
    if (!opened) throw new Error("No second window opened.");
    return opened;
  });
  const otherBox = other.getByRole("textbox", { name: "Message" });
  await until(async () => expect(await otherBox.isEnabled()).toBe(true));
  await otherBox.fill("Theirs");
  // Gives the draft time to be stored, so that sending has a stored draft to deal with. "Mine"
  // must still be there afterwards, although the other window stored its text later.
  await other.waitForTimeout(600);
  model.say({ text: "Theirs was read." });
  await otherBox.press("Enter");
  await text("Theirs was read.").waitFor({ timeout: 40_000 });
  await other.waitForTimeout(600);
  await app.page.reload();
  await until(async () => expect(await box().inputValue()).toBe("Mine"));
  // The window has sent its own draft, so after a reload it takes over the one that is still
  // stored for the task.
  await other.reload();
  await until(async () => expect(await otherBox.inputValue()).toBe("Mine"));
  await other.close();
  // Clearing the box has to be stored as well, even with a reload right after it, or "Mine" would
  // come back.
  await box().fill("");
  await app.page.reload();
  await until(async () => expect(await box().isEnabled()).toBe(true));
  expect(await box().inputValue()).toBe("");

  // After a crash, the browser may restore the draft of a message that was sent just before.
  const restored = [`velmo:local-task-draft:${id}`, JSON.stringify({ text: "Theirs", files: [] })] as const;
  await app.page.evaluate((entry) => sessionStorage.setItem(...entry), restored);
  await app.page.reload();
  await until(async () => expect(await box().isEnabled()).toBe(true));
  // The restored text may be visible at first, as the page has to find out that this message was
  // already sent. Its entry must then be removed too, or it would return with the next reload.
  await until(async () => expect(await box().inputValue()).toBe(""), 10_000);
  expect(await app.page.evaluate(([key]) => sessionStorage.getItem(key), restored)).toBe(null);
});

test("a deleted task disappears from its open page, and stays deleted after going back and a reload", async () => {
  const { id } = await newTask("Given up");
  await row("Given up").click();
  model.say({ text: "Words to forget" });
  await say("Begin");
  await text("Words to forget").waitFor({ timeout: 40_000 });
  await row("Given up").click({ button: "right" });
  await app.page.getByRole("menuitem", { name: "Delete…" }).click();
  await button("Delete").click();
  await app.page.waitForURL((url) => url.pathname === "/");
  // Going back opens the address of the deleted task within the same page, and the reload then
  // loads that address from scratch. Both must show the notice, with no old messages, no composer
  // and no offer to try again.
  for (const comeBack of [() => app.page.goBack(), () => app.page.reload()]) {
    await comeBack();
    await text("This task was deleted").waitFor();
    expect(app.page.url()).toContain(id);
    expect(await text("Words to forget").count()).toBe(0);
    expect(await box().count()).toBe(0);
    expect(await button("Try again").count()).toBe(0);
  }
});

test("a partial answer survives a crash of the engine and a restart, and the agent continues it", async () => {
  await newTask("Half");
  await row("Half").click();
  openAnswer(["The first half ", "stands here"]);
  await say("Tell me");
  await text("The first half stands here").waitFor({ timeout: 40_000 });
  // SIGKILL can't be handled, so the engine gets no chance to save anything on its way out. What
  // is shown after "Try again" must have been stored while the answer was still arriving.
  for (const engine of enginesOf(app.home)) process.kill(engine, "SIGKILL");
  await app.page.getByText("The coding engine on this computer stopped.").waitFor();
  await text("The first half stands here").waitFor();
  await button("Try again").first().click();
  await app.page.getByText("Velmo was interrupted here.").waitFor({ timeout: 40_000 });
  await text("The first half stands here").waitFor();

  model.reset();
  openAnswer(["And the second ", "half too"]);
  await button("Go on").click();
  await text("And the second half too").waitFor({ timeout: 40_000 });
  // The agent can continue its answer just when the interrupted half is part of the request.
  expect(JSON.stringify(model.work().at(-1)!.body.messages)).toContain("The first half stands here");
  await text("Go on").waitFor();
  await box().fill("A thought for later");

  const { home } = app;
  // Gives the draft time to be stored before the app stops.
  await app.page.waitForTimeout(600);
  await app.stop();
  // Uses the same home, where the tasks are, and points the new app at the model server that is
  // already running. Later tests use this app through the shared variable.
  app = await launch({ home, env: { VELMO_TEST_MODEL_URL: model.url } });
  await until(async () => expect(await mark("Half").getAttribute("aria-label")).toBe("Needs you"));
  await row("Half").click();
  await text("And the second half too").waitFor({ timeout: 40_000 });
  await button("Go on").waitFor();
  expect(await box().inputValue()).toBe("A thought for later");
});

test("every task reports a frozen engine, Stop replaces it, and all tasks can go on", async () => {
  for (const title of ["Ice", "Snow"]) {
    await newTask(title);
    await row(title).click();
    await app.page.getByRole("heading", { name: title }).waitFor();
    openAnswer(`Half of ${title}`);
    await say("Tell me");
    await text(`Half of ${title}`).waitFor({ timeout: 40_000 });
  }
  // SIGSTOP leaves the process alive but silent, so there is no exit to notice. The app has to
  // conclude from missing replies that the engine is frozen, hence the long wait below.
  for (const engine of enginesOf(app.home)) process.kill(engine, "SIGSTOP");
  const report = app.page.getByText("The coding engine on this computer isn’t responding.");
  await report.waitFor({ timeout: 60_000 });
  await takeSizeScreenshots(app.page, "frozen-engine");
  // Snow was opened last and has shown the report already. Ice must show it too, as both tasks
  // depend on the frozen engine.
  await row("Ice").click();
  await app.page.getByRole("heading", { name: "Ice" }).waitFor();
  await report.waitFor();
  await button("Stop").click();
  await app.page.getByLabel("Task status: Stopping…").waitFor();
  await takeScreenshot(app.page, "frozen-engine-stopping");
  await report.waitFor({ state: "detached" });
  await button("Go on").waitFor();
  await takeScreenshot(app.page, "frozen-engine-replaced");
  // Stop was pressed in Ice, but replacing the engine interrupted Snow as well. Both must have
  // kept their half and be able to continue.
  for (const title of ["Ice", "Snow"]) {
    await row(title).click();
    await text(`Half of ${title}`).waitFor({ timeout: 40_000 });
    model.say({ text: `The rest of ${title}` });
    await button("Go on").click();
    await text(`The rest of ${title}`).waitFor({ timeout: 40_000 });
  }
});

test("a favorite is always listed, and a search finds tasks that are too old for the list", async () => {
  await newTask("Kept for good");
  await newTask("Long forgotten");
  await row("Kept for good").hover();
  await button("Options for Kept for good").click();
  await app.page.getByRole("menuitem", { name: "Add to favorites" }).click();
  await app.page.evaluate(async () => {
    const directory = await velmoDesktop.local.newTaskFolder("Many");
    // Adds 50 newer tasks, one after the other, which push "Long forgotten" out of the sidebar.
    // The favorite is older still, yet stays listed.
    for (let count = 0; count < 50; count++) await velmoDesktop.local.call("POST", "/session", { directory }, {});
  });
  await until(async () => expect(await row("Long forgotten").count()).toBe(0));
  await row("Kept for good").waitFor();
  await app.page.keyboard.press("Control+k");
  await app.page.keyboard.type("forgotten");
  await app.page.getByRole("option", { name: "Long forgotten" }).click();
  await app.page.getByRole("heading", { name: "Long forgotten" }).waitFor();
});

test("a frozen engine that can't be replaced is reported with its cause", async () => {
  await newTask("Lost");
  await row("Lost").click();
  await app.page.getByRole("heading", { name: "Lost" }).waitFor();
  for (const engine of enginesOf(app.home)) process.kill(engine, "SIGSTOP");
  const report = app.page.getByText("The coding engine on this computer isn’t responding.");
  await report.waitFor({ timeout: 60_000 });
  const store = join(app.home, "config/Velmo Test/agent-store/opencode");
  // The old engine is frozen and can't write to these files in the meantime. Names that merely
  // contain ".db" match as well, so files kept beside a database are overwritten along with it.
  for (const name of readdirSync(store).filter((name) => name.includes(".db"))) writeFileSync(join(store, name), "garbage");
  await button("Restart").click();
  await app.page.getByText("The conversations of your tasks on this computer are damaged").waitFor({ timeout: 40_000 });
  await takeSizeScreenshots(app.page, "engine-not-replaced");
  // The cause takes the place of the general report; the two aren't shown together.
  expect(await report.count()).toBe(0);
  await button("Try again").waitFor();
});
