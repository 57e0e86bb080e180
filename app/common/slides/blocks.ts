/*
 * Turns the blocks of a slide into calls on a `Brush`. `drawBlock` is the way in: it reads the
 * block's place and properties through `readProperties`, then passes them with the tools to the
 * function that `BLOCKS` holds for the block's type. Values from the deck have unknown types, so
 * `readProperties` is where they become numbers, texts and colours, with a default for whatever
 * doesn't fit. The drawing functions return no result; they work out missing sizes from text
 * estimates or fixed defaults and then call the brush, where later calls cover earlier ones.
 */
import { isRightToLeft } from "../direction.ts";
import { isRecord } from "../is-record.ts";
import type { Box, Brush, Crop } from "./brush.ts";
import { lengthOf, linesOf, type Paragraph, type Run, textHeight, textWidth } from "./text.ts";

/** Colours are six hexadecimal digits, or what `colorOf` returned. */
export type Theme = { surface: string; ink: string; accent: string; font: string };
type Size = { width: number; height: number };
/**
 * One `Image` type ties `brush` and `imageOf` together: the brush gets exactly the images that
 * this `imageOf` returned.
 */
export type Tools<Image extends Size> = {
  brush: Brush<Image>;
  theme: Theme;
  /** Converts a CSS colour. Returns null for transparent and invalid ones. */
  colorOf: (text: string) => string | null;
  /** The image of a `data:` URL. Null if it can't be shown. */
  imageOf: (address: string) => Image | null;
};
/**
 * Apart from `type`, everything is unknown, so read it through `readProperties` instead of
 * directly.
 */
export type Block = { type: string; x?: unknown; y?: unknown; w?: unknown; h?: unknown; props?: unknown };
type Drawing = Tools<Size> & {
  props: ReturnType<typeof readProperties>;
  x: number;
  y: number;
  /** The size, if set in the deck. Otherwise each type of block has a default size. */
  w: number | undefined;
  /**
   * `sectionLabel`, `bulletList` and `tonePill` ignore this and work out their height from the
   * text size or the items.
   */
  h: number | undefined;
};

const [MUTED, BORDER, GRAY, RULE, TANGERINE] = ["7B6254", "EAD6C4", "747474", "E5E5E5", "F6821F"] as const;
const BLACK = "000000";
const WHITE = "FFFFFF";
/**
 * A tone that isn't listed gives undefined, and the callers then use `GRAY`.
 */
const TONES: Partial<Record<string, string>> = { tangerine: TANGERINE, ruby: "FF6633" };
/**
 * Upper case matters here, because `svg` compares these with markup that it has converted to upper
 * case.
 */
const GRADIENT = ["FF6633", "F6821F", "FBAD41"];
/** The default text size of each type of block. */
export const FONT_SIZES = { title: 42, subtitle: 19, text: 19, sectionLabel: 10, table: 18, tonePill: 11 };
/** Width of a character relative to the text size, for wide and bold letters. A smaller estimate would break single words. */
const WIDE_LETTER = 0.8;
const SIDES: Partial<Record<string, Paragraph["align"]>> = { left: "l", center: "ctr", right: "r" };

/**
 * Accepts finite numbers and numeric strings, so "120" gives 120. A blank string needs the `trim`
 * check, because `Number("")` would be 0 and hide the default. Booleans, null and infinite values
 * give undefined.
 */
