/*
 * Checks that `windowsLines` keeps CR and LF together when text is typed, pasted or deleted, when
 * the cursor moves and when Enter is pressed. The tests apply transactions to an `EditorState`
 * without a view, so they cover the filters and the indentation but not the atomic ranges.
 */
import { insertNewlineAndIndent } from "@codemirror/commands";
import { EditorState, type TransactionSpec } from "@codemirror/state";
import { expect, test } from "vitest";
import { windowsLines } from "./crlf-lines.ts";

/**
 * With "\n" as separator, each "\r" stays in the text and counts as a character. Offset 3 is
 * before the first CR, 4 is between CR and LF, and 5 starts "two". The second line end takes up 8
 * and 9.
 */
const state = EditorState.create({
  doc: "one\r\ntwo\r\nthree",
  extensions: [EditorState.lineSeparator.of("\n"), windowsLines],
});

test.each<[string, TransactionSpec, string]>([
  ["typed behind the end", { changes: { from: 4, insert: "!" } }, "one!\r\ntwo\r\nthree"],
  ["a new line", { changes: { from: 3, insert: "\nnew" } }, "one\r\nnew\r\ntwo\r\nthree"],
  ["several pasted lines", { changes: { from: 5, insert: "a\nb\n" } }, "one\r\na\r\nb\r\ntwo\r\nthree"],
  ["half of an end deleted", { changes: { from: 4, to: 5 } }, "onetwo\r\nthree"],
  ["a line deleted with its end", { changes: { from: 5, to: 10 } }, "one\r\nthree"],
  ["the last end deleted", { changes: { from: 8, to: 10 } }, "one\r\ntwothree"],
  [
    "two places at once",
    {
      changes: [
        { from: 0, insert: "\n" },
        { from: 10, insert: "\n" },
      ],
    },
    "\r\none\r\ntwo\r\n\r\nthree",
  ],
])("%s leaves whole line ends", (_what, edit, expected) => {
  expect(state.update(edit).state.sliceDoc()).toBe(expected);
});

test("the cursor is never between CR and LF", () => {
  expect(state.update({ selection: { anchor: 0, head: 4 } }).state.selection.main.head).toBe(3);
  const typed = state.update({ changes: { from: 3, insert: "!" }, selection: { anchor: 4 } }).state;
  expect([typed.sliceDoc(0, 6), typed.selection.main.head]).toEqual(["one!\r\n", 4]);
});

test("Enter inserts CR and LF as one change, which concurrent edits can't split", () => {
  const written: unknown[] = [];
  const at = state.update({ selection: { anchor: 3 } }).state;
  insertNewlineAndIndent({
    state: at,
    // Records the transaction instead of applying it.
    dispatch({ changes, newSelection, newDoc }) {
      changes.iterChanges((from, to, _from, _to, text) => void written.push([from, to, text.sliceString(0, undefined, "\n")]));
      written.push(newDoc.sliceString(0, newSelection.main.head, "\n"));
    },
  });
  expect(written).toEqual([[3, 3, "\r\n"], "one\r\n"]);

  // An empty line isn't indented by the previous line or by its own "\r".
  let next = EditorState.create({
    doc: "  a\r\n",
    selection: { anchor: 3 },
    extensions: [EditorState.lineSeparator.of("\n"), windowsLines],
  });
  const dispatch = ({ state: after }: { state: EditorState }) => {
    next = after;
  };
  // Each Enter clears the indentation of the blank line it leaves, so just the last one keeps its
  // two spaces.
  for (let times = 0; times < 3; times++) insertNewlineAndIndent({ state: next, dispatch });
  expect(next.sliceDoc()).toBe("  a\r\n\r\n\r\n  \r\n");
});
