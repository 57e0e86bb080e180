/*
 * Measures the export of a large workbook in a page: how long it takes, and for how long it blocks
 * the main thread. The workbook is built once in the page and stays there as a global, so no round
 * pays for its transfer. Both tests use the same baseline, which writes the same cells as CSV.
 */
import type { Page } from "playwright-core";
import { beforeAll, test } from "vitest";
import { compare } from "../benchmark.ts";
import { openModulePage } from "../module-page.ts";

declare const part: { buildXlsx: (workbook: object) => Promise<Uint8Array> };

let page: Page;
beforeAll(async () => {
  page = await openModulePage("exports/excel/build-xlsx.ts");
  await page.evaluate(() => {
    // One kind for each column from A to E. Row 2 gets "Entry 2", "2.25", "=B2*2", the percentage
    // and the date.
    const kinds = [
      (row: number) => `Entry ${row}`,
      (row: number) => `${row}.25`,
      (row: number) => `=B${row}*2`,
      () => "12%",
      () => "2026-03-05",
    ];
    const cells: Record<string, object> = {};
    for (let row = 1; row <= 10_000; row++)
      for (const [at, value] of kinds.entries())
        cells[`${"ABCDE"[at]}${row}`] = { value: value(row), fmt: at === 1 ? { nf: "currency" } : undefined };
    Object.assign(globalThis, { workbook: { sheetOrder: ["s"], sheets: { s: { name: "Large" } }, cells: { s: cells } } });
  });
});

const asCsv = () =>
  page.evaluate(async () => {
    const { cells } = (globalThis as unknown as { workbook: { cells: { s: Record<string, { value: string }> } } }).workbook;
    const begun = performance.now();
    const rows: string[][] = [];
    for (const [place, { value }] of Object.entries(cells.s)) {
      // "C12" gives column C and row 12; the letter's code 67 minus 65 is index 2. This holds for
      // columns of one letter.
      const [, column, row] = /^([A-Z]+)(\d+)$/.exec(place)!;
      rows[Number(row)] ??= [];
      rows[Number(row)]![column!.charCodeAt(0) - 65] = `"${value.replaceAll('"', '""')}"`;
    }
    // Reading the blob back includes the encoding of the text as bytes in the time.
    await new Blob([rows.map((row) => row.join(",")).join("\n")]).arrayBuffer();
    return performance.now() - begun;
  });
/** The export's duration, and the longest time for which it blocked the main thread. */
const asWorkbook = () =>
  page.evaluate(async () => {
    const begun = performance.now();
    let [last, standstill] = [begun, 0];
    // The timer can't fire while the main thread is busy, so a long gap between two ticks shows a
    // block. Ticks at 100 and 340 ms count as 240 ms.
    const timer = setInterval(() => {
      standstill = Math.max(standstill, performance.now() - last);
      last = performance.now();
    });
    await part.buildXlsx((globalThis as unknown as { workbook: object }).workbook);
    clearInterval(timer);
    // The last block may end with the export itself, before another tick, so the time since the
    // last tick counts too.
    return { time: performance.now() - begun, standstill: Math.max(standstill, performance.now() - last) };
  });

test("exporting a workbook", () =>
  compare({
    name: "A workbook of 50,000 cells, against the same cells as CSV",
    limit: 10,
    bare: asCsv,
    ours: async () => (await asWorkbook()).time,
  }));

test("the longest block of the main thread during the export", () =>
  compare({
    name: "The longest time that the page stands still for it, against making that CSV",
    limit: 2,
    bare: asCsv,
    ours: async () => (await asWorkbook()).standstill,
  }));
