/*
 * Holds the functions that formulas call by name, in two tables: CHOOSING, whose entries get
 * uncalculated arguments and decide which of them to run, and FUNCTIONS, whose entries get
 * finished values. An argument is a single value or an area of rows, which the helpers from
 * values.ts turn into numbers, texts or flat lists. An error travels as a thrown Problem with the
 * error code as its message, so a helper can fail deep inside a calculation and `unless` can still
 * turn it into an ordinary result. Dates are day numbers with the time as their fraction.
 */
import { dateOf, dayNumber, roundTo, showNumber, withOtherMarks } from "./show-number.ts";
import { readCell } from "./typed-value.ts";
import {
  type Area,
  flat,
  isArea,
  matcher,
  numberOf,
  numbersOf,
  order,
  Problem,
  type Result,
  single,
  textOf,
  truthOf,
  type Value,
} from "./values.ts";

type Function = (...values: Result[]) => Result;
/** Functions that evaluate their arguments only when needed. */
type Choosing = (...values: (() => Result)[]) => Result;

/**
 * Being of type `never`, a call can stand as a branch of any expression, whatever type the other
 * branch has.
 */
const fail = (code: string): never => {
  throw new Problem(code);
};
const sum = (numbers: number[]) => numbers.reduce((all, number) => all + number, 0);
const mean = (numbers: number[]) => (numbers.length ? sum(numbers) / numbers.length : fail("#DIV/0!"));
/**
 * Needs the comparison, because sort() without one compares as text and puts 10 before 9.
 */
const sorted = (values: Result) => numbersOf([values]).sort((one, other) => one - other);
/**
 * Wraps a single value as an area of one row and one column, so that callers handle one shape.
 */
const areaOf = (value: Result | undefined): Area => (value === undefined ? fail("#VALUE!") : isArea(value) ? value : [[value]]);
const isEmpty = (value: Value) => value === null || value === "";
/**
 * A sample divides by one less than the count: 2 and 4 have the squares 1 + 1, which gives 2 for a
 * sample and 1 otherwise. Too few numbers leave a count of 0 or less and end in #DIV/0!, which
 * also catches the NaN that `middle` is for an empty list.
 */
function variance(numbers: number[], isSample: boolean): number {
  const count = numbers.length - Number(isSample);
  const middle = sum(numbers) / numbers.length;
  return count > 0 ? sum(numbers.map((number) => (number - middle) ** 2)) / count : fail("#DIV/0!");
}
/**
 * Interpolates between the two neighbours of a fractional place. For 1, 2, 3, 4 and a part of
 * 0.25, the place is 0.75, between 1 and 2, which gives 1.75. An empty list has no neighbours and
 * ends in #NUM!, as does a part outside 0 to 1 if there are several numbers.
 */
function quantile(values: Result, part: number): number {
  const numbers = sorted(values);
  const place = (numbers.length - 1) * part;
  const [low, high] = [numbers[Math.floor(place)], numbers[Math.ceil(place)]];
  return low === undefined || high === undefined ? fail("#NUM!") : low + (high - low) * (place % 1);
}
/** The values for which all conditions hold. `pairs` alternates between areas and their conditions. */
function picked(values: Result, pairs: Result[]): Value[] {
  // Even places hold areas and the place after each holds its condition, so odd places add nothing
  // of their own.
  const tests = pairs.flatMap((area, at) =>
    at % 2 ? [] : [{ cells: areaOf(area).flat(), holds: matcher(pairs[at + 1] ?? null) }],
  );
  // Cells are matched by their position in the flattened areas, row by row, not by their address.
  // Where a tested area is shorter, its missing cells are tested as empty.
  return areaOf(values)
    .flat()
    .filter((_, at) => tests.every(({ cells, holds }) => holds(cells[at] ?? null)));
}
/** The index of a value in a row or column. In sorted ones, finds the last value that isn't greater. Throws #N/A if there is none. */
function placeOf(wanted: Result, cells: Value[], isSorted: boolean): number {
  // A wanted text goes through `matcher` and so follows the same rules as a condition of COUNTIF,
  // while other values must be identical.
  const value = single(wanted);
  const matches = typeof value === "string" ? matcher(`=${value}`) : (cell: Value) => cell !== null && cell === value;
  // Empty cells and those of another type are passed over, so a heading above numbers does no
  // harm. Looking for 25 in 10, 20, 30 gives index 1.
  const place = isSorted
    ? cells.findLastIndex((cell) => !isEmpty(cell) && typeof cell === typeof value && order(cell, value) <= 0)
    : cells.findIndex(matches);
  return place < 0 ? fail("#N/A") : place;
}
const column = (area: Area, at: number) => area.map((row) => row[at] ?? null);
const cellIn = (area: Area, row: number, at: number): Value => {
  // An empty cell is null and is returned as such. Only a place outside the area is undefined.
  const value = area[row]?.[at];
  return value === undefined ? fail("#REF!") : value;
};
/**
 * Reads an optional argument, with `usual` standing in where the formula leaves it out.
 */
