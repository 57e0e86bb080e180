/*
 * Runs deploys of a staging copy against real folders, and checks what arrives on the live site
 * and what an undo brings back. Each test creates its own live site, starts a copy of it, changes
 * the copy, the live site or both, and then deploys. It compares contents, owners, permissions and
 * the lists that the staging object reports. The lab with its accounts is shared by all tests, so
 * tests that hide programs or write a start-up file register their own clean-up. Reading and
 * writing as the web server's user shows whether visitors would still be served, which modes alone
 * don't show.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { freePort } from "../launch.ts";
import { hidePrograms, lab, liveSite, startLab, stopLab, WEB_SERVER_ID } from "../staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

/** Sets an ACL that lets one more user read a file, or new files in a folder ("default"), in addition to the owner. */
const ACCESS_LIST = `
import os, struct, sys
NOBODY = 0xffffffff
entries = [(1, 6, NOBODY), (2, 4, int(sys.argv[2])), (4, 0, NOBODY), (16, 4, NOBODY), (32, 0, NOBODY)]
value = struct.pack("<I", 2) + b"".join(struct.pack("<HHI", *entry) for entry in entries)
os.setxattr(sys.argv[1], "system.posix_acl_" + sys.argv[3], value)
`;

// The table drives the whole test: each row is a path, and each column a moment. A new case needs
// just a new row, but the counts expected below depend on the rows, such as the three conflicting
// files.
test("a deploy applies exactly the changes of the staging copy, and its undo reverts all of them", async () => {
  /** Contents of each file: originally, in the copy, on the live site at the time of the deploy, after the deploy, and after its undo. */
  const files: Record<string, (string | null)[]> = {
    "edited.php": ["a\n", "b\nc\n", "a\n", "b\nc\n", "a\n"],
    "new/deep/er.txt": [null, "n", null, "n", null],
    // The deletion is deferred until no conflicting file is left: files that were not deployed may still need this one.
    "deleted.txt": ["d", null, "d", "d", "d"],
    "-x": ["dash", "dashed", "dash", "dashed", "dash"],
    "-C/etc/--exclude=*": ["option", "no option", "option", "no option", "option"],
    "a[0]$(touch made)/`x`": ["code", "no code", "code", "no code", "code"],
    "back\\slash\\n": ["b", "c", "b", "c", "b"],
    "two words\nand 'lines'": ["odd", "odder", "odd", "odder", "odd"],
    "a visitor's upload.jpg": [null, null, "photo", "photo", "photo"],
    "a colleague's fix.php": ["bug", "restyled bug", "fixed", "fixed", "fixed"],
    "orders deleted in the copy.json": ["[1]", null, "[1, 2]", "[1, 2]", "[1, 2]"],
    "deleted on both sides": ["x", null, null, null, null],
    "deleted there, changed here": ["x", "y", null, null, null],
    "the same on both sides": ["x", "y", "y", "y", "y"],
    "untouched.txt": ["u", "u", "u", "u", "u"],
  };
  // Takes one moment out of the table. A file that doesn't exist is null here, as in the result of
  // now(), so that a missing file and an empty one can be told apart.
  const column = (at: number) => Object.fromEntries(Object.entries(files).map(([path, texts]) => [path, texts[at] ?? null]));
  // Rows that start with null are dropped, because the site is created from existing files only.
  const before = Object.entries(column(0)).flatMap(([path, text]) => (text === null ? [] : [[path, text]]));
  const site = liveSite("deploy", Object.fromEntries(before));
  const { staging, host, root } = site;
  const now = () => Object.fromEntries(Object.keys(files).map((path) => [path, site.read(path)]));
  // Files of the web server: one that everyone may write, and one that only the folder's permissions allow to replace.
  site.live("theirs.txt", "1", WEB_SERVER_ID);
  site.live("open.txt", "1", WEB_SERVER_ID);
  site.live("closed.txt", "1", WEB_SERVER_ID);
  // The account can't read this file and the copy doesn't change it. It must neither stop the copy
  // from being made nor be altered by two deploys, which is checked after the second one.
  chmodSync(join(root, "closed.txt"), 0o600);
  // The account can't read every folder.
  mkdirSync(join(root, "stats"), { mode: 0o700 });
  chownSync(join(root, "stats"), WEB_SERVER_ID, WEB_SERVER_ID);
  chmodSync(join(root, "open.txt"), 0o666);
  chmodSync(join(root, "deleted.txt"), 0o750);
  chmodSync(join(root, "edited.php"), 0o600);
  const modes = () => ["edited.php", "-x"].map((path) => statSync(join(root, path)).mode & 0o777);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: false });
  // Writes just the cells that differ from the original. For "untouched.txt" neither side is
  // written, while "the same on both sides" gets "y" first in the copy and then on the live site.
  for (const [path, text] of Object.entries(column(1))) if (text !== files[path]?.[0]) site.staged(path, text);
  for (const [path, text] of Object.entries(column(2))) if (text !== files[path]?.[0]) site.live(path, text);
  // Files that the agent's programs rewrite get other permissions.
  chmodSync(join(site.entry().paths.dir, "edited.php"), 0o644);
  // This file becomes executable in the copy, which is a change to deploy. The other mode, 644 for
  // edited.php, must not be deployed, since it would open a file that is private on the live site.
  chmodSync(join(site.entry().paths.dir, "-x"), 0o755);
  site.staged("theirs.txt", "2");
  site.staged("open.txt", "2");
  // The site generates files again if their sources are newer.
  site.live("made of edited.php", "a");

  const { changes, done } = await site.deployAll();
  const [page, made] = ["edited.php", "made of edited.php"].map((path) => statSync(join(root, path)).mtimeMs);
  // The live file "made of edited.php" was written after the edit in the copy. The deployed page
  // is newer nevertheless, so a deploy can't simply carry over the time that the file has in the
  // copy.
  expect(page).toBeGreaterThan(made!);
  expect(changes.stats).toMatchObject({ "edited.php": { added: 2, removed: 1 }, "new/deep/er.txt": { new: true } });
  // The three files left are those with different changes on both sides: the colleague's fix, the
  // orders deleted in the copy, and the file deleted live but edited in the copy. Equal results,
  // such as "deleted on both sides", are no conflict. The deletion of deleted.txt is postponed
  // because of the three.
  expect([changes.deleted, changes.kept, changes.left.length]).toEqual([[], ["deleted.txt"], 3]);
  expect(done).toMatchObject({ ok: true });
  expect(now()).toEqual(column(3));
  expect([site.read("theirs.txt"), site.read("open.txt"), statSync(join(root, "open.txt")).uid]).toEqual([
    "2",
    "2",
    WEB_SERVER_ID,
  ]);
  // The live mode 600 of edited.php survives, while "-x" has the 755 from the copy. After the undo
  // "-x" is back at 644. Nothing is left to deploy, although the conflicting files still differ.
  expect([modes(), await staging.changed(host)]).toMatchObject([[0o600, 0o755], { files: [], deleted: [] }]);

  site.live("edited.php", "edited since");
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: ["edited.php"], entries: [], left: [] });
  const undone = await staging.undoDeploy(host);
  if (!undone.ok) throw new Error(undone.error);
  expect([now(), modes()]).toEqual([column(4), [0o600, 0o644]]);
  // An undo first saves the files it is going to overwrite in an archive, so the edit made after
  // the deploy can still be recovered from there.
  const kept = execFileSync("tar", ["-xOf", undone.saved, "./edited.php"], { encoding: "utf8" });
  // The second undo in a row fails, because the only deploy has already been undone.
  expect([kept, (await staging.undoDeploy(host)).ok]).toEqual(["edited since", false]);
  // The changes are still in the copy, with the colleague's, and can be deployed again.
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  // The edit made on the live site after the first deploy is part of the second one, so edited.php
  // has neither the text of the table nor its original text.
  expect([now(), site.read("closed.txt")]).toEqual([{ ...column(3), "edited.php": "edited since" }, "1"]);
  expect(readdirSync(root).filter((name) => name.startsWith(".velmo"))).toEqual([]);

  // The skipped file can be changed after the copy has the colleague's version.
  const fix = "a colleague's fix.php";
  // The path of the live folder leads to the colleague's version, while the dot is the folder of
  // the copy. If both were the same folder, cp would refuse to copy the file onto itself and the
  // call would report an error.
  expect((await site.call("exec", { host: "deploy", command: `cp "${root}/${fix}" .`, cwd: root })).isError).toBe(false);
  await site.edit(fix, "fixed", "fixed and restyled");
  // With no conflicting file left, the postponed deletion of deleted.txt is finally carried out.
  expect((await site.deployAll()).done).toMatchObject({ ok: true, files: [fix], deleted: ["deleted.txt"] });
  expect([site.read(fix), site.read("deleted.txt")]).toEqual(["fixed and restyled", null]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  // The file was deleted by the deploy and is created again by the undo, so its unusual mode has
  // to come from what was saved before the deletion.
  expect(statSync(join(root, "deleted.txt")).mode & 0o777).toBe(0o750);
});

