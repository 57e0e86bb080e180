import { readCell } from "./typed-value.ts";

/** What a cell comes to. An empty one is null. */
export type Value = number | string | boolean | null | Problem;
/** The cells of an area, row by row. */
export type Area = Value[][];
export type Result = Value | Area;

/** Why a formula comes to nothing: "#DIV/0!". It is thrown, and is the value of the cell that it ends in. */
export class Problem extends Error {}

export const isArea = (value: Result): value is Area => Array.isArray(value);
/** One value; of an area the first. */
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
/** The numbers among them. In an area, texts and empty cells don't count. */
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
 * Below, at or above 0, as the first value comes before, with or after the second. Numbers come first, then texts, then true and
 * false.
 */
export function order(one: Result, other: Result): number {
  const [first, second] = [single(one), single(other)];
  const empty = (beside: typeof first) => (typeof beside === "string" ? "" : typeof beside === "boolean" ? false : 0);
  const [left, right] = [first ?? empty(second), second ?? empty(first)];
  if (typeof left !== typeof right) return KINDS.indexOf(typeof left) - KINDS.indexOf(typeof right);
  if (typeof left === "string") return left.toLowerCase().localeCompare(String(right).toLowerCase());
  return Number(left) - Number(right);
}

/** What a condition such as ">5" or "Ro*" says of a value. */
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
      : // Article numbers are often kept as text.
        value === limit || (typeof value === "string" && pattern.test(value));
  return (value) => {
    if (sign === "=") return isEqual(value);
    if (sign === "<>") return !isEqual(value);
    if (value instanceof Problem || value === null || typeof value !== typeof limit) return false;
    const place = order(value, limit);
    return sign[0] === "<" ? place < 0 || (sign === "<=" && !place) : place > 0 || (sign === ">=" && !place);
  };
}
