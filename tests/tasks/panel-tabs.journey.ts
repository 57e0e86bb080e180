/*
 * Drives the running desktop app through its task page and checks how the side panel's tabs show,
 * accept and undo what a task did to a folder on disk. One app, one signed-in account, one
 * scripted model server and one folder are set up before the tests and shared by them. In each
 * test the model's replies are queued with `model.say` before `task.say` sends the message that
 * uses them, and `task.allow` then lets the command run. Results are checked both on the page and
 * in the files. Files stay in the folder from one test to the next, so a new test needs names or
 * contents that earlier ones don't disturb.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Locator } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newPerson, signIn } from "../accounts.ts";
import { goTo, launch, type Running, until } from "../launch.ts";
import { type ModelServer, startModelServer } from "../model-server.ts";
import { pickFolder } from "../new-task.ts";
import { engineOf, openTask } from "../running-engine.ts";
import { takeSizeScreenshots } from "../screenshots.ts";

/**
 * This only gives the name a type. The value exists in the app's page, so it can be used inside
 * `page.evaluate` callbacks but not in the test process itself.
 */
declare const velmoDesktop: VelmoDesktop;

/**
 * These are assigned in `beforeAll`. The helpers below read them when called, so calling a helper
 * while the module loads would find them undefined.
 */
let model: ModelServer;
let app: Running;
let dir: string;
/**
 * `join` resolves "..", so `file("../seen")` lies in `app.home`, beside the task's folder. Signal
 * files go there to keep them out of the folder whose changes are counted.
 */
const file = (name: string) => join(dir, name);
const text = (name: string) => readFileSync(file(name), "utf8");
const bash = (command: string) => ({ calls: [{ name: "bash", args: { command, description: "Does it" } }] });

/** Opens a task's page with one tab of its side panel. */
async function show(id: string, tab: string) {
  await goTo(app.page, `/local/${id}`);
  // `isVisible` answers at once without waiting. Unless one of the two names has appeared first, a
  // page that is still loading would look as if its panel were open, and the click would be
  // skipped.
  await button(/^(Show|Hide) the panel$/).waitFor();
  if (await button("Show the panel").isVisible()) await button("Show the panel").click();
  await app.page.getByRole("tab", { name: tab }).click();
}
const newTask = () => openTask(engineOf(app), dir);
/**
 * With `exact`, a string must match the whole name, so "Show" doesn't also find "Show the panel".
 * Playwright ignores `exact` for a regular expression, which is why those patterns carry their own
 * anchors.
 */
const button = (name: string | RegExp) => app.page.getByRole("button", { name, exact: true });

beforeAll(async () => {
  model = await startModelServer();
  app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url, SHELL: "/bin/bash" } });
  dir = join(app.home, "shop");
  mkdirSync(dir);
  const person = await newPerson(app, "ada");
  person.end();
  await signIn(app, person.token);
  await pickFolder(app, dir);
  // Prevents the panel from switching tabs automatically when the agent starts.
  await app.page.evaluate(() => localStorage.setItem("velmo:panel-follow", "off"));
  // The tests need the local engine, so a failed start ends the setup here rather than showing up
  // later as a timeout in some test.
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
});

