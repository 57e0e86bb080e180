/** Reads the text of a table, whichever sign parts its cells: programs write commas, semicolons or tabs, as their country does. */
export function readTable(text: string): string[][] {
  const sign = signIn(text);
  const rows: string[][] = [];
  let row: string[] = [];
  // A cell in quotes may hold the sign and line ends; a quote in it is doubled.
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

/** The one that the first line has most of. */
function signIn(text: string): Sign {
  const [first = ""] = text.replace(/"[^"]*"/g, "").split(/[\r\n]/, 1);
  const count = (sign: string) => first.split(sign).length;
  return (Object.keys(CELLS) as Sign[]).reduce((most, sign) => (count(sign) > count(most) ? sign : most));
}
