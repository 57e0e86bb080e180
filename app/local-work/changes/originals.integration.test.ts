/** Which original contents are stored, and which aren't. */
import {
  appendFileSync,
  existsSync,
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
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import {
  backups,
  base,
  dir,
  everything,
  listed,
  put,
  remove,
  restart,
  text,
  tool,
  tracker,
  trash,
  trashed,
  turn,
} from "./fixture.ts";
import { snapshotFolder } from "./folder-snapshot.ts";

// Each test starts with the same two files. b.txt carries a byte order mark and a CRLF line end,
// so an undo that normalizes text instead of restoring it exactly fails the comparisons further
// down.
beforeEach(() => {
  put("a.txt", "one\ntwo\n");
  put("b.txt", "\uFEFFb\r\n");
});

test("secrets are stored only encrypted, and generated files not at all", async () => {
  // The key marker is joined from two pieces, so its whole text exists at run time but not in this
  // source line.
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  const hidden = [".env", "key.txt", "node_modules/x.js", ".git/config", "link"];
  const change = (mark: string) => {
    put(".env", `hidden ${mark}`);
    put("key.txt", `hidden ${mark} ${secret}`);
    put("node_modules/x.js", `hidden ${mark}`);
    put(".git/config", `hidden ${mark}`);
    // This file and the three office files are missing from the list that the third turn removes.
    // They are still on the disk when the changes are listed, so they have to be left out because
    // of their names.
    put(".a.txt.velmo-save-0a1b2c3d", `hidden ${mark}`);
    for (const name of ["~$bills.xlsx", ".~lock.bills.xlsx#", ".DS_Store"]) put(`office/${name}`, `hidden ${mark}`);
  };
  await turn(() => {
    change("one");
    symlinkSync(base, join(dir, "link"));
    put("a.txt", "seen");
  });
  await turn(() => change("two"));
  // What the first turn created is gone again after this one, so .env and key.txt leave no net
  // change. Their contents did pass through the tracker twice, which is why the stored files are
  // searched below.
  await turn(() => hidden.forEach(remove));
  expect(await listed()).toEqual(["modified a.txt"]);
  // A recursive listing also returns folders, and reading a folder as a file throws, hence the
  // filter.
  const kept = readdirSync(backups, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const texts = kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  // Each secret or generated content above contains the word "hidden", so one search covers them
  // all.
  expect(texts.join()).not.toContain("hidden");
  // The mask drops the file type bits from the mode. What remains must be read and write for the
  // owner and nothing for anyone else.
  expect(statSync(join(backups, "ses_1.json")).mode & 0o777).toBe(0o600);
});

test("an undo removes a folder that the task created, also if Finder has put a .DS_Store into it", async () => {
  await turn(() => put("report/pages/1.txt", "task"));
  // These files arrive after the turn has ended, so they don't belong to the task. There is one on
  // each level, because a leftover in either folder would stop a plain removal of an empty folder.
  for (const folder of ["report", "report/pages"]) put(`${folder}/.DS_Store`, "\0");
  await tracker.reject("ses_1", dir, null);
  expect(readdirSync(dir).sort()).toEqual(["a.txt", "b.txt"]);
});

test("“undo all” in a folder above the scan limit removes no file that existed before", async () => {
  restart({ limits: { files: 50 } });
  for (let n = 0; n < 60; n++) put(`many/${n}.txt`, `${n}`);
  const paths = readdirSync(join(dir, "many"));
  // With a.txt and b.txt there are 62 files. After ten removals 52 are left, still above the limit
  // of 50, so the scan is incomplete both before and after the turn. A file that only the later
  // scan reaches could then look like one that the task added, and an undo would delete it.
  await turn(() => {
    for (const path of paths.slice(0, 10)) remove(`many/${path}`);
    put("a.txt", "task");
  });
  expect((await tracker.list("ses_1", dir)).truncated).toBe(true);
  expect(await listed()).toContain("modified a.txt");
  await tracker.reject("ses_1", dir, null);
  // Filtering for missing files, rather than counting those left, makes a failure print the names
  // of the files that were wrongly removed.
  expect(paths.slice(10).filter((path) => !existsSync(join(dir, "many", path)))).toEqual([]);
  expect(text("a.txt")).toBe("one\ntwo\n");
  await tracker.accept("ses_1", dir, null);
  expect(await tracker.list("ses_1", dir)).toMatchObject({ truncated: false, changes: [] });
});

test("in a folder above the scan limit, files that tool calls name are still tracked", async () => {
  restart({ limits: { files: 50 } });
  for (let n = 0; n < 50; n++) put(`many/${n}.txt`, `${n}`);
  put("many/zz/last.txt", "old");
  put("many/zz/other.txt", "old");
  put("many/zy/old.txt", "old");
  // The folder holds 55 files at this point, five more than the limit, so a scan alone can't be
  // relied on to see those in many/zz.
  await tracker.begin("ses_1", dir);
  await tool(() => put("many/zz/last.txt", "new"), { paths: ["many/zz/last.txt"] });
  await tool(() => put("many/zz/new.txt", "new"), { paths: ["many/zz/new.txt"], created: "many/zz/new.txt" });
  await tracker.finish("ses_1");
  expect(await listed()).toEqual(["modified many/zz/last.txt", "added many/zz/new.txt"]);
  await tracker.reject("ses_1", dir, null);
  // The listing checks two things at once: new.txt is gone, and other.txt, which no tool call
  // named, is untouched.
  expect([text("many/zz/last.txt"), readdirSync(join(dir, "many/zz"))]).toEqual(["old", ["last.txt", "other.txt"]]);

  await tracker.begin("ses_2", dir);
  const moved = [join(dir, "many/zz/last.txt"), join(dir, "many/zz/moved.txt")] as const;
  // Each pair is what is announced beforehand and what then happens. The paths have to be found in
  // the command text: as arguments of mv, relative to a preceding cd, and as a folder whose
  // contents are meant.
  for (const [intent, work] of [
    [{ paths: [] as string[], command: "mv many/zz/last.txt many/zz/moved.txt" }, () => renameSync(...moved)],
    [{ command: "cd many/zz && rm other.txt" }, () => remove("many/zz/other.txt")],
    [{ command: "rm -rf many/zy" }, () => remove("many/zy")],
  ] as const) {
    // This has to come before the tool runs, since afterwards the original is moved or deleted and
    // can't be read any more.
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

test("files that a slow disk lists late are still backed up before their folder is deleted", async () => {
  restart({ limits: { files: 5, ms: Number.POSITIVE_INFINITY } });
  // The remainder spreads the files over 20 folders with three files each, for example 0, 20 and
  // 40 in many/0. That is far above the limit of five files.
  for (let n = 0; n < 60; n++) put(`many/${n % 20}/${n}.txt`, `${n}`);
  const before = everything();
  await tracker.begin("ses_1", dir);
  let now = 0;
  // Each reading of the clock moves it on by a second, so work that measures its time with it
  // seems extremely slow. The mock starts after begin and ends before finish, so it affects just
  // the backup and the deletion.
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 1_000));
  expect(await tracker.keepFirst("ses_1", { command: "rm -rf many" })).toEqual([]);
  await tool(() => remove("many"));
  clock.mockRestore();
  await tracker.finish("ses_1");
  await tracker.reject("ses_1", dir, null);
  expect(everything()).toEqual(before);
});

test("the earlier text of a file that became binary is stored; files without a backup are only listed as lost", async () => {
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  put("film.mp4", "");
  // Extending the file with truncateSync gives it a size of 1100 MiB without writing that much
  // data from here.
  truncateSync(join(dir, "film.mp4"), 1100 * 1024 * 1024);
  put("grows.txt", "small");
  symlinkSync("a.txt", join(dir, "link.txt"));
  await turn(() => {
    put("film.mp4", "x");
    put("grows.txt", "x".repeat(600 * 1024));
    put("a.txt", secret);
    put("new.png", Buffer.from("new\0"));
    // The two paths swap their kinds: b.txt turns from a file into a link, and link.txt from a
    // link into a file. An undo has to restore the kind as well as the content.
    for (const path of ["b.txt", "link.txt"]) remove(path);
    symlinkSync("a.txt", join(dir, "b.txt"));
    put("link.txt", "no link");
  });
  expect(await listed()).toEqual([
    "modified a.txt",
    "modified b.txt",
    "modified grows.txt",
    "modified link.txt",
    "added new.png",
  ]);
  expect((await tracker.list("ses_1", dir)).lost).toEqual(["film.mp4"]);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  // readlinkSync throws for a regular file, so this also proves that link.txt is a link again,
  // with its old target.
  expect([text("a.txt"), text("b.txt"), text("grows.txt"), readlinkSync(join(dir, "link.txt"))]).toEqual([
    "one\ntwo\n",
    "\uFEFFb\r\n",
    "small",
    "a.txt",
  ]);
  // The task's versions of the undone files end up in the trash. film.mp4 isn't among them,
  // because without a backup there was nothing to undo.
  expect(trashed()).toEqual(["a.txt", "b.txt", "grows.txt", "link.txt", "new.png"]);
});

test("an image, a long text or a secret that a tool replaces is restored by an undo, and the task's version by a redo", async () => {
  const photo = Buffer.from("only copy\0");
  const long = "line\n".repeat(200_000);
  const bytes = (path: string) => readFileSync(join(dir, path));
  const secret = `-----BEGIN PRIVATE ${"KEY-----"}`;
  for (const path of ["photo.png", "moved over.png", "shots/one.png"]) put(path, photo);
  put("new.png", Buffer.from("another\0"));
  put("long.txt", long);
  put("key.txt", secret);
  put(".env", "KEY=hunter22");
  const before = everything();
  await tracker.begin("ses_1", dir);
  // The last path doesn't exist. It must neither fail nor be reported as a file without a backup.
  const paths = ["photo.png", "moved over.png", "long.txt", "a.txt", "key.txt", "not there"];
  expect(await tracker.keepFirst("ses_1", { paths: paths.map((path) => join(dir, path)) })).toEqual([]);
  // Neither call names new.png or .env, yet the tool below moves one and deletes the other, and
  // both have to come back.
  expect(await tracker.keepFirst("ses_1", { command: "rm -rf shots" })).toEqual([]);
  await tool(() => {
    put("photo.png", "x");
    put("long.txt", `${long}more`);
    renameSync(join(dir, "new.png"), join(dir, "moved over.png"));
    remove("shots/one.png");
    put("key.txt", `${secret} changed`);
    remove(".env");
  });
  await tracker.finish("ses_1");
  const after = everything();
  const all = [
    "deleted .env",
    "modified key.txt",
    "modified long.txt",
    "new.png → moved over.png",
    "modified photo.png",
    "deleted shots/one.png",
  ];
  expect([await listed(), (await tracker.list("ses_1", dir)).lost]).toEqual([all, []]);
  // The second pass shows that an undo and a redo don't use up the stored copies. The restart
  // before each undo makes it depend on what is on the disk, not on what is in memory.
  for (const run of ["first", "second"]) {
    restart();
    expect([run, (await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)]).toEqual([run, []]);
    expect([everything(), bytes("photo.png").equals(photo)]).toEqual([before, true]);
    expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
    expect([everything(), await listed()]).toEqual([after, all]);
  }
  await tracker.accept("ses_1", dir, null);
  restart();
  // Accepting empties the list but must not delete the copies yet, because takeBack below revokes
  // the decision and the undo after it needs them. Reading as latin1 maps each byte to one
  // character, so binary copies can be searched too.
  const copies = readdirSync(join(backups, "copies"), { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const kept = copies.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "latin1")).join();
  expect([await listed(), kept.includes("only copy"), /hunter22|PRIVATE/.test(kept)]).toEqual([[], true, false]);
  await tracker.takeBack("ses_1", dir);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(before);
});

test("deleting a task deletes its records; its work stays, and originals that exist nowhere else go to the trash", async () => {
  put("shots/one.png", Buffer.from("only copy\0"));
  await tracker.begin("ses_1", dir);
  await tracker.keepFirst("ses_1", { command: "rm -rf shots" });
  await tool(() => {
    remove("shots");
    put("a.txt", "of the task");
    renameSync(join(dir, "b.txt"), join(dir, "c.txt"));
  });
  await tracker.finish("ses_1");
  // The name ses_11 begins with ses_1, so deleting records by a mere prefix would remove this
  // task's record as well.
  await turn(() => put("other.txt", "of another task"), "ses_11");
  const after = everything();
  restart();
  await tracker.forget("ses_1");
  const left = readdirSync(backups, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect([everything(), left.map(({ name }) => name), await listed("ses_1")]).toEqual([after, ["ses_11.json"], []]);
  const kept = join(trash, readdirSync(trash)[0]!);
  // b.txt is missing here because its content lives on in the folder as c.txt. The overwritten
  // a.txt and the deleted image have no other place.
  expect([trashed(), readdirSync(kept, { recursive: true }).sort()]).toEqual([
    ["project before a deleted task"],
    ["a.txt", "shots", "shots/one.png"],
  ]);
  expect([readFileSync(join(kept, "a.txt"), "utf8"), readFileSync(join(kept, "shots/one.png"), "utf8")]).toEqual([
    "one\ntwo\n",
    "only copy\0",
  ]);
});

test.each([
  "rm -f *",
  "rm *.{png,txt}",
  'for f in *; do rm "$f"; done',
  "find . -type f -exec rm {} +",
  "git checkout -- . && git clean -fd",
  "./tidy.sh",
  "rm IMG\\ 1.png shots/2.png && shred long.txt",
])("images and long texts are restored after %j", async (command) => {
  put("IMG 1.png", Buffer.from("only copy\0"));
  put("shots/2.png", Buffer.from("another\0"));
  put("long.txt", "line\n".repeat(200_000));
  const before = everything();
  await tracker.begin("ses_1", dir);
  expect(await tracker.keepFirst("ses_1", { command })).toEqual([]);
  // The command itself isn't run. Whatever its text says, the tool removes the paths that contain
  // a dot, which includes all five files, so each row tests whether enough was backed up for the
  // worst case.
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

test("two years of exports that a script rewrites in place are all restored", async () => {
  const years = ["data/2025.csv", "data/2026.csv"];
  for (const path of years) {
    put(path, `${path};town\n`.repeat(1_000));
    truncateSync(join(dir, path), 130 * 1024 * 1024);
  }
  // Comparing 260 MiB in full would be slow. Each file starts with 1,000 lines of 19 bytes, so the
  // first 20,000 bytes cover the 19,000 bytes of text and some of the zeros after it; the length
  // covers the rest.
  const contents = () =>
    years.map((path) => readFileSync(join(dir, path))).map((bytes) => [bytes.length, String(bytes.subarray(0, 20_000))]);
  const before = contents();
  await tracker.begin("ses_1", dir);
  expect(await tracker.keepFirst("ses_1", { command: "python clean.py" })).toEqual([]);
  await tool(() => years.map((path) => put(path, "order,town\n")), { command: "python clean.py" });
  await tracker.finish("ses_1");
  restart();
  expect((await tracker.reject("ses_1", dir, null)).map(({ ok }) => ok)).toEqual([true, true]);
  expect(contents()).toEqual(before);
});

test("a large file that a task changes repeatedly needs only one backup, and is restored", async () => {
  const size = 20 * 1024 * 1024;
  put("shop.db", "");
  truncateSync(join(dir, "shop.db"), size);
  await tracker.begin("ses_1", dir);
  for (const _ of [1, 2, 3]) {
    expect(await tracker.keepFirst("ses_1", { command: "python add.py" })).toEqual([]);
    await tool(() => appendFileSync(join(dir, "shop.db"), "order"), { command: "python add.py" });
  }
  const copies = readdirSync(join(backups, "copies"), { recursive: true, encoding: "utf8" });
  // Later rounds find a file that the task itself has already changed, so a further full copy
  // would not be an original. Three copies of this size would mean one for each command.
  expect(copies.filter((name) => statSync(join(backups, "copies", name)).size >= size)).toHaveLength(1);
  await tracker.finish("ses_1");
  await tracker.reject("ses_1", dir, null);
  expect(statSync(join(dir, "shop.db")).size).toBe(size);
  await tracker.restore("ses_1", dir);
  // Three rounds append five bytes each, hence 15 more than the original size.
  expect(statSync(join(dir, "shop.db")).size).toBe(size + 15);
});

test("files that are too large for a backup are reported before a command runs", async () => {
  put("video.mp4", "");
  truncateSync(join(dir, "video.mp4"), 1100 * 1024 * 1024);
  put("keys.csv", `AKIA${"A".repeat(16)}\n`.repeat(1_000));
  truncateSync(join(dir, "keys.csv"), 300 * 1024 * 1024);
  put(".env", "KEY=1");
  put("small.png", Buffer.from("small\0"));
  await tracker.begin("ses_1", dir);
  // The command names no file, so the whole folder counts as at risk. keys.csv is reported at 300
  // MiB, although the exports in an earlier test are backed up at 130 MiB each.
  expect(await tracker.keepFirst("ses_1", { command: "npm test" })).toEqual(["keys.csv", "video.mp4"]);
  expect(await tracker.keepFirst("ses_1", { command: "rm .env" })).toEqual(["keys.csv", "video.mp4"]);
  await tracker.finish("ses_1");
});

test("the list of changes warns while original texts can't be written to the disk", async () => {
  // A file where the backup folder belongs makes writing into it fail.
  writeFileSync(backups, "in the way");
  await turn(() => put("a.txt", "task"));
  expect(await tracker.list("ses_1", dir)).toMatchObject({ unsaved: true, changes: [{ path: "a.txt" }] });
  rmSync(backups);
  // Listing again is enough to write the originals that are still held in memory. The restart that
  // follows discards the memory, so the undo proves that they reached the disk.
  expect(await tracker.list("ses_1", dir)).toMatchObject({ unsaved: false });
  restart();
  await tracker.reject("ses_1", dir, null);
  expect(text("a.txt")).toBe("one\ntwo\n");
});

test("the person's files in a folder named out or build are restored; a project's build output isn't backed up, which is reported", async () => {
  put("out/letter.txt", "dear all");
  put("build/photo.png", Buffer.from("only copy\0"));
  // The package.json beside dist is what sets app/dist apart from out and build, which have none
  // next to them.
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
  // The undo leaves the rebuilt file as it is, since its earlier content was not kept.
  expect(everything()).toEqual({ ...before, "app/dist/app.js": "built again" });
});

test("what a command may remove without a backup is reported: Git's data, and files beyond the scan limit", async () => {
  for (const path of ["old-site/.git/HEAD", "old-site/page.html", ".git/HEAD", "big/a.txt", "big/b.txt"]) put(path, "x");
  // The commands map to the paths to be reported. Git's data counts when the command hits it
  // through a parent folder, a pattern or a nested shell, but not when it removes a single page
  // beside it.
  const COMMANDS: Record<string, string[]> = {
    "rm -rf old-site": ["old-site/.git"],
    "cd old-site && rm page.html": [],
    "rm -rf old-*": ["old-site/.git"],
    "rm -rf .git": [".git"],
    "sh -c 'rm -rf .git'": [".git"],
    "npm test": [],
  };
  await tracker.begin("ses_1", dir);
  // The command is part of both arrays so that a failure shows which entry it belongs to.
  for (const [command, gone] of Object.entries(COMMANDS))
    expect([command, await tracker.keepFirst("ses_1", { command })]).toEqual([command, gone]);
  expect(await tracker.keepFirst("ses_1", { command: "git stash drop; git branch -D work" })).toContain(".git");
  await tracker.finish("ses_1");
  // With a limit of two files, a command that names its folder can still be backed up in full,
  // while a script that could touch anything leaves big/ uncovered.
  restart({ limits: { files: 2 } });
  await tracker.begin("ses_1", dir);
  expect(await tracker.keepFirst("ses_1", { command: "rm -r big" })).toEqual([]);
  for (const command of ["./tidy.sh", "echo $(./tidy.sh)"])
    expect(await tracker.keepFirst("ses_1", { command })).toContain("big/");
});

test("a cached text doesn't keep images from the same read in memory", async () => {
  for (let n = 0; n < 5; n++) put(`${n}.png`, new Uint8Array(100_000));
  const { items } = await snapshotFolder(dir);
  // A view keeps its entire underlying buffer alive. If the eight bytes of a.txt were a slice of a
  // buffer shared with the images, caching them would hold up to 500,000 bytes more.
  expect(items.get("a.txt")!.bytes!.buffer.byteLength).toBeLessThan(1_000);
});

test("any number of changed files can be restored after a restart; a damaged record gives an empty list", async () => {
  await turn(() => {
    for (let n = 0; n < 600; n++) put(`many/${n}.txt`, "new");
  });
  restart();
  expect((await listed()).length).toBe(600);
  expect((await tracker.reject("ses_1", dir, null)).filter(({ ok }) => !ok)).toEqual([]);
  expect(readdirSync(dir).sort()).toEqual(["a.txt", "b.txt"]);
  // The restart after this forces the broken JSON to be read; without it the list could still come
  // from memory.
  writeFileSync(join(backups, "ses_1.json"), "{");
  restart();
  expect(await listed()).toEqual([]);
});

test("a file that the person saves during a command and the command replaces is in the folder or the trash after an undo", async () => {
  put("notes.md", "old");
  await tracker.begin("ses_1", dir);
  // The contents tell who wrote a version: "my" marks the person's. The refresh after each save
  // lets the tracker see that version before the next one replaces it.
  const save = async (path: string, content: string) => {
    await new Promise((resolve) => setTimeout(resolve, 800));
    put(path, content);
    await tracker.refresh("ses_1");
  };
  await tool(
    async () => {
      await save("notes.md", "my notes");
      await save("letter.md", "my letter");
      await save("notes.md", "of the agent");
      remove("letter.md");
      await save("page.html", "of the agent");
    },
    { command: "./work.sh > notes.md" },
  );
  await tracker.finish("ses_1");
  restart();
  await tracker.reject("ses_1", dir, null);
  const trashedFiles = readdirSync(trash, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const left = trashedFiles.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  // It doesn't matter which of the two places holds a text, and other versions may be there too,
  // so the check asks just for these two.
  expect([...left, ...Object.values(everything())]).toEqual(expect.arrayContaining(["my notes", "my letter"]));
  const { decisions } = await tracker.list("ses_1", dir);
  expect(decisions[0]!.files[0]).toEqual({ path: "notes.md", status: "modified", moreInTrash: true });
});

test("a file that the person saves after the turn is never lost to the task's background processes", async () => {
  for (const path of ["first.txt", "second.txt", "third.txt"]) put(path, "old");
  await turn(() => put("second.txt", "of the agent"));
  // The tool is registered directly and isn't ended in this test, so the task counts as having a
  // process that may still write after its turn.
  tracker.toolBegan({ id: "left", task: "ses_1", dir, start: Date.now(), paths: null, command: "", inBackground: true });
  const look = async () => {
    await new Promise((resolve) => setTimeout(resolve, 40));
    await tracker.list("ses_1", dir);
  };
  for (const path of ["first.txt", "second.txt", "third.txt", "new.txt"]) put(path, `my ${path}`);
  put("next.txt", "of the program");
  await look();
  // Renaming replaces third.txt in one step, unlike the writes to the other two files, so the
  // person's text is gone without the file having been rewritten.
  renameSync(join(dir, "next.txt"), join(dir, "third.txt"));
  remove("new.txt");
  for (let n = 0; n < 15; n++) {
    for (const path of ["first.txt", "second.txt"]) put(path, `program ${n}`);
    await look();
  }
  const left = () =>
    readdirSync(trash, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  // The file new.txt no longer exists in the folder, so its text is already in the trash. The
  // texts of the other three follow when the undo below replaces those files.
  expect(left()).toEqual(["my new.txt"]);
  restart();
  await tracker.reject("ses_1", dir, ["first.txt", "second.txt", "third.txt"], true);
  expect(left()).toEqual(expect.arrayContaining(["my first.txt", "my second.txt", "my third.txt"]));
  expect([text("first.txt"), text("second.txt"), text("third.txt")]).toEqual(["old", "old", "old"]);
});

test("changes in a long table are shown, those in an equally long file with a secret aren't", async () => {
  const key = `-----BEGIN PRIVATE ${"KEY-----"}\n`;
  // The table has about 1.8 million bytes and the changed row lies at 70,000 of 100,000, so
  // comparing just the beginning would miss it.
  const table = Array.from({ length: 100_000 }, (_, row) => `Boat ${row},12 EUR\n`).join("");
  put("prices.csv", table);
  put("dump.txt", key + table);
  await turn(() => {
    put("prices.csv", table.replace("Boat 70000,12", "Boat 70000,13"));
    put("dump.txt", key + table.replace("Boat 70000,12", "Boat 70000,13"));
  });
  // For dump.txt the entry remains but its patch is empty, which is what describe in patch.ts
  // answers for a changed file whose text can't be shown.
  expect((await tracker.list("ses_1", dir)).changes).toMatchObject([
    { path: "dump.txt", patch: "" },
    {
      path: "prices.csv",
      additions: 1,
      deletions: 1,
      patch: expect.stringContaining("\n-Boat 70000,12 EUR\n+Boat 70000,13 EUR\n"),
    },
  ]);
});
