/*
 * Runs a ChangeTracker on real folders and checks its lists as well as the bytes, modes and links
 * that are left on disk. Before each test, a new temporary base gets a project folder with two
 * files and an empty trash. A typical test goes through begin, tool and finish, then list, reject
 * and often restore, and compares the whole folder with what it was. The helpers share the
 * variables `dir` and `tracker`, so restart() replaces the tracker for all of them, and the new
 * one is handed nothing but the backups path and two callbacks.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { snapshotFolder } from "./snapshot.ts";
import { ChangeTracker } from "./turn-changes.ts";

let base: string;
let dir: string;
let backups: string;
let trash: string;
let tracker: ChangeTracker;
/**
 * Makes missing parent folders first. Writing over an existing file keeps its mode, so tests that
 * care about permissions call chmod afterwards.
 */
const put = (path: string, content: string | Uint8Array) => {
  mkdirSync(dirname(join(dir, path)), { recursive: true });
  writeFileSync(join(dir, path), content);
};
/**
 * Works on files and whole folders. Without `force` it throws when nothing is there, so a removal
 * also proves that the path existed.
 */
const remove = (path: string) => rmSync(join(dir, path), { recursive: true });
const text = (path: string) => readFileSync(join(dir, path), "utf8");

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "velmo-changes-"));
  dir = join(base, "project");
  // The path is chosen but no folder is made, which lets a later test put a plain file in its
  // place.
  backups = join(base, "change-backups");
  trash = join(base, "trash");
  mkdirSync(trash);
  restart();
  put("a.txt", "one\ntwo\n");
  // A byte order mark and a Windows line end get lost easily when text is normalised, so this file
  // shows whether an undo is exact.
  put("b.txt", "\uFEFFb\r\n");
});

/**
 * Runs on over restarts and tests. The number keeps a second a.txt from replacing the first one in
 * the trash.
 */
let removed = 0;
/** As the application does after it was ended, or cut off. */
function restart() {
  tracker = new ChangeTracker(backups, {
    // A rename is enough because project and trash lie under the same base; between two file
    // systems it would fail.
    trash: async (item) => renameSync(item, join(trash, `${++removed} ${basename(item)}`)),
    titleOf: async (task) => `Shop ${task}`,
  });
}
/**
 * Drops the running number, so "12 a.txt" counts as "a.txt", and sorts, so that tests need not
 * know the order of removal. Duplicates stay.
 */
const trashed = () =>
  readdirSync(trash)
    .map((name) => name.replace(/^\d+ /, ""))
    .sort();

/**
 * Tools may overlap, and toolEnded is told the id but not the task, so two calls must not share an
 * id.
 */
let calls = 0;
/** A tool of a task works: a command, or one that writes the paths that it names. */
async function tool(
  work: () => unknown,
  { task = "ses_1", paths = null as string[] | null, command = "", created = undefined as string | undefined } = {},
) {
  // The engine's tools do not follow each other within the tick of a disk's clock.
  await new Promise((resolve) => setTimeout(resolve, 40));
  const id = `call_${++calls}`;
  const start = Date.now();
  // Tests write paths relative to the project, the tracker gets absolute ones. A missing list
  // arrives as null, an empty list stays an empty list.
  const named = paths?.map((path) => join(dir, path));
  // The call is announced before the work and ended after it was awaited, so the writes fall
  // between the two. If the work throws or never settles, the call stays open.
  tracker.toolBegan({ id, task, dir, start, paths: named ?? null, command, isProcess: false });
  await work();
  return tracker.toolEnded(id, Date.now(), created && join(dir, created));
}
/**
 * One turn with a single tool in it. A refresh inside `work` therefore runs while that tool is
 * still open.
 */
async function turn(work: () => unknown, task = "ses_1") {
  await tracker.begin(task, dir);
  await tool(work, { task });
  return tracker.finish(task);
}
/**
 * Gives one line per change, such as "added whose.txt (shared)" or "a.txt → b.txt", where the old
 * name takes the place of the status. The tracker's order is kept, so comparisons check that as
 * well.
 */
const listed = async (task = "ses_1", folder = dir) =>
  (await tracker.list(task, folder)).changes.map(
    ({ path, from, status, edited, shared }) =>
      `${from ? `${from} →` : status} ${path}${edited ? " (edited)" : ""}${shared ? " (shared)" : ""}`,
  );
/** Everything in the folder, with its content. */
const everything = () =>
  Object.fromEntries(
    readdirSync(dir, { recursive: true, encoding: "utf8" })
      .sort()
      .map((path) => [path, statSync(join(dir, path)).isDirectory() ? "folder" : text(path)]),
  );
/**
 * Compared word for word with the tracker's error. Another test replaces the leading "You" by the
 * title of a task.
 */
const EDITED = "You changed this file after the task wrote it, so it was left as it is.";

