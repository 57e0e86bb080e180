import { isRightToLeft } from "../direction.ts";
import { escapeXml } from "../xml.ts";

export type Run = { text: string; sizePx: number; bold?: boolean; color?: string; highlight?: string; font?: string };
export type Paragraph = {
  runs: Run[];
  /** As a multiple of the text's size. */
  lineHeight?: number;
  spaceAfterPx?: number;
  /** The bullet's colour, where there is one. */
  bullet?: string;
  align?: "l" | "ctr" | "r";
};

export const SLIDE = { width: 1200, height: 675 };
const LARGEST_TEXT = 400_000;
const BULLET_EMU = 228_600;
/** Marks a place that somebody still has to fill in. */
const TO_BE_DECIDED = /(\[TBD(?::[^\]]*)?\])/;
/** These are as wide as high. */
const WIDE =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6\u{1f000}-\u{1faff}\u{20000}-\u{3fffd}]/u;

/** How many usual characters are as wide as the line; one of them takes `ems` of the text's size. */
export function lengthOf(line: string, ems: number): number {
  let length = 0;
  for (const letter of line) length += WIDE.test(letter) ? 1 / ems : 1;
  return length;
}
/** The likely height of a text that is broken at `width`. */
export function textHeight(text: string, sizePx: number, lineHeight: number, width: number): number {
  const fitting = Math.max(1, Math.floor(width / (sizePx * 0.55)));
  const lines = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(lengthOf(line, 0.55) / fitting)), 0);
  return Math.ceil(lines * sizePx * lineHeight);
}
/** The likely width of a text that begins at `x` and isn't broken before the slide's edge. */
export function textWidth(text: string, sizePx: number, x: number): number {
  const longest = Math.max(1, ...text.split("\n").map((line) => lengthOf(line, 0.6)));
  return Math.min(SLIDE.width - x, Math.ceil(longest * sizePx * 0.6) + 4);
}

/** A paragraph for each line. */
export const linesOf = (text: string, run: Omit<Run, "text">, paragraph: Omit<Paragraph, "runs"> = {}): Paragraph[] =>
  text.split("\n").map((line) => ({ ...paragraph, runs: [{ ...run, text: line }] }));

export const solid = (color: string, alpha = 1) =>
  alpha < 1
    ? `<a:solidFill><a:srgbClr val="${color}"><a:alpha val="${Math.round(Math.max(0, alpha) * 100_000)}"/></a:srgbClr></a:solidFill>`
    : `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`;
const sizeOf = (px: number) => Math.min(LARGEST_TEXT, Math.max(100, Math.round(px * 80)));

function runXml({ text, sizePx, bold, color, highlight, font }: Run): string {
  const face = escapeXml(font || "Inter");
  return `<a:r><a:rPr lang="en-US" sz="${sizeOf(sizePx)}"${bold ? ' b="1"' : ""} dirty="0">${color ? solid(color) : ""}${
    highlight ? `<a:highlight><a:srgbClr val="${highlight}"/></a:highlight>` : ""
  }<a:latin typeface="${face}"/><a:cs typeface="${face}"/></a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`;
}

/** What is still to be decided stands out. */
const withMarks = (run: Run): Run[] =>
  run.text
    .split(TO_BE_DECIDED)
    .map((text, at) => (at % 2 ? { ...run, text, bold: true, color: "7C2D12", highlight: "FDE68A" } : { ...run, text }))
    .filter(({ text }, _, all) => text || all.length === 1);

export function paragraphXml({ runs, lineHeight, spaceAfterPx, bullet, align }: Paragraph, font: string): string {
  const isTurned = isRightToLeft(runs.map(({ text }) => text).join(""));
  const side = align ?? (isTurned ? "r" : undefined);
  const attributes = [
    bullet && ` marL="${BULLET_EMU}" indent="-${BULLET_EMU}"`,
    side && ` algn="${side}"`,
    isTurned && ' rtl="1"',
  ];
  const settings = [
    lineHeight && `<a:lnSpc><a:spcPct val="${Math.round((lineHeight / 1.2) * 100_000)}"/></a:lnSpc>`,
    spaceAfterPx && `<a:spcAft><a:spcPts val="${Math.round(spaceAfterPx * 75)}"/></a:spcAft>`,
    bullet ? `<a:buClr><a:srgbClr val="${bullet}"/></a:buClr><a:buFont typeface="Arial"/><a:buChar char="•"/>` : "<a:buNone/>",
  ];
  const written = runs.flatMap((run) => withMarks({ ...run, font: run.font ?? font })).map(runXml);
  return `<a:p><a:pPr${attributes.filter(Boolean).join("")}>${settings.filter(Boolean).join("")}</a:pPr>${written.join("")}<a:endParaRPr lang="en-US" sz="${sizeOf(runs[0]?.sizePx ?? 16)}" dirty="0"/></a:p>`;
}
