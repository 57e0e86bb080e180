/** Tells commands from other programs by how much the commands wrote while files changed. */

export const PAGE = 4096;
/** The disk's clock is a little behind. */
export const TICK_MS = 5;
/** What commands write about the time of a change shows what else they write. */
const AROUND_MS = 500;

export type Look = { from: number; to: number };
/** In place of a program: all that ended between two looks, with the shells that waited for them. */
export const ENDED = "";
/**
 * How many pages each program of each session's commands wrote between two looks, each of which takes a moment; null or nothing where
 * a command ended meanwhile. `isLate`: some of it is counted only by the next look, as a program was just ending.
 */
export type Count = {
  after: Look;
  by: Look;
  written: ReadonlyMap<string | undefined, ReadonlyMap<string, number> | null>;
  isLate: boolean;
};
/** A file that was written, and how much of it at least and at most. */
export type Written = { at: number; least: number; most: number };
/** "either": commands wrote then, and it may have been this file or another one. */
export type Writer = "command" | "other" | "either";

/** A time in which files were written, how much each program wrote in it, and how much those files take. */
type Span = Look & { written: Map<string, number> | null; least: number; most: number; indexes: number[] };

/**
 * For each of all the files that were written in a folder, who did it, or null where nobody looked. Programs that wrote less than
 * what changed did not write all of it. That one wrote enough proves something only where it wrote nothing else.
 */
export function writersOf(files: readonly Written[], counts: readonly Count[], session: string): (Writer | null)[] {
  const spans = spansOf(files, counts, session);
  const writers = files.map((): Writer | null => null);
  for (const [at, { written, least, indexes }] of spans.entries()) {
    if (indexes.length === 0 || written === null) continue;
    const didAll = [...written].some(([program, pages]) => pages >= least && wroteNothingElse(spans, at, program));
    const writer = didAll ? "command" : written.size === 0 && least > 0 ? "other" : "either";
    for (const index of indexes) writers[index] = writer;
  }
  return writers;
}

function spansOf(files: readonly Written[], counts: readonly Count[], session: string): Span[] {
  const inOrder = files.map((file, index) => ({ ...file, index })).sort((a, b) => a.at - b.at);
  const spans: Span[] = [];
  let next = 0;
  // What was written during a look may be counted by it or only by the next one.
  let isOpen = false;
  for (const { after, by, isLate, ...count } of counts) {
    while (next < inOrder.length && inOrder[next]!.at < after.from - TICK_MS) next++;
    if (!isOpen) spans.push({ from: after.from, to: by.to, written: new Map(), least: 0, most: 0, indexes: [] });
    const span = spans.at(-1)!;
    span.to = by.to;
    const written = count.written.get(session);
    if (!written) span.written = null;
    for (const [program, pages] of written ?? []) span.written?.set(program, (span.written.get(program) ?? 0) + pages);
    let latest = Number.NEGATIVE_INFINITY;
    for (; next < inOrder.length && inOrder[next]!.at <= by.to; next++) {
      const { at, least, most, index } = inOrder[next]!;
      latest = at;
      span.indexes.push(index);
      span.least += Math.ceil(least / PAGE);
      span.most += Math.ceil(most / PAGE);
    }
    isOpen = latest >= (isLate ? after.from : by.from) - TICK_MS;
  }
  return isOpen ? spans.slice(0, -1) : spans;
}

/** Whether all that a program wrote about that time lies in files that are known to have changed. */
function wroteNothingElse(spans: readonly Span[], at: number, program: string): boolean {
  const { from, to } = spans[at]!;
  let first = at;
  while (first > 0 && spans[first - 1]!.to >= from - AROUND_MS) first--;
  let end = at + 1;
  while (end < spans.length && spans[end]!.from <= to + AROUND_MS) end++;
  const near = spans.slice(first, end);
  const sum = (count: (span: Span) => number) => near.reduce((all, span) => all + count(span), 0);
  const files = sum(({ indexes }) => indexes.length);
  // New names take room in their folder, too, and programs such as Git and npm keep notes of what they did.
  const notes = program === ENDED ? 12 + files : 1 + files / 4;
  return sum(({ written }) => written?.get(program) ?? 0) <= sum(({ most }) => most) + notes;
}
