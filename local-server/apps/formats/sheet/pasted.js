/** Rows of cells from a text in which a mark parts them; a quoted one may have breaks of its own. */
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
 * Rows of cells from a text that was copied elsewhere. Programs part them by tabs, and CSV files by semicolons or commas: it is one
 * where all lines have as many, and none is a formula's, a sentence's or a price's, such as 12,50 or 12,- €.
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
