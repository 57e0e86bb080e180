/*
 * Exercises staging on a lab server under bad conditions: a separate or full disk, missing
 * programs, killed steps, cut connections and two computers at once. Tests change files in the
 * staging copy or in the live folder, call start, deploy, undo or stop, and then read both folders
 * to see what survived. To interrupt a step at a known point, a test arms a hold, starts the
 * operation without awaiting it, waits for the pause, does the damage and lets go. The tests share
 * one lab and one small file system, so a test that shrinks the disk has to put it back to its
 * roomy size. Mounting and changing owners require root.
 */
import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { stagingPaths } from "../../app/remote/staging/site-folders.ts";
import { agentOn } from "../agent-on-servers.ts";
import { until } from "../launch.ts";
import { hidePrograms, lab, liveSite, startLab, stopLab, WEB_SERVER_ID } from "../staged-site.ts";

/** A separate file system that the SSH server can access, too. */
const disk = mkdtempSync(join(tmpdir(), "velmo-disk-"));
const resizeDisk = (kilobytes: number) => execFileSync("mount", ["-o", `remount,size=${kilobytes}k`, disk]);
const ROOMY = 400_000;
/** Resizes the file system, so that this much space is free. */
function fillDisk(kilobytes: number) {
  // Used space plus the wanted free space is the new size: 1000 used blocks of 4096 bytes are 4000
  // kB, so asking for 800 gives 4800 kB. With 0, the disk must already hold data, because tmpfs
  // takes a size of 0 as no limit.
  const { blocks, bfree, bsize } = statfsSync(disk);
  resizeDisk(((blocks - bfree) * bsize) / 1024 + kilobytes);
}
beforeAll(async () => {
  // The mount's mode hides the 0700 of the temporary folder beneath it, so that other accounts can
  // enter.
  execFileSync("mount", ["-t", "tmpfs", "-o", `mode=755,size=${ROOMY}k`, "velmo-disk", disk]);
  await startLab();
});
afterAll(async () => {
  await stopLab();
  // The lab has to stop first, since a process with open files here would keep the disk busy.
  // Unmounting comes before the removal because a mount point can't be removed.
  execFileSync("umount", [disk]);
  rmSync(disk, { recursive: true });
});

test("on a separate file system, deleted files are restored with their permissions, or a warning comes first", async () => {
  const { staging, host, entry, deployAll } = liveSite("elsewhere", {});
  const root = join(disk, "elsewhere");
  const { uid, gid } = statSync(lab.home("words"));
  mkdirSync(root);
  // The test runs as root, so the folder is handed to the site's account, which otherwise couldn't
  // create or delete files in it.
  chownSync(root, uid, gid);
  const [back, lost] = ["back.php", "lost.php"].map((name) => {
    const file = join(root, name);
    writeFileSync(file, "keys");
    // The account owns the file, but the web server can read it only through the group, as 0640
    // gives nothing to others.
    chownSync(file, uid, WEB_SERVER_ID);
    chmodSync(file, 0o640);
    return { name, file };
  }) as [{ name: string; file: string }, { name: string; file: string }];
  await staging.start(host, { liveDir: root });
  rmSync(join(entry().paths.dir, back.name));
  expect(await deployAll()).toMatchObject({ changes: { deleted: [back.name], lost: [] }, done: { ok: true } });
  expect(existsSync(back.file)).toBe(false);
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  // Reading as the web server proves that the group and mode came back too. If undo restored the
  // content under the account's own group, cat would fail and throw.
  expect(execFileSync("cat", [back.file], { uid: WEB_SERVER_ID, gid: WEB_SERVER_ID, encoding: "utf8" })).toBe("keys");
  rmSync(join(entry().paths.dir, lost.name));
  // Without these programs, the same kind of deletion that was undone above is now expected under
  // "lost" as well. The returned function brings them back when the test ends, even if it fails.
  onTestFinished(hidePrograms(["setfacl", "python3"]));
  // back.php is listed again because undo restored it on the live site, while the staging copy
  // still lacks it. Only the file that is newly missing counts as lost.
  expect(await staging.changed(host)).toMatchObject({ deleted: [back.name, lost.name], lost: [lost.name] });
});

