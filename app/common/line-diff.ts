import { changedLines } from "./changed-lines.ts";
import { parsePatchText } from "./patch-text.ts";

/** Maximum number of changed lines in the diff of an existing file. More would slow down the page, and nobody reads them. */
const MAX_SHOWN = 1_000;
const moreLines = (count: number) => `(${count.toLocaleString("en")} more changed ${count === 1 ? "line" : "lines"})`;

export type LineDiff = { text: string; additions: number; deletions: number };
type Options = {
  /** Number of unchanged lines around each change. */
  context?: number;
  maxShown?: number;
};

/**
 * Returns a short diff for people and the agent: hunks start with "@@ line 12 @@", lines with " ", "-" or "+". `before` is null for a new
 * file. If lines are left out, the last line says how many. `additions` and `deletions` count all changed lines.
 */
export function compareLines(
  before: string | null,
  after: string,
  { context = 3, maxShown = before === null ? Number.POSITIVE_INFINITY : MAX_SHOWN }: Options = {},
): LineDiff {
  const old = before === null ? [] : before.split("\n");
  // The final line break of a new file doesn't start another line.
  const now = (before === null ? after.replace(/\n$/, "") : after).split("\n");
  if (before === after) return { text: "(no changes)", additions: 0, deletions: 0 };

  const changes = changedLines(old, now);
  const additions = changes.reduce((sum, { b, bEnd }) => sum + bEnd - b, 0);
  const deletions = changes.reduce((sum, { a, aEnd }) => sum + aEnd - a, 0);
  const shown: string[] = [];
  const show = (mark: " " | "-" | "+", lines: string[]) => {
    for (const line of lines) shown.push(mark + line);
  };
  let left = additions + deletions;
  let room = maxShown;
  /** First line of the old text that isn't in the output yet. */
  let next = 0;
  for (const [at, { a, aEnd, b, bEnd }] of changes.entries()) {
    const from = Math.max(next, a - context);
    if (at === 0 || from > next) shown.push(`@@ line ${from + 1} @@`);
    next = Math.min(changes[at + 1]?.a ?? old.length, aEnd + context);
    const isWhole = aEnd - a + bEnd - b <= room;
    // Of a change that is too long, show the beginning of both versions.
    const removed = old.slice(a, isWhole ? aEnd : Math.min(aEnd, a + Math.ceil(room / 2)));
    const added = now.slice(b, isWhole ? bEnd : Math.min(bEnd, b + Math.ceil(room / 2)));
    show(" ", old.slice(from, a));
    show("-", removed);
    show("+", added);
    left -= removed.length + added.length;
    room -= removed.length + added.length;
    if (left > 0 && (!isWhole || room <= 0)) {
      shown.push(moreLines(left));
      break;
    }
    show(" ", old.slice(aEnd, next));
  }
  return { text: shown.join("\n"), additions, deletions };
}

/** Returns only the text of the diff. */
export const lineDiff = (before: string | null, after: string, options?: Options): string =>
  compareLines(before, after, options).text;

/**
 * Truncates a unified diff after 1,000 changed lines. The last line then says how many follow. `additions` and `deletions` count all changed
 * lines.
 */
export function truncatePatch(patch: string): LineDiff {
  const rows = parsePatchText(patch)
    .flat()
    .map(({ text }) => text);
  const additions = rows.filter((row) => row.startsWith("+")).length;
  const deletions = rows.filter((row) => row.startsWith("-")).length;
  let left = additions + deletions;
  if (left <= MAX_SHOWN) return { text: patch, additions, deletions };

  // Of a change that is too long, show the beginning of both versions.
  const half = MAX_SHOWN / 2;
  const room = { "+": MAX_SHOWN - Math.min(deletions, half), "-": MAX_SHOWN - Math.min(additions, half) };
  const shown: string[] = [];
  let isFull = false;
  for (const [at, row] of rows.entries()) {
    const mark = row[0];
    const isChanged = mark === "+" || mark === "-";
    const isNextChange = !isChanged || (mark === "-" && rows[at - 1]?.startsWith("+"));
    if (isFull && isNextChange) break;
    if (isChanged && room[mark]-- <= 0) isFull = true;
    else {
      shown.push(row);
      if (isChanged) left--;
    }
  }
  return { text: [...shown, moreLines(left)].join("\n"), additions, deletions };
}
