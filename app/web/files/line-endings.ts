const LINE_END = /\r\n?|\n/g;

/** How the lines of a text end, told from the first. */
export const lineEndOf = (text: string): string => text.match(/\r\n?|\n/)?.[0] ?? "\n";

/**
 * Gives a text the line ends of its file again. An editor knows only "\n": `edited` is what it made of `before`. Lines that
 * were there keep theirs, and new ones get the usual.
 */
export function keepLineEnds(before: string, edited: string, usual: string): string {
  if (usual === "\n" && !before.includes("\r")) return edited;
  const ends = before.match(LINE_END) ?? [];
  if (ends.every((end) => end === usual)) return edited.replaceAll("\n", usual);

  const old = before.split(LINE_END);
  const lines = edited.split("\n");
  const more = lines.length - old.length;
  /** How many lines at the end are unchanged. */
  let same = 0;
  while (same < Math.min(old.length, lines.length) && old.at(-1 - same) === lines.at(-1 - same)) same++;
  const endOf = (at: number) => (at >= lines.length - same ? ends[at - more] : at < old.length - same ? ends[at] : usual);
  return lines.map((line, at) => (at === lines.length - 1 ? line : line + (endOf(at) ?? usual))).join("");
}