test("what a task changed is listed, outlives a restart and is put back byte for byte", async () => {
  put("lib/run.sh", "echo\n");
  chmodSync(join(dir, "lib/run.sh"), 0o755);
  await turn(() => {
    put("a.txt", "one\n2\n");
    put("b.txt", "");
    put("new/c.txt", "c");
    remove("lib");
  });
  // From here on, listing and rejecting have to work from what was saved on disk.
  restart();
  const { changes, truncated } = await tracker.list("ses_1", dir);
  // Splits off patch and counts to keep the rows short. Replacing "two" by "2" counts as one line
  // added and one deleted; emptying b.txt is a modification with one deletion, not a deleted file.
  expect(changes.map(({ patch, additions, deletions, ...change }) => [change, additions, deletions, patch])).toEqual([
    [{ path: "a.txt", status: "modified", edited: false }, 1, 1, "@@ line 1 @@\n one\n-two\n+2\n "],
    [{ path: "b.txt", status: "modified", edited: false }, 0, 1, "@@ line 1 @@\n-\uFEFFb\r\n "],
    [{ path: "lib/run.sh", status: "deleted", edited: false }, 0, 1, "-echo"],
    [{ path: "new/c.txt", status: "added", edited: false }, 1, 0, "@@ line 1 @@\n+c"],
  ]);
  expect(truncated).toBe(false);
  // Keeping just the failures means that a broken step prints its path and error.
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect([text("a.txt"), text("b.txt"), text("lib/run.sh")]).toEqual(["one\ntwo\n", "\uFEFFb\r\n", "echo\n"]);
  expect([existsSync(join(dir, "new/c.txt")), statSync(join(dir, "lib/run.sh")).mode & 0o777]).toEqual([false, 0o755]);
  expect(await listed()).toEqual([]);
  restart();
  // The four changes moved from `entries` to `undone` when they were settled, and the count has to
  // survive the restart.
  expect(await tracker.list("ses_1", dir)).toMatchObject({ truncated: false, changes: [], putBack: 4 });
});

test("the folders that a tool made on the way to what it names go with that, and come back with it", async () => {
  const before = everything();
  await tracker.begin("ses_1", dir);
  await tool(() => put("parts/button/index.js", "new"), { paths: ["parts/button/index.js"] });
  await tool(() => put("parts/menu/index.js", "new"), { paths: ["parts/menu/index.js"] });
  // A tool may name a folder instead of a file; the empty folders on the way to it count as made
  // by the task too.
  await tool(() => mkdirSync(join(dir, "site/img/small"), { recursive: true }), { paths: ["site/img/small"] });
  // This folder does not lie on the way to a.txt, the path that the tool names, so the undo has to
  // leave it.
  await tool(() => mkdirSync(join(dir, "of another program")), { paths: ["a.txt"] });
  await tracker.finish("ses_1");
  const after = everything();
  for (const time of ["first", "second"]) {
    // Inner folders have to go first: parts/button and parts/menu before parts, because rmdir
    // refuses a folder that still holds something. The second round shows that the record of made
    // folders outlives an undo and a redo.
    await tracker.reject("ses_1", dir, null);
    expect([time, everything()]).toEqual([time, { ...before, "of another program": "folder" }]);
    await tracker.restore("ses_1", dir);
    expect([time, everything()]).toEqual([time, after]);
  }
});

test("a file that became a folder, and a folder that became a file, are put back", async () => {
  put("lib/b.js", "b");
  await turn(() => {
    remove("a.txt");
    put("a.txt/part.txt", "new");
    remove("lib");
    put("lib", "new");
  });
  // putBack removes added files first. Once a.txt/part.txt and the file lib are gone, a.txt and
  // lib/b.js have a free place to return to. The results follow the task's entries, not the order
  // of the steps.
  const results = await tracker.reject("ses_1", dir, null);
  expect(results.map(({ path, ok }) => `${path} ${ok}`)).toEqual([
    "a.txt true",
    "a.txt/part.txt true",
    "lib true",
    "lib/b.js true",
  ]);
  expect([text("a.txt"), text("lib/b.js")]).toEqual(["one\ntwo\n", "b"]);
});

test("a file that somebody changed after the task is left as it is, and so is its entry", async () => {
  put("d.txt", "d");
  await turn(() => {
    put("a.txt", "task");
    put("c.txt", "task");
    remove("d.txt");
  });
  // The task had deleted d.txt, so the mere presence of a file there is already a person's edit.
  for (const path of ["a.txt", "c.txt", "d.txt"]) put(path, "mine");
  const conflict = (path: string) => ({ path, ok: false, error: EDITED, conflict: true });
  // Paths that were asked for get an answer even without a change: e.txt was not touched by the
  // task and gets the fallback error.
  expect(await tracker.reject("ses_1", dir, ["a.txt", "c.txt", "d.txt", "e.txt"])).toEqual([
    ...["a.txt", "c.txt", "d.txt"].map(conflict),
    { path: "e.txt", ok: false, error: "That change is not there any more." },
  ]);
  expect([text("a.txt"), text("c.txt"), text("d.txt")]).toEqual(["mine", "mine", "mine"]);
  // A change that fails is not moved to `undone`. It stays listed, now marked as edited.
  expect(await listed()).toEqual(["modified a.txt (edited)", "added c.txt (edited)", "deleted d.txt (edited)"]);
});

test("a file that another task changed is left as it is, and the person reads which task that was", async () => {
  await turn(() => {
    put("a.txt", "first");
    put("b.txt", "first");
  });
  await turn(() => put("a.txt", "second"), "ses_2");
  put("b.txt", "mine");
  restart();
  // a.txt holds what a turn of ses_2 wrote, b.txt what was written outside any tool. So the first
  // row has a name to show and the second has none, also after the restart.
  const who = (await tracker.list("ses_1", dir)).changes.map(({ edited, editedBy }) => [edited, editedBy]);
  expect(who).toEqual([
    [true, "The task “Shop ses_2”"],
    [true, undefined],
  ]);
  const error = EDITED.replace("You", "The task “Shop ses_2”");
  expect((await tracker.reject("ses_1", dir, null)).map((result) => result.error)).toEqual([error, EDITED]);
  expect([text("a.txt"), text("b.txt")]).toEqual(["second", "mine"]);
});

