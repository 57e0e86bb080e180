/*
 * Checks that a task's change disappears from its list once the files are as they were before, and
 * returns when the task's work is found there again. Callbacks passed to `turn` or `tool` are a
 * task's work; files written outside them stand for the person or Git. Most tests then undo the
 * task and compare the files with what should be left.
 */
import { renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { dir, everything, listed, put, remove, restart, text, tool, tracker, turn } from "./fixture.ts";

/**
 * Returns only the files that could not be undone, so an empty list means success.
 */
const undo = async (task = "ses_1") => (await tracker.reject(task, dir, null)).filter(({ ok }) => !ok);
const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));

// In the last case, A's first undo finds nothing of its work. Undoing B brings that work back, for
// example "dark" in theme.css, so A has to be undone once more.
test.each([
  ["nobody looks meanwhile", false, ["B", "A"]],
  ["somebody looks meanwhile", true, ["B", "A"]],
  ["the first one is undone too early", false, ["A", "B", "A"]],
])("two tasks, the second of which took the first one's work back, can both be undone: %s", async (_, isLookedAt, order) => {
  for (const path of ["theme.css", "gone.txt", "old.txt"]) put(path, path);
  put("old.png", Buffer.from("only copy\0"));
  const before = everything();
  await turn(() => {
    put("theme.css", "dark");
    put("made.txt", "made");
    remove("gone.txt");
    rename("old.txt", "new.txt");
    rename("old.png", "new.png");
  }, "A");
  // Read before B's turn, which empties this list. Each rename is one row: five in all.
  const rows = await listed("A");
  await turn(() => {
    put("theme.css", "theme.css");
    remove("made.txt");
    put("gone.txt", "gone.txt");
    rename("new.txt", "old.txt");
    rename("new.png", "old.png");
  }, "B");
  if (isLookedAt) {
    expect(await listed("A")).toEqual([]);
    restart();
  }
  for (const task of order) expect([task, await undo(task)]).toEqual([task, []]);
  expect([rows.length, everything()]).toEqual([5, before]);
  expect([await listed("A"), await listed("B")]).toEqual([[], []]);
});

test("what the person makes of a file whose change is at rest is theirs, until the task's work is there again", async () => {
  put("a.txt", "old");
  await turn(() => put("a.txt", "task"));
  await turn(() => put("made.txt", "task"));
  // Puts both files back as they were before the task: `made.txt` did not exist then, so it has to
  // go.
  const stash = async () => {
    put("a.txt", "old");
    remove("made.txt");
    expect(await tracker.list("ses_1", dir)).toMatchObject({ changes: [], putBack: 0 });
  };
  await stash();
  for (const path of ["a.txt", "made.txt"]) put(path, "mine");
  expect([await listed(), await undo(), everything()]).toEqual([[], [], { "a.txt": "mine", "made.txt": "mine" }]);
  // Exactly the task's content again, so both changes return although the person's text was there
  // in between.
  for (const path of ["a.txt", "made.txt"]) put(path, "task");
  expect(await listed()).toEqual(["modified a.txt", "added made.txt"]);
  await stash();
  for (const path of ["a.txt", "made.txt"]) put(path, "task");
  // Without a look at the list: the page may still show it from before.
  expect([await undo(), everything()]).toEqual([[], { "a.txt": "old" }]);
});

test("a picture that Git takes away and brings again can't be told from another, so it is listed and left alone", async () => {
  const picture = Buffer.from("picture\0");
  await turn(() => put("made.png", picture));
  remove("made.png");
  expect(await listed()).toEqual([]);
  // Another size than the picture of the task, so the change stays at rest.
  put("made.png", Buffer.from("the person's\0"));
  expect(await listed()).toEqual([]);
  put("made.png", picture);
  expect(await listed()).toEqual(["added made.png (edited)"]);
  // Equal size is no proof that it is the same picture, so the undo reports a conflict.
  expect(await undo()).toMatchObject([{ path: "made.png", conflict: true }]);
});

test.each([
  ["its own work again", "task", "old"],
  ["what the person had made of it", "mine", "mine"],
])("a task that goes on with a file whose change is at rest, and finds %s", async (_, found, expected) => {
  const putBoth = (content: string) => {
    for (const path of ["a.txt", "b.txt"]) put(path, content);
  };
  putBoth("old");
  await turn(() => putBoth("task"));
  putBoth("old");
  expect(await listed()).toEqual([]);
  // Written before the task begins again, so this is what it finds. "task" continues the old
  // change, and undoing leads to "old"; "mine" ends it, and undoing leads back to "mine".
  put("a.txt", found);
  await tracker.begin("ses_1", dir);
  await tool(() => put("a.txt", "more"), { paths: ["a.txt"] });
  // Cut off: this is known from the lines that follow the record.
  restart();
  expect(await listed()).toEqual(["modified a.txt"]);
  expect([await undo(), text("a.txt")]).toEqual([[], expected]);
  // Work on `a.txt` did not end the rest of `b.txt`, whose change can still return.
  put("b.txt", "task");
  expect(await listed()).toEqual(["modified b.txt"]);
});
