/** Model of a rendered diff, built from the changed ranges: highlighted lines, deleted lines, and pairs of old and new lines. */

/** Line numbers start at 1. If a side has no lines in the change, its end is 0 and its start is the line before. */
export type LineChange = {
  originalStartLineNumber: number;
  originalEndLineNumber: number;
  modifiedStartLineNumber: number;
  modifiedEndLineNumber: number;
  charChanges?: readonly CharChange[];
};
/** Columns start at 1, end columns are exclusive. Line 0 means that the side has no text in the range. */
export type CharChange = {
  originalStartLineNumber: number;
  originalStartColumn: number;
  originalEndLineNumber: number;
  originalEndColumn: number;
  modifiedStartLineNumber: number;
  modifiedStartColumn: number;
  modifiedEndLineNumber: number;
  modifiedEndColumn: number;
};
export type Side = "original" | "modified";
export type ColumnSpan = { startCol: number; endCol: number };

export type DiffRun = {
  /** Identifies the run within its file while the texts are unchanged. */
  key: string;
  /** First modified line. For a pure deletion, the line after the deleted lines. */
  modifiedStart: number;
  modifiedCount: number;
  originalStart: number;
  originalCount: number;
  deletedText: readonly string[];
  charChanges: readonly CharChange[];
  /** Lines that were modified, rather than added or deleted. */
  pairedModifiedLines: ReadonlySet<number>;
  pairedOriginalLines: ReadonlySet<number>;
  whitespaceModifiedRanges: ReadonlyMap<number, readonly ColumnSpan[]>;
  whitespaceOriginalRanges: ReadonlyMap<number, readonly ColumnSpan[]>;
};
export type DiffModel = {
  status: "Added" | "Deleted" | "Modified" | "Unchanged";
  additions: number;
  deletions: number;
  changes: readonly DiffRun[];
};

/** Minimum share of unchanged characters for two lines to count as a modified line instead of a deletion and an addition. */
const SIMILARITY_MIN = 0.3;
/**
 * Spreading this object copies references, so runs without pairs share these sets and maps. Adding
 * to one of them would change other runs too.
 */
const UNPAIRED = {
  charChanges: [],
  pairedModifiedLines: new Set<number>(),
  pairedOriginalLines: new Set<number>(),
  whitespaceModifiedRanges: new Map<number, ColumnSpan[]>(),
  whitespaceOriginalRanges: new Map<number, ColumnSpan[]>(),
};

const isSpace = (code: number) => code === 32 || (code >= 9 && code <= 13);
/**
 * Counts UTF-16 units that aren't white space. `to` is exclusive and limited to the text length,
 * because `charCodeAt` gives NaN beyond the end, which `isSpace` rejects and the loop would count.
 */
function countInk(text: string, from = 0, to = text.length): number {
  let count = 0;
  for (let at = from; at < Math.min(to, text.length); at++) if (!isSpace(text.charCodeAt(at))) count++;
  return count;
}
/**
 * A line of nothing but white space has its full length as indentation. A tab counts as one, like
 * a space.
 */
function indentOf(text: string): number {
  let at = 0;
  while (at < text.length && isSpace(text.charCodeAt(at))) at++;
  return at;
}

/** Splits text into lines like the editors do. */
export const splitLines = (text: string): string[] => (text === "" ? [] : text.split(/\r?\n/));

type Texts = {
  original: string;
  modified: string;
  hasOriginal: boolean;
  hasModified: boolean;
  /** Null or undefined until computed. */
  lineChanges?: readonly LineChange[] | null;
};

/**
 * Settles added and deleted files first, as these don't need `lineChanges`. With both sides
 * present, null and an empty list both give "Unchanged", so the model doesn't tell whether the
 * comparison is still to come. An added file has a count of additions but no runs.
 */
