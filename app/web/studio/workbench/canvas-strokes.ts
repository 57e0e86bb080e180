/** Storage and rendering of the strokes on a side panel canvas. */
import { localStore } from "../../foundation/storage.ts";
import { canvasStorageKey } from "./workbench.ts";

export const CANVAS_COLOURS = ["#1f1f1f", "#e5484d", "#f76b15", "#2f6fed", "#30a46c", "#8e4ec6"] as const;
export const CANVAS_SIZES = [2, 4, 8] as const;
/** Maximum number of stored points per canvas. Above it, the oldest strokes are deleted. */
export const CANVAS_POINT_LIMIT = 60_000;

export type CanvasStroke = {
  tool: "pen" | "highlighter" | "eraser";
  color: string;
  size: number;
  /** In CSS pixels, relative to the canvas. */
  points: [x: number, y: number][];
};

const isStroke = (value: unknown): value is CanvasStroke =>
  Array.isArray((value as CanvasStroke | null)?.points) && (value as CanvasStroke).points.every(Array.isArray);

export function readCanvasStrokes(tabId: string): CanvasStroke[] {
  const stored = localStore.read(canvasStorageKey(tabId));
  return Array.isArray(stored) ? stored.filter(isStroke) : [];
}

/** Stores the strokes. Above the point limit, the oldest strokes are removed, also from the given array. */
export function saveCanvasStrokes(tabId: string, strokes: CanvasStroke[]): void {
  let count = strokes.reduce((sum, { points }) => sum + points.length, 0);
  while (count > CANVAS_POINT_LIMIT && strokes.length > 1) count -= strokes.shift()!.points.length;
  localStore.set(canvasStorageKey(tabId), JSON.stringify(strokes));
}

/** Draws a stroke. The eraser makes pixels transparent. */
export function drawStroke(context: CanvasRenderingContext2D, { tool, color, size, points }: CanvasStroke): void {
  const [first, ...rest] = points;
  if (!first) return;
  context.save();
  context.globalCompositeOperation = tool === "eraser" ? "destination-out" : "source-over";
  context.globalAlpha = tool === "highlighter" ? 0.3 : 1;
  context.strokeStyle = color;
  context.fillStyle = color;
  context.lineWidth = tool === "pen" ? size : 4 * size;
  context.lineCap = "round";
  context.lineJoin = "round";
  context.beginPath();
  if (rest.length) {
    context.moveTo(...first);
    for (const point of rest) context.lineTo(...point);
    context.stroke();
  } else {
    context.arc(...first, context.lineWidth / 2, 0, 2 * Math.PI);
    context.fill();
  }
  context.restore();
}
