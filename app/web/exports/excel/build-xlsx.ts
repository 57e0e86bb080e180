/*
 * Turns a stored sheet app model into the bytes of an .xlsx file. The model's outer shape is
 * asserted first; inner values are checked where they are read. Sheets are written one after
 * another, and a sheet's cells are visited before its XML header is assembled, because that visit
 * registers styles and widens columns. Row heights then follow from the final column widths. The
 * style table is shared by the sheets, so its XML is produced after the last one, just before
 * everything is packed together.
 */
import { columnOf, createCalculator, lettersOf } from "../../../common/cells/calculate.ts";
import { parseFormula } from "../../../common/cells/formula.ts";
import { createShownFormats } from "../../../common/cells/shown-format.ts";
import { numberFormatCode, readCell, type TypedValue } from "../../../common/cells/typed-value.ts";
import { isRecord } from "../../../common/is-record.ts";
import { buildPackage, relationshipsXml } from "../office-package.ts";
import { escapeXml, XML_DECLARATION } from "../xml.ts";
import { createYield } from "../zip.ts";
import { createColumns, USUAL_WIDTH } from "./columns.ts";
import { rewriteFormula } from "./formulas.ts";
import { type CellLook, createStyles, SHEET_NAMESPACE } from "./styles.ts";
import { textHeight } from "./text-height.ts";

/** Data model of a sheet app. The app's code can store anything, so every field is checked before use. */
export type SheetsWorkbook = {
  title?: unknown;
  /**
   * Ids in tab order. If this is empty, the export takes the keys of `sheets` instead.
   */
  sheetOrder: string[];
  sheets: Record<string, SheetRecord>;
  /** Cells by sheet id, then by reference: "A1". */
  cells: Record<string, Record<string, unknown> | undefined>;
};
type SheetRecord = {
  name?: unknown;
  /** In px, by index from 0. */
  rowHeights?: unknown;
  colWidths?: unknown;
  frozenRows?: unknown;
  frozenCols?: unknown;
};
/**
 * `given` is the name as the app stores it, which formulas refer to; `name` is the valid, unique
 * one written to the file. Lookups by name must use `given`, output must use `name`.
 */
type Sheet = { given: string; name: string; record: SheetRecord; cells: Record<string, unknown> };

const WORKBOOK_TYPES = "application/vnd.openxmlformats-officedocument.spreadsheetml";
/**
 * String length at which a sheet's XML is set aside as a finished chunk and a new one is started.
 */
const PIECE = 128 * 1024;
/** Limits of Excel. A file that exceeds them is reported as damaged. */
const LONGEST_NAME = 31;
const LONGEST_TEXT = 32_767;
const MAX_ROWS = 1_048_576;
const MAX_COLUMNS = 16_384;
/**
 * In points, like every row height in the file, whereas the model's sizes are in px.
 */
const USUAL_HEIGHT = 18;
const HIGHEST_ROW = 409;
const MAX_FROZEN = 50;

/**
 * Checks the containers and that every id in `sheetOrder` has a sheet with a text name. Cells,
 * sizes and frozen counts aren't checked here, so code that reads them must tolerate any value.
 */
export function assertSheetsWorkbook(model: unknown): asserts model is SheetsWorkbook {
  const isWorkbook =
    isRecord(model) &&
    Array.isArray(model.sheetOrder) &&
    isRecord(model.cells) &&
    isRecord(model.sheets) &&
    model.sheetOrder.every((id) => {
      const sheet = (model.sheets as Record<string, unknown>)[String(id)];
      return isRecord(sheet) && typeof sheet.name === "string";
    });
  if (!isWorkbook) throw new Error("This app does not store a Rivavodaz Avevez workbook, so it cannot be exported as .xlsx.");
}

/** Truncates a text without splitting a surrogate pair. */
const cut = (text: string, most: number) => text.slice(0, most).replace(/[\uD800-\uDBFF]$/, "");
const rounded = (value: number) => Math.round(value * 100) / 100;

