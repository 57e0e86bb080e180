import { type Expression, parseFormula } from "./formula.ts";
import { type Cell, type CellFormat, numberFormatCode, readCell } from "./typed-value.ts";

/** Formulas that lead to formulas: beyond this many, a result is shown as a bare number. */
const DEEPEST = 100;
/** What comes out is of the kind that went in. */
const KEEPING =
  /^(SUM|SUMIFS|SUBTOTAL|AVERAGE|AVERAGEIFS|MEDIAN|MIN|MAX|MINIFS|MAXIFS|LARGE|SMALL|ABS|ROUND(UP|DOWN)?|IFERROR|IFNA)$/;
/** Here the first value only says which of the others count. */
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
/** Money other than yen and won, or a number with a comma before its decimals. */
const hasCents = (code: string) => /"[^"−]|\[\$/.test(code) && !/[￥円₩원]/.test(code) && !isDate(code);
const isShare = (code: string | null) => Boolean(code?.includes("%"));

/**
 * Says in which number format each cell is shown: its own, the one it was typed in or, for a formula, that of the cells it works
 * with. `sheetOf` finds a sheet by the name that formulas give it.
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
      // A formula that leads back to itself finds nothing here.
      codes.set(reference, null);
      depth++;
      const formula = parseFormula(typed.formula);
      // Hours that add up go beyond a day.
      code = (formula && resultCode(formula.expression, sheet))?.replace(/^hh?(?=:)/, "[hh]") ?? null;
      // Cents may stand in any of the amounts.
      if (code && hasCents(code)) code = code.replace(/0(\.0+)?(?![\d\].])/g, (_, cents = ".") => `0${cents.padEnd(3, "0")}`);
      depth--;
    }
    codes.set(reference, code);
    return code;
  }

  /** The number format of what a formula on this sheet comes to, or null. */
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
        // Between two days lies a number of them, between two hours a time.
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