const rate = (value: Result | undefined, usual = 0) => (value === undefined ? usual : numberOf(value));
/**
 * Keeps the day of the month unless the target month is shorter: 31 January plus one month is the
 * last day of February. Months past December, or before January, carry over into another year. The
 * time of day is dropped.
 */
function monthsLater(day: Result, months: Result, dayOfMonth?: number): number {
  const date = dateOf(numberOf(day));
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + 1 + Math.trunc(numberOf(months))];
  // `month` counts from 1 but Date.UTC counts from 0, so this names the following month, whose day
  // 0 is the last day of the wanted one.
  const last = new Date(Date.UTC(year, month, 0)).getUTCDate();
  return dayNumber(year, month, Math.min(dayOfMonth ?? date.getUTCDate(), last));
}
function extreme(pick: (one: number, other: number) => number): Function {
  return (...values) => {
    const numbers = numbersOf(values);
    // `pick` gets exactly two arguments here. Passed to reduce directly, Math.min would also
    // receive the index and the array and return NaN.
    return numbers.length ? numbers.reduce((one, other) => pick(one, other)) : 0;
  };
}
/**
 * Rounds the size and puts the sign back afterwards, so Math.ceil leads away from zero and
 * Math.floor towards it: ROUNDUP(-2.1) is -3. Cutting to 15 digits first removes binary noise:
 * 4.35 * 100 is 434.99999999999994, which ROUNDDOWN to two digits would otherwise turn into 4.34.
 */
const towards = (round: (size: number) => number, value: Result, digits: Result = 0) => {
  const [number, places] = [numberOf(value), numberOf(digits)];
  return (Math.sign(number) * round(Number((Math.abs(number) * 10 ** places).toPrecision(15)))) / 10 ** places;
};
/**
 * Rounds the number of steps, then multiplies back, cutting noise both times. FLOOR(0.3, 0.1)
 * divides to 2.9999999999999996, which becomes 3, and 3 * 0.1 becomes 0.3 again. The sign of the
 * step is ignored, and a step of 0 gives 0.
 */
const multiple = (round: (size: number) => number, value: Result, step: Result = 1) => {
  const size = Math.abs(numberOf(step));
  return size ? Number((round(Number((numberOf(value) / size).toPrecision(15))) * size).toPrecision(15)) : 0;
};
/**
 * Takes the local clock's date and time, though day numbers are otherwise handled in UTC. Seconds
 * are left out, and 1440 is the number of minutes in a day.
 */
const now = () => {
  const date = new Date();
  return dayNumber(date.getFullYear(), date.getMonth() + 1, date.getDate()) + (date.getHours() * 60 + date.getMinutes()) / 1440;
};
/**
 * Matches a number format with a decimal comma: the comma isn't followed by exactly three digits, or a point separates thousands before it.
 */
const GERMAN_DIGITS = /#\.##0|0,(00?|0{4,})(?![0.,])/;
/** Converts a format code in a formula. Supports German codes, such as "TT.MM.JJJJ" and "#.##0,00". */
function formatIn(code: string): string {
  // Needs a "t" or "j" to count as German, so "hh:mm" is left to the next line. "TT.MM.JJJJ"
  // becomes "dd.mm.yyyy".
  if (/^(?=.*[tj])[tmjhs.:/\s-]+$/i.test(code)) return code.toLowerCase().replaceAll("t", "d").replaceAll("j", "y");
  // "#.##0,00" becomes "[$-407]#,##0.00": the pattern is turned into the usual notation, and the
  // prefix makes showNumber swap the marks in its result, so 1234.5 reads "1.234,50".
  return GERMAN_DIGITS.test(code) ? `[$-407]${withOtherMarks(code)}` : code;
}
/**
 * Reads with the UTC getters, since dateOf places the day number's clock time in UTC. Local
 * getters would shift hours and even days.
 */
