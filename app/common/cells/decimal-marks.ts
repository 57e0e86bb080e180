import { decimalMarkIn } from "./typed-value.ts";

type Cell = { value?: unknown };

/**
 * Says of each cell of a sheet whether decimals begin with a comma there. The numbers of its column decide that leave no doubt, such as
 * "1.250,00" and "12.5", and where there are none, those of the whole sheet: by a comma where at least half of them have one.
 */
export function createDecimalMarks(cells: () => Iterable<readonly [reference: string, cell: unknown]>) {
  /** By column, and for the whole sheet by "". */
  let counts: Map<string, { commas: number; points: number }> | undefined;
  const columnOf = (reference: string) => reference.replace(/\d+/, "");

  function count() {
    const found = new Map([["", { commas: 0, points: 0 }]]);
    for (const [reference, cell] of cells()) {
      const { value } = (cell ?? {}) as Cell;
      const mark = typeof value === "string" && decimalMarkIn(value);
      if (!mark) continue;
      const column = columnOf(reference);
      if (!found.has(column)) found.set(column, { commas: 0, points: 0 });
      for (const place of ["", column]) found.get(place)![mark === "," ? "commas" : "points"]++;
    }
    return found;
  }
  return function hasComma(reference: string): boolean {
    // Most sheets never ask.
    counts ??= count();
    const { commas, points } = counts.get(columnOf(reference)) ?? counts.get("")!;
    return commas > 0 && commas >= points;
  };
}
