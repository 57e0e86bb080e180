/** The style of a cell. */
export type CellFormat = {
  /** The name of the number format. */
  nf?: unknown;
  /** The number of decimal places. */
  d?: unknown;
};
/** A stored cell. `comma` and `dayFirst` say how an ambiguous text was meant. */
export type Cell = {
  value?: unknown;
  fmt?: unknown;
  /** Whether the text has a decimal comma: then 1.250 is more than a thousand. */
  comma?: unknown;
  /** Whether 3/5/2026 is in May. If undefined, and the cell has no date format, such a text isn't a date. */
  dayFirst?: unknown;
};
/**
 * The meaning of a cell's text. `code` is the format code for a number, as used by spreadsheet programs. Without it, the number has no
 * format.
 */
export type TypedValue =
  | { kind: "empty" }
  | { kind: "formula"; formula: string }
  | { kind: "text"; text: string }
  | { kind: "boolean"; value: boolean }
  | { kind: "number"; value: number; code?: string };

const MOST_DECIMALS = 10;
/** Maximum significant digits of a number in JavaScript. Decimals beyond them are lost, which is negligible. */
const MOST_DIGITS = 15;
/** Numbers with more characters than this get a format, otherwise they would be shown rounded or in exponential notation. */
const MOST_SHOWN = 10;
const DAY_MS = 86_400_000;
/** Day 0 of spreadsheet dates. Programs only agree on dates from March 1900 on (`FIRST_DAY`). */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const FIRST_DAY = 61;
const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
/** The date formats with their format code, and the order of day, month and year when typing. */
const DATES: Partial<Record<string, { code: string; order: string }>> = {
  date: { code: "mm/dd/yyyy", order: "mdy" },
  date_dmy: { code: "dd/mm/yyyy", order: "dmy" },
  date_dmy_dash: { code: "dd-mm-yyyy", order: "dmy" },
  date_iso: { code: "yyyy-mm-dd", order: "ymd" },
  date_long: { code: "d mmm yyyy", order: "dmy" },
  time: { code: "h:mm:ss AM/PM", order: "mdy" },
  datetime: { code: "mm/dd/yyyy h:mm:ss AM/PM", order: "mdy" },
};

/** Converts full-width characters (Japanese keyboards) and Arabic digits and separators to ASCII. */
export const plainSigns = (text: string): string =>
  text
    .replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/[٫٬٪]/g, (sign) => ({ "٫": ".", "٬": "," })[sign] ?? "%");

/** Currency signs and names, before or after an amount. */
const MONEY = String.raw`\p{Sc}|CHF|CZK|DKK|EUR|GBP|NOK|PLN|SEK|USD|kr|Kč|zł|Rs\.?|円|元|원`;
const AMOUNT = new RegExp(`^([-+−]?)(?:(${MONEY})(\\s?))?([\\d.][\\d.,'’\\s]*)(?:(?<=\\d)(\\s?)(${MONEY}))?$`, "iu");
/** Currencies whose amounts have a decimal point. */
const WITH_POINT = /^([$£₹¥￥₩円元원]|GBP|Rs|USD)/i;
const OWN_MONEY: Partial<Record<string, string>> = { currency: "$", inr: "₹" };

/** The decimal places for a format code: as set in the cell's format, otherwise `usual`. */
function decimalsOf({ d }: CellFormat, usual: number): string {
  const count = Math.round(Math.min(MOST_DECIMALS, Math.max(0, hasDecimals({ d }) ? Number(d) : usual)));
  return count ? `.${"0".repeat(count)}` : "";
}
const hasDecimals = ({ d }: CellFormat) => d !== undefined && d !== null && d !== "" && Number.isFinite(Number(d));
/**
 * The format code for Indian digit grouping (lakhs and crores). Spreadsheet programs support at most three cases in a code, and one is
 * needed for negative numbers, which would lose their minus sign otherwise. So crores are grouped only if the value is known to be that
 * large.
 */
