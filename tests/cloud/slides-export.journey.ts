/*
 * Builds slide decks in a shared browser page, reads the .pptx back, and compares either the text
 * a presentation program shows or the raw XML of a slide. `block` and `picture` make the input for
 * `powerpoint`, with images encoded by the browser itself. The positions and sizes expected in the
 * XML rest on one scale: a slide unit is 10,160 EMU, or 0.8 point.
 */
import type { Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import { openModulePage } from "../module-page.ts";
import { officeFile } from "../office-file.ts";

let page: Page;
beforeAll(async () => {
  page = await openModulePage("exports/powerpoint/build-pptx.ts", "exports/pictures.ts");
});

async function powerpoint(slides: object[], theme = {}) {
  // `transcode` is named inside the script, because a function can't travel through JSON.
  const script = `part.buildPptx(${JSON.stringify({ theme, slides })}, { title: "Deck", transcode: part.transcodeToPng }).then((bytes) => bytes.toBase64())`;
  return officeFile(await page.evaluate<string>(script), ".pptx");
}
const block = (type: string, props: object, place = {}) => ({ type, x: 60, y: 60, ...place, props });
const picture = (type: string, width: number, height: number) =>
  page.evaluate(
    ([type, width, height]) => {
      const canvas = Object.assign(document.createElement("canvas"), { width, height });
      canvas.getContext("2d")!.fillRect(0, 0, width, height);
      return canvas.toDataURL(type);
    },
    [type, width, height] as const,
  );

test("an exported deck has the same text in a presentation program", async () => {
  // The blank list item and the block of an unknown type must vanish without stopping the export,
  // and the SVG image must leave a note. The number 87 and the value `true` are shown as text.
  const file = await powerpoint([
    {
      blocks: [
        block("title", { text: "Offer\nfor 2026" }),
        block("text", { text: 87 }, { y: 200 }),
        block("title", { text: "Numbers" }, { y: 300 }),
      ],
    },
    { blocks: [block("bulletList", { text: "1\n2\n\n3\n4\n5\n6\n7\n8" }), block("unheard", {})] },
    { blocks: [block("table", { text: "What | Price\nRolls | 0.60\nBread" })] },
    {
      blocks: [
        block("image", { src: "data:image/svg+xml;base64,PHN2Zy8+" }),
        block("card", { title: "Card", body: true }, { x: 700 }),
      ],
    },
  ]);
  expect(await file.lines()).toEqual([
    "Offer",
    "for 2026",
    "87",
    // A single text box without a fixed width.
    "Numbers",
    ...["1", "2", "3", "4", "5", "6", "7", "8"].map((item) => `• ${item}`),
    "What Price",
    "Rolls 0.60",
    "Bread",
    "Card",
    "true",
    "[Image not included]",
  ]);
});

test("an Arabic table and an Arabic list are laid out from right to left", async () => {
  const text = "الصنف | السعر | الكمية\nخبز | 0.60 | 12";
  const file = await powerpoint([
    { blocks: [block("table", { text }), block("bulletList", { text: "نقطة أولى\nVelmo يدعم العربية" }, { y: 300 })] },
  ]);
  // Read from left to right, the row must begin with its last column.
  expect((await file.lines()).find((line) => line.includes("12"))).toMatch(/12.*0\.60.*خبز/);
  // Both list items must match, including the second, which opens with a Latin word.
  expect((await file.part("ppt/slides/slide1.xml")).match(/indent="-\d+" algn="r" rtl="1"/g)).toHaveLength(2);
});

test("text, images and backgrounds keep their style and position", async () => {
  const [photo, logo] = [await picture("image/webp", 1000, 1000), await picture("image/png", 400, 200)];
  const file = await powerpoint(
    [
      {
        background: { inset: false, image: photo, gradient: ["white", "navy"], gradientAngle: 45 },
        blocks: [
          block("title", { text: "One two one", highlight: "one,two", color: "hsl(0 0% 100%)", fontSize: 1 }),
          block("subtitle", { text: "When? [TBD: Ada] [TBD" }),
          block("text", { text: "مرحبا Velmo" }),
          block("title", { text: "日本語" }),
        ],
      },
      { blocks: [block("image", { src: logo, fit: "cover" }, { w: 200, h: "auto" })] },
    ],
    { accent: "teal", font: "mono" },
  );
  const [first, second] = [await file.part("ppt/slides/slide1.xml"), await file.part("ppt/slides/slide2.xml")];
  // Angles are in 60,000ths of a degree, so this is 315° for a `gradientAngle` of 45. The crop
  // below is in thousandths of a percent: a 16:9 slide shows 9/16 of a square photo's height, so
  // (1 − 0.5625) / 2 = 21.875% goes at the top and at the bottom.
  expect(first).toContain('<a:lin ang="18900000" scaled="0"/>');
  expect(first).toContain('<a:srcRect l="0" t="21875" r="0" b="21875"/>');
  const runs = [
    ...first.matchAll(/sz="(\d+)"( b="1")? dirty="0"><a:solidFill><a:srgbClr val="(\w+)"\/>.*?typeface="(\w+)".*?<a:t>(.*?)</g),
  ];
  // Sizes are in hundredths of a point: a title of 42 units gives 42 × 0.8 = 33.6 points, so 3360.
  // A size of 1 would give 80, below the format's minimum of 100. Highlights match the case, so
  // "One" stays white, and the unclosed "[TBD" stays plain.
  expect(runs.map(([, size, bold, color, font, text]) => [text, size, Boolean(bold), color, font])).toEqual([
    ["One ", "100", true, "FFFFFF", "Consolas"],
    ["two", "100", true, "008080", "Consolas"],
    [" ", "100", true, "FFFFFF", "Consolas"],
    ["one", "100", true, "008080", "Consolas"],
    ["When? ", "1520", false, "7B6254", "Consolas"],
    ["[TBD: Ada]", "1520", true, "7C2D12", "Consolas"],
    [" [TBD", "1520", false, "7B6254", "Consolas"],
    ["مرحبا Velmo", "1520", false, "000000", "Consolas"],
    ["日本語", "3360", true, "2B0B05", "Consolas"],
  ]);
  expect(first).toContain('<a:pPr algn="r" rtl="1">');
  // Three characters, as wide as high, and some padding.
  expect(first).toContain(`<a:ext cx="${(3 * 42 + 4) * 10_160}"`);
  // The "auto" height comes out as 675 units, the whole slide. Scaled to that height, the 2:1 logo
  // is 1,350 wide and the frame shows 200 of it, so (1 − 200 / 1350) / 2 = 42.593% is cropped on
  // each side.
  expect(second).toMatch(/r:embed="rId2".*<a:srcRect l="42593" t="0" r="42593" b="0"\/>.*<a:ext cx="2032000" cy="6858000"\/>/);
  expect(await file.part("ppt/slides/_rels/slide2.xml.rels")).toContain(
    'Id="rId2" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/image" Target="../media/image2.png"',
  );
});
