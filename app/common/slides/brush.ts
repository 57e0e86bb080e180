import type { Paragraph } from "./text.ts";

export type Box = { x: number; y: number; w: number; h: number };
export type Shape = Box & {
  /** The name of a preset shape of the presentation format. */
  geometry?: string;
  radiusPx?: number;
  fill?: string;
  fillAlpha?: number;
  gradient?: string[];
  line?: { color: string; widthPx: number; dashed?: boolean };
  paragraphs?: Paragraph[];
  inset?: number;
  anchor?: "t" | "ctr";
  wrap?: boolean;
  autoFit?: boolean;
  textBox?: boolean;
};
export type Table = Box & {
  /** The first row is the header. */
  rows: string[][];
  /** The reading direction of cells without letters: true for right to left. */
  isTurned: boolean;
  /** As fractions of the total width. */
  colWidths: number[];
  sizePx: number;
  headerFill: string;
  headerInk: string;
  ink: string;
  rule: string;
};
/** How much is cropped from each side, in 1/100,000 of the image's size. */
export type Crop = { l: number; t: number; r: number; b: number };
export type Line = {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  color: string;
  widthPx: number;
  dashed?: boolean;
  head?: boolean;
};
/** The drawing operations for slides. Later elements cover earlier ones. */
export type Brush<Image> = {
  shape: (shape: Shape) => void;
  /** Draws a text with its natural height. Without `wrap`, also with its natural width. */
  text: (box: Box, paragraphs: Paragraph[], wrap?: boolean) => void;
  picture: (box: Box, image: Image, crop?: Crop) => void;
  line: (line: Line) => void;
  table: (table: Table) => void;
};
