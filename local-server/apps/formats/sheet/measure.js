import { linesIn } from "../../../../app/common/cells/lines-in.ts";
import { roundTo, showNumber } from "../../../../app/common/cells/show-number.ts";
import { cellIn } from "./references.js";

/** The default height of a row and width of a column, in pixels. */
export const [ROW, COLUMN] = [24, 92];
const USUAL_SIZE = 13;
const LINE_HEIGHT = 1.3;
/** Horizontal and vertical padding of a cell including its border, in pixels. */
const [BESIDE, AROUND] = [11, 7];

/** Shorter numbers fit into any column of the default width, so they needn't be measured. */
const SHORT = 9;

const pen = document.createElement("canvas").getContext("2d");
function rulerFor({ b, i, fs }) {
  pen.font = `${i ? "italic " : ""}${b ? "bold " : ""}${fs || USUAL_SIZE}px Arial, "Liberation Sans", sans-serif`;
  return (text) => pen.measureText(text).width;
}

/**
 * Shortens a number to fit the width of its cell, or returns null: a truncated number would look like another one. Decimals are dropped
 * only if the number has no format.
 */
export function fittingNumber({ text, look, value, hasComma }, width) {
  const widthOf = rulerFor(look);
  const fits = (shown) => widthOf(shown) <= width - BESIDE;
  if (fits(text)) return text;
  if (value === undefined) return null;
  const shorter = Array.from({ length: 10 }, (_, at) => showNumber(roundTo(value, 9 - at), null, hasComma));
  return shorter.find((shown) => fits(shown) && /[1-9]/.test(shown)) ?? null;
}

/** The column widths by index. Columns without a set width are wide enough for formatted numbers. */
export function widthsIn(book, sheet) {
  const sized = sheet.record.colWidths ?? {};
  const widths = { ...sized };
  for (const [reference, { value: typed, fmt }] of sheet.cells) {
    const { column, row } = cellIn(reference);
    const isShort = !fmt && String(typed).length < SHORT && !String(typed).startsWith("=");
    if (isShort || column - 1 in sized) continue;
    const { text, look, side, value } = book.shown(sheet.id, column, row);
    if (side !== "right" || value !== undefined) continue;
    widths[column - 1] = Math.max(widths[column - 1] ?? COLUMN, Math.ceil(rulerFor(look)(text)) + BESIDE);
  }
  return widths;
}

/** The row heights by index. A row is as high as its texts need. */
export function heightsIn(book, sheet, widths) {
  const heights = { ...sheet.record.rowHeights };
  for (const [reference, { value, fmt }] of sheet.cells) {
    if (!fmt?.wrap && !fmt?.fs && !String(value).includes("\n")) continue;
    const { column, row } = cellIn(reference);
    const { text, look, side } = book.shown(sheet.id, column, row);
    const width = look.wrap && !side ? (widths[column - 1] ?? COLUMN) - BESIDE : Number.MAX_SAFE_INTEGER;
    const lines = linesIn(text, Math.max(1, width), rulerFor(look));
    const height = Math.ceil(lines * (look.fs || USUAL_SIZE) * LINE_HEIGHT) + AROUND;
    heights[row - 1] = Math.max(heights[row - 1] ?? ROW, height);
  }
  return heights;
}
