/*
 * Runs the change tracker against real files in a temporary project folder and compares its lists,
 * undos and redos with what is then on the disk. The usual path is a task that begins, writes
 * files inside tool calls and finishes, after which the tests list its changes, undo them with
 * reject, redo them with restore or keep them with accept. The tests share one fixture, with its
 * folder, its backups and its current tracker. Calls to restart stand between steps whose result
 * has to come from saved data. Test texts are part of the contract, because messages, patches and
 * row labels are compared literally.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { versionOf } from "../files/content.ts";
import { writeTextFile } from "../files/text-file.ts";
import { comparePaths } from "../files/walk.ts";
import {
  backups,
  base,
  dir,
  everything,
  listed,
  put,
  putBack,
  remove,
  restart,
  text,
  tool,
  tracker,
  trashed,
  turn,
} from "./fixture.ts";

// Several tests compare the whole folder with literals that contain these two files, so a change
// here reaches far. The second file starts with a byte order mark and ends with CRLF, so an undo
// that decodes or normalizes text would not reproduce it.
beforeEach(() => {
  put("a.txt", "one\ntwo\n");
  put("b.txt", "\uFEFFb\r\n");
});
/**
 * Compared as a complete message. Another test derives the wording for a different task by
 * replacing the first "You" with that task's name, so the sentence has to keep that word at its
 * start.
 */
const EDITED = "You changed this file after the task wrote it, so it was left as it is.";

test("changes of a task are listed, survive a restart and are undone byte for byte", async () => {
  put("lib/run.sh", "echo\n");
  chmodSync(join(dir, "lib/run.sh"), 0o755);
  // One turn covers the four basic cases: a changed text, a file emptied but still present, a new
  // file in a new folder, and a removed folder whose executable file must come back.
  await turn(() => {
    put("a.txt", "one\n2\n");
    put("b.txt", "");
    put("new/c.txt", "c");
    remove("lib");
  });
  restart();
  // Asked straight after the restart and before any list, so the answer can't rest on something
  // that an earlier query loaded.
  expect(await Promise.all(["ses_1", "ses_2"].map((task) => tracker.hasWorkedIn(task, dir)))).toEqual([true, false]);
  const { changes, truncated } = await tracker.list("ses_1", dir);
  // Patches split text at line feeds, so what follows a final newline is an empty last line.
  // "one\ntwo\n" has three lines; replacing "two" with "2" leaves the empty one unchanged, which
  // appears as the lone space at the end. The carriage return of b.txt stays within its line. A
  // deleted file's patch has neither a heading nor that last line.
  expect(changes.map(({ patch, additions, deletions, ...change }) => [change, additions, deletions, patch])).toEqual([
    [{ path: "a.txt", status: "modified", edited: false }, 1, 1, "@@ line 1 @@\n one\n-two\n+2\n "],
    [{ path: "b.txt", status: "modified", edited: false }, 0, 1, "@@ line 1 @@\n-\uFEFFb\r\n "],
    [{ path: "lib/run.sh", status: "deleted", edited: false }, 0, 1, "-echo"],
    [{ path: "new/c.txt", status: "added", edited: false }, 1, 0, "@@ line 1 @@\n+c"],
  ]);
  expect(truncated).toBe(false);
  // Filtering for failures rather than checking a flag makes a failing run print the affected
  // paths with their errors. Other tests use the same pattern.
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect([text("a.txt"), text("b.txt"), text("lib/run.sh")]).toEqual(["one\ntwo\n", "\uFEFFb\r\n", "echo\n"]);
  // The text alone wouldn't prove that the deleted script is usable again. The mask 0o777 drops
  // the file type bits, which leaves the permissions to compare.
  expect([existsSync(join(dir, "new/c.txt")), statSync(join(dir, "lib/run.sh")).mode & 0o777]).toEqual([false, 0o755]);
  expect(await listed()).toEqual([]);
  restart();
  // The undone changes have left the list, but their redo must still be offered by a tracker that
  // was started after the undo.
  expect([await listed(), await putBack()]).toEqual([[], ["a.txt", "b.txt", "lib/run.sh", "new/c.txt"]]);
});

test("folders that a tool created for its files are removed by an undo and restored by a redo", async () => {
  const before = everything();
  await tracker.begin("ses_1", dir);
  await tool(() => put("parts/button/index.js", "new"), { paths: ["parts/button/index.js"] });
  await tool(() => put("parts/menu/index.js", "new"), { paths: ["parts/menu/index.js"] });
  await tool(() => mkdirSync(join(dir, "site/img/small"), { recursive: true }), { paths: ["site/img/small"] });
  // The call declares a.txt but creates a different folder, which stands for something made by
  // another program at the same moment. It must not count as the task's, so it stays through each
  // undo below.
  await tool(() => mkdirSync(join(dir, "of another program")), { paths: ["a.txt"] });
  await tracker.finish("ses_1");
  const after = everything();
  // The second round starts from what a redo produced. It fails if a redo restores the files but
  // forgets which folders the next undo has to remove.
  for (const time of ["first", "second"]) {
    await tracker.reject("ses_1", dir, null);
    expect([time, everything()]).toEqual([time, { ...before, "of another program": "folder" }]);
    await tracker.restore("ses_1", dir);
    expect([time, everything()]).toEqual([time, after]);
  }
});