test("staged changes survive a full disk and any change of the live site", async () => {
  const site = liveSite("full", { "a.txt": "a", "inc/a.php": "a", "inc/b.php": "b", "up/c.txt": "c", file: "f" });
  const { staging, host, root } = site;
  const place = stagingPaths(lab.home("words"), root).root;
  const { uid, gid } = statSync(root);
  const copies = join(disk, "copies");
  for (const folder of [copies, dirname(place)]) mkdirSync(folder, { recursive: true });
  for (const folder of [copies, dirname(place), dirname(dirname(place))]) chownSync(folder, uid, gid);
  // The link has to exist before the first start, so that the staging copy lands on the small disk
  // and can be starved of space there.
  symlinkSync(copies, place);
  await staging.start(host, { liveDir: root });
  const copy = site.entry().paths.dir;
  const staged = (path: string) => readFileSync(join(copy, path), "utf8");
  site.staged("inc/a.php", "edited");
  await staging.stop(host);
  fillDisk(0);
  const full = await staging.start(host, { liveDir: root });
  // Starting on a full disk may fail, or succeed with the kept copy. What it must not do is
  // succeed with a fresh copy, which would drop the edit.
  expect([staged("inc/a.php"), full.ok && !full.kept]).toEqual(["edited", false]);
  await staging.stop(host);
  resizeDisk(ROOMY);

  // On the live site, folders were replaced by files, and a file by a folder.
  for (const folder of ["inc", "up"]) rmSync(join(root, folder), { recursive: true });
  rmSync(join(root, "file"));
  for (const [path, text] of [
    ["inc", "one file"],
    ["up", "one file"],
    ["file/in.txt", "in"],
  ] as const)
    site.live(path, text);
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: true });
  // The edited file keeps its folder although "inc" is now a file on the live site. The unedited
  // paths follow the live site, even where a file and a folder swapped places.
  expect([staged("inc/a.php"), staged("up"), staged("file/in.txt")]).toEqual(["edited", "one file", "in"]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [], left: ["inc/a.php"] });
  await staging.stop(host);

  // The live site's disk is full, and a file can only be overwritten in place.
  const other = join(disk, "site");
  const big = join(other, "big.txt");
  // This folder stays root's, so the account can't put a new file beside big.txt and rename it.
  // Mode 0666 still lets it write into the file itself.
  mkdirSync(other);
  writeFileSync(big, "a".repeat(1e6));
  chownSync(big, WEB_SERVER_ID, WEB_SERVER_ID);
  chmodSync(big, 0o666);
  await staging.start(host, { liveDir: other });
  site.staged("big.txt", "b".repeat(3e6));
  // The disk shrinks after the staged write. Overwriting 1,000,000 bytes with 3,000,000 needs
  // about 1950 kB more, and 800 kB are free, so the write can't fit.
  fillDisk(800);
  expect((await site.deployAll()).done).toMatchObject({
    ok: false,
    error: expect.stringContaining("before it changed anything: big.txt could not be written: the disk is full"),
  });
  // Comparing to a boolean keeps a failure from printing a million characters.
  expect(readFileSync(big, "utf8") === "a".repeat(1e6)).toBe(true);
  resizeDisk(ROOMY);
});

test("renamed folders, unpacked archives and a whole new version are deployed atomically, and wait while staging is off", async () => {
  const site = liveSite("many", { "inc/a.php": "a", "inc/b/c.php": "c", "index.php": "<?php echo 'shop';", "went.txt": "x" });
  const { call, staging, host, root } = site;
  await staging.start(host, { liveDir: root });
  // The unpacked old/file keeps its date of 2001, so looking for recent modification times alone
  // would miss it. The archive itself lies outside the site's folder.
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
  // The live changes made while staging was off reach the copy, as none of those files had been
  // edited there.
  expect(await staging.start(host, { liveDir: root })).toMatchObject({ ok: true, kept: true });
  const copy = site.entry().paths.dir;
  expect([
    readFileSync(join(copy, "index.php"), "utf8"),
    existsSync(join(copy, "came.txt")),
    existsSync(join(copy, "went.txt")),
  ]).toEqual(["newer", true, false]);
  site.staged("index.php", "needs lib");
  const { changes, done } = await site.deployAll();
  // The 705 files are 700 numbered ones, two under lib, old/file, the link and index.php.
  // node_modules isn't among them, and the stats stop at 300 entries.
  expect([changes.files.length, Object.keys(changes.stats).length]).toEqual([705, 300]);
  expect(done).toMatchObject({ ok: true, deleted: ["inc/a.php", "inc/b/c.php"] });
  expect([site.read("lib/b/c.php"), site.read("old/file"), site.read("n700.txt"), site.read("inc/a.php")]).toEqual([
    "c",
    "old\n",
    "700\n",
    null,
  ]);
  // The change time is set by the kernel when a file is moved into place, whereas tar and touch
  // can set the modification time. Nanoseconds tell apart files that arrive within the same
  // millisecond.
  const came = (path: string) => lstatSync(join(root, path), { bigint: true }).ctimeNs;
  // index.php needs lib, so it has to arrive after the new files, or a visitor could meet a page
  // whose includes are still missing.
  expect(came("index.php") > came("lib/b/c.php") && came("index.php") > came("old/file")).toBe(true);
  expect([readlinkSync(join(root, "link")), existsSync(join(root, "node_modules"))]).toEqual(["lib/a.php", false]);
  expect(await staging.changed(host)).toMatchObject({ files: [], deleted: [], left: [] });
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect([site.read("lib/b/c.php"), site.read("n1.txt"), site.read("inc/b/c.php")]).toEqual([null, null, "c"]);
});

