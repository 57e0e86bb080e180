/*
 * Drives the chat, the terminal and the sidebar of local tasks in a running app, with a scripted
 * model server in place of a real model. Most tests work on a page that offers a global `part`:
 * they start or show a task through it, then compare what the chat displays with what the engine
 * has stored, which `engine` reads. All of them share one app, one home and one model, so each
 * test starts work of its own. The order matters towards the end: the sidebar test leaves that
 * page for the studio and replaces `app` with a relaunched one, and the sign-out test continues
 * there.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import type { EngineMessage } from "../../app/web/engine/engine-records.ts";
import { newPerson, signIn } from "../accounts.ts";
import { copyBuild, launch, newHome, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { openNewTask } from "../new-task.ts";
import type { Part } from "../parts/local-chat.tsx";
import { enginesOf } from "../running-engine.ts";
import { showPart } from "../studio-part.ts";

declare const velmoDesktop: VelmoDesktop;
/**
 * Belongs to the page that `showPart` loads. After a reload it is gone until that page is shown
 * again.
 */
declare const part: Part;

/**
 * Both launches use this home, which is why tasks outlive the restart. It also identifies the
 * engine processes that belong to this test.
 */
const home = newHome();
let model: ModelServer;
let app: Running;
let start: () => Promise<Running>;

beforeAll(async () => {
  model = await startModelServer();
  const build = await copyBuild();
  // Kept as a function so that a restart uses the same home, build and model server as the first
  // launch.
  start = () => launch({ home, build, env: { VELMO_TEST_MODEL_URL: model.url } });
  app = await start();
  const ada = await newPerson(app, "ada");
  ada.end();
  await signIn(app, ada.token);
  await showPart(app.page, "local-chat");
});

/**
 * The name is passed as an argument because the callback runs in the window and can't see the
 * test's variables.
 */
const newFolder = async (name: string) => (await app.page.evaluate((name) => velmoDesktop.local.newTaskFolder(name), name))!;
/** Starts a task like the studio, and opens its chat. */
async function startTask(folder: string, text: string) {
  const id = await app.page.evaluate(([folder, text]) => part.start(folder!, text!), [folder, text]);
  await app.page.evaluate((task) => part.show({ task }), id);
  return id;
}
/**
 * `evaluate` takes a single argument, so path and folder travel as a pair. Without a folder the
 * query is { roots: true }, which the list of all tasks uses. The type of the answer is only
 * asserted, not checked.
 */
const engine = async <Answer>(path: string, directory?: string) =>
  (
    await app.page.evaluate(
      ([path, directory]) => velmoDesktop.local.call("GET", path!, directory ? { directory } : { roots: true }),
      [path, directory],
    )
  ).data as Answer;
const chat = () => app.page.getByRole("region", { name: "Chat" });
const status = (wanted: string) => until(async () => expect(await chat().getAttribute("data-status")).toBe(wanted), 30_000);
/**
 * Gives one string for each message. Tool calls and synthetic parts are left out, so a message
 * that consists only of these becomes an empty string rather than disappearing.
 */
const textsOf = (messages: EngineMessage[]) =>
  messages.map(({ parts }) =>
    parts.flatMap(({ type, text, synthetic }) => (type === "text" && !synthetic ? [text] : [])).join(""),
  );

test("an answer streams in; a reload in between loses and repeats nothing", async () => {
  const folder = await newFolder("Make a page");
  let finish = () => {};
  // The promise calls its function at once, so `finish` is already the real one when `say`
  // returns. The turn stays open until it is called, which leaves time for the reload.
  model.say({ text: ["Your page ", "is **nearly** ", "ready."], until: new Promise<void>((resolve) => (finish = resolve)) });
  const id = await startTask(folder, "Make a page. ");
  // The chat renders the Markdown, so the text is found without asterisks here, while the engine's
  // record below still has them.
  const answer = () => chat().getByText("Your page is nearly ready.", { exact: true });
  await answer().waitFor();
  await app.page.reload();
  await showPart(app.page, "local-chat");
  await app.page.evaluate((task) => part.show({ task }), id);
  await answer().waitFor();
  // The task is still busy, so the reload has not ended the agent's turn.
  await status("busy");
  finish();
  await status("idle");
  // A replay on top of the stored text would show the answer twice.
  expect(await answer().count()).toBe(1);
  expect(textsOf(await engine(`/session/${id}/message`, folder))).toEqual(["Make a page. ", "Your page is **nearly** ready."]);
});