test("file and folder permissions are preserved by a deploy and its undo", async () => {
  // The names select the cases: those with "listed" get an ACL and the others a group, and those
  // that begin with "deleted" or "moved" disappear from the copy. Renaming an entry changes what
  // is tested.
  const names = ["edited.php", "deleted.php", "listed.php", "deleted listed.php", "moved.php", "moved and edited.php"];
  const site = liveSite("readers", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, host, root } = site;
  for (const name of names) {
    const file = join(root, name);
    // The web server can read the file through its group, of which the account isn't a member, or through an ACL.
    if (name.includes("listed")) execFileSync("python3", ["-c", ACCESS_LIST, file, String(WEB_SERVER_ID), "access"]);
    else {
      chownSync(file, statSync(file).uid, WEB_SERVER_ID);
      chmodSync(file, 0o640);
    }
  }
  // Reads a file with the web server's user and group. A file that exists but can't be read makes
  // cat fail and throws, so served() can't mistake it for a missing file, for which it returns
  // false.
  const fetched = (name: string) =>
    execFileSync("cat", [join(root, name)], { uid: WEB_SERVER_ID, gid: WEB_SERVER_ID, encoding: "utf8" });
  const served = () => names.map((name) => existsSync(join(root, name)) && fetched(name));
  const before = names.map(() => "old");
  expect(served()).toEqual(before);
  site.live("handed on/index.php", "old");
  execFileSync("python3", ["-c", ACCESS_LIST, join(root, "handed on"), String(WEB_SERVER_ID), "default"]);
  // Pages store data there.
  site.live("data/old.json", "[]");
  chownSync(join(root, "data"), statSync(root).uid, WEB_SERVER_ID);
  // The web server may write in this folder through the group, and the leading 2 passes the group
  // on to new entries. The deployed files in data/ have to be writable in the same way.
  chmodSync(join(root, "data"), 0o2775);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  // Sets the mode after writing, so that it is exactly the given one. A mode of 640 gives other
  // users nothing, so the web server can read such a file after the deploy only if it also gets
  // the right group or ACL.
  const stagedAs = (mode: number, name: string, text: string) => {
    site.staged(name, text);
    chmodSync(join(copy, name), mode);
  };
  site.staged("handed on/new.php", "new");
  // Files whose names begin with "deleted" or "moved" are removed from the copy, and the others
  // get new text. The moved ones come back under lib/ in the next lines.
  for (const name of names) site.staged(name, /^(?:deleted|moved)/.test(name) ? null : "new");
  stagedAs(0o640, "lib/moved.php", "old");
  stagedAs(0o640, "lib/renamed and edited.php", "new");
  stagedAs(0o640, "new for the group.php", "new");
  // Images are made readable for the web server, even if a program created them as private.
  stagedAs(0o600, "handed on/new.png", "new");
  stagedAs(0o600, "handed on/keys.php", "new");
  const data = ["data/party.json", "data/party/guests.json"];
  for (const name of data) site.staged(name, "[]");
  const { changes, done } = await site.deployAll();
  // Both private files are in the same folder, but just the PHP file is reported as closed. The
  // image is opened for the web server instead.
  expect([changes.closed, changes.lost, done]).toMatchObject([["handed on/keys.php"], [], { ok: true }]);
  expect(served()).toEqual(["new", false, "new", false, false, false]);
  const came = ["lib/moved.php", "lib/renamed and edited.php", "new for the group.php", "handed on/new.php", "handed on/new.png"];
  expect(came.map(fetched)).toEqual(["old", "new", "new", "new", "new"]);
  expect(() => fetched("handed on/keys.php")).toThrow();
  // Overwriting the file tests the file's own permissions, and creating a second file next to it
  // tests those of its folder. The loop without a list goes through the arguments after the first
  // "sh", which is the name of the script.
  const write = 'for file; do echo "[1]" > "$file" && touch "$file.new" || exit 1; done';
  execFileSync("sh", ["-c", write, "sh", ...data], { uid: WEB_SERVER_ID, gid: WEB_SERVER_ID, cwd: root });
  // What the web server has just written into the deployed data files isn't offered as a change of
  // the copy.
  expect(await staging.changed(host)).toMatchObject({ files: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(served()).toEqual(before);
});

test("signed in as root, a new page of an HTTPS site is shown and deployed, and can save what visitors send", async () => {
  const isHttp = `empty($_SERVER["HTTPS"]) || $_SERVER["REQUEST_SCHEME"] !== "https" || $_SERVER["SERVER_PORT"] !== "443"`;
  // The page redirects and exits unless all three variables describe an HTTPS request. The preview
  // therefore shows "Thanks" only if it passes these values on to the page.
  const toHttps = `if (${isHttp}) { header("Location: https://$_SERVER[HTTP_HOST]$_SERVER[REQUEST_URI]"); exit; }`;
  const site = liveSite("secure", { "https.php": `<?php ${toHttps}` }, { username: "root" });
  const { call, staging, host, root } = site;
  const started = await staging.start(host, { liveDir: root, siteUrl: "https://secure.example/" });
  if (!started.ok || !started.url) throw new Error("The copy is not shown.");
  // The paths are relative, so the page works only if it runs in its own folder. It creates a file
  // in guests/ and overwrites count.txt, which needs permission for the folder in one case and for
  // the file in the other.
  const page = `<?php require "../https.php"; file_put_contents("guests/" . uniqid(), "Ada"); file_put_contents("count.txt", "1"); echo "Thanks";`;
  for (const [path, content] of [
    ["signup/index.php", page],
    ["signup/count.txt", "0"],
    ["signup/guests/.htaccess", "Deny from all"],
  ] as const)
    expect(await call("write", { host: host.name, path: join(root, path), content })).not.toHaveProperty("isError");
  expect(await (await fetch(new URL("signup/", started.url))).text()).toContain("Thanks");
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  const { uid, gid } = statSync(root);
  const overHttps = '$_SERVER = ["HTTPS" => "on", "REQUEST_SCHEME" => "https", "SERVER_PORT" => "443"];';
  // Runs the deployed page as the owner of the live folder. Files and folders that still belonged
  // to root would refuse the writes. Outside a web server the variables for HTTPS are missing, so
  // they are set first to get past the redirect.
  execFileSync("php", ["-r", `${overHttps} require "index.php";`], { cwd: join(root, "signup"), uid, gid });
  // There is exactly one guest file beside .htaccess. It comes from the run above. The guest of
  // the preview would be a second one if test data had been deployed.
  expect([site.read("signup/count.txt"), readdirSync(join(root, "signup/guests"))]).toEqual([
    "1",
    [".htaccess", expect.any(String)],
  ]);
});

test("signed in as root, new files belong to their folder's owner whatever the umask, and a renamed file keeps its owner", async () => {
  const site = liveSite("owners", { "index.php": "i", "config.php": "config", "data.txt": "data" }, { username: "root" });
  const { call, staging, host, root } = site;
  for (const name of ["", "index.php", "data.txt"]) chownSync(join(root, name), WEB_SERVER_ID, WEB_SERVER_ID);
  // One file of the site belongs to root on purpose: its owner differs from that of the folder, so
  // the test can tell a kept owner from one that was derived from the folder.
  chownSync(join(root, "config.php"), 0, 0);
  const started = await staging.start(host, { liveDir: root });
  if (!started.ok || !started.url) throw new Error("The copy is not shown.");
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "config.php"), join(copy, "settings.php"));
  renameSync(join(copy, "data.txt"), join(copy, "guests.txt"));
  // Made by commands.
  const byCommands = ["644.php", "640.php", "600.php", "600.css"];
  // Each file's mode is in its name: parsing "640.php" in base 8 stops at the dot and gives 0o640.
  for (const name of byCommands) writeFileSync(join(copy, name), name, { mode: Number.parseInt(name, 8) });
  const startUp = join(lab.home("root"), ".bashrc");
  // The start-up file belongs to the lab's root account, which other tests use too. It has to be
  // removed even if this test fails.
  onTestFinished(() => rmSync(startUp, { force: true }));
  // Each umask is tried with a page in an existing folder and with one whose folders are new, such
  // as 077.php and 077/new/index.php.
  const pages = ["022", "027", "077"].flatMap((umask) => [`${umask}.php`, `${umask}/new/index.php`]);
  for (const page of pages) {
    // The first three characters of the page's name are the umask, which has to be in place before
    // the page is written. With 077 a new file would normally be private, yet the preview must
    // show it.
    writeFileSync(startUp, `umask ${page.slice(0, 3)}\n`);
    const written = await call("write", { host: host.name, path: join(root, page), content: `<?php echo "${page}";` });
    expect(written).not.toHaveProperty("isError");
    expect(await (await fetch(new URL(page, started.url))).text()).toBe(page);
  }

  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  const ownerOf = (name: string) => statSync(join(root, name)).uid;
  const made = [...pages, ...byCommands, "027/new", "077/new"];
  // Keeps the names with a wrong owner, so a failure shows which files or folders are concerned.
  expect(made.filter((name) => ownerOf(name) !== WEB_SERVER_ID)).toEqual([]);
  // A renamed file is new at its path, but it isn't treated like the new files above: settings.php
  // still belongs to root, as config.php did.
  expect([ownerOf("settings.php"), ownerOf("guests.txt")]).toEqual([0, WEB_SERVER_ID]);
});

