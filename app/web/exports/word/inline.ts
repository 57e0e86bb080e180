/*
 * Converts inline HTML to the runs of a Word paragraph in three steps. `convertInline` flattens
 * the node tree into pieces, each with its complete formatting; `tidyLine` removes the white space
 * that a browser wouldn't show; `runsXml` writes the pieces as XML. Pictures and links are
 * registered in the shared `Build` during the first step, so converting the same nodes twice would
 * add their pictures twice.
 */
import { splitByDirection } from "../../../common/direction.ts";
import { dataUrlImage, drawSvg, type ImageAsset, pixelsOf, readSvg } from "../pictures.ts";
import { escapeXml } from "../xml.ts";
import type { Build } from "./build-docx.ts";
import { inlineFormatting, type Link, type RunFormatting, styleOf } from "./formatting.ts";

/** Part of a line: text, line break or image. */
export type Piece = { formatting: RunFormatting } & ({ text: string } | { isBreak: true } | { picture: string });

/**
 * Word measures drawings in EMU: 914400 per inch, divided by 96 px per inch.
 */
const EMU_PER_PIXEL = 9525;
/** Width between the page margins in px. */
export const TEXT_WIDTH = 624;
/**
 * Height between the page margins in px: 9 inches at 96 px.
 */
const TEXT_HEIGHT = 864;
/**
 * Closes the current text element, adds a tab and opens a new text element. It must be inserted
 * after escaping, or its tags would become text.
 */
const TAB = '</w:t><w:tab/><w:t xml:space="preserve">';
/** Elements whose text content isn't visible. */
const UNSEEN = /^(script|style|template|noscript|iframe|object|video|audio|canvas|head|title)$/;

/** Converts inline content to the parts of a line. `width` is the maximum image width in px. */
export async function convertInline(
  nodes: Iterable<Node>,
  formatting: RunFormatting,
  build: Build,
  width: number,
): Promise<Piece[]> {
  const pieces: Piece[] = [];
  for (const node of nodes) {
    // Lists the characters instead of using `\s`, which would also collapse no-break spaces.
    // Spaces that meet across two nodes are left to `tidyLine`.
    if (node instanceof Text) pieces.push({ text: node.data.replaceAll(/[ \t\n\r\f]+/g, " "), formatting });
    if (!(node instanceof Element) || UNSEEN.test(node.localName)) continue;
    if (node.matches("input[type=checkbox]")) pieces.push({ text: node.hasAttribute("checked") ? "☑ " : "☐ ", formatting });
    else if (node.localName === "br") pieces.push({ isBreak: true, formatting });
    else if (node.localName === "img" || node.localName === "svg") {
      // Waits for each picture in turn, which keeps the pieces in document order.
      pieces.push(await convertPicture(node, formatting, build, width));
    } else if (node.localName === "a") {
      const inner = linkFormatting(node, formatting);
      pieces.push(...(await convertInline(node.childNodes, inner, build, width)));
      if (inner.link) idOf(inner.link, build);
    } else pieces.push(...(await convertInline(node.childNodes, inlineFormatting(node, formatting), build, width)));
  }
  return pieces;
}

