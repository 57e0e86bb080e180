import { expect, test } from "vitest";
import { androidTools, fetchManifest, runtimeArchive, runtimeRepository } from "./downloads.ts";

const COMMIT = "0123456789abcdef0123456789abcdef01234567";
const ARCHIVE = `https://codeload.github.com/velmo/runtime/tar.gz/${COMMIT}`;
const TOOLS = "https://dl.google.com/android/repository/tools-1.zip";
const mac = { platform: "darwin", arch: "arm64" } as const;

test.each<[string, unknown]>([
  ["another host", ARCHIVE.replace("github.com", "github.com.evil.example")],
  ["a branch", ARCHIVE.replace(COMMIT, "main")],
  ["more behind the commit", `${ARCHIVE}/../x`],
  ["no encryption", ARCHIVE.replace("https", "http")],
  ["a digest that is none", { url: ARCHIVE, sha256: "abc" }],
])("the runtime's source comes from no address with %s", (_what, archive) => {
  expect(runtimeArchive({ archive: ` ${ARCHIVE} ` })).toEqual({ url: ARCHIVE });
  expect(runtimeArchive({ archive })).toBeNull();
});

test("each computer gets its own tools, from Google alone, and Git takes no address for an option", () => {
  const of = (table: object, computer: Parameters<typeof androidTools>[1] = mac) =>
    androidTools({ androidTools: table }, computer)?.url;
  expect([
    of({ mac_arm64: TOOLS, mac: "x" }),
    of({ mac: TOOLS }),
    of({ mac: TOOLS }, { platform: "linux", arch: "x64" }),
  ]).toEqual([TOOLS, TOOLS, undefined]);
  expect([of({ mac: `${TOOLS}?x` }), of({ mac: TOOLS.replace("dl.google", "dl-google") })]).toEqual([undefined, undefined]);
  const git = "https://example.com/runtime.git";
  expect(runtimeRepository({ url: git, ref: "v1;x" })).toEqual({ url: git, ref: null });
  expect(() => runtimeRepository({ url: "--upload-pack=x.git" })).toThrow("not an https git address");
});

test.each<[string, () => Response | Promise<Response>, string]>([
  ["no line", () => Promise.reject(new TypeError("fetch failed")), "velmo.example can't be reached. Try again later."],
  ["a network's sign-in page", () => new Response("<!doctype html>"), "If your network asks you to sign in"],
  ["a way without encryption", () => Response.redirect("http://velmo.example/list.json"), "without encryption"],
])("the list of downloads doesn't come over %s, and the person reads why", async (_what, answer, words) => {
  const fetched = fetchManifest("https://velmo.example", { fetch: async () => answer(), signal: new AbortController().signal });
  await expect(fetched).rejects.toThrow(words);
});