test("changes add up over turns, and one that is taken back drops out", async () => {
  await turn(() => put("a.txt", "first"));
  await turn(async () => {
    put("a.txt", "second");
    put("c.txt", "c");
    expect(await tracker.refresh("ses_1")).toBe(true);
    remove("c.txt");
    put("b.txt", "passing");
    expect(await tracker.refresh("ses_1")).toBe(true);
    // Back to its first bytes, so b.txt drops out of the list, as does c.txt, which came and went
    // within the turn.
    put("b.txt", "\uFEFFb\r\n");
  });
  // The patch starts at the text before the first turn, so "first" does not appear in it.
  expect((await tracker.list("ses_1", dir)).changes).toMatchObject([
    { path: "a.txt", patch: "@@ line 1 @@\n-one\n-two\n-\n+second" },
  ]);
  // Writing the original text again has the effect of an undo: the entry disappears without a
  // reject.
  await turn(async () => {
    put("a.txt", "one\ntwo\n");
    await tracker.refresh("ses_1");
  });
  expect(await listed()).toEqual([]);
});

test("what somebody wrote between two turns is what a rejected change goes back to", async () => {
  await turn(() => {
    put("a.txt", "task");
    put("c.txt", "task");
    put("d.txt", "task");
  });
  // Written between two turns, so "mine" becomes the text to go back to. d.txt is left alone here
  // and still counts as a file that the task made.
  for (const path of ["a.txt", "c.txt"]) put(path, "mine");
  await turn(async () => {
    put("a.txt", "first");
    remove("c.txt");
    put("d.txt", "again");
    await tracker.refresh("ses_1");
    put("a.txt", "second");
  });
  // a.txt goes back past "second" and "first" to "mine", the deleted c.txt returns as "mine", and
  // d.txt goes.
  await tracker.reject("ses_1", dir, null);
  expect([text("a.txt"), text("c.txt"), existsSync(join(dir, "d.txt"))]).toEqual(["mine", "mine", false]);
});

test("a decision made while the task works holds", async () => {
  await turn(() => put("a.txt", "first"));
  await turn(async () => {
    put("b.txt", "kept");
    await tracker.refresh("ses_1");
    // Accepting makes "kept" the new starting point of b.txt. The later "more" is therefore undone
    // to "kept" and not to the text from before the task.
    await tracker.accept("ses_1", dir, ["b.txt"]);
    await tracker.reject("ses_1", dir, ["a.txt"]);
    // This look must not list again what the two decisions before it have just settled.
    await tracker.refresh("ses_1");
    expect([text("a.txt"), text("b.txt"), await listed()]).toEqual(["one\ntwo\n", "kept", []]);
    put("b.txt", "more");
  });
  await tracker.reject("ses_1", dir, null);
  expect(text("b.txt")).toBe("kept");
});

test("a rename is one change, whatever was renamed and however often, and its undo can be undone", async () => {
  put(".env", "KEY=1");
  put("out/page.html", "<p>");
  put("src/lib/x.js", "x");
  // One file name with a colon and a backslash in it, not a path. It would come back in the wrong
  // place if names were split at backslashes.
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
  // A second tool continues the first one's renames. ".env" went by way of "passing", which must
  // not show up in the list, and a folder is renamed inside one that was renamed before.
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
  // One rename can be undone alone: .env returns while the other rows wait for the next reject.
  expect((await tracker.reject("ses_1", dir, ["settings.txt"])).map(({ ok }) => ok)).toEqual([true]);
  expect([text(".env"), existsSync(join(dir, "settings.txt"))]).toEqual(["KEY=1", false]);
  // Undoing goes from the inside out: source/parts becomes source/lib before source becomes src.
  // Since a.txt was moved onto b.txt, that one's lost text has to come back as well.
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
  restart();
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(after);
  // The redo has to rebuild the joined rows and their order, not just the files.
  expect(await listed()).toEqual(all);
});

