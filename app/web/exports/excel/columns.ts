import { showNumber } from "../../../common/cells/show-number.ts";
import type { CellLook } from "./styles.ts";

/** All widths here are in letters. */
export const USUAL_WIDTH = 12.43;
const WIDEST = 255;
/** What text is high in pixels, unless the cell says so. */
const USUAL_SIZE = 13;

/** The columns of a sheet: as wide as `given` says, and else wide enough for their numbers. Programs show "###" where one doesn't fit. */
export function createColumns(given: readonly [column: number, pixels: number][]) {
  const widths = new Map(given.map(([column, pixels]) => [column, Math.max(0, (pixels - 5) / 7)]));
  const isGiven = new Set(widths.keys());
  /** By column and look, the largest number so far: a smaller one is no longer. */
  const largest = new Map<string, number>();
  return {
    isGiven: (column: number) => isGiven.has(column),
    widthOf: (column: number) => widths.get(column) ?? USUAL_WIDTH,
    /** Makes room for a number in this format. */
    fit(column: number, value: number, code: string, { b, fs }: CellLook) {
      if (isGiven.has(column)) return;
      const key = `${column} ${b ? "b" : ""}${fs ?? ""} ${code}`;
      // The sign is a letter more.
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
