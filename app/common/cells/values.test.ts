/*
 * Checks through whole calculations how cell texts are read as numbers and how numbers are turned
 * back into text. Each test builds a small sheet in memory and asks a calculator for the results,
 * so reading, matching and joining are covered together.
 */
import { expect, test } from "vitest";
import { createCalculator } from "./calculate.ts";

test("items are found by numbers that are stored as text, and their amounts are summed", () => {
  // Without this format, 01.02.03 would be read as a date.
  const text = { nf: "text" };
  const cells: Record<string, object> = {
    A1: { value: "4711", fmt: text },
    A2: { value: "01.02.03", fmt: text },
    A3: { value: 4711 },
    B1: { value: "5" },
    B2: { value: "7" },
    B3: { value: "20" },
  };
  const resultOf = (value: string) =>
    createCalculator({
      cellAt: (_, reference) => (reference === "C1" ? { value } : cells[reference]),
      sheetOf: () => "",
      sizeOf: () => ({ columns: 3, rows: 3 }),
    })("", "C1");
  // A1 matches both the text and the number 4711, so the first sum is 5 + 20 = 25. For the same
  // reason, "<>4711" leaves only A2.
  expect(
    ["=SUMIF(A1:A3,A1,B1:B3)", '=SUMIF(A1:A3,"01.02.03",B1:B3)', "=VLOOKUP(A2,A1:B3,2,FALSE)", '=COUNTIF(A1:A3,"<>4711")'].map(
      resultOf,
    ),
  ).toEqual([25, 7, 7, 1]);
});

test("a number in a text has the sheet's notation, and a condition isn't changed", () => {
  const cells: Record<string, object> = { A1: { value: "1.125" }, A2: { value: "1.5" }, A3: { value: "500" } };
  const formulas = [
    '="Sum: "&A2',
    '=CONCATENATE(A2," kg")',
    '=TEXTJOIN("; ",TRUE,A1:A3)',
    '=COUNTIF(A1:A3,">"&A1)',
    '=(A1&"")*2',
  ];
  const resultOf = (value: string, hasComma: boolean) =>
    createCalculator({
      cellAt: (_, reference) => (reference === "C1" ? { value } : cells[reference]),
      sheetOf: () => "",
      sizeOf: () => ({ columns: 3, rows: 3 }),
      hasComma: () => hasComma,
    })("", "C1");
  // Only joined text that is shown gets the decimal comma. If ">"&A1 became ">1,125", the limit
  // would be 1125 and the count 0 instead of 2.
  expect(formulas.map((formula) => resultOf(formula, true))).toEqual(["Sum: 1,5", "1,5 kg", "1,125; 1,5; 500", 2, 2.25]);
  expect(formulas.map((formula) => resultOf(formula, false))).toEqual(["Sum: 1.5", "1.5 kg", "1.125; 1.5; 500", 2, 2.25]);
});

test("numbers typed on Japanese and Arabic keyboards are recognized", () => {
  const typed = [
    "１２",
    "１，２３４．５",
    "－５００",
    "￥３００",
    "1,500円",
    "５０％",
    "١٢٫٥",
    "١٬٢٣٤",
    "2026/3/5",
    "２０２６／０３／０５",
    "5²",
    "０１２３",
    "（１）",
  ];
  const cells = Object.fromEntries(typed.map((value, at) => [`A${at + 1}`, { value }]));
  const calculate = createCalculator({
    cellAt: (_, reference) => cells[reference],
    sheetOf: () => "",
    sizeOf: () => ({ columns: 1, rows: typed.length }),
  });
  // 46086 is the day number of March 5, 2026. Texts that aren't numbers keep their full-width
  // characters, and the leading zero makes ０１２３ a code.
  expect(Object.keys(cells).map((reference) => calculate("", reference))).toEqual([
    ...[12, 1234.5, -500, 300, 1500, 0.5, 12.5, 1234, 46086, 46086],
    ...["5²", "０１２３", "（１）"],
  ]);
});
