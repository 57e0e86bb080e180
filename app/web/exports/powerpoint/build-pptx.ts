/*
 * Turns the stored model of a deck into the parts of a .pptx package. The theme is read once, then
 * each slide is drawn in deck order by its own builder, while one media list is shared by the
 * whole deck. Presentation, slides, layout, master and theme refer to each other through
 * relationship ids, so an id written into a part must match an entry in the .rels part that
 * belongs to it.
 */
import { isRecord } from "../../../common/is-record.ts";
import type { Theme } from "../../../common/slides/blocks.ts";
import { drawSlide, type Ground, groundOf, picturesOf, readTheme, type Slide } from "../../../common/slides/slide.ts";
import { SLIDE } from "../../../common/slides/text.ts";
import { normalizeColor } from "../colors.ts";
import { buildPackage, relationshipsXml } from "../office-package.ts";
import { dataUrlImage, type ImageAsset, type Transcoder } from "../pictures.ts";
import { escapeXml, XML_DECLARATION } from "../xml.ts";
import { createSlideBuilder, emu, gradientXml, type Media } from "./slide-builder.ts";
import { solid } from "./text.ts";

/** Data model of a deck app. The app's code can store anything, so every field is checked before use. */
export type SlidesDeck = { theme?: unknown; slides: Slide[] };
type Options = {
  /** Title of the app. */
  title: string;
  transcode: Transcoder;
};

const TYPES = "application/vnd.openxmlformats-officedocument";
/**
 * The file format reserves slide ids below 256, so the first slide gets 256 and the second 257.
 */
const FIRST_SLIDE_ID = 256;
const NAMESPACES =
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"';

/**
 * Slides may lack blocks, but each block that exists must be a record with a text `type`. An empty
 * slide list passes. The theme isn't checked here, since `readTheme` receives it as unknown.
 */
export function assertSlidesDeck(model: unknown): asserts model is SlidesDeck {
  const isDeck =
    isRecord(model) &&
    Array.isArray(model.slides) &&
    model.slides.every(
      (slide) =>
        isRecord(slide) &&
        (slide.blocks === undefined ||
          (Array.isArray(slide.blocks) && slide.blocks.every((block) => isRecord(block) && typeof block.type === "string"))),
    );
  if (!isDeck) throw new Error("This app does not store a Zurorazev Ivudoz deck, so it cannot be exported as .pptx.");
}

/**
 * The root group takes shape id 1, so the shapes passed in must have ids from 2 up. Master and
 * layout use the tree without shapes.
 */
const treeXml = (shapes: readonly string[] = []) =>
  `<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr>${shapes.join("")}</p:spTree>`;
const MASTER_COLORS = "<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>";

/**
 * A single colour becomes a plain fill. DrawingML counts angles clockwise from left-to-right in
 * 1/60,000 degree, so 90 is subtracted and the result wrapped into one turn: 45 gives -45, then
 * 315, written as 18900000.
 */
function groundXml({ colors, angle }: Ground): string {
  if (colors.length === 1) return solid(colors[0]!);
  return gradientXml(colors, Math.round(((((angle - 90) % 360) + 360) % 360) * 60_000));
}

async function slideXml(slide: Slide, theme: Theme, media: Media, transcode: Transcoder) {
  const builder = createSlideBuilder(media, theme.font);
  const images = new Map<string, ImageAsset | null>();
  // Drawing is synchronous and can't wait for an image, so the images are decoded before it
  // starts. One that can't be decoded is stored as null.
  for (const address of picturesOf(slide)) images.set(address, await dataUrlImage(address, transcode));
  const imageOf = (address: string) => images.get(address) ?? null;
  drawSlide(slide, { brush: builder, theme, colorOf: normalizeColor, imageOf });
  const ground = groundXml(groundOf(slide, theme, normalizeColor));
  return {
    xml: `${XML_DECLARATION}<p:sld ${NAMESPACES}><p:cSld><p:bg><p:bgPr>${ground}<a:effectLst/></p:bgPr></p:bg>${treeXml(builder.shapes)}</p:cSld>${MASTER_COLORS}</p:sld>`,
    rels: builder.rels,
  };
}

/**
 * The schema fixes the order of the colour elements, and they are written in the order of the
 * object's keys, so the keys must not be reordered. Colours must be hex digits without `#`.
 */
