import { parseFormula, tokensOf } from "./formula.ts";
import { plainSigns } from "./typed-value.ts";

/** The functions that German spreadsheet programs call otherwise. */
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
/** More than a thousand for some people, and a little more than one for others. */
const OPEN = /^[1-9]\d{0,2},\d{3}$/;
/** A condition such as ">1.000", which other people read as a little more than one. */
const OPEN_CONDITION = /^"[<>=]+[1-9]\d{0,2}[.,]\d{3}"$/;
const TRUTHS: Partial<Record<string, string>> = { WAHR: "TRUE", FALSCH: "FALSE" };

/**
 * What was typed into a cell, with its formula as it is kept: English, with commas between a function's values. People who write 1,5 put
 * semicolons there. A comma between digits begins decimals, but for a function that has neither a semicolon nor a German name. Where
 * nothing else in the formula is German, 1,250 has decimals only with `hasComma`, which says that numbers around it are written so.
 *
 * @public The page of sheets uses it.
 */
export function keptFormula(typed: string, hasComma = false): string {
  // Typed on a Japanese keyboard, all but its texts and the names of sheets may be of full width.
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
  /** The brackets around each piece. */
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
  // What only begins like a formula stays as it is.
  return parseFormula(kept) ? `=${kept}` : typed;
}
