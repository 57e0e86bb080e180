import { type Expression, parseFormula } from "./formula.ts";
import { type Cell, type CellFormat, numberFormatCode, readCell } from "./typed-value.ts";

/** Maximum recursion depth for formulas that refer to formulas. Above it, the result has no format. */
const DEEPEST = 100;
/** Functions whose result has the same format as their arguments. */
const KEEPING =
  /^(SUM|SUMIFS|SUBTOTAL|AVERAGE|AVERAGEIFS|MEDIAN|MIN|MAX|MINIFS|MAXIFS|LARGE|SMALL|ABS|ROUND(UP|DOWN)?|IFERROR|IFNA)$/;
/** Functions whose first argument is only a condition. */
const CHOOSING = /^(IF|SUMIF|AVERAGEIF)$/;
const DAY = "yyyy-mm-dd";
const MAKING: Partial<Record<string, string>> = {
  DATE: DAY,
  DATEVALUE: DAY,
  EDATE: DAY,
  EOMONTH: DAY,
  TODAY: DAY,
  WORKDAY: DAY,
  NOW: `${DAY} hh:mm`,
  TIME: "hh:mm",
};

const isDate = (code: string | null) => Boolean(code && /yy|h:|hh/.test(code));
/** Whether the format shows cents: a currency other than yen and won, or a number with a decimal comma. */
const hasCents = (code: string) => /"[^"−]|\[\$/.test(code) && !/[￥円₩원]/.test(code) && !isDate(code);
const isShare = (code: string | null) => Boolean(code?.includes("%"));

/**
 * Determines each cell's number format: its own, the one in which the number was typed or, for a formula, the format of the cells that it
 * uses. `sheetOf` finds a sheet by its name in formulas.
 */
export function createShownFormats<Sheet>(
  cellAt: (sheet: Sheet, reference: string) => Cell | undefined,
  sheetOf: (name: string) => Sheet | undefined,
) {
  const known = new Map<Sheet, Map<string, string | null>>();
  let depth = 0;

  function codeOf(sheet: Sheet, reference: string): string | null {
    const codes = known.get(sheet) ?? new Map<string, string | null>();
    known.set(sheet, codes);
    const before = codes.get(reference);
    if (before !== undefined) return before;
    const cell = cellAt(sheet, reference) ?? {};
    const typed = readCell(cell);
    let code = typed.kind === "number" ? (typed.code ?? null) : numberFormatCode((cell.fmt ?? {}) as CellFormat);
    if (typed.kind === "formula" && !code && depth < DEEPEST) {
      // Prevents endless recursion with circular references.
      codes.set(reference, null);
      depth++;
      const formula = parseFormula(typed.formula);
      // A sum of times can exceed 24 hours.
      code = (formula && resultCode(formula.expression, sheet))?.replace(/^hh?(?=:)/, "[hh]") ?? null;
      // Any of the amounts may have cents.
      if (code && hasCents(code)) code = code.replace(/0(\.0+)?(?![\d\].])/g, (_, cents = ".") => `0${cents.padEnd(3, "0")}`);
      depth--;
    }
    codes.set(reference, code);
    return code;
  }

  /** The number format of a formula's result, or null. */
  function resultCode(expression: Expression, sheet: Sheet): string | null {
    if (expression.type === "reference") {
      const there = expression.sheet === null ? sheet : sheetOf(expression.sheet);
      return there === undefined ? null : codeOf(there, expression.text.replaceAll("$", ""));
    }
    if (expression.type !== "call" && expression.type !== "sign") return null;
    const codes = () => expression.values.map((value) => value && resultCode(value, sheet));
    if (expression.type === "call") {
      const { name, values } = expression;
      const isChoosing = CHOOSING.test(name) && values.length > 2;
      if (!isChoosing && !KEEPING.test(name)) return MAKING[name] ?? null;
      return codes().slice(Number(isChoosing)).find(Boolean) ?? null;
    }
    const [first = null, second = null] = codes();
    switch (expression.sign) {
      case ":":
      case "+":
        return first ?? second;
      case "-":
        if (!isDate(second) || !first) return isDate(second) ? null : (first ?? second);
        // The difference of two dates is a number of days, the difference of two times is a time.
        return first.includes("y") ? (/h/.test(first + second) ? "0.00" : "0") : first;
      case "*":
        return [first, second].find((code) => code && !isDate(code) && !isShare(code)) ?? null;
      case "/":
        return second || isDate(first) ? null : first;
      default:
        return null;
    }
  }
  return codeOf;
}
