/*
 * Builds workbooks in a shared browser page with the app's export code and reads each .xlsx back,
 * either as the lines of text a spreadsheet program shows or as raw XML. Most tests pair typed
 * cells with the text expected for them. The last has no expected list: the app's calculator and
 * the spreadsheet program must agree. Cell addresses come from positions in the tables and
 * formulas refer to other rows by number, so the order of the rows matters.
 */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { createCalculator } from "../../app/common/cells/calculate.ts";
import { showNumber } from "../../app/common/cells/show-number.ts";
import { createShownFormats } from "../../app/common/cells/shown-format.ts";
import { openModulePage } from "../module-page.ts";
import { officeFile } from "../office-file.ts";

let page: Page;
beforeAll(async () => {
  page = await openModulePage("exports/excel/build-xlsx.ts");
});

type Cells = Record<string, unknown>;
/**
 * Takes sheets in tab order, with ids from the position, so two sheets of the same name stay
 * separate. The optional third element is spread last and replaces a default instead of adding to
 * it: `{ colWidths: {} }` removes the width of 400.
 */
async function excel(sheets: [name: string, cells: Cells, record?: object][]) {
  const workbook = {
    sheetOrder: sheets.map((_, at) => `s${at}`),
    sheets: Object.fromEntries(sheets.map(([name, , record], at) => [`s${at}`, { name, colWidths: { 0: 400 }, ...record }])),
    cells: Object.fromEntries(sheets.map(([, cells], at) => [`s${at}`, cells])),
  };
  // JSON drops undefined properties, so a row without a format becomes a cell without `fmt`.
  // Base64 turns the bytes into a string for the way out of the page.
  const script = `part.buildXlsx(${JSON.stringify(workbook)}).then((bytes) => bytes.toBase64())`;
  return officeFile(await page.evaluate<string>(script), ".xlsx");
}

test("an exported sheet shows the same values in a spreadsheet program", async () => {
  // Row n becomes cell An, so a row inserted near the top breaks the formulas further down. A8 and
  // A9 hold 5 March and 6 April, which makes `=A9-A8` 26 + 6 = 32 days. Twice the 14:30 in A10 is
  // 29:00, not wrapped at midnight.
  const rows: [value: unknown, shown: string, format?: object][] = [
    // Exported as typed.
    ["12%", "12%"],
    ["-₹500", "-₹500"],
    ["1,250", "1,250"],
    ["$1,234.50", "$1,234.50"],
    ["1,50,000", "1,50,000"],
    ["3.10", "3.10"],
    ["123456789012", "123456789012"],
    ["2026-03-05", "2026-03-05"],
    ["2026-04-06", "2026-04-06"],
    ["14:30", "14:30"],
    [" true ", "TRUE"],
    ["'=1+1", "=1+1"],
    [42, "42"],
    ["9240.550000000001", "9240.55"],
    ["0.000000000001234", "1.234E-12"],
    ["−₹500", "−₹500"],
    // Text, not numbers.
    ["01234", "01234"],
    ["+4930123", "+4930123"],
    ["12345678901234567890", "12345678901234567890"],
    ["1,2,3", "1,2,3"],
    ["2026-02-30", "2026-02-30"],
    ["00123", "00123", { nf: "text" }],
    // In the cell's own format.
    ["-500", "-₹500.00", { nf: "inr" }],
    ["12345678", "1,23,45,678", { nf: "number_in", d: 0 }],
    ["5 Mar 2026", "5 Mar 2026", { nf: "date_long" }],
    ["05/03/2026", "05/03/2026", { nf: "date_dmy" }],
    ["2:30 pm", "2:30:00 PM", { nf: "time" }],
    // Formulas, with the format of their operands.
    ["=MAX(A8:A9)", "2026-04-06"],
    ["=A9-A8", "32"],
    ["=A10+A10", "29:00"],
    ["=SUM(A4,A4)", "$2,469.00"],
    ['=CEILING(2.5)&TEXTJOIN("-",TRUE,1,2)', "31-2"],
    ["='Q1/Q2'!A1&data!A1", "firstthird"],
    ["=DATA!A1", "second"],
    // Text that only looks like a formula.
    ["=== Totals ===", "=== Totals ==="],
    ["=SUM(A1", "=SUM(A1"],
    ["=", "="],
  ];
  // Two sheet names differ just in case. `data!A1` must find the exact spelling ("third"), while
  // `DATA!A1` matches neither exactly and must give the earlier sheet ("second").
  const file = await excel([
    ["Sums", Object.fromEntries(rows.map(([value, , fmt], at) => [`A${at + 1}`, { value, fmt }]))],
    ["Q1/Q2", { A1: { value: "first" } }],
    ["Data", { A1: { value: "second" } }],
    ["data", { A1: { value: "third" } }],
  ]);
  // The other three sheets add their lines after those of the first, so the comparison stops at
  // the table's length.
  expect((await file.lines()).slice(0, rows.length)).toEqual(rows.map(([, shown]) => shown));
});