export function buildDiffModel({ original, modified, hasOriginal, hasModified, lineChanges }: Texts): DiffModel {
  const unchanged: DiffModel = { status: "Unchanged", additions: 0, deletions: 0, changes: [] };
  if (!hasOriginal && hasModified) return { ...unchanged, status: "Added", additions: splitLines(modified).length };
  if (hasOriginal && !hasModified) {
    const lines = splitLines(original);
    const whole = { modifiedStart: 1, modifiedCount: 0, originalStart: 1, originalCount: lines.length, deletedText: lines };
    const changes = lines.length ? [{ ...UNPAIRED, ...whole, key: "deleted" }] : [];
    return { ...unchanged, status: "Deleted", deletions: lines.length, changes };
  }
  if (!lineChanges?.length) return unchanged;
  const before = splitLines(original);
  const after = splitLines(modified);
  const changes = lineChanges.flatMap((change, at) => splitLineChange(change, at, before, after));
  const additions = changes.reduce((sum, run) => sum + run.modifiedCount, 0);
  const deletions = changes.reduce((sum, run) => sum + run.originalCount, 0);
  return { status: additions || deletions ? "Modified" : "Unchanged", additions, deletions, changes };
}

/**
 * Both ends are inclusive, so 5 to 7 gives 3. An end of 0 marks a side without lines.
 */
const countOf = (start: number, end: number) => (start === 0 || end === 0 || end < start ? 0 : end - start + 1);
const linesFrom = (lines: readonly string[], start: number, count: number) =>
  Array.from({ length: count }, (_, at) => lines[start - 1 + at] ?? "");

function splitLineChange(change: LineChange, at: number, before: readonly string[], after: readonly string[]): DiffRun[] {
  const { originalStartLineNumber: originalStart, modifiedStartLineNumber: modifiedStart, charChanges = [] } = change;
  const originalCount = countOf(originalStart, change.originalEndLineNumber);
  const modifiedCount = countOf(modifiedStart, change.modifiedEndLineNumber);
  const deletedText = linesFrom(before, originalStart, originalCount);
  // The index keeps keys distinct within the file. Since the key contains line numbers, adding a
  // line further up gives an otherwise unchanged run another key.
  const key = [modifiedStart, originalStart, change.modifiedEndLineNumber, change.originalEndLineNumber, at].join("-");
  const whole = { ...UNPAIRED, key, modifiedStart, modifiedCount, originalStart, originalCount, deletedText, charChanges };
  if (!originalCount || !modifiedCount) {
    return [
      {
        ...whole,
        modifiedStart: modifiedCount ? modifiedStart : modifiedStart + 1,
        originalStart: originalCount ? originalStart : originalStart + 1,
      },
    ];
  }
  const addedText = linesFrom(after, modifiedStart, modifiedCount);
  // Without character changes there is nothing to measure, so the lines count as similar.
  // Otherwise both sides must reach the minimum: a short line kept inside a much longer new one
  // can pass on the original side and still fail on the modified side.
  const isSimilar =
    !charChanges.length ||
    (unchangedShare(charChanges, "original", originalStart, deletedText) >= SIMILARITY_MIN &&
      unchangedShare(charChanges, "modified", modifiedStart, addedText) >= SIMILARITY_MIN);
  if (isSimilar) return [{ ...whole, ...pairs(whole), ...indentRanges(whole, addedText) }];
  const removed = { ...whole, key: `${key}-d`, modifiedCount: 0, charChanges: [] };
  const added = { originalStart: originalStart + originalCount, originalCount: 0, deletedText: [] };
  return [removed, { ...whole, ...added, key: `${key}-a`, charChanges: [] }];
}

function pairs({ charChanges, modifiedStart, modifiedCount, originalStart, originalCount }: DiffRun) {
  const pairedModifiedLines = new Set<number>();
  const pairedOriginalLines = new Set<number>();
  for (const change of charChanges) {
    if (!change.originalStartLineNumber || !change.modifiedStartLineNumber) continue;
    for (let line = change.modifiedStartLineNumber; line <= change.modifiedEndLineNumber; line++) pairedModifiedLines.add(line);
    for (let line = change.originalStartLineNumber; line <= change.originalEndLineNumber; line++) pairedOriginalLines.add(line);
  }
  // Falls back to position if the character changes gave no pair, for example when text was only
  // inserted. With three old lines and two new ones, the first two of each are paired and the
  // third old line stays a deletion.
  if (!pairedModifiedLines.size) {
    for (let at = 0; at < Math.min(modifiedCount, originalCount); at++) {
      pairedModifiedLines.add(modifiedStart + at);
      pairedOriginalLines.add(originalStart + at);
    }
  }
  return { pairedModifiedLines, pairedOriginalLines };
}

