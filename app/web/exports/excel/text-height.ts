import { linesIn } from "../../../common/cells/lines-in.ts";
import type { CellLook } from "./styles.ts";

/** The usual size of text in pixels, and how wide a column is for each letter that it counts. */
const USUAL_SIZE = 40 / 3;
const LETTER = 7;

let pen: OffscreenCanvasRenderingContext2D | null = null;

/** How high a text is in points, in a column that is so many letters wide. */
export function textHeight(text: string, { b, i, fs }: CellLook, width: number): number {
  const size = Number(fs) || USUAL_SIZE;
  pen ??= new OffscreenCanvas(1, 1).getContext("2d")!;
  pen.font = `${i ? "italic " : ""}${b ? "bold " : ""}${size}px Arial, "Liberation Sans", sans-serif`;
  const lines = linesIn(text, Math.max(LETTER, width * LETTER), (piece) => pen!.measureText(piece).width);
  return Math.ceil(lines * size * 1.25 * 0.75) + 4;
}
