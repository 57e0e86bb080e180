import { linesIn } from "../../../common/cells/lines-in.ts";
import type { CellLook } from "./styles.ts";

/** Default font size in px, and the column width in px per character. */
const USUAL_SIZE = 40 / 3;
const LETTER = 7;

let pen: OffscreenCanvasRenderingContext2D | null = null;

/** Returns the height of a wrapped text in points. `width` is the column width in characters. */
export function textHeight(text: string, { b, i, fs }: CellLook, width: number): number {
  const size = Number(fs) || USUAL_SIZE;
  pen ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  pen.font = `${i ? "italic " : ""}${b ? "bold " : ""}${size}px Arial, "Liberation Sans", sans-serif`;
  const lines = linesIn(text, Math.max(LETTER, width * LETTER), (piece) => pen!.measureText(piece).width);
  return Math.ceil(lines * size * 1.25 * 0.75) + 4;
}
