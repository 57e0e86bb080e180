/** Parses CSV and TSV text. The delimiter is detected: a comma, a semicolon or a tab, depending on the program and locale. */
export function readTable(text: string): string[][] {
  const sign = signIn(text);
  const rows: string[][] = [];
  let row: string[] = [];
  // Quoted cells may contain delimiters and line breaks. Two quotes stand for one.
  for (const [, quoted, plain = "", end] of text.matchAll(CELLS[sign])) {
    row.push(quoted === undefined ? plain : quoted.replaceAll('""', '"') + plain);
    if (end === sign) continue;
    if (row.length > 1 || row[0]) rows.push(row);
    row = [];
  }
  return rows;
}

const cellsParted = (sign: string) => new RegExp(`(?:"((?:[^"]|"")*)")?([^${sign}\\r\\n]*)(${sign}|\\r?\\n|\\r|$)`, "g");
const CELLS = { ",": cellsParted(","), ";": cellsParted(";"), "\t": cellsParted("\t") };
type Sign = keyof typeof CELLS;

/** Returns the delimiter that occurs most often in the first line. */
function signIn(text: string): Sign {
  const [first = ""] = text.replace(/"[^"]*"/g, "").split(/[\r\n]/, 1);
  const count = (sign: string) => first.split(sign).length;
  return (Object.keys(CELLS) as Sign[]).reduce((most, sign) => (count(sign) > count(most) ? sign : most));
}
