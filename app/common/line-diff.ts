import { changedLines } from "./changed-lines.ts";

/**
 * A short diff of two texts, for people and for the agent: hunks headed "@@ line 12 @@", lines marked " ", "-" or "+".
 * `before` is null when there was no file. Texts too large to compare give one line that says so.
 */
export function lineDiff(before: string | null, after: string, { context = 3, maxCells = 4_000_000 } = {}): string {
  const old = before === null ? [] : before.split("\n");
  // A new file's last line break ends its last line and begins no other.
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
  /** The first line of the old text that isn't shown yet. */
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