// Runs twice, because membership decides what the account may do itself. Without it the account
// can't simply assign the web server's group to a new folder. With it, it can have access to a
// folder that it doesn't own.
test.each([false, true])(
  "whoever could enter a live folder or write there can do so after a deploy, and after undoing it (the account in its group: %s)",
  async (joined) => {
    // The folder's permissions, and its new name in the copy.
    const folders: [name: string, mode: number, renamed: string | null][] = [
      ["conf", joined ? 0o770 : 0o750, "settings"],
      ["inc", 0o775, "lib"],
      ["theme", joined ? 0o770 : 0o750, null],
      ["private", 0o700, "private-old"],
      ["cache", 0o2775, "cache-old"],
      ["sites", 0o555, "docroot"],
      ["shut", 0o555, null],
    ];
    if (joined) lab.join("words", "www-data");
    const site = liveSite(`folders ${joined}`, Object.fromEntries(folders.map(([name]) => [`${name}/${name}.php`, name])));
    const { staging, host, root } = site;
    for (const [name, mode] of folders) {
      // In the second run, folders that the group may write belong to the web server, so the
      // account can enter them as a member of the group at most. For example, conf has mode 770
      // then and changes its owner, while private with 700 keeps it.
      chownSync(join(root, name), joined && mode & 0o020 ? WEB_SERVER_ID : statSync(root).uid, WEB_SERVER_ID);
      chmodSync(join(root, name), mode);
    }
    /** The web server's permissions in a folder. */
    const rights = (name: string) => {
      // Prints a letter for each permission that the shell's own test confirms. For conf with mode
      // 750 and the web server's group the result is "rx", and for private with mode 700 it is
      // empty.
      const tries = 'for may in r w x; do [ ! -$may "$1" ] || printf $may; done';
      return execFileSync("sh", ["-c", tries, "sh", join(root, name)], {
        uid: WEB_SERVER_ID,
        gid: WEB_SERVER_ID,
        encoding: "utf8",
      });
    };
    const now = () => folders.map(([name]) => [name, rights(name)]);
    const before = now();
    await staging.start(host, { liveDir: root });
    const copy = site.entry().paths.dir;
    // Each folder gets its new name in the copy, or is removed if it has none. This covers theme
    // and shut.
    for (const [name, , renamed] of folders) {
      if (renamed) renameSync(join(copy, name), join(copy, renamed));
      else rmSync(join(copy, name), { recursive: true });
    }
    // Another item may replace a folder.
    symlinkSync("private-old", join(copy, "private"));
    // The old names are used again for something else: private becomes a link and cache a file.
    // The deploy has to remove the live folders of these names before it can put the new items
    // there.
    site.staged("cache", "a file");
    expect((await site.deployAll()).done).toMatchObject({ ok: true });
    // Compares the permissions under the new name with those that the folder had under its old
    // name. The two folders that were removed have no new name, so they are left out on both
    // sides.
    expect(folders.flatMap(([name, , renamed]) => (renamed ? [[name, rights(renamed)]] : []))).toEqual(
      before.filter(([name = ""]) => !["theme", "shut"].includes(name)),
    );
    expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
    // Modes are compared with all twelve bits, so the 2 in 2775 has to come back too. The rights
    // are tested separately, because a correct mode with a wrong group would still lock the web
    // server out.
    expect([now(), folders.map(([name]) => statSync(join(root, name)).mode & 0o7777)]).toEqual([
      before,
      folders.map(([, mode]) => mode),
    ]);
  },
);

