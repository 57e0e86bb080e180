import { expect, test } from "vitest";
import { compareLines, lineDiff } from "./line-diff.ts";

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

test("a change in a long text is shown, and of many changes the first 1,000 lines", () => {
  expect(lineDiff(numbered(70_000), numbered(70_000, [60_000]))).toContain("-60000\n+new 60000");

  const all = Array.from({ length: 70_000 }, (_, n) => n + 1);
  const { text, additions, deletions } = compareLines(numbered(70_000), numbered(70_000, all));
  expect([additions, deletions]).toEqual([70_000, 70_000]);
  const lines = text.split("\n");
  expect(lines.filter((line) => /^[-+]/.test(line))).toHaveLength(1_000);
  expect(lines).toEqual(expect.arrayContaining(["-500", "+new 500"]));
  expect(lines.at(-1)).toBe("(139,000 more changed lines)");

  const odd = all.filter((line) => line % 2);
  expect(lineDiff(numbered(70_000), numbered(70_000, odd)).split("\n").slice(-3)).toEqual([
    "-999",
    "+new 999",
    "(69,000 more changed lines)",
  ]);
});
