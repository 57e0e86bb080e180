/*
 * Runs real shell commands as tool calls of a task and checks that undo and redo switch between
 * two exact states of a folder on disk. The usual course is to create files, take a snapshot, run
 * the commands, take a second snapshot, and compare the folder with them after each undo and redo.
 * Restarts in between show that the saved state is enough to continue. Since the files are alike
 * in size and time, a mix-up would show only in their contents. Checks of the trash tell a real
 * rename from a file that was removed and written again.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { backups, base, dir, restart, tool, tracker, trashed } from "./fixture.ts";

/** Creates files of equal size and time: only their identity on disk distinguishes them. */
function put(names: string) {
  for (const [at, name] of names.split(" ").entries()) {
    mkdirSync(dirname(join(dir, name)), { recursive: true });
    // The position in the list is the only difference between files of a kind: the first image
    // contains "photo 0", the second "photo 1". Sizes stay equal only up to ten names, as the
    // position must have one digit.
    writeFileSync(join(dir, name), name.endsWith(".jpg") ? Buffer.from(`photo ${at}\0`) : `KEY=${at}`);
    utimesSync(join(dir, name), 1_700_000_000, 1_700_000_000);
  }
}
const everything = () =>
  Object.fromEntries(
    readdirSync(dir, { recursive: true, encoding: "utf8" })
      .sort()
      .map((name) => {
        const item = statSync(join(dir, name));
        const content = item.isDirectory() ? "folder" : readFileSync(join(dir, name), "utf8");
        // Permissions are part of the snapshot, as in "700 folder", so an undo that restores names
        // and contents but forgets a mode fails the comparison.
        return [name, `${(item.mode & 0o777).toString(8)} ${content}`];
      }),
  );

/** Runs one command after the other, like an agent. */
async function run(commands: readonly string[], task = "ses_1") {
  await tracker.begin(task, dir);
  // Each command is a tool call of its own. Commands joined with `&&` share one call, so the
  // states between them occur within that call. That is why the tables list some cases in both
  // forms.
  for (const command of commands) await tool(() => execFileSync("sh", ["-c", command], { cwd: dir }), { task, command });
  await tracker.finish(task);
}
/** Returns the command that creates another such file. */
const make = (name: string) => `printf 'photo 9\\0' > ${name} && touch -d @1700000000 ${name}`;
/**
 * Returns only the changes that could not be undone. Without paths it asks for all changes of
 * `ses_1`.
 */
const undo = async (paths: string[] | null = null) => (await tracker.reject("ses_1", dir, paths)).filter(({ ok }) => !ok);

/**
 * Counts down so that each new name is free: IMG_5 becomes IMG_6 before IMG_4 becomes IMG_5.
 * Counting up would overwrite IMG_2 with the first command.
 */
const RENUMBERED = [5, 4, 3, 2, 1].map((n) => `mv IMG_${n}.jpg IMG_${n + 1}.jpg`);

/** `trash`: what the undo and the redo put into the trash. */
test.each<[what: string, files: string, commands: string[], trash?: string]>([
  ["renumbered", "IMG_1.jpg IMG_2.jpg IMG_3.jpg IMG_4.jpg IMG_5.jpg", RENUMBERED],
  ["a chain", "new.jpg cover.jpg cover2.jpg", ["mv cover2.jpg cover3.jpg", "mv cover.jpg cover2.jpg", "mv new.jpg cover.jpg"]],
  ["a swap", "a.jpg b.jpg", ["mv a.jpg c.jpg", "mv b.jpg a.jpg", "mv c.jpg b.jpg"]],
  ["a cycle", "a.jpg b.jpg c.jpg", ["mv c.jpg d.jpg", "mv b.jpg c.jpg", "mv a.jpg b.jpg", "mv d.jpg a.jpg"]],
  ["secrets", ".env .env.production", ["mv .env .env.old", "mv .env.production .env"]],
  ["texts", "a.txt b.txt .env", ["mv .env c.txt", "mv b.txt .env", "mv a.txt b.txt"], ".env .env b.txt c.txt"],
  ["renumbered at once", "IMG_1.jpg IMG_2.jpg IMG_3.jpg IMG_4.jpg IMG_5.jpg", [RENUMBERED.join(" && ")]],
  ["a swap at once", "a.jpg b.jpg", ["mv a.jpg c.jpg && mv b.jpg a.jpg && mv c.jpg b.jpg"]],
  ["secrets at once", ".env .env.production", ["mv .env .env.old && mv .env.production .env"]],
  ["an old name taken again", "a.jpg", [`mv a.jpg old.jpg && ${make("a.jpg")}`], "a.jpg"],
  ["an old name taken again later", "a.jpg", ["mv a.jpg old.jpg", make("a.jpg")], "a.jpg"],
  ["a new file that was renamed again", "a.jpg", ["mv a.jpg old.jpg", make("a.jpg"), "mv a.jpg new.jpg"], "new.jpg"],
  [
    "a secret that was renamed to a text file",
    ".env",
    ["mv .env b.txt", `mv b.txt a.txt && ${make("b.txt")}`],
    ".env a.txt b.txt",
  ],
  ["a new file in a chain", "a.jpg b.jpg", [`mv b.jpg c.jpg && mv a.jpg b.jpg && ${make("a.jpg")}`], "a.jpg"],
])("files that took each other's names get their own back after an undo: %s", async (_, files, commands, trash) => {
  put(files);
  const before = everything();
  await run(commands);
  const after = everything();
  // The second round undoes what the redo made, so the redo must leave a change list that is as
  // complete as the task's own. In the swap of a.jpg and b.jpg, neither old name is free, so both
  // files first move to temporary names and then to their old ones.
  for (const time of ["first", "second"]) {
    expect([time, await undo(), everything()]).toEqual([time, [], before]);
    restart();
    expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
    expect(everything()).toEqual(after);
  }
  // Both rounds put the same files into the trash, hence the doubled list. Cases without `trash`
  // must manage with renames alone.
  expect(trashed()).toEqual(trash ? `${trash} ${trash}`.split(" ").sort() : []);
});

