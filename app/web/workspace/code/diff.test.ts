/*
 * Checks the diff model mainly through the real line comparison, so these expectations cover both
 * modules together. Hand-made changes are used where exact columns matter, for the similarity
 * limit and for spans over several lines. The last test compares no fixed results but rebuilds the
 * modified text from the runs.
 */
import { expect, test } from "vitest";
import { buildDiffModel, type CharChange, type DiffModel, forEachChangedSpan, splitLines } from "./diff-model.ts";
import { Comparison } from "./line-changes.ts";

/**
 * Null stands for a file that doesn't exist on that side, unlike "", which is an empty file.
 */
function diff(original: string | null, modified: string | null): DiffModel {
  const lineChanges = new Comparison().lineChanges(original ?? "", modified ?? "");
  const has = { hasOriginal: original !== null, hasModified: modified !== null };
  return buildDiffModel({ original: original ?? "", modified: modified ?? "", ...has, lineChanges });
}
/** Describes a run as "-3+2": numbers of deleted and added lines, with a leading "~" if lines are paired as modified. */
const summary = ({ status, deletions, additions, changes }: DiffModel) => [
  status,
  -deletions,
  additions,
  changes.map((run) => `${run.pairedModifiedLines.size ? "~" : ""}-${run.originalCount}+${run.modifiedCount}`).join(" "),
];

// `summary` negates the deletions, so none gives -0. `toEqual` tells -0 from 0, which is why the
// rows without deletions must say -0.
test.each<[string, string | null, string | null, ReturnType<typeof summary>]>([
  ["the same text", "a\nb\n", "a\nb\n", ["Unchanged", -0, 0, ""]],
  ["a new file, whose last line is empty", null, "a\nb\n", ["Added", -0, 3, ""]],
  ["a deleted file", "a\nb", null, ["Deleted", -2, 0, "-2+0"]],
  ["a deleted file without text", "", null, ["Deleted", -0, 0, ""]],
  ["a line that came in between", "a\nb\n", "a\nnew\nb\n", ["Modified", -0, 1, "-0+1"]],
  ["a line that went", "a\nold\nb\n", "a\nb\n", ["Modified", -1, 0, "-1+0"]],
  ["a line at the end of a text without a last line end", "a\nb", "a\nb\nc", ["Modified", -0, 1, "-0+1"]],
  ["the first text of an empty file", "", "a\nb", ["Modified", -0, 2, "-0+2"]],
  ["a word of a line", "const full = 1;\n", "const free = 1;\n", ["Modified", -1, 1, "~-1+1"]],
  ["words that came into a line", "call(first);\n", "call(first, second);\n", ["Modified", -1, 1, "~-1+1"]],
  ["another line altogether", "a\nqwertyuiop\nb\n", "a\n1234567890\nb\n", ["Modified", -1, 1, "-1+0 -0+1"]],
])("%s", (_what, original, modified, expected) => {
  expect(summary(diff(original, modified))).toEqual(expected);
});

test("changed indentation is highlighted, and lines with 30 % unchanged characters stay paired", () => {
  const [run] = diff("if (a)\n  go();\n", "if (a)\n    go();\n").changes;
  expect(run!.whitespaceModifiedRanges).toEqual(new Map([[2, [{ startCol: 3, endCol: 5 }]]]));

  const line = { originalStartLineNumber: 1, originalEndLineNumber: 1, modifiedStartLineNumber: 1, modifiedEndLineNumber: 1 };
  const first = (endColumn: number): CharChange => ({
    ...line,
    originalStartColumn: 1,
    originalEndColumn: endColumn,
    modifiedStartColumn: 1,
    modifiedEndColumn: endColumn,
  });
  // Both texts have ten characters. With 7 changed, the share is 0.3 and just reaches the minimum,
  // so one run remains. With 8 changed it is 0.2, and the run splits into a deletion and an
  // addition.
  const runs = (changed: number) =>
    buildDiffModel({
      original: "abcdefghij",
      modified: "ABCDEFGhij",
      hasOriginal: true,
      hasModified: true,
      lineChanges: [{ ...line, charChanges: [first(changed + 1)] }],
    }).changes.map(({ key }) => key);
  expect([runs(7), runs(8)]).toEqual([["1-1-1-1-0"], ["1-1-1-1-0-d", "1-1-1-1-0-a"]]);
});

test("a change over several lines includes each line to its end", () => {
  const spans: number[][] = [];
  const at = { originalStartLineNumber: 0, originalStartColumn: 0, originalEndLineNumber: 0, originalEndColumn: 0 };
  const change = { ...at, modifiedStartLineNumber: 2, modifiedStartColumn: 4, modifiedEndLineNumber: 4, modifiedEndColumn: 1 };
  forEachChangedSpan(change, "modified", (...span) => spans.push(span));
  forEachChangedSpan(change, "original", (...span) => spans.push(span));
  expect(spans).toEqual([
    [2, 4, Number.POSITIVE_INFINITY],
    [3, 1, Number.POSITIVE_INFINITY],
  ]);
});

test("many small changes of a long text are each found", () => {
  const lines = Array.from({ length: 10_000 }, (_, at) => `const value${at} = compute(index, ${at});`);
  // Edits the lines at indexes 0, 50, 100 and so on, which makes 200 of 10,000. Unchanged lines
  // between them keep the runs apart.
  const edited = lines.map((line, at) => (at % 50 ? line : line.replace("compute", "count"))).join("\n");
  const { status, additions, changes } = diff(lines.join("\n"), edited);
  expect([status, additions, changes.length]).toEqual(["Modified", 200, 200]);
  expect(
    changes.every(({ charChanges, pairedModifiedLines }) => charChanges.length === 1 && pairedModifiedLines.size === 1),
  ).toBe(true);
});

test("for random texts, applying the line changes to the original gives the modified text", () => {
  // The fixed seed gives the same texts in each test run, so a failure can be repeated. The
  // products stay below 2^53 and are therefore exact.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  // Few different lines mean many repeated ones, so that the comparison often has several possible
  // matches. A length of 0 gives an empty text.
  const randomText = () =>
    Array.from({ length: random(25) }, () => ["", "}", "a", "b", `${random(9)} things`][random(5)]).join("\n");
  for (let round = 0; round < 2_000; round++) {
    const [original, modified] = [randomText(), randomText()];
    const [lines, wanted] = [splitLines(original), splitLines(modified)];
    const { changes } = diff(original, modified);
    // Runs are applied from the last to the first, because a splice shifts the lines after it and
    // would invalidate the original line numbers of later runs. `splice` returns the removed
    // lines, so `deletedText` is checked as well.
    for (const run of [...changes].reverse()) {
      const added = wanted.slice(run.modifiedStart - 1, run.modifiedStart - 1 + run.modifiedCount);
      expect(lines.splice(run.originalStart - 1, run.originalCount, ...added)).toEqual(run.deletedText);
    }
    expect(lines).toEqual(wanted);
  }
});