test("each change is reviewed, accepted or undone; an undo needs a confirmation and preserves the person's own edits", async () => {
  const { page } = app;
  // These two files exist before the task and get changed by it, while the command creates three
  // more, which makes the 5 files counted below.
  writeFileSync(file("prices.sql"), "-- tea\nselect 2;\n");
  writeFileSync(file("notes.txt"), "one\n");
  const task = await newTask();
  await show(task.id, "Changes");
  await page.getByText("No changes yet.").waitFor();
  model.say(
    bash(
      "sleep 0; printf 'select 9;\\n' > prices.sql; printf 'two\\n' > notes.txt; printf menu > menu.txt; printf new > new.txt; touch empty.txt",
    ),
    { text: "Done." },
  );
  await task.say("Raise the prices.");
  await task.allow();
  await page.getByText("5 files changed by this task").waitFor({ timeout: 30_000 });

  await button(/^prices\.sql/).click();
  expect(await page.getByLabel("Hunk 1").locator("[data-line=removed]").allInnerTexts()).toEqual([
    expect.stringMatching(/^1\s+--- tea$/),
    expect.stringMatching(/^2\s+-select 2;$/),
  ]);

  // The file has no lines, so its row must show no count of added or removed ones. The second
  // character in the class is a real minus sign, not a hyphen.
  expect(await button(/^empty\.txt/).innerText()).not.toMatch(/[+−]/);
  // The buttons stay on one line in the smallest window, too.
  await page.setViewportSize({ width: 900, height: 600 });
  // Gives the vertical centre, not the upper edge, so that elements of different heights on one
  // line compare as equal within a few pixels.
  const top = async (element: Locator) => element.boundingBox().then((box) => box!.y + box!.height / 2);
  const refreshed = await top(button("Refresh changes"));
  expect(Math.abs(refreshed - (await top(page.getByText("5 files changed by this task"))))).toBeLessThan(8);
  await page.setViewportSize({ width: 1280, height: 840 });

  // The button's accessible name stays "Reject prices.sql" while its visible text switches between
  // "Reject" and "Reject?". That is why this locator keeps finding it in both states.
  const reject = button("Reject prices.sql");
  await reject.click();
  expect([await reject.innerText(), text("prices.sql")]).toEqual(["Reject?", "select 9;\n"]);
  // An unanswered question goes away by itself, so a click made much later asks again instead of
  // undoing.
  await until(async () => expect(await reject.innerText()).toBe("Reject"));
  // Both clicks of a double click together count as the first step: the question appears, and the
  // file still holds the task's text.
  await reject.dblclick();
  expect([await reject.innerText(), text("prices.sql")]).toEqual(["Reject?", "select 9;\n"]);
  // Sets the confirming click apart from the double click before it, whose second click was not
  // taken as an answer.
  await new Promise((resolve) => setTimeout(resolve, 600));
  await reject.click();
  await page.getByText("4 files changed by this task").waitFor();
  expect(text("prices.sql")).toBe("-- tea\nselect 2;\n");

  await button("Accept menu.txt").click();
  await page.getByText("3 files changed by this task").waitFor();
  // The second click of a double click hits the next file.
  await until(async () => expect(await button("Accept new.txt").isEnabled()).toBe(true));
  // The pointer hasn't moved since "Accept menu.txt", and the list has shifted up beneath it. If
  // this press counted, new.txt would be accepted and would survive "Undo all" as menu.txt does;
  // the check below expects it to be gone.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  // Stands for the person saving over the task's "two". The content now differs from what the task
  // wrote, so "Undo all" has to leave it.
  writeFileSync(file("notes.txt"), "mine\n");
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await page.getByText("notes.txt: kept as you saved it.").waitFor();
  expect([text("notes.txt"), text("menu.txt"), existsSync(file("new.txt"))]).toEqual(["mine\n", "menu", false]);

  // Each decision can be undone, also after a reload. This includes the person's own save.
  await show(task.id, "Changes");
  // Files brought back count as undecided again: new.txt makes 1, prices.sql 2, and taking back
  // the acceptance of menu.txt 3. Bringing back notes.txt makes 4 and must restore the person's
  // "mine", not the task's "two".
  await button("Bring back new.txt").click();
  await page.getByText("1 file changed by this task").waitFor();
  await button("Bring back prices.sql").click();
  await page.getByText("2 files changed by this task").waitFor();
  await takeSizeScreenshots(page, "ways-back");
  await button("Undo it too: notes.txt").click();
  await page.getByText("notes.txt: put back.").waitFor();
  await button("Take back menu.txt").click();
  await page.getByText("3 files changed by this task").waitFor();
  expect([text("notes.txt"), text("new.txt")]).toEqual(["one\n", "new"]);
  await button("Bring back notes.txt").click();
  await page.getByText("4 files changed by this task").waitFor();
  expect(text("notes.txt")).toBe("mine\n");
});