test.each([false, true])(
  "what the web server reads by its group alone it reads however often it moves, is linked or comes back (the account in that group: %s)",
  async (joined) => {
    if (joined) lab.join("words", "www-data");
    const site = liveSite(`again ${joined}`, { "index.php": "i", "conf/db.php": "db", "inc/a.php": "a", "keys.php": "k" });
    const { staging, host, root } = site;
    const { uid, gid } = statSync(root);
    for (const [path, mode] of [
      ["conf", 0o750],
      ["inc", 0o750],
      ["keys.php", 0o640],
    ] as const) {
      // Owner and group are set before the mode, and the modes give other users nothing. From here
      // on, the web server's access to these three items depends on their group.
      chownSync(join(root, path), uid, WEB_SERVER_ID);
      chmodSync(join(root, path), mode);
    }
    // Prints all files in one go, so the result is their contents joined together: "db", "a" and
    // "k" give "dbak". If one of them can't be read, cat fails and the call throws.
    const served = (...paths: string[]) =>
      execFileSync("cat", paths, { cwd: root, uid: WEB_SERVER_ID, gid: WEB_SERVER_ID, encoding: "utf8" });
    await staging.start(host, { liveDir: root });
    const copy = site.entry().paths.dir;
    const rename = (from: string, to: string) => renameSync(join(copy, from), join(copy, to));
    rename("conf", "settings");
    rename("inc", "lib");
    // A new folder takes the old name.
    mkdirSync(join(copy, "inc"));
    // The new folder gets the ordinary group of the site. The deploy must tell it from the folder
    // that was called inc before and is now lib, and which still needs the web server's group.
    chownSync(join(copy, "inc"), uid, gid);
    expect((await site.deployAll()).done).toMatchObject({ ok: true });
    expect(served("settings/db.php", "lib/a.php", "keys.php")).toBe("dbak");

    // The second move starts from names that exist only since the first deploy, so the group has
    // to be found again from there and not from the original names.
    rename("settings", "config");
    rename("lib", "code");
    site.staged("keys.php", null);
    // As a link, keys.php leads to index.php, and the web server reads "i" instead of "k". The
    // undo has to turn the link back into a file with its group.
    symlinkSync("index.php", join(copy, "keys.php"));
    // The second round deploys the same changes from a state that an undo has restored. It would
    // fail if the first undo had brought back the contents but not the groups.
    for (const _ of ["once", "again"]) {
      expect((await site.deployAll()).done).toMatchObject({ ok: true });
      expect(served("config/db.php", "code/a.php", "keys.php")).toBe("dbai");
      expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
      expect(served("settings/db.php", "lib/a.php", "keys.php")).toBe("dbak");
    }
    const modes = ["settings", "lib", "keys.php"].map((path) => statSync(join(root, path)).mode & 0o7777);
    expect(modes).toEqual([0o750, 0o750, 0o640]);
  },
);

test("a renamed file keeps its permissions, and a file that would become unreadable isn't deployed", async () => {
  const site = liveSite("renamed", { "index.php": "i", "inc/db.php": "db", "blog/wp-config.php": "keys", "blog/index.php": "b" });
  const { staging, host, root } = site;
  for (const name of ["inc/db.php", "blog/wp-config.php"]) {
    chownSync(join(root, name), statSync(join(root, name)).uid, WEB_SERVER_ID);
    chmodSync(join(root, name), 0o640);
  }
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "inc/db.php"), join(copy, "inc/database.php"));
  renameSync(join(copy, "blog"), join(copy, "news"));
  // Combines content, group and mode, since a renamed file could keep its mode and still lose the
  // group that gives the mode its meaning.
  const readers = (name: string) => [site.read(name), statSync(join(root, name)).gid, statSync(join(root, name)).mode & 0o777];
  // Without these programs, only a replaced file itself can keep a group of which the account isn't a member.
  onTestFinished(hidePrograms(["setfacl", "python3"]));
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(readers("inc/database.php")).toEqual(["db", WEB_SERVER_ID, 0o640]);
  expect(readers("news/wp-config.php")).toEqual(["keys", WEB_SERVER_ID, 0o640]);

  site.staged("inc/more.php", "more");
  // This change could be deployed without difficulty. It is there to show that a refusal concerns
  // the whole deploy: index.php still has its old text "i" afterwards.
  site.staged("index.php", "more");
  chmodSync(join(copy, "inc/more.php"), 0o640);
  // The message compares the new file with its neighbour: database.php can be read by the web
  // server's group, and more.php with mode 640 would not be, because the group can't be assigned
  // here.
  const refused = expect.stringContaining("inc/more.php would be closed to those who read database.php");
  expect((await site.deployAll()).done).toEqual({ ok: false, error: refused });
  expect([site.read("index.php"), site.read("inc/more.php")]).toEqual(["i", null]);
  // With mode 644 everyone can read the file, so no group is needed and the same deploy succeeds.
  chmodSync(join(copy, "inc/more.php"), 0o644);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(readers("inc/database.php")).toEqual(["db", WEB_SERVER_ID, 0o640]);
});

