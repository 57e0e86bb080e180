/** Maximum length of a formula in characters. Longer texts aren't formulas. */
const LONGEST = 8_192;
const LOST = "#REF!";
const CELL = String.raw`\$?[A-Z]{1,4}\$?[1-9]\d{0,6}`;
const AREA = String.raw`${CELL}(?::${CELL})?|\$?[A-Z]{1,4}:\$?[A-Z]{1,4}|\$?[1-9]\d{0,6}:\$?[1-9]\d{0,6}`;
const NAME = String.raw`[\p{L}_][\p{L}\p{M}\p{N}_.]*`;
/** Matches references with their sheet, and everything that could be mistaken for one: string literals, names, functions and numbers. */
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
/** Changes the references in a formula. Returns other texts unchanged. */
const changed = (typed, change) =>
  typed.startsWith("=") && typed.length < LONGEST
    ? typed.replace(PIECES, (piece, sheet = "", area) => (area ? change(sheet, area) : piece))
    : typed;

/**
 * Moves the rows and columns of an area such as "B2:$C$9". `move` gets the axis, its one or two positions, and which of them have a "$". It
 * returns the new positions, or null if they were deleted.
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

/** Adapts a formula that is copied by this distance. Positions with a "$" stay. */
export function copiedTo(typed, column, row) {
  const by = { column, row };
  const move = (axis, places, isFixed) => {
    const next = places.map((place, at) => (isFixed[at] ? place : place + by[axis]));
    return next.every((place) => place > 0) && next;
  };
  return changed(typed, (sheet, area) => sheet + moved(area, move));
}

/** Updates a formula after a sheet was renamed. */
export const withSheetRenamed = (typed, before, name) =>
  changed(typed, (sheet, area) =>
    sheet && nameIn(sheet).toLowerCase() === before.toLowerCase() ? `'${name.replaceAll("'", "''")}'!${area}` : sheet + area,
  );

/**
 * Moves the rows and columns in a formula. `moveIn` returns the `move` function for a sheet name, or for null, which means the formula's
 * own sheet.
 */
export const withMoved = (typed, moveIn) =>
  changed(typed, (sheet, area) => {
    const move = moveIn(sheet ? nameIn(sheet) : null);
    return sheet + (move ? moved(area, move) : area);
  });
