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
      const [old, now] = [before.slice(a, aEnd), after.slice(b, bEnd)].map((lines) => lines.map(signOf).join("")) as [
        string,
        string,
      ];
      const changes =
        signs.size > 0xd7ff ? [{ fromA: 0, toA: aEnd - a, fromB: 0, toB: bEnd - b }] : diff(old, now, COMPARE_LIMITS);
      for (const { fromA, toA, fromB, toB } of changes) found.push({ a: a + fromA, aEnd: a + toA, b: b + fromB, bEnd: b + toB });
    }
    [a, b] = [mark.a + 1, mark.b + 1];
  }
  return found;
}