// A row holds what is typed, what the app shows, and what the spreadsheet program shows if that
// differs. The formulas prove how cells were read: `=COUNT(A1:A15)` gives 13 because "12.50 €/kg"
// and "1,2,3 €" are text, and `=A58-A31` gives 59 because 3/5/2026 is 3 May, 59 days after 5
// March.
test("money and other numbers are calculated correctly in every notation", async () => {
  // LibreOffice runs with an English locale here, and writes money with a decimal point.
  const rows: [typed: string, shown: string, inProgram?: string, format?: object][] = [
    ["12,50 €", "12,50 €", "12.50 €"],
    ["1.299,00 €", "1.299,00 €", "1,299.00 €"],
    ["=SUM(A1:A2)", "1.311,50 €", "1,311.50 €"],
    ["€12.50", "€12.50"],
    ["-€ 1.299", "-€ 1.299", "-€ 1,299"],
    ["£9.99", "£9.99"],
    ["CHF 20", "CHF 20"],
    ["CHF 1'299.50", "CHF 1,299.50"],
    ["=A7+A8", "CHF 1,319.50"],
    ["1 299,50 kr", "1.299,50 kr", "1,299.50 kr"],
    ["Rs. 1,50,000", "Rs. 1,50,000"],
    ["$1.299", "$1.299"],
    ["750 €", "750 €", "750 €", { nf: "currency" }],
    ["12.50 €/kg", "12.50 €/kg"],
    ["1,2,3 €", "1,2,3 €"],
    ["=COUNT(A1:A15)", "13"],
    ["3,0", "3,0"],
    ["2,7", "2,7"],
    ["4", "4"],
    ["=AVERAGE(A17:A19)", "3,23"],
    ["-1.250,00", "-1.250,00"],
    ["0,125", "0,125"],
    ["12,5%", "12,5%"],
    ["1,2,3", "1,2,3"],
    ["50 %", "50 %"],
    ["12,5 %", "12,5 %"],
    ["=A25+A25", "100 %"],
    ["1 299,50", "1.299,50"],
    ["1.250.000", "1.250.000"],
    ["=A29+1", "1.250.001,00"],
    ["5.3.2026", "5.3.2026"],
    ["15.04.2026", "15.04.2026"],
    ["05.04.2026", "04/05/2026", undefined, { nf: "date" }],
    ["=A32-A31", "41"],
    ["31.2.2026", "31.2.2026"],
    ["8:30", "8:30"],
    ["=A36+A36+A36", "25:30"],
    ["1.234", "1.234"],
    ["=A38*2", "2.468,00"],
    ["1\u202f234", "1.234"],
    ["12\u00a0500,50", "12.500,50"],
    ["1'234.50", "1,234.50"],
    ["501 234 567", "501 234 567"],
    ["0,3245 €", "0,3245 €", "0.3245 €"],
    ["0.125 €", "0.125 €"],
    ["$1,234.5678", "$1,234.5678"],
    ["(1,250.00)", "(1,250.00)"],
    ["$ (500)", "($500)"],
    ["=A47+A48", "(1,750.00)"],
    ["(see page 5)", "(see page 5)"],
    ["1.250,00-", "-1.250,00"],
    ["- 12,50", "-12,50"],
    ["+12,50", "12,50"],
    ["05.03.26", "05.03.26"],
    ["=A54-A31", "0"],
    ["1.2.10", "1.2.10"],
    ["5/3/26", "05/03/2026", undefined, { nf: "date_dmy" }],
    ["3/5/2026", "3/5/2026"],
    ["3/5/2026 2:30 PM", "3/5/2026 2:30 PM"],
    ["=A58-A31", "59"],
    ["12,- €", "12,00 €", "12.00 €"],
    ["CHF 20.–", "CHF 20.00"],
  ];
  // The cells of a person whose locale uses decimal commas and day-first dates.
  const cells = Object.fromEntries(
    rows.map(([value, , , fmt], at) => [`A${at + 1}`, { value, fmt, comma: value === "1.234", dayFirst: true }]),
  );
  // The sheet id is ignored, since these formulas stay within one sheet. The cell typed as "1.234"
  // alone has its `comma` flag set: the text could mean 1234 or a little over one, and the flag
  // settles it, so `=A38*2` gives 2.468,00.
  const cellAt = (_: string, reference: string) => cells[reference];
  const calculate = createCalculator({ cellAt, sheetOf: () => "s0", sizeOf: () => ({ columns: 1, rows: rows.length }) });
  const formatOf = createShownFormats(cellAt, () => "s0");
  // The calculator returns bare numbers, so their notation is looked up separately. Text goes into
  // the comparison unchanged.
  const ours = rows.map((_, at) => {
    const value = calculate("s0", `A${at + 1}`);
    return typeof value === "number" ? showNumber(value, formatOf("s0", `A${at + 1}`)) : value;
  });
  expect(ours).toEqual(rows.map(([, shown]) => shown));
  expect(await (await excel([["Prices", cells]])).lines()).toEqual(rows.map(([, shown, inProgram]) => inProgram ?? shown));
});

