import { sheetIn, type Token } from "../../../common/cells/formula.ts";

/** Functions that are newer than the file format. In the file they need the prefix `_xlfn.`. */
const NEWER_FUNCTIONS = new Set(
  `ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE BINOM.INV BITAND BITLSHIFT BITOR
  BITRSHIFT BITXOR BYCOL BYROW CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT CHISQ.INV CHISQ.INV.RT CHISQ.TEST CHOOSECOLS
  CHOOSEROWS COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH COVARIANCE.P COVARIANCE.S CSC CSCH DAYS DECIMAL DROP ENCODEURL
  ERF.PRECISE ERFC.PRECISE EXPAND EXPON.DIST F.DIST F.DIST.RT F.INV F.INV.RT F.TEST FILTERXML FLOOR.MATH FLOOR.PRECISE FORECAST.ETS
  FORECAST.ETS.CONFINT FORECAST.ETS.SEASONALITY FORECAST.ETS.STAT FORECAST.LINEAR FORMULATEXT GAMMA GAMMA.DIST GAMMA.INV
  GAMMALN.PRECISE GAUSS GROUPBY HSTACK HYPGEOM.DIST IFNA IFS IMAGE IMCOSH IMCOT IMCSC IMCSCH IMSEC IMSECH IMSINH IMTAN ISFORMULA
  ISOMITTED ISOWEEKNUM LAMBDA LET LOGNORM.DIST LOGNORM.INV MAKEARRAY MAP MAXIFS MINIFS MODE.MULT MODE.SNGL MUNIT NEGBINOM.DIST
  NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC PERCENTILE.INC PERCENTOF PERCENTRANK.EXC
  PERCENTRANK.INC PERMUTATIONA PHI PIVOTBY POISSON.DIST QUARTILE.EXC QUARTILE.INC RANDARRAY RANK.AVG RANK.EQ REDUCE REGEXEXTRACT
  REGEXREPLACE REGEXTEST RRI SCAN SEC SECH SEQUENCE SHEET SHEETS SKEW.P SORTBY STDEV.P STDEV.S SWITCH T.DIST T.DIST.2T T.DIST.RT T.INV
  T.INV.2T T.TEST TAKE TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT TOCOL TOROW TRIMRANGE UNICHAR UNICODE UNIQUE VALUETOTEXT VAR.P VAR.S
  VSTACK WEBSERVICE WEIBULL.DIST WRAPCOLS WRAPROWS XLOOKUP XMATCH XOR Z.TEST`.split(/\s+/),
);
const RENAMED: Partial<Record<string, string>> = {
  ERRORTYPE: "ERROR.TYPE",
  FILTER: "_xlfn._xlws.FILTER",
  SORT: "_xlfn._xlws.SORT",
};
/** Second argument that is optional in other programs. Excel reports a file without it as damaged. */
const DEFAULT_SECOND_ARGUMENT: Partial<Record<string, string>> = {
  CEILING: "1",
  FLOOR: "1",
  ROUND: "0",
  ROUNDUP: "0",
  ROUNDDOWN: "0",
  IFERROR: '""',
  IFNA: '""',
};

/** Quotes a sheet name for use in a formula if necessary. */
function quoted(name: string): string {
  const isPlain = /^[A-Z_][\w.]*$/i.test(name);
  // Without quotes, these names would be parsed as cells, rows or columns.
  const looksLikeReference = /^([A-Z]{1,3}\d+|R\d*(C\d*)?|C\d*|TRUE|FALSE)$/i.test(name);
  return isPlain && !looksLikeReference ? name : `'${name.replaceAll("'", "''")}'`;
}

/**
 * Converts a formula to the syntax of the file format. `nameOf` returns a sheet's name in the file, or undefined if the sheet doesn't
 * exist.
 */
export function rewriteFormula(tokens: readonly Token[], nameOf: (sheet: string) => string | undefined): string {
  /** Stack of the enclosing function calls, with the number of commas so far. */
  const calls: { name: string; commas: number; isEmpty: boolean }[] = [];
  // Names in a formula can only be variables of LET and LAMBDA, because workbooks have no defined names. The file format needs a prefix for
  // them.
  const hasOwnNames = tokens.some(({ kind, text }) => kind === "call" && /^(LET|LAMBDA)\b/i.test(text));
  const isGone = (token?: Token) => token?.kind === "sheet" && nameOf(sheetIn(token.text)) === undefined;
  const pieces = tokens.map(({ kind, text }, at) => {
    const enclosingCall = calls.at(-1);
    if (text === ")") {
      const { name, commas, isEmpty } = calls.pop()!;
      const second = commas || isEmpty ? undefined : DEFAULT_SECOND_ARGUMENT[name];
      return second ? `,${second})` : text;
    }
    if (enclosingCall && text === ",") enclosingCall.commas++;
    else if (enclosingCall && kind !== "space") enclosingCall.isEmpty = false;
    if (text === "(") calls.push({ name: "", commas: 0, isEmpty: true });
    if (kind === "call") {
      const name = text.slice(0, -1).trimEnd().toUpperCase();
      calls.push({ name, commas: 0, isEmpty: true });
      return `${RENAMED[name] ?? (NEWER_FUNCTIONS.has(name) ? `_xlfn.${name}` : name)}(`;
    }
    // Excel reports a file as damaged if a formula refers to a missing sheet.
    if (isGone(tokens[at - 1])) return "#REF!";
    if (kind === "sheet") return isGone(tokens[at]) ? "" : `${quoted(nameOf(sheetIn(text))!)}!`;
    return kind === "name" && hasOwnNames && !/^(TRUE|FALSE)$/i.test(text) ? `_xlpm.${text}` : text;
  });
  return pieces.join("");
}
