/*
 * Writes paragraphs and solid fills as DrawingML. A paragraph's runs are first split by their
 * marks, then written with their own font, size and colour.
 */
import { type Paragraph, type Run, sideOf, withMarks } from "../../../common/slides/text.ts";
import { escapeXml } from "../xml.ts";

const LARGEST_TEXT = 400_000;
const WIDEST_SPACING = 13_200_000;
const BULLET_EMU = 228_600;
/**
 * Colours are hex digits without `#`. An alpha of 0.85 is written as 85000; at 1 or more the
 * element is left out.
 */
export const solid = (color: string, alpha = 1) =>
  alpha < 1
    ? `<a:solidFill><a:srgbClr val="${color}"><a:alpha val="${Math.round(Math.max(0, alpha) * 100_000)}"/></a:srgbClr></a:solidFill>`
    : `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`;
/**
 * In 1/100 point at 0.8 point per px, the same scale as `emu`: 16 px give 1280.
 */
const sizeOf = (px: number) => Math.min(LARGEST_TEXT, Math.max(100, Math.round(px * 80)));

function runXml({ text, sizePx, bold, color, highlight, font }: Run): string {
  const face = escapeXml(font || "Inter");
  return `<a:r><a:rPr lang="en-US" sz="${sizeOf(sizePx)}"${bold ? ' b="1"' : ""} dirty="0">${color ? solid(color) : ""}${
    highlight ? `<a:highlight><a:srgbClr val="${highlight}"/></a:highlight>` : ""
  }<a:latin typeface="${face}"/><a:cs typeface="${face}"/></a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`;
}

export function paragraphXml(paragraph: Paragraph, font: string): string {
  const { runs, lineHeight, spaceAfterPx, bullet } = paragraph;
  const { align: side, isTurned } = sideOf(paragraph);
  const attributes = [
    bullet && ` marL="${BULLET_EMU}" indent="-${BULLET_EMU}"`,
    side && ` algn="${side}"`,
    isTurned && ' rtl="1"',
  ];
  // The schema requires this order. Line height is divided by 1.2 because the format counts in
  // single lines, not font sizes: 1.35 becomes 112500.
  const settings = [
    lineHeight &&
      `<a:lnSpc><a:spcPct val="${Math.min(WIDEST_SPACING, Math.max(0, Math.round((lineHeight / 1.2) * 100_000)))}"/></a:lnSpc>`,
    spaceAfterPx && `<a:spcAft><a:spcPts val="${Math.round(spaceAfterPx * 75)}"/></a:spcAft>`,
    bullet ? `<a:buClr><a:srgbClr val="${bullet}"/></a:buClr><a:buFont typeface="Arial"/><a:buChar char="•"/>` : "<a:buNone/>",
  ];
  const written = runs.flatMap((run) => withMarks({ ...run, font: run.font ?? font })).map(runXml);
  // The end mark gives an empty paragraph its height, here that of 16 px text.
  return `<a:p><a:pPr${attributes.filter(Boolean).join("")}>${settings.filter(Boolean).join("")}</a:pPr>${written.join("")}<a:endParaRPr lang="en-US" sz="${sizeOf(runs[0]?.sizePx ?? 16)}" dirty="0"/></a:p>`;
}
