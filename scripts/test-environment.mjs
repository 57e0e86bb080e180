// @ts-check
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Gives each test run its own temporary folder, which is deleted afterwards, and a fixed locale. */
export default function testEnvironment() {
  // Tests compare numbers, dates and the output of other programs in English.
  process.env.LC_ALL = "C.UTF-8";
  delete process.env.LANGUAGE;
  // Keep the path short: the length of socket paths is limited.
  const folder = mkdtempSync(join(tmpdir().length < 40 ? tmpdir() : "/tmp", "velmo-"));
  // Some tests run programs as other users, which need access to this folder.
  chmodSync(folder, 0o755);
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
