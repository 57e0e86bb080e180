/*
 * Runs the change tracker against real files, shell processes and symbolic links, and checks which
 * changes it lists for a task and what an undo leaves on disk. Most tests connect `trackToolCalls`
 * to a stub feed that retains one listener, so that command runs or tool events reach the shared
 * tracker through it; the last calls the tracker directly. A turn is opened with `begin` before
 * the writes and closed with `finish` before the result is read.
 */
import { existsSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type CommandRun, createCommands } from "../../engine/commands/commands.ts";
import { base, dir, everything, listed, put, text, tracker, turn } from "./fixture.ts";
import { trackToolCalls } from "./track-tool-calls.ts";

/**
 * `onRun` looks up `tell` at each run, so `commands` can be created before `trackToolCalls`
 * registers the listener that replaces the empty one. The trailing `&` lets the shell return while
 * the script goes on, and the redirection keeps the script from holding the shell's output open.
 */
async function runInBackground(script: string) {
  let tell = (_run: CommandRun) => {};
  const commands = createCommands({ onRun: (run) => tell(run) });
  const on = (name: string, listener: typeof tell) => {
    if (name === "command") tell = listener;
  };
  const turns = { taskOf: (session: string) => session, folders: { folderOf: () => dir } };
  trackToolCalls({ feed: { on, turns } as never, changes: tracker });

  await tracker.begin("ses_1", dir);
  const call = { session: "ses_1", call: "call_1", command: `(${script}) > /dev/null 2>&1 &` };
  commands.allow(call);
  await commands.run({ ...call, cwd: dir } as never, new AbortController().signal);
  return commands;
}

test("changes by a background process between tool calls are listed, and can be undone", async () => {
  put("bundle.js", "old");
  // The last `sleep` keeps the process alive after its write, so it is still running when the turn
  // finishes.
  const commands = await runInBackground("sleep 3; echo built > bundle.js; sleep 30");
  while (text("bundle.js") === "old") await pause(100);
  // The shell empties the file before `echo` fills it, so the loop above may end on an empty file.
  // The pause lets the text arrive.
  await pause(500);
  await tracker.finish("ses_1");
  await commands.end();
  expect((await listed()).map((row) => row.replace(" (shared)", ""))).toEqual(["modified bundle.js"]);
  await tracker.reject("ses_1", dir, ["bundle.js"]);
  expect(text("bundle.js")).toBe("old");
});

test("changes by a background process after the turn are marked, and “undo all” preserves them", async () => {
  for (const name of ["orders.json", "notes.md", "bundle.js"]) put(name, "old");
  // Writes 1 during the turn, then waits for `../over`, which lies outside the folder. The loop
  // then writes 2 and 3 to three files, so each ends as "3\n" before `../done` appears.
  const commands = await runInBackground(
    "echo 1 > bundle.js; until [ -e ../over ]; do sleep 0.1; done; for n in 2 3; do sleep 1; echo $n | tee bundle.js orders.json new.log; done; touch ../done; sleep 30",
  );
  while (text("bundle.js") === "old") await pause(50);
  await pause(2_500);
  await tracker.finish("ses_1");
  put("../over", "");
  while (!existsSync(join(dir, "../done"))) {
    await tracker.list("ses_1", dir);
    await pause(200);
  }
  await tracker.byPerson(dir, ["notes.md"], async () => put("notes.md", "mine"));
  const rows = async () =>
    (await tracker.list("ses_1", dir)).changes.map(({ path, shared, edited, whileRunning }) => [
      path,
      shared,
      edited,
      whileRunning,
    ]);
  // Only `bundle.js` was also written during the turn, so its row differs from the others.
  // `notes.md` is absent because the person wrote it.
  const found = [
    ["bundle.js", undefined, true, true],
    ["new.log", true, false, true],
    ["orders.json", true, false, true],
  ];
  expect(await rows()).toEqual(found);
  await commands.endLeft(new Set(["ses_1"]));
  await tracker.reject("ses_1", dir, null);
  // Without named paths, the undo leaves rows and texts as they were. Naming the paths and passing
  // `true` below reverts them, which removes `new.log`.
  expect([await rows(), text("orders.json"), text("bundle.js")]).toEqual([found, "3\n", "3\n"]);
  await tracker.reject("ses_1", dir, ["bundle.js", "new.log", "orders.json"], true);
  expect(everything()).toEqual({ "bundle.js": "old", "notes.md": "mine", "orders.json": "old" });
}, 30_000);

test.each([
  ["within the task's folder", () => dir],
  ["and the folder itself was moved, with a link in its place", () => join(base, "link")],
])("a file that a tool writes through a symbolic link can be undone, too, %s", async (_where, folderOf) => {
  symlinkSync(dir, join(base, "link"));
  const folder = folderOf();
  let tell = (_event: unknown) => {};
  const on = (name: string, listener: typeof tell) => {
    if (name === "event") tell = listener;
  };
  const turns = { taskOf: (session: string) => session, folders: { folderOf: () => folder } };
  trackToolCalls({ feed: { on, turns } as never, changes: tracker });
  put("releases/1/menu.txt", "old");
  // The target is relative to the link's own folder. The tool reports `current/menu.txt`, but the
  // change must be listed under `releases/1`.
  symlinkSync("releases/1", join(dir, "current"));
  await tracker.begin("ses_1", folder);
  await pause(50);
  const edit = (status: string) => {
    const state = { status, input: { filePath: join(folder, "current/menu.txt") }, time: { start: Date.now(), end: Date.now() } };
    const part = { type: "tool", tool: "edit", sessionID: "ses_1", messageID: "msg_1", callID: "call_1", state };
    tell({ type: "message.part.updated", properties: { part }, directory: folder });
  };
  edit("running");
  put("releases/1/menu.txt", "new");
  edit("completed");
  await tracker.finish("ses_1");
  expect(await listed("ses_1", folder)).toEqual(["modified releases/1/menu.txt"]);
});

test("while a background process of an earlier turn is running, a tool call gets its own changes, even if its event is late", async () => {
  put("menu.txt", "old");
  await turn(() => {});
  tracker.toolBegan({ id: "left", task: "ses_1", dir, start: Date.now(), paths: null, command: "", inBackground: true });
  await tracker.begin("ses_1", dir);
  await pause(50);
  // Taken before the write, while the tool call is registered only after `refresh` has run: this
  // is the late event.
  const start = Date.now();
  put("menu.txt", "new");
  await tracker.refresh("ses_1");
  tracker.toolBegan({ id: "edit", task: "ses_1", dir, start, paths: [join(dir, "menu.txt")], command: "" });
  await tracker.toolEnded("edit", Date.now());
  await tracker.finish("ses_1");
  expect(await listed()).toEqual(["modified menu.txt"]);
});
