/*
 * Writes the shapes of one slide as DrawingML strings. The drawing methods take px, convert them
 * to EMU through shared helpers that also clamp to the format's limits, and append to `shapes`.
 * Pictures also add a relationship to the slide's list and a file to the deck's list. Shape ids,
 * relationship ids and file names come from the lengths of these lists, so entries must not be
 * removed while a deck is being built.
 */
import { isRightToLeft } from "../../../common/direction.ts";
import type { Box, Crop, Line, Shape, Table } from "../../../common/slides/brush.ts";
import { type Paragraph, rowHeights } from "../../../common/slides/text.ts";
import type { Relationship } from "../office-package.ts";
import type { ImageAsset } from "../pictures.ts";
import { paragraphXml, solid } from "./text.ts";

/** All images of a deck, in drawing order. */
export type Media = { name: string; image: ImageAsset }[];

const FARTHEST = 2 ** 31 - 1;
const WIDEST_LINE = 20_116_800;
/**
 * One px is 10,160 EMU or 0.8 point, so 14 px give 142,240.
 */
export const emu = (px: number) => Math.min(FARTHEST, Math.max(-FARTHEST, Math.round(px * 10_160)));
const lineWidth = (px: number) => Math.min(WIDEST_LINE, Math.max(0, emu(px)));
/**
 * At least 1, so that the box of a level line doesn't get a height of 0.
 */
const extent = (px: number) => Math.max(1, emu(px));
const boxXml = ({ x, y, w, h }: Box) => `<a:off x="${emu(x)}" y="${emu(y)}"/><a:ext cx="${extent(w)}" cy="${extent(h)}"/>`;

/** Linear gradient with evenly spaced colours. */
export const gradientXml = (colors: string[], angle: number) =>
  `<a:gradFill rotWithShape="1"><a:gsLst>${colors
    .map(
      (color, at) =>
        `<a:gs pos="${Math.round((at / Math.max(1, colors.length - 1)) * 100_000)}"><a:srgbClr val="${color}"/></a:gs>`,
    )
    .join("")}</a:gsLst><a:lin ang="${angle}" scaled="0"/></a:gradFill>`;

