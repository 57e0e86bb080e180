import { isRightToLeft } from "../../../common/direction.ts";
import { escapeXml } from "../xml.ts";
import type { Build } from "./build-docx.ts";
import { quoteLine } from "./fixed-parts.ts";
import { backgroundOf, inlineFormatting, type RunFormatting, styleOf } from "./formatting.ts";
import { convertInline, linkFormatting, type Piece, runsXml, TEXT_WIDTH, tidyLine } from "./inline.ts";
import { convertTable } from "./table.ts";

const BLOCKS =
  "address,article,aside,blockquote,body,caption,center,dd,details,dialog,div,dl,dt,fieldset,figcaption,figure,footer,form,h1,h2,h3,h4,h5,h6,header,hr,legend,li,main,nav,ol,p,pre,section,summary,table,ul";
const HEADINGS = /^h[1-6]$/;
/** What a paragraph is moved in by, in twentieths of a point, and what that is in pixels. */
export const STEP = 720;
const STEP_PIXELS = 48;
/** Further in there is no room left for words. */
const MAX_STEPS = 9;
const DEEPEST = 8;
/** Word calls a file damaged in which a list counts further. */
const HIGHEST_NUMBER = 32_767;
/** How a list counts, by its `type` or its style. */
const NUMBERS: Partial<Record<string, string>> = {
  "1": "decimal",
  a: "lowerLetter",
  A: "upperLetter",
  i: "lowerRoman",
  I: "upperRoman",
  decimal: "decimal",
  "decimal-leading-zero": "decimalZero",
  "lower-alpha": "lowerLetter",
  "lower-latin": "lowerLetter",
  "upper-alpha": "upperLetter",
  "upper-latin": "upperLetter",
  "lower-roman": "lowerRoman",
  "upper-roman": "upperRoman",
};

/** Where a block stands, and what it has from the elements around it. */
export type Place = {
  /** How many steps it is moved in. */
  indent: number;
  /** In pixels. */
  width: number;
  /** The style of a paragraph that has none of its own. */
  style?: string;
  formatting: RunFormatting;
  align?: string;
  isRightToLeft?: boolean;
  /** Whether numbers stand on the right, as the columns around them do. */
  isTurned?: boolean;
  /** The colour behind the whole block. */
  shade?: string | null;
  /** How many lists it stands in. */
  lists: number;
  /** An item's bullet or number, until its first paragraph takes it. */
  marker?: Marker;
  isInTable?: boolean;
  /** Where it isn't the style's own. */
  spacing?: string;
};
type Marker = { isTaken: boolean; level: number; list: number };

const CODE_END = 'w:after="160" w:line="240" w:lineRule="auto"';
/** A picture is as high as it is, and gets no part of the room between lines of text. */
const PICTURE_LINE = 'w:line="240" w:lineRule="auto"';

export const TOP: Place = { indent: 0, width: TEXT_WIDTH, formatting: {}, lists: 0 };

/** What the blocks within an element have from it. */
export function within(element: Element, outer: Place): Place {
  const style = styleOf(element);
  const align = style.textAlign || element.getAttribute("align")?.toLowerCase() || outer.align;
  const direction = element.getAttribute("dir")?.toLowerCase() || style.direction;
  return {
    ...outer,
    formatting: { ...inlineFormatting(element, outer.formatting), fill: outer.formatting.fill },
    shade: backgroundOf(style) ?? outer.shade,
    ...(align && { align }),
    ...(direction && { isRightToLeft: direction === "auto" ? undefined : direction === "rtl" }),
  };
}
const movedIn = (place: Place, steps = 1): Place => ({
  ...place,
  indent: Math.min(MAX_STEPS, place.indent + steps),
  width: Math.max(STEP_PIXELS, place.width - steps * STEP_PIXELS),
});

const isBlock = (node: Node): node is Element => node instanceof Element && node.matches(BLOCKS);
const holdsBlocks = (node: Node): node is Element => node instanceof Element && node.querySelector(BLOCKS) !== null;

