/** Tells commands from other programs by how much the commands wrote while files changed. */

export const PAGE = 4096;
/** The disk's clock is a little behind. */
export const TICK_MS = 5;
/** What commands write about the time of a change shows what else they write. */
const AROUND_MS = 500;

export type Look = { from: number; to: number };
/**
 * How much each session's commands wrote between two looks, each of which takes a moment; null or nothing where a command ended
 * meanwhile. `isLate`: some of it is counted only by the next look, as one of their programs was just ending.
 */
export type Count = { after: Look; by: Look; pages: ReadonlyMap<string | undefined, number | null>; isLate: boolean };
/** A file that was written, and how much of it at least and at most. */
export type Written = { at: number; least: number; most: number };
/** "either": some of what changed then is a command's, some of it another program's, or nobody can tell. */
export type Writer = "command" | "other" | "either";

/** A time in which files were written, how much the commands wrote in it, and how much those files take. */
type Span = { from: number; to: number; pages: number | null; least: number; most: number; indexes: number[] };

/**
 * For each of all the files that were written in a folder, who did it. Commands that wrote less than what changed did not write all of
 * it. That they wrote enough proves something only where they wrote nothing else.
 */
export function writersOf(files: readonly Written[], counts: readonly Count[], session: string): Writer[] {
  const spans = spansOf(files, counts, session);
  const writers = files.map((): Writer => "either");
  for (const [at, { pages, least, indexes }] of spans.entries()) {
    if (indexes.length === 0 || pages === null) continue;
    const writer = pages < least ? (pages === 0 ? "other" : "either") : pages > 0 && isAllKnown(spans, at) ? "command" : "either";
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
    const pages = count.pages.get(session) ?? null;
    while (next < inOrder.length && inOrder[next]!.at < after.from - TICK_MS) next++;
    if (!isOpen) spans.push({ from: after.from, to: by.to, pages: 0, least: 0, most: 0, indexes: [] });
    const span = spans.at(-1)!;
    span.to = by.to;
    span.pages = span.pages === null || pages === null ? null : span.pages + pages;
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

/** Whether all that the commands wrote about that time lies in files that are known to have changed. */
function isAllKnown(spans: readonly Span[], at: number): boolean {
  const { from, to } = spans[at]!;
  let first = at;
  while (first > 0 && spans[first - 1]!.to >= from - AROUND_MS) first--;
  let end = at + 1;
  while (end < spans.length && spans[end]!.from <= to + AROUND_MS) end++;
  const near = spans.slice(first, end);
  const sum = (count: (span: Span) => number) => near.reduce((all, span) => all + count(span), 0);
  // New names take room in their folder, too.
  const names = 1 + sum(({ indexes }) => indexes.length) / 4;
  return sum(({ pages }) => pages ?? Number.POSITIVE_INFINITY) <= sum(({ most }) => most) + names;
}