/** Kills the running staging operation, like a crash. */
function killStep(liveDir: string) {
  for (const pid of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      // Arguments in cmdline are separated by NUL bytes. Matching them on both sides keeps a
      // folder such as /x/cut from also matching /x/cut2.
      if (readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(`\0velmo-staging\0${liveDir}\0`))
        process.kill(Number(pid), "SIGKILL");
    } catch {
      // The process has just ended.
    }
  }
}

/** Pauses a program of the account after its work, if its arguments match. */
function holdAfter(program: string, args: string) {
  const bin = mkdtempSync(join(lab.home("words"), "hold-"));
  // "held" exists while the program should pause, and the script creates "waits" once it has
  // paused. These two files are the whole signalling between test and server.
  const [held, waits] = [join(bin, "held"), join(bin, "waits")];
  // The script runs as the site's account, not as root, and has to create "waits" here.
  chmodSync(bin, 0o777);
  // It lets go of the step's lock first, as if the step were all that holds it.
  const script = `#!/bin/sh
/bin/${program} "$@" || exit
case "$*" in *"${args}"*) ;; *) exit ;; esac
exec 9>&-
[ ! -e ${held} ] || touch ${waits}
while [ -e ${held} ]; do sleep 0.1; done
`;
  // The script calls the real program by its path in /bin, since the bare name would find the
  // script again. It passes a failure on at once, and calls with other arguments run through
  // without a pause.
  writeFileSync(join(bin, program), script);
  chmodSync(join(bin, program), 0o755);
  const startUp = join(lab.home("words"), ".bashrc");
  appendFileSync(startUp, `export PATH=${bin}:$PATH\n`);
  const letGo = () => rmSync(held, { force: true });
  onTestFinished(() => {
    // Letting go comes first, so that no script is left looping after a failed test.
    letGo();
    rmSync(startUp, { force: true });
  });
  return {
    letGo,
    hold() {
      // A marker from an earlier pause would make waits() return before the next one has begun.
      rmSync(waits, { force: true });
      writeFileSync(held, "");
    },
    waits: () => until(() => expect(existsSync(waits)).toBe(true)),
  };
}

test("a deploy is undone completely after a lost connection, whatever its progress, and a killed one leaves no files", async () => {
  const names = Array.from({ length: 40 }, (_, at) => `${at}.txt`);
  const site = liveSite("cut", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, connections, host, root } = site;
  const rooms = () => readdirSync(root).filter((name) => name.startsWith(".velmo"));
  await staging.start(host, { liveDir: root });
  for (const name of names) site.staged(name, "new");
  // By then, all new files have been written beside the old ones.
  const copying = holdAfter("cp", "--remove-destination");
  copying.hold();
  let going = site.deployAll();
  await copying.waits();
  // The kill has to come before letting go, or the step would carry on and change the live site.
  killStep(root);
  copying.letGo();
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("before it changed anything") });
  // One temporary folder is left behind by the kill, closed to other accounts because it holds
  // site files.
  expect(rooms().map((room) => statSync(join(root, room)).mode & 0o777)).toEqual([0o700]);

  const [left] = rooms();
  copying.hold();
  going = site.deployAll();
  await copying.waits();
  // The next deploy clears away what the killed one left, and works in a folder of its own.
  expect(rooms()).not.toContain(left);
  connections.close(host.id);
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("goes on by itself on cut") });
  // A visitor's order arrives after the live versions were backed up.
  site.live("7.txt", "ordered");
  copying.letGo();
  // The deploy is still finishing on the server when undo is called, so undo has to cope with a
  // step that runs without a connection.
  expect(await staging.undoDeploy(host)).toMatchObject({ ok: true });
  expect(readdirSync(root).sort()).toEqual([...names].sort());
  // The visitor's order isn't in the backup, so undo must leave this file alone instead of putting
  // "old" back. The next deploy passes over it for the same reason: its live version is no longer
  // the one that staging knew.
  expect(names.filter((name) => site.read(name) !== "old")).toEqual(["7.txt"]);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(names.filter((name) => site.read(name) !== "new")).toEqual(["7.txt"]);
  expect(site.read("7.txt")).toBe("ordered");
});

