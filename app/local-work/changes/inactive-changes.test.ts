/*
 * Tests which recorded changes of a task count as active, depending on what the folder holds at
 * that moment. A task first changes real files in `dir`; then the same files are reverted or
 * brought back by hand, by a second task or by a simulated checkout. After that, `listed`, `undo`
 * and `everything` are compared with the expected rows, failures and folder contents. The steps
 * share one folder and one tracker, so their order matters. This also holds within an array: its
 * elements are awaited from left to right, so an `everything()` after an `undo()` sees the folder
 * as the undo left it.
 */
import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { dir, everything, listed, put, putBack, remove, restart, text, tool, tracker, turn } from "./fixture.ts";

/**
 * Keeps only the results that failed, so an empty array means that no file was refused, also when
 * there was nothing to undo.
 */
const undo = async (task = "ses_1") => (await tracker.reject(task, dir, null)).filter(({ ok }) => !ok);
const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));

// The last column is the order of the undos. In the third row, A's first undo finds nothing of A's
// work in the folder and does nothing. B's undo brings that work back, and only then can A's
// second undo revert it.
test.each([
  ["without a scan in between", false, ["B", "A"]],
  ["with a scan in between", true, ["B", "A"]],
  ["the first one is undone too early", false, ["A", "B", "A"]],
])("if one task reverted another's work, both can be undone: %s", async (_, isLookedAt, order) => {
  // Each file contains its own name, so content that ends up under the wrong path shows in the
  // final comparison.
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
  const rows = await listed("A");
  await turn(() => {
    put("theme.css", "theme.css");
    remove("made.txt");
    put("gone.txt", "gone.txt");
    rename("new.txt", "old.txt");
    rename("new.png", "old.png");
  }, "B");
  // B has reverted everything that A did, so A must have no rows here. The restart then makes the
  // undos depend on what was stored, not on what was in memory.
  if (isLookedAt) {
    expect(await listed("A")).toEqual([]);
    restart();
  }
  // The task is part of the compared value, so that a failure shows which undo it was.
  for (const task of order) expect([task, await undo(task)]).toEqual([task, []]);
  // The five rows are one modified, one added and one deleted file and two renames. They were read
  // before B's turn, when A's work was still in the folder.
  expect([rows.length, everything()]).toEqual([5, before]);
  expect([await listed("A"), await listed("B")]).toEqual([[], []]);
});

/** Simulates a checkout: Git never changes files in place, and a renamed folder is a new one. */
function bring(files: Record<string, string>) {
  // The paths are collected before the first removal and can include folders. Removing a folder
  // takes its files with it, so a later path may already be gone.
  for (const path of Object.keys(everything())) if (existsSync(join(dir, path))) remove(path);
  // Folders come back only through the files in them, so an empty folder isn't restored.
  for (const [path, content] of Object.entries(files)) if (content !== "folder") put(path, content);
}

test.each([false, true])(
  "work that Git removes and restores is still attributed to the task; listed in between: %s",
  async (look) => {
    for (const path of ["a.txt", "edited.txt", "docs/a.txt", "docs/b.txt"]) put(path, "old\n");
    const before = everything();
    await turn(() => {
      for (const path of ["a.txt", "edited.txt", "made.txt", "new.txt", "docs/a.txt"]) put(path, "task\n");
      rename("docs", "texts");
    });
    // The person adds a line to two of the task's files. Undoing these would lose that line, so
    // they are the two failures expected at the end.
    for (const path of ["edited.txt", "made.txt"]) put(path, "task\nmine\n");
    const [rows, work] = [await listed(), everything()];
    // The rows are two modified files, two added files, the renamed folder and the modified
    // `a.txt` in it. `docs/b.txt` only moved along with its folder and has no row of its own.
    expect(rows).toHaveLength(6);
    bring(before);
    // While the changes are inactive, an undo must neither fail nor touch a file. It must not mark
    // them as undone either, since the same rows are expected once the work is back.
    if (look) expect([await listed(), await undo(), everything()]).toEqual([[], [], before]);
    // Git may be configured to write CRLF line endings.
    bring({ ...work, "a.txt": "task\r\n", "new.txt": "task\r\n" });
    if (look) expect(await listed()).toEqual(rows);
    expect(await undo()).toMatchObject([{ path: "edited.txt" }, { path: "made.txt" }]);
    expect(everything()).toEqual({ ...before, "edited.txt": "task\nmine\n", "made.txt": "task\nmine\n" });
  },
);

