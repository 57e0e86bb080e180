/*
 * Checks how ambiguous numbers and dates are understood: by looking at many cells, at a single
 * text, or at the flags stored with it. The stored form is passed to readCell, so these tests also
 * cover the agreement between both modules.
 */
import { expect, test } from "vitest";
import { readCell } from "../../../../app/common/cells/typed-value.ts";
import MARKS from "./marks.js?raw";

/**
 * Runs the source text as a module of its own. Relative imports can't be resolved from a data URL,
 * so marks.js has to do without them.
 */
const { commaIn, ownComma, settled } = await import(/* @vite-ignore */ `data:text/javascript,${encodeURIComponent(MARKS)}`);

test.each([
  ["amounts have a comma", ["1.250,00", "12,5%", "2.50"], true],
  ["amounts have a point", ["12.50", "$1,250.99", "3,10"], false],
  ["sections stand beside them", ["1.1", "1.2", "2.1", "9,90 €"], true],
  ["formulas stand beside them", ["12.50", "=ROUND(A1,2)", "=ROUND(A2,2)"], false],
  ["there are millions", ["1,250", "2,750,000"], false],
  ["somebody said so", [{ value: "2.345", comma: true }], true],
  [
    "nothing shows it",
    ["12", "1.1", "1.234", "2,345 €", "5.3.2026", "05.03.26", "192.168.100.200", { value: "12.50", comma: null }],
    undefined,
  ],
])("whether decimals begin with a comma where %s", (_where, cells, found) => {
  expect(commaIn(cells.map((cell) => (typeof cell === "string" ? { value: cell } : cell)))).toBe(found);
});

// The second column is the reading with decimal comma and day first, the third the one without: 3
// May or 5 March 2026.
test.each([
  ["1.234", 1234, 1.234],
  ["-1,234", -1.234, -1234],
  ["1,799 €", 1.799, 1799],
  ["CHF 1,799", 1.799, 1799],
  ["$1,799", 1799, 1799],
  ["3/5/2026", 46145, 46086],
  ["13/5/2026 2:30 PM", 46155 + 14.5 / 24, "13/5/2026 2:30 PM"],
])("%s keeps what it meant when it was typed", (text, forSome, forOthers) => {
  const values = [true, false].map((way) => {
    const typed = readCell(settled(text, way, way));
    return typed.kind === "number" ? typed.value : text;
  });
  expect(values).toEqual([forSome, forOthers]);
  expect(readCell({ value: "3/5/2026" })).toEqual({ kind: "text", text: "3/5/2026" });
});

// A leading zero or a group that isn't three digits long rules out thousands.
test("editing a digit of a number preserves its notation", () => {
  const texts = ["0.125", "0,125", "12.3456", "1234,567", "1.234,56", "1.250", "$1,250"];
  expect(texts.map((value) => ownComma({ value }))).toEqual([false, true, false, true, true, undefined, undefined]);
  expect([true, null].map((comma) => ownComma({ value: "1.250", comma }))).toEqual([true, false]);
});

// Both texts consist of three-digit groups after the first point, yet only one is a number.
test("an IP address isn't an amount", () => {
  const address = "192.168.100.200";
  expect(readCell({ value: address })).toEqual({ kind: "text", text: address });
  expect(readCell({ value: "1.234.567.890" })).toMatchObject({ value: 1_234_567_890 });
});
