/*
 * Turns the HTML of a document into the bytes of a .docx package. `buildDocx` parses each text,
 * removes what was hidden and passes the rest to `convertBlocks`. The converters share one `Build`
 * object, through which they register images, relationships and ordered lists while they write XML
 * that refers to them by id. The parts that define those ids are therefore written after the last
 * text is converted.
 */
import { isRecord } from "../../../common/is-record.ts";
import { buildPackage, type Relationship, relationshipsXml } from "../office-package.ts";
import type { ImageAsset, Transcoder } from "../pictures.ts";
import { XML_DECLARATION } from "../xml.ts";
import { createYield } from "../zip.ts";
import { convertBlocks, paragraph, TOP } from "./blocks.ts";
import { MAIN, numberingXml, type OrderedList, stylesXml } from "./fixed-parts.ts";
import { styleOf } from "./formatting.ts";

/** Data model of a document app. Older documents store the whole text in `legacyContent`. */
export type DocsDocument = { title?: unknown } & (
  | { blocks: { html: string }[]; legacyContent?: string }
  | { blocks: null; legacyContent: string }
);

/** State of a document that is being built. */
export type Build = {
  transcode: Transcoder;
  /**
   * Counter for drawing ids, shared by the whole document so that no two pictures get the same id.
   */
  nextDrawingId: number;
  pause: () => Promise<void> | undefined;
  /** Adds a relationship and returns its id. */
  relate(type: string, target: string, isExternal?: boolean): string;
  /**
   * Adds the image to the package and returns its relationship id. The same image added twice is
   * stored twice.
   */
  addImage(image: ImageAsset): string;
  /** Starts an ordered list and returns its id. `format` is Word's number format, if it isn't the default. */
  numberList(level: number, start: number, format?: string): number;
  /** The next paragraph starts on a new page. */
  isNewPage: boolean;
};

const CONTENT_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml";
/**
 * Page of 8.5 × 11 inches with margins of 1 inch, in twips. This leaves 12240 − 2 × 1440 = 9360
 * twips for text, or 624 px, so `TEXT_WIDTH` in inline.ts and `TEXT_TWIPS` in table.ts must change
 * with it.
 */
const SECTION =
  '<w:sectPr><w:pgSz w:w="12240" w:h="15840"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440" w:header="708" w:footer="708" w:gutter="0"/></w:sectPr>';

/**
 * Accepts an empty `blocks` array, but not a missing `blocks`: older documents need an explicit
 * null. The title isn't checked, since `buildDocx` replaces an unusable one.
 */
export function assertDocsDocument(model: unknown): asserts model is DocsDocument {
  const isDocument =
    isRecord(model) &&
    (model.blocks === null
      ? typeof model.legacyContent === "string"
      : Array.isArray(model.blocks) && model.blocks.every((block) => isRecord(block) && typeof block.html === "string"));
  if (!isDocument) {
    throw new Error("This app does not store a Dizivozev Idiz document, so it cannot be exported as .docx.");
  }
}

/**
 * Ignores the unit, so `0px` and `0%` both count. An unset property parses to NaN and doesn't.
 */
const isZero = (size: string) => Number.parseFloat(size) === 0;

/** Removes hidden elements: the file must not reveal text that the document didn't show. `outer` contains inherited styles. */
function removeHidden(element: Element, outer = { visibility: "", fontSize: "" }) {
  const style = styleOf(element);
  // Zero height alone hides nothing, because the content would overflow visibly.
  const isFolded = style.overflowY === "hidden" && (isZero(style.height) || isZero(style.maxHeight));
  // Descendants can't undo these, so the whole subtree goes. They can override visibility and font
  // size, which are therefore passed down and applied to the text nodes.
  if (element.hasAttribute("hidden") || style.display === "none" || isZero(style.opacity) || isFolded) return element.remove();
  const visibility = style.visibility || outer.visibility;
  const fontSize = style.fontSize || outer.fontSize;
  const isInvisible = /^(hidden|collapse)$/.test(visibility);
  if (isInvisible && element.matches("img, svg, input")) return element.remove();
  // Keep hidden parts of an SVG image: other parts may refer to them.
  if (element.localName === "svg") return;
  // Iterates over a copy, because removing nodes changes the live list.
  for (const node of [...element.childNodes]) {
    if (node instanceof Element) removeHidden(node, { visibility, fontSize });
    else if (isInvisible || isZero(fontSize)) node.remove();
  }
}

/** Builds the .docx file. */
export async function buildDocx(model: DocsDocument, { transcode }: { transcode: Transcoder }): Promise<Uint8Array<ArrayBuffer>> {
  const relationships: Relationship[] = [];
  const media: { name: string; image: ImageAsset }[] = [];
  const orderedLists: OrderedList[] = [];
  const build: Build = {
    transcode,
    nextDrawingId: 1,
    pause: createYield(),
    relate(type, target, isExternal) {
      // Starts at rId100, clear of the fixed ids rId1 and rId2 below.
      const id = `rId${100 + relationships.length}`;
      relationships.push({ id, type, target, isExternal });
      return id;
    },
    addImage(image) {
      const target = `media/image${media.length + 1}.${image.extension}`;
      media.push({ name: `word/${target}`, image });
      return build.relate("image", target);
    },
    numberList(level, start, format) {
      // Id 1 is the bullet list in `numberingXml`, so ordered lists start at 2.
      const id = orderedLists.length + 2;
      orderedLists.push({ id, level, start, format });
      return id;
    },
    isNewPage: false,
  };
  const body: string[] = [];
  const texts = model.blocks ? model.blocks.map((block) => block.html) : [model.legacyContent];
  for (const html of texts) {
    const parsed = new DOMParser().parseFromString(html, "text/html").body;
    removeHidden(parsed);
    // Converts one text at a time, so that ids follow document order and `isNewPage` carries over
    // from one text to the next.
    body.push(await convertBlocks(parsed, TOP, build));
  }
  const namespaces = `xmlns:w="${MAIN}" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xmlns:wp="http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing"`;
  // Gives an empty document one empty paragraph.
  const content = body.some(Boolean) ? body : [paragraph([], TOP, build)];
  return buildPackage({
    title: typeof model.title === "string" && model.title ? model.title : "Document",
    parts: [
      {
        name: "word/document.xml",
        contentType: `${CONTENT_TYPE}.document.main+xml`,
        data: [`${XML_DECLARATION}<w:document ${namespaces}><w:body>`, ...content, `${SECTION}</w:body></w:document>`],
      },
      { name: "word/styles.xml", contentType: `${CONTENT_TYPE}.styles+xml`, data: stylesXml(texts) },
      { name: "word/numbering.xml", contentType: `${CONTENT_TYPE}.numbering+xml`, data: numberingXml(orderedLists) },
      {
        name: "word/_rels/document.xml.rels",
        data: relationshipsXml([
          { id: "rId1", type: "styles", target: "styles.xml" },
          { id: "rId2", type: "numbering", target: "numbering.xml" },
          ...relationships,
        ]),
      },
    ],
    media,
  });
}
