/*
 * Checks the Word and ZIP builders by running them in a browser page and reading the resulting
 * files back. HTML strings go in through `word`, the bytes return as base64, and `officeFile`
 * gives access to the lines of text and to the XML parts inside. Tests about what a reader sees
 * compare lines; tests about style, direction and page breaks look for exact pieces of XML. The
 * tests share one page, which must be open before any of them starts.
 */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { openModulePage } from "../module-page.ts";
import { officeFile } from "../office-file.ts";

let page: Page;
beforeAll(async () => {
  // The scripts evaluated in this page reach the exports of these modules through the name `part`.
  page = await openModulePage("exports/word/build-docx.ts", "exports/pictures.ts", "exports/zip.ts");
});

/**
 * Each argument becomes a block of its own, and no arguments make a document without blocks. The
 * input is written into the script as JSON, which keeps quotes and line breaks in the HTML intact.
 * Base64 is used because the result of `evaluate` has to be serializable.
 */
async function word(...blocks: string[]) {
  const script = `part.buildDocx(${JSON.stringify({ blocks: blocks.map((html) => ({ html })) })}, { transcode: part.transcodeToPng }).then((bytes) => bytes.toBase64())`;
  return officeFile(await page.evaluate<string>(script), ".docx");
}
/** An image created by the page. `isOnItsSide` adds the EXIF orientation of a rotated photo. */
const picture = (type: string, width: number, height: number, isOnItsSide = false) =>
  page.evaluate(
    async ([type, width, height, isOnItsSide]) => {
      const canvas = new OffscreenCanvas(width, height);
      canvas.getContext("2d")!.fillRect(0, 0, width, height);
      const bytes = [...new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer())];
      const turned = "ffe1 0022 457869660000 4d4d002a00000008 0001 0112 0003 00000001 0006 0000 00000000".replaceAll(" ", "");
      // The segment goes in after the first two bytes, the marker that starts a JPEG, so
      // `isOnItsSide` makes sense for "image/jpeg" alone. The pixels stay as they are; just the
      // orientation tells that they need turning.
      if (isOnItsSide) bytes.splice(2, 0, ...turned.match(/../g)!.map((byte) => Number.parseInt(byte, 16)));
      // Breaks the base64 text after every 76 characters, so the export also has to cope with data
      // URLs that contain line breaks. Spreading the bytes into arguments works for small images
      // like these, but would exceed the engine's limit for large ones.
      return `data:${type};base64,${btoa(String.fromCharCode(...bytes)).replace(/.{76}/g, "$&\n")}`;
    },
    [type, width, height, isOnItsSide] as const,
  );

test("an exported report has the same text in a word processor", async () => {
  // Covers cases where the text could shift: loose text beside a `div`, an item with two
  // paragraphs (the second gets no number), a nested list that starts again at "a" in a later
  // list, and a cell spanning two rows, which leaves "8" alone in its second row. The content of
  // `style` must not appear as text.
  const file = await word(
    '<h1 class="doc-title">Report</h1>',
    "<section><h2>Introduction</h2><div>First paragraph.</div>Loose <b>words</b>.</section>",
    "<ol><li>One<ol><li>inner</li></ol></li><li><p>Two</p><p>and more</p></li></ol>",
    '<p>Between</p><ol start="3"><li>Three<ol><li>again</li></ol></li></ol>',
    "<blockquote><p>Quoted</p><ol><li>first</li></ol></blockquote>",
    "<table><tr><th>Price</th><th>Pieces</th></tr><tr><td rowspan=2>10</td><td>7</td></tr><tr><td>8</td></tr></table>",
    "<pre>if (a) {\n  b\n}\n</pre><style>p { color: red }</style><p>שלום Velmo 2 עולם</p>",
  );
  expect(await file.lines()).toEqual([
    "Report",
    "Introduction",
    "First paragraph.",
    "Loose words.",
    "1. One",
    "a. inner",
    "2. Two",
    "and more",
    "Between",
    "3. Three",
    "a. again",
    "Quoted",
    "1. first",
    "Price Pieces",
    "10 7",
    "8",
    "if (a) {",
    "b",
    "}",
    expect.stringContaining("Velmo 2"),
  ]);
});