test("an app's signing keys are preserved when the task that first built it is undone", async () => {
  const kept = { "apps/shop/.velmo/keys/upload.p12": "key", "apps/shop/.velmo/keys/upload.properties": "password" };
  await turn(() => {
    for (const [path, content] of Object.entries(kept)) put(path, content);
    put("apps/shop/.velmo/build-state.json", "{}");
    put("apps/shop/index.js", "1");
  });
  // What the turn wrote below .velmo gets no row, and the undo of the whole task leaves those
  // files in place, the build state as well as the keys.
  expect(await listed()).toEqual(["added apps/shop/index.js"]);
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toMatchObject({ ...kept, "apps/shop/.velmo/build-state.json": "{}" });
  expect(everything()).not.toHaveProperty("apps/shop/index.js");
});

test("a file that became a folder, and a folder that became a file, are restored", async () => {
  put("lib/b.js", "b");
  await turn(() => {
    // A path can't be a file and a folder at once, so the order within the undo matters:
    // a.txt/part.txt and its folder must go before the text of a.txt can return, and the file lib
    // must go before lib/b.js can be written.
    remove("a.txt");
    put("a.txt/part.txt", "new");
    remove("lib");
    put("lib", "new");
  });
  const results = await tracker.reject("ses_1", dir, null);
  expect(results.map(({ path, ok }) => `${path} ${ok}`)).toEqual([
    "a.txt true",
    "a.txt/part.txt true",
    "lib true",
    "lib/b.js true",
  ]);
  expect([text("a.txt"), text("lib/b.js")]).toEqual(["one\ntwo\n", "b"]);
});

test("an undo preserves a file that the person changed after the task, and its entry in the list", async () => {
  put("d.txt", "d");
  await turn(() => {
    put("a.txt", "task");
    put("c.txt", "task");
    remove("d.txt");
  });
  // This produces three kinds of conflict: a file that the task modified, one that it added, and
  // one that it deleted and the person created again. The path e.txt, requested below, was never
  // changed and gets a different error without the conflict flags.
  for (const path of ["a.txt", "c.txt", "d.txt"]) put(path, "mine");
  const conflict = (path: string) => ({ path, ok: false, error: EDITED, conflict: true, kept: true });
  expect(await tracker.reject("ses_1", dir, ["a.txt", "c.txt", "d.txt", "e.txt"])).toEqual([
    ...["a.txt", "c.txt", "d.txt"].map(conflict),
    { path: "e.txt", ok: false, error: "That change is not there any more." },
  ]);
  expect([text("a.txt"), text("c.txt"), text("d.txt")]).toEqual(["mine", "mine", "mine"]);
  expect(await listed()).toEqual(["modified a.txt (edited)", "added c.txt (edited)", "deleted d.txt (edited)"]);

  // With the person's consent, later edits are undone, too. They are in the trash, and a redo restores them.
  expect((await tracker.reject("ses_1", dir, ["a.txt", "c.txt", "d.txt"], true)).filter(({ ok }) => !ok)).toEqual([]);
  expect([text("a.txt"), existsSync(join(dir, "c.txt")), text("d.txt"), trashed()]).toEqual([
    "one\ntwo\n",
    false,
    "d",
    ["a.txt", "c.txt", "d.txt"],
  ]);
  // Redoing the forced undo brings back "mine", the text that this undo replaced, and not "task",
  // the text that the tracked task once wrote.
  await tracker.restore("ses_1", dir, ["a.txt"]);
  expect(text("a.txt")).toBe("mine");
  put("a.txt", "mine again");
  // The flag marks a row that an undo has passed over. After the next undo the list has one row,
  // a.txt, since c.txt and d.txt are still undone. The redo then brings those two back and clears
  // the flag, which gives three undefined values.
  const isKept = async () => (await tracker.list("ses_1", dir)).changes.map(({ kept }) => kept);
  await tracker.reject("ses_1", dir, null);
  expect(await isKept()).toEqual([true]);
  await tracker.restore("ses_1", dir);
  expect(await isKept()).toEqual([undefined, undefined, undefined]);
});

test("an undo restores a file that the person has removed since, and the text of one that they renamed", async () => {
  put("d.txt", "d");
  put("lib/e.txt", "e");
  const before = everything();
  await turn(() => {
    for (const path of ["a.txt", "b.txt", "lib/e.txt"]) put(path, "task");
    renameSync(join(dir, "d.txt"), join(dir, "moved.txt"));
  });
  // Removing a file doesn't count as an edit worth preserving, so a.txt and the lib folder are
  // created again. The removal of moved.txt must not stop d.txt from returning under its old name.
  for (const path of ["a.txt", "lib", "moved.txt"]) remove(path);
  renameSync(join(dir, "b.txt"), join(dir, "mine.txt"));
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  // The old text of b.txt is expected under mine.txt, the name the person chose, and b.txt itself
  // must not reappear.
  const { "b.txt": b, ...others } = before;
  expect(everything()).toEqual({ ...others, "mine.txt": b });
});

test("a folder that the person renamed after the task keeps its new name after an undo", async () => {
  for (const path of ["src/a.txt", "src/b.txt"]) put(path, "old");
  await turn(() => {
    put("src/a.txt", "task");
    remove("src/b.txt");
  });
  // The first rename is noticed by a list, while the second is left for the undo itself to
  // discover. The deleted b.txt has no file that could be followed, so it has to return through
  // the new name of its folder.
  renameSync(join(dir, "src"), join(dir, "source"));
  expect(await listed()).toEqual(["modified source/a.txt", "deleted source/b.txt"]);
  renameSync(join(dir, "source"), join(dir, "mine"));
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toMatchObject({ "mine/a.txt": "old", "mine/b.txt": "old" });
  expect([existsSync(join(dir, "src")), existsSync(join(dir, "source"))]).toEqual([false, false]);
});

