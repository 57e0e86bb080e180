import { expect, test } from "vitest";
import { lineDiff } from "./line-diff.ts";

const numbered = (count: number, changed: number[] = []) =>
  Array.from({ length: count }, (_, n) => (changed.includes(n + 1) ? `new ${n + 1}` : `${n + 1}`)).join("\n");

test.each([
  ["the same text", "a\nb", "a\nb", "(no changes)"],
  ["a new file", null, "x\ny", "@@ line 1 @@\n+x\n+y"],
  ["a new file of one line", null, "x\n", "@@ line 1 @@\n+x"],
  ["a changed line", "a\nb\nc", "a\nB\nc", "@@ line 1 @@\n a\n-b\n+B\n c"],
  ["a line added before the final line break", "a\n", "a\nb\n", "@@ line 1 @@\n a\n+b\n "],
  ["a line repeated at the end", "x", "x\nx", "@@ line 1 @@\n x\n+x"],
  ["a moved line", "a\nb\nc", "b\nc\na", "@@ line 1 @@\n-a\n b\n c\n+a"],
  ["line ends", "a\r\nb", "a\nb", "@@ line 1 @@\n-a\r\n+a\n b"],
])("%s", (_name, before, after, diff) => expect(lineDiff(before, after)).toBe(diff));

test("changes with up to six unchanged lines between them share a hunk", () => {
  const hunks = (second: number) => lineDiff(numbered(20), numbered(20, [5, second])).match(/^@@.*/gm);
  expect(hunks(12)).toEqual(["@@ line 2 @@"]);
  expect(hunks(13)).toEqual(["@@ line 2 @@", "@@ line 10 @@"]);
});

test("returns a single line for texts that are too large", () => {
  expect(lineDiff(numbered(2001), numbered(2000))).toBe("(2001 lines → 2000 lines; too large to show line by line)");
  expect(lineDiff(numbered(2000), numbered(2000, [2000]))).toContain("-2000\n+new 2000");
});