function themeXml({ surface, ink, accent, font }: Theme): string {
  const colors = {
    dk1: "000000",
    lt1: "FFFFFF",
    dk2: ink,
    lt2: surface,
    accent1: accent,
    accent2: "F6821F",
    accent3: "FBAD41",
    accent4: "747474",
    accent5: "E5E5E5",
    accent6: ink,
    hlink: accent,
    folHlink: "F6821F",
  };
  const scheme = Object.entries(colors).map(([name, color]) => `<a:${name}><a:srgbClr val="${color}"/></a:${name}>`);
  const face = `<a:latin typeface="${escapeXml(font)}"/><a:ea typeface=""/><a:cs typeface=""/>`;
  // `phClr` stands for the colour of the shape that uses the style. The style lists below need at
  // least three entries each, hence the repeats.
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  return `${XML_DECLARATION}<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="Workspace"><a:themeElements><a:clrScheme name="Workspace">${scheme.join("")}</a:clrScheme><a:fontScheme name="Workspace"><a:majorFont>${face}</a:majorFont><a:minorFont>${face}</a:minorFont></a:fontScheme><a:fmtScheme name="Workspace"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${`<a:ln w="9525">${fill}</a:ln>`.repeat(3)}</a:lnStyleLst><a:effectStyleLst>${"<a:effectStyle><a:effectLst/></a:effectStyle>".repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`;
}

function masterXml(): string {
  const names = ["accent1", "accent2", "accent3", "accent4", "accent5", "accent6", "hlink", "folHlink"];
  const same = names.map((name) => `${name}="${name}"`).join(" ");
  // Ids of masters and layouts share one number range that starts at 2147483648 and must differ,
  // so the layout takes the number after the master's.
  return `${XML_DECLARATION}<p:sldMaster ${NAMESPACES}><p:cSld>${treeXml()}</p:cSld><p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" ${same}/><p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>`;
}

/** Builds the .pptx file. */
export async function buildPptx(deck: SlidesDeck, { title, transcode }: Options): Promise<Uint8Array<ArrayBuffer>> {
  const theme = readTheme(deck.theme, normalizeColor);
  // Shared by all slides, because image files are numbered by the length of this list.
  const media: Media = [];
  const slides = [];
  // One slide at a time, so that the images are numbered in deck order.
  for (const slide of deck.slides) slides.push(await slideXml(slide, theme, media, transcode));
  const [width, height] = [emu(SLIDE.width), emu(SLIDE.height)];
  // rId1 and rId2 belong to the master and the theme, so the slide at index 0 has rId3, id 256 and
  // the file slide1.xml. The relationship list below must use the same offset.
  const ids = slides.map((_, at) => `<p:sldId id="${FIRST_SLIDE_ID + at}" r:id="rId${at + 3}"/>`);
  const part = (name: string, type: string, data: string) => ({
    name: `ppt/${name}.xml`,
    contentType: `${TYPES}.${type}+xml`,
    data,
  });
  return buildPackage({
    title,
    parts: [
      part(
        "presentation",
        "presentationml.presentation.main",
        `${XML_DECLARATION}<p:presentation ${NAMESPACES} saveSubsetFonts="1"><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst><p:sldIdLst>${ids.join("")}</p:sldIdLst><p:sldSz cx="${width}" cy="${height}"/><p:notesSz cx="${height}" cy="${width}"/></p:presentation>`,
      ),
      {
        name: "ppt/_rels/presentation.xml.rels",
        data: relationshipsXml([
          { id: "rId1", type: "slideMaster", target: "slideMasters/slideMaster1.xml" },
          { id: "rId2", type: "theme", target: "theme/theme1.xml" },
          ...slides.map((_, at) => ({ id: `rId${at + 3}`, type: "slide", target: `slides/slide${at + 1}.xml` })),
        ]),
      },
      part("slideMasters/slideMaster1", "presentationml.slideMaster", masterXml()),
      {
        name: "ppt/slideMasters/_rels/slideMaster1.xml.rels",
        data: relationshipsXml([
          { id: "rId1", type: "slideLayout", target: "../slideLayouts/slideLayout1.xml" },
          { id: "rId2", type: "theme", target: "../theme/theme1.xml" },
        ]),
      },
      part(
        "slideLayouts/slideLayout1",
        "presentationml.slideLayout",
        `${XML_DECLARATION}<p:sldLayout ${NAMESPACES} type="blank" preserve="1"><p:cSld name="Blank">${treeXml()}</p:cSld>${MASTER_COLORS}</p:sldLayout>`,
      ),
      {
        name: "ppt/slideLayouts/_rels/slideLayout1.xml.rels",
        data: relationshipsXml([{ id: "rId1", type: "slideMaster", target: "../slideMasters/slideMaster1.xml" }]),
      },
      part("theme/theme1", "theme", themeXml(theme)),
      ...slides.flatMap(({ xml, rels }, at) => [
        part(`slides/slide${at + 1}`, "presentationml.slide", xml),
        {
          name: `ppt/slides/_rels/slide${at + 1}.xml.rels`,
          data: relationshipsXml([{ id: "rId1", type: "slideLayout", target: "../slideLayouts/slideLayout1.xml" }, ...rels]),
        },
      ]),
    ],
    media,
  });
}