test("an undo preserves a file that another task changed later, and names that task", async () => {
  await turn(() => {
    put("a.txt", "first");
    put("b.txt", "first");
  });
  await turn(() => put("a.txt", "second"), "ses_2");
  put("b.txt", "mine");
  // Who edited a file later has to be known from saved data, because the tracker that saw the
  // second task work is gone by the time of the query.
  restart();
  const who = (await tracker.list("ses_1", dir)).changes.map(({ edited, editedBy }) => [edited, editedBy]);
  expect(who).toEqual([
    [true, "The task “Shop ses_2”"],
    [true, undefined],
  ]);
  const error = EDITED.replace("You", "The task “Shop ses_2”");
  expect((await tracker.reject("ses_1", dir, null)).map((result) => result.error)).toEqual([error, EDITED]);
  expect([text("a.txt"), text("b.txt")]).toEqual(["second", "mine"]);
});

test("a redo restores only the changes of the last undo", async () => {
  await turn(() => {
    for (const path of ["a.txt", "b.txt", "c.txt", "new/d.txt"]) put(path, "task");
  });
  const after = everything();
  // Two separate undos. The redo first offers the later one, with three files, and once that is
  // redone it offers the earlier one, with c.txt.
  await tracker.reject("ses_1", dir, ["c.txt"]);
  await tracker.reject("ses_1", dir, null);
  restart();
  expect([await listed(), await putBack()]).toEqual([[], ["a.txt", "b.txt", "new/d.txt"]]);
  await tracker.restore("ses_1", dir);
  const { "c.txt": c, ...others } = after;
  expect([c, everything()]).toEqual(["task", others]);
  expect(await putBack()).toEqual(["c.txt"]);
  await tracker.restore("ses_1", dir);
  expect(everything()).toEqual(after);
});

test("a redo preserves what the person wrote after the undo", async () => {
  await turn(() => ["a.txt", "b.txt"].forEach(remove));
  await tracker.reject("ses_1", dir, null);
  put("a.txt", "mine");
  const error = "This file changed after it was put back, so it was left as it is.";
  // The results are sorted before the comparison, so the test doesn't depend on the order in which
  // a redo handles its files.
  const results = await tracker.restore("ses_1", dir);
  expect(results.sort((a, b) => comparePaths(a.path, b.path))).toMatchObject([
    { path: "a.txt", error },
    { path: "b.txt", ok: true },
  ]);
  // One conflict doesn't stop the rest: b.txt is removed again, as the task had done, while a.txt
  // keeps the person's text.
  expect(everything()).toEqual({ "a.txt": "mine" });
});

test("a file that the person renamed after the task isn't listed as undone, nor created again", async () => {
  // In the first round the undo is the first to meet the rename. In the second a list has already
  // seen it, and the outcome has to be the same.
  for (const isListedBetween of [false, true]) {
    await turn(() => {
      put("a.txt", "task");
      put("new.txt", "task");
    });
    renameSync(join(dir, "new.txt"), join(dir, "mine.txt"));
    if (isListedBetween) expect([await listed(), await putBack()]).toEqual([["modified a.txt"], []]);
    expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
    expect([await listed(), await putBack()]).toEqual([[], ["a.txt"]]);
    await tracker.restore("ses_1", dir);
    expect(everything()).toEqual({ "a.txt": "task", "b.txt": "\uFEFFb\r\n", "mine.txt": "task" });
    // Resets a.txt for the next round. The file mine.txt stays, and the second round's rename
    // replaces it.
    await tracker.reject("ses_1", dir, null);
  }
});

test("changes accumulate over turns, and one that the task reverts disappears", async () => {
  await turn(() => put("a.txt", "first"));
  await turn(async () => {
    put("a.txt", "second");
    put("c.txt", "c");
    // The scan in between sees c.txt and the passing text of b.txt as changes. Both are reverted
    // before the turn ends, so rows that were already recorded have to disappear again.
    expect(await tracker.refresh("ses_1")).toBe(true);
    remove("c.txt");
    put("b.txt", "passing");
    expect(await tracker.refresh("ses_1")).toBe(true);
    put("b.txt", "\uFEFFb\r\n");
  });
  // The patch runs from the text before the first turn to the latest one, so "first" doesn't occur
  // in it. An array in toMatchObject must also match in length, which proves that there is no
  // second row.
  expect((await tracker.list("ses_1", dir)).changes).toMatchObject([
    { path: "a.txt", patch: "@@ line 1 @@\n-one\n-two\n-\n+second" },
  ]);
  await turn(async () => {
    put("a.txt", "one\ntwo\n");
    await tracker.refresh("ses_1");
  });
  expect(await listed()).toEqual([]);
});

