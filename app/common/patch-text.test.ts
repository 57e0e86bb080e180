/*
 * Parses diffs and compares every row as one short string, so that a wrong line number shows
 * directly in the failure. The input is either the output of `lineDiff` or a handwritten unified
 * diff.
 */
import { expect, test } from "vitest";
import { lineDiff } from "./line-diff.ts";
import { parsePatchText } from "./patch-text.ts";

/**
 * Draws a row as "old/new text"; a missing number stays blank, as in "/2 +new".
 */
const drawn = (patch: string) =>
  parsePatchText(patch).map((hunk) =>
    hunk.map(({ text, oldLine = "", newLine = "" }) => `${oldLine}/${newLine} ${text}`.trimEnd()),
  );

test('line numbers of later hunks include earlier changes, and removed lines that start with "--" aren\'t headers', () => {
  const before = ["-- prices", "a", "b", "c", "d", "e", "f", "g", "h", "i", "last"];
  const after = ["++ prices", "new", "a", "b", "c", "d", "e", "f", "g", "h", "i", "end"];
  expect(drawn(lineDiff(before.join("\n"), after.join("\n")))).toEqual([
    ["1/ --- prices", "/1 +++ prices", "/2 +new", "2/3  a", "3/4  b", "4/5  c"],
    ["8/9  g", "9/10  h", "10/11  i", "11/ -last", "/12 +end"],
  ]);
  // The patch of a deleted file has no hunk headers.
  expect(drawn("--- old comment\n-select 1;")).toEqual([["1/ --- old comment", "2/ -select 1;"]]);
});

test("omits the file headers of a unified diff, and uses its line numbers", () => {
  const file = (name: string) => `Index: ${name}\n${"=".repeat(67)}\n--- ${name}\n+++ ${name}\n`;
  // Three old and three new lines are announced. The empty line counts as context, 12/14, and uses
  // up both counts, so the blank line and file headers that follow are skipped.
  const first = "@@ -10,3 +12,3 @@ function a()\n x\n--- gone\n+++ come\n\n\\ No newline at end of file\n";
  const second = "@@ -1 +1,2 @@\n-a\n+b\n+c\n";
  expect(drawn(`${file("a.lua")}${first}\n${file("a.lua")}${second}`)).toEqual([
    ["/ @@ -10,3 +12,3 @@ function a()", "10/12  x", "11/ --- gone", "/13 +++ come", "12/14", "/ \\ No newline at end of file"],
    ["/ @@ -1 +1,2 @@", "1/ -a", "/1 +b", "/2 +c"],
  ]);
});

test.each([
  ["(no changes)", [["1/1 (no changes)"]]],
  ["@@ line 3 @@\n@@ line 9 @@\n a", [["9/9  a"]]],
])("%j", (patch, hunks) => expect(drawn(patch)).toEqual(hunks));