test("columns without a set width are wide enough for their numbers and dates", async () => {
  const rows: [value: string, shown: string, fmt?: object][] = [
    ["2026-03-05 14:30", "03/05/2026 2:30:00 PM", { nf: "datetime", b: true }],
    ["$1,234,567,890.50", "$1,234,567,890.50"],
    ["=B2*100", "$123,456,789,050.00"],
    ["123456.5", "$123,456.50", { nf: "currency", fs: 30 }],
  ];
  // The cells lie on a diagonal (A1, B2, C3, D4), so each column has one cell to fit. In C3 seven
  // characters are typed, but the much longer result `$123,456,789,050.00` has to fit.
  const cells = rows.map(([value, , fmt], at) => [`${"ABCD"[at]}${at + 1}`, { value, fmt }]);
  const file = await excel([["Wide", Object.fromEntries(cells), { colWidths: {} }]]);
  expect((await file.lines()).sort()).toEqual(rows.map(([, shown]) => shown).sort());
});

test("a row's height fits its text", async () => {
  const long = "This sentence has several lines";
  // A2's text exists only after calculation, so its height can't come from the typed formula. A3
  // has a line break of its own but no wrap format. Where the other texts break depends on the
  // column width, so the lines are joined before the comparison.
  const cells = {
    A1: { value: long, fmt: { wrap: true } },
    A2: { value: `=A1&"."`, fmt: { wrap: true } },
    A3: { value: "one\ntwo" },
  };
  const file = await excel([["Notes", { ...cells, A4: { value: "end" } }, { colWidths: { 0: 92 } }]]);
  expect((await file.lines()).join(" ")).toBe(`${long} ${long}. one two end`);
});

