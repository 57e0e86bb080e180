import { isRightToLeft } from "../../../common/direction.ts";
import { convertBlocks, type Place, paragraph, STEP, within } from "./blocks.ts";
import type { Build } from "./build-docx.ts";

/** Maximum number of columns that Word supports. */
const MAX_COLUMNS = 63;
const TEXT_TWIPS = 9360;
const TWIPS_PER_PIXEL = 15;
const CELL_MARGIN = 120;
/** Default font size in half-points. */
const USUAL_SIZE = 24;
/** Average character width in twips at the default font size; few characters are wider. */
const LETTER = 160;
/** Longest word, in characters, for which the text of a table is scaled down, and the minimum font size in half-points. */
const LONGEST_WORD = 20;
const SMALLEST_SIZE = 4;
/** Limits for the text length that determines a column's share of the width, so that a long text doesn't leave the others too little. */
const [SHORTEST, LONGEST] = [6, 40];
/** Lines can break at white space and between these characters. */
const WORDS = /\s+|(?=[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])/u;
const BORDERS = ["top", "left", "bottom", "right", "insideH", "insideV"]
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="D4D4D0"/>`)
  .join("");

const sum = (all: readonly number[]) => all.reduce((total, one) => total + one, 0);

type Cell = { element: HTMLTableCellElement; column: number; span: number; isContinued: boolean };

/** Returns the cells by row. Cells that span several rows are repeated in each row. */
function gridOf(rows: readonly HTMLTableRowElement[]): Cell[][] {
  let reaching: (Cell & { rows: number })[] = [];
  return rows.map((row) => {
    const line: Cell[] = reaching.map(({ rows: _, ...cell }) => ({ ...cell, isContinued: true }));
    const next = reaching.map((cell) => ({ ...cell, rows: cell.rows - 1 }));
    let column = 0;
    for (const element of row.cells) {
      for (let taken = true; taken; ) {
        const there = reaching.find((cell) => column >= cell.column && column < cell.column + cell.span);
        taken = there !== undefined;
        if (there) column = there.column + there.span;
      }
      const after = reaching.filter((cell) => cell.column > column).map((cell) => cell.column);
      const cell = { element, column, span: Math.min(element.colSpan, ...after.map((at) => at - column)), isContinued: false };
      line.push(cell);
      next.push({ ...cell, rows: element.rowSpan - 1 });
      column += cell.span;
    }
    reaching = next.filter(({ rows }) => rows > 0);
    return line.sort((one, other) => one.column - other.column);
  });
}

const columnsOf = (grid: readonly Cell[][]) => grid.flat().reduce((most, { column }) => Math.max(most, column + 1), 0);

/** Splits a table that has too many columns into several tables, placed below each other. */
function* partsOf(grid: readonly Cell[][]): Iterable<Cell[][]> {
  for (let from = 0; from < columnsOf(grid); from += MAX_COLUMNS) {
    const part = grid.map((line) =>
      line
        .filter(({ column }) => column >= from && column < from + MAX_COLUMNS)
        .map((cell) => ({ ...cell, column: cell.column - from, span: Math.min(cell.span, from + MAX_COLUMNS - cell.column) })),
    );
    if (part.flat().length) yield part;
  }
}

/**
 * Returns the column widths. Each column fits its longest word, and the rest is distributed by text length. If the table is too wide,
 * `scale` reduces the font size. Columns in which no cell starts are ignored.
 */
function layOut(grid: readonly Cell[][], room: number, size: number): { widths: number[]; scale: number } {
  const count = columnsOf(grid);
  const lengths = new Array<number>(count).fill(SHORTEST);
  const words = new Array<number>(count).fill(1);
  for (const { element, column, span } of grid.flat()) {
    if (span !== 1) continue;
    const text = element.textContent.trim();
    lengths[column] = Math.max(lengths[column]!, Math.min(LONGEST, text.length));
    for (const word of text.split(WORDS)) words[column] = Math.max(words[column]!, Math.min(LONGEST_WORD, word.length));
  }
  const needed = words.map((length) => (length * LETTER * size) / USUAL_SIZE + 2 * CELL_MARGIN);
  const left = Math.max(0, room - sum(needed));
  const share = Math.min(1, room / sum(needed));
  const scale = Math.min(1, Math.max(SMALLEST_SIZE / size, share));
  const widths = needed.map((width, column) => Math.floor(width * share + (left * lengths[column]!) / sum(lengths)));
  return { widths, scale };
}

const INSIDE: Pick<Place, "indent" | "lists" | "isInTable" | "spacing" | "style" | "marker" | "shade"> = {
  indent: 0,
  lists: 0,
  isInTable: true,
  spacing: 'w:before="0" w:after="0" w:line="300" w:lineRule="auto"',
  style: undefined,
  marker: undefined,
  shade: null,
};

const cellXml = (width: number, properties: (string | false | null)[], content: string) =>
  `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${properties.filter(Boolean).join("")}</w:tcPr>${content}</w:tc>`;

async function convertCell(
  { element, span, isContinued }: Cell,
  { width, margin }: { width: number; margin: number },
  row: Place,
  build: Build,
): Promise<string> {
  const place = within(element, row);
  const isHeader = element.localName === "th";
  const inner = {
    ...place,
    ...INSIDE,
    width: (width - 2 * margin) / TWIPS_PER_PIXEL,
    formatting: isHeader ? { bold: true, ...place.formatting } : place.formatting,
  };
  const content = isContinued ? "" : await convertBlocks(element, inner, build);
  const shade = place.shade ?? (isHeader ? "F3F3F1" : null);
  const properties = [
    span > 1 && `<w:gridSpan w:val="${span}"/>`,
    isContinued ? "<w:vMerge/>" : element.rowSpan > 1 && '<w:vMerge w:val="restart"/>',
    shade && `<w:shd w:val="clear" w:color="auto" w:fill="${shade}"/>`,
  ];
  return cellXml(width, properties, content || paragraph([], inner, build));
}

export async function convertTable(table: HTMLTableElement, place: Place, build: Build): Promise<string> {
  let xml = table.caption ? await convertBlocks(table.caption, { ...within(table.caption, place), align: "center" }, build) : "";
  for (const part of partsOf(gridOf([...table.rows]))) xml += await convertPart(table, part, place, build);
  return xml;
}

async function convertPart(table: HTMLTableElement, grid: readonly Cell[][], outer: Place, build: Build): Promise<string> {
  const place = { ...outer, isTurned: outer.isRightToLeft ?? isRightToLeft(table.textContent) ?? false };
  const room = place.isInTable ? place.width * TWIPS_PER_PIXEL : TEXT_TWIPS - place.indent * STEP;
  const size = place.formatting.halfPoints ?? USUAL_SIZE;
  const { widths, scale } = layOut(grid, room, size);
  const margin = Math.round(CELL_MARGIN * scale);
  const fitting = scale < 1 ? { ...place, formatting: { ...place.formatting, halfPoints: Math.floor(size * scale) } } : place;
  const missing = (from: number, to: number) =>
    widths.slice(from, to).map((width) => cellXml(width, [], paragraph([], { ...place, ...INSIDE }, build)));
  let rows = "";
  for (const [index, line] of grid.entries()) {
    const row = table.rows[index]!;
    const inRow = within(row, row.parentElement === table ? fitting : within(row.parentElement!, fitting));
    const cells: string[] = [];
    let column = 0;
    for (const cell of line) {
      cells.push(...missing(column, cell.column));
      column = Math.min(cell.column + cell.span, widths.length);
      const width = sum(widths.slice(cell.column, column));
      cells.push(await convertCell({ ...cell, span: column - cell.column }, { width, margin }, inRow, build));
    }
    cells.push(...missing(column, widths.length));
    const isHead = row.parentElement?.localName === "thead";
    rows += `<w:tr>${isHead ? "<w:trPr><w:tblHeader/></w:trPr>" : ""}${cells.join("")}</w:tr>`;
  }
  const properties = [
    place.isTurned && "<w:bidiVisual/>",
    `<w:tblW w:w="${room}" w:type="dxa"/>`,
    // Aligns the table's border, instead of its text, with the text around it.
    !place.isInTable && `<w:tblInd w:w="${place.indent * STEP + margin}" w:type="dxa"/>`,
    `<w:tblBorders>${BORDERS}</w:tblBorders>`,
    `<w:tblCellMar><w:top w:w="80" w:type="dxa"/><w:left w:w="${margin}" w:type="dxa"/><w:bottom w:w="80" w:type="dxa"/><w:right w:w="${margin}" w:type="dxa"/></w:tblCellMar>`,
  ];
  const columns = widths.map((width) => `<w:gridCol w:w="${width}"/>`).join("");
  // Word merges two tables without a paragraph between them, and reports a cell that ends with a table as damaged.
  const end = '<w:p><w:pPr><w:spacing w:after="0" w:line="240" w:lineRule="auto"/></w:pPr></w:p>';
  return `<w:tbl><w:tblPr>${properties.filter(Boolean).join("")}</w:tblPr><w:tblGrid>${columns}</w:tblGrid>${rows}</w:tbl>${end}`;
}
