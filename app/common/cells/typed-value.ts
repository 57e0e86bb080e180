/** How a cell of a sheet looks. */
export type CellFormat = {
  /** The name of a number format. */
  nf?: unknown;
  /** Decimal places. */
  d?: unknown;
};
/** A cell as it is kept, with what its text leaves open. */
export type Cell = {
  value?: unknown;
  fmt?: unknown;
  /** Decimals begin with a comma in it: 1.250 is more than a thousand. */
  comma?: unknown;
  /** 3/5/2026 is in May. Where nobody says that or the opposite, it is no day. */
  dayFirst?: unknown;
};
/** What a cell holds. A number's `code` says how it is shown, in the words of spreadsheet programs; without one, as it is. */
export type TypedValue =
  | { kind: "empty" }
  | { kind: "formula"; formula: string }
  | { kind: "text"; text: string }
  | { kind: "boolean"; value: boolean }
  | { kind: "number"; value: number; code?: string };

const MOST_DECIMALS = 10;
/** A number keeps no more than these. What it loses behind the point is next to nothing. */
const MOST_DIGITS = 15;
/** Longer ones are rounded or shown as powers of ten, unless they have a format. */
const MOST_SHOWN = 10;
const DAY_MS = 86_400_000;
/** Days are counted from here, and agree with all programs from March 1900 on. */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const FIRST_DAY = 61;
const MONTHS = ["jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"];
/** Each format of dates, with the order in which people write day, month and year in it. */
const DATES: Partial<Record<string, { code: string; order: string }>> = {
  date: { code: "mm/dd/yyyy", order: "mdy" },
  date_dmy: { code: "dd/mm/yyyy", order: "dmy" },
  date_dmy_dash: { code: "dd-mm-yyyy", order: "dmy" },
  date_iso: { code: "yyyy-mm-dd", order: "ymd" },
  date_long: { code: "d mmm yyyy", order: "dmy" },
  time: { code: "h:mm:ss AM/PM", order: "mdy" },
  datetime: { code: "mm/dd/yyyy h:mm:ss AM/PM", order: "mdy" },
};

/** Signs as keyboards of Japan and of Arabic countries write them, in the form that numbers and formulas have. */
export const plainSigns = (text: string): string =>
  text
    .replace(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/[٫٬٪]/g, (sign) => ({ "٫": ".", "٬": "," })[sign] ?? "%");

/** How money is named, before an amount or behind it. */
const MONEY = String.raw`\p{Sc}|CHF|CZK|DKK|EUR|GBP|NOK|PLN|SEK|USD|kr|Kč|zł|Rs\.?|円|元|원`;
const AMOUNT = new RegExp(`^([-+−]?)(?:(${MONEY})(\\s?))?([\\d.][\\d.,'’\\s]*)(?:(?<=\\d)(\\s?)(${MONEY}))?$`, "iu");
/** Whoever counts in these writes a point before the cents. */
const WITH_POINT = /^([$£₹¥￥₩円元원]|GBP|Rs|USD)/i;
const OWN_MONEY: Partial<Record<string, string>> = { currency: "$", inr: "₹" };

/** The decimal places of a code: as many as the cell's format says, or as usual. */
function decimalsOf({ d }: CellFormat, usual: number): string {
  const count = Math.round(Math.min(MOST_DECIMALS, Math.max(0, hasDecimals({ d }) ? Number(d) : usual)));
  return count ? `.${"0".repeat(count)}` : "";
}
const hasDecimals = ({ d }: CellFormat) => d !== undefined && d !== null && d !== "" && Number.isFinite(Number(d));
/**
 * Groups by lakhs and crores. Programs know three cases at most, and one is for what is below zero, which would else lose its minus:
 * only a number that is known to be that large is grouped by crores.
 */
function indianCode(start: string, end: string, value: number): string {
  const groups = value >= 1e7 ? `[>=10000000]${start}##\\,##\\,##\\,##0` : `[>=100000]${start}##\\,##\\,##0`;
  return `${groups}${end};[<0]-${start}#,##0${end};${start}#,##0${end}`;
}

/** The code of a cell's number format, or null when it has none. `value` is the number in it, where that is known. */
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

/** What a cell means, or a text that was typed or stored. */
export function readCell({ value, fmt, comma, dayFirst }: Cell): TypedValue {
  const format = (fmt ?? {}) as CellFormat;
  if (typeof value === "boolean" || (typeof value === "number" && Number.isFinite(value))) {
    if (format.nf === "text") return { kind: "text", text: String(value) };
    if (typeof value === "boolean") return { kind: "boolean", value };
    return { kind: "number", value, code: numberFormatCode(format, value) ?? undefined };
  }
  if (typeof value !== "string" || !value) return { kind: "empty" };
  if (value.startsWith("'")) return { kind: "text", text: value.slice(1) };
  // In Japan, （１） is the first of several things, and not below zero.
  if (format.nf === "text" || value.startsWith("（")) return { kind: "text", text: value };
  if (value.startsWith("=")) return { kind: "formula", formula: value.slice(1) };
  // Whoever writes 12,- € or 12.– means that there are no cents.
  const text = plainSigns(value.trim()).replace(/(?<=\d[.,])[-–—]{1,2}(?=\D*$)/, "00");
  if (/^(true|false)$/i.test(text)) return { kind: "boolean", value: text.length === 4 };
  const number = readNumber(text, format, Boolean(comma)) ?? (/^\d/.test(text) ? readDate(text, format, dayFirst) : null);
  return number ? { kind: "number", ...number } : { kind: "text", text: value };
}

