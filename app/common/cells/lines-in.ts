/** The number of lines that a text takes in a cell of this width. `widthOf` measures a piece of it. */
export function linesIn(text: string, width: number, widthOf: (piece: string) => number): number {
  let lines = 0;
  for (const paragraph of text.split("\n")) {
    let filled = 0;
    lines++;
    for (const word of paragraph.match(/\S+\s*|\s+/g) ?? []) {
      const size = widthOf(word.trimEnd());
      if (filled && filled + size > width) {
        lines++;
        filled = 0;
      }
      // A word that is longer than a line is broken.
      const full = Math.ceil(size / width) - 1;
      if (full > 0) lines += full;
      filled += widthOf(word) - Math.max(0, full) * width;
    }
  }
  return lines;
}
