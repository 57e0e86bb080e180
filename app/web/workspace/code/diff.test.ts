import { EditorState, Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { buildDiffModel, type CharChange, type DiffModel, forEachChangedSpan } from "./diff-model.ts";
import { Comparison } from "./line-changes.ts";

const textOf = (text: string) => Text.of(text.split("\n"));
function diff(original: string | null, modified: string | null): DiffModel {
  const lineChanges = new Comparison().lineChanges(textOf(original ?? ""), textOf(modified ?? ""), null);
  const has = { hasOriginal: original !== null, hasModified: modified !== null };
  return buildDiffModel({ original: original ?? "", modified: modified ?? "", ...has, lineChanges });
}
/** A run as "-3+2": how many lines go and come, with "~" where they are one and the same in another form. */
const summary = ({ status, deletions, additions, changes }: DiffModel) => [
  status,
  -deletions,
  additions,
  changes.map((run) => `${run.pairedModifiedLines.size ? "~" : ""}-${run.originalCount}+${run.modifiedCount}`).join(" "),
];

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

test("a line that moved in is marked where it did, and lines stay paired at three tenths", () => {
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

test("a change over several lines covers each to its end", () => {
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

test("comparing only what was edited finds what comparing all of it does", () => {
  const original = textOf(Array.from({ length: 400 }, (_, at) => `line ${at} of the text`).join("\n"));
  const comparison = new Comparison();
  let modified = original;
  comparison.lineChanges(original, modified, null);
  for (const [from, to, insert] of [
    [5000, 5010, "x"],
    [20, 20, "new\nlines\n"],
    [5100, 5400, ""],
    [20, 30, ""],
  ] as const) {
    const state = EditorState.create({ doc: modified });
    const { changes, newDoc } = state.update({ changes: { from, to, insert } });
    modified = newDoc;
    const found = comparison.lineChanges(original, modified, changes);
    expect(found.length).toBeGreaterThan(0);
    expect(found).toEqual(new Comparison().lineChanges(original, modified, null));
  }
});
