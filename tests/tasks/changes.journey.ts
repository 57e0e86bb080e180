/*
 * Runs the launched application against a model server with prepared answers, and compares the
 * files on disk with the changes that the application reports. Calls to the application go through
 * `app.page.evaluate`, while the tests play the person and other programs by writing files
 * directly. The tests share `home`, `dir`, `model` and `app` and need their order: the large
 * picture and the searched note, for example, are left by the first test. Two tests also stop and
 * relaunch the application to see what survives.
 */
import { execFileSync } from "node:child_process";
import {
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join, relative } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { VelmoDesktop } from "../../app/bridge/channels.ts";
import { newAccount } from "../accounts.ts";
import { launch, newHome, type Running, until } from "../launch.ts";
import { type ModelRequest, type ModelServer, startModelServer } from "../model-server.ts";
import { engineOf, openTask, processesOf } from "../running-engine.ts";

/**
 * Exists only in the application's page. Functions given to `evaluate` run there and can't see
 * this module's variables, so folders and ids are passed as arguments.
 */
declare const velmoDesktop: VelmoDesktop;

const home = newHome();
const dir = join(home, "shop");
const text = (file: string) => readFileSync(join(dir, file), "utf8");
/**
 * The zero byte at the end makes this unlike plain text; undoing must restore it too.
 */
const PICTURE = "the only copy\0";
let model: ModelServer;
/**
 * Reassigned at each relaunch. The helpers read it when they are called, so they use the current
 * application.
 */
let app: Running;

beforeAll(async () => {
  mkdirSync(dir);
  // The Windows line ends matter: undoing must bring back exactly these bytes.
  writeFileSync(join(dir, "prices.txt"), "tea 2\r\ncake 3\r\n");
  writeFileSync(join(dir, "notes.txt"), "first\n");
  for (const name of ["cat.png", "dog.png"]) writeFileSync(join(dir, name), PICTURE);
  model = await startModelServer();
  // The application's initial project folder needs no permission.
  app = await launch({ home, env: { VELMO_CODE_PROXY_URL: model.url, VELMO_CODE_PROJECT: dir } });
});

const list = async (task: string) => {
  const answer = await app.page.evaluate(([dir, task]) => velmoDesktop.local.changes.list(dir, task), [dir, task] as const);
  // A failed answer is returned whole, so a comparison with the expected list fails and shows the
  // error.
  return answer.ok ? answer.changes.map(({ path, status, edited }) => ({ path, status, edited })) : answer;
};
const reject = async (task: string) => {
  // `null` instead of a list of paths undoes all changes of the task.
  const answer = await app.page.evaluate(([dir, task]) => velmoDesktop.local.changes.reject(dir, task, null), [
    dir,
    task,
  ] as const);
  // Sorted by path, so that the expectations don't depend on the order in which files were
  // restored.
  return answer.ok ? answer.results.sort((a, b) => (a.path < b.path ? -1 : 1)) : answer;
};