test("interrupted deploys are undone together with the one that completed them, also after another interruption", async () => {
  const names = ["a/1.txt", "a/2.txt", "b/3.txt", "c/4.txt"];
  const site = liveSite("halfway", Object.fromEntries(names.map((name) => [name, "old"])));
  const { staging, connections, host, root } = site;
  chmodSync(join(root, "a/1.txt"), 0o600);
  await staging.start(host, { liveDir: root });
  for (const name of names) {
    site.staged(name, null);
    site.staged(name, "new");
  }
  const newOnes = () => names.filter((name) => site.read(name) === "new").length;
  const moving = holdAfter("mv", "-t ./a ");
  moving.hold();
  const going = site.deployAll();
  await moving.waits();
  // The pause follows the move into folder a, so its two files are new while b and c still hold
  // the old ones.
  expect(newOnes()).toBe(2);
  killStep(root);
  moving.letGo();
  expect((await going).done).toMatchObject({ ok: false, error: expect.stringContaining("ended on halfway before it was done") });
  // What the deploy wrote isn't reported as a change of the live site.
  expect(await staging.changed(host)).toMatchObject({ left: [] });
  expect((await site.deployAll()).done).toMatchObject({ ok: true });
  expect(newOnes()).toBe(names.length);

  moving.hold();
  const undoing = staging.undoDeploy(host);
  await moving.waits();
  connections.close(host.id);
  moving.letGo();
  expect(await undoing).toMatchObject({ ok: true });
  // Files in a were replaced by the killed deploy, those in b and c by the second one. Undoing
  // just the latter would leave "new" in a.
  expect(names.filter((name) => site.read(name) !== "old")).toEqual([]);
});

test("two computers that start at the same time share a staging copy without losing edits", async () => {
  const site = liveSite("shared", { "a.txt": "a", "b.txt": "b", "gone.txt": "g" });
  const { staging, host, root } = site;
  const other = agentOn(lab);
  const there = other.add("words", { name: "shared", role: "production" });
  // Both starts have to keep out of each other's way without flock, which stays hidden until the
  // test ends.
  const giveBack = hidePrograms(["flock"]);
  onTestFinished(giveBack);
  // Neither computer has started staging yet, so both edits set up the same copy at once.
  const edits = await Promise.all([
    site.edit("a.txt", "a", "edited"),
    other.call("edit", { host: "shared", path: join(root, "b.txt"), old_string: "b", new_string: "edited" }),
  ]);
  expect(edits.map(({ isError }) => isError ?? false)).toEqual([false, false]);
  const { dir } = site.entry().paths;
  const staged = (path: string) => readFileSync(join(dir, path), "utf8");
  expect([staged("a.txt"), staged("b.txt"), site.read("a.txt"), site.read("b.txt")]).toEqual(["edited", "edited", "a", "b"]);
  expect((await site.deployAll()).done).toMatchObject({ ok: true });

  // The second task updates the copy from the live site while the first one edits the same files.
  await other.staging.stop(there);
  for (const [path, text] of [
    ["a.txt", "newer"],
    ["b.txt", "newer"],
    ["gone.txt", null],
  ] as const)
    site.live(path, text);
  // The pause comes after the live files have been unpacked, but before the update is finished,
  // which is when a concurrent edit could be overwritten.
  const takingOver = holdAfter("tar", "-xpf");
  takingOver.hold();
  const begun = other.staging.start(there, { liveDir: root });
  await takingOver.waits();
  for (const path of ["a.txt", "gone.txt"]) site.staged(path, "edited meanwhile");
  takingOver.letGo();
  expect(await begun).toMatchObject({ ok: true });
  // The edits made during the pause win over the live site's newer version and its deletion, while
  // the untouched b.txt is updated.
  expect([staged("a.txt"), staged("gone.txt"), staged("b.txt")]).toEqual(["edited meanwhile", "edited meanwhile", "newer"]);
  // Both edited files also changed on the live site, so they are held back under "left" and not
  // offered for deployment.
  expect(await staging.changed(host)).toMatchObject({ left: ["a.txt", "gone.txt"], files: [] });
});