test("a file with reduced permissions is listed until they are applied, and a symbolic link out of the site stays valid after a move", async () => {
  const site = liveSite("closed", { "secret.php": "old", "app/env.php": "", "app/old.txt": "o", "../shared/env.php": "KEY=1" });
  const { staging, host, root } = site;
  rmSync(join(root, "app/env.php"));
  // The link is relative to its folder: from app/ it goes up twice, out of the site, and into
  // shared/. The folder is renamed to a name at the same depth, so the same text must still lead
  // to the target.
  symlinkSync("../../shared/env.php", join(root, "app/env.php"));
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  site.staged("secret.php", "new");
  chmodSync(join(copy, "secret.php"), 0o600);
  renameSync(join(copy, "app"), join(copy, "moved"));
  const open = () => statSync(join(root, "secret.php")).mode & 0o777;
  const { changes, done } = await site.deployAll();
  // The first deploy applies the new text but not the stricter mode, so the file still has 644.
  expect([changes.left, done.ok, site.read("secret.php"), open()]).toEqual([[], true, "new", 0o644]);
  expect([site.read("moved/env.php"), existsSync(join(root, "app"))]).toEqual(["KEY=1", false]);
  const next = await site.deployAll();
  // The text is now the same on both sides, and the file is listed for its permissions alone.
  // Applying them is a deploy of its own, and the undo below reverts this last one, back to 644.
  expect(next.changes).toMatchObject({ files: ["secret.php"], stats: { "secret.php": { permissions: "644 → 600" } } });
  expect([next.done.ok, open()]).toEqual([true, 0o600]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(open()).toBe(0o644);
});

test("files that the site writes itself don't block a deploy, and stay unchanged", async () => {
  const site = liveSite("writes", {
    "hits.log": "1",
    "orders.db": "1",
    "old.php": "page",
    "index.php": "i",
    ".htaccess": "old",
    "lib.php": "old()",
    "data/orders.csv": "",
  });
  const { staging, host } = site;
  await staging.start(host, { liveDir: site.root });
  // Replaces the database deliberately.
  const replace = async (text: string) => {
    // A changed database is normally taken for data that pages wrote. Reporting the path with
    // meant() after writing marks it as a deliberate change, and must be repeated after each new
    // text.
    site.staged("orders.db", text);
    await staging.meant(host, [join(site.entry().paths.dir, "orders.db")]);
  };
  site.staged("orders.db", "seen");
  // The same file changed without such a report isn't listed for a deploy.
  expect(await staging.changed(host)).toMatchObject({ ok: true, files: [] });
  site.staged("hits.log", "previewed");
  // Both sides have now changed the log in different ways. For another file this would be a
  // conflict, but here it blocks nothing, and the live text "visited" survives the deploy.
  site.live("hits.log", "visited");
  await replace("previewed");
  site.staged("old.php", null);
  site.staged("new.php", "page");
  const listed = await site.listed();
  expect(listed).toMatchObject({ files: ["new.php", "orders.db"], deleted: ["old.php"], left: [], kept: [] });
  await replace("previewed once more");
  // The list was made before the database was replaced once more. What was listed is no longer
  // what the copy contains, so orders.db isn't deployed unseen but reported in "later", and the
  // live file keeps "1" until the next deploy.
  const done = await staging.deploy(host, listed);
  if (!done.ok) throw new Error(done.error);
  expect(done).toMatchObject({ files: ["new.php"], deleted: ["old.php"], later: ["orders.db"] });
  expect([site.read("hits.log"), site.read("orders.db"), site.read("old.php")]).toEqual(["visited", "1", null]);

  // Data that visitors wrote into a deployed file is preserved.
  expect((await site.deployAll()).done).toMatchObject({ ok: true, files: ["orders.db"] });
  site.live("orders.db", "a visitor's");
  // The database has changed since its deploy, but it is reported as left and not under files: the
  // undo won't touch it, so the visitor's data isn't at stake.
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: [], entries: [], left: ["orders.db"] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true, left: ["orders.db"] });
  expect(site.read("orders.db")).toBe("a visitor's");

  // The same for all other files with visitors' data and the files that protect them, unless the person undoes everything. The site's own
  // files depend on each other, so they are restored together, even if one was corrected since.
  const deployed = {
    ".htaccess": "new",
    "index.php": "calls new()",
    "lib.php": "new()",
    "data/.htaccess": "Require all denied",
    "data/orders.csv": "anna, roses\n",
    "wishes/.htaccess": "Require all denied",
  };
  const now = () => [...Object.keys(deployed), "wishes/1.json"].map(site.read);
  for (const [name, text] of Object.entries(deployed)) site.staged(name, text);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  site.live("lib.php", "new() corrected");
  site.live("data/orders.csv", "anna, roses\nbert, tulips\n");
  site.live("wishes/1.json", "lilies");
  // The correction of lib.php is listed under files, because the undo overwrites it. The
  // additional order is listed under entries, because it is visitors' data.
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: ["lib.php"], entries: ["data/orders.csv"], left: [] });
  // The .htaccess files stay together with the data they protect. Removing them while the orders
  // and wishes remain would open that data to everyone.
  const left = ["data/.htaccess", "data/orders.csv", "wishes/.htaccess", "wishes/1.json"];
  expect(await staging.undoDeploy(host, { sparing: true })).toMatchObject({ ok: true, left });
  const [closed, orders] = ["Require all denied", "anna, roses\nbert, tulips\n"];
  // Restoring only the unchanged files would leave an index.php that calls old() beside a lib.php
  // that has new(). All three files of the site therefore get their old text, including the
  // corrected one.
  expect(now()).toEqual(["old", "i", "old()", closed, orders, closed, "lilies"]);
  // The copy still has the changes.
  await staging.catchUp(host);
  // After catching up, the files that the undo left live are the same on both sides, so just the
  // three that it restored are listed again.
  expect(await staging.changed(host)).toMatchObject({ files: [".htaccess", "index.php", "lib.php"], left: [] });
});

test("viewing the staging copy changes nothing live, and recreated folders keep their write permissions", async () => {
  const site = liveSite("laravel", {
    "public/index.php": `<?php $f = __DIR__ . "/../data/visits.json"; file_put_contents($f, file_get_contents($f) . "+");
      file_put_contents(__DIR__ . "/../storage/logs/app.log", "seen"); readfile(__DIR__ . "/../view.html");`,
    "view.html": "old",
    "data/visits.json": "1",
    "storage/logs/app.log": "",
    "plugin/main.php": "1",
    "wp-content/uploads/a.txt": " photo",
    "../beside.txt": " beside",
  });
  const { staging, host, root, entry } = site;
  const visits = join(root, "data/visits.json");
  // The visitors' file belongs to the web server, so that the test can check that a deploy changes
  // neither its text nor its owner.
  chownSync(visits, WEB_SERVER_ID, WEB_SERVER_ID);
  chmodSync(join(root, "plugin"), 0o2775);
  const started = await staging.start(host, { liveDir: root });
  if (!started.ok || !started.url) throw new Error("The copy is not shown.");
  const look = async () => (await fetch(started.url!)).text();
  const inCopy = (path: string) => readFileSync(join(entry().paths.dir, path), "utf8");
  await site.edit("view.html", "old", "new");
  // The page appends "+" to the number on each visit. The copy has "1+" after one visit, and the
  // live file must still be "1" after the deploy.
  expect([await look(), inCopy("data/visits.json")]).toEqual(["new", "1+"]);
  // A page finds files beside the site, and the live site's path leads to the copy. The sandbox prevents pages and their programs from
  // leaving it.
  site.staged(
    "public/paths.php",
    `<?php $live = "${root}"; foreach (["view.html", "../beside.txt", "wp-content/uploads/a.txt"] as $name) readfile("$live/$name");
      file_put_contents("$live/made", "page");
      echo shell_exec("(mount -o remount,bind,rw $live/..; unshare -rm umount $live; touch $live/made $live/../made $live/wp-content/uploads/made) 2>&1; id -un");`,
  );
  const wrote = await (await fetch(new URL("paths.php", started.url))).text();
  // The command first tries to lift the protection and then touches three paths. The one in the
  // site succeeds, since it leads to the copy. The folder beside the site and the uploads are
  // read-only, which gives exactly two errors. The last line shows that the program runs as the
  // account, and the listing shows that nothing was created on the live site.
  expect([wrote, inCopy("made"), readdirSync(root).sort()]).toEqual([
    expect.stringMatching(/^new beside photo[\s\S]*\n(touch: .*Read-only file system\n){2}words\n$/),
    "page",
    ["data", "plugin", "public", "storage", "view.html", "wp-content"],
  ]);
  // Both files are in the copy now and would otherwise be part of the deploy below.
  for (const name of ["made", "public/paths.php"]) rmSync(join(entry().paths.dir, name));
  // A file of another user behind a symbolic link must not run as this account.
  writeFileSync(join(root, "../theirs.php"), "<?php echo 'ran';");
  symlinkSync(join(root, "../theirs.php"), join(entry().paths.dir, "public/link.php"));
  expect((await fetch(new URL("link.php", started.url))).status).toBe(404);
  rmSync(join(entry().paths.dir, "public/link.php"));
  // Other users can't request pages either, since these run as this account.
  const ask = `import sys, urllib.request\nurllib.request.urlopen(sys.argv[1])`;
  const address = `http://127.0.0.1:${started.remotePort}/`;
  // Python reports the rejected request in its error output. With piped output that text is part
  // of the thrown error, where the status 403 can be found.
  expect(() => execFileSync("python3", ["-c", ask, address], { uid: WEB_SERVER_ID, stdio: "pipe" })).toThrow("403");
  await pause(1_100);
  rmSync(join(entry().paths.dir, "plugin"), { recursive: true });
  site.staged("plugin/main.php", "2");
  expect((await site.deployAll()).done).toMatchObject({ ok: true, files: ["plugin/main.php", "view.html"], left: [] });
  expect([site.read("data/visits.json"), site.read("storage/logs/app.log"), site.read("view.html")]).toEqual(["1", "", "new"]);
  // The folder plugin was deleted and created again in the copy with an ordinary mode. The live
  // folder still has its 2775 after the deploy.
  expect([statSync(visits).uid, statSync(join(root, "plugin")).mode & 0o7777]).toEqual([WEB_SERVER_ID, 0o2775]);

  // The same in an updated copy.
  writeFileSync(visits, "12");
  // Starting again brings the live change into the copy: the number is "12" there, and one visit
  // makes it "12+".
  await staging.stop(host);
  const again = await staging.start(host, { liveDir: root });
  if (!again.ok || !again.url) throw new Error("The copy is not shown.");
  await fetch(again.url);
  expect(inCopy("data/visits.json")).toBe("12+");
  const seen = ["data/visits.json"];
  // The file is listed as changed and also as written by pages. The second list is what lets a
  // caller leave it out of a deploy.
  expect(await staging.changed(host)).toMatchObject({ ok: true, files: seen, written: seen, left: [] });
});