/** Collects the shapes of a slide, from back to front. */
export function createSlideBuilder(media: Media, font: string) {
  // Its length gives the next shape's id, so a drawing call must append exactly one entry.
  const shapes: string[] = [];
  const rels: Relationship[] = [];
  /** Id 1 belongs to the slide itself. */
  const nameXml = (name: string) => `<p:cNvPr id="${shapes.length + 2}" name="${name} ${shapes.length + 2}"/>`;

  function shape(of: Shape): void {
    const { w, h, radiusPx, fill, gradient, line, paragraphs, inset = 0, anchor = "t" } = of;
    const geometry = of.geometry ?? (radiusPx ? "roundRect" : "rect");
    // The radius is a share of the shorter side in 1/100,000: 12 px on a 200 × 100 box give
    // 12,000. The limit of 50,000 is half that side, a fully round end.
    const corner = Math.min(50_000, Math.round(((radiusPx ?? 0) / Math.max(1, Math.min(w, h))) * 100_000));
    const adjustment = geometry === "roundRect" && radiusPx ? `<a:gd name="adj" fmla="val ${corner}"/>` : "";
    // A gradient wins over a fill, and `fillAlpha` has no effect on it.
    const ground = gradient ? gradientXml(gradient, 0) : fill ? solid(fill, of.fillAlpha) : "<a:noFill/>";
    const outline =
      line && line.widthPx > 0
        ? `<a:ln w="${lineWidth(line.widthPx)}">${solid(line.color)}${line.dashed ? '<a:prstDash val="dash"/>' : ""}</a:ln>`
        : "<a:ln><a:noFill/></a:ln>";
    const side = emu(inset);
    const text = paragraphs?.length
      ? `<p:txBody><a:bodyPr wrap="${of.wrap === false ? "none" : "square"}" lIns="${side}" tIns="${side}" rIns="${side}" bIns="${side}" anchor="${anchor}">${
          of.autoFit ? "<a:spAutoFit/>" : "<a:noAutofit/>"
        }</a:bodyPr><a:lstStyle/>${paragraphs.map((paragraph) => paragraphXml(paragraph, font)).join("")}</p:txBody>`
      : "";
    shapes.push(
      `<p:sp><p:nvSpPr>${nameXml("Shape")}<p:cNvSpPr${of.textBox ? ' txBox="1"' : ""}/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>${boxXml(of)}</a:xfrm><a:prstGeom prst="${geometry}"><a:avLst>${adjustment}</a:avLst></a:prstGeom>${ground}${outline}</p:spPr>${text}</p:sp>`,
    );
  }

  // `autoFit` makes the program fit the box to its text, so the given size is a starting value.
  function text(box: Box, paragraphs: Paragraph[], wrap = true): void {
    shape({ ...box, paragraphs, wrap, autoFit: true, textBox: true });
  }

  function picture(box: Box, image: ImageAsset, crop?: Crop): void {
    // The file number counts over the whole deck, the relationship id over this slide: after two
    // pictures on earlier slides, the first one here is image3 with rId2. Both must be read before
    // the lists grow.
    const file = `media/image${media.length + 1}.${image.extension}`;
    media.push({ name: `ppt/${file}`, image });
    // The relationship `rId1` belongs to the slide's layout.
    const id = `rId${rels.length + 2}`;
    rels.push({ id, type: "image", target: `../${file}` });
    // The keys of `crop` become attribute names of `a:srcRect`, which expects l, t, r and b in
    // 1/1000 percent.
    const sides = crop && Object.entries(crop).map(([side, part]) => ` ${side}="${Math.round(part)}"`);
    shapes.push(
      `<p:pic><p:nvPicPr>${nameXml("Picture")}<p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="${id}"/>${
        sides ? `<a:srcRect${sides.join("")}/>` : ""
      }<a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr><a:xfrm>${boxXml(box)}</a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`,
    );
  }

  function line({ x1, y1, x2, y2, color, widthPx, dashed, head = true }: Line): void {
    // A box can't have a negative size, so the direction is kept as flips: a line from (300, 200)
    // to (100, 50) gets a box of 200 × 150 at (100, 50), flipped both ways. Without them, the
    // arrowhead would be at the wrong end.
    const flips = `${x2 < x1 ? ' flipH="1"' : ""}${y2 < y1 ? ' flipV="1"' : ""}`;
    const box = { x: Math.min(x1, x2), y: Math.min(y1, y2), w: Math.abs(x2 - x1), h: Math.abs(y2 - y1) };
    const end = `${dashed ? '<a:prstDash val="dash"/>' : ""}${head ? '<a:tailEnd type="triangle"/>' : ""}`;
    shapes.push(
      `<p:cxnSp><p:nvCxnSpPr>${nameXml(head ? "Arrow" : "Connector")}<p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr><a:xfrm${flips}>${boxXml(box)}</a:xfrm><a:prstGeom prst="line"><a:avLst/></a:prstGeom><a:ln w="${lineWidth(widthPx)}" cap="rnd">${solid(color, 0.85)}${end}</a:ln></p:spPr></p:cxnSp>`,
    );
  }

  function table({ x, y, w, h, rows, isTurned, colWidths, sizePx, headerFill, headerInk, ink, rule }: Table): void {
    const widths = colWidths.map((part) => extent(part * w));
    const heights = rowHeights(
      rows,
      colWidths.map((part) => part * w),
      sizePx,
      h,
    );
    // Cells have just a line below them. The format expects the borders in the order left, right,
    // top, bottom, followed by the fill.
    const noLines = ["lnL", "lnR", "lnT"].map((side) => `<a:${side} w="0"><a:noFill/></a:${side}>`).join("");
    const lines = rows.map((row, at) => {
      const isHeader = at === 0;
      const cells = row.map((cell) => {
        const run = { text: cell, sizePx, bold: isHeader, color: isHeader ? headerInk : ink };
        // The cell's own text decides the direction; text without one, such as numbers, follows
        // the table.
        return `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/>${paragraphXml({ runs: [run], lineHeight: 1.35, isTurned: isRightToLeft(cell) ?? isTurned }, font)}</a:txBody><a:tcPr marL="${emu(14)}" marR="${emu(14)}" marT="${emu(10)}" marB="${emu(10)}">${noLines}<a:lnB w="${emu(1)}">${solid(rule)}</a:lnB>${
          isHeader ? solid(headerFill) : "<a:noFill/>"
        }</a:tcPr></a:tc>`;
      });
      return `<a:tr h="${extent(heights[at]!)}">${cells.join("")}</a:tr>`;
    });
    // Sum of the rounded columns, so that the frame is exactly as wide as its grid.
    const width = widths.reduce((sum, one) => sum + one, 0);
    shapes.push(
      `<p:graphicFrame><p:nvGraphicFramePr>${nameXml("Table")}<p:cNvGraphicFramePr><a:graphicFrameLocks noGrp="1"/></p:cNvGraphicFramePr><p:nvPr/></p:nvGraphicFramePr><p:xfrm><a:off x="${emu(x)}" y="${emu(y)}"/><a:ext cx="${width}" cy="${extent(h)}"/></p:xfrm><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table"><a:tbl><a:tblPr firstRow="1" bandRow="0"/><a:tblGrid>${widths
        .map((one) => `<a:gridCol w="${one}"/>`)
        .join("")}</a:tblGrid>${lines.join("")}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`,
    );
  }

  return { shapes, rels, shape, text, picture, line, table };
}
