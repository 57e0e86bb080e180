/** Parses text with this separator into rows of cells. Quoted cells may contain line breaks. */
function partedBy(mark, text) {
  const rows = [[]];
  const cells = new RegExp(`(?:"((?:[^"]|"")*)"|([^${mark}\n]*))(${mark}|\n|$)`, "g");
  for (const [, quoted, plain, end] of text.matchAll(cells)) {
    rows.at(-1).push(quoted === undefined ? plain : quoted.replaceAll('""', '"'));
    if (end === "\n") rows.push([]);
    if (!end) break;
  }
  return rows.at(-1).join("") ? rows : rows.slice(0, -1);
}

/**
 * Parses text copied from another program into rows of cells. Most programs separate cells by tabs, CSV files by semicolons or commas.
 * Treats text as CSV only if all lines have the same number of cells and the separators don't belong to a formula, a sentence or a price,
 * such as 12,50 or 12,- €.
 */
export function rowsIn(copied) {
  const text = copied.replace(/\r\n?/g, "\n");
  const isPlain = text.includes("\t") || text.startsWith("=");
  for (const mark of isPlain ? "" : ";,") {
    const rows = partedBy(mark, text.trimEnd());
    const width = rows[0]?.length ?? 0;
    const isMeant = mark === ";" || /^.*([^\d\n],|,[^\d–—-])/.test(text);
    if (isMeant && width > 1 && rows.length > 1 && rows.every((row) => row.length === width && !/^ /m.test(row.join("\n"))))
      return rows;
  }
  return partedBy("\t", text);
}
