import { useMemo } from "react";
import { showNumber } from "../../../../app/common/cells/show-number.ts";
import { readCell } from "../../../../app/common/cells/typed-value.ts";
import { records } from "../shared/follow.jsx";
import { settled } from "./marks.js";

/** The usual notation of numbers and dates in the browser's language. */
export const USUAL = {
  comma: (1.5).toLocaleString().includes(","),
  dayFirst: !new Date(2000, 10, 2).toLocaleDateString().startsWith("11"),
};
const [DAY_FIRST, MONTH_FIRST] = [/^(1[3-9]|[23]\d)\//, /^\d\d?\/(1[3-9]|[23]\d)\//];

/** Whether 3/5/2026 is in May, judged by other dates in these texts. Undefined if none shows it. */
export function dayFirstIn(texts) {
  if (texts.some((text) => DAY_FIRST.test(text))) return true;
  return texts.some((text) => MONTH_FIRST.test(text)) ? false : undefined;
}

/** A number in brackets can be negative or number a line, and 01.02.03 can be a date or a part number. */
const THING = /^\(\d+\)$|^\d\d\.\d\d\.\d\d$/;
/** What is ambiguous in a cell's text: the separators, the month, or whether it is a text. Undefined if nothing is. */
function doubtIn({ value }) {
  const { comma, dayFirst } = settled(String(value), true, true);
  const isMonthOpen = dayFirst && !DAY_FIRST.test(value) && !MONTH_FIRST.test(value);
  return comma ? "marks" : isMonthOpen ? "month" : THING.test(value) ? "text" : undefined;
}

/** The meaning of a cell, with an unambiguous description. */
function readingOf(cell) {
  const { kind, value, text, code } = readCell(cell);
  if (kind !== "number") return { cell, value: text, says: "text" };
  const says = /y/.test(code)
    ? showNumber(value, "d mmm yyyy")
    : showNumber(value, null, cell.comma).replace(/[.,]\d{3}$/, "$&0");
  return { cell, value, says };
}
/** Both possible meanings of an ambiguous cell, each with the cell that has this meaning. */
function readingsOf(cell) {
  const { nf, ...look } = cell.fmt ?? {};
  if (doubtIn(cell) === "text") return [look, { ...look, nf: "text" }].map((fmt) => readingOf({ ...cell, fmt }));
  return [true, false].map((way) => readingOf({ ...cell, ...settled(cell.value, way, way) }));
}

/**
 * Shows how an ambiguous text was read, with a button for the other reading: for the cell that was just `entered`, otherwise for the first
 * selected one. For separators and months, the button changes all cells in `written`, because a person always uses the same notation.
 */
export function Reading({ sheet, area, entered, written, onChange }) {
  const { left, right, top, bottom } = area;
  const found = useMemo(() => {
    const cellOf = (key) => [key, sheet.seen(records.get(key))];
    const isOpen = ([, cell]) => {
      const [one, other] = cell && doubtIn(cell) ? readingsOf(cell) : [];
      return one && one.value !== other.value;
    };
    const chosen = [];
    for (let row = top; row <= Math.min(bottom, sheet.rows); row++)
      for (let column = left; column <= Math.min(right, sheet.columns); column++) chosen.push(cellOf(sheet.keyAt(column, row)));
    const news = [cellOf(entered)].filter(isOpen);
    const open = news.length ? news : chosen.filter(isOpen);
    if (!open.length) return null;
    const doubt = doubtIn(open[0][1]);
    const others = doubt === "text" ? [] : written.map(cellOf).filter(isOpen);
    return { cell: open[0][1], cells: [...open, ...others].filter(([, cell]) => doubtIn(cell) === doubt) };
  }, [sheet, left, right, top, bottom, entered, written]);
  if (!found) return null;
  const now = readingOf(found.cell);
  const choose = (at) => onChange(Object.fromEntries(found.cells.map(([key, cell]) => [key, readingsOf(cell)[at].cell])));
  return (
    <>
      <span role="status">
        {found.cell.value.trim()} is {now.says}
      </span>
      {readingsOf(found.cell).map(
        ({ value, says }, at) =>
          value !== now.value && (
            <button key={says} type="button" onClick={() => choose(at)}>
              Make it {says}
            </button>
          ),
      )}
    </>
  );
}
