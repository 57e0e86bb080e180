const LINE_END = /\r\n?|\n/g;

/** Returns the first line ending of a text. Default: "\n". */
export const lineEndOf = (text: string): string => text.match(/\r\n?|\n/)?.[0] ?? "\n";

/**
 * Restores the original line endings after editing, because editors only use "\n". `before` is the text before the change and `edited` the
 * text after it. Existing lines keep their line ending, and new lines get `usual`.
 */
export function restoreLineEndings(before: string, edited: string, usual: string): string {
  if (usual === "\n" && !before.includes("\r")) return edited;
  const ends = before.match(LINE_END) ?? [];
  if (ends.every((end) => end === usual)) return edited.replaceAll("\n", usual);

  const old = before.split(LINE_END);
  const lines = edited.split("\n");
  const more = lines.length - old.length;
  /** Number of unchanged lines at the end. */
  let same = 0;
  while (same < Math.min(old.length, lines.length) && old.at(-1 - same) === lines.at(-1 - same)) same++;
  const endOf = (at: number) => (at >= lines.length - same ? ends[at - more] : at < old.length - same ? ends[at] : usual);
  return lines.map((line, at) => (at === lines.length - 1 ? line : line + (endOf(at) ?? usual))).join("");
}