test("the agent waits for an answer, Stop is no error, and a fork ends before the next message", async () => {
  const folder = await newFolder("Ask me");
  const question = { question: "Which colour?", header: "Colour", options: [{ label: "Red", description: "Warm" }] };
  // Each reply answers one request of the agent: the command needs a permission, the question
  // needs an answer, and the text ends the turn.
  model.say(
    { calls: [{ name: "bash", args: { command: "sleep 0", description: "Waits" } }] },
    { calls: [{ name: "question", args: { questions: [question] } }] },
    { text: "Red it is." },
  );
  const id = await startTask(folder, "Ask me.");
  // Returns the id of the first open request of this kind. The value is undefined until the task
  // has one, which makes `until` try again.
  const asked = (kind: "permissions" | "questions") =>
    until(async () => {
      const request = await app.page.evaluate((kind) => part.task?.chat[kind][0]?.id, kind);
      expect(request).toBeDefined();
      return request!;
    }, 30_000);
  await app.page.evaluate((request) => part.task!.replyPermission(request, "once"), await asked("permissions"));
  // The outer list has one entry for each question, and the inner one holds the chosen labels: one
  // question, answered with Red.
  await app.page.evaluate((request) => part.task!.answerQuestion(request, [["Red"]]), await asked("questions"));
  await chat().getByText("Red it is.").waitFor();
  expect(model.work().at(-1)!.results.join()).toContain("Red");
  await chat().getByText("Ran a command, asked you a question").waitFor();
  await status("idle");

  // This answer can't end by itself, so the change to idle must come from Stop.
  model.say({ text: "I begin", until: new Promise(() => {}) });
  await app.page.evaluate(() => part.task!.send("Go on."));
  await chat().getByText("I begin").waitFor();
  await app.page.evaluate(() => part.task!.stop());
  await status("idle");
  expect(await chat().getAttribute("data-error")).toBe("");
  expect(await app.page.getByRole("alert").count()).toBe(0);

  const messages = await engine<EngineMessage[]>(`/session/${id}/message`, folder);
  // The fork is made at the person's second message and must contain only what came before it.
  const second = messages.find(({ parts }) => parts.some(({ text }) => text === "Go on."))!.info.id;
  const fork = await app.page.evaluate((second) => part.task!.fork(second), second);
  // The messages that only ran the command or asked the question have no text, and the filter
  // drops their empty strings.
  expect(textsOf(await engine(`/session/${fork}/message`, folder)).filter(Boolean)).toEqual(["Ask me.", "Red it is."]);
});

test("a crash of the engine is shown in the chat, which reconnects on request or when the engine is back", async () => {
  model.say({ text: "Still here." });
  await startTask(await newFolder("Survive"), "Survive.");
  await status("idle");
  const stopped = app.page.getByText("The coding engine on this computer stopped.");
  // The first pass reconnects from the chat. The second starts the engine without the chat's help,
  // and the chat has to notice by itself.
  for (const comeBack of [() => part.task!.reconnect(), () => velmoDesktop.local.start()]) {
    // The process is looked up in each pass because a restarted engine is a new one. SIGKILL can't
    // be caught, so the engine has no chance to say goodbye.
    process.kill(enginesOf(home)[0]!, "SIGKILL");
    await stopped.waitFor();
    await app.page.evaluate(comeBack);
    await stopped.waitFor({ state: "detached" });
    await chat().getByText("Still here.").waitFor();
  }
});

test("a terminal replays its output once, knows its size and says why it ended", async () => {
  const folder = await newFolder("Shell");
  // The terminal starts with 80 columns and 24 rows, before it is displayed anywhere.
  const { id } = (await app.page.evaluate((folder) => velmoDesktop.local.terminal.open(folder, 80, 24), folder)) as {
    id: string;
  };
  const open = () =>
    app.page.evaluate(
      (terminal) => {
        // A click on the button that opens the terminal would take the focus from the composer, too.
        if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
        part.show({ terminal });
      },
      { folder, id },
    );
  const text = () => app.page.locator(".xterm-rows").innerText();
  await open();
  const screen = app.page.locator(".xterm-helper-textarea");
  await screen.waitFor();
  await until(async () => expect(await app.page.getByText("Starting the shell…").count()).toBe(0));
  // The typed command contains "mark$((40+2))", and only its output contains "mark42". A match
  // therefore proves that the shell ran it.
  await app.page.keyboard.type("echo mark$((40+2)); stty size\n");
  await until(async () => expect(await text()).toMatch(/mark42\s+\d+ \d+/));
  // `stty size` prints rows before columns. If "30 120" follows the mark, `slice` drops the full
  // match and leaves 30 rows and 120 columns.
  const [rows, columns] = /(\d+) (\d+)/
    .exec((await text()).split("mark42")[1]!)!
    .slice(1)
    .map(Number);
  // More than the initial 80 columns means that the shell was told the size of the visible
  // terminal.
  expect(columns).toBeGreaterThan(80);
  expect(rows).toBe(await app.page.locator(".xterm-rows > div").count());
  await app.page.evaluate(() => part.show({}));
  await open();
  // Splitting at a mark that occurs once gives two pieces. A second replay would give three, and
  // lost output only one.
  await until(async () => expect((await text()).split("mark42")).toHaveLength(2));
  // Ctrl+W is a shortcut of the menu, and deletes a word in every shell.
  await app.page.keyboard.type("echo last word");
  // Deletes "word" and leaves "echo last ", so typing "key" makes the shell print "last key". Had
  // the menu taken the shortcut, the line would be different.
  await app.page.keyboard.press("Control+w");
  await app.page.keyboard.type("key\n");
  await until(async () => expect(await text()).toMatch(/^last key/m));
  // The double click near the left edge selects the first word only, so "last" is what must be
  // copied.
  await app.page.locator(".xterm-rows > div", { hasText: /^last key/ }).dblclick({ position: { x: 5, y: 5 }, force: true });
  await app.page.keyboard.press("Control+Shift+C");
  await until(async () => expect(await app.page.evaluate(() => navigator.clipboard.readText())).toBe("last"));
  await app.page.keyboard.type("exit 3\n");
  await until(async () => expect(await text()).toMatch(/\[.+\]/));
});

