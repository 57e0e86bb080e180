/*
 * Reads a slide's theme and background, and draws the slide from back to front. `readTheme` comes
 * first, because its colours are the defaults for `groundOf` and for the blocks. `groundOf` only
 * returns the colours behind everything; `drawSlide` doesn't paint them, so its caller has to.
 * `drawSlide` then draws the background image and inset panel, followed by the blocks.
 */
import { type Block, containBox, coverCrop, drawBlock, readProperties, type Theme, type Tools } from "./blocks.ts";
import { SLIDE } from "./text.ts";

export type Slide = { background?: unknown; blocks?: Block[] };
type ColorOf = (text: string) => string | null;
/** The slide's background: one colour, or a gradient with a CSS angle. */
export type Ground = { colors: string[]; angle: number };

const FONTS: Partial<Record<string, string>> = {
  sans: "Inter",
  serif: "Georgia",
  mono: "Consolas",
  display: "Bodoni MT",
  humanist: "Gill Sans MT",
  slab: "Rockwell",
};
export function readTheme(theme: unknown, colorOf: ColorOf): Theme {
  const { color, text } = readProperties(theme, colorOf);
  return {
    surface: color("surface", "F5F1EB"),
    ink: color("ink", "2B0B05"),
    accent: color("accent", "FF5F2E"),
    font: FONTS[text("font")] ?? "Inter",
  };
}

/** The background of the whole slide. */
export function groundOf({ background }: Slide, { surface }: Theme, colorOf: ColorOf): Ground {
  const { values, number, color } = readProperties(background, colorOf);
  // The cover colours win over a gradient or colour that is also set.
  if (values.coverOrange) return { colors: ["FF5115", "FFC02C"], angle: 135 };
  const colors = (Array.isArray(values.gradient) ? values.gradient : []).map((one) => colorOf(String(one)));
  // Needs exactly two valid colours. With three, or one invalid, the single colour below applies.
  if (colors.length === 2 && colors.every((one) => one !== null)) return { colors, angle: number("gradientAngle", 135) };
  return { colors: [color("color", surface)], angle: 0 };
}

/** The `data:` URLs of all images on the slide. */
export const picturesOf = ({ background, blocks = [] }: Slide): string[] =>
  [{ type: "image", props: { src: readProperties(background, () => null).text("image") } }, ...blocks]
    .filter(({ type }) => type === "image")
    .map(({ props }) => readProperties(props, () => null).text("src"))
    .filter(Boolean);

/** Draws everything behind the blocks. */
export function drawBackground<Image extends { width: number; height: number }>(
  { background }: Slide,
  { brush, colorOf, imageOf }: Tools<Image>,
): void {
  const { values, text } = readProperties(background, colorOf);
  const whole = { x: 0, y: 0, w: SLIDE.width, h: SLIDE.height };
  const image = imageOf(text("image"));
  if (image) {
    // A 500 × 500 image becomes 675 × 675 at x = 262.5 and leaves the sides uncovered.
    if (text("imageFit") === "contain") brush.picture(containBox(image, whole), image);
    else brush.picture(whole, image, coverCrop(image, SLIDE.width / SLIDE.height));
    // Only drawn over an image, never over a plain background.
    const scrim = text("scrim");
    if (scrim === "dark") brush.shape({ ...whole, fill: "080A0E", fillAlpha: 0.5 });
    if (scrim === "light") brush.shape({ ...whole, fill: "FFFFFF", fillAlpha: 0.6 });
  }
  // Only an explicit `false` removes the panel, which otherwise leaves 16 px free on each side.
  if (values.inset === false) return;
  const line = { color: "F2E3D5", widthPx: 1 };
  brush.shape({ x: 16, y: 16, w: 1168, h: 643, radiusPx: 16, fill: "FFF9EF", line });
}
export function drawSlide<Image extends { width: number; height: number }>(slide: Slide, tools: Tools<Image>): void {
  // Must run before the blocks, or the panel would cover them.
  drawBackground(slide, tools);
  for (const block of slide.blocks ?? []) drawBlock(block, tools);
}