test("an undone change that is in the folder again can be undone again; a change that wasn't undone never counts as undone", async () => {
  const names = Array.from({ length: 40 }, (_, at) => `${at}.txt`);
  const putAll = (content: string, paths = names) => {
    for (const path of paths) put(path, content);
  };
  // The first number counts active changes, the second what can be put back after an undo. Asking
  // for them changes nothing in the folder, so it can be repeated between steps.
  const seen = async () => {
    return [(await listed()).length, (await putBack()).length];
  };
  putAll("old");
  await turn(() => putAll("task"));
  let removed = 0;
  const isCutOff = new Promise<void>((resolve) => {
    restart({
      trash: async (item) => {
        // The first 32 calls delete their file. Later calls never finish, which stops the undo
        // halfway like a crash, and the first of them lets the test continue.
        if (++removed > 32) await new Promise(() => resolve());
        rmSync(item);
      },
    });
  });
  // Not awaited, because this undo never ends.
  void undo();
  await isCutOff;
  restart();
  // After the restart, the 32 files that have their old text again must count as undone, although
  // the undo never reported a result. The other 8 are still normal changes.
  expect(await seen()).toEqual([8, 32]);
  const left = names.filter((path) => text(path) === "task");
  putAll("old");
  // Now all 40 files have the old text, but 8 of them got it by hand. Those are inactive, not
  // undone, so the second number stays 32.
  expect(await seen()).toEqual([0, 32]);
  putAll("task", left);
  expect(await seen()).toEqual([8, 32]);
  // The 32 undone changes are in the folder again and become normal changes: 8 + 32 = 40, with
  // nothing left to put back.
  putAll("task");
  expect(await seen()).toEqual([40, 0]);
  expect([await undo(), await seen(), new Set(names.map(text))]).toEqual([[], [0, 40], new Set(["old"])]);
});

test("a renamed folder counts as a change only while it has the task's name, whoever renamed it", async () => {
  put("docs/a.txt", "a");
  const before = everything();
  await turn(() => rename("docs", "texts"), "A");
  await turn(() => rename("texts", "docs"), "B");
  // A's undo does nothing, because B already gave the folder its old name. B's undo then renames
  // it to `texts`, which makes A's rename active again.
  expect([await listed("A"), await undo("A"), await undo("B")]).toEqual([[], [], []]);
  expect([await listed("A"), await undo("A"), everything()]).toEqual([["docs → texts"], [], before]);
  // The folder is called `docs`, as B had left it, but only because A was undone too. B's rename
  // must therefore not become active again.
  expect([await listed("A"), await listed("B")]).toEqual([[], []]);
  for (const task of ["A", "B"]) await tracker.restore(task, dir);
  expect([await listed("A"), await listed("B"), everything()]).toEqual([[], ["texts → docs"], before]);
  await undo("B");
  expect(await listed("A")).toEqual(["docs → texts"]);
  rename("texts", "docs");
  expect(await listed("A")).toEqual([]);
  rename("docs", "texts");
  // Each pass begins with `texts` and ends with `docs`. The callbacks bring `texts` back for the
  // next pass, first by a rename, then as a new folder; no pass follows the last one, so it does
  // nothing.
  for (const again of [() => rename("docs", "texts"), () => bring({ "texts/a.txt": "a" }), () => {}]) {
    expect([await listed("A"), await undo("A"), everything()]).toEqual([["docs → texts"], [], before]);
    again();
  }
});

