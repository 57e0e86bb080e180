import { inflateSync } from "node:zlib";

/** Pixels of a screenshot. `size`: bytes per pixel. */
export type Picture = { width: number; height: number; size: 3 | 4; pixels: Buffer };

/** Difference of a colour channel that is visible, and a number of pixels that a blinking caret doesn't reach. */
const VISIBLY_OTHER = 20;
const A_FEW_PIXELS = 60;
const TILE = 32;

/** Decodes a screenshot in PNG format. Returns null if there is none, such as the empty image of a window that was never drawn. */
export function readPicture(png: Buffer): Picture | null {
  if (png.length < 40 || png.toString("latin1", 1, 4) !== "PNG") return null;
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)];
  const [depth, colors, , , interlaced] = png.subarray(24, 29);
  if (depth !== 8 || (colors !== 2 && colors !== 6) || interlaced) return null;
  const size = colors === 6 ? 4 : 3;
  const parts: Buffer[] = [];
  for (let at = 8; at + 12 <= png.length; at += 12 + png.readUInt32BE(at)) {
    if (png.toString("latin1", at + 4, at + 8) === "IDAT") parts.push(png.subarray(at + 8, at + 8 + png.readUInt32BE(at)));
  }
  const lines = inflateSync(Buffer.concat(parts));
  const line = width * size;
  const pixels = Buffer.alloc(line * height);
  for (let row = 0; row < height; row++) {
    const filter = lines[row * (line + 1)];
    const from = row * (line + 1) + 1;
    const to = row * line;
    for (let at = 0; at < line; at++) {
      const left = at >= size ? pixels[to + at - size]! : 0;
      const up = row ? pixels[to + at - line]! : 0;
      const corner = row && at >= size ? pixels[to + at - line - size]! : 0;
      let guess = 0;
      if (filter === 1) guess = left;
      else if (filter === 2) guess = up;
      else if (filter === 3) guess = (left + up) >> 1;
      else if (filter === 4) guess = nearest(left, up, corner);
      pixels[to + at] = lines[from + at]! + guess;
    }
  }
  return { width, height, size, pixels };
}

function nearest(left: number, up: number, corner: number): number {
  const guess = left + up - corner;
  const [toLeft, toUp, toCorner] = [Math.abs(guess - left), Math.abs(guess - up), Math.abs(guess - corner)];
  return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner;
}

const isOther = (one: Buffer, at: number, other: Buffer, there: number) =>
  Math.abs(one[at]! - other[there]!) > VISIBLY_OTHER ||
  Math.abs(one[at + 1]! - other[there + 1]!) > VISIBLY_OTHER ||
  Math.abs(one[at + 2]! - other[there + 2]!) > VISIBLY_OTHER;

/** Whether the image consists of a single colour. */
export function isPlain({ pixels, size }: Picture): boolean {
  let others = 0;
  for (let at = size; at < pixels.length; at += size) {
    if (isOther(pixels, at, pixels, 0) && ++others > A_FEW_PIXELS) return false;
  }
  return true;
}

/** Returns the indexes of the tiles that differ between two screenshots. */
export function changedParts(before: Picture, after: Picture): Set<number> {
  const { width, height, size } = before;
  const across = Math.ceil(width / TILE);
  if (after.width !== width || after.height !== height || after.size !== size) return new Set([-1]);
  const counts = new Map<number, number>();
  for (let at = 0, pixel = 0; at < before.pixels.length; at += size, pixel++) {
    if (!isOther(before.pixels, at, after.pixels, at)) continue;
    const part = Math.floor(Math.floor(pixel / width) / TILE) * across + Math.floor((pixel % width) / TILE);
    counts.set(part, (counts.get(part) ?? 0) + 1);
  }
  // A blinking caret doesn't count as a change.
  return new Set([...counts].filter(([, count]) => count > A_FEW_PIXELS / 2).map(([part]) => part));
}
