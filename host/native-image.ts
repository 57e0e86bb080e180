/*
 * Reads PNG files into memory and takes their size from the bytes; a path that doesn't exist or
 * doesn't end in ".png" gives an empty image instead of an error.
 */
import { existsSync, readFileSync } from "node:fs";

/** An image as PNG bytes, with the size from their header. */
export class NativeImage {
  readonly #png: Buffer;

  constructor(png: Buffer) {
    this.#png = png;
  }

  isEmpty = () => this.#png.length === 0;
  toPNG = () => this.#png;
  /**
   * Both numbers are big-endian and the height ends at byte 24, so shorter data counts as 0 by 0.
   */
  getSize = () =>
    this.#png.length < 24 ? { width: 0, height: 0 } : { width: this.#png.readUInt32BE(16), height: this.#png.readUInt32BE(20) };
}

export const nativeImage = {
  createFromPath: (path: string) =>
    new NativeImage(path.endsWith(".png") && existsSync(path) ? readFileSync(path) : Buffer.alloc(0)),
};
