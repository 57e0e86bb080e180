/*
 * Checks that undo and redo still find a task's files after the person, another task or the task
 * itself renamed them. Two small files exist before each test; tasks change them in turns, and
 * renames outside a turn stand for the person's own work. The undo and redo helpers return only
 * the failures, so an empty list beside the expected folder contents means that nothing was
 * refused. Both helpers act on `ses_1` unless another task is named.
 */
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { dir, everything, listed, put, putBack, remove, restart, text, tool, tracker, turn } from "./fixture.ts";

beforeEach(() => {
  put("a.txt", "old");
  put("b.txt", "other");
});
const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));
/**
 * `null` asks for everything except changes that may not be the task's. Those are reported with
 * `ok: false`, so they appear in this list, too.
 */
const undo = async (task = "ses_1") => (await tracker.reject(task, dir, null)).filter(({ ok }) => !ok);
const bringBack = async (task = "ses_1") => (await tracker.restore(task, dir)).filter(({ ok }) => !ok);

test.each<[when: string, restarts: boolean]>([
  ["in the same run", false],
  ["after a restart", true],
])("a file that the person renamed after the task is undone under its new name: %s", async (_, restarts) => {
  await turn(() => {
    put("a.txt", "task");
    rename("b.txt", "c.txt");
  });
  if (restarts) restart();
  // These renames belong to no turn, yet the task's list must show the new names.
  rename("a.txt", "mine.txt");
  rename("c.txt", "d.txt");
  expect(await listed()).toEqual(["b.txt → d.txt", "modified mine.txt"]);
  rename("mine.txt", "a.txt");
  mkdirSync(join(dir, "2025"));
  // The file now has another name, in a folder that the person created. The undo must write "old"
  // there, without moving the file back or removing the folder. d.txt does return to b.txt,
  // because that rename began with the task.
  rename("a.txt", "2025/a.txt");
  expect([await undo(), everything()]).toEqual([[], { "2025": "folder", "2025/a.txt": "old", "b.txt": "other" }]);
  expect(await listed()).toEqual([]);
  rename("2025/a.txt", "a.txt");
  // The redo gives b.txt the person's name d.txt, not c.txt, which the task had chosen.
  expect([await bringBack(), everything()]).toEqual([[], { "2025": "folder", "a.txt": "task", "d.txt": "other" }]);
});

test("renames are followed while another task is working", async () => {
  await turn(() => put("a.txt", "task"));
  await tracker.begin("ses_2", dir);
  rename("a.txt", "mine.txt");
  expect([await undo(), everything()]).toEqual([[], { "b.txt": "other", "mine.txt": "old" }]);
  await tracker.finish("ses_2");
});

// The key order in `rows` is the order of the undos, and each value is what the task lists just
// before its own undo. If `ses_2` goes first, the file is called a.txt again, so `ses_1` then
// lists a.txt instead of c.txt.
test.each<[first: string, rows: Record<string, string>]>([
  ["the one that wrote it", { ses_1: "modified c.txt", ses_2: "a.txt → c.txt" }],
  ["the one that moved it", { ses_2: "a.txt → c.txt", ses_1: "modified a.txt" }],
])("one task wrote a file and another one moved it: both can be undone, first %s", async (_, rows) => {
  const before = everything();
  await turn(() => put("a.txt", "task"));
  await turn(() => rename("a.txt", "c.txt"), "ses_2");
  const after = everything();
  restart();
  const tasks = Object.keys(rows);
  // Array elements are evaluated from left to right, so the list is read before the undo empties
  // it.
  for (const task of tasks) expect([await listed(task), await undo(task)]).toEqual([[rows[task]], []]);
  expect(everything()).toEqual(before);
  // Redoing in the opposite order lets each task start from the state that its own undo left
  // behind.
  for (const task of tasks.toReversed()) expect([task, await bringBack(task)]).toEqual([task, []]);
  expect(everything()).toEqual(after);
});

