import { commaIn, isOpen } from "./marks.js";
import { cellIn, lettersOf, withMoved } from "./references.js";

/**
 * Rows and columns have permanent names, so that typed text reaches the right cell even if other people insert or delete rows at the same
 * time. Initially, the name is the position. The records of a workbook use these names:
 * - "sheet/ID" with its sizes
 * - "cell/ID/B2" with the typed text and the style
 * - "row/ID/2" and "column/ID/2", only for inserted and deleted ones. An inserted one is `before` another, where the one with the highest
 * `turn` is nearest to it. Deleted ones have `isGone`.
 */
const AXES = ["column", "row"];
/** Inserted rows and columns get names above all possible positions. */
const FIRST_NEW = { column: 20_000, row: 2_000_000 };
const LAST_NEW = { column: 400_000, row: 9_999_999 };

/** The rows or columns of a sheet in order. */
function createLine(axis, records, written) {
  const putIn = new Map();
  let last = 0;
  for (const [name, { before = 0 }] of records) {
    if (before) putIn.set(before, [...(putIn.get(before) ?? []), name]);
    for (const one of [name, before]) if (one < FIRST_NEW[axis]) last = Math.max(last, one);
  }
  const turnOf = (name) => records.get(name).turn;
  const names = [];
  const places = new Map();
  function add(name) {
    const others = putIn.get(name) ?? [];
    for (const other of others.sort((one, two) => turnOf(one) - turnOf(two) || one - two)) add(other);
    places.set(name, names.length + 1);
    // A deleted row is kept if another person has written in it.
    if (!records.get(name)?.isGone || written.has(name)) names.push(name);
  }
  for (let name = 1; name <= last; name++) add(name);
  const more = names.length - last;
  const nameAt = (place) => names[place - 1] ?? place - more;
  /** The current position. If it was deleted, the position of its successor. */
  const placeOf = (name) => places.get(name) ?? name + more;
  return {
    nameAt,
    placeOf,
    /** The current positions of an area. Null if it was deleted completely. */
    placesOf(first, end = first) {
      const isTurned = placeOf(first) > placeOf(end);
      const [start, stop] = isTurned ? [end, first] : [first, end];
      const places = [placeOf(start), placeOf(stop) - Number(nameAt(placeOf(stop)) !== stop)];
      if (places[1] < places[0]) return null;
      return isTurned ? places.reverse() : places;
    },
    /** The records that insert `count` rows or columns before a position. */
    putIn(place, count) {
      const before = nameAt(place);
      const turn = Math.max(0, ...(putIn.get(before) ?? []).map(turnOf)) + 1;
      const highest = [...records.keys()].reduce((most, name) => Math.max(most, name), FIRST_NEW[axis]);
      // Start at a random name, because other people may insert rows at the same moment.
      const first = highest + Math.ceil((Math.random() * (LAST_NEW[axis] - highest)) / 100);
      return Array.from({ length: count }, (_, at) => [first + at, { before, turn }]);
    },
    /** The records that delete `count` rows or columns from a position on. */
    takeOut: (place, count) =>
      Array.from({ length: count }, (_, at) => nameAt(place + at)).map((name) => [name, { ...records.get(name), isGone: true }]),
  };
}

const SIZES = { column: "colWidths", row: "rowHeights" };
/** Converts the keys of a sheet's sizes between names and positions. Both are zero-based there. */
function withSizes(record, change) {
  const sizes = AXES.filter((axis) => record[SIZES[axis]]).map((axis) => {
    const entries = Object.entries(record[SIZES[axis]]).map(([key, size]) => [change(axis, Number(key) + 1) - 1, size]);
    return [SIZES[axis], Object.fromEntries(entries.filter(([key]) => key >= 0))];
  });
  return { ...record, ...Object.fromEntries(sizes) };
}

/** Builds the visible workbook from its records: sheets in order, with cells, sizes and formulas by position. */
export function readWorkbook(records) {
  const parts = new Map();
  for (const [key, record] of records)
    if (key.startsWith("sheet/"))
      parts.set(key.slice("sheet/".length), { record, column: new Map(), row: new Map(), written: [] });
  for (const [key, record] of records) {
    const [kind, id, name] = key.split("/");
    const part = name && parts.get(id);
    if (!part) continue;
    if (kind === "cell") part.written.push([cellIn(name), record]);
    else part[kind].set(Number(name), record);
  }
  const sheets = [...parts].map(([id, { record, written, ...moved }]) => {
    const [column, row] = AXES.map((axis) => createLine(axis, moved[axis], new Set(written.map(([cell]) => cell[axis]))));
    const lines = { column, row };
    const cells = new Map();
    let [columns, rows] = [0, 0];
    for (const [cell, kept] of written) {
      const [across, down] = [column.placeOf(cell.column), row.placeOf(cell.row)];
      cells.set(`${lettersOf(across)}${down}`, kept);
      columns = Math.max(columns, across);
      rows = Math.max(rows, down);
    }
    let marks;
    /** Whether the numbers in this sheet have a decimal comma. Undefined if none shows it. */
    const hasComma = () => {
      marks ??= { comma: commaIn(cells.values()) };
      return marks.comma;
    };
    const shown = (text) => withMoved(text, (name) => moveIn(name, lines, (line, names) => line.placesOf(...names)));
    return {
      id,
      name: record.name,
      record: withSizes(record, (axis, name) => lines[axis].placesOf(name)?.[0] ?? 0),
      lines,
      cells,
      columns,
      rows,
      hasComma,
      /** A cell with its formula as shown to people. */
      seen(cell) {
        if (typeof cell?.value !== "string") return cell;
        const value = shown(cell.value);
        // Older pages didn't store how 1.234 was meant. 1,234 was always English notation.
        return cell.comma === undefined && isOpen(value) && !value.includes(",")
          ? { ...cell, value, comma: hasComma() }
          : { ...cell, value };
      },
      /** The name of a cell's record. */
      keyAt: (column, row) => `cell/${id}/${lettersOf(lines.column.nameAt(column))}${lines.row.nameAt(row)}`,
      /** `kept` converts a formula to its stored form with names, `shown` converts it back to positions. */
      kept: (text) => withMoved(text, (name) => moveIn(name, lines, (line, places) => places.map(line.nameAt))),
      shown,
      /** The sheet's record to store, with changed sizes or other properties. */
      changed: (news) => ({ ...record, ...withSizes(news, (axis, place) => lines[axis].nameAt(place)) }),
    };
  });
  const named = (name) =>
    sheets.find((sheet) => sheet.name === name) ?? sheets.find((sheet) => sheet.name.toLowerCase() === name.toLowerCase());
  function moveIn(name, own, change) {
    const lines = name === null ? own : named(name)?.lines;
    return lines && ((axis, numbers) => change(lines[axis], numbers));
  }
  return { sheets: sheets.sort((one, other) => one.record.place - other.record.place), named };
}
