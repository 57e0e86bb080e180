/*
 * Calculates spreadsheet cells on demand. `calculate` asks `cellValue`, which caches results and
 * tracks the cells in progress; `compute` reads and parses a cell, and `resultOf` walks the
 * expression and comes back to `cellValue` for each cell it refers to. Formula errors are thrown
 * as `Problem` and become ordinary values in `caught`, so they can be cached like numbers.
 * `TooDeep` is the exception: it must pass through every handler up to `calculate`, which restarts
 * from the deeper cell.
 */
import { type Expression, parseFormula } from "./formula.ts";
import { CHOOSING, FUNCTIONS, OTHER_NAMES } from "./functions.ts";
import { type Cell, readCell } from "./typed-value.ts";
import { type Area, flat, isArea, numberOf, order, Problem, type Result, single, textOf, type Value } from "./values.ts";

type Workbook = {
  cellAt: (sheet: string, reference: string) => Cell | undefined;
  /** Returns a sheet's id by its name in formulas. */
  sheetOf: (name: string) => string | undefined;
  /** The number of used columns and rows. */
  sizeOf: (sheet: string) => { columns: number; rows: number };
  /** Whether numbers on the sheet have a decimal comma. */
  hasComma?: (sheet: string) => boolean | undefined;
};
/**
 * A rectangle of cells. Columns and rows count from 1, and all four edges are included.
 */
type Box = { sheet: string; left: number; top: number; right: number; bottom: number };

/** Maximum recursion depth of formulas that refer to other formulas. Deeper ones are calculated first, to prevent a stack overflow. */
const DEEPEST = 150;

/**
 * Columns have no zero digit, hence the `- 1`: 28 gives "A" for floor(27 / 26) = 1, then "B" for
 * 27 % 26 = 1, so "AB". 26 stays "Z".
 */
export const lettersOf = (column: number): string =>
  (column > 26 ? lettersOf(Math.floor((column - 1) / 26)) : "") + String.fromCharCode(65 + ((column - 1) % 26));
/**
 * The inverse of `lettersOf`: "AB" is 1 * 26 + 2 = 28. An empty text gives 0.
 */
export const columnOf = (letters: string): number =>
  [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0);

/**
 * Thrown when formulas are nested too deeply, with the cell that was about to be entered. It is a
 * control signal, not an error of the sheet.
 */
class TooDeep extends Error {
  readonly cell: [sheet: string, reference: string];
  constructor(cell: [string, string]) {
    super();
    this.cell = cell;
  }
}

const SIGNS: Partial<Record<string, (left: Result, right: Result) => Value>> = {
  "+": (left, right) => numberOf(left) + numberOf(right),
  "-": (left, right) => numberOf(left) - numberOf(right),
  "*": (left, right) => numberOf(left) * numberOf(right),
  "/"(left, right) {
    // Without this check, a division by zero would give Infinity, which `compute` reports as
    // #NUM!.
    const by = numberOf(right);
    if (!by) throw new Problem("#DIV/0!");
    return numberOf(left) / by;
  },
  "^": (left, right) => numberOf(left) ** numberOf(right),
  "=": (left, right) => order(left, right) === 0,
  "<>": (left, right) => order(left, right) !== 0,
  "<": (left, right) => order(left, right) < 0,
  ">": (left, right) => order(left, right) > 0,
  "<=": (left, right) => order(left, right) <= 0,
  ">=": (left, right) => order(left, right) >= 0,
};
/** Applies an operator to two values. For areas, applies it cell by cell. */
function each(left: Result, right: Result, work: (left: Result, right: Result) => Value): Result {
  if (!isArea(left) && !isArea(right)) return work(left, right);
  // The result is as large as the larger side in each direction, and a single value counts as 1 by
  // 1. A column of 3 plus a row of 2 gives 3 rows of 2.
  const [rows, columns] = [0, 1].map((side) =>
    Math.max(...[left, right].map((one) => (isArea(one) ? (side ? (one[0]?.length ?? 0) : one.length) : 1))),
  ) as [number, number];
  // An area with one row or one column is repeated along that side. Otherwise, places beyond the
  // smaller area are null.
  const at = (from: Result, row: number, column: number): Value =>
    isArea(from) ? (from[from.length > 1 ? row : 0]?.[(from[0]?.length ?? 0) > 1 ? column : 0] ?? null) : from;
  // Errors are caught per cell, so one bad cell doesn't spoil the rest of the area.
  return Array.from({ length: rows }, (_, row) =>
    Array.from({ length: columns }, (_, column) => caught(() => work(at(left, row, column), at(right, row, column)))),
  );
}
/** The error value of a failed formula. Unexpected errors, such as missing arguments, become #VALUE!. */
function problemOf(error: unknown): Problem {
  // As a value, this would be cached as the cell's result, and the formula would never be
  // calculated again.
  if (error instanceof TooDeep) throw error;
  return error instanceof Problem ? error : new Problem("#VALUE!");
}
function caught(work: () => Result): Value {
  try {
    const result = work();
    // A cell holds one value, so an area is reduced to its top left one.
    return isArea(result) ? (result[0]?.[0] ?? null) : result;
  } catch (error) {
    return problemOf(error);
  }
}