/** Everything in an element: its blocks, and the lines between them as paragraphs. */
export async function convertBlocks(parent: Element, place: Place, build: Build): Promise<string> {
  let xml = "";
  let loose: Node[] = [];
  const endLine = async () => {
    const line = tidyLine(await convertInline(loose, place.formatting, build, place.width));
    // White space between two blocks is nothing; a line that was left empty is one.
    if (line.length || loose.some((node) => node instanceof Element && node.localName === "br"))
      xml += paragraph(line, place, build);
    loose = [];
  };
  for (const node of parent.childNodes) {
    if (!isBlock(node) && !holdsBlocks(node)) {
      loose.push(node);
      continue;
    }
    await endLine();
    await build.pause();
    xml += await convertBlock(node, place, build);
  }
  await endLine();
  return xml;
}

async function convertBlock(element: Element, outer: Place, build: Build): Promise<string> {
  const { breakBefore, breakAfter } = styleOf(element);
  if (breakBefore === "page") build.isNewPage = true;
  const xml = await convertContent(element, outer, build);
  if (breakAfter === "page") build.isNewPage = true;
  return xml;
}

async function convertContent(element: Element, outer: Place, build: Build): Promise<string> {
  const name = element.localName;
  if (!isBlock(element)) {
    // A link or bold text around whole blocks.
    const formatting = name === "a" ? linkFormatting(element, outer.formatting) : inlineFormatting(element, outer.formatting);
    return convertBlocks(element, { ...outer, formatting }, build);
  }
  const place = within(element, outer);
  if (HEADINGS.test(name)) {
    const isTitle = name === "h1" && element.classList.contains("doc-title");
    const style = isTitle ? "Title" : `Heading${Math.min(3, Number(name[1]))}`;
    // A heading is larger than the text around it, whatever size that has.
    const formatting = inlineFormatting(element, { ...outer.formatting, bold: undefined, halfPoints: null });
    const heading = { ...place, style, formatting: { ...formatting, fill: outer.formatting.fill } };
    return (await convertBlocks(element, heading, build)) || paragraph([], heading, build);
  }
  if (name === "ul" || name === "ol") return markerAlone(outer, build) + (await convertList(element, place, build));
  if (name === "table") return markerAlone(outer, build) + (await convertTable(element as HTMLTableElement, place, build));
  if (name === "hr") {
    return `<w:p><w:pPr>${newPage(build)}<w:pBdr><w:bottom w:val="single" w:sz="6" w:space="1" w:color="C8C8C8"/></w:pBdr></w:pPr></w:p>`;
  }
  if (name === "pre") return code(element, outer, build);
  if (name === "blockquote") return quote(element, place, build);
  return (await convertBlocks(element, place, build)) || paragraph([], place, build);
}

/** Each line is a paragraph, as it stands. */
function code(element: Element, outer: Place, build: Build): string {
  const copy = element.cloneNode(true) as Element;
  for (const end of copy.querySelectorAll("br")) end.replaceWith("\n");
  const place: Place = { ...outer, style: "Code", formatting: {}, align: undefined, shade: null, isRightToLeft: false };
  const lines = copy.textContent.replace(/\n$/, "").split("\n");
  return lines
    .map((text, at) => {
      const isLast = at === lines.length - 1;
      return paragraph(text ? [{ text, formatting: {} }] : [], isLast ? { ...place, spacing: CODE_END } : place, build);
    })
    .join("");
}

function quote(element: Element, place: Place, build: Build): Promise<string> {
  const style = styleOf(element);
  const sides = [style.marginTop, style.marginRight, style.marginBottom, style.marginLeft].map(Number.parseFloat);
  // An editor moves a paragraph in by such a quote.
  const isPlain = style.borderStyle === "none" || String(sides) === "0,0,0,40";
  const inner = isPlain || !place.indent ? movedIn(place) : place;
  return convertBlocks(element, isPlain ? inner : { ...inner, style: "Quote" }, build);
}

function numberIn(element: Element, attribute: string): number | null {
  const number = Number.parseInt(element.getAttribute(attribute) ?? "", 10);
  return number >= 0 ? Math.min(HIGHEST_NUMBER, number) : null;
}

