import { expect, test } from "vitest";
import { readCell } from "../../../../app/common/cells/typed-value.ts";
import MARKS from "./marks.js?raw";

const { commaIn, commasIn, settled } = await import(/* @vite-ignore */ `data:text/javascript,${encodeURIComponent(MARKS)}`);

const OPEN = ["1.234", "-1.234", "1,234", "1,799 €"];
const [BY_COMMA, BY_POINT] = [
  [1234, -1234, 1.234, 1.799],
  [1.234, -1.234, 1234, 1799],
];
test.each([
  ["its column writes a comma", [["1.250,00", "12,5%"], ["2.5"]], BY_COMMA],
  [
    "its column writes a point",
    [
      ["12.5", "1,250,000"],
      ["9,90", "2,50", "3,10"],
    ],
    BY_POINT,
  ],
  ["only its neighbours say it", [["Rolls", "3.10.2026", "v1.2"], ["1.250.000"], ["CHF 12,50"]], BY_COMMA],
  ["another such number was settled", [["12"], [{ value: "2.345", comma: true }]], BY_COMMA],
  ["one of its column was", [[{ value: "2,345", comma: false }], ["9,90 €", "2,50"]], BY_POINT],
  ["only English ones do", [["750 €"], ["$1,234.50"]], BY_POINT],
  ["nothing says it", [["12", "1.234", "2,345 €", "5.3.2026", { value: "12.5", comma: null }]], BY_POINT],
])("a number with one mark counts as it reads where %s", (_where, columns, counted) => {
  const cells = columns.flatMap((values, column) =>
    values.map((value) => [column, typeof value === "string" ? { value } : value]),
  );
  const typed = OPEN.map((text) => settled(text, commasIn(cells)(0)));
  expect(typed.map(({ value, comma }) => readCell(value, {}, comma))).toMatchObject(counted.map((value) => ({ value })));
});

test("a number that somebody changes by a digit keeps its decimals, whatever its column writes", () => {
  const changed = [{ value: "12.5" }, { value: "12,5" }, { value: "1.250", comma: null }].map((cell) => Boolean(commaIn(cell)));
  expect(changed.map((comma) => readCell(comma ? "12,525" : "12.525", {}, comma))).toMatchObject(
    changed.map(() => ({ value: 12.525 })),
  );
  expect(changed).toEqual([false, true, false]);
});

test("an address of computers is no amount, and says nothing of how amounts are written", () => {
  const address = "192.168.100.200";
  expect(readCell(address, {})).toEqual({ kind: "text", text: address });
  expect(commasIn([[0, { value: address }]])(1)).toBeUndefined();
  expect(readCell("1.234.567.890", {})).toMatchObject({ value: 1_234_567_890 });
});