/** Creates a calculator that caches the value of each cell. Create a new one after a change. */
export function createCalculator({ cellAt, sheetOf, sizeOf, hasComma }: Workbook) {
  const known = new Map<string, Value>();
  // Cells being calculated right now. Its size is the recursion depth, and meeting one of its
  // cells again means a circle.
  const open = new Set<string>();

  function sheetNamed(name: string | null, own: string): string {
    const sheet = name === null ? own : sheetOf(name);
    if (sheet === undefined) throw new Problem("#REF!");
    return sheet;
  }
  function boxOf(expression: Expression, sheet: string): Box {
    if (expression.type === "sign" && /^[ :]$/.test(expression.sign)) {
      const [first, last] = expression.values.map((value) => boxOf(value, sheet)) as [Box, Box];
      // ":" is the range from one to the other, " " is the intersection.
      const [least, most] = expression.sign === ":" ? [Math.min, Math.max] : [Math.max, Math.min];
      // With " ", A1:C3 and B2:D4 give columns 2 to 3 and rows 2 to 3, so B2:C3. Areas that don't
      // touch end up with left > right or top > bottom.
      const box = {
        sheet: first.sheet,
        left: least(first.left, last.left),
        top: least(first.top, last.top),
        right: most(first.right, last.right),
        bottom: most(first.bottom, last.bottom),
      };
      if (box.left > box.right || box.top > box.bottom) throw new Problem("#NULL!");
      return box;
    }
    if (expression.type !== "reference") throw new Problem("#VALUE!");
    const there = sheetNamed(expression.sheet, sheet);
    const [start = "", end = start] = expression.text.replaceAll("$", "").split(":");
    const { columns, rows } = sizeOf(there);
    const [letters, numbers] = [start, end].reduce<[string[], string[]]>(
      ([letters, numbers], part) => [
        [...letters, part.replace(/\d+/, "")],
        [...numbers, part.replace(/[A-Z]+/, "")],
      ],
      [[], []],
    );
    const across = letters.map((text) => (text ? columnOf(text) : 0)).sort((one, other) => one - other);
    const down = numbers.map(Number).sort((one, other) => one - other);
    // Sorting puts the corners in order, so B3:A1 equals A1:B3. A missing part is 0 and falls back
    // to the sheet's edge: B:C on a sheet with 10 used rows is B1:C10.
    return {
      sheet: there,
      left: across[0] || 1,
      top: down[0] || 1,
      right: across[1] || Math.max(1, columns),
      bottom: down[1] || Math.max(1, rows),
    };
  }
  function cellsIn({ sheet, left, top, right, bottom }: Box): Result {
    if (left === right && top === bottom) return cellValue(sheet, `${lettersOf(left)}${top}`);
    // Cells outside the used area are empty.
    const { columns, rows } = sizeOf(sheet);
    const area: Area = [];
    // A range over a million rows reads only the used ones. The inner `Math.max` keeps at least
    // one row, and likewise one column, for ranges that start beyond the used area.
    for (let row = top; row <= Math.min(bottom, Math.max(top, rows)); row++) {
      const cells: Value[] = [];
      for (let column = left; column <= Math.min(right, Math.max(left, columns)); column++)
        cells.push(cellValue(sheet, `${lettersOf(column)}${row}`));
      area.push(cells);
    }
    return area;
  }

  const written = (value: Value, sheet: string) =>
    typeof value === "number" && hasComma?.(sheet) ? textOf(value).replace(".", ",") : textOf(value);
  /**
   * Concatenates values, with numbers in the sheet's notation. Exceptions: a number after a sign such as ">" belongs to a condition, and
   * the result may be calculated with if it is a single number. Both keep the decimal point.
   */
  function joined(values: Result[], sheet: string): string {
    // Empty texts are dropped first so that `1.5&""` has a single part and keeps its point, while
    // `"Total "&1.5` becomes "Total 1,5" on a sheet with a decimal comma.
    const parts = flat(values).filter((value) => textOf(value));
    const isForPeople = (at: number) => parts.length > 1 && !/[<>=]$/.test(textOf(parts[at - 1] ?? null));
    return parts.reduce<string>((text, value, at) => {
      const [plain, own] = [textOf(value), written(value, sheet)];
      return text + (own !== plain && isForPeople(at) ? own : plain);
    }, "");
  }

  function resultOf(expression: Expression, sheet: string): Result {
    switch (expression.type) {
      case "value":
        return expression.value;
      case "error":
        throw new Problem(expression.error);
      case "name":
        throw new Problem("#NAME?");
      case "list":
        return expression.rows.map((row) => row.map((value) => single(resultOf(value, sheet))));
      case "reference":
        // Fast path: most references name a single cell.
        if (expression.text.includes(":")) return cellsIn(boxOf(expression, sheet));
        return cellValue(sheetNamed(expression.sheet, sheet), expression.text.replaceAll("$", ""));
      case "call":
        return called(expression.name, expression.values, sheet);
      case "sign": {
        const { sign, values } = expression;
        if (sign === ":" || sign === " ") return cellsIn(boxOf(expression, sheet));
        const [left, right] = values.map((value) => resultOf(value, sheet)) as [Result, Result | undefined];
        if (sign === "%") return each(left, 100, SIGNS["/"]!);
        // A sign with one operand is calculated from 0, so -A1 is 0 - A1, for areas too.
        if (right === undefined) return each(0, left, SIGNS[sign]!);
        // "&" isn't in `SIGNS` because it needs the sheet for its decimal sign.
        const work = sign === "&" ? (...texts: Result[]) => joined(texts, sheet) : SIGNS[sign];
        if (!work) throw new Problem("#VALUE!");
        return each(left, right, work);
      }
    }
  }
  function called(given: string, values: (Expression | null)[], sheet: string): Result {
    const name = OTHER_NAMES[given] ?? given;
    // Arguments are wrapped, not calculated, so that the functions in `CHOOSING` can leave some
    // alone. An omitted argument gives null.
    const later = values.map((value) => () => (value ? resultOf(value, sheet) : null));
    const choose = CHOOSING[name];
    if (choose) return choose(...later);
    const results = later.map((value) => value());
    // Brackets around several areas: combine them.
    if (!name) return [flat(results)];
    // These need the place of a reference, not its value. ROW(A1) inside A1 still works: the
    // circle gives an error value in `results`, which isn't used here.
    if (name === "ROW" || name === "COLUMN") {
      const box = values[0] && boxOf(values[0], sheet);
      if (!box) throw new Problem("#VALUE!");
      return name === "ROW" ? box.top : box.left;
    }
    if (name === "CONCAT") return joined(results, sheet);
    // Everything from the third argument on becomes one row of texts, already in the sheet's
    // notation; the first two stay as they are.
    if (name === "TEXTJOIN") results.push([flat(results.splice(2)).map((value) => written(value, sheet))]);
    const work = FUNCTIONS[name];
    if (!work) throw new Problem("#NAME?");
    try {
      return work(...results);
    } catch (error) {
      throw problemOf(error);
    }
  }

  function compute(sheet: string, reference: string): Value {
    const typed = readCell(cellAt(sheet, reference) ?? {});
    if (typed.kind === "empty") return null;
    if (typed.kind === "text") return typed.text;
    if (typed.kind !== "formula") return typed.value;
    const formula = parseFormula(typed.formula);
    if (!formula) return `=${typed.formula}`;
    const result = caught(() => resultOf(formula.expression, sheet));
    if (typeof result === "number" && !Number.isFinite(result)) return new Problem("#NUM!");
    // A formula that refers to an empty cell shows 0, while the empty cell itself stays null.
    return result ?? 0;
  }
  function cellValue(sheet: string, reference: string): Value {
    const key = `${sheet}/${reference}`;
    const before = known.get(key);
    // Null is a cached empty cell; only undefined means not calculated yet.
    if (before !== undefined) return before;
    if (open.has(key)) return new Problem("#REF!");
    if (open.size >= DEEPEST) throw new TooDeep([sheet, reference]);
    open.add(key);
    try {
      const value = compute(sheet, reference);
      known.set(key, value);
      return value;
    } finally {
      // Must also run on `TooDeep`, or the abandoned cells would look like a circle on the next
      // try.
      open.delete(key);
    }
  }

  /** Calculates a cell, however long its chain of formulas is: on `TooDeep`, the deeper cell is calculated first. */
  return function calculate(sheet: string, reference: string): Value {
    // A stack of cells to finish, the deepest last. In a chain of 400 cells, the first try stops
    // at cell 151 and the second at 301; then 301, 151 and 1 are finished in that order from
    // cached values.
    const waiting: [string, string][] = [[sheet, reference]];
    for (;;) {
      const next = waiting.at(-1)!;
      try {
        const value = cellValue(...next);
        waiting.pop();
        if (!waiting.length) return value;
      } catch (error) {
        if (!(error instanceof TooDeep)) throw error;
        // A circle of more than 150 cells never meets its own open cells, but comes back to a
        // waiting one. Giving that cell #REF! breaks the circle; pushing it again would loop
        // forever.
        const isCircle = waiting.some((cell) => String(cell) === String(error.cell));
        if (isCircle) known.set(error.cell.join("/"), new Problem("#REF!"));
        else waiting.push(error.cell);
      }
    }
  };
}
