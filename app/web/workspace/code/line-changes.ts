import { presentableDiff } from "@codemirror/merge";
import { type ChangedLines, COMPARE_LIMITS, changedLines } from "../../../common/changed-lines.ts";
import { type CharChange, type LineChange, splitLines } from "./diff-model.ts";

const LONGEST_COMPARED_BY_WORDS = 20_000;
/** Two changes are merged if the lines between them have fewer characters than this, and one of them is long. */
const HARDLY_A_LINE = 4;
const LONGER = 5;

/** Changed words within the changed lines, as character ranges. */
type Words = readonly { fromA: number; toA: number; fromB: number; toB: number }[];

/** Compares two texts, first by lines and then by words within changed lines. Caches the word comparison for the next call. */
export class Comparison {
  #words = new Map<string, Words>();

  lineChanges(original: string, modified: string): LineChange[] {
    const before = splitLines(original);
    const after = splitLines(modified);
    const known = this.#words;
    this.#words = new Map();
    return joined(changedLines(before, after), after).map((range) => {
      const [a, b] = [before.slice(range.a, range.aEnd), after.slice(range.b, range.bEnd)];
      const key = `${a.join("\n")}\0${b.join("\n")}`;
      const words = known.get(key) ?? changedWords(a.join("\n"), b.join("\n"));
      this.#words.set(key, words);
      return {
        originalStartLineNumber: a.length ? range.a + 1 : range.a,
        originalEndLineNumber: a.length ? range.aEnd : 0,
        modifiedStartLineNumber: b.length ? range.b + 1 : range.b,
        modifiedEndLineNumber: b.length ? range.bEnd : 0,
        charChanges: a.length && b.length ? words.map((word) => charChangeOf(word, range, a, b)) : [],
      };
    });
  }
}

/** Merges neighboring changes if one of them is long and the text between them is short. */
function joined(changes: readonly ChangedLines[], after: readonly string[]): ChangedLines[] {
  const found: ChangedLines[] = [];
  const isLong = ({ a, aEnd, b, bEnd }: ChangedLines) => Math.max(aEnd - a, bEnd - b) > LONGER;
  const textLength = (from: number, to: number) => after.slice(from, to).join("").replace(/\s/g, "").length;
  for (const next of changes) {
    const last = found.at(-1);
    const isNear = last && next.b - last.bEnd < LONGER && textLength(last.bEnd, next.b) < HARDLY_A_LINE;
    if (isNear && (isLong(last) || isLong(next))) Object.assign(last, { aEnd: next.aEnd, bEnd: next.bEnd });
    else found.push(next);
  }
  return found;
}

function changedWords(a: string, b: string): Words {
  if (a.length + b.length > LONGEST_COMPARED_BY_WORDS) return [{ fromA: 0, toA: a.length, fromB: 0, toB: b.length }];
  return presentableDiff(a, b, COMPARE_LIMITS);
}

function charChangeOf(word: Words[number], range: ChangedLines, a: readonly string[], b: readonly string[]): CharChange {
  const placeIn = (lines: readonly string[], first: number, at: number) => {
    let line = 0;
    let rest = at;
    while (line < lines.length - 1 && rest > lines[line]!.length) rest -= lines[line++]!.length + 1;
    return { line: first + line + 1, column: rest + 1 };
  };
  const [from, to] = [placeIn(a, range.a, word.fromA), placeIn(a, range.a, word.toA)];
  const [start, end] = [placeIn(b, range.b, word.fromB), placeIn(b, range.b, word.toB)];
  // Words that were added to a line or deleted from it modify that line. Whole added or deleted lines have no line on the other side.
  const hasA = word.toA > word.fromA || start.line === end.line;
  const hasB = word.toB > word.fromB || from.line === to.line;
  return {
    originalStartLineNumber: hasA ? from.line : 0,
    originalStartColumn: hasA ? from.column : 0,
    originalEndLineNumber: hasA ? to.line : 0,
    originalEndColumn: hasA ? to.column : 0,
    modifiedStartLineNumber: hasB ? start.line : 0,
    modifiedStartColumn: hasB ? start.column : 0,
    modifiedEndLineNumber: hasB ? end.line : 0,
    modifiedEndColumn: hasB ? end.column : 0,
  };
}
