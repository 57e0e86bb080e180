/**
 * Turns numbers into the text that a cell shows and converts between day numbers and dates.
 * showNumber picks the section of the format code that suits the value, then hands it to showDate
 * if it has date letters, otherwise to showDigits. Digits are built with a decimal point and
 * grouping commas, and swapped at the end where a decimal comma is wanted. Dates are handled in
 * UTC throughout, so the local time zone never shifts a day.
 */
const MONTHS = [
  "January",
  "February",
  "March",
  "April",
  "May",
  "June",
  "July",
  "August",
  "September",
  "October",
  "November",
  "December",
];
const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
/**
 * From 1 March 1900, which is 61, counting from this day gives the same numbers as Excel.
 */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DAY_MS = 86_400_000;
const CONDITION = /^\[(<|>=)(\d+)\]/;
/** Matches a format with a decimal comma (locale 407, German), with an optional currency. */
const WITH_COMMA = /\[\$([^\]]*)-407\]/;

/** Rounds half away from zero, by the visible decimal digits. */
export function roundTo(value: number, digits: number): number {
  const size = Number(Math.abs(value).toPrecision(15));
  // Moves the decimal point through the text of the number, as multiplying adds binary noise:
  // 1.005 * 100 is 100.49999999999999, but "1.005e2" is 100.5 and rounds to 1.01.
  const moved = Number(`${size}e${digits}`);
  // In exponential notation, the value is too large for rounding to matter, or practically zero.
  const rounded = Number.isFinite(moved) ? Number(`${Math.round(moved)}e${-digits}`) : size < 1 ? 0 : size;
  return Math.sign(value) * rounded;
}
/** Converts a spreadsheet's date number to a date and time. */
export const dateOf = (value: number) => new Date(Math.round((DAY_ZERO + value * DAY_MS) / 1000) * 1000);
/**
 * Months and days out of range carry over: month 13 is January of the next year.
 */
export const dayNumber = (year: number, month: number, day: number) => (Date.UTC(year, month - 1, day) - DAY_ZERO) / DAY_MS;

/** Matches foreign currencies and grouping, which keep their own separators. */
const OWN_MARKS = /"[^"−]|\\,/;
/** Swaps points and commas. */
export const withOtherMarks = (digits: string) => digits.replace(/[.,]/g, (mark) => (mark === "." ? "," : "."));

/**
 * Formats a number by its cell's format code, as used by spreadsheet programs. `code` is null without a format. `hasComma`: whether numbers
 * in the surrounding cells have a decimal comma.
 */
export function showNumber(value: number, code: string | null, hasComma = false): string {
  if (!code || /^(@|general)$/i.test(code)) {
    // Eleven digits hide binary noise, so 0.1 + 0.2 reads 0.3.
    const digits = String(Number(value.toPrecision(11))).replace("e", "E");
    return hasComma ? withOtherMarks(digits) : digits;
  }
  const sections = code.split(";");
  const holds = (section: string) => {
    const [, sign, limit] = CONDITION.exec(section) ?? [];
    return !sign || (sign === "<" ? value < Number(limit) : value >= Number(limit));
  };
  const hasConditions = CONDITION.test(code);
  // Without conditions, the second section is for negative numbers and brings its own sign or
  // brackets. If it is missing, the first one serves.
  const section = (hasConditions ? sections.find(holds) : value < 0 ? sections[1] : sections[0]) ?? sections[0]!;
  const isFirst = !hasConditions && section === sections[0];
  // Quoted text and brackets are removed before the test, or the letters of a unit such as "days"
  // would make the number a date.
  const shown = /[dyhs]/.test(section.replace(/"[^"]*"|\[\$[^\]]*\]/g, ""))
    ? showDate(value, section)
    : showDigits(Math.abs(value), section.replace(CONDITION, ""), hasComma);
  // A number that rounds to zero gets no minus: -0.001 as "0.00" reads "0.00".
  return value < 0 && isFirst && /[1-9]/.test(shown) ? `-${shown}` : shown;
}

function showDigits(size: number, given: string, hasComma: boolean): string {
  // The currency is kept as quoted text. That the section has changed also tells the swap below
  // that this format has a decimal comma.
  const section = given.replace(WITH_COMMA, '"$1"');
  const pattern = /[#0](?:[#0,.]|\\,)*(E\+0+)?/.exec(section)?.[0] ?? "";
  const [whole = "", fraction = ""] = pattern.replace(/E.*/, "").split(".");
  const amount = section.includes("%") ? size * 100 : size;
  // The exponent gets at least two digits: "1.50e+3" becomes "1.50E+03". `$10` means group 1 and a
  // zero, as there is no group 10.
  let digits = pattern.includes("E")
    ? amount
        .toExponential(fraction.length)
        .replace(/e([-+])(\d)$/, "E$10$2")
        .replace("e", "E")
    : roundTo(amount, fraction.length).toFixed(fraction.length);
  // Groups by two digits before the last three: 1234567 becomes 12,34,567. The lookbehind leaves
  // decimals ungrouped.
  if (whole.includes("\\,")) digits = digits.replace(/(?<!\.\d*)\d(?=(\d\d)+\d(\.|$))/g, "$&,");
  else if (whole.includes(",")) digits = digits.replace(/(?<!\.\d*)\d(?=(\d{3})+(\.|$))/g, "$&,");
  // Must follow the grouping, whose patterns look for a decimal point.
  if (section !== given || (hasComma && !OWN_MARKS.test(section))) digits = withOtherMarks(digits);
  return section.replace(pattern, () => digits).replace(/"([^"]*)"/g, "$1");
}

function showDate(value: number, section: string): string {
  const date = dateOf(value);
  const two = (number: number) => String(number).padStart(2, "0");
  const hours = date.getUTCHours();
  // On a 12-hour clock, both midnight and noon show 12.
  const shown = section.includes("AM/PM") ? hours % 12 || 12 : hours;
  return section.replace(/"([^"]*)"|\[hh\]|yyyy|yy|m{1,4}|d{1,4}|hh|h|ss|0+|AM\/PM/g, (part, quoted, at: number) => {
    if (quoted !== undefined) return quoted;
    switch (part) {
      case "[hh]":
        // Counts all hours, beyond a day too: 1.5 gives 36. The tiny addition keeps a full hour
        // stored slightly too low from losing one.
        return two(Math.floor(value * 24 + 1e-6));
      case "yyyy":
        return String(date.getUTCFullYear());
      case "yy":
        return String(date.getUTCFullYear()).slice(-2);
      case "mmmm":
        return MONTHS[date.getUTCMonth()]!;
      case "mmm":
        return MONTHS[date.getUTCMonth()]!.slice(0, 3);
      case "m":
        return String(date.getUTCMonth() + 1);
      case "dddd":
        return DAYS[date.getUTCDay()]!;
      case "ddd":
        return DAYS[date.getUTCDay()]!.slice(0, 3);
      case "mm":
        // "mm" means minutes right after hours and a colon, otherwise the month.
        return two(/h\]?:$/.test(section.slice(0, at)) ? date.getUTCMinutes() : date.getUTCMonth() + 1);
      case "dd":
        return two(date.getUTCDate());
      case "d":
        return String(date.getUTCDate());
      case "hh":
        return two(shown);
      case "h":
        return String(shown);
      case "ss":
        return two(date.getUTCSeconds());
      case "AM/PM":
        return hours < 12 ? "AM" : "PM";
      default:
        return part;
    }
  });
}