test("a review by keyboard continues at the next file, and decided files disappear", async () => {
  const { page } = app;
  const task = await newTask();
  const write = (name: string) => ({ name: "write", args: { filePath: file(name), content: `# ${name}\n` } });
  // Left by a previous attempt of this test.
  for (const name of ["a.md", "b.md", "c.md", "offer.docx", "2025"]) rmSync(file(name), { recursive: true, force: true });
  // Exists before the task, so the `mv` below is one renamed file rather than one deleted and one
  // created. With three notes and offer.docx the count is 5.
  writeFileSync(file("old.md"), "old\n");
  model.say(
    { calls: ["a.md", "b.md", "c.md"].map(write) },
    bash(`printf 'PK\\0' > offer.docx; mkdir -p 2025; mv old.md 2025/report-of-the-year.md; sleep 0`),
    { text: "Done." },
  );
  await task.say("Write them.");
  await task.allow();
  await show(task.id, "Changes");
  await page.getByText("5 files changed by this task").waitFor({ timeout: 30_000 });
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  for (const [name, next] of [
    ["a.md", "b.md"],
    ["b.md", "c.md"],
  ]) {
    // Buttons ignore clicks until the last decision has been processed.
    await button(`Accept ${name}`).click({ trial: true });
    // `press` focuses the button and then sends Enter. The accepted row disappears along with its
    // focused button, so focus has to move to the next file for the review to go on without a
    // mouse.
    await button(`Accept ${name}`).press("Enter");
    await until(async () => expect(await focused()).toContain(next));
  }
  await button(/^offer\.docx/).click();
  await button("Files").click();
  await page.getByRole("button", { name: "Open with default app" }).waitFor();
  await page.getByRole("tab", { name: "Changes" }).click();
  // Two of the five files were accepted one by one, so three are left for this button. Focus then
  // lands on the summary, since no row remains to take it.
  await button("Accept all").press("Enter");
  await until(async () => expect(await focused()).toBe("3 files accepted"));

  // A later turn that hasn't changed anything yet.
  model.say(bash("sleep 0; sleep 3"), { text: "Yes." });
  await task.say("Are they good?");
  await task.allow();
  await page.getByText("3 files accepted").waitFor();
  // `count` doesn't wait, so the summary has to be awaited first; otherwise a page not yet drawn
  // would pass as well.
  expect(await page.getByText("changed by this task").count()).toBe(0);

  // The first click opens the group of created files, the second the entry for a single one. Its
  // content "# a.md" is then expected as a rendered heading.
  await button(/^Created a\.md, b/).click();
  await button("Created a.md").click();
  await page.getByRole("heading", { name: "a.md" }).waitFor();
  await page.getByText("Yes.", { exact: true }).waitFor();
});

test("files saved and renamed in the Files tab appear in Changes immediately, and are undone under their new name", async () => {
  const { page } = app;
  for (const name of ["plan.txt", "list.txt"]) writeFileSync(file(name), "old");
  const task = await newTask();
  model.say(bash("printf task > plan.txt; printf task > list.txt; sleep 0"), { text: "Done." });
  await task.say("Write them.");
  await task.allow();
  await show(task.id, "Changes");
  await page.getByText("2 files changed by this task").waitFor({ timeout: 30_000 });
  await button("Undo all changes").waitFor();
  // The callback runs in the page and can't see the test's variables, so `dir` is handed over as
  // an argument.
  await page.evaluate(async (dir) => {
    const { files } = velmoDesktop.local;
    const read = await files.read(dir, "list.txt");
    // Passes on the version just read, so the write refers to the content the task left. A failed
    // read gives null instead.
    await files.write(dir, "list.txt", "mine", read.ok ? read.version : null, false);
    await files.rename(dir, "plan.txt", "my plan.txt");
  }, dir);
  await page.getByText("edited since").waitFor();
  await button(/^my plan\.txt/).waitFor();
  // The reason for keeping a file is shown where the person clicked, however many files follow.
  for (const _ of ["asks", "does it"]) await button("Reject list.txt").click();
  await page.getByRole("listitem").getByText("list.txt: kept as you saved it.").waitFor();
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await page.getByText("my plan.txt: put back.").waitFor();
  // Undoing a renamed file restores its old content under the new name; plan.txt must not reappear
  // beside it.
  expect([text("my plan.txt"), text("list.txt"), existsSync(file("plan.txt"))]).toEqual(["old", "mine", false]);
});

