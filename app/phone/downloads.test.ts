/*
 * Checks the URL rules of the download module and the wording of its errors without using the
 * network. Two tests pass manifest records straight to the functions that choose a source, and the
 * last runs the real fetching code on a prepared answer through an injected `fetch`.
 */
import { expect, test } from "vitest";
import { androidTools, fetchMobileManifest, runtimeArchive, runtimeRepository } from "./downloads.ts";

const COMMIT = "0123456789abcdef0123456789abcdef01234567";
const ARCHIVE = `https://codeload.github.com/velmo/runtime/tar.gz/${COMMIT}`;
const TOOLS = "https://dl.google.com/android/repository/tools-1.zip";
const mac = { platform: "darwin", arch: "arm64" } as const;

// An invalid checksum refuses the whole source, although its URL alone would pass.
test.each<[string, unknown]>([
  ["another host", ARCHIVE.replace("github.com", "github.com.evil.example")],
  ["a branch", ARCHIVE.replace(COMMIT, "main")],
  ["a path after the commit", `${ARCHIVE}/../x`],
  ["HTTP", ARCHIVE.replace("https", "http")],
  ["an invalid checksum", { url: ARCHIVE, sha256: "abc" }],
])("rejects a runtime archive URL with %s", (_what, archive) => {
  // Shows that the pattern can match at all, so the null below comes from the altered part. Spaces
  // around the URL are trimmed.
  expect(runtimeArchive({ archive: ` ${ARCHIVE} ` })).toEqual({ url: ARCHIVE });
  expect(runtimeArchive({ archive })).toBeNull();
});

test("selects the Android tools for the computer, only from Google, and prevents option injection into git", () => {
  const of = (table: object, computer: Parameters<typeof androidTools>[1] = mac) =>
    androidTools({ androidTools: table }, computer)?.url;
  // The key `mac_arm64` wins over `mac`, which is a fallback for Macs; Linux finds no entry.
  expect([
    of({ mac_arm64: TOOLS, mac: "x" }),
    of({ mac: TOOLS }),
    of({ mac: TOOLS }, { platform: "linux", arch: "x64" }),
  ]).toEqual([TOOLS, TOOLS, undefined]);
  expect([of({ mac: `${TOOLS}?x` }), of({ mac: TOOLS.replace("dl.google", "dl-google") })]).toEqual([undefined, undefined]);
  const git = "https://example.com/runtime.git";
  // A refused ref becomes null, but a refused address throws.
  expect(runtimeRepository({ url: git, ref: "v1;x" })).toEqual({ url: git, ref: null });
  expect(() => runtimeRepository({ url: "--upload-pack=x.git" })).toThrow("not an https git address");
});

// The answers are functions, because a promise rejected while the table is built would have no
// handler yet.
test.each<[string, () => Response | Promise<Response>, string]>([
  [
    "a broken connection",
    () => Promise.reject(new TypeError("fetch failed")),
    "velmo.example can't be reached. Try again later.",
  ],
  ["a network's sign-in page", () => new Response("<!doctype html>"), "If your network asks you to sign in"],
  ["a redirect to HTTP", () => Response.redirect("http://velmo.example/list.json"), "without encryption"],
])("reports why the download list can't be loaded over %s", async (_what, answer, words) => {
  const fetched = fetchMobileManifest("https://velmo.example", {
    fetch: async () => answer(),
    signal: new AbortController().signal,
  });
  await expect(fetched).rejects.toThrow(words);
});
