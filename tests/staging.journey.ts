/*
 * Puts the staging of live websites to the test on a real SSH server: edits land in a copy, a
 * deploy brings them live, and an undo takes them back. `liveSite` makes a site and an agent; a
 * test then changes the copy with `staged` and the live side with `live`, and compares both after
 * `deployAll` or the `staging` methods. The tests share `lab` and `disk` and need root, as they
 * mount and change owners. `takeAway` and `holdAfter` write the same start-up file of the account,
 * so one must be undone before the other is used.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import { stagingPaths } from "../app/remote/staging/site-folders.ts";
import { newPerson, signIn } from "./accounts.ts";
import { agentOn } from "./agent-on-servers.ts";
import { launch, until } from "./launch.ts";
import { type ServerLab, startServerLab } from "./server-lab.ts";

declare const velmoDesktop: VelmoDesktop;

let lab: ServerLab;
/** A disk of its own that the server sees as well. */
const disk = mkdtempSync(join(tmpdir(), "velmo-disk-"));
/**
 * A remount changes the size of a tmpfs and keeps its files. The new size can't be below what is
 * in use.
 */
const resizeDisk = (kilobytes: number) => execFileSync("mount", ["-o", `remount,size=${kilobytes}k`, disk]);
/**
 * In kilobytes, the size that tests return to after they filled the disk.
 */
const ROOMY = 400_000;
/** Leaves that much room on the disk. */
function fillDisk(kilobytes: number) {
  // What is in use, in kilobytes, plus the wanted room is the new size. 100 used blocks of 4096
  // bytes are 400, so 800 of room gives size=1200k.
  const { blocks, bfree, bsize } = statfsSync(disk);
  resizeDisk(((blocks - bfree) * bsize) / 1024 + kilobytes);
}
beforeAll(async () => {
  vi.stubEnv("SSH_AUTH_SOCK", "");
  execFileSync("mount", ["-t", "tmpfs", "-o", `mode=755,size=${ROOMY}k`, "velmo-disk", disk]);
  lab = await startServerLab();
});
afterAll(async () => {
  // `lab` is still undefined when the setup failed before the server was up.
  await lab?.stop();
  // Comes before the removal, because a folder can't be removed while a disk is mounted on it.
  execFileSync("umount", [disk]);
  rmSync(disk, { recursive: true });
  vi.unstubAllEnvs();
});

/**
 * Serves as a user id and as a group id, for files that the site's account doesn't own or can't
 * reach through its groups.
 */
const SOMEBODY_ELSE = 33;
/** Lets one more user read a file, or what is made in a folder ("default"), and nobody but that one and its owner. */
const ACCESS_LIST = `
import os, struct, sys
NOBODY = 0xffffffff
entries = [(1, 6, NOBODY), (2, 4, int(sys.argv[2])), (4, 0, NOBODY), (16, 4, NOBODY), (32, 0, NOBODY)]
value = struct.pack("<I", 2) + b"".join(struct.pack("<HHI", *entry) for entry in entries)
os.setxattr(sys.argv[1], "system.posix_acl_" + sys.argv[3], value)
`;

/** A live site in the home of an account, and an agent that may work there on a server in production. */
function liveSite(name: string, files: Record<string, string>, more: object = {}) {
  const home = lab.home("words");
  const root = join(home, name, "public_html");
  const { uid, gid } = statSync(home);
  const put = (place: string, path: string, text: string | null, owner = uid) => {
    const file = join(place, path);
    // Null deletes the file and leaves its folder; a file that is already gone is no error.
    if (text === null) return rmSync(file, { force: true });
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    // The test makes files as root, so each folder from the file up to the home is handed to the
    // account. The file alone may get another `owner`. The check for "/" ends the walk for a place
    // outside the home.
    for (let at = file; at !== home && at !== "/"; at = dirname(at)) chownSync(at, at === file ? owner : uid, gid);
  };
  for (const [path, text] of Object.entries(files)) put(root, path, text);
  const agent = agentOn(lab);
  const host = agent.add("words", { name, role: "production", ...more });
  // Looked up at each call, as there is an entry while staging is on and none before or after.
  // `staged` relies on this and throws too.
  const entry = () => {
    const found = agent.staging.get(host.id);
    if (!found) throw new Error("Staging is not on.");
    return found;
  };
  return {
    ...agent,
    host,
    root,
    entry,
    live: (path: string, text: string | null, owner?: number) => put(root, path, text, owner),
    staged: (path: string, text: string | null) => put(entry().paths.dir, path, text),
    read: (path: string) => (existsSync(join(root, path)) ? readFileSync(join(root, path), "utf8") : null),
    edit: (path: string, from: string, to: string) =>
      agent.call("edit", { host: name, path: join(root, path), old_string: from, new_string: to }),
    /** Deploys what is listed, as the person does who agrees. */
    async deployAll() {
      // Lists anew and deploys just that list. What the list names as `left` or `kept` isn't
      // passed on, so it stays as it is on the live site.
      const changes = await agent.staging.changed(host);
      if (!changes.ok) throw new Error(changes.error);
      return { changes, done: await agent.staging.deploy(host, changes.files, changes.deleted) };
    },
  };
}
/**
 * `localhost` may resolve to the IPv6 loopback first, so the IPv4 address is asked. Without an
 * address `fetch` throws, which fails a test whose preview never opened.
 */
const page = async (url = "") => (await fetch(url.replace("localhost", "127.0.0.1"))).text();

test("the first changes of a live site make one copy, which the agent works on from then on, also after a restart", async () => {
  const previewUrl = "https://first.example/";
  const site = liveSite("first", { "index.html": "old one, old two", "about.html": "old" }, { previewUrl });
  const { call, pages, person, root, read, host, preview } = site;
  // Both edits start while there is no copy yet. They must end up in the same one, and just one of
  // the answers may carry the notice about the protection.
  const both = await Promise.all([site.edit("index.html", "old one", "new one"), site.edit("about.html", "old", "new")]);
  expect(both.map(({ isError }) => isError ?? false)).toEqual([false, false]);
  expect(both.filter(({ text }) => text.includes("first is a production server, so its live files are protected"))).toHaveLength(
    1,
  );
  // The live files are untouched, and the person wasn't asked anything.
  expect([read("index.html"), read("about.html"), person.mock.calls]).toEqual(["old one, old two", "old", []]);
  expect(pages).toEqual([{ url: expect.stringContaining("http://localhost:"), port: site.entry().port }]);
  expect(await page(pages[0]?.url)).toBe("new one, old two");

  const next = await site.edit("index.html", "old two", "new two");
  expect(next.text).toMatch(/^This is the staging copy of \S+first\/public_html; the live site is unchanged/);
  expect(next.text).not.toContain("protected");
  // The folder named is the live one, but the command runs in the copy: it reads the edited text,
  // and its new file doesn't turn up on the live site.
  const ran = await call("exec", { host: "first", command: "cat index.html; echo made > made.txt", cwd: root });
  expect([ran.text.includes("new one, new two"), read("made.txt")]).toEqual([true, null]);
  // An edit that fails has to say as well which side it looked at.
  expect((await site.edit("index.html", "not there", "x")).text).toContain("the live site is unchanged");

  // An agent with the first one's folder stands for the restarted application. It goes on in the
  // existing copy without a start of its own.
  const later = agentOn(lab, site.folder);
  const again = await later.call("edit", {
    host: "first",
    path: join(root, "about.html"),
    old_string: "new",
    new_string: "newer",
  });
  expect([again.isError, read("about.html"), later.pages.length]).toEqual([undefined, "old", 1]);
  expect(await page(later.pages[0]?.url)).toBe("new one, new two");
  // The person comes back to a task that showed the copy, through a port of then.
  expect(await later.showSite(host.id, "http://localhost:1/about.html")).toEqual({ ok: true });
  expect(await page(later.pages.at(-1)?.url)).toBe("newer");
  expect(preview.changed).toHaveBeenCalledWith(expect.objectContaining({ id: host.id }));
  // Whoever asks for the website sees what is being worked on.
  expect(await later.showSite(host.id, "https://www.first.example/about.html")).toEqual({ ok: true });
  expect([later.pages.at(-1)?.port, await page(later.pages.at(-1)?.url)]).toEqual([site.entry().port, "newer"]);

  // An undo in a copy that nobody uses any more would change nothing that anybody sees.
  const listed = await later.staging.changed(host);
  // Afterwards both sides hold "newer", so the undo below can show which of them it changes.
  expect(await later.staging.deploy(host, listed.ok ? listed.files : [])).toMatchObject({ ok: true });
  await later.staging.stop(host);
  // The newest backup belongs to the edit from "new" to "newer".
  const edited = later.backups.list().at(-1)?.id;
  expect(await later.undo(edited)).toMatchObject({ ok: false, error: expect.stringContaining("no longer in use") });
  // With the copy in use again the same undo works. It puts "new" into the copy and leaves the
  // live "newer" alone.
  await later.staging.start(host, { liveDir: root });
  expect(await later.undo(edited)).toEqual({ ok: true });
  expect([readFileSync(join(site.entry().paths.dir, "about.html"), "utf8"), read("about.html")]).toEqual(["new", "newer"]);
});