test("words in a table don't break, however many columns it has", async () => {
  const months = Array.from({ length: 14 }, (_, at) => `Month${at + 1}`);
  const file = await word(
    `<table><tr>${months.map((month) => `<th>${month}</th>`).join("")}</tr></table>`,
    `<table><tr><td>${"What was sold. ".repeat(20)}</td>${"<td>12,345.60</td>".repeat(4)}</tr></table>`,
  );
  // A word broken within its cell would continue on another line, so a first line equal to all 14
  // names proves that none broke. In the second table the long text may wrap, but the four amounts
  // have to stand whole on its first line.
  const [first, second] = await file.lines();
  expect(first).toBe(months.join(" "));
  expect(second).toMatch(/^What .*(12,345.60 ?){4}$/);

  // Word supports at most 63 table columns: the others go into a second table.
  const days = Array.from({ length: 70 }, (_, at) => `<td>${at + 1}</td>`);
  const wide = await word(`<table><tr><th colspan="70">Days</th></tr><tr>${days.join("")}</tr></table>`);
  // The piece before the first table is dropped, so each remaining one starts inside a table. The
  // 70 columns split into 63 and 7.
  const tables = (await wide.part("word/document.xml")).split("<w:tbl>").slice(1);
  expect(tables.map((table) => table.match(/<w:gridCol /g)!.length)).toEqual([63, 7]);
  // The heading spans 70 columns in the HTML, but a span can't be wider than its table, so it is
  // cut to 63 here.
  expect(tables[0]).toContain('<w:gridSpan w:val="63"/>');
  // Matches texts made of digits alone, which leaves out "Days". Joined across both tables they
  // must run from 1 to 70, so no cell is lost or repeated at the split.
  expect(tables.join("").match(/(?<=>)\d+(?=<\/w:t>)/g)).toEqual(days.map((_, at) => String(at + 1)));
});

test("lists keep their numbers, tasks their state, page breaks their place, and hidden text stays hidden", async () => {
  // `value="5"` makes the second item "E", and counting goes on from there to "F", undisturbed by
  // the nested list. The hidden blocks also contain exceptions: a child that sets its own
  // `visibility` or `font-size` is seen again although its parent is not.
  const file = await word(
    '<ol type="A"><li>first</li><li value="5">fifth<ol><li>inner</li></ol></li><li>sixth</li></ol>',
    '<ol start="3" style="list-style-type: upper-roman"><li>third</li></ol><ol><li>one</li></ol>',
    '<ul style="list-style: none"><li><input type="checkbox" checked> Done</li><li><input type="checkbox">Open</li></ul>',
    '<p>Seen<span style="display:none"> never</span></p><div style="DISPLAY: none"><p>secret</p></div><p hidden>secret</p>',
    '<div style="visibility: hidden">secret<img alt="secret"><b style="visibility: visible">Shown</b></div><pre style="opacity: 0">secret</pre>',
    '<div style="font-size: 0">secret <span style="font-size: 14px">Large</span></div><div style="height: 0; overflow: hidden">secret</div>',
    '<section style="page-break-before: always"><h2>Second page</h2></section><p>goes on</p>',
    '<div style="page-break-after: always">and ends</div><table><tr><td>Third page</td></tr></table>',
    '<hr style="break-before: page"><p>Under a rule</p>',
  );
  const lines = [
    "A. first",
    "E. fifth",
    "a. inner",
    "F. sixth",
    "III. third",
    "1. one",
    "☑ Done",
    "☐ Open",
    "Seen",
    "Shown",
    "Large",
  ];
  expect(await file.lines()).toEqual([...lines, "Second page", "goes on", "and ends", "Third page", "Under a rule"]);
  const text = await file.part("word/document.xml");
  // Takes the first text after each page break. A break after "and ends" is expected as a break
  // before the block that follows it, so "Third page" is found, inside its table.
  const first = [...text.matchAll(/<w:pageBreakBefore\/>.*?<w:t [^>]*>([^<]*)/g)].map(([, words]) => words);
  expect(first).toEqual(["Second page", "Third page", "Under a rule"]);
  // The rule has no text, so its own paragraph, recognizable by its border, must carry the break.
  expect(text).toContain("<w:pageBreakBefore/><w:pBdr>");
});