/** Returns valid and unique sheet names for Excel. */
export function uniqueSheetNames(names: readonly string[]): string[] {
  // Excel reserves this name.
  const taken = new Set(["history"]);
  // Excel rejects names that begin or end with an apostrophe. This runs again after the cut, which
  // can expose a new space or apostrophe at the end.
  const cleaned = (name: string) => name.replace(/^['\s]+|['\s]+$/g, "");
  return names.map((given, at) => {
    // "Q1/Q2" becomes "Q1 Q2". If nothing is left of the second name, it becomes "Sheet2".
    const name = cleaned(cut(cleaned(given.replace(/[[\]:*?/\\\p{Cc}]/gu, " ")), LONGEST_NAME)) || `Sheet${at + 1}`;
    let unique = name;
    // Names that differ only in case count as equal in Excel: "Data" and "data" become "Data" and
    // "data (2)". The name is shortened to make room for the suffix, so " (2)" leaves 27 of the 31
    // characters.
    for (let count = 2; taken.has(unique.toLowerCase()); count++) {
      const end = ` (${count})`;
      unique = cut(name, LONGEST_NAME - end.length) + end;
    }
    taken.add(unique.toLowerCase());
    return unique;
  });
}

/**
 * "B12" gives column 2, row 12. Null for anything that isn't a plain uppercase reference, such as
 * "b12", "$A$1" or "A0", and for places beyond the limits: "ZZZ1" would be column 18,278.
 */
function placeOf(reference: string): { column: number; row: number } | null {
  const [, letters, digits] = /^([A-Z]{1,3})([1-9]\d*)$/.exec(reference) ?? [];
  if (!letters) return null;
  const [column, row] = [columnOf(letters), Number(digits)];
  return column <= MAX_COLUMNS && row <= MAX_ROWS ? { column, row } : null;
}

/** Returns the sizes by number from 1, sorted. */
function sizesIn(record: unknown, most: number): [number, number][] {
  // The model counts from 0 and the file from 1, so key "0" becomes place 1. Entries with a
  // fractional or out-of-range place, or a size that isn't a finite number, are dropped.
  return Object.entries(isRecord(record) ? record : {})
    .map(([key, size]) => [Number(key) + 1, size] as [number, number])
    .filter(([place, size]) => Number.isInteger(place) && place >= 1 && place <= most && Number.isFinite(size))
    .sort(([one], [other]) => one - other);
}

function viewXml({ frozenRows, frozenCols }: SheetRecord): string {
  // Missing or non-numeric counts become 0, negative ones 0, and 1000 becomes 50.
  const [rows, columns] = [frozenRows, frozenCols].map((count) =>
    Math.min(MAX_FROZEN, Math.max(0, Math.round(Number(count)) || 0)),
  ) as [number, number];
  if (!rows && !columns) return '<sheetView workbookViewId="0"/>';
  const split = `${columns ? ` xSplit="${columns}"` : ""}${rows ? ` ySplit="${rows}"` : ""}`;
  // The active pane is the one that scrolls. With 1 frozen row and 2 frozen columns it is
  // "bottomRight", and its first cell is C2.
  const active = rows && columns ? "bottomRight" : rows ? "bottomLeft" : "topRight";
  return `<sheetView workbookViewId="0"><pane${split} topLeftCell="${lettersOf(columns + 1)}${rows + 1}" activePane="${active}" state="frozen"/></sheetView>`;
}