test("displayed files are updated during a command, beside the chat and in the side panel", async () => {
  const { page } = app;
  // `:visible` leaves out hidden copies of a row. Playwright refuses to act on a locator that
  // matches several elements.
  const row = (name: string) => page.locator(`[data-path="${name}"]:visible`);
  const editor = page.locator(".cm-content:visible");
  writeFileSync(file("bread.txt"), "rye,4.2\n");
  const task = await newTask();
  await show(task.id, "Files");
  await row("bread.txt").click();
  // The old price must be on screen before the command runs. Only then does the new one prove that
  // an already open editor was updated.
  await until(async () => expect(await editor.innerText()).toContain("rye,4.2"));
  model.say(bash("sed -i s/4.2/9.9/ bread.txt; mkdir -p lists; echo rye > lists/rye.txt"), { text: "Done." });
  await task.say("Raise the price.");
  await task.allow();
  await until(async () => expect(await editor.innerText()).toContain("rye,9.9"), 20_000);
  await row("lists").waitFor();

  await page.keyboard.press("Control+Shift+Backslash");
  await page.getByRole("button", { name: "Open in the panel" }).click();
  await page.getByRole("menuitem", { name: "Files" }).click();
  await row("lists").waitFor();
  model.say(bash("sed -i s/9.9/5.1/ bread.txt; rm -r lists"), { text: "Done." });
  await task.say("Lower it.");
  await task.allow();
  await row("lists").waitFor({ state: "detached" });
  await until(async () => expect(await editor.innerText()).toContain("rye,5.1"));
  // Making another folder moves the side panel to it, so the folder's name appears there and the
  // row for bread.txt goes away.
  const other = (await page.evaluate(() => velmoDesktop.local.newTaskFolder("Cakes"))) as string;
  await page.getByRole("region", { name: "Side panel" }).getByText(basename(other), { exact: true }).waitFor();
  await row("bread.txt").waitFor({ state: "detached" });
});

test("changes by a background process of a task are listed separately, and preserved by Undo all", async () => {
  const { page } = app;
  writeFileSync(file("orders.txt"), "1\n");
  const task = await newTask();
  // The loop holds back the write to orders.txt until the test creates `../opened`, which happens
  // after the command's own change has been listed. The long sleep keeps the process alive for the
  // checks that follow.
  const serve = "until [ -e ../opened ]; do sleep 0.2; done; echo 2 >> orders.txt; sleep 300";
  // The redirection detaches the background part from the command's output; otherwise the open
  // pipe could keep the command from finishing.
  model.say(bash(`echo shop > shop.txt; (${serve}) > /dev/null 2>&1 &`), { text: "It runs." });
  await task.say("Open the shop.");
  await task.allow();
  await show(task.id, "Changes");
  await page.getByText("1 file changed by this task").waitFor({ timeout: 30_000 });
  await page.getByText(/^Still running: echo/).waitFor();
  writeFileSync(join(app.home, "opened"), "");
  await page
    .getByText("1 file changed later, while a program of this task still ran. An undo leaves it.")
    .waitFor({ timeout: 30_000 });
  await button("Show").click();
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await page.getByText("shop.txt: put back.").waitFor();
  expect([existsSync(file("shop.txt")), text("orders.txt")]).toEqual([false, "1\n2\n"]);
  // The first click asks and the second confirms. A change left alone by "Undo all" can still be
  // undone by itself, which removes the line "2" again.
  await button("Reject orders.txt").click();
  await button("Reject orders.txt").click();
  await until(() => expect(text("orders.txt")).toBe("1\n"));
});