// The cases free or occupy a folder's name in different ways. In the swap, site becomes other,
// site-new becomes site, and other becomes site-new; an undo can't rename either folder directly,
// because the other one has its old name.
test.each<[what: string, commands: string[]]>([
  ["a new one in place of the old one", ["mv site site-old && mv site-new site"]],
  ["one after the other", ["mv site site-old", "mv site-new site"]],
  ["a swap", ["mv site other && mv site-new site && mv other site-new"]],
  ["a swap, one after the other", ["mv site other", "mv site-new site", "mv other site-new"]],
  ["a folder from a removed one", ["rm -rf site/drafts", "mv site/photos site/drafts", "chmod 600 site/drafts/*"]],
  ["a folder moved into a new one of its own name", ["mkdir other && mv site other/old && mv other site"]],
  ["the same, one after the other", ["mkdir other", "mv site other/old", "mv other site"]],
  ["a folder in place of one that was just created", ["mkdir other", "mv -T site other"]],
  ["a folder in place of a removed one", ["rmdir site/empty && mv site-new site/empty"]],
  ["the same, one after the other", ["rmdir site/empty", "mv site-new site/empty"]],
  [
    "a folder that took the name of a removed file, in one of two swapped folders",
    ["rm site/drafts/a.txt && mv site t && mv site-new site && mv t site-new && mv more site-new/drafts/a.txt"],
  ],
  [
    "the same, in the other swapped folder",
    ["rm site-new/d.txt && mv site t && mv site-new site && mv t site-new && mv more site/d.txt"],
  ],
  ["a folder that took a file's name", ["rm site/drafts/a.txt && mv site-new site/drafts/a.txt"]],
  [
    "a file that took the name of a folder with files in it",
    ["mv site/photos . && rm -r site/drafts && mv site-new/b.jpg site/drafts"],
  ],
  ["a file moved into a folder of its own name", ["mv site-new/b.jpg t && mkdir site-new/b.jpg && mv t site-new/b.jpg/b.jpg"]],
  ["a folder that took the name of a file that is in it now", ["mv site-new/b.jpg site/photos", "mv site/photos site-new/b.jpg"]],
  ["an empty folder in place of a renamed one", ["mv site other", "mkdir site"]],
  [
    "a renamed folder whose new name another folder took",
    ["mv site/drafts old", "rm -r old && mkdir old && echo new > old/a.txt"],
  ],
  ["a renamed folder whose new name a file took", ["mv site/drafts old", "rm -r old && mv site-new/b.jpg old"]],
  [
    "a folder moved into one of its name and out again",
    ["mkdir t && mv site t/site && mv t site", "mv site/site t && rmdir site && mv t site"],
  ],
  ["a folder that was removed after its rename", ["mv site/drafts old", "rm -r old"]],
  ["empty and private folders", ["rm -rf site/drafts site/empty"]],
  ["only an empty folder", ["rmdir site/empty"]],
  ["permissions", ["chmod go-rwx site-new site-new/b.jpg", "mv site-new/b.jpg c.jpg"]],
])("an undo restores names, permissions and contents of folders: %s", async (_, commands) => {
  put(
    "site/photos/a.jpg site/drafts/a.txt site/node_modules/a.js site-new/b.jpg site-new/node_modules/b.js more/c.txt site-new/d.txt",
  );
  mkdirSync(join(dir, "site/empty"));
  // Gives one folder permissions of its own, so that a folder that is created again with default
  // permissions is noticed.
  execFileSync("chmod", ["700", join(dir, "site/drafts")]);
  const before = everything();
  await run(commands);
  const after = everything();
  // The first redo uses the state in memory, the second one the state that was read again after a
  // restart.
  for (const restarts of [false, true]) {
    expect([await undo(), everything()]).toEqual([[], before]);
    if (restarts) restart();
    expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
    expect(everything()).toEqual(after);
  }
  // One more undo checks that the changes are still complete after the redo that followed the
  // restart.
  expect([await undo(), everything()]).toEqual([[], before]);
});