/** Builds the .xlsx file. Regularly yields to the event loop, so that the page stays responsive. */
export async function buildXlsx(workbook: SheetsWorkbook): Promise<Uint8Array<ArrayBuffer>> {
  const ids = workbook.sheetOrder.length ? workbook.sheetOrder : Object.keys(workbook.sheets);
  // Excel requires at least one sheet, so a workbook without any gets an empty one, named
  // "Sheet1".
  const records = ids.length ? ids.map((id) => workbook.sheets[id]!) : [{}];
  const given = records.map(({ name }) => String(name ?? ""));
  const names = uniqueSheetNames(given);
  const sheets: Sheet[] = records.map((record, at) => {
    const kept = workbook.cells[ids[at] ?? ""];
    return { given: given[at]!, name: names[at]!, record, cells: isRecord(kept) ? kept : {} };
  });
  // The exact spelling wins, so that sheets whose names differ only in case stay distinguishable.
  // Among equal names the first sheet is taken.
  const sheetOf = (name: string) =>
    sheets.find((sheet) => sheet.given === name) ?? sheets.find((sheet) => sheet.given.toLowerCase() === name.toLowerCase());
  const nameOf = (name: string) => sheetOf(name)?.name;
  function cellAt(sheet: Sheet, reference: string) {
    const cell = sheet.cells[reference];
    return isRecord(cell) ? cell : undefined;
  }
  const formatOf = createShownFormats(cellAt, sheetOf);
  const styles = createStyles();
  const pause = createYield();
  // The calculator identifies a sheet by its index as text, because names may occur twice.
  // Undefined if no sheet has the name.
  const placeIn = (name: string) => {
    const sheet = sheetOf(name);
    return sheet && String(sheets.indexOf(sheet));
  };
  const sizes = new Map<string, { columns: number; rows: number }>();
  const calculate = createCalculator({
    cellAt: (at, reference) => cellAt(sheets[Number(at)]!, reference),
    sheetOf: placeIn,
    // Highest used column and row: cells B2 and A10 give 2 columns and 10 rows. Invalid references
    // count as 0. The result is cached, which relies on the cells not changing during the export.
    sizeOf(at) {
      const size = sizes.get(at) ?? { columns: 0, rows: 0 };
      if (sizes.has(at)) return size;
      for (const reference in sheets[Number(at)]!.cells) {
        const { column, row } = placeOf(reference) ?? { column: 0, row: 0 };
        size.columns = Math.max(size.columns, column);
        size.rows = Math.max(size.rows, row);
      }
      sizes.set(at, size);
      return size;
    },
  });

  type Columns = ReturnType<typeof createColumns>;
  // Besides returning the XML, this registers the cell's style and may widen its column, so it
  // must run for all cells of a sheet before the columns are written. Returns an empty string for
  // an empty cell without a style.
  function cellXml(sheet: Sheet, reference: string, typed: TypedValue, look: CellLook, column: number, columns: Columns): string {
    // For a number, the format that came with the typed value decides, even if there is none; the
    // look's own format isn't consulted then.
    const own = typed.kind === "number" ? (typed.code ?? null) : numberFormatCode(look);
    const code = typed.kind === "formula" ? formatOf(sheet, reference) : own;
    const style = styles.styleFor(look, code);
    // Only numbers with a format need a wider column: others are shortened by spreadsheet programs.
    if (code && !columns.isGiven(column)) {
      // A formula has to be calculated here, since its width depends on the result. Results that
      // aren't numbers leave the column as it is.
      const shown =
        typed.kind === "formula" ? calculate(String(sheets.indexOf(sheet)), reference) : typed.kind === "number" && typed.value;
      if (typeof shown === "number") columns.fit(column, shown, code, look);
    }
    const start = `<c r="${reference}"${style ? ` s="${style}"` : ""}`;
    if (typed.kind === "empty") return style ? `${start}/>` : "";
    if (typed.kind === "number") return `${start}><v>${typed.value}</v></c>`;
    if (typed.kind === "boolean") return `${start} t="b"><v>${Number(typed.value)}</v></c>`;
    // A formula that can't be parsed is written as text with its equals sign, so the person's
    // input is kept. A parsed one is written without a result; `fullCalcOnLoad` in the workbook
    // part makes the spreadsheet program calculate it on opening.
    const formula = typed.kind === "formula" ? parseFormula(typed.formula) : null;
    if (formula) return `${start}><f>${escapeXml(rewriteFormula(formula.tokens, nameOf))}</f></c>`;
    const text = typed.kind === "formula" ? `=${typed.formula}` : typed.text;
    // The text is cut before escaping: the limit applies to the real characters, and an entity
    // such as an escaped ampersand can't be split.
    return `${start} t="inlineStr"><is><t xml:space="preserve">${escapeXml(cut(text, LONGEST_TEXT))}</t></is></c>`;
  }

  /** Returns the displayed text of a cell with line wrapping; empty for other cells. */
  function textIn(sheet: Sheet, reference: string, { wrap }: CellLook): string {
    const shown = wrap && calculate(String(sheets.indexOf(sheet)), reference);
    return typeof shown === "string" ? shown : "";
  }

  /** Builds the XML of a sheet, in chunks. */
  async function piecesOf(sheet: Sheet): Promise<string[]> {
    // Cells grouped by row number, because the model may hold them in any order.
    const rows = new Map<number, { column: number; xml: string; text: string; look: CellLook }[]>();
    const columns = createColumns(sizesIn(sheet.record.colWidths, MAX_COLUMNS));
    for (const reference in sheet.cells) {
      const rest = pause();
      // Awaiting undefined would cost time, too.
      if (rest) await rest;
      const [place, cell] = [placeOf(reference), sheet.cells[reference]];
      if (!place || !isRecord(cell)) continue;
      const fmt: CellLook = isRecord(cell.fmt) ? cell.fmt : {};
      // Spreadsheet programs show line breaks only in cells with wrapping.
      const look = String(cell.value).includes("\n") ? { ...fmt, wrap: true } : fmt;
      const xml = cellXml(sheet, reference, readCell({ ...cell, fmt: look }), look, place.column, columns);
      if (!xml) continue;
      const written = { column: place.column, xml, text: textIn(sheet, reference, look), look };
      const row = rows.get(place.row);
      if (row) row.push(written);
      else rows.set(place.row, [written]);
    }
    const heights = new Map(sizesIn(sheet.record.rowHeights, MAX_ROWS));
    // Rows with a custom height but no cells must be written too, or their height would be lost.
    for (const row of heights.keys()) if (!rows.has(row)) rows.set(row, []);
    const pieces: string[] = [];
    let piece = `${XML_DECLARATION}<worksheet xmlns="${SHEET_NAMESPACE}"><sheetViews>${viewXml(sheet.record)}</sheetViews><sheetFormatPr defaultColWidth="${USUAL_WIDTH}" defaultRowHeight="${USUAL_HEIGHT}"/>${columns.toXml()}<sheetData>`;
    // Excel expects rows, and the cells within a row, in ascending order.
    for (const number of [...rows.keys()].sort((one, other) => one - other)) {
      await pause();
      const height = heights.get(number);
      const cells = rows.get(number)!.sort((one, other) => one.column - other.column);
      // Must follow the loop over all cells, because wrapping depends on the final column widths.
      // Cells without wrapped text need 0, which leaves the row at its default height.
      const needed = cells.map(({ column, text, look }) =>
        text ? Math.max(USUAL_HEIGHT, textHeight(text, look, columns.widthOf(column))) : 0,
      );
      // A custom row height overrides the calculated one.
      const points = Math.min(HIGHEST_ROW, Math.max(0, ...(height === undefined ? needed : [rounded(height * 0.75)])));
      // A custom height of 40 px becomes 30 points, and 600 px is capped at 409. A custom height
      // of 0 is still written, hence the separate check for undefined.
      const size = points || height !== undefined ? ` ht="${points}"${height === undefined ? "" : ' customHeight="1"'}` : "";
      piece += `<row r="${number}"${size}>${cells.map(({ xml }) => xml).join("")}</row>`;
      if (piece.length < PIECE) continue;
      pieces.push(piece);
      piece = "";
    }
    return [...pieces, `${piece}</sheetData></worksheet>`];
  }

  const sheetParts = [];
  // One sheet at a time, and complete before `styles.toXml()` below: the styles part must contain
  // every style the cells refer to.
  for (const [at, sheet] of sheets.entries()) {
    sheetParts.push({
      name: `xl/worksheets/sheet${at + 1}.xml`,
      contentType: `${WORKBOOK_TYPES}.worksheet+xml`,
      data: await piecesOf(sheet),
    });
  }
  // The number in `rId` must match the relationships below, where sheet 1 has `rId1`. The styles
  // take the next free id, `rId4` for three sheets.
  const list = sheets.map(({ name }, at) => `<sheet name="${escapeXml(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`);
  return buildPackage({
    title: typeof workbook.title === "string" ? workbook.title : "Spreadsheet",
    parts: [
      {
        name: "xl/workbook.xml",
        contentType: `${WORKBOOK_TYPES}.sheet.main+xml`,
        data: `${XML_DECLARATION}<workbook xmlns="${SHEET_NAMESPACE}" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"><sheets>${list.join("")}</sheets><calcPr calcId="0" fullCalcOnLoad="1"/></workbook>`,
      },
      {
        name: "xl/_rels/workbook.xml.rels",
        data: relationshipsXml([
          ...sheets.map((_, at) => ({ id: `rId${at + 1}`, type: "worksheet", target: `worksheets/sheet${at + 1}.xml` })),
          { id: `rId${sheets.length + 1}`, type: "styles", target: "styles.xml" },
        ]),
      },
      { name: "xl/styles.xml", contentType: `${WORKBOOK_TYPES}.styles+xml`, data: styles.toXml() },
      ...sheetParts,
    ],
  });
}
