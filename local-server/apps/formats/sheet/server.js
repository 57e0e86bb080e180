import { DurableObject } from "cloudflare:workers";
import { createRecords } from "../shared/records.js";

const MOST_ROWS = 100_000;
const SIZES = ["colWidths", "rowHeights", "frozenRows", "frozenCols"];

const lettersOf = (column) =>
  (column > 26 ? lettersOf(Math.floor((column - 1) / 26)) : "") + String.fromCharCode(65 + ((column - 1) % 26));
/** Without a power of ten, which reads as the code of something. */
const inDigits = new Intl.NumberFormat("en", { useGrouping: false, maximumSignificantDigits: 17 });
/** A value as somebody would type it. */
const textOf = (value) => (typeof value === "number" ? inDigits.format(value) : String(value));
function placeOf(reference) {
  const [, letters, row] = /^([A-Z]{1,3})([1-9]\d{0,6})$/.exec(String(reference).trim().toUpperCase()) ?? [];
  if (!letters) throw new Error(`“${reference}” names no cell. Write it like B2.`);
  return { column: [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0), row: Number(row) };
}

/**
 * A workbook: sheets, and cells that hold what was typed into them and how they look. The records are "about", "sheet/ID" and
 * "cell/ID/A1".
 */
export class Brimlo extends DurableObject {
  #records;

  constructor(ctx, env) {
    super(ctx, env);
    this.#records = createRecords(ctx.storage, { "sheet/1": { name: "Sheet1", place: 1 } });
  }

  /** What a page doesn't know yet, or null. */
  look(revision) {
    return this.#records.since(revision);
  }
  /** Keeps what the person changed, and answers like `look`. */
  change(records, revision) {
    this.#records.change(records);
    return this.#records.since(revision);
  }

  #sheets() {
    return Object.entries(this.#records.all("sheet/"))
      .map(([name, sheet]) => ({ id: name.slice("sheet/".length), ...sheet }))
      .sort((one, other) => one.place - other.place);
  }
  /** The whole workbook, as exports read it. */
  getDocument() {
    const sheets = this.#sheets();
    const cells = Object.fromEntries(sheets.map(({ id }) => [id, {}]));
    for (const [name, cell] of Object.entries(this.#records.all("cell/"))) {
      const [, id, reference] = name.split("/");
      if (cells[id]) cells[id][reference] = cell;
    }
    return {
      title: this.#records.all("about").about?.title,
      sheetOrder: sheets.map(({ id }) => id),
      sheets: Object.fromEntries(sheets.map(({ id, place: _, ...sheet }) => [id, sheet])),
      cells,
    };
  }
  /**
   * Writes rows of values into a sheet, which is made where it isn't there. `formats` gives areas such as "A1:C1" their look. Cells
   * that aren't named stay as they are.
   */
  writeSheet({ sheet, title, from = "A1", rows = [], formats = {}, ...sizes }) {
    const sheets = this.#sheets();
    const name = String(sheet ?? sheets[0]?.name ?? "Sheet1");
    // The one that a new workbook begins with is there to be used.
    const isUntouched = sheets.length === 1 && !Object.keys(this.#records.all("cell/")).length;
    const known = sheets.find((one) => one.name === name) ?? (isUntouched ? sheets[0] : undefined);
    const id = known?.id ?? crypto.randomUUID();
    const { id: _, ...record } = known ?? { place: (sheets.at(-1)?.place ?? 0) + 1 };
    const given = Object.fromEntries(SIZES.filter((size) => sizes[size] !== undefined).map((size) => [size, sizes[size]]));
    const changed = { [`sheet/${id}`]: { ...record, name, ...given } };
    if (title) changed.about = { title: String(title) };
    const cells = this.#records.all(`cell/${id}/`);
    const write = (column, row, news) => {
      const key = `cell/${id}/${lettersOf(column)}${row}`;
      const before = changed[key] ?? cells[key] ?? { value: "" };
      changed[key] = { ...before, ...news(before) };
    };
    const start = placeOf(from);
    if (!Array.isArray(rows) || !rows.every(Array.isArray))
      throw new Error("writeSheet needs rows: a list with a list of values for each row.");
    for (const [down, values] of rows.entries())
      for (const [across, value] of values.entries())
        if (value !== null && value !== undefined)
          write(start.column + across, start.row + down, () => ({ value: textOf(value) }));
    for (const [area, look] of Object.entries(formats)) {
      const [first, last = first] = area.split(":").map(placeOf);
      if (last.row - first.row > MOST_ROWS) throw new Error(`${area} is too large.`);
      for (let row = first.row; row <= last.row; row++)
        for (let column = first.column; column <= last.column; column++)
          write(column, row, ({ fmt }) => ({ fmt: { ...fmt, ...look } }));
    }
    this.#records.change(changed);
    return `“${name}” has it now.`;
  }
  removeSheet(name) {
    const sheet = this.#sheets().find((one) => one.name === name);
    if (!sheet) throw new Error(`There is no sheet “${name}”.`);
    const cells = Object.keys(this.#records.all(`cell/${sheet.id}/`));
    this.#records.change(Object.fromEntries([`sheet/${sheet.id}`, ...cells].map((key) => [key, null])));
    return `“${name}” is gone.`;
  }
}