test("data from trying pages in the copy isn't deployed, but files written by the agent's programs are", async () => {
  const site = liveSite("tried", {
    "index.php": `<?php file_put_contents("orders.csv", "a test\\n", FILE_APPEND); file_put_contents("home.md", "We moved");
      file_put_contents("orders/2.json", "a test"); unlink("orders/1.json"); file_put_contents("new", "seen"); rename("new", "start.html");
      file_put_contents("wishes/1.json", "a test"); rmdir("cache"); mkdir("sessions");
      file_put_contents("guests/book.html", "a test", FILE_APPEND); echo "Thank you";`,
    "orders.csv": "anna\n",
    "orders/1.json": "anna",
    "orders/0.json": "bert",
    "cancel.php": `<?php unlink("orders/0.json"); file_put_contents("orders/3.json", "a test"); file_put_contents("bills.php", "a test");`,
    "own.php": `<?php file_put_contents("own.html", "a test"); echo "own";`,
    "bills.php": "<?php exit; // anna",
    "start.html": "kept for visitors",
    "old/page.php": "old",
    "error.log": "old",
    "home.md": "Welcome",
    "robots.txt": "all",
    "theme/a.css": "old",
    "hours.json": "9 to 18",
    "team.json": "anna, bert",
    "theme.json": "red",
  });
  const { staging, host, root } = site;
  site.live("cache/x", "x");
  // Creating and removing a file leaves an empty folder behind, which the page can then delete
  // with rmdir.
  site.live("cache/x", null);
  for (const name of ["hours.json", "theme.json"]) chownSync(join(root, name), WEB_SERVER_ID, WEB_SERVER_ID);
  // The edit changes the very page that writes test data, so the visit below shows the edited text
  // and writes at the same time.
  await site.edit("index.php", "Thank you", "Thanks");
  // A second edit often reuses the first one's inode.
  for (const [name, from, to] of [
    ["hours.json", "9", "10"],
    ["hours.json", "18", "19"],
    ["team.json", "anna", "ada"],
    ["team.json", "bert", "ben"],
  ] as const)
    await site.edit(name, from, to);
  // Runs a command of the agent in the copy, although the working folder is given as the live
  // path. A failed command stops the test here and not in a later comparison.
  const run = async (command: string) =>
    expect((await site.call("exec", { host: "tried", command, cwd: root })).isError).toBe(false);
  const book = { host: "tried", path: join(root, "guests/book.html"), content: "Guests" };
  // The agent creates this file, and the page appends to it later. The file then counts as written
  // by a page and isn't deployed, while its new folder is.
  expect((await site.call("write", book)).isError).toBeFalsy();
  await run("rm -r old error.log; mkdir wishes new; echo none > robots.txt; echo new > new/a.css");
  // The moved files are older than this command.
  await run("rm -r theme; mv new theme");
  const shown = await staging.resume(host);
  // This single visit changes, replaces, moves and deletes files and folders in the copy. None of
  // it may reach the live site.
  expect(shown.ok && (await (await fetch(shown.url)).text())).toBe("Thanks");
  // The agent also requests a page itself, and changes the permissions of data that was written there.
  await run(`curl -sS -d order=0 http://127.0.0.1:${shown.ok && shown.remotePort}/cancel.php`);
  // Changing the mode touches orders.csv after the page wrote to it. That must not turn the test
  // order into work of the agent, so the file is still expected among the written ones.
  await run("sleep 0.5; chmod -R o-w .; chmod 640 orders.csv");
  // Another command follows immediately, and a background process continues after the call has returned.
  await run("echo blue > theme.json");
  // The background process waits for this file, so the test decides when it ends. It is reported
  // as still working before the file exists, and its late.css must count as the agent's work
  // although the call returned long before.
  const go = join(site.entry().paths.root, "go");
  await run(`sh -c "until [ -e ${go} ]; do sleep 0.1; done; echo late > theme/late.css" > /dev/null 2>&1 &`);
  expect(await staging.changed(host)).toMatchObject({ working: true });
  writeFileSync(go, "");
  await vi.waitFor(async () => expect(await staging.changed(host)).toMatchObject({ working: false }), 30_000);
  // A server that the agent starts itself is for trying pages, too.
  const [own, pid] = [`127.0.0.1:${await freePort()}`, join(site.entry().paths.root, "own.pid")];
  // The loop repeats the request until the server answers. The successful request is also the one
  // that writes own.html.
  await run(`php -S ${own} > /dev/null 2>&1 & echo $! > ${pid}; until curl -sS ${own}/own.php; do sleep 0.1; done`);
  await run(`kill $(cat ${pid})`);
  const listed = await site.listed();
  // Pages need the folders into which they wrote.
  const meant = [
    "guests/",
    "hours.json",
    "index.php",
    "robots.txt",
    "team.json",
    "theme.json",
    "theme/a.css",
    "theme/late.css",
    "wishes/",
  ];
  const orders = ["orders.csv", "orders/2.json", "orders/3.json"];
  const tried = ["bills.php", "guests/book.html", "home.md", ...orders, "own.html", "sessions/", "start.html", "wishes/1.json"];
  // Both kinds of changes are listed. Just the second list, "written", separates the results of
  // visits from the agent's work, so the person can decide.
  expect(listed).toMatchObject({
    files: expect.arrayContaining([...meant, ...tried]),
    deleted: ["cache/", "error.log", "old/page.php", "orders/0.json", "orders/1.json"],
    written: [...tried, "cache/", "orders/0.json", "orders/1.json"].sort(),
  });
  // An order that arrives during the deploy doesn't block it.
  site.live("orders.csv", "anna\nbert\n");
  // The third argument names the listed files to leave out. Without it, the test orders would be
  // deployed along with the rest.
  const done = await staging.deploy(host, listed, listed.written);
  // The folders guests/ and wishes/ are deployed empty, since the page needs them, but the files
  // that it wrote there are not.
  expect(done).toMatchObject({ files: meant, deleted: ["error.log", "old/page.php"] });
  expect([...tried, "orders/1.json"].map(site.read)).toEqual([
    "<?php exit; // anna",
    null,
    "Welcome",
    "anna\nbert\n",
    null,
    null,
    null,
    null,
    "kept for visitors",
    null,
    "anna",
  ]);
  // Both edits of hours.json have arrived: 9 became 10, and 18 became 19. The second edit must not
  // be mistaken for a write by a page.
  expect(["robots.txt", "hours.json"].map(site.read)).toEqual(["none\n", "10 to 19"]);
  // The agent removed old/, so it is gone. The removal of cache/ came from a page, so the live
  // folder stays.
  expect(["wishes", "cache", "old"].map((folder) => existsSync(join(root, folder)))).toEqual([true, true, false]);
  // A file that was edited in the copy by hand can be deployed next time, unless the live site's version has changed. It is kept then.
  for (const _ of ["once", "again"]) {
    expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
    expect(await staging.start(host, { liveDir: root })).toMatchObject({ kept: false });
    expect(await staging.changed(host)).toMatchObject({
      files: expect.arrayContaining(["orders/2.json", "orders/3.json", "sessions/", "wishes/1.json", "home.md", "start.html"]),
      deleted: ["cache/", "orders/0.json", "orders/1.json"],
    });
  }
  site.live("home.md", "Come in");
  // The live file has changed too, so its version wins in the copy. The copy's own text "We moved"
  // isn't lost but moved to a separate folder, which the person is told about.
  await staging.catchUp(host);
  const replaced = join(site.entry().paths.root, "replaced");
  expect(readFileSync(join(replaced, "home.md"), "utf8")).toBe("We moved");
  // There were two such cases, in this order: the order that arrived during the deploy, and the
  // page that was changed live just now.
  expect(site.tellReplaced.mock.calls).toEqual(
    [["orders.csv"], ["home.md"]].map((names) => [expect.anything(), names, replaced]),
  );
  expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
  // The next copy starts with the visitors' data.
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ kept: false });
  expect(readFileSync(join(site.entry().paths.dir, "orders.csv"), "utf8")).toBe("anna\nbert\n");
});