test("a deploy makes live what was changed in the copy and nothing else, and undoing it leaves nothing of it", async () => {
  /** What a file holds before, in the copy, on the live site meanwhile, after the deploy, and after undoing it. */
  const files: Record<string, (string | null)[]> = {
    "edited.php": ["a\n", "b\nc\n", "a\n", "b\nc\n", "a\n"],
    "new/deep/er.txt": [null, "n", null, "n", null],
    // It goes with the last of what was changed there as well, which may need it.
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
  // Picks one moment for all files: 0 before, 1 the copy, 2 the live site meanwhile, 3 after the
  // deploy, 4 after the undo. Null stands for a missing file.
  const column = (at: number) => Object.fromEntries(Object.entries(files).map(([path, texts]) => [path, texts[at] ?? null]));
  const before = Object.entries(column(0)).flatMap(([path, text]) => (text === null ? [] : [[path, text]]));
  const site = liveSite("deploy", Object.fromEntries(before));
  const { staging, host, root } = site;
  const now = () => Object.fromEntries(Object.keys(files).map((path) => [path, site.read(path)]));
  // The web server's own files: one that anybody may write, and one that only its folder lets go.
  site.live("theirs.txt", "1", SOMEBODY_ELSE);
  site.live("open.txt", "1", SOMEBODY_ELSE);
  site.live("closed.txt", "1", SOMEBODY_ELSE);
  // Nobody but its owner can read it now, so the account can't copy its text. It must survive the
  // deploys all the same.
  chmodSync(join(root, "closed.txt"), 0o600);
  chmodSync(join(root, "open.txt"), 0o666);
  chmodSync(join(root, "deleted.txt"), 0o750);
  chmodSync(join(root, "edited.php"), 0o600);
  const modes = () => ["edited.php", "-x"].map((path) => statSync(join(root, path)).mode & 0o777);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: false });
  // Writes just what differs from the start, so a file that stayed the same on one side isn't
  // touched there at all.
  for (const [path, text] of Object.entries(column(1))) if (text !== files[path]?.[0]) site.staged(path, text);
  for (const [path, text] of Object.entries(column(2))) if (text !== files[path]?.[0]) site.live(path, text);
  // What the agent's programs write anew has other permissions than before.
  chmodSync(join(site.entry().paths.dir, "edited.php"), 0o644);
  // The right to execute goes live, from 0644 to 0755. The wider 0644 in the copy of edited.php
  // doesn't: the live file keeps its 0600.
  chmodSync(join(site.entry().paths.dir, "-x"), 0o755);
  site.staged("theirs.txt", "2");
  site.staged("open.txt", "2");

  const { changes, done } = await site.deployAll();
  // One line "a" became two lines, "b" and "c", hence two added and one removed.
  expect(changes.stats).toMatchObject({ "edited.php": { added: 2, removed: 1 }, "new/deep/er.txt": { new: true } });
  // Three files differ on both sides: the colleague's fix, the orders, and the one deleted there
  // but changed here. While they are left, deleted.txt is kept.
  expect([changes.deleted, changes.kept, changes.left.length]).toEqual([[], ["deleted.txt"], 3]);
  expect(done).toMatchObject({ ok: true });
  expect(now()).toEqual(column(3));
  // Both foreign files have the new text. The one that anybody may write still belongs to its
  // owner, so it was written in place and not replaced.
  expect([site.read("theirs.txt"), site.read("open.txt"), statSync(join(root, "open.txt")).uid]).toEqual([
    "2",
    "2",
    SOMEBODY_ELSE,
  ]);
  expect([modes(), await staging.changed(host)]).toMatchObject([[0o600, 0o755], { files: [], deleted: [] }]);

  site.live("edited.php", "edited since");
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: ["edited.php"], left: [] });
  // The undo also takes back what was edited after the deploy, but saves that text in an archive
  // first. A second undo has no deploy left to take back.
  const undone = await staging.undoDeploy(host);
  if (!undone.ok) throw new Error(undone.error);
  expect([now(), modes()]).toEqual([column(4), [0o600, 0o644]]);
  const kept = execFileSync("tar", ["-xOf", undone.saved, "./edited.php"], { encoding: "utf8" });
  expect([kept, (await staging.undoDeploy(host)).ok]).toEqual(["edited since", false]);
  // The work is still there, to be deployed once more.
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect([now(), site.read("closed.txt")]).toEqual([column(3), "1"]);
  // A deploy works in folders of its own inside the live site; none may stay behind.
  expect(readdirSync(root).filter((name) => name.startsWith(".velmo"))).toEqual([]);

  // What was left can be changed after all, once the copy has the colleague's version.
  const fix = "a colleague's fix.php";
  // The target "." is the copy, while the full path still reads the live file. That gives the copy
  // the colleague's version to build on.
  expect((await site.call("exec", { host: "deploy", command: `cp "${root}/${fix}" .`, cwd: root })).isError).toBe(false);
  await site.edit(fix, "fixed", "fixed and restyled");
  // With that file settled, the deletion that was held back goes along.
  expect((await site.deployAll()).done).toMatchObject({ ok: true, files: [fix], deleted: ["deleted.txt"] });
  expect([site.read(fix), site.read("deleted.txt")]).toEqual(["fixed and restyled", null]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  // The deleted file returns with the permissions it was given before the first deploy, not with
  // those of a new file.
  expect(statSync(join(root, "deleted.txt")).mode & 0o777).toBe(0o750);
});

