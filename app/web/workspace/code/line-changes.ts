import { diff, presentableDiff } from "@codemirror/merge";
import { type CharChange, type LineChange, splitLines } from "./diff-model.ts";

/** Longer texts that have little in common are compared less exactly, so that typing never waits. */
const LIMITS = { scanLimit: 500, timeout: 50 };
const LONGEST_COMPARED_BY_WORDS = 20_000;
/** Between two longer changes, lines with less text than this belong to both. */
const HARDLY_A_LINE = 4;
const LONGER = 5;

/** Lines from `a` up to `aEnd` of one text in place of those from `b` up to `bEnd` of the other, counted from 0. */
type Range = { a: number; aEnd: number; b: number; bEnd: number };
/** The same, within one such range and counted in characters. */
type Words = readonly { fromA: number; toA: number; fromB: number; toB: number }[];

/** Finds where two texts differ: first which lines, then which words of them. What it knows of words it keeps for the next time. */
export class Comparison {
  #words = new Map<string, Words>();

  lineChanges(original: string, modified: string): LineChange[] {
    const before = splitLines(original);
    const after = splitLines(modified);
    const known = this.#words;
    this.#words = new Map();
    return changedLines(before, after).map((range) => {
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

/** Lines that stand once in each text, in the order that most of them share: what lies between two of them is compared alone. */
function landmarks(before: readonly string[], after: readonly string[]): { a: number; b: number }[] {
  const places = new Map<string, { a: number; b: number | null } | null>();
  for (const [a, line] of before.entries()) places.set(line, places.has(line) ? null : { a, b: null });
  for (const [b, line] of after.entries()) {
    const place = places.get(line);
    if (place) places.set(line, place.b === null ? { a: place.a, b } : null);
  }
  type Step = { a: number; b: number; previous: Step | undefined };
  /** For each length, the order of so many that ends soonest. */
  const ends: Step[] = [];
  for (const place of places.values()) {
    if (!place || place.b === null) continue;
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (ends[middle]!.b < place.b) low = middle + 1;
      else high = middle;
    }
    ends[low] = { a: place.a, b: place.b, previous: ends[low - 1] };
  }
  const found: Step[] = [];
  for (let step = ends.at(-1); step; step = step.previous) found.push(step);
  return found.reverse();
}

function changedLines(before: readonly string[], after: readonly string[]): Range[] {
  const found: Range[] = [];
  const add = (next: Range) => {
    const last = found.at(-1);
    const isLong = (range: Range) => Math.max(range.aEnd - range.a, range.bEnd - range.b) > LONGER;
    const between =
      last &&
      after
        .slice(last.bEnd, Math.min(next.b, last.bEnd + LONGER))
        .join("")
        .replace(/\s/g, "");
    if (last && (isLong(last) || isLong(next)) && next.b - last.bEnd < LONGER && between!.length < HARDLY_A_LINE)
      Object.assign(last, { aEnd: next.aEnd, bEnd: next.bEnd });
    else found.push(next);
  };
  let [a, b] = [0, 0];
  for (const mark of [...landmarks(before, after), { a: before.length, b: after.length }]) {
    let [aEnd, bEnd] = [mark.a, mark.b];
    while (a < aEnd && b < bEnd && before[a] === after[b]) {
      a++;
      b++;
    }
    while (a < aEnd && b < bEnd && before[aEnd - 1] === after[bEnd - 1]) {
      aEnd--;
      bEnd--;
    }
    if (a === aEnd || b === bEnd) {
      if (a < aEnd || b < bEnd) add({ a, aEnd, b, bEnd });
    } else {
      // Each line becomes one character, so that what compares characters compares lines.
      const signs = new Map<string, string>();
      const signOf = (line: string) => {
        const sign = signs.get(line) ?? String.fromCharCode(Math.min(signs.size, 0xd7ff));
        signs.set(line, sign);
        return sign;
      };
      const [old, now] = [before.slice(a, aEnd), after.slice(b, bEnd)].map((lines) => lines.map(signOf).join("")) as [
        string,
        string,
      ];
      const changes = signs.size > 0xd7ff ? [{ fromA: 0, toA: aEnd - a, fromB: 0, toB: bEnd - b }] : diff(old, now, LIMITS);
      for (const { fromA, toA, fromB, toB } of changes) add({ a: a + fromA, aEnd: a + toA, b: b + fromB, bEnd: b + toB });
    }
    [a, b] = [mark.a + 1, mark.b + 1];
  }
  return found;
}

function changedWords(a: string, b: string): Words {
  if (a.length + b.length > LONGEST_COMPARED_BY_WORDS) return [{ fromA: 0, toA: a.length, fromB: 0, toB: b.length }];
  return presentableDiff(a, b, LIMITS);
}

function charChangeOf(word: Words[number], range: Range, a: readonly string[], b: readonly string[]): CharChange {
  const placeIn = (lines: readonly string[], first: number, at: number) => {
    let line = 0;
    let rest = at;
    while (line < lines.length - 1 && rest > lines[line]!.length) rest -= lines[line++]!.length + 1;
    return { line: first + line + 1, column: rest + 1 };
  };
  const [from, to] = [placeIn(a, range.a, word.fromA), placeIn(a, range.a, word.toA)];
  const [start, end] = [placeIn(b, range.b, word.fromB), placeIn(b, range.b, word.toB)];
  // Words that came into a line or went out of it still change that line; whole lines belong to no line of the other side.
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
