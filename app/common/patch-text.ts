/** A line of a diff with its prefix, and its line numbers in the old and the new file. */
export type PatchRow = { text: string; oldLine?: number; newLine?: number };

const LINE_HEADER = /^@@ line (\d+) @@$/;
const RANGE_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/**
 * Parses a diff into hunks: either the output of `lineDiff` ("@@ line 12 @@", old line numbers) or a unified diff. File headers are
 * recognised only outside hunks: inside, "--- " can be a removed comment.
 */
export function parsePatchText(patch: string): PatchRow[][] {
  const unified = /^@@ -\d/m.test(patch);
  const hunks: PatchRow[][] = [];
  let hunk: PatchRow[] = [];
  let oldLine = 1;
  let newLine = 1;
  /** Remaining lines of the current hunk in a unified diff. */
  let left = { before: 0, after: 0 };

  function begin(first: PatchRow[] = []) {
    if (hunk.length) hunks.push(hunk);
    hunk = first;
  }

  for (const text of patch.split("\n")) {
    const isHeader = text.startsWith("@@");
    const line = isHeader && LINE_HEADER.exec(text);
    const range = isHeader && RANGE_HEADER.exec(text);
    if (line) {
      begin();
      // Earlier hunks have shifted the line numbers of the new text.
      newLine += Number(line[1]) - oldLine;
      oldLine = Number(line[1]);
    } else if (range) {
      begin([{ text }]);
      const [, oldStart, before = "1", newStart, after = "1"] = range;
      oldLine = Number(oldStart);
      newLine = Number(newStart);
      left = { before: Number(before), after: Number(after) };
    } else if (text.startsWith("\\")) {
      // "\ No newline at end of file" isn't a line of the file.
      hunk.push({ text });
    } else if (unified ? left.before + left.after <= 0 : /^(diff --git|index) /.test(text)) {
    } else if (text.startsWith("-")) {
      hunk.push({ text, oldLine: oldLine++ });
      left.before--;
    } else if (text.startsWith("+")) {
      hunk.push({ text, newLine: newLine++ });
      left.after--;
    } else {
      hunk.push({ text, oldLine: oldLine++, newLine: newLine++ });
      left.before--;
      left.after--;
    }
  }
  begin();
  return hunks;
}
