import { changedLines } from "./changed-lines.ts";

/**
 * Returns a short diff for people and the agent: hunks start with "@@ line 12 @@", lines with " ", "-" or "+". `before` is null for a new
 * file. If the texts are too large, returns one line that says so.
 */
export function lineDiff(before: string | null, after: string, { context = 3, maxCells = 4_000_000 } = {}): string {
  const old = before === null ? [] : before.split("\n");
  // The final line break of a new file doesn't start another line.
  const now = (before === null ? after.replace(/\n$/, "") : after).split("\n");
  if (old.length * now.length > maxCells) {
    return `(${old.length} lines → ${now.length} lines; too large to show line by line)`;
  }
  if (before === after) return "(no changes)";

  const shown: string[] = [];
  const show = (mark: " " | "-" | "+", lines: string[]) => {
    for (const line of lines) shown.push(mark + line);
  };
  const changes = changedLines(old, now);
  /** First line of the old text that isn't in the output yet. */
  let next = 0;
  for (const [at, { a, aEnd, b, bEnd }] of changes.entries()) {
    const from = Math.max(next, a - context);
    if (at === 0 || from > next) shown.push(`@@ line ${from + 1} @@`);
    next = Math.min(changes[at + 1]?.a ?? old.length, aEnd + context);
    show(" ", old.slice(from, a));
    show("-", old.slice(a, aEnd));
    show("+", now.slice(b, bEnd));
    show(" ", old.slice(aEnd, next));
  }
  return shown.join("\n");
}