test("renaming, pinning and deleting a task in the sidebar survive a restart, and its files are preserved", async () => {
  const folder = await newFolder("Keep");
  writeFileSync(join(folder, "kept.txt"), "mine");
  model.say({ text: "Done." });
  const id = await startTask(folder, "Keep this.");
  await status("idle");
  await app.page.goto("http://velmo-app.localhost/");
  const sidebar = () => app.page.getByRole("navigation", { name: "Primary" });
  // The link contains the task's id, so the same row is found before and after the renaming.
  const row = (name: string) => sidebar().locator(`a[href="/local/${id}"]`, { hasText: name });
  // A context menu that is opened while the studio is loading may close with its row: open it again.
  const choose = (item: string) =>
    until(async () => {
      await row("").click({ button: "right" });
      // The short timeout ends an attempt whose menu has closed, so the row can be clicked again
      // within the 30 seconds.
      await app.page.getByRole("menuitem", { name: item }).click({ timeout: 2_000 });
    }, 30_000);
  await choose("Rename…");
  await app.page.getByLabel("Task name").fill("My keepsake");
  await app.page.getByRole("button", { name: "Save" }).click();
  await row("My keepsake").waitFor();
  await choose("Add to favorites");
  await app.stop();
  // `row`, `sidebar` and `choose` read `app` at each call, so they work on the new window from
  // here on.
  app = await start();
  await row("My keepsake").waitFor();
  expect(await sidebar().locator('a[href^="/local/"]').first().innerText()).toBe("My keepsake");
  await app.page.evaluate(() => velmoDesktop.local.start());
  const listed = () => engine<{ id: string; title: string }[]>("/experimental/session");
  // The engine has the new name too, so it isn't just a label in the sidebar.
  expect((await listed()).find((task) => task.id === id)?.title).toBe("My keepsake");
  await choose("Delete…");
  await app.page.getByRole("button", { name: "Delete" }).click();
  await until(async () => expect(await row("").count()).toBe(0));
  expect((await listed()).map((task) => task.id)).not.toContain(id);
  // Deleting removes the task from the sidebar and the engine, but not the person's files.
  expect(existsSync(join(folder, "kept.txt"))).toBe(true);
});

test("signing out needs a confirmation while a task is working", async () => {
  // The task would work forever, so it is certain to be busy at both attempts to sign out.
  model.say({ text: "I begin.", until: new Promise(() => {}) });
  const box = await openNewTask(app.page, "Work");
  await box.fill("Work long.");
  await box.press("Enter");
  await app.page.getByText("I begin.").waitFor();
  const question = app.page.getByRole("alertdialog", { name: "Sign out while a task is working?" });
  const signOut = async () => {
    await app.page.getByRole("button", { name: "Open profile menu" }).click();
    await app.page.getByRole("menuitem", { name: "Sign out" }).click();
    await question.waitFor();
  };
  await signOut();
  await question.getByRole("button", { name: "Cancel" }).click();
  expect(await app.page.evaluate(() => velmoDesktop.auth.get())).toBeTruthy();
  // Cancelling must leave both the session and the running engine as they were.
  expect(enginesOf(home)).toHaveLength(1);
  await signOut();
  await question.getByRole("button", { name: "Sign out" }).click();
  await until(() => expect(enginesOf(home)).toHaveLength(0));
});
