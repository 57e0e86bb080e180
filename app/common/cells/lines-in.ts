/** How many lines a text takes in a cell of this width. `widthOf` says how wide a piece of it is. */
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
      // One that is longer than a line goes on in the next.
      const full = Math.ceil(size / width) - 1;
      if (full > 0) lines += full;
      filled += widthOf(word) - Math.max(0, full) * width;
    }
  }
  return lines;
}
