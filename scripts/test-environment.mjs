// @ts-check
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Gives a test run a temporary folder of its own, which goes with it, whatever its tests leave there, and its own language. */
export default function testEnvironment() {
  // Numbers, dates and other programs' words are compared as they are in English.
  process.env.LC_ALL = "C.UTF-8";
  delete process.env.LANGUAGE;
  // Sockets in there may have no long names.
  const folder = mkdtempSync(join(tmpdir().length < 40 ? tmpdir() : "/tmp", "velmo-"));
  // Some tests have accounts of their own on this computer, with their files in there.
  chmodSync(folder, 0o755);
  process.env.TMPDIR = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}