test("whoever could read a live file can read it after a deploy, and after undoing it", async () => {
  const names = ["edited.php", "deleted.php", "listed.php", "deleted listed.php", "moved.php", "moved and edited.php"];
  const site = liveSite("readers", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, host, root } = site;
  for (const name of names) {
    const file = join(root, name);
    // The web server reads it by its group, which the account isn't in, or by its access list.
    if (name.includes("listed")) execFileSync("python3", ["-c", ACCESS_LIST, file, String(SOMEBODY_ELSE), "access"]);
    else {
      chownSync(file, statSync(file).uid, SOMEBODY_ELSE);
      chmodSync(file, 0o640);
    }
  }
  // Really reads as the other user, because permission bits alone wouldn't show what an access
  // list or a group grants.
  const fetched = (name: string) =>
    execFileSync("cat", [join(root, name)], { uid: SOMEBODY_ELSE, gid: SOMEBODY_ELSE, encoding: "utf8" });
  const served = () => names.map((name) => existsSync(join(root, name)) && fetched(name));
  const before = names.map(() => "old");
  expect(served()).toEqual(before);
  site.live("handed on/index.php", "old");
  // A default list applies to what is made in the folder later, so new files there have readers by
  // inheritance.
  execFileSync("python3", ["-c", ACCESS_LIST, join(root, "handed on"), String(SOMEBODY_ELSE), "default"]);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  const stagedAs = (mode: number, name: string, text: string) => {
    site.staged(name, text);
    chmodSync(join(copy, name), mode);
  };
  site.staged("handed on/new.php", "new");
  // Files whose names begin with "deleted" or "moved" vanish from the copy, the others get new
  // text. Two of the vanished ones come back below under lib/, one unchanged and one edited.
  for (const name of names) site.staged(name, /^(?:deleted|moved)/.test(name) ? null : "new");
  stagedAs(0o640, "lib/moved.php", "old");
  stagedAs(0o640, "lib/renamed and edited.php", "new");
  stagedAs(0o640, "new for the group.php", "new");
  // Nobody keeps a picture to himself, and a program may have made it like that.
  stagedAs(0o600, "handed on/new.png", "new");
  stagedAs(0o600, "handed on/keys.php", "new");
  const { changes, done } = await site.deployAll();
  // A script that the copy closed is reported as `closed` and stays closed. The picture with the
  // same 0600 isn't reported and ends up readable.
  expect([changes.closed, changes.lost, done]).toMatchObject([["handed on/keys.php"], [], { ok: true }]);
  // In the order of `names`: false stands for a file that is gone, not for one that can't be read.
  expect(served()).toEqual(["new", false, "new", false, false, false]);
  const came = ["lib/moved.php", "lib/renamed and edited.php", "new for the group.php", "handed on/new.php", "handed on/new.png"];
  expect(came.map(fetched)).toEqual(["old", "new", "new", "new", "new"]);
  // `cat` fails for want of permission, and the failed program makes the call throw.
  expect(() => fetched("handed on/keys.php")).toThrow();
  expect(await staging.changed(host)).toMatchObject({ files: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(served()).toEqual(before);
});

test("on a disk of its own, a site's deleted files come back to their readers, or it is said before that they can't", async () => {
  // Without files this gives just the agent and its host. The site is built on `disk`, another
  // file system than the home, so a file can't be renamed or hard-linked from one to the other.
  const { staging, host, entry, deployAll } = liveSite("elsewhere", {});
  const root = join(disk, "elsewhere");
  const { uid, gid } = statSync(lab.home("words"));
  mkdirSync(root);
  chownSync(root, uid, gid);
  const [back, lost] = ["back.php", "lost.php"].map((name) => {
    const file = join(root, name);
    writeFileSync(file, "keys");
    // The other user reads the file through its group, and the account isn't in that group, so the
    // account can't simply set it again on a new file.
    chownSync(file, uid, SOMEBODY_ELSE);
    chmodSync(file, 0o640);
    return { name, file };
  }) as [{ name: string; file: string }, { name: string; file: string }];
  await staging.start(host, { liveDir: root });
  rmSync(join(entry().paths.dir, back.name));
  expect(await deployAll()).toMatchObject({ changes: { deleted: [back.name], lost: [] }, done: { ok: true } });
  expect(existsSync(back.file)).toBe(false);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(execFileSync("cat", [back.file], { uid: SOMEBODY_ELSE, gid: SOMEBODY_ELSE, encoding: "utf8" })).toBe("keys");
  rmSync(join(entry().paths.dir, lost.name));
  onTestFinished(takeAway(["setfacl", "python3"]));
  // Without these programs the account can't restore the readers of lost.php, and the list says so
  // before anything is deployed. back.php is listed again because the undo left the copy as it
  // was.
  expect(await staging.changed(host)).toMatchObject({ deleted: [back.name, lost.name], lost: [lost.name] });
});

test("a renamed file stays with its readers, and one that would be closed to them goes nowhere", async () => {
  const site = liveSite("renamed", { "index.php": "i", "inc/db.php": "db", "blog/wp-config.php": "keys", "blog/index.php": "b" });
  const { staging, host, root } = site;
  for (const name of ["inc/db.php", "blog/wp-config.php"]) {
    // Readable for the owner and a foreign group, and closed to the rest. A rename that made a
    // fresh file would shut the web server out.
    chownSync(join(root, name), statSync(join(root, name)).uid, SOMEBODY_ELSE);
    chmodSync(join(root, name), 0o640);
  }
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "inc/db.php"), join(copy, "inc/database.php"));
  renameSync(join(copy, "blog"), join(copy, "news"));
  const readers = (name: string) => [site.read(name), statSync(join(root, name)).gid, statSync(join(root, name)).mode & 0o777];
  // Without them, nothing but the very file belongs to a group that the account isn't in.
  onTestFinished(takeAway(["setfacl", "python3"]));
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(readers("inc/database.php")).toEqual(["db", SOMEBODY_ELSE, 0o640]);
  expect(readers("news/wp-config.php")).toEqual(["keys", SOMEBODY_ELSE, 0o640]);

  site.staged("inc/more.php", "more");
  site.staged("index.php", "more");
  // The new file has no live forerunner whose readers it could take over, and its own mode closes
  // it to those who read its neighbour.
  chmodSync(join(copy, "inc/more.php"), 0o640);
  const refused = expect.stringContaining("inc/more.php would be closed to those who read database.php");
  expect((await site.deployAll()).done).toEqual({ ok: false, error: refused });
  // The refusal covers the whole deploy, so index.php, which has no such problem, stays old too.
  expect([site.read("index.php"), site.read("inc/more.php")]).toEqual(["i", null]);
  // Open to everybody, so the foreign group isn't shut out and the same deploy goes through.
  chmodSync(join(copy, "inc/more.php"), 0o644);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  // The undo concerns the last deploy alone; the rename from the one before stays.
  expect(readers("inc/database.php")).toEqual(["db", SOMEBODY_ELSE, 0o640]);
});

test("a file that the copy closed to others is listed until it is closed, and a link out of the site is followed by its new place", async () => {
  // The path with ".." puts the last file beside public_html, outside what is staged.
  const site = liveSite("closed", { "secret.php": "old", "app/env.php": "", "app/old.txt": "o", "../shared/env.php": "KEY=1" });
  const { staging, host, root } = site;
  rmSync(join(root, "app/env.php"));
  // Read from app/, two steps up lead out of public_html. The folder is renamed on the same level
  // below, so the link still leads there.
  symlinkSync("../../shared/env.php", join(root, "app/env.php"));
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  site.staged("secret.php", "new");
  chmodSync(join(copy, "secret.php"), 0o600);
  renameSync(join(copy, "app"), join(copy, "moved"));
  const open = () => statSync(join(root, "secret.php")).mode & 0o777;
  const { changes, done } = await site.deployAll();
  // The new text is live, but the file is still 0644 although the copy has 0600. The difference
  // therefore has to appear in the next list.
  expect([changes.left, done.ok, site.read("secret.php"), open()]).toEqual([[], true, "new", 0o644]);
  expect([site.read("moved/env.php"), existsSync(join(root, "app"))]).toEqual(["KEY=1", false]);
  const next = await site.deployAll();
  // The text is the same by now; the file is listed for its permissions alone.
  expect(next.changes).toMatchObject({ files: ["secret.php"], stats: { "secret.php": { permissions: "644 → 600" } } });
  expect([next.done.ok, open()]).toEqual([true, 0o600]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  // Takes back the closing but not the text, which came with the deploy before.
  expect(open()).toBe(0o644);
});

test("what a site writes by itself holds nothing back, and stays as it is where it is written", async () => {
  const site = liveSite("writes", { "hits.log": "1", "orders.db": "1", "old.php": "page", "index.php": "i" });
  const { staging, host } = site;
  await staging.start(host, { liveDir: site.root });
  site.staged("hits.log", "previewed");
  // Changed on both sides, so it is left. Still, the deletion of old.php isn't held back, unlike
  // with a text that people edit.
  site.live("hits.log", "visited");
  site.staged("orders.db", "previewed");
  site.staged("old.php", null);
  site.staged("new.php", "page");
  const listed = await staging.changed(host);
  if (!listed.ok) throw new Error(listed.error);
  expect(listed).toMatchObject({ files: ["new.php", "orders.db"], deleted: ["old.php"], left: ["hits.log"], kept: [] });
  // Changed after it was listed, as a running preview does with its data. The deploy puts it off
  // to `later` and goes on, where a changed page would stop it.
  site.staged("orders.db", "previewed once more");
  const done = await staging.deploy(host, listed.files, listed.deleted);
  expect(done).toMatchObject({ ok: true, files: ["new.php"], deleted: ["old.php"], later: ["orders.db"] });
  expect([site.read("hits.log"), site.read("orders.db"), site.read("old.php")]).toEqual(["visited", "1", null]);

  // What visitors wrote into a file that a deploy brought is theirs.
  expect((await site.deployAll()).done).toMatchObject({ ok: true, files: ["orders.db"] });
  site.live("orders.db", "a visitor's");
  // The visitor's text counts as `left` and not as a change to take back, so the undo passes over
  // the file as well.
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: [], left: ["orders.db"] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true, left: ["orders.db"] });
  expect(site.read("orders.db")).toBe("a visitor's");
});