test("images that Git removes and restores are recognised by their content", async () => {
  const picture = (what: string) => Buffer.from(`${what}\0`);
  const pictures = ["drawn.png", "edited.png", "old.png", "redrawn.png"];
  const bringPictures = (files: Record<string, string>) => {
    for (const path of Object.keys(everything())) remove(path);
    for (const [path, what] of Object.entries(files)) put(path, picture(what));
  };
  bringPictures(Object.fromEntries(pictures.map((path) => [path, `${path} old`])));
  const before = everything();
  const paint = async (files: Record<string, string>) => {
    await tracker.begin("ses_1", dir);
    await tracker.keepFirst("ses_1", { command: "sh paint.sh" });
    await tool(() => {
      for (const [path, what] of Object.entries(files)) put(path, picture(what));
      // Only the first call renames. When `paint` runs again, `old.png` is already called
      // `new.png`.
      if (existsSync(join(dir, "old.png"))) rename("old.png", "new.png");
    });
    await tracker.finish("ses_1");
  };
  await paint({
    "drawn.png": "drawn.png new",
    "edited.png": "edited.png new",
    "redrawn.png": "redrawn.png new",
    "made.png": "made",
  });
  const rows = await listed();
  expect(rows).toHaveLength(5);
  const away = Object.fromEntries(pictures.map((path) => [path, `${path} old`]));
  const there = { "drawn.png": "drawn.png new", "edited.png": "edited.png new", "redrawn.png": "redrawn.png new" };
  // The second pass starts with a restart, so the pictures must also be recognised from stored
  // data.
  for (const restarts of [false, true]) {
    if (restarts) restart();
    bringPictures(away);
    expect([await listed(), await undo(), everything()]).toEqual([[], [], before]);
    // `new.png` gets the old content of `old.png`, because the task renamed that file without
    // repainting it.
    bringPictures({ ...there, "made.png": "made", "new.png": "old.png old" });
    expect(await listed()).toEqual(rows);
  }
  await paint({ "redrawn.png": "redrawn.png, again" });
  put("edited.png", picture("edited.png own"));
  expect(await undo()).toMatchObject([{ path: "edited.png", conflict: true }]);
  // `redrawn.png` was painted twice but goes back to its content before the first time.
  // `edited.png` keeps the person's picture.
  expect(everything()).toEqual({ ...before, "edited.png": "edited.png own\0" });
});

test.each([
  ["its own work again", "task", "old"],
  ["the person's version of it", "mine", "mine"],
])("a task changes a file whose earlier change is inactive, and finds %s", async (_, found, expected) => {
  const putBoth = (content: string) => {
    for (const path of ["a.txt", "b.txt"]) put(path, content);
  };
  putBoth("old");
  await turn(() => putBoth("task"));
  putBoth("old");
  expect(await listed()).toEqual([]);
  // This is the text that the task finds. If it is its own "task", the earlier change continues
  // and an undo leads back to "old". If it is "mine", the change starts anew from there, and an
  // undo must stop at "mine".
  put("a.txt", found);
  await tracker.begin("ses_1", dir);
  await tool(() => put("a.txt", "more"), { paths: ["a.txt"] });
  // After a crash, this is known from the lines after the stored record.
  restart();
  expect(await listed()).toEqual(["modified a.txt"]);
  expect([await undo(), text("a.txt")]).toEqual([[], expected]);
  // The tool call didn't touch `b.txt`, so its inactive change must have outlasted the restart and
  // the undo of `a.txt`.
  put("b.txt", "task");
  expect(await listed()).toEqual(["modified b.txt"]);
});

test("accepting everything includes inactive changes that become active later", async () => {
  for (const path of ["a.txt", "old.txt"]) put(path, "old");
  await turn(() => {
    for (const path of ["a.txt", "made.txt", "there.txt"]) put(path, "task");
    rename("old.txt", "new.txt");
  });
  const work = everything();
  // Of the task's four changes, only `there.txt` remains in the folder, so the other three are
  // inactive when everything is accepted.
  bring({ "a.txt": "old", "old.txt": "old", "there.txt": "task" });
  expect(await listed()).toEqual(["added there.txt"]);
  await tracker.accept("ses_1", dir, null);
  bring(work);
  expect([await listed(), await undo(), everything()]).toEqual([[], [], work]);
});

