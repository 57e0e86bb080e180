import { createCalculator } from "../../../../app/common/cells/calculate.ts";
import { showNumber } from "../../../../app/common/cells/show-number.ts";
import { createShownFormats } from "../../../../app/common/cells/shown-format.ts";
import { numberFormatCode } from "../../../../app/common/cells/typed-value.ts";
import { records } from "../shared/follow.jsx";
import { USUAL } from "./readings.jsx";
import { cellIn, lettersOf, withSheetRenamed } from "./references.js";
import { readWorkbook } from "./workbook.js";

/** The current workbook, with calculated formulas. */
export function readBook() {
  const { sheets, named } = readWorkbook(records.all(""));
  const byId = new Map(sheets.map((sheet) => [sheet.id, sheet]));
  function cellAt(id, reference) {
    const { cells, seen } = byId.get(id);
    return seen(cells.get(reference));
  }
  const hasComma = (id) => byId.get(id).hasComma() ?? USUAL.comma;
  const sheetOf = (name) => named(name)?.id;
  const calculate = createCalculator({ cellAt, sheetOf, sizeOf: (id) => byId.get(id), hasComma });
  const formatOf = createShownFormats(cellAt, sheetOf);
  return {
    sheets,
    /** The displayed text of a cell and its style. Numbers without a format also have `value`. */
    shown(sheet, column, row) {
      const reference = `${lettersOf(column)}${row}`;
      const cell = byId.get(sheet).cells.get(reference);
      if (!cell) return { text: "", look: {} };
      const value = calculate(sheet, reference);
      const look = cell.fmt ?? {};
      if (value === null) return { text: "", look };
      if (value instanceof Error) return { text: value.message, look, side: "center", isWrong: true };
      if (typeof value === "number") {
        const code = formatOf(sheet, reference);
        // A typed number keeps its notation. All others have the sheet's notation.
        const isTyped = cell.comma !== null && !String(cell.value).startsWith("=") && !numberFormatCode(look);
        const isComma = !isTyped && hasComma(sheet);
        return {
          text: showNumber(value, code, isComma),
          look,
          side: "right",
          value: code ? undefined : value,
          hasComma: isComma,
        };
      }
      return typeof value === "boolean" ? { text: String(value).toUpperCase(), look, side: "center" } : { text: value, look };
    },
  };
}

/** The stored text of a cell, with the flags for ambiguous numbers and dates. */
export const typedIn = (cell) => ({ value: String(cell?.value ?? ""), comma: cell?.comma, dayFirst: cell?.dayFirst });
/** The cell with this text. Null if neither text nor style is left. */
export const withTyped = (cell, typed) => (typed.value || cell?.fmt ? { ...cell, ...typed } : null);
export const changeSheet = (sheet, news) => records.change({ [`sheet/${sheet.id}`]: sheet.changed(news) });

/** Renames a sheet, also in all formulas. */
export function renameSheet({ sheets }, sheet, name) {
  const isTaken = sheets.some((other) => other.id !== sheet.id && other.name.toLowerCase() === name.toLowerCase());
  if (!name || name === sheet.name || isTaken) return;
  const formulas = records.all("cell/").flatMap(([key, cell]) => {
    const value = withSheetRenamed(String(cell.value ?? ""), sheet.name, name);
    return value === cell.value ? [] : [[`cell/${key}`, { ...cell, value }]];
  });
  records.change({ [`sheet/${sheet.id}`]: sheet.changed({ name }), ...Object.fromEntries(formulas) });
}
export function removeSheet({ id }) {
  const parts = ["cell", "column", "row"].flatMap((kind) =>
    records.all(`${kind}/${id}/`).map(([name]) => `${kind}/${id}/${name}`),
  );
  records.change(Object.fromEntries([`sheet/${id}`, ...parts].map((key) => [key, null])));
}

const recordsOf = ({ id }, axis, changed) =>
  Object.fromEntries(changed.map(([name, record]) => [`${axis}/${id}/${name}`, record]));
/** Inserts `count` rows or columns before a position. */
export function putIn(sheet, axis, place, count) {
  const made = sheet.lines[axis].putIn(place, count);
  // If the insertion is undone, rows and columns in which other people have written since are kept.
  const takenBack = made.map(([name, record]) => [name, { ...record, isGone: true }]);
  records.change(recordsOf(sheet, axis, made), "", recordsOf(sheet, axis, takenBack));
}
/** Deletes `count` rows or columns from a position on, with their cells. */
export function takeOut(sheet, axis, place, count) {
  const gone = sheet.lines[axis].takeOut(place, count);
  const names = new Set(gone.map(([name]) => name));
  const cells = records.all(`cell/${sheet.id}/`).filter(([name]) => names.has(cellIn(name)[axis]));
  records.change({
    ...Object.fromEntries(cells.map(([name]) => [`cell/${sheet.id}/${name}`, null])),
    ...recordsOf(sheet, axis, gone),
  });
}