const rangeOf = (change: CharChange, side: Side) =>
  side === "original"
    ? {
        start: change.originalStartLineNumber,
        startCol: change.originalStartColumn,
        end: change.originalEndLineNumber,
        endCol: change.originalEndColumn,
      }
    : {
        start: change.modifiedStartLineNumber,
        startCol: change.modifiedStartColumn,
        end: change.modifiedEndLineNumber,
        endCol: change.modifiedEndColumn,
      };

/** Returns the share of unchanged characters in these lines, from 0 to 1, without white space. */
function unchangedShare(changes: readonly CharChange[], side: Side, first: number, lines: readonly string[]): number {
  const total = lines.reduce((sum, line) => sum + countInk(line), 0);
  // Blank lines count as unchanged, which also avoids a division by zero.
  if (!total) return 1;
  let changed = 0;
  for (const change of changes) {
    const { start, startCol, end, endCol } = rangeOf(change, side);
    if (!start || !end) continue;
    for (let line = Math.max(start, first); line <= Math.min(end, first + lines.length - 1); line++) {
      // Subtracting 1 turns columns into indexes. Just the first and last line of a change are
      // cut, and `undefined` lets `countInk` run to the end of the line. A change from column 1 to
      // 8 in "abcdefghij" counts 7 characters, which leaves a share of 3 / 10.
      changed += countInk(lines[line - first]!, line === start ? startCol - 1 : 0, line === end ? endCol - 1 : undefined);
    }
  }
  // Overlapping changes would count a character twice, so the difference is kept from going below
  // 0.
  return Math.max(0, total - changed) / total;
}

/** Ranges where only the indentation changed. */
function indentRanges({ modifiedStart, originalStart, deletedText }: DiffRun, addedText: readonly string[]) {
  const whitespaceModifiedRanges = new Map<number, ColumnSpan[]>();
  const whitespaceOriginalRanges = new Map<number, ColumnSpan[]>();
  // Compares lines at the same offset, independently of `pairs`. Surplus lines of the longer side
  // get no range.
  for (let at = 0; at < Math.min(addedText.length, deletedText.length); at++) {
    const [now, before] = [indentOf(addedText[at]!), indentOf(deletedText[at]!)];
    // Marks the extra columns on the side that has them: growing from 2 to 4 gives the span 3 to
    // 5, which covers columns 3 and 4.
    if (now > before) whitespaceModifiedRanges.set(modifiedStart + at, [{ startCol: before + 1, endCol: now + 1 }]);
    if (before > now) whitespaceOriginalRanges.set(originalStart + at, [{ startCol: now + 1, endCol: before + 1 }]);
  }
  return { whitespaceModifiedRanges, whitespaceOriginalRanges };
}

/** Calls `visit` for each line of the change on this side. An infinite end column means the end of the line. */
export function forEachChangedSpan(
  change: CharChange,
  side: Side,
  visit: (line: number, startCol: number, endCol: number) => void,
) {
  const { start, startCol, end, endCol } = rangeOf(change, side);
  if (!start || !end || end < start) return;
  if (start === end) {
    if (startCol < endCol) visit(start, startCol, endCol);
    return;
  }
  visit(start, startCol, Number.POSITIVE_INFINITY);
  for (let line = start + 1; line < end; line++) visit(line, 1, Number.POSITIVE_INFINITY);
  // The end column is exclusive, so an end column of 1 takes nothing from the last line.
  if (endCol > 1) visit(end, 1, endCol);
}