test("the agent's changes by tools and commands can be undone after a restart, and the person's edits are preserved", async () => {
  // The studio signs out accounts that its server doesn't know.
  await app.page.evaluate((token) => velmoDesktop.auth.set(token), await newAccount(app, "ada"));
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const { id, say, allow } = await openTask(engineOf(app), dir);
  const command = "sleep 0 && printf 'tea 9' > prices.txt && printf new > orders.txt && printf KEY=1 > .env";
  // A named pipe: `cat` waits on it until a writer has opened and closed it, which lets the test
  // decide how long the command runs.
  const pipe = join(dir, "node_modules/pipe");
  mkdirSync(dirname(pipe));
  execFileSync("mkfifo", [pipe]);
  model.say(
    { calls: [{ name: "bash", args: { command: "cat node_modules/pipe", description: "Reads until it is told to end" } }] },
    { calls: [{ name: "bash", args: { command, description: "Raises the prices" } }] },
    { calls: [{ name: "write", args: { filePath: join(dir, "menu.txt"), content: "tea" } }] },
    { calls: [{ name: "write", args: { filePath: join(dir, "parts/button/index.js"), content: "new" } }] },
    { calls: [{ name: "bash", args: { command: "echo x > cat.png", description: "Replaces a picture" } }] },
    { calls: [{ name: "read", args: { filePath: join(dir, "dog.png") } }] },
    { calls: [{ name: "write", args: { filePath: join(dir, "dog.png"), content: "x" } }] },
    { text: "Done." },
  );
  await say("Raise the prices and write a menu.");
  // Another program saves a file at the moment when a read-only command starts.
  const end = await until(async () => openSync(pipe, constants.O_WRONLY | constants.O_NONBLOCK), 60_000);
  // This save falls within the run of the agent's command, but `notes.txt` must not appear among
  // the agent's changes below.
  writeFileSync(join(dir, "notes.txt"), "the first\n");
  // Closing the only writer ends the input of `cat`, so the command finishes and the agent goes
  // on.
  closeSync(end);
  await allow();
  await allow();
  const all = [
    { path: ".env", status: "added", edited: false },
    { path: "cat.png", status: "modified", edited: false },
    { path: "dog.png", status: "modified", edited: false },
    { path: "menu.txt", status: "added", edited: false },
    { path: "orders.txt", status: "added", edited: false },
    { path: "parts/button/index.js", status: "added", edited: false },
    { path: "prices.txt", status: "modified", edited: false },
  ];
  await until(async () => expect(await list(id)).toEqual(all), 30_000);

  await app.stop();
  // The same home and folder are used again, so the list must come from what was stored before the
  // stop.
  app = await launch({ home, env: { VELMO_CODE_PROXY_URL: model.url, VELMO_CODE_PROJECT: dir } });
  expect(await list(id)).toEqual(all);
  // The person changes a file that the agent added. Undoing must report a conflict for it and keep
  // the new text.
  writeFileSync(join(dir, "menu.txt"), "tea and cake");
  expect(await reject(id)).toMatchObject([
    { path: ".env", ok: true },
    { path: "cat.png", ok: true },
    { path: "dog.png", ok: true },
    { path: "menu.txt", ok: false, conflict: true },
    { path: "orders.txt", ok: true },
    { path: "parts/button/index.js", ok: true },
    { path: "prices.txt", ok: true },
  ]);
  // The folder `parts` is gone as well, although the agent's tool created it only as a parent.
  // `node_modules` stays because it belongs to the test.
  expect([text("prices.txt"), text("menu.txt"), text("cat.png"), text("dog.png"), readdirSync(dir).sort()]).toEqual([
    "tea 2\r\ncake 3\r\n",
    "tea and cake",
    PICTURE,
    PICTURE,
    ["cat.png", "dog.png", "menu.txt", "node_modules", "notes.txt", "prices.txt"],
  ]);
  // The agent's versions are moved to the trash, not erased. They lie there under their plain
  // names, so `parts/button/index.js` appears as `index.js`.
  const trashed = [".env", "cat.png", "dog.png", "index.js", "orders.txt", "prices.txt"];
  expect(readdirSync(join(home, "data/Trash/files")).sort()).toEqual(trashed);
  // The change that couldn't be undone stays listed, now marked as edited.
  expect(await list(id)).toEqual([{ path: "menu.txt", status: "added", edited: true }]);
});