test("a text that names other files comes and goes with them, whatever its kind", async () => {
  const [one, two] = ['{"app":"app.1.js"}', '{"app":"app.2.js"}'];
  const site = liveSite("names", { "manifest.json": one, "app.1.js": "app" });
  const { staging, host } = site;
  await staging.start(host, { liveDir: site.root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "app.1.js"), join(copy, "app.2.js"));
  site.staged("manifest.json", two);
  // The line break makes the manifest differ on both sides. It is left, and app.1.js is kept
  // because the live manifest still names it.
  site.live("manifest.json", `${one}\n`);
  expect(await staging.changed(host)).toMatchObject({ deleted: [], left: ["manifest.json"], kept: ["app.1.js"] });
  // Back to the old text, the live side is unchanged again. The manifest goes live, and the old
  // file can go.
  site.live("manifest.json", one);
  expect((await site.deployAll()).done).toMatchObject({ ok: true, deleted: ["app.1.js"] });
  site.live("manifest.json", `${two}\n`);
  // A manifest edited after the deploy is taken back, unlike a database: it names app.2.js, which
  // goes with the undo.
  expect(await staging.changedSince(host)).toEqual({ ok: true, files: ["manifest.json"], left: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true, left: [] });
  expect([site.read("manifest.json"), site.read("app.1.js"), site.read("app.2.js")]).toEqual([one, "app", null]);
});

test("folders come and go with a deploy and its undo, and a live folder that holds more stays", async () => {
  const site = liveSite("folders", {
    "index.php": "i",
    "blog/wp-config.php": "keys",
    "blog/index.php": "b",
    "shut/settings.php": "s",
    "install/sql/a.sql": "a",
    "empty/x": "x",
    "data/old.txt": "o",
    "old blog/wp-config.php": "keys",
    "old blog/index.php": "b",
  });
  const { staging, host, root } = site;
  // Leaves an empty folder, which must be deleted and brought back as a folder, without a file in
  // it to stand for it.
  rmSync(join(root, "empty/x"));
  chmodSync(join(root, "shut/settings.php"), 0o444);
  // Without the right to write, neither the file nor its folder takes a change. The deploy has to
  // open the folder for a moment and close it again.
  chmodSync(join(root, "shut"), 0o555);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  for (const folder of ["install", "empty", "data"]) rmSync(join(copy, folder), { recursive: true });
  site.staged("lib/deep/new.php", "new");
  // The account closed it to itself, as some systems do with their settings.
  site.staged("shut/settings.php", "new");
  renameSync(join(copy, "blog"), join(copy, "news"));
  // Arrives after the copy was made, so the copy knows nothing of it. The folder must outlive the
  // deletion of its old file.
  site.live("data/upload.jpg", "photo");
  // The owner deleted it by hand.
  rmSync(join(root, "old blog"), { recursive: true });
  // The output ends with a line break, so the sorted list begins with an empty text.
  const folders = () =>
    execFileSync("find", [".", "-mindepth", "1", "-type", "d"], { cwd: root, encoding: "utf8" }).split("\n").sort();
  const before = folders();
  const { changes, done } = await site.deployAll();
  expect(changes.files).toEqual(["lib/deep/new.php", "news/index.php", "news/wp-config.php", "shut/settings.php"]);
  // The slash marks a folder that is empty itself. blog/wp-config.php isn't listed although the
  // copy has renamed it; the live file stays, and with it its folder. "old blog", deleted by hand,
  // isn't brought back as new either.
  expect(changes.deleted).toEqual(["blog/index.php", "data/old.txt", "empty/", "install/sql/a.sql"]);
  expect(done).toMatchObject({ ok: true, deleted: changes.deleted });
  expect(folders()).toEqual(["", "./blog", "./data", "./lib", "./lib/deep", "./news", "./shut"]);
  expect([site.read("shut/settings.php"), statSync(join(root, "shut")).mode & 0o777]).toEqual(["new", 0o555]);
  expect([site.read("blog/wp-config.php"), site.read("news/wp-config.php")]).toEqual(["keys", "keys"]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(folders()).toEqual(before);
  // The undo changes the live site and leaves the copy, so the same work is on offer again.
  expect(await staging.changed(host)).toMatchObject({ files: changes.files, deleted: changes.deleted });
});

test("renamed folders, unpacked archives and a whole new version all come live at once, and wait while staging is off", async () => {
  const site = liveSite("many", { "inc/a.php": "a", "inc/b/c.php": "c", "index.php": "<?php echo 'shop';", "went.txt": "x" });
  const { call, staging, host, root } = site;
  await staging.start(host, { liveDir: root });
  // Renamed files and those from an archive keep their old times, here even one from 2001, so new
  // files can't be found by their dates.
  const command = `mv inc lib && mkdir old && echo old > old/file && touch -d 2001-01-01 old/file && tar -czf ../old.tgz old && rm -r old &&
    tar -xzf ../old.tgz && for n in $(seq 700); do echo $n > n$n.txt; done && ln -s lib/a.php link && mkdir -p node_modules/x && touch node_modules/x/y`;
  expect((await call("exec", { host: "many", command, cwd: root })).isError).toBe(false);
  await staging.stop(host);
  for (const [path, text] of [
    ["index.php", "newer"],
    ["came.txt", "came"],
    ["went.txt", null],
  ] as const)
    site.live(path, text);
  // `kept` means that the earlier copy goes on. Files not edited in it take over what happened on
  // the live site meanwhile: new text, a new file and a deletion.
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: true });
  const copy = site.entry().paths.dir;
  expect([
    readFileSync(join(copy, "index.php"), "utf8"),
    existsSync(join(copy, "came.txt")),
    existsSync(join(copy, "went.txt")),
  ]).toEqual(["newer", true, false]);
  site.staged("index.php", "needs lib");
  const { changes, done } = await site.deployAll();
  // 700 numbered files, two in lib, old/file, the link and index.php make 705. The counts of lines
  // stop at 300 files.
  expect([changes.files.length, Object.keys(changes.stats).length]).toEqual([705, 300]);
  expect(done).toMatchObject({ ok: true, deleted: ["inc/a.php", "inc/b/c.php"] });
  expect([site.read("lib/b/c.php"), site.read("old/file"), site.read("n700.txt"), site.read("inc/a.php")]).toEqual([
    "c",
    "old\n",
    "700\n",
    null,
  ]);
  // A moved file can keep its old modification time, but its change time tells when it arrived.
  // Nanoseconds are needed, as the files come within moments.
  const came = (path: string) => lstatSync(join(root, path), { bigint: true }).ctimeNs;
  // The page that needs the others has to arrive after them; otherwise a visitor could meet it
  // without them.
  expect(came("index.php") > came("lib/b/c.php") && came("index.php") > came("old/file")).toBe(true);
  expect([readlinkSync(join(root, "link")), existsSync(join(root, "node_modules"))]).toEqual(["lib/a.php", false]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [], left: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect([site.read("lib/b/c.php"), site.read("n1.txt"), site.read("inc/b/c.php")]).toEqual([null, null, "c"]);
});