test("names, sizes, frozen panes and styles are valid for a spreadsheet program", async () => {
  // This has 36 characters, and a sheet name can have 31. Cut at 31 it would end in an apostrophe,
  // which isn't allowed there, so 29 characters remain. The second sheet of this name also needs
  // room for " (2)": 27 + 4 = 31.
  const long = `${"Long name ".repeat(3)}'s end`;
  const look = { b: true, c: "white", bg: "navy", a: "c" };
  // B2 is listed before A2 but must come after it in the file. A1 has neither value nor format and
  // is left out, as is the lower-case a3. B2 is empty too, but its format keeps it.
  const file = await excel([
    [
      long,
      { B2: { value: "", fmt: look }, A2: { value: "x".repeat(40_000) }, A1: { value: "", fmt: {} }, a3: { value: "no" } },
      { colWidths: { 1: 100 }, rowHeights: { 4: 30 }, frozenRows: 1 },
    ],
    [long, { A1: { value: "=ROUND(C!A1)+'it''s'!A1+Gone!A1", fmt: look } }, { frozenRows: 2, frozenCols: 60 }],
    ["C", {}],
    ["it's", {}],
    ["", {}],
    ["History", {}],
  ]);
  const names = [...(await file.part("xl/workbook.xml")).matchAll(/<sheet name="([^"]*)"/g)].map(([, name]) => name);
  expect(names).toEqual([
    "Long name Long name Long name",
    "Long name Long name Long na (2)",
    "C",
    "it's",
    "Sheet5",
    "History (2)",
  ]);
  // The workbook counts rows and columns from zero and the file from one, so width 1 lands on
  // column 2 and height 4 on row 5. A height of 30 becomes 30 × 0.75 = 22.5 points. A2's 40,000
  // characters are cut to 32,767, the most a cell can hold.
  const [first, second] = [await file.part("xl/worksheets/sheet1.xml"), await file.part("xl/worksheets/sheet2.xml")];
  expect(first.replace(/x{32767}</, "x<").slice(first.indexOf("<sheetViews>"))).toBe(
    '<sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews><sheetFormatPr defaultColWidth="12.43" defaultRowHeight="18"/><cols><col min="2" max="2" width="13.57" customWidth="1"/></cols><sheetData><row r="2"><c r="A2" t="inlineStr"><is><t xml:space="preserve">x</t></is></c><c r="B2" s="1"/></row><row r="5" ht="22.5" customHeight="1"></row></sheetData></worksheet>',
  );
  // The 60 frozen columns are limited to 50. The first cell that scrolls is then in column 51,
  // which is AY, and in row 3.
  expect(second).toContain('<pane xSplit="50" ySplit="2" topLeftCell="AY3" activePane="bottomRight" state="frozen"/>');
  // Excel reports a file as damaged if a function lacks an argument or refers to a missing sheet.
  expect(second).toContain(`<c r="A1" s="1"><f>ROUND('C'!A1,0)+'it''s'!A1+#REF!</f></c>`);
  expect(await file.part("xl/styles.xml")).toMatch(/<b\/><color rgb="FFFFFFFF"\/>.*<fgColor rgb="FF000080"\/>/);
  // A workbook needs at least one sheet.
  expect(await (await excel([])).lines()).toEqual([]);
});