test("text keeps its style, links and direction", async () => {
  // Builds the XML of one run of text. Without properties the `w:rPr` element is left out
  // entirely, since an empty one would not match.
  const run = (properties: string, text: string) =>
    `<w:r>${properties && `<w:rPr>${properties}</w:rPr>`}<w:t xml:space="preserve">${text}</w:t></w:r>`;
  const shade = (color: string) => `<w:shd w:val="clear" w:color="auto" w:fill="${color}"/>`;
  // All cases go into one document, and each expected piece must occur somewhere in it. Some
  // values are converted: 12pt becomes 24, as Word counts font sizes in half points, and black at
  // 5% over white gives 255 × 0.95 ≈ 242, which is F2. In a `w:bidi` paragraph Word swaps the
  // sides, so `text-align: left` is written as "right". Two nested quotes indent by 1440 twips,
  // 720 for each.
  const cases: [html: string, expected: string][] = [
    [
      "<p> 10<sup>6</sup>\n a &amp; b </p>",
      `${run("", "10")}${run('<w:vertAlign w:val="superscript"/>', "6")}${run("", " a &amp; b")}`,
    ],
    [
      "<span style=\"font: 700 12pt -apple-system, 'My Sans', serif\">x</span>",
      run(
        '<w:rFonts w:ascii="My Sans" w:hAnsi="My Sans" w:cs="My Sans"/><w:b/><w:bCs/><w:sz w:val="24"/><w:szCs w:val="24"/>',
        "x",
      ),
    ],
    ['<p style="font-family: inherit"><font face="var(--x)">plain</font></p>', run("", "plain")],
    ['<h2>a<span style="font-weight: normal">b</span></h2>', run("", "a") + run('<w:b w:val="0"/><w:bCs w:val="0"/>', "b")],
    // White text needs its background.
    [
      '<div style="background: navy"><p style="color: white">card</p></div>',
      `${shade("000080")}</w:pPr>${run('<w:color w:val="FFFFFF"/>', "card")}`,
    ],
    ['<p><span style="background: rgba(0, 0, 0, .05)">code</span></p>', run(shade("F2F2F2"), "code")],
    ["<p>one<br></p><p><br></p><p>two</p>", `${run("", "one")}</w:p><w:p></w:p><w:p>${run("", "two")}`],
    [
      '<p><a href="javascript:alert(1)">no</a><a href=" mailto:a@b.c ">yes</a></p>',
      `${run("", "no")}<w:hyperlink r:id="rId100">${run('<w:rStyle w:val="Hyperlink"/>', "yes")}</w:hyperlink>`,
    ],
    ["<p>مرحبا <b>Velmo 2</b></p>", `<w:bidi/></w:pPr>${run("<w:rtl/>", "مرحبا ")}${run("<w:b/><w:bCs/>", "Velmo 2")}`],
    ['<p dir="rtl" style="text-align: left">abc</p>', '<w:bidi/><w:jc w:val="right"/>'],
    [
      '<blockquote style="margin: 0 0 0 40px; border: none"><blockquote style="margin: 0 0 0 40px"><p>in</p></blockquote></blockquote>',
      `<w:p><w:pPr><w:ind w:left="1440"/></w:pPr>${run("", "in")}`,
    ],
  ];
  // The link added at the end has a space and a bare percent sign in its address. Both must be
  // escaped in the relationships part. It comes last, so that the `mailto:` link above is the
  // first to get an id; the `javascript:` link gets none.
  const file = await word(...cases.map(([html]) => html), '<a href="https://a.example/b c?100%">damages a file</a>');
  const text = await file.part("word/document.xml");
  for (const [html, expected] of cases) expect(text, html).toContain(expected);
  expect(await file.part("word/_rels/document.xml.rels")).toContain('Target="https://a.example/b%20c?100%25"');
  // With no blocks at all, the body still gets an empty paragraph.
  expect(await (await word()).part("word/document.xml")).toContain("<w:body><w:p></w:p><w:sectPr>");
});

