import { expect, test } from "vitest";
import { androidTools, runtimeArchive, runtimeRepository } from "./downloads.ts";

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
