import { normalizeColor } from "../colors.ts";
import { pixelsOf } from "../pictures.ts";

/** Formatting of a text run. Unset fields are inherited from the paragraph style. */
export type RunFormatting = {
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strike?: boolean;
  code?: boolean;
  link?: Link | null;
  color?: string | null;
  /** Background colour. */
  fill?: string | null;
  font?: string | null;
  halfPoints?: number | null;
  position?: "superscript" | "subscript";
};
/** Hyperlink. `id` is the relationship id, set when the link is first used. */
export type Link = { target: string; id?: string };

const BY_TAG: Partial<Record<string, RunFormatting>> = {
  b: { bold: true },
  strong: { bold: true },
  i: { italic: true },
  em: { italic: true },
  u: { underline: true },
  s: { strike: true },
  strike: { strike: true },
  del: { strike: true },
  code: { code: true },
  mark: { fill: "FFFF00" },
  sup: { position: "superscript" },
  sub: { position: "subscript" },
};
const FONT_SIZES = [10, 13, 16, 18, 24, 32, 48];
const NAMED_SIZES: Partial<Record<string, number>> = {
  "xx-small": 9,
  "x-small": 10,
  small: 13,
  medium: 16,
  large: 18,
  "x-large": 24,
  "xx-large": 32,
  "xxx-large": 48,
};
/** Generic font families and keywords, which don't name a font. */
const NO_FONT =
  /^(ui-[\w-]+|system-ui|sans-serif|serif|monospace|cursive|fantasy|math|emoji|-apple-system|blinkmacsystemfont|inherit|initial|unset|revert|revert-layer|.*\(.*)$/i;

/** Limits of Word: characters in a font name, and font size in half-points. */
const LONGEST_FONT = 31;
const LARGEST_TEXT = 3276;

/** Parses an element's `style` attribute. */
export function styleOf(element: Element): CSSStyleDeclaration {
  const { style } = document.createElement("span");
  style.cssText = element.getAttribute("style") ?? "";
  return style;
}

const halfPointsOf = (pixels: number | null | undefined) => (pixels ? Math.min(LARGEST_TEXT, Math.round(pixels * 1.5)) : null);
const fontOf = (families: string) =>
  families
    .split(",")
    .map((family) => family.replaceAll(/["']/g, "").trim())
    .find((family) => family && family.length <= LONGEST_FONT && !NO_FONT.test(family));

/** Returns the background colour. For a gradient, returns its first colour. */
export function backgroundOf(style: CSSStyleDeclaration): string | null {
  return (
    normalizeColor(style.backgroundColor) ?? normalizeColor(/(?:rgba?|hsla?)\([^)]*\)|#\w+/.exec(style.backgroundImage)?.[0])
  );
}

/** Returns the formatting of text inside an element. `outer` is the inherited formatting. */
export function inlineFormatting(element: Element, outer: RunFormatting): RunFormatting {
  const style = styleOf(element);
  const inner = { ...outer, ...BY_TAG[element.localName] };
  if (element.localName === "font") {
    inner.color = normalizeColor(element.getAttribute("color")) ?? inner.color;
    inner.font = fontOf(element.getAttribute("face") ?? "") ?? inner.font;
    inner.halfPoints = halfPointsOf(FONT_SIZES[Number(element.getAttribute("size")) - 1]) ?? inner.halfPoints;
  }
  const weight = style.fontWeight;
  if (/^bold/.test(weight) || Number(weight) >= 600) inner.bold = true;
  else if (weight === "normal" || Number(weight) > 0) inner.bold = false;
  if (style.fontStyle) inner.italic = style.fontStyle === "italic";
  if (style.textDecorationLine.includes("underline")) inner.underline = true;
  if (style.textDecorationLine.includes("line-through")) inner.strike = true;
  if (style.verticalAlign === "super") inner.position = "superscript";
  if (style.verticalAlign === "sub") inner.position = "subscript";
  inner.color = normalizeColor(style.color) ?? inner.color;
  inner.fill = backgroundOf(style) ?? inner.fill;
  inner.halfPoints =
    halfPointsOf(NAMED_SIZES[style.fontSize] ?? (/p[xt]$/.test(style.fontSize) ? pixelsOf(style.fontSize) : null)) ??
    inner.halfPoints;
  inner.font = fontOf(style.fontFamily) ?? inner.font;
  return inner;
}