test.each([
  ["a text", ""],
  ["a picture", "\0"],
])("different versions of a file on several Git branches are all attributed to the task: %s", async (_, kind) => {
  const paint = async (what: string) => {
    await tracker.begin("ses_1", dir);
    await tracker.keepFirst("ses_1", { command: "sh paint.sh" });
    await tool(() => {
      for (const path of ["a.png", "made.png"]) put(path, what + kind);
    });
    await tracker.finish("ses_1");
    return everything();
  };
  const before = { "a.png": `old${kind}` };
  bring(before);
  const rows = ["modified a.png", "added made.png"];
  const branches = [await paint("first")];
  for (const what of ["second", "third"]) {
    bring(before);
    // The last branch begins with undone files.
    if (what === "third") bring(branches[1]!);
    // The third version is thus painted while the earlier changes are in the list of undone ones,
    // not among the normal ones.
    if (what === "third") expect([await undo(), everything()]).toEqual([[], before]);
    branches.push(await paint(what));
  }
  // Every branch comes up twice, because recognising and undoing one version must not make the
  // tracker forget the others.
  for (const branch of [...branches, ...branches]) {
    restart();
    bring(branch);
    expect([await listed(), await undo(), everything()]).toEqual([rows, [], before]);
  }
  await tracker.restore("ses_1", dir);
  // The loop undid the third branch last, so this is the version that a restore brings back.
  expect([everything(), await listed()]).toEqual([branches[2], rows]);
  bring(branches[0]!);
  await paint("more");
  // The task painted over its own first version, yet the undo must lead to the content before all
  // its work, not to "first".
  expect([await listed(), await undo(), everything()]).toEqual([rows, [], before]);
});

test.each([
  ["", "", [], "old"],
  ["", "mine", [], "mine"],
  ["task", "", ["modified a.txt"], "old"],
  ["task", "mine", ["modified a.txt (edited)"], "mine"],
])("a renamed file gets its original name back; the task wrote %j into it, the person %j", async (task, mine, rows, left) => {
  const write = (path: string, content: string) => content && put(path, content);
  put("a.txt", "old");
  await turn(() => {
    rename("a.txt", "b.txt");
    write("b.txt", task);
  });
  rename("b.txt", "a.txt");
  write("a.txt", mine);
  const found = everything();
  expect(await listed()).toEqual(rows);
  expect([(await undo()).map(({ path }) => path), everything()]).toEqual([
    left === "mine" && task ? ["a.txt"] : [],
    { "a.txt": left },
  ]);
  // Where the person's text was kept, the undo left the file as it was, so there is nothing to
  // restore before the comparison.
  if (left === "old") await tracker.restore("ses_1", dir);
  expect(everything()).toEqual(found);
  await turn(() => put("a.txt", "more"));
  expect([await listed(), await undo(), everything()]).toEqual([["modified a.txt"], [], { "a.txt": left }]);
});

test("an undo preserves edits of a file that the task moved, and a moved file whose old name is taken", async () => {
  for (const path of ["a.txt", "notes.txt"]) put(path, path);
  await turn(() => {
    rename("a.txt", "b.txt");
    rename("notes.txt", "old notes.txt");
  });
  put("b.txt", "mine");
  put("notes.txt", "new notes");
  await turn(() => {
    rename("b.txt", "c.txt");
    put("notes.txt", "task");
  });
  // `b.txt` contains the person's text by now, so the two moves aren't joined into `a.txt →
  // c.txt`: the first remains as a deleted file, the second as a rename.
  expect(await listed()).toEqual(["deleted a.txt", "b.txt → c.txt", "modified notes.txt"]);
  // `old notes.txt` can't return to its old name without overwriting the person's new `notes.txt`,
  // so it stays, and this isn't reported as a failure.
  expect([await undo(), everything()]).toEqual([
    [],
    { "a.txt": "a.txt", "b.txt": "mine", "notes.txt": "new notes", "old notes.txt": "notes.txt" },
  ]);
});
