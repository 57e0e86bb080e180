import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createReadTracker } from "./read-before-write.ts";

test("a file can only be overwritten by an agent that has read its current version, also after a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-seen-"));
  const kept = join(folder, "seen.json");
  const call = (id: string, filePath: string, input = {}) => ({
    session: "one",
    id,
    permission: "content" in input || "newString" in input ? "edit" : "read",
    folder,
    input: { filePath, ...input },
  });
  const write = (filePath: string) => call("w", filePath, { content: "mine" });
  writeFileSync(join(folder, "a.txt"), "first");
  const before = createReadTracker(kept);
  expect(before.problemWith(write("new.txt"))).toBeNull();
  // A command may have shown the file, but it is unknown which version.
  expect(before.problemWith(write("a.txt"))).toContain("Read it from its beginning first");
  expect(before.problemWith(call("1", "a.txt"))).toBeNull();
  before.ended("1", true);
  expect(before.problemWith(call("2", "b.txt", { oldString: "", newString: "made" }))).toBeNull();
  writeFileSync(join(folder, "b.txt"), "made");
  before.ended("2", true);
  await vi.waitFor(() => expect(existsSync(kept)).toBe(true));

  // The person saves a file while the agent's write is checked, or before its end is reported: the agent hasn't read that version.
  const other = createReadTracker(join(folder, "other.json"));
  const saved = (path: string) => writeFileSync(join(folder, path), "the person's");
  expect(other.problemWith(write("c.txt"))).toBeNull();
  saved("c.txt");
  expect(other.problemNow("w")).toContain("Read it again");
  other.ended("w", true);
  expect(other.problemWith(write("c.txt"))).toContain("Read it from its beginning first");

  const after = createReadTracker(kept);
  for (const path of ["a.txt", "b.txt"]) {
    expect(after.problemWith(write(path))).toBeNull();
    writeFileSync(join(folder, path), "the person's, and longer");
    expect(after.problemWith(write(path))).toContain("Read it again");
  }
});
