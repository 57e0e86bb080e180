/*
 * Checks three things: how invisible characters become names, which carriage returns drop out of
 * diff rows, and which words of a changed line are marked. The `seen` helper flattens the result
 * of `visibleLines` to one entry per line, a number for a run of empty lines and a string
 * otherwise. The other tests also join their results into strings, so each expectation reads like
 * the displayed text.
 */
import { expect, test } from "vitest";
import { parsePatchText } from "../../common/patch-text.ts";
import { changedParts, hideUnchangedLineEndings, type Reading, visibleLines, visiblePieces } from "./invisible-characters.ts";

/** Returns one string per line, with named invisible characters in brackets. */
const seen = (text: string, reading: Reading = "code") =>
  visibleLines(text, reading).map((line) =>
    "empty" in line ? line.empty : line.pieces.map((piece) => (piece.unseen ? `[${piece.text}]` : piece.text)).join(""),
  );

// Rows without a third value use the "code" reading. Twelve lines of a space and a tab count as
// empty and collapse into the number 12. Of 30 stacked accents, the first 4 stay and the other 26
// are named as one run.
test.each<[string, (string | number)[], Reading?]>([
  ["npm test\n", ["npm test"]],
  [`ls${"\n \t".repeat(12)}\nrm -r ~`, ["ls", 12, "rm -r ~"]],
  ["\n\nrm a", [2, "rm a"]],
  // A shell treats all of these characters as parts of a file name.
  ["rm -r ~/Backups\u00a02025", ["rm -r ~/Backups[no-break space]2025"]],
  [`a${"\u200b".repeat(40)}b`, ["a[40 × zero-width space]b"]],
  ["rm \u202egpj.exe", ["rm [right-to-left override]gpj.exe"]],
  ["ls\r rm a", ["ls[carriage return] rm a"]],
  ["a\u{e0041}\u2800", ["a[unseen character U+E0041][unseen character U+2800]"]],
  ["ls \ud800", ["ls [unseen character U+D800]"]],
  [`rm a\necho e${"\u0301".repeat(30)}`, ["rm a", "echo e\u0301\u0301\u0301\u0301[26 × mark]"]],
  // CRLF line endings, and a single CRLF in a file with LF.
  ["a\r\n\r\nb\r\n", ["a", 1, "b"]],
  ["a\r\nb\nc", ["a[carriage return]", "b", "c"]],
  // Visible characters stay unchanged.
  ["echo 👩‍👩‍👧 ❤️ 1️⃣ می‌روم é", ["echo 👩‍👩‍👧 ❤️ 1️⃣ می‌روم é"]],
  ["It costs 40\u00a0€\u200b.", ["It costs 40\u00a0€[zero-width space]."], "words"],
])("%j is shown with visible names for invisible characters", (text, lines, reading) =>
  expect(seen(text, reading)).toEqual(lines),
);

test("words may contain line breaks, names in code may not", () => {
  expect(visiblePieces("One\r\nTwo\n\n3", "words").some((piece) => piece.unseen)).toBe(false);
  // Index 1 is the piece between "a" and "b". A line feed has no entry in the table of names, so
  // its code is shown.
  expect(visiblePieces("a\nb", "code")[1]).toEqual({ text: "unseen character U+000A", unseen: true });
});

// A "|" stands for a line break in the patch and in the expected rows, which keeps "\r" the only
// line ending character to look at.
test.each([
  ["a changed line of a CRLF file", " a\r|-b\r|+c\r| </html>", " a|-b|+c| </html>"],
  ["a new line in a CRLF file", " a\r|+b\r| c\r", " a|+b| c"],
  ["a new file", "+a\r|+b\r", "+a|+b"],
  [
    "a last line without a line ending",
    " a\r|-b\r|-c|\\ No newline|+d\r|+e|\\ No newline",
    " a|-b|-c|\\ No newline|+d|+e|\\ No newline",
  ],
  ["a line that changes from CRLF to LF", " a\r|-b\r|+b", " a|-b\r|+b"],
  ["a CRLF line in an LF file", " a|+b\r| c", " a|+b\r| c"],
])("hides unchanged line endings: %s", (_what, patch, shown) => {
  const rows = hideUnchangedLineEndings(parsePatchText(`@@ line 1 @@\n${patch.replaceAll("|", "\n")}`)).flat();
  expect(rows.map(({ text }) => text).join("|")).toBe(shown);
});

test("the differing words of a changed line are highlighted", () => {
  const marked = (before: string, after: string) => {
    const parts = changedParts(before, after);
    return (
      parts && [parts.before, parts.after].map((line) => line.map(({ text, changed }) => (changed ? `<${text}>` : text)).join(""))
    );
  };
  // The shared words have 17 characters without spaces. Three times that is 51, at least the 29 of
  // the longer line, so the parts are returned.
  expect(marked("The price is €42 until March.", "The price is €46 until June.")).toEqual([
    "The price is €<42> until <March>.",
    "The price is €<46> until <June>.",
  ]);
  // No word is shared, and spaces don't count, so 0 is below the 14 characters of the longer line.
  expect(marked("a b c", "Something else")).toBeNull();
});
