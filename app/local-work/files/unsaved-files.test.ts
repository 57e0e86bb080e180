/*
 * Exercises `createDrafts` against an in-memory vault and fake windows, with real temporary
 * folders where files on disk matter. A second `createDrafts` over the same vault plays the next
 * run of the application, because the two instances share nothing else. Edits stay in memory until
 * they are written, so the tests call `end` or `wouldLose` before they look into the vault or
 * start that next run.
 */
import { mkdtempSync, renameSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { versionOf } from "./content.ts";
import { createDrafts } from "./unsaved-files.ts";

/**
 * `disk` is read at each `set`, so a test can fill or free it midway. `set` reports failure by
 * returning false, not by throwing.
 */
function vaultThat(canSeal: boolean, disk = { isFull: false }) {
  const sealed = new Map<string, string>();
  return {
    canRemember: () => canSeal,
    get: (id: string) => sealed.get(id) ?? null,
    set: (id: string, secret: unknown) => canSeal && !disk.isFull && Boolean(sealed.set(id, String(secret))),
    delete: (id: string) => sealed.delete(id),
  };
}

/**
 * Drafts tell windows apart by object identity, so each call makes a new window. Changing `state`
 * later closes it.
 */
const windowThat = (state = { isClosed: false }) => ({ isDestroyed: () => state.isClosed });
const [first, second] = [windowThat(), windowThat()];

test("edits are stored with the text that they are based on, whatever happens to the file", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-drafts-"));
  writeFileSync(join(dir, ".env"), "KEY=1\n");
  const vault = vaultThat(true);
  const drafts = createDrafts(vault);
  const edit = { version: versionOf("KEY=1\n"), bom: false, start: 4, end: 5, insert: "2" };
  expect(await drafts.keep(first, dir, ".env", edit)).toBe(true);
  writeFileSync(join(dir, ".env"), "theirs");
  // The file's version no longer matches, so the base text comes from the stored draft. Offsets
  // count in that base, not in the previous draft: 4 to 5 is still the "1", which gives "KEY=23".
  expect(await drafts.keep(first, dir, ".env", { ...edit, insert: "23" })).toBe(true);
  // This text was never stored, so the caller must pass it.
  expect(await drafts.keep(first, dir, "b.txt", { ...edit, start: 0, end: 0 })).toBe(false);
  drafts.end();
  const kept = [{ path: ".env", version: edit.version, bom: false, saved: "KEY=1\n", draft: "KEY=23\n" }];
  const next = createDrafts(vault);
  expect([await next.read(second, dir), await next.wouldLose()]).toEqual([kept, null]);
  // Removing the last draft empties the folder's list, and the next write then deletes its vault
  // entry.
  await next.keep(second, dir, ".env", null);
  next.end();
  expect(vault.get(dir)).toBe(null);
});

/**
 * Passing `saved` means that no file is read, so `/shop` needn't exist.
 */
const TYPED = { version: null, bom: false, start: 0, end: 0, insert: "typed", saved: "" };

test("without encryption, quitting would lose edits", async () => {
  const drafts = createDrafts(vaultThat(false));
  await drafts.keep(first, "/shop", "a.txt", TYPED);
  expect(await drafts.wouldLose()).toBe("no safe place");
  await drafts.keep(first, "/shop", "a.txt", null);
  expect(await drafts.wouldLose()).toBe(null);
});

test("on a full disk, quitting would lose edits, also the latest ones, until there is space again", async () => {
  const disk = { isFull: true };
  const vault = vaultThat(true, disk);
  const drafts = createDrafts(vault);
  const lost = drafts.wouldLose();
  // `wouldLose` waits 150 ms before it writes, so an edit that arrives after 50 ms still counts.
  setTimeout(() => void drafts.keep(first, "/shop", "a.txt", TYPED), 50);
  expect(await lost).toBe("disk");
  disk.isFull = false;
  expect([await drafts.wouldLose(), vault.get("/shop")]).toEqual([null, expect.stringContaining("typed")]);
});

test("a window never gets the edits of another open one; edits of closed windows go to the next page, including different edits of the same file", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-drafts-"));
  const state = { isClosed: false };
  const closing = windowThat(state);
  const vault = vaultThat(true);
  const drafts = createDrafts(vault);
  const texts = async (from: typeof drafts, window: typeof first) =>
    (await from.read(window, dir)).map(({ path, draft }) => [path, draft]);
  await drafts.keep(first, dir, "a.txt", { ...TYPED, insert: "mine" });
  await drafts.keep(closing, dir, "a.txt", TYPED);
  // The second window has no draft of its own here, so this must leave those of the others alone.
  await drafts.keep(second, dir, "a.txt", null);
  expect([await texts(drafts, first), await texts(drafts, closing)]).toEqual([[["a.txt", "mine"]], [["a.txt", "typed"]]]);
  drafts.end();

  // Takes the first conflict name on disk, so the copy must get number 2.
  writeFileSync(join(dir, "a (my edits).txt"), "");
  const both = [
    ["a.txt", "mine"],
    ["a (my edits 2).txt", "typed"],
  ];
  expect(await texts(createDrafts(vault), first)).toEqual(both);
  state.isClosed = true;
  expect(await texts(drafts, first)).toEqual(both);
});

test("edits move with their renamed folder, but stay if the old folder still exists", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-drafts-"));
  const renamed = `${dir}-renamed`;
  const vault = vaultThat(true);
  const drafts = createDrafts(vault);
  await drafts.keep(first, dir, "a.txt", TYPED);
  await drafts.move(dir, renamed);
  // The old folder still exists, so nothing has moved.
  expect(await drafts.read(first, renamed)).toEqual([]);
  renameSync(dir, renamed);
  await drafts.keep(first, renamed, "a.txt", { ...TYPED, insert: "there" });
  await drafts.move(dir, renamed);
  const both = [
    { path: "a.txt", draft: "there" },
    { path: "a (my edits).txt", draft: "typed" },
  ];
  expect(await drafts.read(first, renamed)).toMatchObject(both);
  drafts.end();
  // The conflict name was stored too, so the next run finds two different paths and renames
  // nothing.
  expect([await createDrafts(vault).read(second, renamed), vault.get(dir)]).toMatchObject([both, null]);
});