test("the agent can't overwrite a file that the person has saved since the agent read it", async () => {
  const file = join(dir, "page.html");
  writeFileSync(file, "<h1>one</h1>");
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const { say } = await openTask(engineOf(app), dir);
  const read = { calls: [{ name: "read", args: { filePath: file } }] };
  const write = (content: string) => ({ calls: [{ name: "write", args: { filePath: file, content } }] });
  const refusals: string[] = [];
  // The outer call only fixes the text. The inner function runs when the model is asked for its
  // next step, so the person's save falls between the agent's last look at the file and its write.
  const writeOverSaved = (saved: string) => () => {
    writeFileSync(file, saved);
    return write("<h1>of the agent</h1>");
  };
  // The request that follows a refused write carries the refusal as its result. The file's content
  // is recorded at the same moment, to show that the write changed nothing, and then the agent
  // reads the file again.
  const readAfterRefusal = ({ results: [refusal] }: ModelRequest) => {
    refusals.push(refusal!, readFileSync(file, "utf8"));
    return read;
  };
  // Looking at the file with `cat` doesn't count as reading, so the first write is refused. After
  // a read, "two" goes through; the next save makes that knowledge outdated, and another read is
  // needed before the last write.
  model.say(
    { calls: [{ name: "bash", args: { command: "cat page.html", description: "Looks" } }] },
    writeOverSaved("<h1>of the person</h1>"),
    readAfterRefusal,
    write("<h1>two</h1>"),
    writeOverSaved("<h1>of the person again</h1>"),
    readAfterRefusal,
    write("<h1>of the person, three</h1>"),
    { text: "Done." },
  );
  await say("Change the heading.");
  await until(async () => expect(readFileSync(file, "utf8")).toBe("<h1>of the person, three</h1>"), 30_000);
  expect(refusals).toEqual([
    expect.stringContaining("You haven't read this file yet."),
    "<h1>of the person</h1>",
    expect.stringContaining("This file changed since you last read it."),
    "<h1>of the person again</h1>",
  ]);
});

test("the agent needs approval to replace a file that is too large for a backup", async () => {
  // Extends the file to 1100 MiB (1153433600 bytes) without writing that much data.
  truncateSync(join(dir, "cat.png"), 1100 * 1024 * 1024);
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const { say, questions, allow } = await openTask(engineOf(app), dir);
  model.say(
    { calls: [{ name: "bash", args: { command: "sed -i s/tea/tea/ prices.txt", description: "Tidies" } }] },
    { calls: [{ name: "bash", args: { command: "echo x > cat.png", description: "Replaces a picture" } }] },
  );
  await say("Tidy up and replace the picture.");
  await until(async () => {
    const wayBack = { gone: "Velmo can’t keep a copy of cat.png, which this may change." };
    expect(await questions()).toMatchObject([{ metadata: { card: { title: "Velmo wants to run a command", wayBack } } }]);
  }, 30_000);
  await allow();
  await until(async () => {
    // Allowing the first question isn't enough: another one follows, with the command that
    // replaces the picture, and it warns again that no copy can be kept.
    const agreed = [{ commands: [{ text: "echo x > cat.png" }] }];
    expect(await questions()).toMatchObject([
      { metadata: { card: { agreed, wayBack: { gone: expect.stringContaining("cat.png") } } } },
    ]);
  }, 30_000);
  // The full size shows that the command hasn't run while its question is open.
  expect(statSync(join(dir, "cat.png")).size).toBe(1100 * 1024 * 1024);
});

test("the Files tab finds files, never overwrites a newer version, and deletes to the trash", async () => {
  const answers = await app.page.evaluate(async (dir) => {
    const { files } = velmoDesktop.local;
    // Matches without regard to case: the line is "the first", as the first test left it. No file
    // name matches, so `names` is empty.
    const found = await files.search(dir, "FIRST");
    const read = await files.read(dir, "notes.txt");
    const version = read.ok ? read.version : null;
    const saved = await files.write(dir, "notes.txt", "second\n", version, false);
    // Uses the version from before the previous write. That write made it outdated, so this one
    // must be refused as a conflict.
    const late = await files.write(dir, "notes.txt", "third\n", version, false);
    return { found, saved: saved.ok, late, deleted: await files.remove(dir, "notes.txt") };
  }, dir);
  expect(answers).toEqual({
    found: {
      ok: true,
      names: [],
      matches: [{ path: "notes.txt", line: 1, text: "the first" }],
      truncated: false,
      leftOut: false,
    },
    saved: true,
    late: { ok: false, error: "This file changed on disk since you opened it.", conflict: true },
    deleted: { ok: true },
  });
  expect(readdirSync(dir)).not.toContain("notes.txt");
  // The trash holds the second text, so the refused third one never reached the file.
  expect(readFileSync(join(home, "data/Trash/files/notes.txt"), "utf8")).toBe("second\n");
});

