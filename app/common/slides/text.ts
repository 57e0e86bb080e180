import { isRightToLeft } from "../direction.ts";

export type Run = { text: string; sizePx: number; bold?: boolean; color?: string; highlight?: string; font?: string };
export type Paragraph = {
  runs: Run[];
  /** As a multiple of the text's size. */
  lineHeight?: number;
  spaceAfterPx?: number;
  /** The bullet's colour, where there is one. */
  bullet?: string;
  align?: "l" | "ctr" | "r";
  /** Whether it reads from right to left, where its own words don't decide. */
  isTurned?: boolean;
};

export const SLIDE = { width: 1200, height: 675 };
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
/** The likely width of a text that begins at `x` and isn't broken before the slide's edge. One character takes `ems` of its size. */
export function textWidth(text: string, sizePx: number, x: number, ems = 0.6): number {
  const longest = Math.max(1, ...text.split("\n").map((line) => lengthOf(line, ems)));
  return Math.min(SLIDE.width - x, Math.ceil(longest * sizePx * ems) + 4);
}

/** How the rows of a table share its height: by what stands in them. */
export function rowHeights(rows: readonly string[][], widths: readonly number[], sizePx: number, height: number): number[] {
  const likely = rows.map(
    (row) => 20 + Math.max(...row.map((cell, at) => textHeight(cell || " ", sizePx, 1.35, (widths[at] ?? 0) - 28))),
  );
  const all = likely.reduce((sum, one) => sum + one, 0);
  return likely.map((one) => (one / all) * height);
}

/** A paragraph for each line. */
export const linesOf = (text: string, run: Omit<Run, "text">, paragraph: Omit<Paragraph, "runs"> = {}): Paragraph[] =>
  text.split("\n").map((line) => ({ ...paragraph, runs: [{ ...run, text: line }] }));

/** What is still to be decided stands out. */
export const withMarks = (run: Run): Run[] =>
  run.text
    .split(TO_BE_DECIDED)
    .map((text, at) => (at % 2 ? { ...run, text, bold: true, color: "7C2D12", highlight: "FDE68A" } : { ...run, text }))
    .filter(({ text }, _, all) => text || all.length === 1);

/** Where a paragraph begins: a text without a side of its own where its language does. */
export function sideOf({ runs, align, isTurned: given }: Paragraph): { align: Paragraph["align"]; isTurned: boolean } {
  const isTurned = given ?? isRightToLeft(runs.map(({ text }) => text).join("")) ?? false;
  return { align: align ?? (isTurned ? "r" : undefined), isTurned };
}