test("an undo removes a new folder that took an old one's name, and the old folder gets its name back", async () => {
  put("site/a.jpg");
  const before = everything();
  await run(["mv site site-old", "mkdir -p site/parts && echo new > site/a.jpg && cp site-old/a.jpg site/parts"]);
  const after = everything();
  // The order matters here: the new files in site go to the trash, then the emptied folders
  // site/parts and site are removed, and only then can site-old become site again. Both trashed
  // files are called a.jpg.
  expect([await undo(), everything(), trashed()]).toEqual([[], before, ["a.jpg", "a.jpg"]]);
  restart();
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(after);
  expect([await undo(), everything()]).toEqual([[], before]);
});

test("a text is restored although a text of the same size was written into the file before its rename", async () => {
  put("a.txt");
  const before = everything();
  await run(["printf 'KEY=\\0' > a.txt && mv a.txt b.bin"]);
  // A comparison by size would take the new content for the old text. So b.bin isn't simply
  // renamed: it goes to the trash, and a.txt is written with its original text.
  expect([await undo(), everything(), trashed()]).toEqual([[], before, ["b.bin"]]);
});

test("folders are restored, too, if changes are undone one by one", async () => {
  put("a.jpg");
  mkdirSync(join(dir, "empty"));
  const before = everything();
  await run(["mkdir new && mv empty old && mv new empty && mkdir other && mv a.jpg b.jpg"]);
  // Neither the new folder called empty nor other is asked for. The first must still make way when
  // old gets its name back, and both must be gone once the last change is undone.
  for (const path of ["old", "b.jpg"]) expect(await undo([path])).toEqual([]);
  expect(everything()).toEqual(before);
});

test("an undo gives a renamed secret its name back, and a redo restores the secret that replaced it", async () => {
  put(".env");
  const before = everything();
  await run(["mv .env .env.old && echo KEY=2 > .env"]);
  const after = everything();
  // Only the new secret goes to the trash, while the original is renamed from .env.old. The new
  // one is backed up before its removal, and the redo takes it from there.
  expect([await undo(), everything(), trashed()]).toEqual([[], before, [".env"]]);
  expect((await tracker.restore("ses_1", dir)).map(({ ok }) => ok)).toEqual([true, true]);
  expect(everything()).toEqual(after);
});

test("a secret without a backup gets its name back, also if its new name is that of a text", async () => {
  const full = () => Promise.reject(new Error("The disk is full."));
  // No backup can be stored from here on, so the renamed file is the only copy of the original.
  restart({ sealing: { seal: full, unseal: (bytes) => bytes } });
  put(".env");
  const before = everything();
  await run(["mv .env a.txt"]);
  // The secret isn't read, so it is matched with the text in a.txt by size: "KEY=0" has 5 bytes on
  // both sides. The empty trash shows that the file was renamed, not replaced.
  expect([await undo(), everything(), trashed()]).toEqual([[], before, []]);
});

test("a redo restores both an image and the secret that had its name", async () => {
  put("a.jpg");
  const before = everything();
  await run(["echo KEY=2 > new.txt", "mv new.txt a.jpg", "mv a.jpg .env"]);
  const after = everything();
  // The second command overwrote the image, so no file on disk has its content any more. The undo
  // must take it from the backup, as there is nothing to rename.
  expect([await undo(), everything()]).toEqual([[], before]);
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(after);
});