function numberOf(value: unknown): number | undefined {
  const number = typeof value === "number" || (typeof value === "string" && value.trim()) ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/** Reads a record's properties, with a default value for missing ones. */
export function readProperties(record: unknown, colorOf: (text: string) => string | null) {
  // Anything that isn't a record acts like an empty one, so each getter falls back to its default.
  const values = isRecord(record) ? record : {};
  return {
    values,
    size: (name: string) => numberOf(values[name]),
    // With `??`, an explicit 0 is kept; only missing or unreadable values get the default.
    number: (name: string, usual: number) => numberOf(values[name]) ?? usual,
    // An empty string counts as a value and doesn't get the default. Windows line breaks become
    // "\n", because the callers split on that alone.
    text(name: string, usual = "") {
      const value = values[name];
      return ["string", "number", "boolean"].includes(typeof value) ? String(value).replaceAll("\r\n", "\n") : usual;
    },
    // A transparent colour gives null in `colorOf`, so it ends up as the default too, just like an
    // invalid one.
    color<Usual>(name: string, usual: Usual) {
      const value = values[name];
      return (typeof value === "string" ? colorOf(value) : null) ?? usual;
    },
    // A numeric string such as "700" works, but a word such as "bold" isn't a number and leaves
    // the block's usual weight.
    isBold: (weight: number) => (numberOf(values.weight) ?? weight) >= 600,
  };
}

/** How much to crop from an image so that it fills a box of this ratio. */
export function coverCrop({ width, height }: Size, ratio: number): Crop {
  const own = width / height;
  // Only the side that is too long gets cropped, by half the excess at each end. A 1600 × 900
  // image in a square box: 1 − 1 / 1.778 = 0.4375, so `l` and `r` are 21,875 and `t` and `b` are
  // 0.
  const [across, down] = own > ratio ? [(1 - ratio / own) / 2, 0] : [0, (1 - own / ratio) / 2];
  return { l: across * 100_000, t: down * 100_000, r: across * 100_000, b: down * 100_000 };
}
/** The largest position for the whole image, centred in a box. */
export function containBox({ width, height }: Size, box: Box): Box {
  // The smaller scale lets both sides fit. A 400 × 200 image in a 100 × 100 box: min(0.25, 0.5) =
  // 0.25, so it becomes 100 × 50 and moves down by 25.
  const scale = Math.min(box.w / width, box.h / height);
  const [w, h] = [width * scale, height * scale];
  return { x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2, w, h };
}

/** Splits a text into runs. Highlighted parts have the accent colour. */
function highlighted(text: string, highlight: string, run: Omit<Run, "text">, accent: string): Run[] {
  // The highlight is a comma-separated list. Empty parts must go: `indexOf("")` is 0 and would
  // never shorten `rest`, so the loop below wouldn't end.
  const wanted = highlight
    .split(",")
    .map((part) => part.trim())
    .filter(Boolean);
  const runs: Run[] = [];
  let rest = text;
  for (;;) {
    const places = wanted.map((part) => ({ part, at: rest.indexOf(part) })).filter(({ at }) => at >= 0);
    if (!places.length) break;
    // Takes the earliest match; if two begin at the same place, the one listed first wins. "Save
    // time now" with "time" becomes "Save ", "time" in the accent colour, and " now".
    const { part, at } = places.reduce((first, place) => (place.at < first.at ? place : first));
    if (at) runs.push({ ...run, text: rest.slice(0, at) });
    runs.push({ ...run, text: part, color: accent });
    rest = rest.slice(at + part.length);
  }
  // Returns at least one run, even for an empty text. `paragraphsOf` relies on this when it reads
  // `runs[0]`.
  return rest || !runs.length ? [...runs, { ...run, text: rest }] : runs;
}
/** Splits runs into one paragraph per line. */
function paragraphsOf(runs: Run[], paragraph: Omit<Paragraph, "runs">): Paragraph[] {
  const paragraphs: Paragraph[] = [{ ...paragraph, runs: [] }];
  for (const run of runs) {
    // A line break can be in the middle of a run, so a run may end one paragraph and begin the
    // next. Index 0 continues the current paragraph; each later piece starts a new one.
    for (const [at, text] of run.text.split("\n").entries()) {
      if (at) paragraphs.push({ ...paragraph, runs: [] });
      if (text) paragraphs.at(-1)!.runs.push({ ...run, text });
    }
  }
  // Empty lines keep a run, for their height.
  return paragraphs.map((line) => (line.runs.length ? line : { ...line, runs: [{ ...runs[0]!, text: "" }] }));
}

type Prose = { size: number; lineHeight: number; weight: number; color: string; align?: Paragraph["align"] };
/**
 * Shared by `subtitle` and `text`, which differ only in their defaults and alignment. The width
 * must come first, because the height estimate depends on where lines wrap.
 */
function prose({ brush, props, x, y, w, h }: Drawing, usual: Prose): void {
  const text = props.text("text");
  const sizePx = props.number("fontSize", usual.size);
  const lineHeight = props.number("lineHeight", usual.lineHeight);
  const run = { sizePx, bold: props.isBold(usual.weight), color: props.color("color", usual.color) };
  // For "Hello" at 19 px, this is 5 × 19 × 0.8 = 76, plus 4, so 80 px unless the slide's edge is
  // nearer.
  const width = w ?? textWidth(text, sizePx, x, WIDE_LETTER);
  const height = h ?? textHeight(text, sizePx, lineHeight, width);
  brush.text({ x, y, w: width, h: height }, linesOf(text, run, { lineHeight, align: usual.align }));
}

type Panel = {
  width: number;
  height: number;
  inset: number;
  radiusPx?: number;
  anchor: "t" | "ctr";
  align?: "ctr";
  title: { sizePx: number; spaceAfterPx: number };
  body: { sizePx: number; lineHeight: number };
};
/**
 * Shared by `card` and `box`. The size comes from the block or from `look`; it doesn't grow with
 * the text.
 */
function panel({ brush, theme, props, x, y, w, h }: Drawing, look: Panel): void {
  const { align } = look;
  // Centred panels have no eyebrow, even if the deck sets one. They are also the only ones that
  // can have a dashed border.
  const [eyebrow, title, body] = [look.align ? "" : props.text("eyebrow"), props.text("title"), props.text("body")];
  const paragraphs = [
    ...(eyebrow ? linesOf(eyebrow.toUpperCase(), { sizePx: 10, bold: true, color: theme.accent }, { spaceAfterPx: 12 }) : []),
    ...linesOf(
      title,
      { sizePx: look.title.sizePx, bold: true, color: props.color("ink", BLACK) },
      { lineHeight: 1.3, spaceAfterPx: look.title.spaceAfterPx, align },
    ),
    ...(body
      ? linesOf(body, { sizePx: look.body.sizePx, color: props.color("ink", GRAY) }, { lineHeight: look.body.lineHeight, align })
      : []),
  ];
  brush.shape({
    x,
    y,
    w: w ?? look.width,
    h: h ?? look.height,
    radiusPx: look.radiusPx,
    fill: props.color("fill", WHITE),
    line: { color: props.color("stroke", RULE), widthPx: 1, dashed: Boolean(align) && props.values.dashed === true },
    paragraphs,
    inset: look.inset,
    anchor: look.anchor,
  });
}

/** Shows a placeholder for content that can't be exported. */
function placeholder(
  brush: Brush<Size>,
  box: { x: number; y: number; w: number; h: number },
  text: string,
  fill: string,
  radiusPx = 0,
) {
  // Each line of the text becomes a centred paragraph of its own.
  const paragraphs = linesOf(text, { sizePx: 14, color: GRAY }, { align: "ctr" });
  brush.shape({ ...box, radiusPx, fill, paragraphs, anchor: "ctr" });
}

/** The drawing function of each type of block. */
const BLOCKS: Partial<Record<string, (drawing: Drawing) => void>> = {
  title({ brush, theme, props, x, y, w, h }) {
    const text = props.text("text");
    const sizePx = props.number("fontSize", FONT_SIZES.title);
    const lineHeight = props.number("lineHeight", 1.08);
    const run = { sizePx, bold: props.isBold(900), color: props.color("color", theme.ink) };
    // Highlighting comes before splitting into lines, so a highlighted part that contains a line
    // break is still found.
    const runs = highlighted(text, props.text("highlight"), run, theme.accent);
    const width = w ?? textWidth(text, sizePx, x, WIDE_LETTER);
    const height = h ?? textHeight(text, sizePx, lineHeight, width);
    brush.text({ x, y, w: width, h: height }, paragraphsOf(runs, { lineHeight }));
  },
  subtitle: (drawing) => prose(drawing, { size: FONT_SIZES.subtitle, lineHeight: 1.5, weight: 500, color: MUTED }),
  text(drawing) {
    const { props } = drawing;
    // Without an alignment, the text's reading direction decides.
    const side = props.text("align") || (isRightToLeft(props.text("text")) ? "" : "left");
    // A value that `SIDES` doesn't know, such as "justify", leaves the alignment undefined, as for
    // right-to-left text.
    prose(drawing, { size: FONT_SIZES.text, lineHeight: 1.6, weight: 400, color: BLACK, align: SIDES[side] });
  },
  sectionLabel({ brush, theme, props, x, y, w }) {
    const text = props.text("text").toUpperCase();
    const sizePx = props.number("fontSize", FONT_SIZES.sectionLabel);
    // The text is already in upper case here, so the width is estimated for what is actually
    // drawn. The height is for one line: 12 px at the default size.
    const box = { x, y, w: w ?? textWidth(text, sizePx, x), h: Math.ceil(sizePx * 1.2) };
    brush.text(box, linesOf(text, { sizePx, bold: true, color: theme.accent }), false);
  },
  bulletList({ brush, theme, props, x, y, w = 850 }) {
    const [sizePx, lineHeight, spaceAfterPx] = props.text("treatment") === "compact" ? [18, 1.45, 8] : [19, 1.5, 10];
    const items = props
      .text("text")
      .split("\n")
      .map((item) => item.trim())
      .filter(Boolean);
    if (!items.length) return;
    // Adds up the items one by one, since each can wrap. Three short items in the default
    // treatment take 3 × (29 + 10) = 117 px.
    const h = items.reduce((sum, item) => sum + textHeight(item, sizePx, lineHeight, w - 18) + spaceAfterPx, 0);
    // All bullets are on the right if the first item reads from right to left.
    const isTurned = isRightToLeft(items.join("\n")) || undefined;
    const look = { lineHeight, spaceAfterPx, bullet: theme.accent, isTurned };
    brush.text({ x, y, w, h }, linesOf(items.join("\n"), { sizePx, color: theme.ink }, look));
  },
  card: (drawing) =>
    panel(drawing, {
      width: 280,
      height: 260,
      inset: 20,
      radiusPx: 2,
      anchor: "t",
      title: { sizePx: 18, spaceAfterPx: 12 },
      body: { sizePx: 15, lineHeight: 1.5 },
    }),
  box: (drawing) =>
    panel(drawing, {
      width: 220,
      height: 110,
      inset: 14,
      radiusPx: 2,
      anchor: "ctr",
      align: "ctr",
      title: { sizePx: 16, spaceAfterPx: 6 },
      body: { sizePx: 14, lineHeight: 1.45 },
    }),
  table({ brush, theme, props, x, y, w = 1056, h }) {
    const lines = props.text("text").split("\n");
    const cells = lines.filter((line) => line.trim()).map((line) => line.split("|").map((cell) => cell.trim()));
    // The 0 covers a text with only blank lines, where `Math.max()` would return -Infinity.
    const count = Math.max(0, ...cells.map(({ length }) => length));
    if (!count) return;
    // Fills short rows with empty cells, so that all rows have `count` columns: "a | b | c"
    // followed by "d" gives "d", "", "".
    const rows = cells.map((row) => [...row, ...Array<string>(count - row.length).fill("")]);
    const given = Array.isArray(props.values.colWidths)
      ? props.values.colWidths.map((width) => Math.max(0, numberOf(width) ?? 0))
      : [];
    const sum = given.reduce((all, width) => all + width, 0);
    // The given widths are relative: 200, 100, 100 become 0.5, 0.25, 0.25. If their number doesn't
    // match the columns or they add up to 0, which would mean dividing by zero, all columns are
    // equal.
    const colWidths =
      given.length === count && sum > 0 ? given.map((width) => width / sum) : Array<number>(count).fill(1 / count);
    const isTurned = isRightToLeft(props.text("text")) ?? false;
    // Not all programs support right-to-left tables, so reverse the columns instead.
    const inOrder = <One>(columns: One[]) => (isTurned ? columns.toReversed() : columns);
    brush.table({
      x,
      y,
      w,
      h: h ?? 40 * rows.length,
      rows: rows.map(inOrder),
      isTurned,
      colWidths: inOrder(colWidths),
      sizePx: props.number("fontSize", FONT_SIZES.table),
      headerFill: props.color("headerFill", theme.accent),
      headerInk: props.color("headerInk", WHITE),
      ink: props.color("ink", theme.ink),
      rule: props.color("rule", RULE),
    });
  },
  tonePill({ brush, props, x, y }) {
    const color = TONES[props.text("tone")] ?? GRAY;
    const text = props.text("text").toUpperCase();
    const sizePx = props.number("fontSize", FONT_SIZES.tonePill);
    // The radius is half of this height, so the ends are round. "NEW" at 11 px gives a height of
    // 24 and a width of 23 + 24 = 47.
    const h = sizePx + 13;
    brush.shape({
      x,
      y,
      w: Math.ceil(lengthOf(text, 0.68) * sizePx * 0.68) + 24,
      h,
      radiusPx: h / 2,
      fill: color,
      fillAlpha: 0.12,
      paragraphs: linesOf(text, { sizePx, bold: true, color }, { align: "ctr" }),
      anchor: "ctr",
      wrap: false,
    });
  },
  divider: ({ brush, props, x, y, w = 400, h = 2 }) =>
    brush.shape({ x, y, w, h, fill: props.color("color", BORDER), fillAlpha: props.number("opacity", 1) }),
  shape({ brush, props, x, y, w = 200, h = 200 }) {
    const kind = props.text("kind");
    brush.shape({
      x,
      y,
      w,
      h,
      geometry: ["ellipse", "diamond"].includes(kind) ? kind : undefined,
      radiusPx: props.number("radius", 0),
      fill: props.color("fill", undefined),
      fillAlpha: props.number("opacity", 1),
      line: { color: props.color("stroke", RULE), widthPx: props.number("strokeWidth", 0) },
    });
  },
  image({ brush, props, imageOf, x, y, w = 600, h = 675 }) {
    const box = { x, y, w, h };
    const image = imageOf(props.text("src"));
    if (!image) return placeholder(brush, box, "[Image not included]", "EFEFEF");
    // Values other than "fill" and "cover" act like "contain". For "cover", sides below 1 px count
    // as 1, which avoids dividing by zero.
    const fit = props.text("fit", "contain");
    if (fit === "fill") brush.picture(box, image);
    else if (fit === "cover") brush.picture(box, image, coverCrop(image, Math.max(1, w) / Math.max(1, h)));
    else brush.picture(containBox(image, box), image);
  },
  svg({ brush, props, x, y, w = 600, h = 337.5 }) {
    const box = { x, y, w, h };
    // The markup isn't drawn. It is only searched for the three gradient colours; if one is
    // missing, a placeholder appears.
    const markup = props.text("markup").toUpperCase();
    if (GRADIENT.every((color) => markup.includes(color))) brush.shape({ ...box, gradient: GRADIENT });
    else placeholder(brush, box, "[Graphic not included]", props.color("background", "EFEFEF"), 2);
  },
  arrow({ brush, props }) {
    // The ends come from the properties alone; the block's own position and size have no effect.
    const [x1, y1] = [props.number("x1", 200), props.number("y1", 400)];
    const [x2, y2] = [props.number("x2", 600), props.number("y2", 400)];
    const color = TONES[props.text("color")] ?? GRAY;
    const isDashed = props.values.dashed === true;
    const hasHead = props.values.head !== false;
    brush.line({ x1, y1, x2, y2, color, widthPx: props.number("width", 2), dashed: isDashed, head: hasHead });
    const label = props.text("label");
    if (!label) return;
    const w = textWidth(label, 12, 0);
    // Centred on the middle of the line, and above it. With the default ends, the middle is at
    // 400, 400, so the label spans 376 to 392 vertically.
    const box = { x: (x1 + x2 - w) / 2, y: (y1 + y2) / 2 - 24, w, h: 16 };
    brush.text(box, linesOf(label, { sizePx: 12, bold: true, color }, { align: "ctr" }), false);
  },
  logo({ brush, props, x, y }) {
    const scale = props.number("scale", 1);
    const sizePx = 24 * scale;
    const text = props.text("text", "Workspace");
    const w = textWidth(text, sizePx, x);
    const color = props.text("variant") === "dark" ? BLACK : WHITE;
    brush.text({ x, y, w, h: 1.3 * sizePx }, linesOf(text, { sizePx, bold: true, color }), false);
    if (props.values.accentDot === false) return;
    // The dot begins where the estimated text width ends, so it moves with that estimate.
    brush.shape({ x: x + w, y: y + 0.7 * sizePx, w: 6 * scale, h: 6 * scale, geometry: "ellipse", fill: TANGERINE });
  },
  brimlosMark({ brush, props, x, y }) {
    const [square, sizePx, gap] = props.text("size") === "small" ? [48, 40, 18] : [59, 49, 26];
    const line = { color: "FF4801", widthPx: (10 * square) / 86 };
    brush.shape({ x, y, w: square, h: square, geometry: "hexagon", line });
    const at = x + square + gap;
    // Centres the text on the hexagon's height. The small size has 1.2 × 40 = 48, equal to the
    // square, so the offset is 0.
    const box = { x: at, y: y + (square - 1.2 * sizePx) / 2, w: textWidth("brimlos", sizePx, at), h: 1.2 * sizePx };
    brush.text(box, linesOf("brimlos", { sizePx, color: "140400" }), false);
  },
};

/** Draws a block. Ignores unknown types. */
export function drawBlock<Image extends Size>(block: Block, tools: Tools<Image>): void {
  const { size, number } = readProperties(block, tools.colorOf);
  // `w` and `h` stay undefined if missing, which lets the default values in the drawing functions'
  // parameters apply.
  const place = { x: number("x", 0), y: number("y", 0), w: size("w"), h: size("h") };
  // The cast is safe: `brush` and `imageOf` belong together, so the image types match.
  BLOCKS[block.type]?.({ ...(tools as unknown as Tools<Size>), props: readProperties(block.props, tools.colorOf), ...place });
}