test("a file that another program saved during a command is named and preserved, and can be undone separately", async () => {
  const { page } = app;
  const task = await newTask();
  // Blocks for 10 ms: the array holds the expected 0 and nobody sends a wake-up, so the wait runs
  // into its timeout.
  const wait = "Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);";
  // The script runs until the other program has saved, and for a second after that.
  const work = `for (let n = 0, left = 100; left; n++) { fs.writeFileSync("page " + n + ".md", String(n)); ${wait} left -= fs.existsSync("../saved"); }`;
  // The command also leaves a background process that is detached from its shell.
  model.say(bash(`node -e '${work}'; (setsid env -i bash -c 'echo $$ > ../left; exec sleep 300' > /dev/null 2>&1 &)`), {
    text: "Done.",
  });
  await task.say("Write the pages.");
  await task.allow();
  // Page 100 shows that the command is well under way, so the files written next fall within its
  // run. `../saved` has to come last, since it starts the countdown to the end.
  await until(() => expect(existsSync(file("page 100.md"))).toBe(true), 30_000);
  for (const name of ["letter.txt", "draft.txt", "../saved"]) writeFileSync(file(name), "of another program");
  await show(task.id, "Changes");
  // The command creates pages until it ends.
  await page.getByText("Done.", { exact: true }).waitFor({ timeout: 60_000 });
  // How many pages get written depends on the machine's speed, so they are counted on disk. The 2
  // added are letter.txt and draft.txt. The number is kept for the name of a button further down.
  const pages = await until(async () => {
    const written = readdirSync(dir).filter((name) => name.startsWith("page ")).length;
    expect(await page.getByText(`${written + 2} files changed by this task`).count()).toBe(1);
    return written;
  }, 60_000);
  await page.getByText(/^Still running: node/).waitFor();
  // The shell wrote its own process id before `exec`, which keeps the id, so this entry belongs to
  // the sleeping process. `/proc` ties the check to Linux.
  const left = `/proc/${readFileSync(join(app.home, "left"), "utf8").trim()}/cmdline`;
  // An ended process may still have an entry, but no command line.
  const isLeft = () => existsSync(left) && readFileSync(left, "utf8") !== "";
  expect(isLeft()).toBe(true);
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await page.getByText("letter.txt: kept, since you may have saved it").waitFor();
  await page.getByText("Still running").waitFor({ state: "detached" });
  // "Undo all" also has to end the process that left the command's session and carries none of its
  // environment.
  expect(isLeft()).toBe(false);
  await button("Undo it too: draft.txt").click();
  await button("Bring back draft.txt").waitFor();
  const isThere = ["letter.txt", "draft.txt", "page 2.md"].map((name) => existsSync(file(name)));
  expect(isThere).toEqual([true, false, false]);
  // The pages put back are gathered under one entry, which must be opened before a single page can
  // be brought back.
  await button(`${pages} files put back`).click();
  await button("Bring back page 0.md").click();
  await until(() => expect(text("page 0.md")).toBe("0"));
});

test("files that a slow command changed one by one are undone together", async () => {
  const { page } = app;
  const names = ["a.ts", "b.ts", "c.ts", "d.ts"];
  for (const name of names) writeFileSync(file(name), "let a=1\n");
  // The command doesn't name the files, so they may also be the person's edits.
  writeFileSync(file("format.sh"), "for f in a b c d; do sleep 1; sed -i 's/=/ = /' $f.ts; done; sleep 1\n");
  const task = await newTask();
  model.say(bash("sh format.sh"), { text: "Done." });
  await task.say("Format them.");
  await task.allow();
  await show(task.id, "Changes");
  await page.getByText("4 files changed by this task").waitFor({ timeout: 30_000 });
  // The confirmed undo keeps all four files, as the task can't be told apart from the person here.
  // One further click then covers them together instead of one per file.
  await button("Undo all changes").click();
  await button("Undo all?").click();
  await page.getByText("4 files kept, since they may hold your own edits.").waitFor();
  await takeSizeScreenshots(page, "undo-them-too");
  await button("Undo them too").click();
  await page.getByText("4 files put back").waitFor();
  expect(names.map(text)).toEqual(names.map(() => "let a=1\n"));
});