const datePart = (read: (date: Date) => number) => (value: Result) => read(dateOf(numberOf(value)));
/**
 * Turns results that aren't finite into an error, such as the NaN of SQRT(-1) and the -Infinity of
 * LN(0).
 */
const mathematical = (work: (value: number) => number) => (value: Result) => {
  const result = work(numberOf(value));
  return Number.isFinite(result) ? result : fail("#NUM!");
};

/**
 * Arguments are functions here, so an error in a branch that isn't chosen never arises:
 * IF(A1=0,0,1/A1) doesn't divide when A1 is 0.
 */
export const CHOOSING: Partial<Record<string, Choosing>> = {
  // A missing second argument counts as true and a missing third as false.
  IF: (test, yes, no) => (truthOf(test!()) ? (yes?.() ?? true) : no ? no() : false),
  IFS(...pairs) {
    // Stops at the first condition that holds, leaving later ones uncalculated. A last condition
    // without a value is never looked at.
    for (let at = 0; at + 1 < pairs.length; at += 2) if (truthOf(pairs[at]!())) return pairs[at + 1]!();
    return fail("#N/A");
  },
  SWITCH(value, ...pairs) {
    const wanted = value!();
    for (let at = 0; at + 1 < pairs.length; at += 2) if (!order(wanted, pairs[at]!())) return pairs[at + 1]!();
    // After the wanted value, an odd number of arguments means that the last has no partner and is
    // the default.
    return pairs.length % 2 ? pairs.at(-1)!() : fail("#N/A");
  },
  // Places count from 1 and lose their fraction, so 2.9 picks the second value. A place without a
  // value runs the fallback and fails.
  CHOOSE: (place, ...values) => (values[Math.trunc(numberOf(place!())) - 1] ?? (() => fail("#VALUE!")))(),
  IFERROR: (value, other) => unless(value!, () => true) ?? (other ? other() : ""),
  IFNA: (value, other) => unless(value!, ({ message }) => message === "#N/A") ?? (other ? other() : ""),
  ISERROR: (value) => unless(value!, () => true) === undefined,
  ISNA: (value) => unless(value!, ({ message }) => message === "#N/A") === undefined,
};
/** Returns the value, or undefined if it is an error for which `isMeant` returns true. Throws other errors. */
function unless(value: () => Result, isMeant: (problem: Problem) => boolean): Result | undefined {
  try {
    // The calculation has to run inside the try, as it is what throws.
    const result = value();
    return isArea(result) ? result : single(result);
  } catch (problem) {
    // Exceptions that aren't a Problem are faults of the program, not of the formula, and must not
    // be hidden by IFERROR.
    if (problem instanceof Problem && isMeant(problem)) return undefined;
    throw problem;
  }
}