test("if a server can't isolate pages from the live site, the person decides once whether they run", async () => {
  const site = liveSite("unguarded", { "index.php": "<?php echo 'ran';" });
  const { staging, host, root, person } = site;
  const giveBack = hidePrograms(["unshare"]);
  // Other tests need the program again, so it is restored even if an expectation fails.
  onTestFinished(giveBack);
  // Other operations on the copy don't wait for the answer.
  person.mockImplementationOnce(async () => ((await staging.changed(host)).ok ? "no" : "yes"));
  // The question is answered with "no" only after another operation on the copy has succeeded. If
  // that operation failed, the answer would be "yes", and there would be no preview error here.
  expect(await staging.start(host, { liveDir: root })).toMatchObject({
    previewError: expect.stringContaining("so they are not run"),
  });
  // The refusal is remembered: resuming fails without another question, as the single recorded
  // call shows.
  expect(await staging.resume(host)).toMatchObject({ ok: false });
  expect(person.mock.calls).toEqual([[{ kind: "copy", host, liveDir: root, account: "words", isGuarded: false }]]);
  // "Try again" asks once more, and then not again.
  const shown = await staging.resume(host, { asked: true });
  expect(shown.ok && (await (await fetch(shown.url)).text())).toBe("ran");
  expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
  // The permission given on "Try again" outlives the copy in which it was given. The new copy has
  // an address at once, and the number of questions stays at two.
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ url: expect.any(String) });
  expect(person).toHaveBeenCalledTimes(2);
});

test("a file that refers to others is deployed and undone together with them", async () => {
  // The manifest names the script it needs, so the two files are right only together: app.1.js
  // with the first text, app.2.js with the second.
  const [one, two] = ['{"app":"app.1.js"}', '{"app":"app.2.js"}'];
  const site = liveSite("names", { "manifest.json": one, "app.1.js": "app" });
  const { staging, host } = site;
  await staging.start(host, { liveDir: site.root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "app.1.js"), join(copy, "app.2.js"));
  site.staged("manifest.json", two);
  site.live("manifest.json", `${one}\n`);
  // A single added line break on the live site is enough for a conflict. The live manifest then
  // stays and still names app.1.js, so the deletion of that file has to wait.
  expect(await staging.changed(host)).toMatchObject({ deleted: [], left: ["manifest.json"], kept: ["app.1.js"] });
  site.live("manifest.json", one);
  expect((await site.deployAll()).done).toMatchObject({ ok: true, deleted: ["app.1.js"] });
  site.live("manifest.json", `${two}\n`);
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: [], entries: ["manifest.json"], left: [] });
  // The undo restores the manifest although it was changed since. Keeping the changed one would
  // leave a reference to app.2.js, which the undo removes.
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true, left: [] });
  expect([site.read("manifest.json"), site.read("app.1.js"), site.read("app.2.js")]).toEqual([one, "app", null]);
});

