import { diff } from "@codemirror/merge";

/** Limits for the diff algorithm, so that long and very different texts don't block. Above them, the result is less exact. */
export const COMPARE_LIMITS = { scanLimit: 500, timeout: 50 };

/** Lines `a` to `aEnd` of the old text were replaced by lines `b` to `bEnd` of the new text. Zero-based, ends exclusive. */
export type ChangedLines = { a: number; aEnd: number; b: number; bEnd: number };

/**
 * Anchors for the diff (patience diff): lines that occur exactly once in each text, in their longest common order. The ranges between
 * anchors are compared separately.
 */
function landmarks(before: readonly string[], after: readonly string[]): { a: number; b: number }[] {
  const places = new Map<string, { a: number; b: number | null } | null>();
  for (const [a, line] of before.entries()) places.set(line, places.has(line) ? null : { a, b: null });
  for (const [b, line] of after.entries()) {
    const place = places.get(line);
    if (place) places.set(line, place.b === null ? { a: place.a, b } : null);
  }
  type Step = { a: number; b: number; previous: Step | undefined };
  /** For each length, the increasing subsequence with the smallest last position. */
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

/** Compares two texts with the same number of lines row by row. */
function changedRows(before: readonly string[], after: readonly string[]): ChangedLines[] {
  const found: ChangedLines[] = [];
  for (const [at, line] of before.entries()) {
    if (line === after[at]) continue;
    const last = found.at(-1);
    if (last?.aEnd === at) last.aEnd = last.bEnd = at + 1;
    else found.push({ a: at, aEnd: at + 1, b: at, bEnd: at + 1 });
  }
  return found;
}
const linesIn = (changes: readonly ChangedLines[]) => changes.reduce((sum, { a, aEnd, b, bEnd }) => sum + aEnd - a + bEnd - b, 0);

/** Returns the changed line ranges in order. */
export function changedLines(before: readonly string[], after: readonly string[]): ChangedLines[] {
  const found: ChangedLines[] = [];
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
      if (a < aEnd || b < bEnd) found.push({ a, aEnd, b, bEnd });
    } else {
      // Map each line to one character, so that the character diff compares lines.
      const signs = new Map<string, string>();
      const signOf = (line: string) => {
        const sign = signs.get(line) ?? String.fromCharCode(Math.min(signs.size, 0xd7ff));
        signs.set(line, sign);
        return sign;
      };
      const [old, now] = [before.slice(a, aEnd), after.slice(b, bEnd)];
      const [oldSigns, newSigns] = [old, now].map((lines) => lines.map(signOf).join("")) as [string, string];
      const changes =
        signs.size > 0xd7ff
          ? [{ a: 0, aEnd: old.length, b: 0, bEnd: now.length }]
          : diff(oldSigns, newSigns, COMPARE_LIMITS).map(({ fromA, toA, fromB, toB }) => ({
              a: fromA,
              aEnd: toA,
              b: fromB,
              bEnd: toB,
            }));
      // Above its limits, the diff may miss that only a few rows of a table differ.
      const rows = old.length === now.length ? changedRows(old, now) : changes;
      const best = linesIn(rows) < linesIn(changes) ? rows : changes;
      for (const range of best) found.push({ a: a + range.a, aEnd: a + range.aEnd, b: b + range.b, bEnd: b + range.bEnd });
    }
    [a, b] = [mark.a + 1, mark.b + 1];
  }
  return found;
}
