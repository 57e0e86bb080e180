import { DurableObject } from "cloudflare:workers";
import { createRecords } from "../shared/records.js";
import { commaIn, isOpen, settled } from "./marks.js";
import { cellIn } from "./references.js";
import { readWorkbook } from "./workbook.js";

const MOST_ROWS = 100_000;
const SIZES = ["colWidths", "rowHeights", "frozenRows", "frozenCols"];

/** Formats without an exponent, because a text such as 1E21 would be read as a code. */
const inDigits = new Intl.NumberFormat("en", { useGrouping: false, maximumSignificantDigits: 17 });
/** Converts an agent's value to the text that a person would type into the cell. */
function typedFrom(value, hasComma) {
  if (typeof value === "number") {
    const digits = inDigits.format(value);
    return hasComma || !digits.includes(".") ? settled(digits.replace(".", ","), hasComma) : { value: digits, comma: null };
  }
  const text = String(value);
  if (hasComma === undefined && isOpen(text) && !/\p{L}/u.test(text))
    throw new Error(
      `Nothing was written: “${text}” can be more than a thousand or a little more than one. Give numbers as such, or with their cents, and begin the code of something with an apostrophe.`,
    );
  return settled(text, hasComma);
}
function placeOf(reference) {
  const text = String(reference).trim().toUpperCase();
  if (!/^[A-Z]{1,3}[1-9]\d{0,6}$/.test(text)) throw new Error(`“${reference}” names no cell. Write it like B2.`);
  return cellIn(text);
}

/** A workbook: sheets, and cells with their typed text and style. The title is in the record "about". */
export class Brimlo extends DurableObject {
  #records;

  constructor(ctx, env) {
    super(ctx, env);
    this.#records = createRecords(ctx.storage, { "sheet/1": { name: "Sheet1", place: 1 } });
  }

  /** The changes since a revision, or null. */
  look(revision) {
    return this.#records.since(revision);
  }
  /** Stores a page's changes. Returns the same as `look`. */
  save(sent) {
    return this.#records.save(sent);
  }
  /** Like `save`, for older pages that don't number their calls. */
  change(records, revision, before) {
    return this.#records.save({ revision, changes: [{ number: 1, records, before }] });
  }

  /** The whole workbook, for exports and agents. */
  getDocument() {
    const records = this.#records.all();
    const { sheets } = readWorkbook(Object.entries(records));
    const cellsOf = ({ cells, seen }) => [...cells].map(([place, cell]) => [place, seen(cell)]);
    return {
      revision: this.#records.latest(),
      title: records.about?.title,
      sheetOrder: sheets.map(({ id }) => id),
      sheets: Object.fromEntries(sheets.map(({ id, record: { place: _, ...sheet } }) => [id, sheet])),
      cells: Object.fromEntries(sheets.map((sheet) => [sheet.id, Object.fromEntries(cellsOf(sheet))])),
    };
  }
  /**
   * Writes rows of values into a sheet, and creates the sheet if it doesn't exist. `formats` sets the style of areas such as "A1:C1". Other
   * cells stay unchanged. Throws if a cell isn't empty and wasn't read by the caller: cells count as read if they haven't changed since
   * `revision`. Without it, none do.
   */
  writeSheet({ sheet, title, from = "A1", rows = [], formats = {}, revision, ...sizes }) {
    const records = this.#records.all();
    const { sheets } = readWorkbook(Object.entries(records));
    const name = String(sheet ?? sheets[0]?.name ?? "Sheet1");
    // Reuse the empty sheet of a new workbook.
    const isUntouched = sheets.length === 1 && !sheets[0].cells.size;
    const known = sheets.find((one) => one.name === name) ?? (isUntouched ? sheets[0] : undefined);
    const id = known?.id ?? crypto.randomUUID();
    const unread = revision ? (this.#records.since(revision)?.records ?? {}) : records;
    const fail = () => {
      throw new Error(
        `Nothing was written: you haven’t read “${name}” as it is now, and others may have changed it. Read it with getDocument, and give its revision along.`,
      );
    };
    // Inserted or deleted rows and columns have moved the cells that were read.
    if (Object.keys(unread).some((key) => /^(row|column)\//.test(key) && key.split("/")[1] === id)) fail();
    const key = `sheet/${id}`;
    records[key] ??= { place: (sheets.at(-1)?.record.place ?? 0) + 1 };
    records[key] = { ...records[key], name };
    const target = readWorkbook(Object.entries(records)).sheets.find((one) => one.id === id);
    const given = Object.fromEntries(SIZES.filter((size) => sizes[size] !== undefined).map((size) => [size, sizes[size]]));
    const changed = { [key]: target.changed(given) };
    if (title) changed.about = { title: String(title) };
    const write = (column, row, news) => {
      const key = target.keyAt(column, row);
      const before = changed[key] ?? records[key] ?? { value: "" };
      changed[key] = { ...before, ...news(before, key) };
    };
    const start = placeOf(from);
    if (!Array.isArray(rows) || !rows.every(Array.isArray))
      throw new Error("writeSheet needs rows: a list with a list of values for each row.");
    const texts = rows.flat().filter((value) => typeof value === "string");
    const hasComma = commaIn(texts.map((value) => ({ value }))) ?? target.hasComma();
    for (const [down, values] of rows.entries())
      for (const [across, value] of values.entries())
        if (value !== null && value !== undefined)
          write(start.column + across, start.row + down, ({ value: before }, key) => {
            const typed = typedFrom(value, hasComma);
            const text = target.kept(typed.value);
            if (text === before) return {};
            if (key in unread && before) fail();
            return { ...typed, value: text };
          });
    for (const [area, look] of Object.entries(formats)) {
      const [first, last = first] = area.split(":").map(placeOf);
      if (last.row - first.row > MOST_ROWS) throw new Error(`${area} is too large.`);
      for (let row = first.row; row <= last.row; row++)
        for (let column = first.column; column <= last.column; column++)
          write(column, row, ({ fmt }) => ({ fmt: { ...fmt, ...look } }));
    }
    this.#records.change(changed);
    // Return the new revision only if the caller has read everything else in it.
    const isRead = revision ? !Object.keys(unread).length : sheets.every(({ cells }) => !cells.size);
    return `“${name}” has it now. ${isRead ? `This is revision ${this.#records.latest()}.` : "Read it again before you change more."}`;
  }
  removeSheet(name) {
    const records = this.#records.all();
    const sheet = readWorkbook(Object.entries(records)).sheets.find((one) => one.name === name);
    if (!sheet) throw new Error(`There is no sheet “${name}”.`);
    const parts = Object.keys(records).filter((key) => key.split("/")[1] === sheet.id);
    this.#records.change(Object.fromEntries(parts.map((key) => [key, null])));
    return `“${name}” is gone.`;
  }
}