test("formulas have the same results in the app and in a spreadsheet program", async () => {
  // The loop below skips the empty string, so `ISBLANK(A4)` and `COUNTA(A1:A4)` meet a cell that
  // doesn't exist.
  const table = [
    ["Rolls", "12", "$0.60", "2026-01-31"],
    ["Bread", "3", "$2.10", "2026-02-28"],
    ["rolls of rye", "7", "$1,000", "2026-03-05"],
    ["", "-2.5", "12%", "14:30"],
  ];
  const formulas = [
    "SUM(B1:B4)*2^-1+-2^2",
    'AVERAGE(B1:B4)&"/"&MEDIAN(B1:B4)&"/"&COUNT(A1:D4)&"/"&COUNTA(A1:A4)',
    'ROUND(STDEV(B1:B4),3)&"/"&ROUND(VAR.P(B1:B4),3)&"/"&QUARTILE(B1:B4,1)',
    "MAX(C1:C3)",
    "D3-D1",
    "D1+30",
    "EDATE(D1,1)-D2",
    "EOMONTH(D3,-1)=D2",
    'TEXT(D3,"d mmm yyyy")&TEXT(1234.5,"#,##0.00")&TEXT(0.125,"0.0%")',
    'TEXT(D3,"dddd, d mmmm yy")&TEXT(D3,"m/d")&TEXT(5,"General")',
    "WEEKDAY(D1)&WEEKDAY(D1,2)&MONTH(D3)&HOUR(D4)&MINUTE(D4)",
    'IF(B1>10,"many","few")&IF(B2>10,"many","few")',
    'IFERROR(1/0,"none")&IFNA(MATCH("x",A1:A3,0),"no")&IFERROR(1/0)&ROUND(2.6)',
    "1/0",
    "NOSUCH(1)",
    'VLOOKUP("bread",A1:C3,3,FALSE)',
    'VLOOKUP(5,{1,"a";4,"b";9,"c"},2)',
    "INDEX(A1:D3,2,1)&INDEX(B1:B3,3)&MATCH(7,B1:B3,0)",
    'SUMIF(A1:A3,"rolls*",B1:B3)&"/"&COUNTIF(B1:B4,">=3")&"/"&COUNTIF(A1:A3,"<>Bread")',
    'SUMIFS(B1:B3,A1:A3,"*r*",B1:B3,"<10")&"/"&AVERAGEIF(B1:B4,">0")&"/"&MAXIFS(B1:B3,B1:B3,"<10")',
    "SUMPRODUCT((B1:B3>5)*B1:B3)",
    "SUMPRODUCT(B1:B2,C1:C2)",
    "SUMIF(D1:D3,D1,B1:B3)",
    "IF(D1>0,C1,0)",
    'ROUNDUP(-1.21,1)&"/"&ROUNDDOWN(1.29,1)&"/"&ROUND(2.675,2)&"/"&INT(-1.5)&"/"&MOD(-7,3)&"/"&CEILING(7,5)&"/"&FLOOR(7)',
    'UPPER(LEFT(A1,2))&MID(A2,2,3)&RIGHT(A3)&LEN(A3)&PROPER(A3)&TRIM("  a  b ")',
    'SUBSTITUTE("a-b-c","-","+",2)&FIND("b","abc")&SEARCH("B","abc")&REPT("x",3)',
    'TEXTJOIN(", ",TRUE,A1:A4)&CONCAT(B1:B2)',
    "RANK(B3,B1:B4)&LARGE(B1:B4,2)&SMALL(B1:B4,2)",
    "ROUND(PMT(0.05/12,360,-200000),2)",
    'AND(B1>1,B2>1,"a"="A",1<"a",ISBLANK(A4),ISTEXT(A1))',
    "OR(B1<1,FALSE,NOT(TRUE))",
    'CHOOSE(2,"a","b")&SWITCH(3,1,"x",3,"y")&IFS(FALSE,1,TRUE,2)',
    "50%+A1",
    "SUM(A1:B2 B1:C2)",
    "ROW(B7)&COLUMN(B7)&ROWS(A1:B7)",
  ];
  const cells: Record<string, { value: string }> = {};
  for (const [row, values] of table.entries())
    for (const [at, value] of values.entries()) if (value) cells[`${"ABCD"[at]}${row + 1}`] = { value };
  // The 36 formulas fill A10 to A45, below the table and within the 50 rows that `sizeOf` reports.
  for (const [at, formula] of formulas.entries()) cells[`A${at + 10}`] = { value: `=${formula}` };
  const cellAt = (_: string, reference: string) => cells[reference];
  const workbook = { cellAt, sheetOf: () => "s0", sizeOf: () => ({ columns: 4, rows: 50 }) };
  const [calculate, formatOf] = [createCalculator(workbook), createShownFormats(cellAt, () => "s0")];
  const ours = formulas.map((_, at) => {
    const value = calculate("s0", `A${at + 10}`);
    // An error is returned as a value, not thrown. Its message is compared, because String would
    // put the error's name in front.
    if (value instanceof Error) return value.message;
    return typeof value === "number"
      ? showNumber(value, formatOf("s0", `A${at + 10}`))
      : String(value).replace(/^(true|false)$/, (text) => text.toUpperCase());
  });
  // The table's four rows take one line each and the empty rows below them none, so the results
  // begin at index 4.
  const theirs = (await (await excel([["Sheet1", cells]])).lines()).slice(table.length);
  // With the formulas as keys, a mismatch names the formula it belongs to.
  expect(Object.fromEntries(formulas.map((formula, at) => [formula, ours[at]]))).toEqual(
    Object.fromEntries(formulas.map((formula, at) => [formula, theirs[at]])),
  );
});