test("staged work outlives a full disk, and whatever became of its files on the live site", async () => {
  const site = liveSite("full", { "a.txt": "a", "inc/a.php": "a", "inc/b.php": "b", "up/c.txt": "c", file: "f" });
  const { staging, host, root } = site;
  const place = stagingPaths(lab.home("words"), root).root;
  const { uid, gid } = statSync(root);
  const copies = join(disk, "copies");
  for (const folder of [copies, dirname(place)]) mkdirSync(folder, { recursive: true });
  for (const folder of [copies, dirname(place), dirname(dirname(place))]) chownSync(folder, uid, gid);
  // Made before staging begins, so that the copy lands on the small disk, whose room the test
  // controls.
  symlinkSync(copies, place);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  const staged = (path: string) => readFileSync(join(copy, path), "utf8");
  site.staged("inc/a.php", "edited");
  await staging.stop(host);
  fillDisk(0);
  const full = await staging.start(host, { liveDir: root });
  // With no room left the start may fail or go on with the old copy. What it may not do is begin a
  // fresh one, which would lose the edit.
  expect([staged("inc/a.php"), full.ok && !full.kept]).toEqual(["edited", false]);
  await staging.stop(host);
  resizeDisk(ROOMY);

  // Folders became files there, and a file a folder.
  for (const folder of ["inc", "up"]) rmSync(join(root, folder), { recursive: true });
  rmSync(join(root, "file"));
  for (const [path, text] of [
    ["inc", "one file"],
    ["up", "one file"],
    ["file/in.txt", "in"],
  ] as const)
    site.live(path, text);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: true });
  // The edited file keeps its folder in the copy, although the live site has a file of that name
  // now. Where nothing was edited, the copy follows the live site.
  expect([staged("inc/a.php"), staged("up"), staged("file/in.txt")]).toEqual(["edited", "one file", "in"]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [], left: ["inc/a.php"] });
  await staging.stop(host);

  // The live site's disk is full, and a file there can only be written in place.
  const other = join(disk, "site");
  const big = join(other, "big.txt");
  mkdirSync(other);
  writeFileSync(big, "a".repeat(1e6));
  chownSync(big, SOMEBODY_ELSE, SOMEBODY_ELSE);
  chmodSync(big, 0o666);
  await staging.start(host, { liveDir: other });
  site.staged("big.txt", "b".repeat(3e6));
  // The new text needs 2,000,000 bytes more than the old one, and 800 kilobytes are free, so the
  // writing fails on its way.
  fillDisk(800);
  expect((await site.deployAll()).done).toMatchObject({
    ok: false,
    error: expect.stringContaining("before it changed anything: big.txt could not be written: the disk is full"),
  });
  // Compared beforehand, so that a failure prints false and not a million letters.
  expect(readFileSync(big, "utf8") === "a".repeat(1e6)).toBe(true);
  resizeDisk(ROOMY);
});

