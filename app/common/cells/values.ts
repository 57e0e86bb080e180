import { readCell } from "./typed-value.ts";

/** The value of a cell. Null if it is empty. */
export type Value = number | string | boolean | null | Problem;
/** The cells of an area, by rows. */
export type Area = Value[][];
export type Result = Value | Area;

/** An error value of a formula, such as "#DIV/0!". Thrown during the calculation, and stored as the cell's value. */
export class Problem extends Error {}

export const isArea = (value: Result): value is Area => Array.isArray(value);
/** A single value. For an area, its first cell. */
export function single(result: Result): Exclude<Value, Problem> {
  const value = isArea(result) ? (result[0]?.[0] ?? null) : result;
  if (value instanceof Problem) throw value;
  return value;
}
export const flat = (results: readonly Result[]): Value[] =>
  results.flatMap((result) => (isArea(result) ? result.flat() : [result]));

export function numberOf(result: Result): number {
  const value = single(result);
  if (typeof value !== "string") return Number(value ?? 0);
  const typed = readCell({ value });
  if (typed.kind !== "number") throw new Problem("#VALUE!");
  return typed.value;
}
export function textOf(result: Result): string {
  const value = single(result);
  if (typeof value === "number") return String(Number(value.toPrecision(15))).replace("e", "E");
  return typeof value === "boolean" ? String(value).toUpperCase() : (value ?? "");
}
export function truthOf(result: Result): boolean {
  const value = single(result);
  if (typeof value === "string" && !/^(true|false)$/i.test(value)) throw new Problem("#VALUE!");
  return typeof value === "string" ? value.length === 4 : Boolean(value);
}
/** All numbers in the values. In areas, texts and empty cells are ignored. */
export const numbersOf = (results: readonly Result[]): number[] =>
  results.flatMap((result) => {
    if (!isArea(result)) return [numberOf(result)];
    return result.flat().filter((value) => {
      if (value instanceof Problem) throw value;
      return typeof value === "number";
    }) as number[];
  });

const KINDS = ["number", "string", "boolean"];
/**
 * Compares two values for sorting: numbers come before texts, and texts before booleans. Returns a negative number, 0 or a positive number.
 */
export function order(one: Result, other: Result): number {
  const [first, second] = [single(one), single(other)];
  const empty = (beside: typeof first) => (typeof beside === "string" ? "" : typeof beside === "boolean" ? false : 0);
  const [left, right] = [first ?? empty(second), second ?? empty(first)];
  if (typeof left !== typeof right) return KINDS.indexOf(typeof left) - KINDS.indexOf(typeof right);
  if (typeof left === "string") return left.toLowerCase().localeCompare(String(right).toLowerCase());
  return Number(left) - Number(right);
}

/** Creates a test for a condition such as ">5" or "Ro*". */
export function matcher(condition: Result): (value: Value) => boolean {
  const wanted = single(condition);
  const [, sign = "=", rest = ""] = /^(<=|>=|<>|[<>=])?(.*)$/s.exec(textOf(wanted)) ?? [];
  const typed = readCell({ value: rest });
  const limit = typed.kind === "number" || typed.kind === "boolean" ? typed.value : rest;
  const pattern = new RegExp(
    `^${rest
      .replace(/[.+^${}()|[\]\\]/g, "\\$&")
      .replace(/~([*?])|\*+|\?/g, (part, own) => (own ? `\\${own}` : part === "?" ? "." : ".*"))}$`,
    "is",
  );
  const isEqual = (value: Value) =>
    typeof limit === "string"
      ? rest
        ? typeof value === "string" && pattern.test(value)
        : value === null || value === ""
      : // Numbers are often stored as text, such as item numbers.
        value === limit || (typeof value === "string" && pattern.test(value));
  return (value) => {
    if (sign === "=") return isEqual(value);
    if (sign === "<>") return !isEqual(value);
    if (value instanceof Problem || value === null || typeof value !== typeof limit) return false;
    const place = order(value, limit);
    return sign[0] === "<" ? place < 0 || (sign === "<=" && !place) : place > 0 || (sign === ">=" && !place);
  };
}