test("undoing an interrupted task that renamed, removed and formatted files preserves the work of another task and the person", async () => {
  // A retried test uses a new folder.
  const attempt = Date.now().toString(36);
  const work = join(home, `work-${attempt}`);
  model.reset();
  // Both the initial content of the folder and, except for the two files changed by others, the
  // expected content after undoing.
  const files = { ".env": "KEY=1", "out/page.html": "<p>", "src/a.js": "let a=1", "mine.txt": "old", "outside.txt": "old" };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(work, path)), { recursive: true });
    writeFileSync(join(work, path), text);
  }
  // Maps each file's relative path to its text. Folders without files don't show up.
  const everything = () =>
    Object.fromEntries(
      readdirSync(work, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((path) => [relative(work, path), readFileSync(path, "utf8")]),
    );
  await app.stop();
  const start = () => launch({ home, env: { VELMO_CODE_PROXY_URL: model.url, VELMO_CODE_PROJECT: work } });
  app = await start();
  await app.page.evaluate((token) => velmoDesktop.auth.set(token), await newAccount(app, `bob${attempt}`));
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const [first, second] = [await openTask(engineOf(app), work), await openTask(engineOf(app), work)];
  const bash = (command: string) => ({ calls: [{ name: "bash", args: { command, description: "Works" } }] });
  // The path is put together when the command runs, so `src/a.js` doesn't occur in the command's
  // text and the change can't be found by reading it.
  const format = `node -e 'const p = ["s" + "rc", "a.j" + "s"].join("/"); fs.writeFileSync(p, "let a = 1")'`;
  // Each step runs only if the one before succeeded, so the file `done` proves that the renames
  // and the formatting are complete. The sleep then keeps the command running until the
  // application is killed.
  model.sayAbout("the first", bash(`mv .env settings.txt && mv out pages && ${format} && touch done && sleep 60`));
  const written = { name: "write", args: { filePath: join(work, "second.txt"), content: "second" } };
  model.sayAbout("the second", { calls: [written] }, { text: "Done." });
  await first.say("You are the first.");
  await first.allow();
  await until(() => expect(existsSync(join(work, "done"))).toBe(true), 30_000);

  // Wait: changes right after the command's start would be attributed to the command.
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  // Two kinds of foreign changes during the command: this one goes straight to the disk, the next
  // one through the application's own file editor.
  writeFileSync(join(work, "outside.txt"), "of another program");
  const saved = await app.page.evaluate(async (dir) => {
    const { files } = velmoDesktop.local;
    const read = await files.read(dir, "mine.txt");
    return files.write(dir, "mine.txt", "mine", read.ok ? read.version : null, false);
  }, work);
  expect(saved.ok).toBe(true);
  await second.say("You are the second.");
  await until(() => expect(existsSync(join(work, "second.txt"))).toBe(true), 30_000);
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  // The arguments of a process are separated by zero bytes here. The two expected matches are the
  // engine and the sleeping command.
  const atWork = () => processesOf(home, /opencode\0serve\0|^sleep\0/);
  expect(atWork()).toHaveLength(2);
  // Listens before the kill, so that the exit can't be missed.
  const gone = new Promise((resolve) => app.process.once("exit", resolve));
  // This signal can't be handled, so the application gets no chance to clean up. Its engine and
  // the command must still end within ten seconds.
  app.process.kill("SIGKILL");
  await gone;
  await until(() => expect(atWork()).toEqual([]), 10_000);
  await app.stop();

  app = await start();
  const undo = (paths: string[] | null) =>
    app.page.evaluate(([dir, task, paths]) => velmoDesktop.local.changes.reject(dir, task, paths), [
      work,
      first.id,
      paths,
    ] as const);
  const rejected = await undo(null);
  // Files of uncertain authorship are kept and reported. On a busy machine, the formatter starts so late that its change is one of them.
  expect(rejected.ok && rejected.results.filter(({ ok, shared }) => !ok && !shared)).toEqual([]);
  // Naming the path undoes even a shared file, which makes the final comparison the same in both
  // cases.
  if (rejected.ok && rejected.results.some(({ path, shared }) => shared && path === "src/a.js")) await undo(["src/a.js"]);
  // The renamed files are back under their old names, and `settings.txt`, `pages` and `done` are
  // gone.
  expect(everything()).toEqual({ ...files, "mine.txt": "mine", "outside.txt": "of another program", "second.txt": "second" });
});