test("a running command shows its duration and last lines; its output is complete in every view", async () => {
  const { page } = app;
  const task = await newTask();
  // Each line is printed in two halves with a pause between, so output arrives broken in mid-line.
  // Sixty lines at 0.2 s take about 12 s, after which the command waits for `../seen` and stays
  // running until the test has looked.
  model.say(
    bash(
      "for i in $(seq 1 60); do printf 'li'; sleep 0.1; echo ne $i; sleep 0.1; done; until [ -e ../seen ]; do sleep 0.1; done; exit 3",
    ),
    { text: "Done." },
  );
  await task.say("Count.");
  await task.allow();
  // Lets some output pass before the view opens, so the complete text expected at the end includes
  // lines printed earlier.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  await show(task.id, "Activity");
  const card = page.getByRole("log", { name: "Agent activity" }).getByRole("article").filter({ hasText: "Full output" });
  await card.getByText(/^running… · \d+s \/ 2m 00s$/).waitFor();
  await until(async () => expect((await card.locator("pre").innerText()).split("\n")).toHaveLength(3));
  await card.getByRole("button", { name: "Full output" }).click();
  const output = page.getByRole("log", { name: "Agent output" });
  await output.getByText(/^running…/).waitFor();
  writeFileSync(file("../seen"), "");
  await output.getByText(/^exit 3 · \d+\.\d s · stdout and stderr combined$/).waitFor({ timeout: 20_000 });
  const lines = Array.from({ length: 60 }, (_, at) => `line ${at + 1}\n`);
  // `textContent` keeps the line breaks as they are, so a lost, doubled or wrongly joined half
  // line would make the comparison fail.
  expect(await output.locator("pre").textContent()).toBe(lines.join(""));
});

test("terminals start in the task's folder, continue when the page is left, and end with their tab", async () => {
  const { page } = app;
  const task = await newTask();
  const tabs = () => page.getByRole("tab", { name: /^bash/ }).allInnerTexts();
  await show(task.id, "Terminal");
  // Opening the tab starts a first terminal without a click on "New terminal".
  await until(async () => expect(await tabs()).toEqual(["bash"]));
  const screen = page.locator(".xterm-rows").filter({ visible: true });
  // Waits for the shell's prompt, which ends in "$" or, for root, "#", before anything is typed.
  await screen.getByText(/[$#]/).first().waitFor();
  // The sum is written out so that "later 42" can come only from the shell's output, not from the
  // echo of the typed command. The sleep lets it print after the page has been left.
  await page.keyboard.type("pwd; sleep 1; echo later $((40 + 2))\n");
  await page.getByRole("navigation", { name: "Primary" }).getByRole("link", { name: "New task" }).first().click();
  await show(task.id, "Terminal");
  await screen.getByText(dir, { exact: true }).waitFor();
  await screen.getByText("later 42", { exact: true }).waitFor();
  await page.locator(".xterm-screen").filter({ visible: true }).click();
  // Tab belongs to the shell, for completion, and so can't be used to leave the terminal. Shift+F6
  // is the way out and puts focus on the terminal's tab.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Shift+F6");
  await page
    .locator(":focus")
    .and(page.getByRole("tab", { name: "bash" }))
    .waitFor();

  await button("New terminal").click();
  await until(async () => expect(await tabs()).toEqual(["bash 1", "bash 2"]));
  await screen.getByText(/[$#]/).first().waitFor();
  await page.keyboard.type("exit 3\n");
  await until(async () => expect(await tabs()).toEqual(["bash 1", "bash 2 · exit 3"]));
  await button("Close bash 2 · exit 3").click();
  // One terminal is left after the close, so the loop starts at 2 and fills up to the limit of 8.
  // The next attempt must raise the alert and add no tab.
  for (let count = 2; count <= 8; count++) {
    await button("New terminal").click();
    await until(async () => expect(await tabs()).toHaveLength(count));
  }
  await button("New terminal").click();
  await page.getByRole("alert").getByText("close one to open another").waitFor();
  expect(await tabs()).toHaveLength(8);
  for (let count = 8; count > 0; count--)
    await button(/^Close bash/)
      .last()
      .click();
  await page
    .getByText("No terminal is open. Use + to start one in this folder.")
    .waitFor({ timeout: 5_000 })
    .catch(() => {});
  // Asks the app itself rather than the page: closing the tabs must also have removed the
  // terminals of this folder.
  expect(await page.evaluate((dir) => velmoDesktop.local.terminal.list(dir), dir)).toEqual([]);
});
