import { showNumber } from "../../../common/cells/show-number.ts";
import type { CellLook } from "./styles.ts";

/** Default column width. All widths in this file are in characters. */
export const USUAL_WIDTH = 12.43;
const WIDEST = 255;
/** Default font size in px. */
const USUAL_SIZE = 13;

/**
 * Column widths of a sheet. Columns without a given width are widened for their numbers, because spreadsheet programs show "###" for a
 * number that doesn't fit.
 */
export function createColumns(given: readonly [column: number, pixels: number][]) {
  const widths = new Map(given.map(([column, pixels]) => [column, Math.max(0, (pixels - 5) / 7)]));
  const isGiven = new Set(widths.keys());
  /** Largest number so far by column and format. Smaller numbers need no measurement. */
  const largest = new Map<string, number>();
  return {
    isGiven: (column: number) => isGiven.has(column),
    widthOf: (column: number) => widths.get(column) ?? USUAL_WIDTH,
    /** Widens the column for a formatted number. */
    fit(column: number, value: number, code: string, { b, fs }: CellLook) {
      if (isGiven.has(column)) return;
      const key = `${column} ${b ? "b" : ""}${fs ?? ""} ${code}`;
      // The minus sign counts as one more digit.
      const size = value < 0 ? value * -10 : value;
      if (size <= (largest.get(key) ?? -1)) return;
      largest.set(key, size);
      const width = (showNumber(value, code).length + 1) * (b ? 1.1 : 1) * Math.max(1, Number(fs) / USUAL_SIZE || 1);
      if (width > (widths.get(column) ?? USUAL_WIDTH)) widths.set(column, width);
    },
    toXml(): string {
      const columns = [...widths].sort(([one], [other]) => one - other);
      const list = columns.map(([column, width]) => {
        const letters = Math.min(WIDEST, Math.round(width * 100) / 100);
        return `<col min="${column}" max="${column}" width="${letters}" customWidth="1"/>`;
      });
      return list.length ? `<cols>${list.join("")}</cols>` : "";
    },
  };
}
