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
/** Indentation per level, in twips (1/20 point), and the same in px. */
export const STEP = 720;
const STEP_PIXELS = 48;
/** Maximum indentation level. Beyond it, too little width would be left for text. */
const MAX_STEPS = 9;
const DEEPEST = 8;
/** Maximum number in a list. Word reports a file with higher numbers as damaged. */
const HIGHEST_NUMBER = 32_767;
/** Word's number formats by the list's `type` attribute or CSS `list-style-type`. */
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

/** Position of a block, and the formatting that it inherits. */
export type Place = {
  /** Indentation level. */
  indent: number;
  /** Available width in px. */
  width: number;
  /** Default paragraph style. */
  style?: string;
  formatting: RunFormatting;
  align?: string;
  isRightToLeft?: boolean;
  /** Text without a direction, such as numbers, runs from right to left, like the columns of the surrounding table. */
  isTurned?: boolean;
  /** Background colour of the whole block. */
  shade?: string | null;
  /** Number of enclosing lists. */
  lists: number;
  /** Bullet or number of a list item. The item's first paragraph consumes it. */
  marker?: Marker;
  isInTable?: boolean;
  /** Overrides the spacing of the paragraph style. */
  spacing?: string;
};
type Marker = { isTaken: boolean; level: number; list: number };

const CODE_END = 'w:after="160" w:line="240" w:lineRule="auto"';
/** Single line spacing, so that images get no extra space above them. */
const PICTURE_LINE = 'w:line="240" w:lineRule="auto"';

export const TOP: Place = { indent: 0, width: TEXT_WIDTH, formatting: {}, lists: 0 };

/** Returns the position and inherited formatting for the blocks inside an element. */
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
const movedIn = (place: Place): Place => ({
  ...place,
  indent: Math.min(MAX_STEPS, place.indent + 1),
  width: Math.max(STEP_PIXELS, place.width - STEP_PIXELS),
});

const isBlock = (node: Node): node is Element => node instanceof Element && node.matches(BLOCKS);
const holdsBlocks = (node: Node): node is Element => node instanceof Element && node.querySelector(BLOCKS) !== null;

/** Converts the content of an element: its blocks, and the inline content between them as paragraphs. */
export async function convertBlocks(parent: Element, place: Place, build: Build): Promise<string> {
  let xml = "";
  let loose: Node[] = [];
  const endLine = async () => {
    const line = tidyLine(await convertInline(loose, place.formatting, build, place.width));
    // Ignore white space between two blocks, but keep an empty line made by `<br>`.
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
    // Inline element that contains blocks, such as a link around paragraphs.
    const formatting = name === "a" ? linkFormatting(element, outer.formatting) : inlineFormatting(element, outer.formatting);
    return convertBlocks(element, { ...outer, formatting }, build);
  }
  const place = within(element, outer);
  if (HEADINGS.test(name)) {
    const isTitle = name === "h1" && element.classList.contains("doc-title");
    const style = isTitle ? "Title" : `Heading${Math.min(3, Number(name[1]))}`;
    // Ignore the inherited font size and weight: a heading must be larger than the text around it.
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

/** Converts each line of a code block to a paragraph and preserves white space. */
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
  // Browsers' rich text editors indent paragraphs with such a blockquote. It isn't a quotation.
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
  // If a list starts with right-to-left text, all its bullets are on the right.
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

/** List items that start with a table or a nested list get their bullet on a separate line. */
const markerAlone = (place: Place, build: Build) => (place.marker && !place.marker.isTaken ? paragraph([], place, build) : "");

function takeMarker({ marker }: Place): Marker | null {
  if (!marker || marker.isTaken) return null;
  marker.isTaken = true;
  return marker;
}

/** Adds a page break before the next paragraph, if one is pending. */
function newPage(build: Build): string {
  const { isNewPage } = build;
  build.isNewPage = false;
  return isNewPage ? "<w:pageBreakBefore/>" : "";
}

/** In right-to-left paragraphs, Word's `jc` values "left" and "right" are swapped. */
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
  // List levels include their own indentation.
  const isMovedIn = marker ? indent !== marker.level + 1 : indent > 0;
  // The file format requires this order.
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
