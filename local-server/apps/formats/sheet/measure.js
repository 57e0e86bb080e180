import { linesIn } from "../../../../app/common/cells/lines-in.ts";
import { roundTo, showNumber } from "../../../../app/common/cells/show-number.ts";
import { cellIn } from "./references.js";

/** How high a row and how wide a column is in pixels, unless the sheet says so. */
export const [ROW, COLUMN] = [24, 92];
const USUAL_SIZE = 13;
const LINE_HEIGHT = 1.3;
/** Beside a cell's text, and above and below it, with the cell's line. */
const [BESIDE, AROUND] = [11, 7];

const pen = document.createElement("canvas").getContext("2d");
function rulerFor({ b, i, fs }) {
  pen.font = `${i ? "italic " : ""}${b ? "bold " : ""}${fs || USUAL_SIZE}px Arial, "Liberation Sans", sans-serif`;
  return (text) => pen.measureText(text).width;
}

/**
 * A number as it fits into a cell of this width, or null: cut off, it would read as another one. Without a format of its own it may
 * lose decimals.
 */
export function fittingNumber({ text, look, value }, width) {
  const widthOf = rulerFor(look);
  const fits = (shown) => widthOf(shown) <= width - BESIDE;
  if (fits(text)) return text;
  if (value === undefined) return null;
  const shorter = Array.from({ length: 10 }, (_, at) => showNumber(roundTo(value, 9 - at), null));
  return shorter.find((shown) => fits(shown) && Number(shown) !== 0) ?? null;
}

/** The heights of a sheet's rows by their places from 0: a row is as high as its texts need. */
export function heightsIn(book, sheet, widths) {
  const heights = { ...sheet.record.rowHeights };
  for (const [reference, { value, fmt }] of sheet.cells) {
    if (!fmt?.wrap && !fmt?.fs && !String(value).includes("\n")) continue;
    const { column, row } = cellIn(reference);
    const { text, look, side } = book.shown(sheet.id, column, row);
    const width = look.wrap && !side ? (widths?.[column - 1] ?? COLUMN) - BESIDE : Number.POSITIVE_INFINITY;
    const lines = linesIn(text, Math.max(1, width), rulerFor(look));
    const height = Math.ceil(lines * (look.fs || USUAL_SIZE) * LINE_HEIGHT) + AROUND;
    heights[row - 1] = Math.max(heights[row - 1] ?? ROW, height);
  }
  return heights;
}
