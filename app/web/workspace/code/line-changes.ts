import { Chunk } from "@codemirror/merge";
import type { ChangeDesc, Text } from "@codemirror/state";
import type { CharChange, LineChange } from "./diff-model.ts";

/** Two large texts that have little in common are compared less exactly, so that typing never waits. */
const LIMITS = { scanLimit: 500, timeout: 100 };

/** Where two texts differ. Given the edits since the last comparison, only what is around them is compared again. */
export class Comparison {
  #chunks: readonly Chunk[] | null = null;
  #original: Text | null = null;

  lineChanges(original: Text, modified: Text, edits: ChangeDesc | null): LineChange[] {
    const goesOn = this.#chunks && edits && this.#original === original;
    this.#chunks = goesOn
      ? Chunk.updateB(this.#chunks!, original, modified, edits, LIMITS)
      : Chunk.build(original, modified, LIMITS);
    this.#original = original;
    return this.#chunks.flatMap((chunk) => lineChangeOf(original, modified, chunk) ?? []);
  }
}

type Lines = { first: number; count: number };
const linesOf = (text: Text, from: number, to: number): Lines => {
  if (from > text.length) return { first: text.lines + 1, count: 0 };
  const first = text.lineAt(from).number;
  const isEmpty = to <= from || text.length === 0;
  return { first, count: isEmpty ? 0 : text.lineAt(Math.min(to - 1, text.length)).number - first + 1 };
};

function lineChangeOf(original: Text, modified: Text, chunk: Chunk): LineChange | null {
  const before = linesOf(original, chunk.fromA, chunk.toA);
  const after = linesOf(modified, chunk.fromB, chunk.toB);
  const lineOf = (text: Text, number: number) => text.line(number).text;
  // At the end of a text the line before counts as changed too.
  while (before.count && after.count && lineOf(original, before.first) === lineOf(modified, after.first)) {
    for (const side of [before, after]) {
      side.first++;
      side.count--;
    }
  }
  const last = ({ first, count }: Lines) => first + count - 1;
  while (before.count && after.count && lineOf(original, last(before)) === lineOf(modified, last(after))) {
    before.count--;
    after.count--;
  }
  if (!before.count && !after.count) return null;
  const startOf = ({ first, count }: Lines) => (count ? first : first - 1);
  const endOf = (side: Lines) => (side.count ? last(side) : 0);
  return {
    originalStartLineNumber: startOf(before),
    originalEndLineNumber: endOf(before),
    modifiedStartLineNumber: startOf(after),
    modifiedEndLineNumber: endOf(after),
    charChanges: before.count && after.count ? charChangesOf(original, modified, chunk, before, after) : [],
  };
}

function charChangesOf(original: Text, modified: Text, chunk: Chunk, before: Lines, after: Lines): CharChange[] {
  const within = (text: Text, { first, count }: Lines, from: number, to: number) => {
    const [start, end] = [text.line(first).from, text.line(first + count - 1).to];
    const [a, b] = [from, to].map((at) => Math.min(Math.max(at, start), end)) as [number, number];
    const [lineA, lineB] = [text.lineAt(a), text.lineAt(b)];
    return {
      line: lineA.number,
      column: a - lineA.from + 1,
      endLine: lineB.number,
      endColumn: b - lineB.from + 1,
      isEmpty: a === b,
    };
  };
  return chunk.changes.flatMap((change) => {
    const a = within(original, before, chunk.fromA + change.fromA, chunk.fromA + change.toA);
    const b = within(modified, after, chunk.fromB + change.fromB, chunk.fromB + change.toB);
    if (a.isEmpty && b.isEmpty) return [];
    // Words that came into a line or went out of it still change that line; whole lines belong to no line of the other side.
    const hasA = !a.isEmpty || b.line === b.endLine;
    const hasB = !b.isEmpty || a.line === a.endLine;
    return [
      {
        originalStartLineNumber: hasA ? a.line : 0,
        originalStartColumn: hasA ? a.column : 0,
        originalEndLineNumber: hasA ? a.endLine : 0,
        originalEndColumn: hasA ? a.endColumn : 0,
        modifiedStartLineNumber: hasB ? b.line : 0,
        modifiedStartColumn: hasB ? b.column : 0,
        modifiedEndLineNumber: hasB ? b.endLine : 0,
        modifiedEndColumn: hasB ? b.endColumn : 0,
      },
    ];
  });
}