export const FUNCTIONS: Partial<Record<string, Function>> = {
  SUM: (...values) => sum(numbersOf(values)),
  PRODUCT: (...values) => numbersOf(values).reduce((all, number) => all * number, 1),
  AVERAGE: (...values) => mean(numbersOf(values)),
  // The collected numbers are wrapped as a single row, the shape of an area that `quantile`
  // accepts. The median of 1, 2, 10, 20 lies halfway between 2 and 10, at 6.
  MEDIAN: (...values) => quantile([numbersOf(values)], 0.5),
  MIN: extreme(Math.min),
  MAX: extreme(Math.max),
  COUNT: (...values) => flat(values).filter((value) => typeof value === "number").length,
  // An empty text isn't null, so it counts here and in COUNTBLANK as well.
  COUNTA: (...values) => flat(values).filter((value) => value !== null).length,
  COUNTBLANK: (...values) => flat(values).filter(isEmpty).length,
  COUNTIF: (area, condition) => picked(area!, [area!, condition!]).length,
  COUNTIFS: (...pairs) => picked(pairs[0]!, pairs).length,
  // Without a third argument, the tested area is also the one summed. The outer brackets are the
  // argument list for numbersOf, and the inner ones make the picked values one row.
  SUMIF: (area, condition, values) => sum(numbersOf([[picked(values ?? area!, [area!, condition!])]])),
  SUMIFS: (values, ...pairs) => sum(numbersOf([[picked(values!, pairs)]])),
  AVERAGEIF: (area, condition, values) => mean(numbersOf([[picked(values ?? area!, [area!, condition!])]])),
  AVERAGEIFS: (values, ...pairs) => mean(numbersOf([[picked(values!, pairs)]])),
  MINIFS: (values, ...pairs) => Math.min(...numbersOf([[picked(values!, pairs)]])),
  MAXIFS: (values, ...pairs) => Math.max(...numbersOf([[picked(values!, pairs)]])),
  // Multiplies cells at the same position, then adds up: 2, 3 and 4, 5 give 8 + 15 = 23. Texts and
  // empty cells count as 0, and the first area sets how many positions there are.
  SUMPRODUCT(...areas) {
    const lists = areas.map((area) => areaOf(area).flat());
    return sum(
      lists[0]!.map((_, at) =>
        lists.reduce((all, list) => all * (typeof list[at] === "string" ? 0 : numberOf(list[at] ?? 0)), 1),
      ),
    );
  },
  // The list rises, so places are counted from its end, with 1 for the largest.
  LARGE: (values, place) => sorted(values!).at(-Math.trunc(numberOf(place!))) ?? fail("#NUM!"),
  SMALL: (values, place) => sorted(values!)[Math.trunc(numberOf(place!)) - 1] ?? fail("#NUM!"),
  RANK(value, values, isRising = 0) {
    const number = numberOf(value!);
    const numbers = numbersOf([values!]);
    if (!numbers.includes(number)) return fail("#N/A");
    // One more than the count of numbers ahead, so equals share a rank and leave a gap: in 90, 80,
    // 80, 70 both 80s are second and 70 is fourth.
    return 1 + numbers.filter((other) => (truthOf(isRising) ? other < number : other > number)).length;
  },
  "VAR.S": (...values) => variance(numbersOf(values), true),
  "VAR.P": (...values) => variance(numbersOf(values), false),
  "STDEV.S": (...values) => Math.sqrt(variance(numbersOf(values), true)),
  "STDEV.P": (...values) => Math.sqrt(variance(numbersOf(values), false)),
  "PERCENTILE.INC": (values, part) => quantile(values!, numberOf(part!)),
  "QUARTILE.INC": (values, quarter) => quantile(values!, numberOf(quarter!) / 4),
  ABS: mathematical(Math.abs),
  SQRT: mathematical(Math.sqrt),
  EXP: mathematical(Math.exp),
  LN: mathematical(Math.log),
  LOG10: mathematical(Math.log10),
  LOG: (value, base = 10) => Math.log(numberOf(value!)) / Math.log(numberOf(base)),
  SIN: mathematical(Math.sin),
  COS: mathematical(Math.cos),
  TAN: mathematical(Math.tan),
  PI: () => Math.PI,
  POWER: (base, power) => numberOf(base!) ** numberOf(power!),
  SIGN: mathematical(Math.sign),
  INT: mathematical(Math.floor),
  TRUNC: (value, digits) => towards(Math.floor, value!, digits),
  ROUND: (value, digits = 0) => roundTo(numberOf(value!), Math.trunc(numberOf(digits))),
  ROUNDUP: (value, digits) => towards(Math.ceil, value!, digits),
  ROUNDDOWN: (value, digits) => towards(Math.floor, value!, digits),
  CEILING: (value, step) => multiple(Math.ceil, value!, step),
  FLOOR: (value, step) => multiple(Math.floor, value!, step),
  MROUND: (value, step) => multiple(Math.round, value!, step),
  MOD(value, divisor) {
    const [number, by] = [numberOf(value!), numberOf(divisor!)];
    // The result takes the sign of the divisor, unlike that of `%`: MOD(-7, 3) is -7 + 9 = 2, not
    // -1.
    return by ? number - by * Math.floor(number / by) : fail("#DIV/0!");
  },
  RAND: () => Math.random(),
  // The added 1 lets the upper limit be drawn too: for 1 to 6, the sum is below 7 before it is
  // rounded down.
  RANDBETWEEN: (low, high) => Math.floor(numberOf(low!) + Math.random() * (numberOf(high!) - numberOf(low!) + 1)),
  // Empty cells are left out rather than taken as false. If nothing remains, the result is true,
  // while OR gives false.
  AND: (...values) =>
    flat(values)
      .filter((value) => value !== null)
      .every(truthOf),
  OR: (...values) =>
    flat(values)
      .filter((value) => value !== null)
      .some(truthOf),
  XOR: (...values) => flat(values).filter((value) => value !== null && truthOf(value)).length % 2 === 1,
  NOT: (value) => !truthOf(value!),
  ISBLANK: (value) => single(value!) === null,
  ISNUMBER: (value) => typeof single(value!) === "number",
  ISTEXT: (value) => typeof single(value!) === "string",
  NA: () => fail("#N/A"),
  // Looks in the first column as if it were sorted, unless the fourth argument says otherwise. The
  // column to return counts from 1.
  VLOOKUP(wanted, table, at, isSorted = true) {
    const area = areaOf(table);
    return cellIn(area, placeOf(wanted!, column(area, 0), truthOf(isSorted)), Math.trunc(numberOf(at!)) - 1);
  },
  HLOOKUP(wanted, table, at, isSorted = true) {
    const area = areaOf(table);
    return cellIn(area, Math.trunc(numberOf(at!)) - 1, placeOf(wanted!, area[0] ?? [], truthOf(isSorted)));
  },
  XLOOKUP(wanted, cells, values, other) {
    try {
      const place = placeOf(wanted!, areaOf(cells).flat(), false);
      const area = areaOf(values);
      // If the values span several rows, the place counts rows and the entire row is returned as
      // an area. In a single row it counts across.
      return area.length > 1 ? [area[place]!] : cellIn(area, 0, place);
    } catch (problem) {
      if (other === undefined) throw problem;
      return other;
    }
  },
  MATCH(wanted, cells, kind = 1) {
    return placeOf(wanted!, areaOf(cells).flat(), numberOf(kind) > 0) + 1;
  },
  INDEX(table, row = 0, at = 0) {
    const area = areaOf(table);
    const [down, across] = [Math.trunc(numberOf(row)), Math.trunc(numberOf(at))];
    // In a single row, a lone number counts across: INDEX(A1:C1, 2) is B1.
    if (area.length === 1 && !across) return cellIn(area, 0, Math.max(0, down - 1));
    // A row of 0 means the entire column, returned as an area with one cell per row.
    if (!down) return column(area, across - 1).map((value) => [value]);
    // Without a column number, a table of several columns gives its entire row, and one of a
    // single column gives the cell.
    return across || area[0]!.length === 1 ? cellIn(area, down - 1, Math.max(0, across - 1)) : [area[down - 1] ?? fail("#REF!")];
  },
  ROWS: (area) => areaOf(area).length,
  COLUMNS: (area) => areaOf(area)[0]?.length ?? 0,
  TEXTJOIN: (between, isFull, ...values) =>
    flat(values)
      .map(textOf)
      .filter((text) => text || !truthOf(isFull!))
      .join(textOf(between!)),
  LEFT: (text, count = 1) => textOf(text!).slice(0, numberOf(count)),
  // A count of 0 needs its own case, because slice(-0) returns the whole text.
  RIGHT: (text, count = 1) => (numberOf(count) ? textOf(text!).slice(-numberOf(count)) : ""),
  MID: (text, from, count) => textOf(text!).substr(numberOf(from!) - 1, numberOf(count!)),
  LEN: (text) => textOf(text!).length,
  UPPER: (text) => textOf(text!).toUpperCase(),
  LOWER: (text) => textOf(text!).toLowerCase(),
  PROPER: (text) =>
    textOf(text!)
      .toLowerCase()
      .replace(/(?<!\p{L})\p{L}/gu, (letter) => letter.toUpperCase()),
  TRIM: (text) => textOf(text!).trim().replace(/ +/g, " "),
  // repeat() throws on a negative count, so that becomes 0. The upper limit keeps a formula from
  // building huge texts.
  REPT: (text, count) => textOf(text!).repeat(Math.min(1_000, Math.max(0, numberOf(count!)))),
  EXACT: (one, other) => textOf(one!) === textOf(other!),
  SUBSTITUTE(text, old, put, which) {
    // Splitting by an empty text would separate every character, so a null character, which cell
    // texts hardly contain, takes its place.
    const parts = textOf(text!).split(textOf(old!) || "\0");
    if (which === undefined) return parts.join(textOf(put!));
    const at = numberOf(which);
    // The part at index n follows the nth occurrence, so only that joint is replaced: "a-b-c" with
    // "+" for the second "-" gives "a-b+c".
    return parts.reduce((all, part, place) => all + (place === at ? textOf(put!) : textOf(old!)) + part);
  },
  // indexOf returns -1 if nothing is found. Adding 1 makes that 0, which leads to the error, and
  // makes other places count from 1.
  FIND: (part, text, from = 1) => textOf(text!).indexOf(textOf(part!), numberOf(from) - 1) + 1 || fail("#VALUE!"),
  SEARCH: (part, text, from = 1) =>
    textOf(text!)
      .toLowerCase()
      .indexOf(textOf(part!).toLowerCase(), numberOf(from) - 1) + 1 || fail("#VALUE!"),
  VALUE: (text) => numberOf(text!),
  TEXT: (value, code) => showNumber(numberOf(value!), formatIn(textOf(code!))),
  TODAY: () => Math.floor(now()),
  NOW: now,
  DATE: (year, month, day) => dayNumber(numberOf(year!), numberOf(month!), numberOf(day!)),
  // A time is a fraction of a day of 86,400 seconds, so 6 hours are 0.25.
  TIME: (hours, minutes, seconds) => (numberOf(hours!) * 3600 + numberOf(minutes!) * 60 + numberOf(seconds!)) / 86_400,
  DATEVALUE(text) {
    const typed = readCell({ value: textOf(text!) });
    return typed.kind === "number" ? Math.floor(typed.value) : fail("#VALUE!");
  },
  YEAR: datePart((date) => date.getUTCFullYear()),
  MONTH: datePart((date) => date.getUTCMonth() + 1),
  DAY: datePart((date) => date.getUTCDate()),
  HOUR: datePart((date) => date.getUTCHours()),
  MINUTE: datePart((date) => date.getUTCMinutes()),
  SECOND: datePart((date) => date.getUTCSeconds()),
  // Sunday is 1 by default. Kind 2 shifts by six days, so Monday is (1 + 6) % 7 + 1 = 1 and Sunday
  // is 7.
  WEEKDAY: (value, kind = 1) => ((dateOf(numberOf(value!)).getUTCDay() + (numberOf(kind) === 2 ? 6 : 0)) % 7) + 1,
  DAYS: (end, start) => Math.floor(numberOf(end!)) - Math.floor(numberOf(start!)),
  EDATE: (day, months) => monthsLater(day!, months!),
  // Asks for day 31, which monthsLater cuts to the month's last day.
  EOMONTH: (day, months) => monthsLater(day!, months!, 31),
  PMT(interest, count, amount, future, isEarly) {
    const [each, times, now, then] = [numberOf(interest!), numberOf(count!), numberOf(amount!), rate(future)];
    // Without interest, the formula below would divide by 0, so the amount is spread evenly: 1200
    // over 12 payments is -100 each. Payments are negative for an amount received.
    if (!each) return -(now + then) / times;
    const growth = (1 + each) ** times;
    // A payment at the start of each period earns interest for one period more, so it is smaller
    // by the factor 1 + `each`.
    return (-each * (now * growth + then)) / ((growth - 1) * (1 + each * rate(isEarly)));
  },
};
/** Alternative names of functions. */
export const OTHER_NAMES: Partial<Record<string, string>> = {
  CONCATENATE: "CONCAT",
  STDEV: "STDEV.S",
  STDEVP: "STDEV.P",
  VAR: "VAR.S",
  VARP: "VAR.P",
  PERCENTILE: "PERCENTILE.INC",
  QUARTILE: "QUARTILE.INC",
  "RANK.EQ": "RANK",
};