test("a renamed folder keeps its list of changes and unsaved edits; if it is deleted, its task can be deleted", async () => {
  model.reset();
  await app.page.evaluate((token) => velmoDesktop.auth.set(token), await newAccount(app, `cleo${Date.now().toString(36)}`));
  expect(await app.page.evaluate(() => velmoDesktop.local.start())).toEqual({ ok: true });
  const made = await app.page.evaluate(() => velmoDesktop.local.newTaskFolder!("a shop"));
  const renamed = `${made}-renamed`;
  writeFileSync(join(made!, "old.txt"), "only copy");
  const { id, say, allow } = await openTask(engineOf(app), made!);
  model.sayAbout(
    "Tidy",
    { calls: [{ name: "bash", args: { command: "rm old.txt", description: "Tidies" } }] },
    { text: "Done." },
  );
  await say("Tidy up.");
  await allow();
  const listed = (dir: string) => app.page.evaluate(([dir, id]) => velmoDesktop.local.changes.list(dir, id), [dir, id] as const);
  await until(async () => expect(await listed(made!)).toMatchObject({ changes: [{ path: "old.txt" }] }), 30_000);

  // Inserts "typed" at position 0 of an empty text, so the draft read back later is just that
  // word.
  const typed = { version: null, bom: false, start: 0, end: 0, insert: "typed", saved: "" };
  await app.page.evaluate(([dir, edit]) => velmoDesktop.local.files.keepDraft!(dir, "a.txt", edit), [made!, typed] as const);

  const site = { workspaceId: "w1", brimloId: 1, url: "https://shop.example" };
  await app.page.evaluate(([dir, site]) => velmoDesktop.local.workspace.action({ type: "site:remember", dir, site }), [
    made!,
    site,
  ] as const);

  renameSync(made!, renamed);
  // Not awaited here: the action finishes only after a folder is chosen in the dialog, which the
  // next lines do.
  const moved = app.page.evaluate((id) => velmoDesktop.local.workspace.action({ type: "session:move", id }), id);
  const dialog = await app.dialog("Choose a project folder");
  await dialog.getByLabel("Path").fill(renamed);
  await dialog.getByRole("button", { name: "Use this folder" }).click();
  expect(await moved).toMatchObject({ ok: true });
  expect(await listed(renamed)).toMatchObject({ changes: [{ path: "old.txt", status: "deleted" }] });
  const drafts = await app.page.evaluate((dir) => velmoDesktop.local.files.drafts!(dir), renamed);
  expect(drafts).toMatchObject({ drafts: [{ path: "a.txt", draft: "typed" }] });
  expect(await app.page.evaluate((dir) => velmoDesktop.local.workspace.action({ type: "site:get", dir }), renamed)).toEqual({
    site,
  });
  // Undoing uses the new folder, although the file was deleted under the old one.
  await app.page.evaluate(([dir, id]) => velmoDesktop.local.changes.reject(dir, id, null), [renamed, id] as const);
  expect(readFileSync(join(renamed, "old.txt"), "utf8")).toBe("only copy");

  writeFileSync(join(renamed, "old.txt"), "mine");
  // The task's folder no longer exists from here on, yet the request to delete the task, which
  // names that folder, must succeed.
  rmSync(renamed, { recursive: true });
  const deleted = await app.page.evaluate(
    ([directory, id]) => velmoDesktop.local.call("DELETE", `/session/${id}`, { directory }),
    [renamed, id] as const,
  );
  expect(deleted).toMatchObject({ ok: true });
  // Names of backups contain the id of their task, so none with this id may remain. They may
  // disappear a little after the answer, hence the wait.
  const notes = () => readdirSync(join(home, "config/Velmo Test/change-backups")).filter((name) => name.includes(id));
  await until(() => expect(notes()).toEqual([]), 10_000);
});