function indianCode(start: string, end: string, value: number): string {
  const groups = value >= 1e7 ? `[>=10000000]${start}##\\,##\\,##\\,##0` : `[>=100000]${start}##\\,##\\,##0`;
  return `${groups}${end};[<0]-${start}#,##0${end};${start}#,##0${end}`;
}

/** The format code of a cell's number format, or null. `value` is the cell's number, if known. */
export function numberFormatCode(format: CellFormat, value = 0): string | null {
  const decimals = decimalsOf(format, 2);
  switch (format.nf) {
    case "text":
      return "@";
    case "number":
      return `#,##0${decimals}`;
    case "integer":
      return "#,##0";
    case "currency":
      return `"$"#,##0${decimals};-"$"#,##0${decimals}`;
    case "inr":
      return indianCode('"₹"', decimals, value);
    case "number_in":
      return indianCode("", decimals, value);
    case "percent":
      return `#,##0${decimals}%`;
    case "scientific":
      return `0${decimals}E+00`;
    default:
      return DATES[String(format.nf)]?.code ?? (hasDecimals(format) ? `0${decimals}` : null);
  }
}

/** Parses a cell, or a typed or stored text. */
export function readCell({ value, fmt, comma, dayFirst }: Cell): TypedValue {
  const format = (fmt ?? {}) as CellFormat;
  if (typeof value === "boolean" || (typeof value === "number" && Number.isFinite(value))) {
    if (format.nf === "text") return { kind: "text", text: String(value) };
    if (typeof value === "boolean") return { kind: "boolean", value };
    return { kind: "number", value, code: numberFormatCode(format, value) ?? undefined };
  }
  if (typeof value !== "string" || !value) return { kind: "empty" };
  if (value.startsWith("'")) return { kind: "text", text: value.slice(1) };
  // In Japanese, （１） numbers an item of a list. It isn't a negative number.
  if (format.nf === "text" || value.startsWith("（")) return { kind: "text", text: value };
  if (value.startsWith("=")) return { kind: "formula", formula: value.slice(1) };
  // "12,- €" and "12.–" are amounts without cents.
  const text = plainSigns(value.trim()).replace(/(?<=\d[.,])[-–—]{1,2}(?=\D*$)/, "00");
  if (/^(true|false)$/i.test(text)) return { kind: "boolean", value: text.length === 4 };
  const number = readNumber(text, format, Boolean(comma)) ?? (/^\d/.test(text) ? readDate(text, format, dayFirst) : null);
  return number ? { kind: "number", ...number } : { kind: "text", text: value };
}

/** Ambiguous numbers: a single separator before three digits can separate thousands or decimals. */
const OPEN = /^[1-9]\d{0,2}[.,]\d{3}$/;

/** Parses an amount of money. Returns the number in English notation, and the parts of the format code around it. */
function readMoney(text: string, hasCommaThere: boolean) {
  const [, sign = "", before, gap = "", digits = "", gapBehind = "", behind] = AMOUNT.exec(text) ?? [];
  const money = before ?? behind;
  if (!money || (before && behind)) return null;
  const isLikelyComma =
    /^[1-9]\d{0,2}([.\s]\d{3})+$/.test(digits) || (behind && /^\d+$/.test(digits)) || (OPEN.test(digits) && hasCommaThere);
  const hasComma = (/^[^,]+,\d+$/.test(digits) && !OPEN.test(digits)) || (isLikelyComma && !WITH_POINT.test(money));
  const amount = hasComma ? digits.replace(/[.,'’\s]/g, (mark) => (mark === "," ? "." : ",")) : digits.replace(/['’\s]/g, ",");
  // With a locale in the code, the page shows a decimal comma too. Other programs use their own locale.
  const shown = hasComma ? `[$${money}-407]` : `"${money}"`;
  return {
    money,
    amount: sign + amount,
    start: before ? shown + (gap && '" "') : "",
    end: behind ? (gapBehind && '" "') + shown : "",
  };
}