test("an undo restores what the person wrote between two turns", async () => {
  await turn(() => {
    put("a.txt", "task");
    put("c.txt", "task");
    put("d.txt", "task");
  });
  // What the person writes here becomes the state to return to. Since d.txt isn't touched between
  // the turns, its undo goes back to before the first turn, when it didn't exist.
  for (const path of ["a.txt", "c.txt"]) put(path, "mine");
  await turn(async () => {
    put("a.txt", "first");
    remove("c.txt");
    put("d.txt", "again");
    // Records "first" in the middle of the turn. This passing text of the task must not replace
    // "mine" as the text that the undo restores.
    await tracker.refresh("ses_1");
    put("a.txt", "second");
  });
  // The restored files may contain a part of the task's first turn, which the result reports.
  expect((await tracker.reject("ses_1", dir, null)).map(({ path, savedBetween }) => [path, savedBetween])).toEqual([
    ["a.txt", true],
    ["c.txt", true],
    ["d.txt", undefined],
  ]);
  expect([text("a.txt"), text("c.txt"), existsSync(join(dir, "d.txt"))]).toEqual(["mine", "mine", false]);
});

test("a decision made while the task is working stays valid", async () => {
  await turn(() => put("a.txt", "first"));
  await turn(async () => {
    put("b.txt", "kept");
    await tracker.refresh("ses_1");
    // Accepting makes "kept" the new starting point of b.txt, so the later undo of "more" ends
    // there and not at the text from before the task.
    await tracker.accept("ses_1", dir, ["b.txt"]);
    await tracker.reject("ses_1", dir, ["a.txt"]);
    // Scans right after the undo wrote a.txt. The tracker's own writing must not be taken for new
    // work of the running task.
    await tracker.refresh("ses_1");
    expect([text("a.txt"), text("b.txt"), await listed()]).toEqual(["one\ntwo\n", "kept", []]);
    put("b.txt", "more");
  });
  await tracker.reject("ses_1", dir, null);
  expect(text("b.txt")).toBe("kept");
});

test("a rename is one change, whatever was renamed and however often, and its undo can be redone", async () => {
  put(".env", "KEY=1");
  put("out/page.html", "<p>");
  put("src/lib/x.js", "x");
  // Where this is a valid name, the colon and the backslash are ordinary characters of one file
  // name. Treating them as a drive or a separator would lose the file.
  put("c:x\\y", "odd");
  const before = everything();
  const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));
  await tracker.begin("ses_1", dir);
  await tool(() => {
    for (const [from, to] of [
      [".env", "passing"],
      ["out", "pages"],
      ["a.txt", "b.txt"],
      ["src", "source"],
    ])
      rename(from!, to!);
    remove("c:x\\y");
  });
  // Continues from the names that the first call left. ".env" went through "passing", yet its row
  // must lead from the first name to the last, and the rename and the edit inside the renamed src
  // folder need rows of their own.
  await tool(() => {
    rename("passing", "settings.txt");
    put("source/lib/x.js", "x = 1");
    rename("source/lib", "source/parts");
    put("made/here/new.txt", "new");
  });
  await tracker.finish("ses_1");
  const after = everything();
  const all = [
    "a.txt → b.txt",
    "deleted c:x\\y",
    "added made/here/new.txt",
    "out → pages",
    ".env → settings.txt",
    "src → source",
    "source/lib → source/parts",
    "modified source/parts/x.js",
  ];
  expect(await listed()).toEqual(all);
  expect((await tracker.reject("ses_1", dir, ["settings.txt"])).map(({ ok }) => ok)).toEqual([true]);
  expect([text(".env"), existsSync(join(dir, "settings.txt"))]).toEqual(["KEY=1", false]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  // This also covers b.txt, which the rename of a.txt had overwritten: the row names one rename,
  // but its undo has to bring back the texts of both files.
  expect(everything()).toEqual(before);
  restart();
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(after);
  expect(await listed()).toEqual(all);
});

test("files that are renamed during a scan get their old names back after an undo", async () => {
  for (let n = 0; n < 60; n++) {
    // The zero byte makes these files binary, in contrast to the texts below, so both kinds are
    // renamed while being scanned.
    put(`photos/${n}.jpg`, Buffer.from(`photo ${n}\0`));
    put(`texts/${n}.txt`, `text ${n}`);
    put(`albums/${n}/cover.jpg`, Buffer.from(`cover ${n}\0`));
  }
  // Exists before the task begins, so an undo that empties it must leave the folder itself in
  // place.
  mkdirSync(join(dir, "a place before"));
  const before = everything();
  const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));
  await tracker.begin("ses_1", dir);
  for (let n = 0; n < 60; n++) {
    const work = async () => {
      const looked = tracker.refresh("ses_1");
      // Rename at a different moment of each scan.
      const until = performance.now() + (n % 30);
      // Waiting by setImmediate lets the scan proceed in the meantime. A loop that blocked the
      // thread would hold up the scan as well, and the renames would not meet it at different
      // stages. The delays run from 0 to 29 milliseconds, and each occurs twice in 60 rounds.
      while (performance.now() < until) await new Promise((resolve) => setImmediate(resolve));
      rename(`photos/${n}.jpg`, n % 2 ? `photos/new ${n}.jpg` : `a place before/${n}.jpg`);
      rename(`texts/${n}.txt`, `texts/new ${n}.txt`);
      rename(`albums/${n}`, `albums/new ${n}`);
      await looked;
    };
    await tool(work, { command: "mv" });
  }
  await tracker.finish("ses_1");
  const all = await listed();
  // Each of the 60 rounds renames a photo, a text and a folder, which makes 180 rows. The second
  // value holds the rows without an arrow, so a rename recorded as a deletion and an addition
  // shows up there by name.
  expect([all.length, all.filter((row) => !row.includes("→"))]).toEqual([180, []]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
}, 180_000);

