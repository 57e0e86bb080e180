/*
 * Exercises the keeping of unsaved edits against a vault held in memory, which can refuse to seal
 * or act as a full disk. A restart is played by ending one set of drafts and opening another on
 * the same vault.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { versionOf } from "./content.ts";
import { createDrafts } from "./drafts.ts";

/**
 * `disk` is looked at on each `set`, so a test can make room midway. A refused `set` leaves the
 * map untouched and returns false.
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

test("edits are kept as changes of the text that they began with, whatever becomes of the file", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-drafts-"));
  writeFileSync(join(dir, ".env"), "KEY=1\n");
  const vault = vaultThat(true);
  const drafts = createDrafts(vault);
  // Positions count in the saved text: replacing 4 to 5 of "KEY=1\n" gives "KEY=2\n".
  const edit = { version: versionOf("KEY=1\n"), bom: false, start: 4, end: 5, insert: "2" };
  expect(await drafts.keep(dir, ".env", edit)).toBe(true);
  // The file's hash no longer matches, so the next `keep` must take its starting text from the
  // first draft.
  writeFileSync(join(dir, ".env"), "theirs");
  expect(await drafts.keep(dir, ".env", { ...edit, insert: "23" })).toBe(true);
  // This text was never here: who has it must give it.
  expect(await drafts.keep(dir, "b.txt", { ...edit, start: 0, end: 0 })).toBe(false);
  // Writes at once instead of after the timer's second, so the next drafts find the edit in the
  // vault.
  drafts.end();
  const kept = [{ path: ".env", version: edit.version, bom: false, saved: "KEY=1\n", draft: "KEY=23\n" }];
  const next = createDrafts(vault);
  expect([await next.read(dir), await next.wouldLose()]).toEqual([kept, null]);
  await next.keep(dir, ".env", null);
  next.end();
  expect(vault.get(dir)).toBe(null);
});

/**
 * With `saved` given, no file is read, so the folder need not exist.
 */
const TYPED = { version: null, bom: false, start: 0, end: 0, insert: "typed", saved: "" };

test("where nothing can be sealed, edits would be lost with the application", async () => {
  const drafts = createDrafts(vaultThat(false));
  await drafts.keep("/shop", "a.txt", TYPED);
  expect(await drafts.wouldLose()).toBe("no safe place");
  await drafts.keep("/shop", "a.txt", null);
  expect(await drafts.wouldLose()).toBe(null);
});

test("on a full disk edits would be lost, also those of the last moment, until there is room again", async () => {
  const disk = { isFull: true };
  const vault = vaultThat(true, disk);
  const drafts = createDrafts(vault);
  const lost = drafts.wouldLose();
  // Lands within the 150 ms that `wouldLose` pauses; without that pause the answer would be null.
  setTimeout(() => void drafts.keep("/shop", "a.txt", TYPED), 50);
  expect(await lost).toBe("disk");
  disk.isFull = false;
  expect([await drafts.wouldLose(), vault.get("/shop")]).toEqual([null, expect.stringContaining("typed")]);
});
