import { parseFormula, tokensOf } from "./formula.ts";
import { plainSigns } from "./typed-value.ts";

/** German function names, with their English equivalents. */
const GERMAN = new Map(
  `ABRUNDEN:ROUNDDOWN ANZAHL:COUNT ANZAHL2:COUNTA ANZAHLLEEREZELLEN:COUNTBLANK AUFRUNDEN:ROUNDUP DATUM:DATE DATWERT:DATEVALUE
  EDATUM:EDATE ERSTERWERT:SWITCH FINDEN:FIND GANZZAHL:INT GLÄTTEN:TRIM GROSS:UPPER GROSS2:PROPER HEUTE:TODAY IDENTISCH:EXACT
  ISTFEHLER:ISERROR ISTLEER:ISBLANK ISTNV:ISNA ISTTEXT:ISTEXT ISTZAHL:ISNUMBER JAHR:YEAR JETZT:NOW KGRÖSSTE:LARGE KKLEINSTE:SMALL
  KLEIN:LOWER KÜRZEN:TRUNC LÄNGE:LEN LINKS:LEFT MAXWENNS:MAXIFS MINWENNS:MINIFS MITTELWERT:AVERAGE MITTELWERTWENN:AVERAGEIF
  MITTELWERTWENNS:AVERAGEIFS MONAT:MONTH MONATSENDE:EOMONTH NICHT:NOT NV:NA OBERGRENZE:CEILING ODER:OR POTENZ:POWER PRODUKT:PRODUCT
  QUANTIL:PERCENTILE QUANTIL.INKL:PERCENTILE.INC QUARTILE.INKL:QUARTILE.INC RANG:RANK RANG.GLEICH:RANK.EQ RECHTS:RIGHT REST:MOD
  RMZ:PMT RUNDEN:ROUND SEKUNDE:SECOND SPALTE:COLUMN SPALTEN:COLUMNS STABW:STDEV STABW.N:STDEV.P STABW.S:STDEV.S STABWN:STDEVP
  STUNDE:HOUR SUCHEN:SEARCH SUMME:SUM SUMMENPRODUKT:SUMPRODUCT SUMMEWENN:SUMIF SUMMEWENNS:SUMIFS SVERWEIS:VLOOKUP TAG:DAY TAGE:DAYS
  TEIL:MID TEXTKETTE:CONCAT TEXTVERKETTEN:TEXTJOIN UND:AND UNTERGRENZE:FLOOR VARIANZ:VAR VARIANZEN:VARP VERGLEICH:MATCH
  VERKETTEN:CONCATENATE VORZEICHEN:SIGN VRUNDEN:MROUND WAHL:CHOOSE WECHSELN:SUBSTITUTE WENN:IF WENNFEHLER:IFERROR WENNNV:IFNA
  WENNS:IFS WERT:VALUE WIEDERHOLEN:REPT WOCHENTAG:WEEKDAY WURZEL:SQRT WVERWEIS:HLOOKUP XODER:XOR XVERWEIS:XLOOKUP ZÄHLENWENN:COUNTIF
  ZÄHLENWENNS:COUNTIFS ZEILE:ROW ZEILEN:ROWS ZEIT:TIME ZUFALLSBEREICH:RANDBETWEEN ZUFALLSZAHL:RAND`
    .split(/\s+/)
    .map((pair) => pair.split(":") as [german: string, english: string]),
);
/** Ambiguous numbers: 1,250 is 1250 in English notation and 1.25 in German notation. */
const OPEN = /^[1-9]\d{0,2},\d{3}$/;
/** Conditions with an ambiguous number, such as ">1.000". */
const OPEN_CONDITION = /^"[<>=]+[1-9]\d{0,2}[.,]\d{3}"$/;
const TRUTHS: Partial<Record<string, string>> = { WAHR: "TRUE", FALSCH: "FALSE" };

/**
 * Converts a typed cell text to its stored form. Formulas are stored in English notation, with commas between arguments. In German
 * notation, semicolons separate arguments and the comma is the decimal separator. So a comma between digits is a decimal separator, unless
 * the function has no semicolons and no German name. If nothing else in the formula is German, 1,250 has decimals only if `hasComma` is
 * true: the surrounding numbers have a decimal comma.
 *
 * @public The page of sheets uses it.
 */
export function keptFormula(typed: string, hasComma = false): string {
  // Japanese keyboards type full-width characters. Convert them, except in string literals and sheet names.
  if (typed.startsWith("＝")) {
    const kept = keptFormula(
      typed.replace(/"[^"]*"|'[^']*'|[^"']+/g, (part) => (/^["']/.test(part) ? part : plainSigns(part))),
      hasComma,
    );
    return parseFormula(kept.slice(1)) ? kept : typed;
  }
  const tokens = typed.startsWith("=") && tokensOf(typed.slice(1));
  if (!tokens) return typed;
  const english = (call: string) => GERMAN.get(call.slice(0, -1).trimEnd().toUpperCase());
  const open = [{ hasDecimals: true, isList: false }];
  /** The innermost brackets around each token. */
  const around = tokens.map(({ kind, text }) => {
    const here = open.at(-1)!;
    if (kind === "call") open.push({ hasDecimals: Boolean(english(text)), isList: false });
    else if (text === "(" || text === "{") open.push({ hasDecimals: text === "(", isList: text === "{" });
    else if ((text === ")" || text === "}") && open.length > 1) open.pop();
    else if (text === ";" && !here.isList) here.hasDecimals = true;
    return here;
  });
  const isGerman =
    hasComma || tokens.some(({ kind, text }, at) => (kind === "call" ? english(text) : text === ";" && !around[at]!.isList));
  const pieces = tokens.map(({ kind, text }, at) => {
    const { hasDecimals, isList } = around[at]!;
    if (kind === "call") return english(text)?.concat("(") ?? text;
    if (kind === "name") return TRUTHS[text.toUpperCase()] ?? text;
    if (text === ";" && !isList) return ",";
    if (kind === "text" && hasDecimals && isGerman && OPEN_CONDITION.test(text))
      return text.includes(".") ? text.replace(".", "") : text.replace(/"$/, '0"');
    const [before, after] = [tokens[at - 1], tokens[at + 1]];
    if (text !== "," || !hasDecimals || before?.kind !== "number" || after?.kind !== "number") return text;
    return isGerman || !OPEN.test(`${before.text},${after.text}`) ? "." : text;
  });
  const kept = pieces.join("");
  // Keep text that begins like a formula but isn't a valid one.
  return parseFormula(kept) ? `=${kept}` : typed;
}