/**
 * Parses a number with a decimal comma, or with points or no-break spaces between thousands. Not with normal spaces, which also occur in
 * telephone numbers. Excludes IP addresses such as 192.168.100.200.
 */
function readWithComma(text: string, hasCommaThere: boolean) {
  const hasComma = OPEN.test(text.replace(/^[-+−]|%$/g, ""))
    ? hasCommaThere
    : /^[-+−]?((\d+|\d{1,3}([.\s]\d{3})+),\d+(\s?%)?|\d{1,3}((\.\d{3}){2}|([\u00a0\u202f]\d{3})+)|\d(\.\d{3}){3})$/.test(text);
  if (!hasComma) return null;
  const amount = text.replace(/[.,]|\s(?=\d)/g, (mark) => (mark === "," ? "." : ","));
  return { money: "", amount, start: "[$-407]", end: "" };
}

/** Matches negative amounts in brackets, as in accounting: "(1,250.00)", "$ (500)". */
const IN_BRACKETS = /^(\p{Sc}?)\s*\(([^()+−-]+)\)$/u;
/** Moves a minus sign that is separated by a space or stands after the amount. */
const withMinusBefore = (text: string) => text.replace(/^([-−])\s(?=\d)/, "$1").replace(/^(\d[\d.,]*[.,]\d\d)-$/, "-$1");