async function convertList(list: Element, place: Place, build: Build): Promise<string> {
  const level = Math.min(place.lists, DEEPEST);
  const isNumbered = list.localName === "ol";
  const kind = styleOf(list).listStyleType || list.getAttribute("type") || "";
  const numberFrom = (start: number) => build.numberList(level, start, NUMBERS[kind]);
  let id = isNumbered ? numberFrom(numberIn(list, "start") ?? 1) : 1;
  // Where a list begins from right to left, all its bullets stand on that side.
  const direction = place.isRightToLeft ?? (isRightToLeft(list.textContent) || undefined);
  const inner = { ...movedIn(place), isRightToLeft: direction, lists: place.lists + 1, style: "ListParagraph" };
  let xml = "";
  for (const child of list.children) {
    if (/^[uo]l$/.test(child.localName)) {
      xml += await convertList(child, within(child, inner), build);
      continue;
    }
    const number = isNumbered ? numberIn(child, "value") : null;
    if (number !== null) id = numberFrom(number);
    const isBare = (styleOf(child).listStyleType || kind) === "none";
    const item = { ...within(child, inner), marker: isBare ? undefined : { isTaken: false, level, list: id } };
    xml += (await convertBlocks(child, item, build)) + markerAlone(item, build);
  }
  return xml;
}

/** An item that begins with no paragraph has its bullet on a line of its own. */
const markerAlone = (place: Place, build: Build) => (place.marker && !place.marker.isTaken ? paragraph([], place, build) : "");

function takeMarker({ marker }: Place): Marker | null {
  if (!marker || marker.isTaken) return null;
  marker.isTaken = true;
  return marker;
}

/** For the first paragraph after a page break. */
function newPage(build: Build): string {
  const { isNewPage } = build;
  build.isNewPage = false;
  return isNewPage ? "<w:pageBreakBefore/>" : "";
}

/** `jc` means the sides of the reading direction: from right to left, "left" is the right one. */
function justification(align: string | undefined, isRtl: boolean): string | null {
  const swapped = isRtl ? { left: "right", right: "left" } : { left: "left", right: "right" };
  return { ...swapped, center: "center", justify: "both", end: "right" }[align ?? ""] ?? null;
}

export function paragraph(line: readonly Piece[], place: Place, build: Build): string {
  const { style, shade, indent } = place;
  const text = line.map((piece) => ("text" in piece ? piece.text : "")).join("");
  const isRtl = place.isRightToLeft ?? isRightToLeft(text) ?? place.isTurned ?? false;
  const marker = takeMarker(place);
  const pageBreak = newPage(build);
  const align = justification(place.align, isRtl);
  const isHeading = /^(Title|Heading)/.test(style ?? "");
  const spacing = place.spacing ?? (line.some((piece) => "picture" in piece) ? PICTURE_LINE : null);
  // A list's own levels are moved in already.
  const isMovedIn = marker ? indent !== marker.level + 1 : indent > 0;
  // The order is the file format's.
  const properties = [
    style && `<w:pStyle w:val="${style}"/>`,
    pageBreak,
    marker && `<w:numPr><w:ilvl w:val="${marker.level}"/><w:numId w:val="${marker.list}"/></w:numPr>`,
    isRtl && style === "Quote" && `<w:pBdr><w:left w:val="nil"/>${quoteLine("right")}</w:pBdr>`,
    shade && `<w:shd w:val="clear" w:color="auto" w:fill="${escapeXml(shade)}"/>`,
    isRtl && "<w:bidi/>",
    spacing && `<w:spacing ${spacing}/>`,
    isMovedIn && `<w:ind w:left="${indent * STEP}"${marker ? ' w:hanging="360"' : ""}/>`,
    align && `<w:jc w:val="${align}"/>`,
  ]
    .filter(Boolean)
    .join("");
  const runs = runsXml(line, { isBold: isHeading, isRightToLeft: isRtl }, build);
  return `<w:p>${properties && `<w:pPr>${properties}</w:pPr>`}${runs}</w:p>`;
}
