import { columnOf, createCalculator, lettersOf } from "../../../../app/common/cells/calculate.ts";
import { showNumber } from "../../../../app/common/cells/show-number.ts";
import { createShownFormats } from "../../../../app/common/cells/shown-format.ts";
import { records } from "../shared/follow.jsx";
import { withPlacesMoved, withSheetRenamed } from "./references.ts";

export const cellKey = (sheet, column, row) => `cell/${sheet}/${lettersOf(column)}${row}`;
const placeOf = (reference) => {
  const letters = reference.replace(/\d+/, "");
  return { column: columnOf(letters), row: Number(reference.slice(letters.length)) };
};

/** The workbook as it is now, with what its formulas come to. */
export function readBook() {
  const sheets = records
    .all("sheet/")
    .map(([id, record]) => ({ id, record, name: record.name, columns: 0, rows: 0 }))
    .sort((one, other) => one.record.place - other.record.place);
  const byId = new Map(sheets.map((sheet) => [sheet.id, sheet]));
  for (const [name] of records.all("cell/")) {
    const slash = name.indexOf("/");
    const sheet = byId.get(name.slice(0, slash));
    const { column, row } = placeOf(name.slice(slash + 1));
    if (!sheet) continue;
    sheet.columns = Math.max(sheet.columns, column);
    sheet.rows = Math.max(sheet.rows, row);
  }
  const cellAt = (sheet, reference) => records.get(`cell/${sheet}/${reference}`);
  const sheetOf = (name) =>
    (sheets.find((sheet) => sheet.name === name) ?? sheets.find((sheet) => sheet.name.toLowerCase() === name.toLowerCase()))?.id;
  const calculate = createCalculator({ cellAt, sheetOf, sizeOf: (id) => byId.get(id) });
  const formatOf = createShownFormats(cellAt, sheetOf);
  return {
    sheets,
    /** What a cell shows, and how. */
    shown(sheet, column, row) {
      const reference = `${lettersOf(column)}${row}`;
      const cell = cellAt(sheet, reference);
      if (!cell) return { text: "", look: {} };
      const value = calculate(sheet, reference);
      const look = cell.fmt ?? {};
      if (value === null) return { text: "", look };
      if (value instanceof Error) return { text: value.message, look, side: "center", isWrong: true };
      if (typeof value === "number") return { text: showNumber(value, formatOf(sheet, reference)), look, side: "right" };
      return typeof value === "boolean" ? { text: String(value).toUpperCase(), look, side: "center" } : { text: value, look };
    },
  };
}

export const typedIn = (sheet, { column, row }) => String(records.get(cellKey(sheet.id, column, row))?.value ?? "");
/** A cell with this text, or null where nothing is left of it. */
export const withText = (cell, value) => (value || cell?.fmt ? { ...cell, value } : null);
export const changeSheet = ({ id, record }, news) => records.change({ [`sheet/${id}`]: { ...record, ...news } });

/** Gives a sheet another name, also in all formulas. */
export function renameSheet({ sheets }, { id, record }, name) {
  const isTaken = sheets.some((other) => other.id !== id && other.name.toLowerCase() === name.toLowerCase());
  if (!name || name === record.name || isTaken) return;
  const formulas = records.all("cell/").flatMap(([key, cell]) => {
    const value = withSheetRenamed(String(cell.value ?? ""), record.name, name);
    return value === cell.value ? [] : [[`cell/${key}`, { ...cell, value }]];
  });
  records.change({ [`sheet/${id}`]: { ...record, name }, ...Object.fromEntries(formulas) });
}

/** Puts `count` rows or columns in before place `at`, or takes them out from there on where it is negative. */
export function movePlaces(sheet, axis, at, count) {
  const isMeant = (from) => (name) => (name === null ? from === sheet.id : name.toLowerCase() === sheet.name.toLowerCase());
  const moved = {};
  for (const [name, cell] of records.all("cell/")) {
    const slash = name.indexOf("/");
    const [id, reference] = [name.slice(0, slash), name.slice(slash + 1)];
    const value = withPlacesMoved(String(cell.value ?? ""), axis, at, count, isMeant(id));
    const place = placeOf(reference);
    const isBehind = id === sheet.id && place[axis] >= at;
    if (value === cell.value && !isBehind) continue;
    if (isBehind) moved[`cell/${name}`] ??= null;
    if (isBehind && count < 0 && place[axis] < at - count) continue;
    if (isBehind) place[axis] += count;
    moved[cellKey(id, place.column, place.row)] = { ...cell, value };
  }
  const sizes = axis === "row" ? "rowHeights" : "colWidths";
  const { record } = sheet;
  const kept = Object.entries(record[sizes] ?? {}).filter(
    ([key]) => count > 0 || Number(key) + 1 < at || Number(key) + 1 >= at - count,
  );
  const next = Object.fromEntries(kept.map(([key, size]) => [Number(key) + 1 >= at ? Number(key) + count : key, size]));
  records.change({ ...moved, [`sheet/${sheet.id}`]: { ...record, [sizes]: next } });
}
