/*
 * Checks how typed formulas become their stored English notation, and which texts must come back
 * untouched. The first groups compare only the string from `keptFormula`. The last one hands that
 * string to a calculator as a cell's value, so conversion and calculation are tested together.
 */
import { expect, test } from "vitest";
import { createCalculator } from "./calculate.ts";
import { keptFormula } from "./typed-formula.ts";

// In a condition, "<=1,234" gains a zero because 1,2340 can only have decimals, while 1,234 would
// be read as 1234.
test.each([
  ["=SUMME(A1:A3)", "=SUM(A1:A3)"],
  ['=wenn(A1>1,5;"ja; 1,5";Mittelwert(B1:B3))', '=IF(A1>1.5,"ja; 1,5",AVERAGE(B1:B3))'],
  ["=RUNDEN(B2*1,19;2)+MAX(A1;2,5)", "=ROUND(B2*1.19,2)+MAX(A1,2.5)"],
  ["=ZÄHLENWENN(Summe!A1:A9;WAHR)", "=COUNTIF(Summe!A1:A9,TRUE)"],
  ["=(A1+0,5)*MIN(B1:B2)*1,19", "=(A1+0.5)*MIN(B1:B2)*1.19"],
  ['=SUMMEWENN(A1:A9;">1.000")+ZÄHLENWENN(A1:A9;"<=1,234")', '=SUMIF(A1:A9,">1000")+COUNTIF(A1:A9,"<=1,2340")'],
  ["=SUM(A1;1,5)", "=SUM(A1,1.5)"],
  ['＝ＩＦ（Ａ１＞１０，"はい！"，Ｂ２）', '=IF(A1>10,"はい！",B2)'],
  ["＝'売上（１月）'!Ａ１＊２", "='売上（１月）'!A1*2"],
  ["＝＝＝ 合計（１月） ＝＝＝", "＝＝＝ 合計（１月） ＝＝＝"],
  // An English formula with a German part added.
  ["=WENN(A1>0;ROUND(A1*100,2);0)", "=IF(A1>0,ROUND(A1*100,2),0)"],
])("%s is kept as %s", (typed, kept) => {
  expect(keptFormula(typed)).toBe(kept);
  expect(keptFormula(kept)).toBe(kept);
});

test("1,250 in an English formula never becomes 1.25", () => {
  expect(["=1,250*2", "=A1*(1,250+1)"].map((typed) => keptFormula(typed))).toEqual(["=1,250*2", "=A1*(1,250+1)"]);
  expect(keptFormula("=A1*1,085", true)).toBe("=A1*1.085");
  // The German name settles the notation even for a number outside its brackets.
  expect(keptFormula("=SUMME(A1;A2)*1,085")).toBe("=SUM(A1,A2)*1.085");
});

// In ROUND(2,5) the comma separates arguments, as there is no semicolon or German name. Semicolons
// in braces don't count as German.
test.each(["SUMME(A1;B1)", "=> 12,50 offen; danke", "=SUMME(A1;", '=VLOOKUP(5,{1,"a";4,"b"},2)', "=ROUND(2,5)", "=A1&B1"])(
  "%s stays as it is",
  (typed) => expect(keptFormula(typed)).toBe(typed),
);

test.each([
  ['=TEXT(1234,5;"#.##0,00")&" am "&TEXT(DATUM(2026;3;5);"TT.MM.JJJJ")', "1.234,50 am 05.03.2026"],
  ['=TEXT(1234,5;"0,0 €")', "1234,5 €"],
  ['=TEXT(1234.5,"$0,000.00")&TEXT(1234567," 0,000")&TEXT(1234," 0,0.0")', "$1,234.50 1,234,567 1,234.0"],
])("%s writes numbers and days as its formats have them", (typed, shown) => {
  const value = keptFormula(typed);
  const calculate = createCalculator({ cellAt: () => ({ value }), sheetOf: () => "", sizeOf: () => ({ columns: 1, rows: 1 }) });
  expect(calculate("", "A1")).toBe(shown);
});