test("a file that another task moved and edited is undone under its original name, after that task was undone", async () => {
  const before = everything();
  await turn(() => put("a.txt", "first"));
  await turn(() => {
    rename("a.txt", "c.txt");
    writeFileSync(join(dir, "c.txt"), "second");
  }, "ses_2");
  // c.txt contains "second", not the "first" that `ses_1` wrote, so its undo is refused. Undoing
  // `ses_2` brings "first" back to a.txt, and then the same undo succeeds.
  expect((await undo()).map(({ error }) => error)).toEqual([
    "The task “Shop ses_2” changed this file after the task wrote it, so it was left as it is.",
  ]);
  expect([await undo("ses_2"), await undo(), everything()]).toEqual([[], [], before]);
});

test("a removed file is restored, also if it was moved to the drive's trash folder", async () => {
  await turn(() => {
    for (const path of ["a.txt", "b.txt"]) put(path, "task");
  });
  remove("a.txt");
  mkdirSync(join(dir, ".Trash-1000/files"), { recursive: true });
  // A move to the trash folder counts as a removal, not as a rename: b.txt is created again, and
  // the file in the trash keeps "task".
  rename("b.txt", ".Trash-1000/files/b.txt");
  const results = await tracker.reject("ses_1", dir, null);
  expect(results).toEqual(["a.txt", "b.txt"].map((path) => ({ path, ok: true })));
  expect(everything()).toMatchObject({ "a.txt": "old", "b.txt": "other", ".Trash-1000/files/b.txt": "task" });
});

test("a task that renames a file after the person did continues from the person's name", async () => {
  await turn(() => put("a.txt", "task"));
  rename("a.txt", "mine.txt");
  // As the application does before each message.
  await tracker.ready(dir);
  await tracker.begin("ses_1", dir);
  await tool(() => rename("mine.txt", "c.txt"));
  await tracker.finish("ses_1");
  // The content goes back to before the first turn, but the name only to mine.txt, which the file
  // had when the second turn began.
  expect([await undo(), everything()]).toEqual([[], { "b.txt": "other", "mine.txt": "old" }]);
});

test("a file that may be the person's is preserved, and listed under the name by which it can still be undone", async () => {
  put("lib/a.txt", "old");
  for (const task of ["ses_1", "ses_2"]) await tracker.begin(task, dir);
  await tool(() => rename("lib", "vendor"));
  // The call of `ses_2` runs inside another tool call. The two overlap, so the write is marked as
  // shared.
  await tool(() => tool(() => put("vendor/a.txt", "new"), { task: "ses_2" }));
  for (const task of ["ses_1", "ses_2"]) await tracker.finish(task);
  const left = await undo();
  // The undo already renamed vendor back to lib, so the file left over is reported below lib.
  // Asking for that path by itself restores it although it is shared.
  expect(left.map(({ path, shared }) => [path, shared])).toEqual([["lib/a.txt", true]]);
  await tracker.reject("ses_1", dir, ["lib/a.txt"]);
  expect(everything()).toMatchObject({ "lib/a.txt": "old" });
});

test("after a folder was renamed, each file is restored under its own name", async () => {
  for (const path of ["src/a.txt", "src/b.txt", "c.txt"]) put(path, "old");
  const before = everything();
  await turn(() => {
    renameSync(join(dir, "src"), join(dir, "source"));
    for (const path of ["source/a.txt", "source/b.txt", "c.txt"]) put(path, "task");
  });
  const after = everything();
  await tracker.reject("ses_1", dir, null);
  expect([everything(), await putBack()]).toEqual([before, ["c.txt", "src", "src/a.txt", "src/b.txt"]]);
  restart();
  const bringBack = async (path: string) => (await tracker.restore("ses_1", dir, [path])).filter(({ ok }) => !ok);
  expect([await bringBack("src/a.txt"), everything()]).toEqual([[], { ...before, "src/a.txt": "task" }]);
  expect(await bringBack("src")).toEqual([]);
  // The redo of the folder's rename takes both files along, but only a.txt had its text redone
  // before.
  expect([text("source/a.txt"), text("source/b.txt")]).toEqual(["task", "old"]);
  // The list is read once, before the first redo, so its paths must stay valid until the loop
  // ends.
  for (const path of await putBack()) expect(await bringBack(path)).toEqual([]);
  expect([everything(), await putBack()]).toEqual([after, []]);
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toEqual(before);
});
