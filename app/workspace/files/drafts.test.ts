import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { versionOf } from "./content.ts";
import { createDrafts } from "./drafts.ts";

function vaultThat(canSeal: boolean) {
  const sealed = new Map<string, string>();
  return {
    get: (id: string) => sealed.get(id) ?? null,
    set: (id: string, secret: unknown) => canSeal && Boolean(sealed.set(id, String(secret))),
    delete: (id: string) => sealed.delete(id),
  };
}

test("edits are kept as changes of the text that they began with, whatever becomes of the file", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-drafts-"));
  writeFileSync(join(dir, ".env"), "KEY=1\n");
  const vault = vaultThat(true);
  const drafts = createDrafts(vault);
  const edit = { version: versionOf("KEY=1\n"), bom: false, start: 4, end: 5, insert: "2" };
  expect(await drafts.keep(dir, ".env", edit)).toBe(true);
  writeFileSync(join(dir, ".env"), "theirs");
  expect(await drafts.keep(dir, ".env", { ...edit, insert: "23" })).toBe(true);
  // This text was never here: who has it must give it.
  expect(await drafts.keep(dir, "b.txt", { ...edit, start: 0, end: 0 })).toBe(false);
  drafts.end();
  const kept = [{ path: ".env", version: edit.version, bom: false, saved: "KEY=1\n", draft: "KEY=23\n" }];
  const next = createDrafts(vault);
  expect([await next.read(dir), await next.wouldLose()]).toEqual([kept, false]);
  await next.keep(dir, ".env", null);
  next.end();
  expect(vault.get(dir)).toBe(null);
});

test("where nothing can be sealed, edits would be lost with the application", async () => {
  const drafts = createDrafts(vaultThat(false));
  const edit = { version: null, bom: false, start: 0, end: 0, insert: "typed", saved: "" };
  await drafts.keep("/shop", "a.txt", edit);
  expect(await drafts.wouldLose()).toBe(true);
  await drafts.keep("/shop", "a.txt", null);
  expect(await drafts.wouldLose()).toBe(false);
});
