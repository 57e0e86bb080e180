/*
 * Feeds hand-built headers to the size reader and compares the result as "width x height" text, or
 * null. The arrays hold just enough bytes to reach the size fields, so they are not complete
 * images.
 */
import { expect, test } from "vitest";
import { readImageSize } from "./image-size.ts";

const letters = (text: string) => [...text].map((letter) => letter.charCodeAt(0));
const padded = (bytes: number[], length: number) => [...bytes, ...Array(Math.max(0, length - bytes.length)).fill(0)];
/**
 * Exactly 24 bytes, the least the reader accepts, so cutting one gives null. The height is 7 * 256
 * + 161 = 1953.
 */
const PNG = [137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, ...letters("IHDR"), 0, 0, 32, 0, 0, 0, 7, 161];
/**
 * Height comes before width: 1 * 256 + 44 = 300, then 2 * 256 + 88 = 600.
 */
const FRAME = [0xff, 0xc2, 0, 8, 8, 1, 44, 2, 88, 3];
/**
 * The extra bytes start at offset 20, after the chunk's name and length.
 */
const webp = (chunk: string, ...rest: number[]) =>
  padded([...letters("RIFF"), 0, 0, 0, 0, ...letters("WEBP"), ...letters(chunk), 0, 0, 0, 0, ...rest], 30);

test.each<[string, number[], string | null]>([
  ["PNG", PNG, "8192x1953"],
  ["a truncated PNG", PNG.slice(0, 23), null],
  ["JPEG with a table and padding before its size", [0xff, 0xd8, 0xff, 0xc4, 0, 3, 9, 0xff, 0xff, ...FRAME.slice(1)], "600x300"],
  ["a JPEG whose image data starts before its size", [0xff, 0xd8, 0xff, 0xda, ...FRAME], null],
  ["a JPEG segment that runs past the end", [0xff, 0xd8, 0xff, 0xe0, 9, 9, 1, 1], null],
  ["only padding", [0xff, 0xd8, 0xff, 0xff, 0xff, 0xff], null],
  ["extended WebP", webp("VP8X", 0, 0, 0, 0, 9, 0, 0, 4, 1, 0), "10x261"],
  ["lossless WebP", webp("VP8L", 0x2f, 15, 0xc0, 1, 0), "16x8"],
  ["lossy WebP", webp("VP8 ", 0, 0, 0, 0x9d, 1, 0x2a, 16, 0x40, 8, 0), "16x8"],
  ["GIF", padded(letters("GIF89a"), 40), null],
])("%s", (_name, bytes, size) => {
  const found = readImageSize(new Uint8Array(bytes));
  expect(found && `${found.width}x${found.height}`).toBe(size);
});