test("columns, bullets and quotes are aligned with their text, and Japanese text has a font", async () => {
  const file = await word(
    "<ul><li>نقطة أولى</li><li>Velmo يدعم العربية</li></ul><blockquote>اقتباس</blockquote>",
    "<table><tr><th>الصنف</th><th>السعر</th><th>الكمية</th></tr><tr><td>خبز</td><td>0.60</td><td>12</td></tr></table>",
    "<ul><li>りんご</li></ul>",
  );
  // The lines are read from left to right, so in a table that runs from right to left the last
  // column, with 12, comes first and the first column comes last.
  expect((await file.lines()).find((line) => line.includes("12"))).toMatch(/12.*0\.60.*خبز/);
  const text = await file.part("word/document.xml");
  // Leaves the three list items and the quote, in document order. The second item starts with a
  // Latin word and must still run from right to left. Of the four, the quote alone has a border,
  // on its right side.
  const paragraphs = text.split("<w:p>").filter((part) => /numPr|Quote/.test(part));
  expect(paragraphs.map((part) => [part.includes("<w:bidi/>"), part.includes("<w:right ")])).toEqual([
    [true, false],
    [true, false],
    [true, true],
    [false, false],
  ]);
  expect(await file.part("word/styles.xml")).toContain('w:eastAsia="MS PGothic"');
});

test("images are upright, in a format that Office supports, and fit on the page", async () => {
  const file = await word(
    `<img src="${await picture("image/jpeg", 60, 40, true)}">`,
    `<p><img src="${await picture("image/webp", 300, 200)}" width="32" alt="A logo"></p>`,
    `<p><img src="${await picture("image/png", 400, 2400)}"></p>`,
    '<p><svg viewBox="0 0 200 100" width="100"><text>Sales</text></svg><img src="https://example.com/a.png" alt="chart"></p>',
  );
  const text = await file.part("word/document.xml");
  // There are 9525 EMU to a CSS pixel. The photo on its side swaps 60 × 40 to 40 × 60. A width of
  // 32 for 300 × 200 gives a height of 21.3, rounded to 21. The tall image shrinks by 0.36 to 144
  // × 864, and the drawing takes its ratio from the `viewBox`.
  const sizes = [...text.matchAll(/<wp:extent cx="(\d+)" cy="(\d+)"/g)].map(([, ...size]) =>
    size.map((emu) => Math.round(Number(emu) / 9525)),
  );
  expect(sizes).toEqual([
    [40, 60],
    [32, 21],
    [144, 864],
    [100, 50],
  ]);
  expect(text).toContain('descr="A logo"');
  // The image with a web address is replaced by its alternative text, and "Sales" stays part of
  // the drawing instead of becoming text.
  expect(text.match(/<w:t .*?<\/w:t>/g)).toEqual(['<w:t xml:space="preserve">[chart]</w:t>']);
  // `[[]` is the pattern for a literal opening bracket in the name. PNG being the single image
  // type listed shows that the JPEG, the WebP and the SVG were all converted.
  const types = await file.part("[[]Content_Types].xml");
  expect(types.match(/image\/\w+/g)).toEqual(["image/png"]);
});

test("an archive contains its input, without duplicate names", async () => {
  const zip = (entries: object[], options = {}) =>
    page.evaluate<string>(
      `part.buildZip(${JSON.stringify(entries)}, ${JSON.stringify(options)}).then((bytes) => bytes.toBase64())`,
    );
  // Each of these characters takes four bytes in UTF-8, about 400 KB in total. The "a" before them
  // moves their starts to 1, 5, 9 and so on, so cutting the data at a multiple of four bytes falls
  // inside a character.
  const long = "🙂".repeat(100_001);
  const entries = [
    { name: "folder/long.txt", data: ["a", long, "b"] },
    { name: "a", data: "a" },
    { name: "A", data: "" },
  ];
  for (const options of [{}, { compress: false }]) {
    const file = await officeFile(await zip(entries, options), ".zip");
    expect(await file.part("folder/long.txt")).toBe(`a${long}b`);
    expect(await file.part("a")).toBe("a");
  }
  // "a" and "A" count as different names and were accepted together above. Repeating "a" exactly
  // is refused, even with other data.
  await expect(zip([...entries, { name: "a", data: "" }])).rejects.toThrow("Duplicate ZIP entry: a");
});