/** Sends a signal to the step that is at work on a copy. */
function signalStep(place: string, signal: NodeJS.Signals) {
  // A process can end between the listing and the reading; the empty text then matches nothing.
  const commandOf = (pid: string) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`, "utf8");
    } catch {
      return "";
    }
  };
  // Arguments in /proc are separated by zero bytes. With one on either side, `place` matches as a
  // whole argument and not as the beginning of a longer path.
  const pids = readdirSync("/proc").filter((pid) => /^\d+$/.test(pid) && commandOf(pid).includes(`\0velmo-staging\0${place}\0`));
  for (const pid of pids) {
    try {
      process.kill(Number(pid), signal);
    } catch {
      // It has just ended.
    }
  }
  // Counts the processes that were found, so a caller can tell that there was something to signal.
  return pids.length;
}

/** Has a program of the account wait, once it has done its work with such arguments, for as long as it is held. */
function holdAfter(program: string, args: string) {
  const bin = mkdtempSync(join(lab.home("words"), "hold-"));
  // `held` is the switch that the test sets, `waits` the sign that the program gives back once it
  // has stopped there.
  const [held, waits] = [join(bin, "held"), join(bin, "waits")];
  // The program runs as the account and has to leave its sign in a folder that root made.
  chmodSync(bin, 0o777);
  // It lets go of the step's lock first, as if the step were all that holds it.
  const script = `#!/bin/sh
/bin/${program} "$@" || exit
case "$*" in *"${args}"*) ;; *) exit ;; esac
exec 9>&-
[ ! -e ${held} ] || touch ${waits}
while [ -e ${held} ]; do sleep 0.1; done
`;
  // Calls without `args` among their arguments pass straight through, and so does a matching one
  // while `held` is missing. The real program has done its work before the waiting begins.
  writeFileSync(join(bin, program), script);
  chmodSync(join(bin, program), 0o755);
  const startUp = join(lab.home("words"), ".bashrc");
  writeFileSync(startUp, `export PATH=${bin}:$PATH\n`);
  const letGo = () => rmSync(held, { force: true });
  onTestFinished(() => {
    letGo();
    rmSync(startUp);
  });
  return {
    letGo,
    hold() {
      // The sign of an earlier round has to go first, or `waits` would return at once.
      rmSync(waits, { force: true });
      writeFileSync(held, "");
    },
    waits: () => until(() => expect(existsSync(waits)).toBe(true)),
  };
}

test("a deploy whose connection is lost is undone whole, however far it has come, and one that was killed leaves nothing", async () => {
  const names = Array.from({ length: 40 }, (_, at) => `${at}.txt`);
  const site = liveSite("cut", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, connections, host, root } = site;
  // The folders that a deploy makes for itself inside the live site.
  const rooms = () => readdirSync(root).filter((name) => name.startsWith(".velmo"));
  await staging.start(host, { liveDir: root });
  for (const name of names) site.staged(name, "new");
  // All new files lie beside the old ones by then.
  const copying = holdAfter("cp", "--remove-destination");
  copying.hold();
  // Not awaited, as the deploy stands still until it is let go.
  let going = site.deployAll();
  await copying.waits();
  // Killed after the copying and before the first file was moved, so the answer may promise that
  // nothing changed.
  signalStep(root, "SIGKILL");
  copying.letGo();
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("before it changed anything") });
  // The killed deploy leaves one folder behind. It holds files of the site, so nobody but the
  // account may look into it.
  expect(rooms().map((room) => statSync(join(root, room)).mode & 0o777)).toEqual([0o700]);

  const [left] = rooms();
  copying.hold();
  going = site.deployAll();
  await copying.waits();
  // The next deploy has removed what the killed one left, before it moves anything.
  expect(rooms()).not.toContain(left);
  connections.close(host.id);
  // Losing the connection doesn't end the step on the server. The caller can just report that it
  // goes on there.
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("goes on by itself on cut") });
  // A visitor's order comes in after the live versions were saved.
  site.live("7.txt", "ordered");
  copying.letGo();
  // Called while the deploy may still be at work. It has to wait for the end and then take back
  // everything, or half of the new files would stay.
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(readdirSync(root).sort()).toEqual([...names].sort());
  // The order came after the live versions were saved, so neither the deploy nor the undo may
  // write over it.
  expect(names.filter((name) => site.read(name) !== "old")).toEqual(["7.txt"]);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  // 7.txt now differs on both sides and is left, while the other 39 files go live.
  expect(names.filter((name) => site.read(name) !== "new")).toEqual(["7.txt"]);
  expect(site.read("7.txt")).toBe("ordered");
});

test("deploys that ended half-way are undone with the one that brought the rest, also where the connection breaks meanwhile", async () => {
  const names = ["a/1.txt", "a/2.txt", "b/3.txt", "c/4.txt"];
  const site = liveSite("halfway", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, connections, host, root } = site;
  await staging.start(host, { liveDir: root });
  for (const name of names) site.staged(name, "new");
  const newOnes = () => names.filter((name) => site.read(name) === "new").length;
  // Stops after the files for folder a were moved and before those for b and c: two of four are
  // live. The space at the end keeps longer folder names from matching.
  const moving = holdAfter("mv", "-t ./a ");
  moving.hold();
  const going = site.deployAll();
  await moving.waits();
  expect(newOnes()).toBe(2);
  signalStep(root, "SIGKILL");
  moving.letGo();
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("ended on halfway before it was done") });
  // Brings the two files that were missing. The undo must still return all four, so it has to know
  // of the broken deploy as well.
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(newOnes()).toBe(names.length);

  // The undo moves files into folder a in the same way, so the same hold stops it half-way.
  moving.hold();
  const undoing = staging.undoDeploy(host);
  await moving.waits();
  connections.close(host.id);
  moving.letGo();
  // Must come to a good end although its connection was closed under it.
  expect(await undoing).toMatchObject({ ok: true });
  expect(names.filter((name) => site.read(name) !== "old")).toEqual([]);
});

test("two computers that start at the same moment share a copy, and neither loses an edit to the other", async () => {
  const site = liveSite("shared", { "a.txt": "a", "b.txt": "b", "gone.txt": "g", big: "" });
  const { staging, host, root } = site;
  // An agent without the first one's folder has records of its own, like a second computer would.
  const other = agentOn(lab);
  const there = other.add("words", { name: "shared", role: "production" });
  // Without this program the two can't rely on its lock and need another way to keep apart.
  const giveBack = takeAway(["flock"]);
  onTestFinished(giveBack);
  const edits = await Promise.all([
    site.edit("a.txt", "a", "edited"),
    other.call("edit", { host: "shared", path: join(root, "b.txt"), old_string: "b", new_string: "edited" }),
  ]);
  expect(edits.map(({ isError }) => isError ?? false)).toEqual([false, false]);
  const { dir, root: place } = site.entry().paths;
  const staged = (path: string) => readFileSync(join(dir, path), "utf8");
  expect([staged("a.txt"), staged("b.txt"), site.read("a.txt"), site.read("b.txt")]).toEqual(["edited", "edited", "a", "b"]);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });

  // The other one takes over what is new on the live site, just when the first edits the same files.
  await other.staging.stop(there);
  for (const [path, text] of [
    ["a.txt", "newer"],
    ["b.txt", "newer"],
    ["gone.txt", null],
    ["big", "0".repeat(5e7)],
  ] as const)
    site.live(path, text);
  // Starts to take over the live changes; the 50 million letters in one of them give the test time
  // to catch it at work.
  const begun = other.staging.start(there, { liveDir: root });
  // The step notes what is newer in a work folder. Once that note exists, its choice of files was
  // made before the edits that follow.
  await until(() => {
    const newer = readdirSync(place).filter((name) => name.startsWith("work.") && existsSync(join(place, name, "newer")));
    expect(newer.length).toBe(1);
  });
  // Stopped and not killed: the edits fall between its choice and its writing, and it then goes on
  // with a list that is out of date.
  expect(signalStep(root, "SIGSTOP")).toBeGreaterThan(0);
  for (const path of ["a.txt", "gone.txt"]) site.staged(path, "edited meanwhile");
  signalStep(root, "SIGCONT");
  expect(await begun).toMatchObject({ ok: true });
  // Files edited in between keep the edit, and the untouched b.txt takes over the live text.
  expect([staged("a.txt"), staged("gone.txt"), staged("b.txt")]).toEqual(["edited meanwhile", "edited meanwhile", "newer"]);
  expect(await staging.changed(host)).toMatchObject({ left: ["a.txt", "gone.txt"], files: [] });
});

test("a file in place of a folder comes with what it needs, and nothing goes that a live file may need", async () => {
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
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  renameSync(join(copy, "theme"), join(copy, "theme-v2"));
  // A link now stands where a folder was. The deploy must move the folder out of the way first and
  // bring theme-v2 for the link to lead to.
  symlinkSync("theme-v2", join(copy, "theme"));
  renameSync(join(copy, "inc"), join(copy, "lib"));
  for (const file of ["shop.php", "news.php"]) {
    site.staged(file, null);
    // The deleted file becomes a folder of the same name, so both can't be live at once.
    site.staged(`${file}/index.php`, "moved");
  }
  site.staged("index.php", "needs lib");
  // Changed on both sides, so the live page stays and still needs inc. The new lib may come, but
  // the old inc may not go.
  site.live("index.php", "fixed, needs inc");
  site.live("news.php", "fresh news");
  // The single byte 0xe9 is an é in Latin-1 but not valid UTF-8. The path stays a buffer, since a
  // string would change the name.
  const latin = (folder: string) => Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.from([0xe9])]);
  writeFileSync(latin(copy), "old name");
  chmodSync(join(copy, "run.sh"), 0o755);
  chmodSync(join(copy, "data"), 0o775);
  mkdirSync(join(copy, "cache/pages"), { recursive: true });
  // A missing path gives undefined instead of an error, as cache/pages does before the deploy and
  // after the undo.
  const modes = () =>
    ["run.sh", "data", "cache/pages"].map((path) => statSync(join(root, path), { throwIfNoEntry: false })?.mode);
  const before = modes();
  const now = () => ["index.php", "inc/a.php", "lib/a.php", "theme/deep/b.css", "shop.php/index.php", "news.php"].map(site.read);

  const { changes, done } = await site.deployAll();
  // The live news.php is fresh and stays, so the file meant for the folder of that name has to
  // wait too.
  expect(changes.left).toEqual(["index.php", "news.php", "news.php/index.php"]);
  expect(done).toMatchObject({ ok: true });
  expect(now()).toEqual(["fixed, needs inc", "a", "a", "b", "moved", "fresh news"]);
  // The leading digits are the kind: 0o100000 for a file, 0o40000 for a folder. The rest are the
  // permissions, and these went live without any change of text.
  expect(modes()).toEqual([0o100755, 0o40775, statSync(join(copy, "cache/pages")).mode]);
  expect([readlinkSync(join(root, "theme")), readFileSync(latin(root), "utf8")]).toEqual(["theme-v2", "old name"]);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(modes()).toEqual(before);
  expect([lstatSync(join(root, "theme")).isDirectory(), site.read("shop.php"), site.read("lib/a.php")]).toEqual([
    true,
    "shop",
    null,
  ]);
  expect([site.read("theme/a.css"), site.read("theme/deep/b.css"), existsSync(latin(root))]).toEqual(["a", "b", false]);
});

test("what the copy has none of its own of is the live site, and asked about", async () => {
  const config = `<?php\ndefine( 'WP_HOME', 'https://shop.example' );\ndefine('DB_PASSWORD', 'x');\n`;
  const site = liveSite("press", {
    "wp-config.php": config,
    "index.php": "<?php require 'wp-config.php'; echo WP_HOME;",
    "wp-content/uploads/a.txt": "photo",
    "storage/b.txt": "stored",
    ".git/config": "[core]",
    ".env": "KEY=1",
  });
  const { call, person, pages, root, host } = site;
  mkdirSync(join(root, "public"));
  symlinkSync(join(root, "storage"), join(root, "public/storage"));
  const first = await call("write", { host: "press", path: join(root, "new.php"), content: "<?php" });
  expect(first.text).toContain("the copy shares the live database");
  const address = pages[0]?.url ?? "";
  // The page prints WP_HOME, and the copy gives the address it was asked under, without the slash
  // at the end. The live configuration still names the shop.
  expect(await page(address)).toBe(address.replace("localhost", "127.0.0.1").slice(0, -1));
  expect((await fetch(`${address.replace("localhost", "127.0.0.1")}.env`)).status).toBe(404);
  expect([site.read("wp-config.php"), person.mock.calls.length]).toEqual([config, 0]);

  // Counts the questions over the whole loop, so one too many or too few shows at the path that
  // caused it.
  let asked = 0;
  for (const path of ["wp-content/uploads/a.txt", "public/storage/b.txt", "wp-config.php", ".git/config"]) {
    const text = site.read(path) ?? "";
    // Holds for one question. The second edit of the same path gets the usual "yes" and then
    // changes the live file.
    person.mockResolvedValueOnce("no");
    expect((await site.edit(path, text, "changed")).text).toContain("The user did not allow changing");
    expect([site.read(path), person.mock.calls.length]).toEqual([text, ++asked]);
    expect((await site.edit(path, text, `${text}+`)).text).toMatch(/^This is the live site itself/);
    expect([site.read(path), person.mock.calls.length]).toEqual([`${text}+`, ++asked]);
  }
  // Command, folder, and whether the person must be asked. `ls` runs in the copy; the others reach
  // the live site by a full path, from the home, or through a folder that isn't copied.
  for (const [command, cwd, asks] of [
    ["ls", root, false],
    [`cd ${root} && touch built`, root, true],
    ["cd press && touch public_html/built", lab.home("words"), true],
    ["cd && touch press/public_html/built", root, true],
    ["rm -f wp-content/uploads/a.txt", root, true],
    ["touch built", join(root, "wp-content/uploads"), true],
  ] as const) {
    person.mockResolvedValueOnce("no");
    const ran = await call("exec", { host: "press", command, cwd });
    // Also drops a "no" that wasn't used up because the command asked nothing; it would otherwise
    // answer a later question.
    person.mockReset().mockResolvedValue("yes");
    expect([command, ran.text.includes("did not allow this command")]).toEqual([command, asks]);
    expect(ran.text).not.toContain("the live site is unchanged");
  }
  // None of the refused commands ran. The "+" comes from the edit that was allowed above.
  expect([site.read("built"), site.read("wp-content/uploads/a.txt")]).toEqual([null, "photo+"]);
  expect((await call("git", { host: "press", operation: "commit", message: "all", cwd: root })).text).toContain("deploy");
  // Edits that went to the live site itself aren't work in the copy and don't count as changes.
  expect(await site.staging.changed(host)).toMatchObject({ files: ["new.php"], deleted: [] });
});

/** Leaves the account without some programs, until the returned function is called. */
function takeAway(missing: string[]) {
  const bin = mkdtempSync(join(lab.home("words"), "bin-"));
  chmodSync(bin, 0o755);
  for (const from of ["/usr/bin", "/bin"]) {
    for (const program of readdirSync(from)) {
      // Compared by the beginning, so python3 also covers a python3.11 beside it. A name found in
      // the first folder isn't linked twice.
      if (!missing.some((other) => program.startsWith(other)) && !existsSync(join(bin, program)))
        symlinkSync(join(from, program), join(bin, program));
    }
  }
  const startUp = join(lab.home("words"), ".bashrc");
  // Replaces the whole search path and adds nothing to it, or the missing programs would be found
  // in their old places.
  writeFileSync(startUp, `export PATH=${bin}\n`);
  return () => rmSync(startUp);
}

// The page, the programs that the server keeps, and the reason why the copy can't be shown; null
// means that it can.
test.each([
  ["index.html", [], "neither php, python3 nor node"],
  ["index.php", ["python3", "node"], "has no php"],
  ["index.html", ["node"], null],
])("a site of %s on a server with %s is protected, whether its copy can be shown or not", async (file, programs, reason) => {
  // The count tells the two rows with index.html apart, so each gets a site of its own.
  const name = `bare-${file}-${programs.length}`;
  const site = liveSite(name, { [file]: "page" });
  const { call, pages, staging, host, root } = site;
  const giveBack = takeAway(["php", "python3", "node"].filter((program) => !programs.includes(program)));
  const changed = await call("write", { host: name, path: join(root, file), content: "new" });
  // Given back before the checks, so that a failing one doesn't leave the account without the
  // programs.
  giveBack();
  expect([changed.isError, site.read(file)]).toEqual([undefined, "page"]);
  if (reason === null) expect(await page(pages[0]?.url)).toBe("new");
  else
    expect([changed.text, pages]).toEqual([
      expect.stringContaining(reason),
      [{ url: "", error: expect.stringContaining(reason) }],
    ]);
  expect((await site.deployAll()).done.ok && site.read(file)).toBe("new");
  await staging.stop(host);
});

test("what cannot be done whole is not begun, and no stranger's process is ended", async () => {
  const site = liveSite("whole", { "a.php": "a", "shut/b.txt": "b" });
  const { staging, host, root } = site;
  writeFileSync(join(root, "huge.iso"), "");
  // A file of 9e12 bytes without content takes no real room. It is about 8,583,069 mebibytes,
  // whose first digits the message has to show.
  truncateSync(join(root, "huge.iso"), 9e12);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({
    ok: false,
    error: expect.stringContaining("It needs 858"),
  });
  // A start that was refused leaves no entry, so the site doesn't count as staged.
  expect(staging.get(host.id)).toBe(null);
  rmSync(join(root, "huge.iso"));
  expect(await staging.start(host, { liveDir: dirname(lab.home("words")) })).toMatchObject({ ok: false });

  await staging.start(host, { liveDir: root });
  site.staged("a.php", "new");
  expect((await site.deployAll()).done.ok).toBe(true);
  // Remembered to check later that the refused deploys don't replace it; the last good deploy must
  // stay the one that can be undone.
  const { lastDeploy, paths } = site.entry();
  site.staged("a.php", "newer");
  const listed = await staging.changed(host);
  // Comes after the listing, so what would go live isn't what the person read.
  site.staged("a.php", "never looked through");
  expect(await staging.deploy(host, listed.ok ? listed.files : [])).toMatchObject({
    ok: false,
    error: expect.stringContaining("a.php was changed in the copy after"),
  });
  site.staged("new.txt", "needs a.php");
  const read = await staging.changed(host);
  site.live("a.php", "fixed there");
  expect(await staging.deploy(host, read.ok ? read.files : [])).toMatchObject({
    ok: false,
    error: expect.stringContaining("a.php is not as it was when the changes were listed"),
  });
  // One file that changed on the live site stops the whole deploy. A new list then separates the
  // two: new.txt can go, a.php is left.
  expect([site.read("new.txt"), await staging.changed(host)]).toMatchObject([null, { files: ["new.txt"], left: ["a.php"] }]);
  site.live("a.php", "new");
  site.staged("shut/b.txt", "newer");
  // With folder and file owned by root, the account can neither write the file nor replace it.
  chownSync(join(root, "shut"), 0, 0);
  chownSync(join(root, "shut/b.txt"), 0, 0);
  expect((await site.deployAll()).done).toMatchObject({
    ok: false,
    error: expect.stringContaining("before it changed anything: shut/b.txt"),
  });
  // The deploy failed at another file, so a.php, which could have been written, is still the old
  // one.
  expect([site.read("a.php"), site.entry().lastDeploy]).toEqual(["new", lastDeploy]);

  const pid = (await site.call("exec", { host: "whole", command: "nohup sleep 600 > /dev/null 2>&1 & echo pid $!" })).text;
  // Puts the number of a foreign process where the preview server's is kept, as happens when a
  // number is given out again after a restart.
  writeFileSync(join(paths.root, "server.pid"), /pid (\d+)/.exec(pid)?.[1] ?? "");
  await staging.stop(host);
  // `kill` succeeds just while the process exists, so this shows that stopping the staging spared
  // it.
  expect((await site.call("exec", { host: "whole", command: `kill ${/pid (\d+)/.exec(pid)?.[1]}` })).isError).toBe(false);
  expect(lstatSync(paths.dir).isDirectory()).toBe(true);
  // Two folders may share a place for their copies, and never a copy.
  for (const name of ["two sites", "two_sites"]) {
    const other = liveSite(name, { "a.txt": name });
    // `kept: false` for the second name shows that it didn't take over the first one's edited
    // copy.
    expect(await other.staging.start(other.host, { liveDir: other.root })).toMatchObject({ ok: true, kept: false });
    other.staged("a.txt", "edited");
    await other.staging.stop(other.host);
  }
  renameSync(paths.dir, `${paths.dir}.gone`);
  // With the copy's folder gone this has to fail. An empty result would read as no changes, and a
  // comparison as every file deleted.
  expect((await staging.changed(host)).ok).toBe(false);
});

/** This computer under an address that is not the loopback's, as a site on a server has one. */
const HERE = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .find(({ family, internal }) => family === "IPv4" && !internal)?.address;

test.runIf(HERE)(
  "the person has a copy made, reads what would change, deploys it and takes it back",
  async () => {
    const app = await launch({ env: { SSH_AUTH_SOCK: "" } });
    onTestFinished(app.stop);
    const { page, home } = app;
    const key = join(home, ".ssh/id_ed25519");
    mkdirSync(dirname(key), { mode: 0o700 });
    // Makes the server known beforehand, so that no question about its key comes in between.
    writeFileSync(join(home, ".ssh/known_hosts"), `[127.0.0.1]:${lab.port} ${lab.hostKey()}\n`);
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
    lab.authorize(readFileSync(`${key}.pub`, "utf8"));
    const { uid, gid } = statSync(lab.home("keys"));
    const root = join(lab.home("keys"), "public_html");
    const file = join(root, "index.html");
    mkdirSync(root);
    writeFileSync(file, "Open");
    for (const path of [root, file]) chownSync(path, uid, gid);
    // Reads the file at each request, so the site shows a deploy or an undo at once.
    const site = createServer((_request, response) => response.end(readFileSync(file)));
    await new Promise<void>((resolve) => site.listen(0, HERE, resolve));
    onTestFinished(() => void site.close());
    const url = `http://${HERE}:${(site.address() as AddressInfo).port}/`;

    const person = await newPerson(app, "ada");
    await signIn(app, person.token);
    person.end();
    const task = await page.evaluate(
      async ([previewUrl, port, defaultDir]) => {
        // With the role "dev" nothing is staged by itself; the person has to press the button.
        const server = { name: "shop", host: "127.0.0.1", port, username: "keys", role: "dev", auth: { type: "auto" } };
        const saved = await velmoDesktop.remote.save(null, { ...server, previewUrl, defaultDir });
        const directory = (await velmoDesktop.local.newTaskFolder("Shop")) as string;
        await velmoDesktop.local.start();
        const made = await velmoDesktop.local.call("POST", "/session", { directory }, {});
        // Hands back the message in place of an id where the server couldn't be saved.
        return saved.ok ? (made.data as { id: string }).id : saved.error;
      },
      [url, lab.port, root] as const,
    );
    await page.goto(`http://velmo-app.localhost/local/${task}`);
    const box = page.getByRole("textbox", { name: "Message" });
    await box.fill("Show me my website");
    await box.press("Enter");
    await page.getByText(/^“Show me my website”: opened \S+ in the Preview\.$/).waitFor();
    const button = (name: string | RegExp) => page.getByRole("button", { name });
    const state = () => page.evaluate(() => velmoDesktop.remote.previewState());
    await button(/^Stage changes/).click();
    await page.getByText("Staging is on for shop").waitFor();
    const staging = { liveDir: root, canUndo: false };
    await until(async () => expect(await state()).toMatchObject({ status: 200, staging, canGoBack: false }));
    await button("OK").click();

    // The server was started anew: nothing there serves the copy any more.
    const copy = stagingPaths(lab.home("keys"), root);
    const served = () => readFileSync(join(copy.root, "server.pid"), "utf8");
    // The number of the running preview server, to tell later that another one has taken its
    // place.
    const ended = served();
    // Its number means another process on this computer.
    const way = ["-i", key, "-p", String(lab.port), "-o", `UserKnownHostsFile=${join(home, ".ssh/known_hosts")}`];
    execFileSync("ssh", [...way, "keys@127.0.0.1", `kill ${ended}`]);
    await button(/^Hard reload/).click();
    await until(() => expect(served()).not.toBe(ended));
    await until(async () => expect(await state()).toMatchObject({ status: 200, error: null, loading: false, staging }));

    await button("Deploy…").click();
    await page.getByText("Nothing to deploy").waitFor();
    await button("OK").click();
    writeFileSync(join(copy.dir, "index.html"), "Closed");
    // The first round cancels. The second finds the live file still "Open", which shows that
    // cancelling changed nothing.
    for (const answer of ["Cancel", "Deploy 1 file"]) {
      await button("Deploy…").click();
      await page.getByText("index.html  (+1 −1)").waitFor();
      // While one button waits or works, the others show that they do nothing.
      expect([await button("Deploy…").getAttribute("aria-busy"), await button("Stop staging").isDisabled()]).toEqual([
        "true",
        true,
      ]);
      expect(readFileSync(file, "utf8")).toBe("Open");
      await button(answer).click();
    }
    await page.getByText("1 change is live on shop").waitFor();
    expect(readFileSync(file, "utf8")).toBe("Closed");
    await button("OK").click();
    // An edit made after the deploy. The question has to name it, since the undo goes back to
    // "Open" and takes it along.
    writeFileSync(file, "Closed, back on Monday");
    await button("Undo deploy").click();
    await page.getByText("Undo the last deploy on shop?").waitFor();
    await page.getByText("Changed on the live site since then, and taken back as well: index.html.").waitFor();
    // While the question is open more than one button has this name, so one has to be picked.
    await button("Undo deploy").first().click();
    await page.getByText("The last deploy was undone").waitFor();
    expect(readFileSync(file, "utf8")).toBe("Open");
    await button("OK").click();
    await button("Stop staging").click();
    // The undo left "Closed" in the copy, so that one file is still waiting.
    await page.getByText("1 changed file in the staging copy is not live.").waitFor();
    await button("Stop staging").first().click();
    // The preview is back at the site's own address, with no tunnel to the copy.
    await until(async () => expect(await state()).toMatchObject({ staging: null, tunnel: null, url }));

    // Another address is another server, where no copy protects anything.
    await button(/^Stage changes/).click();
    await page.getByText("your earlier staged changes were kept").waitFor();
    await button("OK").click();
    await page.evaluate(async (port) => {
      // The same computer under another host name. The entry is saved under its old id, and that
      // alone must turn staging off.
      const server = { name: "shop", host: "localhost", port, username: "keys", role: "dev", auth: { type: "auto" } };
      await velmoDesktop.remote.save((await velmoDesktop.remote.previewState())?.hostId ?? "", server);
    }, lab.port);
    await page.getByText("Staging is off for shop").waitFor();
  },
  240_000,
);
