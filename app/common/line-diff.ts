import { changedLines } from "./changed-lines.ts";

/** Maximum number of changed lines in the diff of an existing file. More would slow down the page, and nobody reads them. */
const MAX_SHOWN = 1_000;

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
      shown.push(`(${left.toLocaleString("en")} more changed ${left === 1 ? "line" : "lines"})`);
      break;
    }
    show(" ", old.slice(aEnd, next));
  }
  return { text: shown.join("\n"), additions, deletions };
}

/** Returns only the text of the diff. */
export const lineDiff = (before: string | null, after: string, options?: Options): string =>
  compareLines(before, after, options).text;
