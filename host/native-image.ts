import { existsSync, readFileSync } from "node:fs";

/** A picture as PNG bytes; its size is read from them. */
export class NativeImage {
  readonly #png: Buffer;

  constructor(png: Buffer) {
    this.#png = png;
  }

  static fromPng(png: Buffer) {
    return new NativeImage(png);
  }

  isEmpty = () => this.#png.length === 0;
  toPNG = () => this.#png;
  getSize = () =>
    this.#png.length < 24 ? { width: 0, height: 0 } : { width: this.#png.readUInt32BE(16), height: this.#png.readUInt32BE(20) };
}

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),
  createFromPath: (path: string) =>
    new NativeImage(path.endsWith(".png") && existsSync(path) ? readFileSync(path) : Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) => new NativeImage(bytes),
  createFromDataURL: (url: string) => new NativeImage(Buffer.from(url.split(",")[1] ?? "", "base64")),
};
