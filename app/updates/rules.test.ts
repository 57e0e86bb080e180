/*
 * Checks the rules that decide whether a version is too old, whether a minimum may be published
 * and whether a downloaded file may be installed. Server responses, file contents and PowerShell's
 * output are passed in as functions, so no network or Windows is needed. Only the test about the
 * publisher's name uses a real file, in a temporary folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { checkMinimumAgainstFeeds, compareVersions, fetchUpdatePolicy, isBelowMinimum, parsePolicy } from "./policy.ts";
import { namesPublisher, sha512Base64, subjectCommonName, verifyAuthenticode, verifyDownloadedUpdate } from "./verify.ts";

test("compares versions by their numbers, and only a plain version can be too old", () => {
  // As text, "1.10" would come before "1.9.9". "1.2.0-beta" is cut at the hyphen and equals "1.2",
  // so these two keep their given order because the sort is stable.
  expect(["1.10", "1.9.9", "1.2.0-beta", "1.2"].sort(compareVersions)).toEqual(["1.2.0-beta", "1.2", "1.9.9", "1.10"]);
  const policy = parsePolicy('{ "minimumVersion": " 1.10 ", "message": "  " }');
  expect(policy).toEqual({ minimumVersion: "1.10", message: null });
  // By its numbers 1.9.0-beta.1 is older than 1.10, but a pre-release is never below the minimum.
  expect(["1.9.9", "1.10.0", "1.9.0-beta.1"].map((version) => isBelowMinimum(version, policy))).toEqual([true, false, false]);
  // "1.2.3.4.5" has one number more than the four allowed, and 2 is a number instead of a string.
  for (const minimumVersion of [null, 2, "1.2.3.4.5", "1.2-rc1", undefined]) expect(parsePolicy({ minimumVersion })).toBeNull();
  expect(parsePolicy({ minimumVersion: "1", message: "x".repeat(500) })?.message).toHaveLength(400);
});

test("without a readable policy no minimum applies", async () => {
  // The three cases are an error status, valid JSON that is no policy, and a failed request.
  const answers = [() => new Response("{}", { status: 404 }), () => new Response("[]"), () => Promise.reject(new Error("away"))];
  for (const answer of answers) expect(await fetchUpdatePolicy("https://a.example/", async () => answer())).toBeNull();
});

test("a minimum is published only if every platform offers it", () => {
  // A feed of null is left out of the comparison, and "1.2.0" meets "1.2" because missing parts
  // count as zero.
  expect(checkMinimumAgainstFeeds("1.2", { mac: "1.2.0", windows: null })).toEqual({ ok: true, reason: null });
  expect(checkMinimumAgainstFeeds("1.2", { mac: "1.3", windows: "1.1" }).reason).toMatch(/^windows serves 1\.1, older than 1\.2/);
  expect(checkMinimumAgainstFeeds("1.2", { mac: null }).reason).toBe("no live update feed was found, so nothing could update");
});

// The file has the 3 bytes "new". In the second row both size and hash are wrong, and the size is
// what gets reported. In the last row one matching entry is enough, although the other has a
// different size.
test.each([
  [[], "the update feed gives no sha512 for this file"],
  [[{ sha512: "x", size: 4 }], "the downloaded update is 3 bytes, the feed says 4"],
  [[{ sha512: "x", size: 3 }], "the downloaded update does not match its sha512 in the feed: it was changed after release"],
  [
    [
      { sha512: "x", size: 9 },
      { sha512: sha512Base64(Buffer.from("new")), size: 3 },
    ],
    null,
  ],
])("a file with the feed's list %j", (files, refusal) => {
  expect(verifyDownloadedUpdate({ file: "/a", files, readFile: () => Buffer.from("new") })).toBe(refusal);
});

test("an installer needs a valid signature and the full name of its publisher", async () => {
  const verdict = (answer: object) => ({
    file: "C:\\a.exe",
    publisherNames: ['Velmo, "Inc."'],
    runPowerShell: async () => JSON.stringify(answer),
  });
  // The organization contains the text "CN=Nobody", which must not be taken for the common name.
  // The real one is quoted because of its comma, and its doubled quotes stand for single ones:
  // Velmo, "Inc."
  const Subject = 'O=CN=Nobody, CN="Velmo, ""Inc.""", C=US';
  expect(await verifyAuthenticode(verdict({ Status: "Valid", Subject }))).toBeNull();
  expect(await verifyAuthenticode(verdict({ Status: "NotSigned", StatusMessage: "none" }))).toMatch(/\(NotSigned: none\)$/);
  expect(await verifyAuthenticode(verdict({ Status: "Valid", Subject: "CN=velmo" }))).toMatch(/signed by "velmo", not by/);
  // An empty name must not count as a publisher, so this is refused whatever the signature says.
  expect(await verifyAuthenticode({ ...verdict({}), publisherNames: [""] })).toMatch(/^no publisher name/);
  expect(subjectCommonName("O=Velmo")).toBeNull();
});

test("only the settings of a signed application name a publisher", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-updates-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "app-update.yml");
  // The file doesn't exist yet, which has to give false instead of an error.
  expect(namesPublisher(file)).toBe(false);
  const unsigned = "provider: generic\nurl: https://velmo.example/downloads\nupdaterCacheDirName: velmo-updater\n";
  writeFileSync(file, unsigned);
  expect(namesPublisher(file)).toBe(false);
  writeFileSync(file, `${unsigned}publisherName:\n  - Velmo, Inc.\n`);
  expect(namesPublisher(file)).toBe(true);
});