test("a deploy and its undo create and remove folders, except live folders with further files", async () => {
  const site = liveSite("folders", {
    "index.php": "i",
    "blog/wp-config.php": "keys",
    "blog/index.php": "b",
    "shut/settings.php": "s",
    "shut/link": "l",
    "install/sql/a.sql": "a",
    "empty/x": "x",
    "data/old.txt": "o",
    "old blog/wp-config.php": "keys",
    "old blog/index.php": "b",
  });
  const { staging, host, root } = site;
  // Sites are created from files, so the empty folder is made by removing its only file.
  rmSync(join(root, "empty/x"));
  chmodSync(join(root, "shut/settings.php"), 0o444);
  rmSync(join(root, "shut/link"));
  symlinkSync("settings.php", join(root, "shut/link"));
  chmodSync(join(root, "shut"), 0o555);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  for (const folder of ["install", "empty", "data"]) rmSync(join(copy, folder), { recursive: true });
  site.staged("lib/deep/new.php", "new");
  chmodSync(join(copy, "lib/deep"), 0o555);
  // The account removed its own write permission, as some systems do for their settings.
  site.staged("shut/settings.php", "new");
  rmSync(join(copy, "shut/link"));
  symlinkSync("../index.php", join(copy, "shut/link"));
  renameSync(join(copy, "blog"), join(copy, "news"));
  // The copy has no folder data/ any more, but the live one has a new upload. The deploy deletes
  // old.txt, which it knows, and keeps the folder.
  site.live("data/upload.jpg", "photo");
  // The owner deleted the folder by hand.
  rmSync(join(root, "old blog"), { recursive: true });
  const folders = () =>
    execFileSync("find", [".", "-mindepth", "1", "-type", "d"], { cwd: root, encoding: "utf8" }).split("\n").sort();
  const before = folders();
  const { changes, done } = await site.deployAll();
  expect(changes.files).toEqual(["lib/deep/new.php", "news/index.php", "news/wp-config.php", "shut/link", "shut/settings.php"]);
  // The file blog/wp-config.php is not among the deletions although its folder was renamed in the
  // copy. It stays on the live site beside its new version in news/, and so does its folder.
  expect(changes.deleted).toEqual(["blog/index.php", "data/old.txt", "empty/", "install/sql/a.sql"]);
  expect(done).toMatchObject({ ok: true, deleted: changes.deleted });
  // The output of find ends with a line break, so splitting it gives an empty string, which
  // sorting puts first. The folders install and empty are gone, while blog and data stay because
  // of the files still in them.
  expect(folders()).toEqual(["", "./blog", "./data", "./lib", "./lib/deep", "./news", "./shut"]);
  const modes = ["shut", "lib/deep"].map((folder) => statSync(join(root, folder)).mode & 0o777);
  expect(readlinkSync(join(root, "shut/link"))).toBe("../index.php");
  // Both folders have mode 555, so nothing can be created in them directly. The deploy has to open
  // them for its work and close them again afterwards.
  expect([site.read("shut/settings.php"), site.read("lib/deep/new.php"), modes]).toEqual(["new", "new", [0o555, 0o555]]);
  expect([site.read("blog/wp-config.php"), site.read("news/wp-config.php")]).toEqual(["keys", "keys"]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect([folders(), readlinkSync(join(root, "shut/link"))]).toEqual([before, "settings.php"]);
  // After the undo the copy differs from the live site in the same way as before the deploy, so
  // the same lists come back.
  expect(await staging.changed(host)).toMatchObject({ files: changes.files, deleted: changes.deleted });
});

test("a file that replaces a folder is deployed with its dependencies, and nothing is deleted that a live file may need", async () => {
  const site = liveSite("swaps", {
    "index.php": "needs inc",
    "inc/a.php": "a",
    "theme/a.css": "a",
    "theme/deep/b.css": "b",
    "run.sh": "run",
    "data/x.txt": "x",
    "shop.php": "shop",
    "news.php": "news",
  });
  const { staging, host, root } = site;
  site.live("theme/empty/x", "x");
  site.live("theme/empty/x", null);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "theme"), join(copy, "theme-v2"));
  // The link takes the place of the folder, whose files now have the name theme-v2. The live
  // folder has to make room for a link that points to its own successor.
  symlinkSync("theme-v2", join(copy, "theme"));
  renameSync(join(copy, "inc"), join(copy, "lib"));
  // A file and a folder can't have the same name, so the old file must be gone before the new page
  // inside the folder can be written. This applies to the deploy as well.
  for (const file of ["shop.php", "news.php"]) {
    site.staged(file, null);
    site.staged(`${file}/index.php`, "moved");
  }
  site.staged("index.php", "needs lib");
  site.live("index.php", "fixed, needs inc");
  site.live("news.php", "fresh news");
  // The last byte alone isn't valid UTF-8, so the name can't be written as a string. It is passed
  // as bytes, and the deploy and its undo must handle it unchanged.
  const latin = (folder: string) => Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.from([0xe9])]);
  writeFileSync(latin(copy), "old name");
  chmodSync(join(copy, "run.sh"), 0o755);
  chmodSync(join(copy, "data"), 0o775);
  mkdirSync(join(copy, "cache/pages"), { recursive: true });
  // A missing path gives undefined instead of an error. That is the expected value for cache/pages
  // before the deploy and again after the undo.
  const modes = () =>
    ["run.sh", "data", "cache/pages"].map((path) => statSync(join(root, path), { throwIfNoEntry: false })?.mode);
  const before = modes();
  const now = () => ["index.php", "inc/a.php", "lib/a.php", "theme/deep/b.css", "shop.php/index.php", "news.php"].map(site.read);

  const { changes, done } = await site.deployAll();
  // The news page was corrected on the live site, so the file can't be replaced by a folder, and
  // the page inside that folder is left too. The shop, which has no such change, is replaced.
  expect(changes.left).toEqual(["index.php", "news.php", "news.php/index.php"]);
  expect(done).toMatchObject({ ok: true });
  // The live index.php wasn't replaced and still needs inc/a.php, so the old file stays although
  // lib/a.php has arrived.
  expect(now()).toEqual(["fixed, needs inc", "a", "a", "b", "moved", "fresh news"]);
  // These modes include the type of the item: 100 before 755 is a regular file, and 40 before 775
  // is a folder.
  expect(modes()).toEqual([0o100755, 0o40775, statSync(join(copy, "cache/pages")).mode]);
  expect([readlinkSync(join(root, "theme")), readFileSync(latin(root), "utf8")]).toEqual(["theme-v2", "old name"]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(modes()).toEqual(before);
  // Without following links, this tells a real folder from the link that stood there after the
  // deploy.
  expect([lstatSync(join(root, "theme")).isDirectory(), site.read("shop.php"), site.read("lib/a.php")]).toEqual([
    true,
    "shop",
    null,
  ]);
  expect([site.read("theme/a.css"), site.read("theme/deep/b.css"), existsSync(latin(root))]).toEqual(["a", "b", false]);
  expect(existsSync(join(root, "theme/empty"))).toBe(true);
});

test("undone changes are listed separately, and can be left out of later deploys", async () => {
  const site = liveSite("taken", { "index.html": "1", "hours.html": "9 to 5", "blog/a.html": "a", "blog/b.html": "b" });
  const { staging, host, root } = site;
  await staging.start(host, { liveDir: root });
  site.staged("hours.html", "closed");
  rmSync(join(site.entry().paths.dir, "blog"), { recursive: true });
  // Nothing has been undone yet, so the list of undone changes is empty at first.
  expect((await site.deployAll()).changes).toMatchObject({ taken: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  site.staged("index.html", "2");
  // A temporary conflict doesn't change that.
  site.live("hours.html", "by phone");
  // The undone deletions are listed as kept while the other file is in conflict. When its live
  // text is back, they must appear among the undone changes again.
  expect(await staging.changed(host)).toMatchObject({ left: ["hours.html"], kept: ["blog/a.html", "blog/b.html"] });
  site.live("hours.html", "9 to 5");

  const listed = await site.listed();
  const { taken } = listed;
  expect(taken).toEqual(["blog/a.html", "blog/b.html", "hours.html"]);
  // Leaving out the undone changes deploys just the new text of index.html. The undone files keep
  // their live state and remain available for a later deploy.
  expect(await staging.deploy(host, listed, taken)).toMatchObject({ ok: true, files: ["index.html"], deleted: [] });
  expect(["index.html", "hours.html", "blog/a.html"].map(site.read)).toEqual(["2", "9 to 5", "a"]);

  // After the correction, all files are deployed, and none is listed as kept.
  site.staged("hours.html", "10 to 4");
  // The corrected text for hours.html doesn't remove it from the list of undone changes. Here they
  // are listed but not left out, so they are deployed.
  expect((await site.deployAll()).changes).toMatchObject({
    files: ["hours.html"],
    deleted: ["blog/a.html", "blog/b.html"],
    taken,
  });
  // The folder blog goes with its last file.
  expect([site.read("hours.html"), existsSync(join(root, "blog"))]).toEqual(["10 to 4", false]);
  await staging.changed(host);
  site.staged("hours.html", "11 to 3");
  // The successful deploy has ended the special treatment: another change to the same file is an
  // ordinary one.
  expect(await staging.changed(host)).toMatchObject({ files: ["hours.html"], taken: [] });
});
