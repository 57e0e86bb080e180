/*
 * Runs `checkFolder` against real folders, since it reads and writes on disk. One table pairs each
 * unusable path with its message; the other test covers usable folders and what the check leaves
 * behind. Both share the temporary folders created at load.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { checkFolder } from "./check-folder.ts";

const folder = mkdtempSync(join(tmpdir(), "velmo-check-"));
writeFileSync(join(folder, "file"), "");
const odd = mkdtempSync(join(tmpdir(), "velmo-check-"));
// The first two names contain an escape, `%20` and `%2F`, and are rejected. In the third, a space
// follows `%`, so it must be accepted.
for (const name of ["my%20shop", "a%2Fb", "100% & #1"]) mkdirSync(join(odd, name));

test.runIf(process.platform === "linux").each([
  ["", "No folder selected."],
  [join(folder, "file"), "That is a file, not a folder."],
  [join(folder, "gone"), "The folder no longer exists (deleted or moved)."],
  ["/proc", "Velmo can read this folder but cannot write to it ("],
  ["/", "Pick a project folder, not a whole drive or your home folder."],
  [join(odd, "my%20shop"), "a folder whose path has “%20” in it."],
  [join(odd, "a%2Fb"), "a folder whose path has “%2F” in it."],
  [homedir(), "Pick a project folder, not a whole drive or your home folder."],
])("%s is rejected with its own message", async (dir, message) => {
  const check = await checkFolder(dir);
  expect(check.ok).toBe(false);
  // Only a part is compared, because some messages go on with an error code, as after "write to it
  // (".
  expect(check.message).toContain(message);
});

test("checking a usable folder leaves no files in it", async () => {
  expect(await checkFolder(folder)).toEqual({ ok: true, exists: true, readable: true, writable: true });
  // Proves that the temporary folder of the write check was removed again.
  expect(readdirSync(folder)).toEqual(["file"]);
  expect(await checkFolder(join(odd, "100% & #1"))).toMatchObject({ ok: true });
});
