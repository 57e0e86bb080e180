/*
 * Checks on a real temporary file that a full rewrite is allowed only while the file is as its
 * agent last read it.
 */
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createSeenFiles } from "./seen-files.ts";

test("a whole new text takes the place of nothing that changed since its agent read it, also after a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-seen-"));
  const [kept, file] = [join(folder, "seen.json"), join(folder, "a.txt")];
  const call = (id: string, permission: string, input = {}) => ({
    session: "one",
    id,
    permission,
    folder,
    input: { filePath: "a.txt", ...input },
  });
  writeFileSync(file, "first");
  const before = createSeenFiles(kept);
  expect(before.problemWith(call("1", "read"))).toBeNull();
  before.ended("1", true);
  // Saving is delayed by a timer, so the second instance must not load before the file exists.
  await vi.waitFor(() => expect(existsSync(kept)).toBe(true));

  const after = createSeenFiles(kept);
  const write = call("2", "edit", { content: "mine" });
  expect(after.problemWith(write)).toBeNull();
  // The size grows from 5 to 23 bytes, so the stamp differs even if both writes got the same
  // modification time.
  writeFileSync(file, "first, and the person's");
  expect(after.problemWith(write)).toContain("Read it again");
});
