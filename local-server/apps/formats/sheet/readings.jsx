import { useMemo } from "react";
import { showNumber } from "../../../../app/common/cells/show-number.ts";
import { readCell } from "../../../../app/common/cells/typed-value.ts";
import { records } from "../shared/follow.jsx";
import { settled } from "./marks.js";

/** How people write who have their programs in this language. Others may, too. */
export const USUAL = {
  comma: (1.5).toLocaleString().includes(","),
  dayFirst: !new Date(2000, 10, 2).toLocaleDateString().startsWith("11"),
};
const [DAY_FIRST, MONTH_FIRST] = [/^(1[3-9]|[23]\d)\//, /^\d\d?\/(1[3-9]|[23]\d)\//];

/** Whether 3/5/2026 is in May among these texts, or undefined. */
export function dayFirstIn(texts) {
  if (texts.some((text) => DAY_FIRST.test(text))) return true;
  return texts.some((text) => MONTH_FIRST.test(text)) ? false : undefined;
}

/** A number in brackets may also be that of a line, and 01.02.03 that of a thing. */
const THING = /^\(\d+\)$|^\d\d\.\d\d\.\d\d$/;
/** What a cell's text leaves open: what its marks mean, its month, or whether it is a text. Undefined for most. */
function doubtIn({ value }) {
  const { comma, dayFirst } = settled(String(value), true, true);
  const isMonthOpen = dayFirst && !DAY_FIRST.test(value) && !MONTH_FIRST.test(value);
  return comma ? "marks" : isMonthOpen ? "month" : THING.test(value) ? "text" : undefined;
}

/** What a cell comes to, also in words that say the same to everybody. */
function readingOf(cell) {
  const { kind, value, text, code } = readCell(cell);
  if (kind !== "number") return { cell, value: text, says: "text" };
  const says = /y/.test(code)
    ? showNumber(value, "d mmm yyyy")
    : showNumber(value, null, cell.comma).replace(/[.,]\d{3}$/, "$&0");
  return { cell, value, says };
}
/** Both things that such a cell can mean, each with the cell that says so. */
function readingsOf(cell) {
  const { nf, ...look } = cell.fmt ?? {};
  if (doubtIn(cell) === "text") return [look, { ...look, nf: "text" }].map((fmt) => readingOf({ ...cell, fmt }));
  return [true, false].map((way) => readingOf({ ...cell, ...settled(cell.value, way, way) }));
}

/**
 * Says how a text was read that can mean two things: in the cell that was `entered` just now, or else in the first of the chosen ones. One
 * press reads it otherwise. Marks and months go for all that this person has `written`: they mean the same each time.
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