/** With the one mark before three digits, a thousand for some people and a little more than one for others. */
const OPEN = /^[1-9]\d{0,2}[.,]\d{3}$/;

/** An amount of money as a plain number with its groups, and what a format shows around it. */
function readMoney(text: string, hasCommaThere: boolean) {
  const [, sign = "", before, gap = "", digits = "", gapBehind = "", behind] = AMOUNT.exec(text) ?? [];
  const money = before ?? behind;
  if (!money || (before && behind)) return null;
  const isLikelyComma =
    /^[1-9]\d{0,2}([.\s]\d{3})+$/.test(digits) || (behind && /^\d+$/.test(digits)) || (OPEN.test(digits) && hasCommaThere);
  const hasComma = (/^[^,]+,\d+$/.test(digits) && !OPEN.test(digits)) || (isLikelyComma && !WITH_POINT.test(money));
  const amount = hasComma ? digits.replace(/[.,'’\s]/g, (mark) => (mark === "," ? "." : ",")) : digits.replace(/['’\s]/g, ",");
  // With a language, the page writes a comma, too. Other programs go by their own.
  const shown = hasComma ? `[$${money}-407]` : `"${money}"`;
  return {
    money,
    amount: sign + amount,
    start: before ? shown + (gap && '" "') : "",
    end: behind ? (gapBehind && '" "') + shown : "",
  };
}

/**
 * A number with a comma before its decimals, or with points or unbreakable spaces that part thousands. Usual spaces part telephone
 * numbers, too, and three points also addresses such as 192.168.100.200.
 */
function readWithComma(text: string, hasCommaThere: boolean) {
  const hasComma = OPEN.test(text.replace(/^[-+−]|%$/g, ""))
    ? hasCommaThere
    : /^[-+−]?((\d+|\d{1,3}([.\s]\d{3})+),\d+(\s?%)?|\d{1,3}((\.\d{3}){2}|([\u00a0\u202f]\d{3})+)|\d(\.\d{3}){3})$/.test(text);
  if (!hasComma) return null;
  const amount = text.replace(/[.,]|\s(?=\d)/g, (mark) => (mark === "," ? "." : ","));
  return { money: "", amount, start: "[$-407]", end: "" };
}

/** What is below zero, as bookkeepers have it: "(1,250.00)", "$ (500)". */
const IN_BRACKETS = /^(\p{Sc}?)\s*\(([^()+−-]+)\)$/u;
/** A minus that stands apart, or behind the amount. */
const withMinusBefore = (text: string) => text.replace(/^([-−])\s(?=\d)/, "$1").replace(/^(\d[\d.,]*[.,]\d\d)-$/, "-$1");

/** A number, with the format that shows it as it was typed unless the cell has one. */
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
  // Euros in a cell for dollars stay euros.
  const isOther = money && money !== (OWN_MONEY[String(format.nf)] ?? money);
  const code = format.nf && !isOther ? numberFormatCode(format, value) : null;
  if (code) return { value, code };
  // Rather the number or code of something, such as a telephone.
  if (/^0\d/.test(digits) || (sign === "+" && !/^\.\d\d?$/.test(fraction))) return null;
  const end = decimalsOf(format, fraction.length - 1) + (gap && " ") + percent + behind;
  if (isIndian) return { value, code: indianCode(start, end, value) };
  // An amount may grow.
  const body = `${isGrouped || (money && whole.length <= 3) ? "#,##" : ""}0${end}`;
  const amountCode = start + body;
  if (isInBrackets) return { value, code: `${amountCode};(${amountCode})` };
  if (money || sign === "−") return { value, code: `${amountCode};${sign === "−" ? '"−"' : "-"}${amountCode}` };
  // Of a number that was calculated, nobody wants to see the last digits.
  const isCalculated = fraction.length - 1 > MOST_DECIMALS;
  const isPlain = !start && (isCalculated || (text === String(value) && text.length <= MOST_SHOWN)) && !hasDecimals(format);
  return isPlain ? { value } : { value, code: amountCode };
}

/** With points, everybody writes the day first. */
const SHORT_DAY = /^(\d\d?)([./])(\d\d?)\2(\d{4}|\d\d)/;
const STANDARD =
  /^((\d{4}-\d\d-\d\d|\d{4}\/\d\d?\/\d\d?|\d\d?\.\d\d?\.\d{4}|\d\d\.\d\d\.\d\d)([T ](?=\d)|$))?(\d\d?:\d\d(:\d\d(\.\d{1,3})?)?Z?)?$/;

/** A date or time, written in a way that says one thing everywhere, as somebody said, or as the cell's own format has it. */
function readDate(text: string, { nf }: CellFormat, dayFirst: unknown) {
  const clock = text.search(/\d{1,2}:\d\d/);
  const [date, time] = clock < 0 ? [text, ""] : [text.slice(0, clock), text.slice(clock)];
  const isStandard = STANDARD.test(text);
  // A format of days says nothing about an hour, and the other way round.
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
  // Of the years that two digits name, programs mean those until 2029.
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
