/*
 * Exercises the workspace store with a real file and real folders in a temporary directory. A
 * second `WorkspaceStore` on the same file stands for a restart: it knows only what was written.
 * Several tests rename, copy or delete folders on disk, because the store must tell a renamed
 * folder from a copy and from a new folder at an old path. App data, published site and permission
 * follow different rules then. The order of the calls matters, since opening a folder with `app`
 * can change which folder owns the data.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { folderKey, isPlainAbsoluteFolder } from "../common/folders.ts";
import { orderSessions, WorkspaceStore } from "./workspace-state.ts";

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmo-store-"));
  file = join(folder, "data", "workspace.json");
});
const onDisk = () => JSON.parse(readFileSync(file, "utf8"));
const stored = (document: unknown) => {
  mkdirSync(join(folder, "data"), { recursive: true });
  writeFileSync(file, typeof document === "string" ? document : JSON.stringify(document));
};

test("folders, approvals, pins and project data survive a restart", () => {
  const store = new WorkspaceStore(file);
  // Thirteen different folders, of which one is forgotten below, would leave 12. The expected 11
  // holds only if the list also has a limit.
  for (let index = 0; index < 13; index++) store.setCurrentFolder(`/work/app-${index}`);
  store.setCurrentFolder("/work/app-5");
  store.approveFolder("/work/app-5");
  store.updateProject("/work/app-5", { runAllowed: "abc", lastRun: { status: "running", at: 1 } });
  store.updateProject("/work/app-5", { lastRun: { status: "failed", at: 2 } });
  store.pin("ses_1", "Shop");
  // Forgetting removes the folder from the recent ones and as the current one. Its approval and
  // its project data stay, as the checks below show.
  store.forgetFolder("/work/app-5");

  const later = new WorkspaceStore(file);
  expect(later.currentFolder).toBeNull();
  expect(later.isApprovedFolder("/work/app-5/")).toBe(true);
  expect(later.recentFolders()).toHaveLength(11);
  expect(later.recentFolders()[0]).toMatchObject({ dir: "/work/app-12", name: "app-12", exists: false });
  expect(later.project("/work/app-5")).toMatchObject({ runAllowed: "abc", lastRun: { status: "failed", at: 2 } });
  expect(later.data.pinned).toMatchObject({ ses_1: { title: "Shop", dir: "" } });
  expect(later.settings.autoBuildApk).toBe(false);
});

test("an app keeps its address, its published site and its data when its folder is renamed", () => {
  const store = new WorkspaceStore(file);
  const [shop, bakery] = [join(folder, "shop"), join(folder, "bakery")];
  mkdirSync(shop);
  const { storage, home } = store.app(shop);
  expect(home).toBeUndefined();
  const site = { workspaceId: "w1", brimloId: 1, url: "https://shop.example", shared: { "menu.pdf": true } };
  store.updateProject(shop, { port: 12_345, host: "localhost", runAllowed: "abc", site, siteBuild: { at: 1, files: 2 } });
  renameSync(shop, bakery);
  expect(store.app(bakery)).toMatchObject({ storage, home: { port: 12_345, host: "localhost" } });
  expect(store.publication(bakery)).toMatchObject({ site, siteBuild: { at: 1, files: 2 } });
  // The permission to run commands stays behind, so a renamed project must be allowed again.
  expect(store.project(bakery).runAllowed).toBeUndefined();
  // A copy on another disk is another folder.
  const copy = join(folder, "copy");
  mkdirSync(copy);
  store.movePublication(bakery, copy, true);
  expect([store.publication(copy).site, store.publication(bakery).site]).toEqual([site, null]);
  // The next project at the old path gets its own storage.
  mkdirSync(shop);
  const next = store.app(shop);
  expect(next).toMatchObject({ storage: expect.not.stringContaining(storage), home: undefined });
  // The new folder may be opened before the renamed one.
  const bread = join(folder, "bread");
  renameSync(bakery, bread);
  renameSync(shop, bakery);
  // Now the first app is in `bread`, the second in `bakery`, and `shop` is new. `shop` is opened
  // first, and its old record must not give it the second app's storage.
  mkdirSync(shop);
  expect(new Set([storage, next.storage, store.app(shop).storage]).size).toBe(3);
  expect(store.app(bakery)).toEqual(next);
  expect(store.app(bread)).toMatchObject({ storage, home: { port: 12_345 } });
  // Another folder at this path may be a restored backup. It must ask before it publishes over this folder's site.
  store.updateProject(bread, { site });
  const cake = join(folder, "cake");
  renameSync(bread, cake);
  mkdirSync(bread);
  // `bread` is new but has the path under which the site was recorded, so it shows the site with a
  // doubt. The renamed folder `cake` keeps the site without one.
  expect(store.publication(bread)).toMatchObject({ site, siteUncertain: true });
  expect(store.publication(cake)).toMatchObject({ site, siteUncertain: undefined });
  // Once this folder has published there, the other one must ask.
  store.setSite(bread, site, undefined);
  expect([store.publication(bread).siteUncertain, store.publication(cake).siteUncertain]).toEqual([undefined, true]);
  // Older versions named the storage after the folder.
  store.updateProject("/work/old", { lastRun: { status: "running", at: 1 } });
  expect(store.app("/work/old").storage).toBe(folderKey("/work/old"));
});

test("a folder restored from a backup keeps its app's data; its site may belong to another folder", () => {
  const store = new WorkspaceStore(file);
  const [shop, backup, moved] = [join(folder, "work", "shop"), join(folder, "backup"), join(folder, "moved")];
  mkdirSync(shop, { recursive: true });
  const { storage } = store.app(shop);
  const site = { workspaceId: "w1", brimloId: 1, url: "https://shop.example" };
  store.updateProject(shop, { port: 12_345, site });
  cpSync(shop, backup, { recursive: true });
  rmSync(shop, { recursive: true });
  // Deleting and copying back gives a new folder at the known path. It gets the app's storage and
  // port at once, but its site is marked as uncertain.
  cpSync(backup, shop, { recursive: true });
  const later = new WorkspaceStore(file);
  expect(later.app(shop)).toMatchObject({ storage, home: { port: 12_345 } });
  expect(later.publication(shop)).toMatchObject({ site, siteUncertain: true });
  // Moved to another disk: the person says where the folder is now.
  cpSync(shop, moved, { recursive: true });
  rmSync(shop, { recursive: true });
  expect(later.app(moved)).toMatchObject({ storage: expect.not.stringContaining(storage), home: undefined });
  // An app that has run in the new folder keeps its data, unless the person wants those of the old folder.
  expect(later.haveOwnApps(shop, moved)).toBe(false);
  const { storage: newer } = later.app(moved);
  // Only with a port does the new folder count as having an app of its own. The storage that `app`
  // has created for it isn't enough.
  later.updateProject(moved, { port: 23_456 });
  expect(later.haveOwnApps(shop, moved)).toBe(true);
  later.moveFolders([{ from: shop, to: moved }], moved);
  expect(later.app(moved)).toMatchObject({ storage: newer, home: { port: 23_456 } });
  // The third argument makes the old folder's data win. Without it, the call above kept the
  // storage and the port 23456 of the new folder.
  later.moveFolders([{ from: shop, to: moved }], moved, true);
  expect(new WorkspaceStore(file).app(moved)).toMatchObject({ storage, home: { port: 12_345 } });
  // The next project at the old path has its own data.
  mkdirSync(shop);
  expect(later.app(shop)).toMatchObject({ storage: expect.not.stringContaining(storage), home: undefined });
});

test("a project that was moved far away gets its app's data back from the new project at its old path", () => {
  const store = new WorkspaceStore(file);
  const [diary, archived] = [join(folder, "work", "diary"), join(folder, "archive", "diary")];
  for (const dir of [diary, join(folder, "archive")]) mkdirSync(dir, { recursive: true });
  const { storage } = store.app(diary);
  store.updateProject(diary, { port: 12_345 });
  renameSync(diary, archived);
  mkdirSync(diary);
  // Until the old folder is opened, the new one may be its backup.
  expect(store.app(diary).storage).toBe(storage);
  // Records a site for the new folder while it still uses the old app's data. Later, both folders
  // show this site with a doubt.
  store.setSite(diary, { workspaceId: "w1", brimloId: 1, url: null }, undefined);
  // Opening the original folder claims the storage and the port back. This must come before the
  // next look at `diary`, which then gets a storage of its own.
  expect(store.app(archived)).toMatchObject({ storage, home: { port: 12_345 } });
  const next = store.app(diary);
  expect(next).toMatchObject({ storage: expect.not.stringContaining(storage), home: undefined });
  // Either folder may own the site, so neither replaces it without a question.
  for (const dir of [diary, archived])
    expect(store.publication(dir)).toMatchObject({ site: { brimloId: 1 }, siteUncertain: true });
  const later = new WorkspaceStore(file);
  expect([later.app(diary).storage, later.app(archived).storage]).toEqual([next.storage, storage]);
});

test("a site that moves to a folder that the person didn't pick must be confirmed", () => {
  const store = new WorkspaceStore(file);
  const moved = ["website", "shop"].map((name, brimloId) => {
    const [from, to] = [join(folder, "anna", name), join(folder, "berta", name)];
    mkdirSync(to, { recursive: true });
    store.setSite(from, { workspaceId: "w1", brimloId, url: null }, undefined);
    return { from, to };
  });
  // The second argument is the folder that the person picked. Only the first pair ends there, so
  // the site of the second pair is in doubt.
  store.moveFolders(moved, moved[0]!.to);
  expect(moved.map(({ to }) => store.publication(to))).toMatchObject([
    { site: { brimloId: 0 }, siteUncertain: undefined },
    { site: { brimloId: 1 }, siteUncertain: true },
  ]);
});

test("the data of an app is deleted three months after its folder, but not if the folder was renamed or its drive is missing", async () => {
  const store = new WorkspaceStore(file);
  // Each app has a parent folder of its own. Removing the parent as well looks like a missing
  // drive, while the other cases leave it in place.
  const at = (name: string) => join(folder, "drive", name, "app");
  const names = ["deleted", "renamed", "back", "used", "unplugged"];
  for (const name of names) mkdirSync(at(name), { recursive: true });
  const storages = Object.fromEntries(names.map((name) => [name, store.app(at(name)).storage]));
  const deleted: string[] = [];
  // Each clean-up uses a new store, so the time since a folder went missing must come from the
  // file. The second argument is the current time: day 60 is 5,184,001,000 ms.
  const cleanUp = (day: number) =>
    new WorkspaceStore(file).removeDeletedApps(async (storage) => deleted.push(storage), 1_000 + day * 24 * 60 * 60_000);
  for (const name of ["back", "used"]) rmSync(at(name), { recursive: true });
  const trash = join(folder, "trash");
  renameSync(at("deleted"), trash);
  renameSync(at("renamed"), `${at("renamed")}-2`);
  rmSync(join(at("unplugged"), ".."), { recursive: true });
  await cleanUp(0);
  // The clean-up on day 60 sees this folder again, so its wait starts over. It is next found
  // missing on day 80, which makes just 20 or 21 days at the end.
  mkdirSync(at("back"));
  await cleanUp(60);
  rmSync(at("back"), { recursive: true });
  // On a drive that is always connected after the clean-up.
  mkdirSync(at("used"));
  // No clean-up sees this folder while it exists: it is missing on days 0, 60 and 80. Opening it
  // in between must be enough to restart the wait, or day 100 would delete its data.
  new WorkspaceStore(file).app(at("used"));
  rmSync(at("used"), { recursive: true });
  await cleanUp(80);
  expect(deleted).toEqual([]);
  // Day 100 is past three months for the folder missing since day 0. Day 101 checks that its data
  // isn't deleted twice.
  for (const day of [100, 101]) await cleanUp(day);
  expect(deleted).toEqual([storages.deleted]);
  const later = new WorkspaceStore(file);
  expect(later.app(`${at("renamed")}-2`).storage).toBe(storages.renamed);
  // The same folder may be restored from the trash later.
  renameSync(trash, at("deleted"));
  expect(later.app(at("deleted")).storage).toEqual(expect.any(String));
});

test.each([
  ["cut off", '{"version": 1, "approvedFolders": ["/work/a'],
  ["of a newer version", { version: 2, approvedFolders: ["/work/a"] }],
])("a file that is %s isn't overwritten without a backup", (_what, document) => {
  stored(document);
  const store = new WorkspaceStore(file);
  expect(store.isApprovedFolder("/work/a")).toBe(false);
  store.approveFolder("/work/b");
  // The second save must not make another backup, so exactly one `.old` file is expected, with the
  // original text.
  store.approveFolder("/work/c");
  expect(onDisk().approvedFolders).toEqual(["/work/b", "/work/c"]);
  const [kept, ...more] = readdirSync(join(folder, "data")).filter((name) => name.endsWith(".old"));
  expect(more).toEqual([]);
  expect(readFileSync(join(folder, "data", kept!), "utf8")).toContain("/work/a");
});

test("a damaged field affects only itself, and unknown fields are preserved", () => {
  stored({
    version: 1,
    currentFolder: 7,
    recentFolders: [null, { dir: "/work/a", name: "a", lastOpened: 1 }, { dir: 3 }],
    pinned: [],
    projects: { "/work/a": "x", "/work/b": { runAllowed: "y" } },
    approvedFolders: "/work/a",
    settings: null,
    later: { kept: true },
  });
  const store = new WorkspaceStore(file);
  // This has to work although `pinned` was an array. It also makes the store save, so that the
  // repaired document can be checked on disk.
  store.pin("ses_1");
  expect(store.recentFolders().map(({ dir }) => dir)).toEqual(["/work/a"]);
  expect(onDisk()).toMatchObject({
    currentFolder: null,
    approvedFolders: [],
    projects: { "/work/b": { runAllowed: "y" } },
    later: { kept: true },
  });
});

test("the migration approves only plain absolute paths", () => {
  const store = new WorkspaceStore(file);
  // The second path is the first with a slash at the end and counts as the same folder. The other
  // five are relative, have a parent step or a null character, or are no strings.
  store.seedApprovedFolders(["/work/a", "/work/a/", "relative", "/work/../etc", "/work/\0", null, 4]);
  expect(onDisk()).toMatchObject({ approvedFolders: ["/work/a"], approvedSeeded: true });
});

// Two dots are refused only as a whole part of the path, so `a..b` is a valid name. A backslash
// counts as a separator here, too.
test.each([
  ["/work/app", true],
  ["/work/a..b", true],
  ["", false],
  ["app", false],
  ["/work/../etc", false],
  ["/work\\..\\etc", false],
  ["/work/\0", false],
  [undefined, false],
])("%j as a folder: %s", (dir, plain) => expect(isPlainAbsoluteFolder(dir)).toBe(plain));

test("a folder has one key, however its path is written", () => {
  expect(folderKey("/work/app/")).toBe(folderKey("/work/x/../app"));
});

describe("chat order", () => {
  test("latest pin first, then latest activity, then the given order", () => {
    // The two pinned chats lead, the later pin first, although `c` has the newest activity. Then
    // `c` with 99 comes before `b` with 5, and `d`, which has no time, is last.
    const chats = [{ id: "a" }, { id: "b", time: { updated: 5 } }, { id: "c", time: { updated: 99 } }, { id: "d" }, { id: "e" }];
    const order = orderSessions(chats, { a: { pinnedAt: 1 }, e: { pinnedAt: 2 } });
    expect(order.map(({ id }) => id)).toEqual(["e", "a", "c", "b", "d"]);
  });
});
