/*
 * Checks the exact text of short diffs, then the limit of 1,000 changed lines on large inputs. The
 * limit is implemented twice: `compareLines` applies it to two texts, and `truncatePatch` to a
 * finished unified diff. In both, the counts must cover all changes, also those left out of the
 * text.
 */
import { expect, test } from "vitest";
import { compareLines, lineDiff, truncatePatch } from "./line-diff.ts";
import { parsePatchText } from "./patch-text.ts";

/**
 * `changed` holds line numbers from 1: `numbered(3, [2])` gives the lines "1", "new 2" and "3".
 */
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
  // One change of 140,000 lines gets half of the limit for each version: 500 removed and 500
  // added.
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

test("a few changed rows of a long table are found, even if no row is unique", () => {
  // 7919 and 5,000 have no common factor, so each of the 5,000 names occurs four times.
  const rows = Array.from({ length: 20_000 }, (_, n) => `Boat ${(n * 7919) % 5_000}`);
  const now = rows.map((row, n) => (n % 4_000 === 2_000 ? "Boat 1" : row));
  expect(compareLines(rows.join("\n"), now.join("\n"))).toMatchObject({ additions: 5, deletions: 5 });
});

test("a unified diff is truncated after 1,000 changed lines, with the beginning of both versions", () => {
  const shortened = (changes: string[], before: number, after: number) => {
    // The 2 in the heading counts the unchanged first and last rows.
    const lines = [`@@ -1,${before + 2} +1,${after + 2} @@`, " first", ...changes, " last"];
    const { text, ...counts } = truncatePatch(`--- a.csv\n+++ a.csv\n${lines.join("\n")}\n`);
    expect(counts).toEqual({ additions: after, deletions: before });
    // The page shows these rows, each with its line number.
    return parsePatchText(text)
      .flat()
      .map(({ text, oldLine, newLine }) => `${newLine ?? oldLine} ${text}`);
  };
  const rows = (mark: string, count: number) => Array.from({ length: count }, (_, n) => `${mark}${n + 1}`);

  const eachRow = shortened(
    rows("-", 70_000).flatMap((row, n) => [row, `+new ${n + 1}`]),
    70_000,
    70_000,
  );
  expect(eachRow).toHaveLength(1_003);
  expect(eachRow.slice(-3)).toEqual(["501 -500", "501 +new 500", "502 (139,000 more changed lines)"]);

  // The removed rows after the 500th are skipped, not the end of the output, so that the added
  // ones still appear.
  const rewritten = shortened([...rows("-", 2_000), ...rows("+", 3_000)], 2_000, 3_000);
  expect(rewritten).toEqual(expect.arrayContaining(["501 -500", "501 +500"]));
  expect(rewritten.at(-1)).toBe("502 (4,000 more changed lines)");

  // Without removed lines, the added ones may use the whole limit. Exactly 1,000 returns the patch
  // unchanged, with its last row.
  expect(shortened(rows("+", 1_001), 0, 1_001).slice(-2)).toEqual(["1001 +1000", "1002 (1 more changed line)"]);
  expect(shortened(rows("+", 1_000), 0, 1_000).at(-1)).toBe("1002  last");
});