/** Parses a number. If the cell has no format, returns one that shows the number as it was typed. */
function readNumber(typed: string, format: CellFormat, hasComma: boolean) {
  const isInBrackets = IN_BRACKETS.test(typed);
  const text = isInBrackets ? typed.replace(IN_BRACKETS, "-$1$2") : withMinusBefore(typed);
  const {
    money = "",
    amount = text.replace(/(?<=\d)['’](?=\d{3})/g, ","),
    start = "",
    end: behind = "",
  } = readMoney(text, hasComma) ?? readWithComma(text, hasComma) ?? {};
  const [, sign, whole = "", fraction = "", gap = "", percent = ""] =
    /^([-+−]?)([\d,]*)(\.\d+)?(?:(\s?)(%))?$/.exec(amount) ?? [];
  const isGrouped = whole.includes(",");
  const isIndian = /^\d\d?(,\d\d)+,\d{3}$/.test(whole);
  if (!(whole || fraction) || (isGrouped && !isIndian && !/^\d{1,3}(,\d{3})+$/.test(whole))) return null;
  const wholeDigits = whole.replaceAll(",", "");
  if (wholeDigits.replace(/^0+|0+$/g, "").length > MOST_DIGITS) return null;
  const digits = wholeDigits + fraction;
  const size = Number(percent ? `${digits}e-2` : digits);
  const value = size && (sign === "-" || sign === "−") ? -size : size;
  // An amount in another currency than the cell's format keeps its currency.
  const isOther = money && money !== (OWN_MONEY[String(format.nf)] ?? money);
  const code = format.nf && !isOther ? numberFormatCode(format, value) : null;
  if (code) return { value, code };
  // A leading zero or plus sign indicates a code or telephone number.
  if (/^0\d/.test(digits) || (sign === "+" && !/^\.\d\d?$/.test(fraction))) return null;
  const end = decimalsOf(format, fraction.length - 1) + (gap && " ") + percent + behind;
  if (isIndian) return { value, code: indianCode(start, end, value) };
  // Group thousands even if the amount has none yet: it may grow.
  const body = `${isGrouped || (money && whole.length <= 3) ? "#,##" : ""}0${end}`;
  const amountCode = start + body;
  if (isInBrackets) return { value, code: `${amountCode};(${amountCode})` };
  if (money || sign === "−") return { value, code: `${amountCode};${sign === "−" ? '"−"' : "-"}${amountCode}` };
  // Numbers with that many decimals are calculated. Their last digits are rounding errors.
  const isCalculated = fraction.length - 1 > MOST_DECIMALS;
  const isPlain = !start && (isCalculated || (text === String(value) && text.length <= MOST_SHOWN)) && !hasDecimals(format);
  return isPlain ? { value } : { value, code: amountCode };
}

/** Matches short dates. With points, the day always comes first. */
const SHORT_DAY = /^(\d\d?)([./])(\d\d?)\2(\d{4}|\d\d)/;
const STANDARD =
  /^((\d{4}-\d\d-\d\d|\d{4}\/\d\d?\/\d\d?|\d\d?\.\d\d?\.\d{4}|\d\d\.\d\d\.\d\d)([T ](?=\d)|$))?(\d\d?:\d\d(:\d\d(\.\d{1,3})?)?Z?)?$/;

/** Parses a date or time in a standard notation, in the order of `dayFirst`, or in the cell's own date format. */
function readDate(text: string, { nf }: CellFormat, dayFirst: unknown) {
  const clock = text.search(/\d{1,2}:\d\d/);
  const [date, time] = clock < 0 ? [text, ""] : [text.slice(0, clock), text.slice(clock)];
  const isStandard = STANDARD.test(text);
  // Ignore the cell's format if it is only for times and the text has a date, or the reverse.
  const own = (date ? nf !== "time" : /time$/.test(String(nf))) ? DATES[String(nf)] : undefined;
  const mark = SHORT_DAY.exec(date)?.[2];
  const said = mark === "/" && typeof dayFirst === "boolean" ? (dayFirst ? "dmy" : "mdy") : undefined;
  const order = mark === "." ? "dmy" : isStandard ? "ymd" : (said ?? own?.order);
  if (!order || !(isStandard || own || said)) return null;
  const day = date ? dayOf(date, order) : 0;
  const part = time ? partOfDay(time) : 0;
  if (day === null || part === null) return null;
  const asTyped = text
    .replace(/^\d{4}-\d\d-\d\d/, "yyyy-mm-dd")
    .replace(/^\d{4}\/(\d\d?)\/(\d\d?)/, (_, month, day) => `yyyy/${"m".repeat(month.length)}/${"d".repeat(day.length)}`)
    .replace(SHORT_DAY, (_, first, mark, second, year) =>
      [order[0]!.repeat(first.length), order[1]!.repeat(second.length), "y".repeat(year.length)].join(mark),
    )
    .replace(/[TZ]/g, '"$&"')
    .replace(/[ap]m$/i, "AM/PM")
    .replace(/(\d\d?):\d\d/, (_, hours) => `${"h".repeat(hours.length)}:mm`)
    .replace(/:\d\d/, ":ss")
    .replace(/\d/g, "0");
  return { value: day + part, code: own?.code ?? asTyped };
}
function dayOf(date: string, order: string): number | null {
  const parts = date.replace(/[T ]$/, "").split(/[-/. ]/);
  const [given = 0, month = 0, day = 0] = [...(parts.length === 3 ? "ymd" : "")].map((part) => {
    const text = parts[order.indexOf(part)]!;
    return part === "m" && /^[a-z]{3}/i.test(text) ? MONTHS.indexOf(text.slice(0, 3).toLowerCase()) + 1 : Number(text);
  });
  // Two-digit years: 00 to 29 are in this century, as in spreadsheet programs.
  const year = given < 100 ? given + (given < 30 ? 2000 : 1900) : given;
  const time = new Date(Date.UTC(year, month - 1, day));
  const isReal = time.getUTCFullYear() === year && time.getUTCMonth() === month - 1 && time.getUTCDate() === day;
  const count = (time.getTime() - DAY_ZERO) / DAY_MS;
  return isReal && count >= FIRST_DAY ? count : null;
}
function partOfDay(time: string): number | null {
  const [, hours, minutes, seconds = "0", half] = /^(\d+):(\d+)(?::([\d.]+))? ?([ap]m)?Z?$/i.exec(time) ?? [];
  const hour = half ? (Number(hours) % 12) + (/p/i.test(half) ? 12 : 0) : Number(hours);
  const isReal = hour <= 23 && Number(minutes) <= 59 && Number(seconds) < 60 && !(half && Number(hours) > 12);
  return isReal ? (hour * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400 : null;
}
