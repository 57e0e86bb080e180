/*
 * Calculates small sheets of typed texts cell by cell, to check that an ambiguous "1.234" becomes
 * 1.234 or 1234 depending on the other numbers in its column and, failing those, in the whole
 * sheet.
 */
import { expect, test } from "vitest";
import { createCalculator, lettersOf } from "./calculate.ts";
import { createDecimalMarks } from "./decimal-marks.ts";

test.each([
  ["its column writes a comma", [["1.250,00", "1.234", "-1.234", "1,234", "1,799 €"]], [[1250, 1234, -1234, 1.234, 1.799]]],
  [
    "its column writes a point",
    [
      ["12.5", "1.234"],
      ["9,90", "2,50", "1.234"],
    ],
    [
      [12.5, 1.234],
      [9.9, 2.5, 1234],
    ],
  ],
  [
    "only its neighbours say it",
    [
      ["Rolls", "1.234"],
      ["3.10.2026", "1.299 €"],
    ],
    [
      ["Rolls", 1234],
      [46298, 1299],
    ],
  ],
  ["only English ones do", [["1.234", "1,234"], ["$1,234.50"]], [[1.234, 1234], [1234.5]]],
  ["nothing says it", [["1.234", "1,234", "750 €", "$1,299", "12"]], [[1.234, 1234, 750, 1299, 12]]],
])("1.234 counts as it reads where %s", (_where, columns, counted) => {
  const cells = new Map<string, { value: string }>(
    columns.flatMap((values, at) => values.map((value, row) => [`${lettersOf(at + 1)}${row + 1}`, { value }] as const)),
  );
  const marks = createDecimalMarks(() => cells);
  const calculate = createCalculator({
    // The mark is looked up on demand, by the cell's own reference, so it is tied to the column of
    // the cell being calculated.
    cellAt: (_, reference) => ({ ...cells.get(reference), hasComma: () => marks(reference) }),
    sheetOf: () => "",
    sizeOf: () => ({ columns: 2, rows: 5 }),
  });
  // Dates come back as day numbers: "3.10.2026" counts as 46298.
  expect(columns.map((values, at) => values.map((_, row) => calculate("", `${lettersOf(at + 1)}${row + 1}`)))).toEqual(counted);
});
