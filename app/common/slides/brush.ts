import type { Paragraph } from "./text.ts";

export type Box = { x: number; y: number; w: number; h: number };
export type Shape = Box & {
  /** One of the program's own shapes. */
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
  /** The first one is the header. */
  rows: string[][];
  /** Whether cells without words stand as those of a text from right to left. */
  isTurned: boolean;
  /** As parts of the whole width. */
  colWidths: number[];
  sizePx: number;
  headerFill: string;
  headerInk: string;
  ink: string;
  rule: string;
};
/** What is cut off on each side, in hundred-thousandths. */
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
/** What slides are drawn with, each thing over those before it. */
export type Brush<Image> = {
  shape: (shape: Shape) => void;
  /** A text that takes as much height as it needs; without `wrap` also as much width. */
  text: (box: Box, paragraphs: Paragraph[], wrap?: boolean) => void;
  picture: (box: Box, image: Image, crop?: Crop) => void;
  line: (line: Line) => void;
  table: (table: Table) => void;
};