test("what is renamed while the folder is being looked at is back under its old name after an undo", async () => {
  for (let n = 0; n < 60; n++) {
    // The zero byte makes this no text, unlike the files in texts/. The albums add a third case, a
    // renamed folder.
    put(`photos/${n}.jpg`, Buffer.from(`photo ${n}\0`));
    put(`texts/${n}.txt`, `text ${n}`);
    put(`albums/${n}/cover.jpg`, Buffer.from(`cover ${n}\0`));
  }
  mkdirSync(join(dir, "a place before"));
  const before = everything();
  const rename = (from: string, to: string) => renameSync(join(dir, from), join(dir, to));
  await tracker.begin("ses_1", dir);
  for (let n = 0; n < 60; n++) {
    const work = async () => {
      const looked = tracker.refresh("ses_1");
      // At another moment of the look each time.
      const until = performance.now() + (n % 30);
      // Waiting with setImmediate lets the look go on meanwhile; an empty loop would block it. The
      // wait grows from 0 to 29 ms and starts again, so rounds 17 and 47 both wait 17 ms.
      while (performance.now() < until) await new Promise((resolve) => setImmediate(resolve));
      // Odd numbers stay in photos/, even ones move to a folder whose name sorts before it.
      rename(`photos/${n}.jpg`, n % 2 ? `photos/new ${n}.jpg` : `a place before/${n}.jpg`);
      rename(`texts/${n}.txt`, `texts/new ${n}.txt`);
      rename(`albums/${n}`, `albums/new ${n}`);
      await looked;
    };
    await tool(work, { command: "mv" });
  }
  await tracker.finish("ses_1");
  const all = await listed();
  // Three renames in 60 rounds make 180 rows. A row without an arrow would be a rename that fell
  // apart into a deletion and an addition.
  expect([all.length, all.filter((row) => !row.includes("→"))]).toEqual([180, []]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
}, 60_000);

test("a picture that was elsewhere before it got its new name comes back under the old one", async () => {
  put("photo.png", Buffer.from("only copy\0"));
  const before = everything();
  // The refresh finds the picture gone, as it lies outside the project at that moment. Its return
  // as new.png still has to be joined with the old name.
  await turn(async () => {
    renameSync(join(dir, "photo.png"), join(base, "elsewhere"));
    await tracker.refresh("ses_1");
    renameSync(join(base, "elsewhere"), join(dir, "new.png"));
  });
  expect(await listed()).toEqual(["photo.png → new.png"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("an undo can be taken back also after the task's next turn, but for what that wrote anew", async () => {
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
  // Three changes were put back, but b.txt has been written anew since, so two are left to
  // restore.
  expect((await tracker.list("ses_1", dir)).putBack).toBe(2);
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(["a.txt", "b.txt", "c.txt", "d.txt"].map(text)).toEqual(["first turn", "second turn", "first turn", "second turn"]);
  await tracker.reject("ses_1", dir, null);
  // This last reject undoes the restored first turn and the second one together, down to the
  // starting files.
  expect(everything()).toEqual({ "a.txt": "one\ntwo\n", "b.txt": "\uFEFFb\r\n" });
});

test("nobody is sent to the row of a file that has none, since it can't be put back", async () => {
  put("photo.png", Buffer.from("only copy\0"));
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  // The tool of ses_1 encloses that of ses_2, so a single write falls into both.
  await tool(() => tool(() => put("photo.png", Buffer.from("another\0")), { task: "ses_2" }));
  await Promise.all([tracker.finish("ses_1"), tracker.finish("ses_2")]);
  expect(await tracker.list("ses_1", dir)).toMatchObject({ changes: [], lost: ["photo.png"] });
  // putBack leaves lost files out of its work and also out of the shared ones that it reports, so
  // the answer is empty.
  expect(await tracker.reject("ses_1", dir, null)).toEqual([]);
});

test("permissions that a task changed are put back, and the undo can be undone", async () => {
  put("photo.png", Buffer.from("only copy\0"));
  const modes = () => ["a.txt", "b.txt", "photo.png"].map((path) => statSync(join(dir, path)).mode & 0o777);
  // Set outright, because the mode of a newly written file depends on the umask of the process.
  for (const path of ["a.txt", "b.txt", "photo.png"]) chmodSync(join(dir, path), 0o644);
  await turn(() => {
    chmodSync(join(dir, "a.txt"), 0o755);
    chmodSync(join(dir, "photo.png"), 0o600);
    put("b.txt", "changed");
    chmodSync(join(dir, "b.txt"), 0o700);
  });
  restart();
  const { changes, lost } = await tracker.list("ses_1", dir);
  // Where the mode alone changed, the patch says so. b.txt has new text as well, and its patch
  // does not mention permissions.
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
  expect([modes(), (await listed()).length]).toEqual([[0o755, 0o700, 0o600], 3]);
});

test.each(["in place", "in the trash"])("permissions are right after runs that were cut off with all files %s", async (place) => {
  // Gives for each name its mode and text, such as "755 echo" with a line end. lstat does not
  // follow links, so linked.sh shows up as a link and not as the file behind it.
  const permissions = () =>
    Object.fromEntries(
      readdirSync(dir).map((name) => {
        const item = lstatSync(join(dir, name));
        return [name, item.isSymbolicLink() ? "a link" : `${(item.mode & 0o777).toString(8)} ${text(name)}`];
      }),
    );
  const script = (path: string, content: string, mode: number) => {
    put(path, content);
    chmodSync(join(dir, path), mode);
  };
  const backup = join(backups, "ses_1.json");
  /** Ends before it can note what it did. */
  async function cutOff(work: () => Promise<unknown>) {
    // The notes are read before the work, with `undoing` switched on, and written back after it.
    // The next tracker thus finds finished files beside notes that say the work had just begun.
    const noted = readFileSync(backup, "utf8").replace('"undoing":false', '"undoing":true');
    await work();
    // Clears the project, so that the resumed run finds none of the files, nor their modes, in
    // place.
    if (place === "in the trash") readdirSync(dir).forEach(remove);
    writeFileSync(backup, noted);
    restart();
    await tracker.list("ses_1", dir);
  }
  for (const path of ["run.sh", "gone.sh", "linked.sh"]) script(path, "echo\n", 0o755);
  const before = permissions();
  // Covers a script that loses its executable bits, files that are new or gain them, one that is
  // deleted and one that becomes a link.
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
    // The same call once more is the resumed one, since putBack hands `undoing` on as `resuming`.
    // It must end with the same modes as a run without a break.
    await undo();
    expect([time, permissions()]).toEqual([time, before]);
    await cutOff(redo);
    await redo();
    expect([time, permissions()]).toEqual([time, after]);
  }
});

test("two tasks and the person in one folder: each has its own work, and undoing one leaves the rest whole", async () => {
  put("saved.txt", "old");
  put("notes.txt", "old");
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  // Both tasks have begun, but no tool is at work, so this edit belongs to neither.
  put("notes.txt", "mine, between two tools");
  await tool(async () => {
    put("one.txt", "first task");
    put("a.txt", "first task");
    // Written while a command of ses_1 is open, but named by the tool of ses_2, which settles
    // whose file it is.
    await tool(() => put("two.txt", "second task"), { task: "ses_2", paths: ["two.txt"] });
    await tracker.byPerson(dir, ["saved.txt"], async () => put("saved.txt", "mine, in the editor"));
  });
  // The tool names menu.txt, so a different file that appears meanwhile is not counted as its
  // work.
  await tool(() => put("other.txt", "of another program"), { paths: ["menu.txt"] });
  // Two open commands and no named path: nothing tells whose file this is, so both tasks list it
  // as shared.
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
  // Asked for by name, a shared file is put back after all; "all" leaves it out.
  expect((await tracker.reject("ses_1", dir, ["whose.txt"])).map(({ ok }) => ok)).toEqual([true]);
  expect(trashed()).toEqual(["a.txt", "one.txt", "whose.txt"]);
});

test("what a busy command does not name may be somebody else's, wherever it lies, and stays when all is undone", async () => {
  const wait = () => new Promise((resolve) => setTimeout(resolve, 1_000));
  put("src/notes.txt", "old");
  put("src/app.js", "old");
  await tracker.begin("ses_1", dir);
  await tracker.begin("ses_2", dir);
  const busy = async () => {
    put("src/first.js", "of the first task");
    await tool(() => put("src/second.js", "of the second task"), { task: "ses_2", command: "node make.js" });
    await wait();
    put("src/notes.txt", "saved by the person");
    for (const n of [1, 2, 3, 4]) put(`photos/IMG_${n}.jpg`, Buffer.from(`photo ${n}\0`));
    put("src/app.js", "of the first task");
    put("site/index.html", "of the first task");
    await wait();
  };
  // After `cd src`, the words app.js and ../site mean src/app.js and site/. What lies there is
  // undone, while the photos and notes.txt, which the command does not name, stay.
  await tool(busy, { command: "cd src && ./busy.sh app.js ../site" });
  await Promise.all([tracker.finish("ses_1"), tracker.finish("ses_2")]);
  expect(await listed("ses_2")).toEqual(["added src/second.js (shared)"]);
  const left = (await tracker.reject("ses_1", dir, null)).filter(({ shared }) => shared).map(({ path }) => path);
  expect(left.sort()).toEqual([...[1, 2, 3, 4].map((n) => `photos/IMG_${n}.jpg`), "src/notes.txt", "src/second.js"]);
  // No folder here has a dot in its name, so the filter leaves the files.
  expect(Object.keys(everything()).filter((path) => path.includes("."))).toEqual(
    ["a.txt", "b.txt", ...left, "src/app.js"].sort(),
  );
  expect([text("src/app.js"), text("src/notes.txt")]).toEqual(["old", "saved by the person"]);
});

test("after a crash in the middle of a command, all that it did is there to put back", async () => {
  const before = everything();
  await tracker.begin("ses_1", dir);
  const work = () => {
    put("a.txt", "changed");
    remove("b.txt");
    put("new/c.txt", "new");
  };
  // The inner promise does its work at once but never settles, so neither toolEnded nor finish is
  // reached, as in a crash.
  void tool(() => new Promise(() => work()));
  // The tool helper waits 40 ms before it starts; 100 ms leave time for its writes.
  await new Promise((resolve) => setTimeout(resolve, 100));
  restart();
  expect(await listed()).toEqual(["modified a.txt", "deleted b.txt", "added new/c.txt"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("secrets, binaries, large files and what tools make are never copied", async () => {
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  const hidden = [".env", "key.txt", "large.txt", "picture.png", "node_modules/x.js", ".git/config", "link"];
  const change = (mark: string) => {
    put(".env", `hidden ${mark}`);
    put("key.txt", `hidden ${mark} ${secret}`);
    // "hidden one" has 10 characters, which makes 600,000 bytes and exceeds the tracked limit of
    // 524,288.
    put("large.txt", `hidden ${mark}`.repeat(60_000));
    put("picture.png", Buffer.from(`hidden ${mark}\0`));
    put("node_modules/x.js", `hidden ${mark}`);
    put(".git/config", `hidden ${mark}`);
    // Has the name of a save in progress, which a snapshot passes over.
    put(".a.txt.velmo-save-0a1b2c3d", `hidden ${mark}`);
  };
  // Three turns make, change and remove the hidden files, so that none of the three ways brings
  // them into the list or the backups.
  await turn(() => {
    change("one");
    symlinkSync(base, join(dir, "link"));
    put("a.txt", "seen");
  });
  await turn(() => change("two"));
  await turn(() => hidden.forEach(remove));
  expect(await listed()).toEqual(["modified a.txt"]);
  const kept = readdirSync(backups, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const texts = kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  // Searches whatever is stored for the mark, so a copy would be found wherever it was put.
  expect([kept.length, texts.join().includes("hidden")]).toEqual([2, false]);
  // The backup holds earlier texts of a person's files, so nobody but the owner may read it.
  expect(statSync(join(backups, "ses_1.json")).mode & 0o777).toBe(0o600);
});

test("rejecting everything in a folder too large to read whole removes no file that was there", async () => {
  // 6,000 files exceed the snapshot's limit of 5,000, so part of the folder is unknown to it.
  for (let n = 0; n < 6_000; n++) put(`many/${n}.txt`, `${n}`);
  const paths = readdirSync(join(dir, "many"));
  await turn(() => {
    for (const path of paths.slice(0, 10)) remove(`many/${path}`);
    put("a.txt", "task");
  });
  expect((await tracker.list("ses_1", dir)).truncated).toBe(true);
  expect(await listed()).toContain("modified a.txt");
  await tracker.reject("ses_1", dir, null);
  // A file that the first snapshot did not reach must not count as added when a later one does, or
  // rejecting would remove it.
  expect(paths.slice(10).filter((path) => !existsSync(join(dir, "many", path)))).toEqual([]);
  expect(text("a.txt")).toBe("one\ntwo\n");
  await tracker.accept("ses_1", dir, null);
  expect(await tracker.list("ses_1", dir)).toMatchObject({ truncated: false, changes: [] });
});

test("in a folder too large to read whole, what the task's own tools name is tracked all the same", async () => {
  // These alone use up the limit of 5,000 files, so the folder look cannot be relied on for what
  // lies in zz and zy.
  for (let n = 0; n < 5_000; n++) put(`many/${n}.txt`, `${n}`);
  put("many/zz/last.txt", "old");
  put("many/zz/other.txt", "old");
  put("many/zy/old.txt", "old");
  await tracker.begin("ses_1", dir);
  // Announces a read, then lets a refresh run, before the tool overwrites the file. "old" has to
  // be known by then for the reject to bring it back.
  tracker.toolReads("ses_1", join(dir, "many/zz/last.txt"));
  await tracker.refresh("ses_1");
  await tool(() => put("many/zz/last.txt", "new"), { paths: ["many/zz/last.txt"] });
  await tool(() => put("many/zz/new.txt", "new"), { paths: ["many/zz/new.txt"], created: "many/zz/new.txt" });
  await tracker.finish("ses_1");
  expect(await listed()).toEqual(["modified many/zz/last.txt", "added many/zz/new.txt"]);
  await tracker.reject("ses_1", dir, null);
  expect([text("many/zz/last.txt"), readdirSync(join(dir, "many/zz"))]).toEqual(["old", ["last.txt", "other.txt"]]);

  await tracker.begin("ses_2", dir);
  const moved = [join(dir, "many/zz/last.txt"), join(dir, "many/zz/moved.txt")] as const;
  // Pairs what the tracker is told beforehand with what then happens. The commands are mere text;
  // the test renames and removes by itself.
  for (const [intent, work] of [
    [{ paths: [] as string[], command: "mv many/zz/last.txt many/zz/moved.txt" }, () => renameSync(...moved)],
    [{ command: "cd many/zz && rm other.txt" }, () => remove("many/zz/other.txt")],
    [{ command: "rm -rf many/zy" }, () => remove("many/zy")],
  ] as const) {
    // Has to come before the work, as afterwards there is no earlier text left to keep.
    await tracker.keepFirst("ses_2", intent);
    await tool(work, { task: "ses_2" });
  }
  await tracker.finish("ses_2");
  expect(await listed("ses_2")).toEqual([
    "deleted many/zy/old.txt",
    "many/zz/last.txt → many/zz/moved.txt",
    "deleted many/zz/other.txt",
  ]);
  expect((await tracker.reject("ses_2", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(["zy/old.txt", "zz/last.txt", "zz/other.txt"].map((path) => text(`many/${path}`))).toEqual(["old", "old", "old"]);
});

test("the earlier text of a file that is no text any more is kept; what nobody has a copy of is only counted", async () => {
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  put("shrinks.txt", "x".repeat(600 * 1024));
  put("grows.txt", "small");
  put("photo.png", Buffer.from("one\0"));
  symlinkSync("a.txt", join(dir, "link.txt"));
  // 600 KiB lie above the tracked 512 KiB, so shrinks.txt has no earlier text and grows.txt no
  // later one. a.txt turns into something that looks like a secret, and a file and a link change
  // places.
  await turn(() => {
    put("shrinks.txt", "x");
    put("grows.txt", "x".repeat(600 * 1024));
    put("a.txt", secret);
    put("photo.png", Buffer.from("two\0"));
    put("new.png", Buffer.from("new\0"));
    for (const path of ["b.txt", "link.txt"]) remove(path);
    symlinkSync("a.txt", join(dir, "b.txt"));
    // The link was removed above; otherwise this would write through it into a.txt.
    put("link.txt", "no link");
  });
  expect(await listed()).toEqual([
    "modified a.txt",
    "modified b.txt",
    "modified grows.txt",
    "modified link.txt",
    "added new.png",
  ]);
  // Neither was small text before and nobody asked for copies, so there is nothing to put back and
  // they are reported apart from the changes.
  expect((await tracker.list("ses_1", dir)).lost).toEqual(["photo.png", "shrinks.txt"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect([text("a.txt"), text("b.txt"), text("grows.txt"), readlinkSync(join(dir, "link.txt"))]).toEqual([
    "one\ntwo\n",
    "\uFEFFb\r\n",
    "small",
    "a.txt",
  ]);
  // What stood in the place of the old files is moved to the trash. The two lost ones are missing
  // here because they were left alone.
  expect(trashed()).toEqual(["a.txt", "b.txt", "grows.txt", "link.txt", "new.png"]);
});

test("a picture or long text that a tool replaces comes back, and so does the task's work on it", async () => {
  const photo = Buffer.from("only copy\0");
  // 1,000,000 bytes are more than a snapshot keeps, so this text can come back only from a copy
  // made by keepFirst.
  const long = "line\n".repeat(200_000);
  const bytes = (path: string) => readFileSync(join(dir, path));
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  for (const path of ["photo.png", "moved over.png", "shots/one.png"]) put(path, photo);
  put("new.png", Buffer.from("another\0"));
  put("long.txt", long);
  put("key.txt", secret);
  const before = everything();
  await tracker.begin("ses_1", dir);
  // A path that does not exist is named on purpose: it must neither fail nor be reported.
  const paths = ["photo.png", "moved over.png", "long.txt", "a.txt", "key.txt", "not there"];
  // Of a secret there is no copy: the person has to be asked.
  expect(await tracker.keepFirst("ses_1", { paths: paths.map((path) => join(dir, path)) })).toEqual(["key.txt"]);
  expect(await tracker.keepFirst("ses_1", { command: "rm -rf shots" })).toEqual([]);
  await tool(() => {
    put("photo.png", "x");
    put("long.txt", `${long}more`);
    renameSync(join(dir, "new.png"), join(dir, "moved over.png"));
    remove("shots/one.png");
  });
  await tracker.finish("ses_1");
  const after = everything();
  const all = ["modified long.txt", "new.png → moved over.png", "modified photo.png", "deleted shots/one.png"];
  expect([await listed(), (await tracker.list("ses_1", dir)).lost]).toEqual([all, []]);
  // A restart before each round makes the tracker find its copies on disk again.
  for (const run of ["first", "second"]) {
    restart();
    expect([run, (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)]).toEqual([run, []]);
    // `everything` decodes as UTF-8, which can hide differences in a picture, so its bytes are
    // compared as well.
    expect([everything(), bytes("photo.png").equals(photo)]).toEqual([before, true]);
    expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
    expect([everything(), await listed()]).toEqual([after, all]);
  }
  // Accepting gives up the way back, so no copy may remain. Empty folders are allowed to.
  await tracker.accept("ses_1", dir, null);
  const kept = readdirSync(join(backups, "copies"), { recursive: true, withFileTypes: true });
  expect(kept.filter((entry) => entry.isFile())).toEqual([]);
});

test("of a deleted task nothing is kept; its work stays, and what nobody else has of the files before it lies in the trash", async () => {
  put("shots/one.png", Buffer.from("only copy\0"));
  await tracker.begin("ses_1", dir);
  await tracker.keepFirst("ses_1", { command: "rm -rf shots" });
  await tool(() => {
    remove("shots");
    put("a.txt", "of the task");
    renameSync(join(dir, "b.txt"), join(dir, "c.txt"));
  });
  await tracker.finish("ses_1");
  // This id begins with "ses_1", so forgetting that task by the start of a file name would take
  // this one's backup too.
  await turn(() => put("other.txt", "of another task"), "ses_11");
  const after = everything();
  restart();
  await tracker.forget("ses_1");
  const left = readdirSync(backups, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect([everything(), left.map(({ name }) => name), await listed("ses_1")]).toEqual([after, ["ses_11.json"], []]);
  const kept = join(trash, readdirSync(trash)[0]!);
  // b.txt is not among them, since its content lives on as c.txt. Neither is other.txt, which is
  // another task's work.
  expect([trashed(), readdirSync(kept, { recursive: true }).sort()]).toEqual([
    ["project before a deleted task"],
    ["a.txt", "shots", "shots/one.png"],
  ]);
  expect([readFileSync(join(kept, "a.txt"), "utf8"), readFileSync(join(kept, "shots/one.png"), "utf8")]).toEqual([
    "one\ntwo\n",
    "only copy\0",
  ]);
});

// Many of these commands do not spell out what they remove: patterns, a loop, find, git, a script.
// The last one does, with an escaped space. None is run; the test removes the files itself.
test.each([
  "rm -f *",
  "rm *.{png,txt}",
  'for f in *; do rm "$f"; done',
  "find . -type f -exec rm {} +",
  "git checkout -- . && git clean -fd",
  "./tidy.sh",
  "rm IMG\\ 1.png shots/2.png && shred long.txt",
])("pictures and long texts come back after %j", async (command) => {
  put("IMG 1.png", Buffer.from("only copy\0"));
  put("shots/2.png", Buffer.from("another\0"));
  put("long.txt", "line\n".repeat(200_000));
  const before = everything();
  await tracker.begin("ses_1", dir);
  expect(await tracker.keepFirst("ses_1", { command })).toEqual([]);
  // Paths with a dot are the files here, so they go and the folder shots stays.
  await tool(
    () =>
      Object.keys(before)
        .filter((path) => path.includes("."))
        .forEach(remove),
    { command },
  );
  await tracker.finish("ses_1");
  expect((await tracker.list("ses_1", dir)).lost).toEqual([]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("what is too large for a copy is told before a command runs, and so is a secret that it names", async () => {
  put("video.mp4", "");
  // Stretches the empty file to 300 MiB without writing that much data.
  truncateSync(join(dir, "video.mp4"), 300 * 1024 * 1024);
  put(".env", "KEY=1");
  put("small.png", Buffer.from("small\0"));
  await tracker.begin("ses_1", dir);
  // The video is told for any of the two commands, the secret just for the one that names it.
  expect(await tracker.keepFirst("ses_1", { command: "npm test" })).toEqual(["video.mp4"]);
  expect(await tracker.keepFirst("ses_1", { command: "rm .env" })).toEqual([".env", "video.mp4"]);
  await tracker.finish("ses_1");
});

test("who lists changes whose earlier texts the disk does not take is told, until it does", async () => {
  // A plain file where the folder should be makes saving below it fail.
  writeFileSync(backups, "in the way");
  await turn(() => put("a.txt", "task"));
  expect(await tracker.list("ses_1", dir)).toMatchObject({ unsaved: true, changes: [{ path: "a.txt" }] });
  rmSync(backups);
  // No turn happened in between: listing again is enough to get the changes saved. The restart
  // after it shows that they did reach the disk.
  expect(await tracker.list("ses_1", dir)).toMatchObject({ unsaved: false });
  restart();
  await tracker.reject("ses_1", dir, null);
  expect(text("a.txt")).toBe("one\ntwo\n");
});

test("a person's files in a folder called out or build come back; what a project builds is left alone, and that is told", async () => {
  put("out/letter.txt", "dear all");
  put("build/photo.png", Buffer.from("only copy\0"));
  // This file beside dist is the visible difference from out and build, which have none beside
  // them and hold a person's files.
  put("app/package.json", "{}");
  put("app/dist/app.js", "built");
  const before = everything();
  await tracker.begin("ses_1", dir);
  const command = "rm -rf out build app/dist";
  expect(await tracker.keepFirst("ses_1", { command })).toEqual(["app/dist"]);
  await tool(() => ["out", "build"].forEach(remove), { command });
  await tool(() => put("app/dist/app.js", "built again"));
  await tracker.finish("ses_1");
  expect(await listed()).toEqual(["deleted build/photo.png", "deleted out/letter.txt"]);
  await tracker.reject("ses_1", dir, null);
  // The second build has to stay as it is, since it is not listed as a change of the task.
  expect(everything()).toEqual({ ...before, "app/dist/app.js": "built again" });
});

test("a text that is kept does not keep the pictures beside it in memory", async () => {
  for (let n = 0; n < 5; n++) put(`${n}.png`, new Uint8Array(100_000));
  const { items } = await snapshotFolder(dir);
  expect(items.get("a.txt")!.bytes!.buffer.byteLength).toBeLessThan(1_000);
});

test("a folder that is away when a turn begins or ends does not count as empty", async () => {
  const away = join(base, "away");
  renameSync(dir, away);
  // A missing folder gives a snapshot with "" in `unknown`. textIn then answers undefined instead
  // of null, so the files that appear are not taken for added ones.
  await turn(() => renameSync(away, dir));
  // The other way round, a.txt and b.txt must not be listed as deleted.
  await turn(() => renameSync(dir, away));
  renameSync(away, dir);
  expect(await listed()).toEqual([]);
});

test("a task's changes belong to one folder, however it is spelt", async () => {
  await turn(() => put("a.txt", "task"));
  const other = join(base, "other");
  mkdirSync(other);
  // In the second run, the tracker knows the task's folder from its backup alone.
  for (const run of ["this run", "the next"]) {
    expect([run, await listed("ses_1", other)]).toEqual([run, []]);
    expect(await tracker.reject("ses_1", other, ["a.txt"])).toMatchObject([{ ok: false }]);
    // Accepting for the wrong folder must not drop the changes of the right one, which the next
    // line lists under another spelling.
    await tracker.accept("ses_1", other, null);
    expect(await listed("ses_1", `${dir}/./`)).toEqual(["modified a.txt"]);
    restart();
  }
  expect(readdirSync(other)).toEqual([]);
});

test("refreshes that wait together are one, and see every edit made until they run", async () => {
  await tracker.begin("ses_1", dir);
  const before = tracker.revision;
  await tool(async () => {
    await tracker.refresh("ses_1");
    // The 20 writes and requests happen in one go, by task and by folder in turn, before any look
    // can run in between.
    const waiting = Array.from({ length: 20 }, (_, n) => {
      put(`${n}.txt`, "new");
      return n % 2 ? tracker.refresh("ses_1") : tracker.refreshFolder(dir);
    });
    expect(new Set(await Promise.all(waiting))).toEqual(new Set([true]));
  });
  // 20 edits raise the revision by one, which shows that the waiting requests shared a single
  // look.
  expect([tracker.revision - before, (await listed()).length]).toEqual([1, 20]);
  // Nothing is new after that look, so finishing reports no change, and a task that is over has
  // nothing to refresh.
  expect([await tracker.finish("ses_1"), await tracker.finish("ses_1"), await tracker.refresh("ses_1")]).toEqual([
    false,
    false,
    false,
  ]);
});

test("however many files a task changed, all can be put back after a restart; a broken backup is an empty list", async () => {
  await turn(() => {
    for (let n = 0; n < 600; n++) put(`many/${n}.txt`, "new");
  });
  restart();
  expect((await listed()).length).toBe(600);
  // putBack handles 32 added files at a time, so 600 take 19 batches.
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(readdirSync(dir).sort()).toEqual(["a.txt", "b.txt"]);
  // Not valid JSON, as when a write was broken off; listing has to answer with nothing instead of
  // failing.
  writeFileSync(join(backups, "ses_1.json"), "{");
  restart();
  expect(await listed()).toEqual([]);
});