test("if one file of a group was replaced since, none is renamed; all are restored once it is there again", async () => {
  put("IMG_1.jpg IMG_2.jpg IMG_3.jpg IMG_4.jpg IMG_5.jpg other.jpg");
  const before = everything();
  // The last command changes IMG_6.jpg after its rename, so the group contains a file that needs
  // its old content back as well as its old name.
  await run([...RENUMBERED, "printf more >> IMG_6.jpg"]);
  renameSync(join(dir, "IMG_3.jpg"), join(base, "away"));
  // The person's file now has a name in the middle of the chain. Moving the others would need that
  // name, so the whole group has to wait.
  writeFileSync(join(dir, "IMG_3.jpg"), "mine");
  const after = everything();
  for (const paths of [null, ["IMG_6.jpg"], null]) {
    const failed = await undo(paths);
    // Asking for IMG_6.jpg alone reports one failure instead of six, but still concerns the whole
    // group. The snapshot proves that no file was moved, not even for a moment that left traces.
    expect([failed.length, failed.every(({ conflict }) => conflict), everything()]).toEqual([paths ? 1 : 6, true, after]);
  }
  // A rename keeps the file's identity on disk, so the original is recognized when it returns.
  renameSync(join(base, "away"), join(dir, "IMG_3.jpg"));
  // IMG_5.jpg is restored from its backup, and the longer IMG_6.jpg goes to the trash.
  expect([await undo(), everything(), trashed()]).toEqual([[], before, ["IMG_6.jpg"]]);
});

// Each row is a point at which the undo stopped. A leading dot stands for a temporary name: "a .a"
// moves a.jpg aside, and ".b a" gives the file from b.jpg its old name a.jpg. In the last row only
// the file from a.jpg is left. Its present name is taken and its old name c.jpg is free, so
// recovery can move it on to c.jpg.
test.each<[what: string, renames: string[]]>([
  ["all have temporary names", ["a .a", "b .b", "c .c"]],
  ["one has its old name back", ["a .a", "b .b", "c .c", ".b a"]],
  ["one is left to rename", ["a .a", "b .b", "c .c", ".b a", ".c b"]],
])("a crash during an undo loses nothing, and the next undo completes it: %s", async (_, renames) => {
  put("a.jpg b.jpg c.jpg");
  const before = everything();
  await run(["mv c.jpg d.jpg", "mv b.jpg c.jpg", "mv a.jpg b.jpg", "mv d.jpg a.jpg"]);
  const nameOf = (name: string) => join(dir, name.startsWith(".") ? `${name}.jpg.velmo-aside-0a1b2c3d` : `${name}.jpg`);
  for (const [from, to] of renames.map((line) => line.split(" ").map(nameOf))) renameSync(from!, to!);
  const backup = join(backups, "ses_1.json");
  // Marks the saved state as being in the middle of an undo, which is what a crash would leave on
  // disk.
  writeFileSync(backup, readFileSync(backup, "utf8").replace('"undoing":false', '"undoing":true'));
  restart();
  expect([await undo(), everything(), trashed()]).toEqual([[], before, []]);
});

test("an undo that crashed after it renamed folders can be continued", async () => {
  put("src/img/a.jpg src/b.txt");
  const before = everything();
  await run(["mv src/img src/pics && mv src lib && echo new > lib/b.txt"]);
  const after = everything();
  // Repeats by hand the folder renames of an undo, the inner folder first, while its parent is
  // still called lib. The text in b.txt remains "new", so the next undo has to accept the finished
  // renames and restore just the text.
  renameSync(join(dir, "lib/pics"), join(dir, "lib/img"));
  renameSync(join(dir, "lib"), join(dir, "src"));
  const backup = join(backups, "ses_1.json");
  writeFileSync(backup, readFileSync(backup, "utf8").replace('"undoing":false', '"undoing":true'));
  restart();
  expect([await undo(), everything()]).toEqual([[], before]);
  expect((await tracker.restore("ses_1", dir)).filter(({ ok }) => !ok)).toEqual([]);
  expect(everything()).toEqual(after);
});

test("a folder that two tasks renamed gets its original name back once both are undone, in any order", async () => {
  put("src/a.jpg");
  const before = everything();
  for (const order of [
    ["ses_1", "ses_2"],
    ["ses_2", "ses_1"],
  ]) {
    await run(["mv src lib"]);
    await run(["mv lib code"], "ses_2");
    // If `ses_1` is undone first, the folder is called code, a name that only `ses_2` gave it. The
    // second pass reuses the same tasks and tree, so it relies on the first one ending in the
    // original state.
    for (const task of order) expect((await tracker.reject(task, dir, null)).filter(({ ok }) => !ok)).toEqual([]);
    expect(everything()).toEqual(before);
  }
});
