import { isRightToLeft } from "../direction.ts";

export type Run = { text: string; sizePx: number; bold?: boolean; color?: string; highlight?: string; font?: string };
export type Paragraph = {
  runs: Run[];
  /** As a multiple of the text size. */
  lineHeight?: number;
  spaceAfterPx?: number;
  /** The colour of the paragraph's bullet, if it has one. */
  bullet?: string;
  align?: "l" | "ctr" | "r";
  /** Whether the paragraph reads from right to left. If undefined, its text decides. */
  isTurned?: boolean;
};

export const SLIDE = { width: 1200, height: 675 };
/** Matches placeholders that a person must still fill in. */
const TO_BE_DECIDED = /(\[TBD(?::[^\]]*)?\])/;
/** Matches full-width characters (CJK and emoji), which are as wide as they are high. */
const WIDE =
  /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6\u{1f000}-\u{1faff}\u{20000}-\u{3fffd}]/u;

/** The length of a line in average characters. An average character is `ems` times the text size wide. */
export function lengthOf(line: string, ems: number): number {
  let length = 0;
  for (const letter of line) length += WIDE.test(letter) ? 1 / ems : 1;
  return length;
}
/** The estimated height of a text that wraps at `width`. */
export function textHeight(text: string, sizePx: number, lineHeight: number, width: number): number {
  const fitting = Math.max(1, Math.floor(width / (sizePx * 0.55)));
  const lines = text.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(lengthOf(line, 0.55) / fitting)), 0);
  return Math.ceil(lines * sizePx * lineHeight);
}
/**
 * The estimated width of an unwrapped text that begins at `x`, limited by the slide's edge. An average character is `ems` times the text
 * size wide.
 */
export function textWidth(text: string, sizePx: number, x: number, ems = 0.6): number {
  const longest = Math.max(1, ...text.split("\n").map((line) => lengthOf(line, ems)));
  return Math.min(SLIDE.width - x, Math.ceil(longest * sizePx * ems) + 4);
}

/** Distributes a table's height to its rows by the estimated height of their content. */
export function rowHeights(rows: readonly string[][], widths: readonly number[], sizePx: number, height: number): number[] {
  const likely = rows.map(
    (row) => 20 + Math.max(...row.map((cell, at) => textHeight(cell || " ", sizePx, 1.35, (widths[at] ?? 0) - 28))),
  );
  const all = likely.reduce((sum, one) => sum + one, 0);
  return likely.map((one) => (one / all) * height);
}

/** One paragraph per line. */
export const linesOf = (text: string, run: Omit<Run, "text">, paragraph: Omit<Paragraph, "runs"> = {}): Paragraph[] =>
  text.split("\n").map((line) => ({ ...paragraph, runs: [{ ...run, text: line }] }));

/** Highlights [TBD] placeholders. */
export const withMarks = (run: Run): Run[] =>
  run.text
    .split(TO_BE_DECIDED)
    .map((text, at) => (at % 2 ? { ...run, text, bold: true, color: "7C2D12", highlight: "FDE68A" } : { ...run, text }))
    .filter(({ text }, _, all) => text || all.length === 1);

/** The alignment and reading direction of a paragraph. Without an alignment, the reading direction decides. */
export function sideOf({ runs, align, isTurned: given }: Paragraph): { align: Paragraph["align"]; isTurned: boolean } {
  const isTurned = given ?? isRightToLeft(runs.map(({ text }) => text).join("")) ?? false;
  return { align: align ?? (isTurned ? "r" : undefined), isTurned };
}