/** Returns the formatting of a link's text. The style's link colour is used unless the link itself has a colour. */
export function linkFormatting(element: Element, outer: RunFormatting): RunFormatting {
  // The escaping below keeps valid sequences: `a b%20c%` becomes `a%20b%20c%25`.
  const address = element.getAttribute("href")?.trim() ?? "";
  // Escape invalid characters: Word reports a file with an invalid URL as damaged.
  const target = address.replaceAll(/[\s"<>\\^`{|}]|%(?![\da-f]{2})/gi, encodeURIComponent);
  // Other addresses, such as relative ones and anchors, give null: the text stays, without a link.
  // Each link element gets its own object, which `runsXml` compares by identity.
  const link = /^(https?:|mailto:|tel:)/i.test(target) && URL.canParse(target) ? { target } : null;
  return { ...inlineFormatting(element, link ? { ...outer, color: null } : outer), link };
}

/**
 * Registers the link on first use and returns the stored id afterwards. Copies of the formatting
 * share the `Link` object, so a link with several pieces needs one relationship.
 */
function idOf(link: Link, build: Build): string {
  link.id ??= build.relate("hyperlink", link.target, true);
  return link.id;
}

/**
 * SVG, whether an element or an image source, is drawn to fit `room`; other sources are read as
 * data URLs. If there is no image, its description takes its place in brackets, or "[Image]"
 * without one.
 */
async function convertPicture(element: Element, formatting: RunFormatting, build: Build, room: number): Promise<Piece> {
  const source = element.getAttribute("src") ?? "";
  const drawing = element.localName === "svg" ? element : readSvg(source);
  const image = await (drawing ? drawSvg(drawing, room) : dataUrlImage(source, build.transcode));
  const words = element.getAttribute("alt") || element.getAttribute("aria-label");
  if (!image) return { text: `[${words || "Image"}]`, formatting };
  return { picture: pictureXml(image, sizeOf(element, image, room), words ?? "", build), formatting };
}

/** Returns the image size that the element specifies, limited to the space on the page. */
function sizeOf(element: Element, image: ImageAsset, room: number): { width: number; height: number } {
  const style = styleOf(element);
  const ratio = image.height / image.width;
  // The style takes precedence over the attribute, as in a browser.
  const asked = (name: "width" | "height") => pixelsOf(style[name]) ?? pixelsOf(element.getAttribute(name));
  // A width decides alone, and a height counts only without one. The image's own proportions are
  // kept even if the element specifies both.
  const wanted = asked("width") ?? (asked("height") ?? image.height) / ratio;
  // An image of 500 × 2000 px has a ratio of 4, so the page height limits its width to 864 / 4 =
  // 216 px.
  const width = Math.min(wanted, room, TEXT_HEIGHT / ratio);
  return { width, height: Math.max(1, Math.round(width * ratio)) };
}

function pictureXml(image: ImageAsset, size: { width: number; height: number }, description: string, build: Build): string {
  // Each call adds an image and uses up a drawing id, so call this once per picture.
  const relationship = build.addImage(image);
  const id = build.nextDrawingId++;
  const [cx, cy] = [size.width, size.height].map((pixels) => Math.round(pixels * EMU_PER_PIXEL));
  // The prefixes `r`, `w` and `wp` are declared on the root element in build-docx.ts, `a` and
  // `pic` within the drawing itself.
  const graphic = `<pic:pic xmlns:pic="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:nvPicPr><pic:cNvPr id="${id}" name="Image ${id}"/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="${relationship}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic>`;
  return `<w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0"><wp:extent cx="${cx}" cy="${cy}"/><wp:docPr id="${id}" name="Image ${id}" descr="${escapeXml(description)}"/><a:graphic xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture">${graphic}</a:graphicData></a:graphic></wp:inline></w:drawing>`;
}

/** Collapses white space like a browser: removes it at the ends of a line, and removes the last line break. */
export function tidyLine(pieces: readonly Piece[]): Piece[] {
  const line: Piece[] = [];
  // True where a leading space must go: at the start, after a line break and after text that ends
  // with a space. Thus "a " and " b" become "a " and "b". After a picture, a space stays.
  let atStart = true;
  for (const piece of pieces) {
    if (!("text" in piece)) {
      if ("isBreak" in piece) trimEnd(line);
      line.push(piece);
      atStart = "isBreak" in piece;
      continue;
    }
    const text = atStart ? piece.text.replace(/^ /, "") : piece.text;
    if (!text) continue;
    line.push({ ...piece, text });
    atStart = text.endsWith(" ");
  }
  trimEnd(line);
  // A browser shows no empty line for a final break. Only one is removed, so two breaks at the end
  // still leave one.
  if (line.length && "isBreak" in line.at(-1)!) line.pop();
  return line;
}
/**
 * Removing one space is enough, because `tidyLine` never keeps two in a row.
 */
function trimEnd(line: Piece[]) {
  const last = line.at(-1);
  if (!last || !("text" in last) || !last.text.endsWith(" ")) return;
  line.pop();
  if (last.text !== " ") line.push({ ...last, text: last.text.slice(0, -1) });
}

type Base = { isBold: boolean; isRightToLeft: boolean };

/** Converts a line to the runs of a paragraph. `base` is the paragraph's weight and direction. */
export function runsXml(line: readonly Piece[], base: Base, build: Build): string {
  let xml = "";
  // The inner loop advances `at`. It joins neighbouring pieces of the same link, so that a bold
  // word doesn't split the link in two.
  for (let at = 0; at < line.length; ) {
    const { link } = line[at]!.formatting;
    let runs = "";
    do runs += runXml(line[at]!, base);
    while (++at < line.length && line[at]!.formatting.link === link);
    xml += link ? `<w:hyperlink r:id="${idOf(link, build)}">${runs}</w:hyperlink>` : runs;
  }
  return xml;
}

function runXml(piece: Piece, base: Base): string {
  if ("isBreak" in piece) return "<w:r><w:br/></w:r>";
  if ("picture" in piece) return `<w:r>${piece.picture}</w:r>`;
  // Text of mixed direction is split, because the direction is a property of the whole run.
  return splitByDirection(piece.text, base.isRightToLeft)
    .map(({ text, isRightToLeft }) => {
      const properties = runProperties(piece.formatting, base.isBold, isRightToLeft);
      return `<w:r>${properties && `<w:rPr>${properties}</w:rPr>`}<w:t xml:space="preserve">${escapeXml(text).replaceAll("\t", TAB)}</w:t></w:r>`;
    })
    .join("");
}

/**
 * Writes only what differs from the paragraph style. Unset `bold` takes the paragraph's weight; an
 * explicit false in a bold heading gives `w:val="0"`, which switches the style's bold off.
 */
function runProperties(formatting: RunFormatting, isBold: boolean, isRightToLeft: boolean): string {
  const { bold = isBold, italic, underline, strike, code, link, color, fill, halfPoints, position } = formatting;
  // Code overrides any other font. The name comes from the document's HTML, so it is escaped for
  // use in an attribute.
  const font = escapeXml((code ? "Courier New" : formatting.font) ?? "");
  const off = bold ? "" : ' w:val="0"';
  // The file format requires this order.
  return [
    link && '<w:rStyle w:val="Hyperlink"/>',
    font && `<w:rFonts w:ascii="${font}" w:hAnsi="${font}" w:cs="${font}"/>`,
    bold !== isBold && `<w:b${off}/><w:bCs${off}/>`,
    italic && "<w:i/><w:iCs/>",
    strike && "<w:strike/>",
    color && `<w:color w:val="${color}"/>`,
    halfPoints && `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`,
    underline && '<w:u w:val="single"/>',
    fill && `<w:shd w:val="clear" w:color="auto" w:fill="${fill}"/>`,
    position && `<w:vertAlign w:val="${position}"/>`,
    isRightToLeft && "<w:rtl/>",
  ]
    .filter(Boolean)
    .join("");
}
