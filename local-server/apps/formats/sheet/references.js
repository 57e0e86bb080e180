/** Longer ones are no formulas. */
const LONGEST = 8_192;
const LOST = "#REF!";
const CELL = String.raw`\$?[A-Z]{1,4}\$?[1-9]\d{0,6}`;
const AREA = String.raw`${CELL}(?::${CELL})?|\$?[A-Z]{1,4}:\$?[A-Z]{1,4}|\$?[1-9]\d{0,6}:\$?[1-9]\d{0,6}`;
const NAME = String.raw`[\p{L}_][\p{L}\p{M}\p{N}_.]*`;
/** A reference with its sheet, or what only looks like one: texts, names, functions and numbers. */
const PIECES = new RegExp(
  String.raw`"(?:[^"]|"")*"?|('(?:[^']|'')+'!|${NAME}!)?(${AREA})(?![\p{L}\p{N}_.]|\s*\()|'(?:[^']|'')*'?!?|${NAME}!?|\d[\d.]*(?:E[-+]?\d+)?`,
  "giu",
);
const PART = /^(?:(\$?)([A-Z]+))?(?:(\$?)(\d+))?$/i;

export const lettersOf = (column) =>
  (column > 26 ? lettersOf(Math.floor((column - 1) / 26)) : "") + String.fromCharCode(65 + ((column - 1) % 26));
const columnOf = (letters) => [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);
/** The column and row of a cell such as "B2". */
export function cellIn(reference) {
  const letters = reference.replace(/\d+/, "");
  return { column: columnOf(letters), row: Number(reference.slice(letters.length)) };
}

const nameIn = (sheet) => (sheet.startsWith("'") ? sheet.slice(1, -2).replaceAll("''", "'") : sheet.slice(0, -1));
/** What was typed into a cell, with the references of its formula changed. Anything but a formula stays as it is. */
const changed = (typed, change) =>
  typed.startsWith("=") && typed.length < LONGEST
    ? typed.replace(PIECES, (piece, sheet = "", area) => (area ? change(sheet, area) : piece))
    : typed;

/**
 * An area such as "B2:$C$9" with other rows and columns in it. `move` is given one or two of an "axis", and which of them have a "$";
 * it answers null where they are gone.
 */
function moved(area, move) {
  const parts = area.split(":").map((part) => PART.exec(part));
  const along = (axis, sign, read) =>
    parts[0][sign + 1]
      ? move(
          axis,
          parts.map((part) => read(part[sign + 1])),
          parts.map((part) => part[sign] === "$"),
        )
      : [];
  const [columns, rows] = [along("column", 1, columnOf), along("row", 3, Number)];
  if (!columns || !rows) return LOST;
  const written = (letters, column) => (/[a-z]/.test(letters) ? lettersOf(column).toLowerCase() : lettersOf(column));
  return parts
    .map(([, across = "", letters, down = "", digits], at) =>
      [across, letters && written(letters, columns[at]), down, digits && rows[at]].filter(Boolean).join(""),
    )
    .join(":");
}

/** A formula as it goes on working that many cells further; what has a "$" stays. */
export function copiedTo(typed, column, row) {
  const by = { column, row };
  const move = (axis, places, isFixed) => {
    const next = places.map((place, at) => (isFixed[at] ? place : place + by[axis]));
    return next.every((place) => place > 0) && next;
  };
  return changed(typed, (sheet, area) => sheet + moved(area, move));
}

/** A formula after a sheet was given another name. */
export const withSheetRenamed = (typed, before, name) =>
  changed(typed, (sheet, area) =>
    sheet && nameIn(sheet).toLowerCase() === before.toLowerCase() ? `'${name.replaceAll("'", "''")}'!${area}` : sheet + area,
  );

/** A formula with the rows and columns of each sheet changed by `moveIn`, which is given its name, or null for the formula's own. */
export const withMoved = (typed, moveIn) =>
  changed(typed, (sheet, area) => {
    const move = moveIn(sheet ? nameIn(sheet) : null);
    return sheet + (move ? moved(area, move) : area);
  });