test("an image that was outside the folder during its rename gets its old name back", async () => {
  put("photo.png", Buffer.from("only copy\0"));
  const before = everything();
  // The scan runs while the image is absent, so the tracker sees it disappear and later sees a new
  // file. The list therefore has two rows rather than a rename, and the undo must still produce
  // the original bytes.
  await turn(async () => {
    renameSync(join(dir, "photo.png"), join(base, "elsewhere"));
    await tracker.refresh("ses_1");
    renameSync(join(base, "elsewhere"), join(dir, "new.png"));
  });
  expect(await listed()).toEqual(["added new.png", "deleted photo.png"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("an undo can be redone after the task's next turn, except for files that this turn wrote again", async () => {
  await turn(() => {
    put("a.txt", "first turn");
    put("b.txt", "first turn");
    put("c.txt", "first turn");
  });
  await tracker.reject("ses_1", dir, null);
  await turn(() => {
    put("b.txt", "second turn");
    put("d.txt", "second turn");
  });
  restart();
  // Here b.txt is missing, because the second turn wrote it again and a redo would overwrite that
  // newer text.
  expect(await putBack()).toEqual(["a.txt", "c.txt"]);
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(["a.txt", "b.txt", "c.txt", "d.txt"].map(text)).toEqual(["first turn", "second turn", "first turn", "second turn"]);
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toEqual({ "a.txt": "one\ntwo\n", "b.txt": "\uFEFFb\r\n" });
});

test("an undo doesn't report a file that can't be restored, because the list has no row for it", async () => {
  put("film.mp4", "");
  // Extends the empty file to 1,153,433,600 bytes without the test having to build that content in
  // memory. Its earlier content can't be brought back once the tools overwrite it, so the path
  // goes to lost instead of changes.
  truncateSync(join(dir, "film.mp4"), 1100 * 1024 * 1024);
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  await tool(() => tool(() => put("film.mp4", Buffer.from("another\0")), { task: "ses_2" }));
  await Promise.all([tracker.finish("ses_1"), tracker.finish("ses_2")]);
  expect(await tracker.list("ses_1", dir)).toMatchObject({ changes: [], lost: ["film.mp4"] });
  expect(await tracker.reject("ses_1", dir, null)).toEqual([]);
});

test("permissions that a task changed are restored, and the undo can be redone", async () => {
  put("photo.png", Buffer.from("only copy\0"));
  const modes = () => ["a.txt", "b.txt", "photo.png"].map((path) => statSync(join(dir, path)).mode & 0o777);
  for (const path of ["a.txt", "b.txt", "photo.png"]) chmodSync(join(dir, path), 0o644);
  await turn(() => {
    chmodSync(join(dir, "a.txt"), 0o755);
    chmodSync(join(dir, "photo.png"), 0o600);
    put("b.txt", "changed");
    chmodSync(join(dir, "b.txt"), 0o700);
  });
  // Undo and redo must skip this intermediate step: a.txt went from 644 to 755 to 700, so the undo
  // gives 644 and the redo gives 700.
  await turn(() => chmodSync(join(dir, "a.txt"), 0o700));
  restart();
  const { changes, lost } = await tracker.list("ses_1", dir);
  // The patch mentions permissions where they are the sole difference. For b.txt the text changed
  // too, and the patch doesn't mention them, although the undo restores them all the same.
  expect([lost, changes.map(({ path, patch }) => [path, patch.includes("Permissions changed")])]).toEqual([
    [],
    [
      ["a.txt", true],
      ["b.txt", false],
      ["photo.png", true],
    ],
  ]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect([modes(), await listed()]).toEqual([[0o644, 0o644, 0o644], []]);
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect([modes(), (await listed()).length]).toEqual([[0o700, 0o700, 0o600], 3]);
});

test.each(["in place", "in the trash"])("permissions are correct after crashes with all files %s", async (place) => {
  const permissions = () =>
    Object.fromEntries(
      readdirSync(dir).map((name) => {
        // Uses lstat because linked.sh becomes a symbolic link during the turn. Following it would
        // report the mode of a.txt and hide whether the link itself was restored.
        const item = lstatSync(join(dir, name));
        return [name, item.isSymbolicLink() ? "a link" : `${(item.mode & 0o777).toString(8)} ${text(name)}`];
      }),
    );
  // The mode is set in a separate step because one given at creation is reduced by the process's
  // umask and has no effect on an existing file.
  const script = (path: string, content: string, mode: number) => {
    put(path, content);
    chmodSync(join(dir, path), mode);
  };
  const backup = join(backups, "ses_1.json");
  /** Simulates a crash before the undo could be recorded. */
  async function cutOff(work: () => Promise<unknown>) {
    // Takes the saved state from before the work and marks it as being in progress. Written back
    // afterwards, it tells the next tracker that an undo or redo had started but not how far it
    // came. The search text must match the JSON exactly, including the absence of a space.
    const noted = readFileSync(backup, "utf8").replace('"undoing":false', '"undoing":true');
    await work();
    // Models the moment when the files have been moved away and their replacements aren't written
    // yet.
    if (place === "in the trash") readdirSync(dir).forEach(remove);
    writeFileSync(backup, noted);
    restart();
    // Lets the new tracker meet the interrupted state first, before the caller repeats the same
    // undo or redo.
    await tracker.list("ses_1", dir);
  }
  for (const path of ["run.sh", "gone.sh", "linked.sh"]) script(path, "echo\n", 0o755);
  const before = permissions();
  await turn(() => {
    script("run.sh", "echo new\n", 0o644);
    script("new.sh", "echo new\n", 0o700);
    script("a.txt", "echo new\n", 0o755);
    for (const path of ["gone.sh", "linked.sh", "b.txt"]) remove(path);
    symlinkSync("a.txt", join(dir, "linked.sh"));
  });
  const after = permissions();
  const undo = () => tracker.reject("ses_1", dir, null);
  const redo = () => tracker.restore("ses_1", dir);
  for (const time of ["first", "second"]) {
    await cutOff(undo);
    await undo();
    expect([time, permissions()]).toEqual([time, before]);
    await cutOff(redo);
    await redo();
    expect([time, permissions()]).toEqual([time, after]);
  }
});

test("two tasks and the person in one folder: each change is attributed correctly, and undoing one task preserves the rest", async () => {
  put("saved.txt", "old");
  put("notes.txt", "old");
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  // Both tasks have begun, but no tool is running, so this edit belongs to neither and must appear
  // in neither list.
  put("notes.txt", "mine, between two tools");
  // This call declares no paths, so it would be a candidate for whatever changes while it runs.
  // The two nested calls claim two.txt and saved.txt explicitly, and those claims have to win.
  await tool(async () => {
    put("one.txt", "first task");
    put("a.txt", "first task");
    await tool(() => put("two.txt", "second task"), { task: "ses_2", paths: ["two.txt"] });
    await tracker.byPerson(dir, ["saved.txt"], async () => put("saved.txt", "mine, in the editor"));
  });
  await tool(() => put("other.txt", "of another program"), { paths: ["menu.txt"] });
  // Two calls of different tasks run at once and neither names the file. It is therefore listed
  // for both as shared, and undoing everything leaves it alone.
  await tool(() => tool(() => put("whose.txt", "?"), { task: "ses_2" }));
  await tool(() => put("b.txt", "second task"), { task: "ses_2" });
  await Promise.all([tracker.finish("ses_1"), tracker.finish("ses_2")]);
  expect(await listed("ses_1")).toEqual(["modified a.txt", "added one.txt", "added whose.txt (shared)"]);
  expect(await listed("ses_2")).toEqual(["modified b.txt", "added two.txt", "added whose.txt (shared)"]);
  expect((await tracker.reject("ses_1", dir, null)).map(({ path, ok, shared }) => [path, ok, shared])).toEqual([
    ["a.txt", true, undefined],
    ["one.txt", true, undefined],
    ["whose.txt", false, true],
  ]);
  expect(everything()).toEqual({
    "a.txt": "one\ntwo\n",
    "b.txt": "second task",
    "notes.txt": "mine, between two tools",
    "other.txt": "of another program",
    "saved.txt": "mine, in the editor",
    "two.txt": "second task",
    "whose.txt": "?",
  });
  // Naming a shared file explicitly is enough to undo it, without the extra consent argument that
  // a conflict needs.
  expect((await tracker.reject("ses_1", dir, ["whose.txt"])).map(({ ok }) => ok)).toEqual([true]);
  expect(trashed()).toEqual(["a.txt", "one.txt", "whose.txt"]);
});

test("two long commands in parallel: each gets the files that its script names, and undoing one preserves the other's", async () => {
  // The commands below name just the scripts. The folder that each one writes to appears only in
  // the script's text, so the tracker has to look there to tell the two apart.
  for (const run of ["plate", "stain"]) put(`${run}.py`, `open("results/${run}/" + step, "w")`);
  await Promise.all(["ses_1", "ses_2"].map((task) => tracker.begin(task, dir)));
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  async function run(name: string, ms: number) {
    await pause(900);
    put(`results/${name}/step`, "0.50");
    await pause(ms);
  }
  // Roughly, this command runs from 0 to 2,900 ms and writes at 900. The other starts at 400,
  // writes at 1,300 and ends at 1,400, so its task is undone while this one is still running.
  const other = tool(() => run("stain", 2_000), { task: "ses_2", command: "python3 stain.py" });
  await pause(200);
  put("results/stain/first", "0.25");
  await pause(200);
  await tool(() => run("plate", 100), { command: "python3 plate.py" });
  await tracker.finish("ses_1");
  expect(await listed()).toEqual(["added results/plate/step"]);
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toMatchObject({ "results/stain/step": "0.50" });
  expect(everything()).not.toHaveProperty("results/plate");
  await other;
  await tracker.finish("ses_2");
  expect(await listed("ses_2")).toEqual(["added results/stain/first", "added results/stain/step"]);
});

test("a file that a busy command doesn't name may be the person's, and “undo all” preserves it", async () => {
  const wait = () => new Promise((resolve) => setTimeout(resolve, 1_000));
  put("src/notes.txt", "old");
  put("src/app.js", "old");
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  const busy = async () => {
    put("src/first.js", "of the first task");
    // Runs inside the first task's command and names a script that doesn't exist, so nothing ties
    // src/second.js to one task and it is shared.
    await tool(() => put("src/second.js", "of the second task"), { task: "ses_2", command: "node make.js" });
    await wait();
    put("src/notes.txt", "saved by the person");
    for (const n of [1, 2, 3, 4]) put(`photos/IMG_${n}.jpg`, Buffer.from(`photo ${n}\0`));
    put("src/app.js", "of the first task");
    put("site/index.html", "of the first task");
    await wait();
  };
  // Paths in the command count from the folder it changes to: app.js means src/app.js and ../site
  // means the site folder. Those are undone, whereas the notes and the photos, which it doesn't
  // name, are left.
  await tool(busy, { command: "cd src && ./busy.sh ../site && sed -i s/old/new/ app.js" });
  await Promise.all([tracker.finish("ses_1"), tracker.finish("ses_2")]);
  expect(await listed("ses_2")).toEqual(["added src/second.js (shared)"]);
  const left = (await tracker.reject("ses_1", dir, null)).filter(({ shared }) => shared).map(({ path }) => path);
  expect(left.sort()).toEqual([...[1, 2, 3, 4].map((n) => `photos/IMG_${n}.jpg`), "src/notes.txt", "src/second.js"]);
  // Names without a dot are dropped, which removes the folders from the comparison. What remains
  // is the two initial files, the preserved ones and the restored src/app.js.
  expect(Object.keys(everything()).filter((path) => path.includes("."))).toEqual(
    ["a.txt", "b.txt", ...left, "src/app.js"].sort(),
  );
  expect([text("src/app.js"), text("src/notes.txt")]).toEqual(["old", "saved by the person"]);
});

test("“undo all” restores files that a slow command names only by a pattern", async () => {
  const wait = () => new Promise((resolve) => setTimeout(resolve, 1_000));
  for (const path of ["run.sh", "c1.txt", "notes.txt"]) put(path, "a");
  await tracker.begin("ses_1", dir);
  const slow = async () => {
    await wait();
    put("run.sh", "b");
    put("c1.txt", "b");
    await wait();
    put("notes.txt", "saved by the person");
    await wait();
  };
  // The pattern c*.txt covers c1.txt but not notes.txt. Having the same extension must not be
  // enough to attribute the person's file to the command.
  await tool(slow, { command: 'sed -i s/a/b/ run.sh; for f in c*.txt; do sed -i s/a/b/ "$f"; done' });
  await tracker.finish("ses_1");
  await tracker.reject("ses_1", dir, null);
  expect(["run.sh", "c1.txt", "notes.txt"].map(text)).toEqual(["a", "a", "saved by the person"]);
});

test("texts that the person saves in Velmo can be restored, although a running command overwrites them at once", async () => {
  // The version says which content the person's editor started from: that of the current text, or
  // null for a file that doesn't exist yet. The inner save, passed by byPerson, hides the outer
  // one and hands the saved text to the tracker at the time of writing.
  const save = (path: string, content: string, version: string | null) =>
    tracker.byPerson(dir, [path], (_leave, save) =>
      writeTextFile(dir, path, content, version, { onSave: (saved) => save(path, saved) }),
    );
  await tracker.begin("ses_1", dir);
  await tool(async () => {
    expect(await save("a.txt", "mine", versionOf("one\ntwo\n"))).toMatchObject({ ok: true });
    // No scan runs between the two writes, so "mine" never shows up in one. The undo can return to
    // it only because the save itself reported it.
    put("a.txt", "task");
    expect(await save("new/c.txt", "mine", null)).toMatchObject({ ok: true });
    put("new/c.txt", "task");
    // This one isn't overwritten, so it isn't a change of the task.
    expect(await save("b.txt", "mine", versionOf("\uFEFFb\r\n"))).toMatchObject({ ok: true });
  });
  await tracker.finish("ses_1");
  // The task found new/c.txt already created by the person, so the row says modified and its undo
  // restores a text instead of removing the file.
  expect(await listed()).toEqual(["modified a.txt", "modified new/c.txt"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(["a.txt", "new/c.txt", "b.txt"].map(text)).toEqual(["mine", "mine", "mine"]);
});

test("an undo includes what a running command has changed since the last scan", async () => {
  const before = everything();
  await tracker.begin("ses_1", dir);
  await tool(async () => {
    put("a.txt", "task");
    await tracker.refresh("ses_1");
    put("b.txt", "task");
    // The change to b.txt hasn't been seen by a refresh, so the undo has to look at the folder
    // itself before it decides what to restore.
    await tracker.reject("ses_1", dir, null);
    expect(everything()).toEqual(before);
  });
  await tracker.finish("ses_1");
});

test("after a crash during a command, all of its changes can be undone", async () => {
  const before = everything();
  await tracker.begin("ses_1", dir);
  const work = () => {
    put("a.txt", "changed");
    remove("b.txt");
    put("new/c.txt", "new");
  };
  // Continues as soon as the work is done, while the tool's own promise never settles. To the
  // tracker the call is still running at the restart, and no finish follows.
  await new Promise<void>((done) => {
    void tool(() => {
      work();
      done();
      return new Promise(() => {});
    });
  });
  await new Promise((resolve) => setTimeout(resolve, 100));
  restart();
  expect(await listed()).toEqual(["modified a.txt", "deleted b.txt", "added new/c.txt"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("a crash at any moment of a scan loses no change of a command", async () => {
  await tracker.begin("ses_1", dir);
  const copies: string[] = [];
  await tool(async () => {
    put("a.txt", "changed");
    renameSync(join(dir, "b.txt"), join(dir, "c.txt"));
    let isOver = false;
    const looked = tracker.refresh("ses_1").finally(() => (isOver = true));
    // Copying is synchronous, so each copy shows the backups at one instant of the scan, and
    // setImmediate then lets the scan advance. Temporary files are left out of the copies.
    while (!isOver) {
      const copy = join(base, `copy ${copies.length}`);
      cpSync(backups, copy, { recursive: true, preserveTimestamps: true, filter: (file) => !file.endsWith(".tmp") });
      copies.push(copy);
      await new Promise((resolve) => setImmediate(resolve));
    }
    await looked;
  });
  for (const copy of copies) {
    // Each copy plays the part of a crash at that instant. A new tracker must find both changes
    // from it, with the rename still recognized as one.
    restart({}, copy);
    const { changes } = await tracker.list("ses_1", dir);
    expect(changes.map(({ path, from }) => [path, from])).toEqual([
      ["a.txt", undefined],
      ["c.txt", "b.txt"],
    ]);
  }
});

test("changes around and after a crash may be the person's if no tool call was running", async () => {
  await tracker.begin("ses_1", dir);
  await tool(() => put("a.txt", "of the task"), { paths: ["a.txt"] });
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Written after the tool call ended but before the turn was finished. With no call running there
  // is no evidence for the task, so the file is shared and survives the undo.
  put("letter.txt", "of the person");
  restart();
  expect(await listed()).toEqual(["modified a.txt", "added letter.txt (shared)"]);
  const left = (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok);
  expect(left).toMatchObject([{ path: "letter.txt", shared: true }]);
  expect(text("a.txt")).toBe("one\ntwo\n");
});

test("a folder isn't reported as too large only because a busy computer scans it slowly", async () => {
  let time = 0;
  // Each reading is 4,000 ms after the one before, so two consecutive readings already suggest a
  // four-second step. The real clock returns when the turn ends, even if it fails.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (time += 4_000));
  await turn(() => put("a.txt", "task")).finally(() => clock.mockRestore());
  expect(await tracker.list("ses_1", dir)).toMatchObject({ truncated: false, changes: [{ path: "a.txt" }] });
});

test("a folder that is missing when a turn begins or ends doesn't count as empty", async () => {
  const away = join(base, "away");
  renameSync(dir, away);
  // The files appear in the middle of the turn, which must not list them as added. In the next
  // turn they vanish before the end, which must not list them as deleted.
  await turn(() => renameSync(away, dir));
  await turn(() => renameSync(dir, away));
  renameSync(away, dir);
  expect(await listed()).toEqual([]);
});

test("a task's changes belong to one folder, however its path is written", async () => {
  await turn(() => put("a.txt", "task"));
  const other = join(base, "other");
  mkdirSync(other);
  // The second round repeats the questions after a restart, which would reveal anything that the
  // first round had wrongly saved for the other folder.
  for (const run of ["this run", "the next"]) {
    expect([run, await listed("ses_1", other)]).toEqual([run, []]);
    expect(await tracker.reject("ses_1", other, ["a.txt"])).toMatchObject([{ ok: false }]);
    // Accepting everything in the other folder must not accept the real change, which the next
    // line still expects under a differently written path of the same folder.
    await tracker.accept("ses_1", other, null);
    expect(await listed("ses_1", `${dir}/./`)).toEqual(["modified a.txt"]);
    restart();
  }
  expect(readdirSync(other)).toEqual([]);
});

test("queued refreshes are combined, and include every edit made until they run", async () => {
  await tracker.begin("ses_1", dir);
  const before = tracker.revision;
  await tool(async () => {
    await tracker.refresh("ses_1");
    // The refreshes aren't awaited one by one, so they wait together while more files appear. They
    // alternate between asking for the task and for the folder, and both kinds have to join the
    // same scan.
    const waiting = Array.from({ length: 20 }, (_, n) => {
      put(`${n}.txt`, "new");
      return n % 2 ? tracker.refresh("ses_1") : tracker.refreshFolder(dir);
    });
    expect(new Set(await Promise.all(waiting))).toEqual(new Set([true]));
  });
  // The revision grows by one for 20 new files. The first refresh, which had nothing to find, and
  // the finish, which finds nothing further, add nothing.
  expect([tracker.revision - before, (await listed()).length]).toEqual([1, 20]);
  expect([await tracker.finish("ses_1"), await tracker.finish("ses_1"), await tracker.refresh("ses_1")]).toEqual([
    false,
    false,
    false,
  ]);
});

test("files that an undo preserves stay attributed to the task that wrote them in the meantime", async () => {
  put("x.txt", "first\n");
  await turn(() => put("x.txt", "second\n"));
  await tracker.begin("ses_2", dir);
  await tool(
    async () => {
      put("x.txt", "second\nthird\n");
      // This undo for the first task scans the file while the second task is in the middle of its
      // work. The text seen here must not become the second task's starting point, or its own undo
      // would end at "third" instead of "second".
      expect(await tracker.reject("ses_1", dir, null)).toMatchObject([{ path: "x.txt", ok: false }]);
      put("x.txt", "second\nthird\nfourth\n");
    },
    { task: "ses_2" },
  );
  await tracker.finish("ses_2");
  expect(await tracker.reject("ses_2", dir, null)).toMatchObject([{ path: "x.txt", ok: true }]);
  expect(text("x.txt")).toBe("second\n");
});
