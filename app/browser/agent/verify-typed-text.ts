/** Checks whether a field contains the typed text, allowing for reformatting by the page. */

/** Matches an amount with optional currency symbol, thousands separators and decimals. */
const AMOUNT = /^[\s\p{Sc}]*([-+−]?)[\s\p{Sc}]*((?:\d[\d.,'’\s]*)?\d)[\s\p{Sc}%]*$/u;

/** Returns the numbers that the text can mean: "1,234" has two. Empty for other texts, such as dates. */
function amountsIn(text: string): number[] {
  const [, sign = "", written] = AMOUNT.exec(text.slice(0, 99)) ?? [];
  if (!written) return [];
  const [whole = "", ...groups] = written.split(/[.,'’\s]+/);
  const separators = written.match(/[.,'’\s]+/g) ?? [];
  const numbers: string[] = [];
  const isGrouped = groups.every((group) => group.length === 3) && whole.length <= 3;
  if (!groups.length || (isGrouped && new Set(separators).size === 1)) numbers.push(whole + groups.join(""));
  const decimal = separators.at(-1);
  const thousands = groups.slice(0, -1);
  const isDecimal =
    (decimal === "." || decimal === ",") &&
    !separators.slice(0, -1).includes(decimal) &&
    thousands.every((group) => group.length === 3);
  if (isDecimal) numbers.push(`${whole}${thousands.join("")}.${groups.at(-1)}`);
  return numbers.map((number) => Number(number) * (/[-−]/.test(sign) ? -1 : 1));
}

const plain = (text: string) => text.replace(/[^\p{L}\p{N}]+/gu, "").toLowerCase();

/**
 * Whether the field's value `held` contains the typed text. `before`: text already in the field, which can be part of the same number.
 */
export function fieldContainsText(held: string, text: string, before = ""): boolean {
  const wanted = amountsIn(before + text);
  const isAmount = wanted.length > 0 && /[.,\-−]/.test(text);
  if (!isAmount) return plain(held).includes(plain(text));
  return amountsIn(held).some((amount) => wanted.includes(amount));
}

/** Whether the visible lines have the intended indentation, which has a meaning in Python. */
function isIndented(shown: readonly string[], text: string): boolean {
  const rows = shown.map((line) => line.replaceAll("\u00a0", " ").trimEnd());
  // Skip the first line, which continues an existing one, and lines with tabs, which editors render differently.
  const wanted = text
    .split(/\r?\n/)
    .slice(1)
    .map((line) => line.trimEnd());
  return wanted.every((line) => line.includes("\t") || rows.includes(line) || !rows.some((row) => row.trim() === line.trim()));
}

/**
 * Like `fieldContainsText`, for code editors: they render only the lines near the caret, with line numbers. `gone`: replaced text that must
 * no longer be visible.
 */
export function editorShowsText(shown: string, text: string, gone = ""): boolean {
  const lines = (said: string) => said.split("\n").map(plain).filter(Boolean);
  const now = lines(shown);
  const last = lines(text).at(-1) ?? "";
  const isLeft = (line: string) => /\p{L}/u.test(line) && !plain(text).includes(line) && now.includes(line);
  const isWhole = now.some((line) => line.includes(last)) && isIndented(shown.split("\n"), text);
  return isWhole && !lines(gone).some(isLeft);
}
