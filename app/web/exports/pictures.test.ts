/*
 * Checks that small hand-built images keep their size when decoded from a data URL, and that a
 * turned photo goes through the converter instead.
 */
import { expect, test } from "vitest";
import { dataUrlImage } from "./pictures.ts";

const letters = (text: string) => [...text].map((letter) => letter.charCodeAt(0));
const START = [0xff, 0xd8];
const PADDING = [0xff, 0xff];
/** A frame of 600 × 300 pixels. */
const FRAME = [0xff, 0xc0, 0, 8, 8, 1, 44, 2, 88, 3];
/**
 * EXIF segment with one little-endian entry, the orientation. Its length of 34 covers the 2 length
 * bytes, 6 of signature, 8 of TIFF header and 18 of entry list.
 */
const exif = (orientation: number) => [
  ...[0xff, 0xe1, 0, 34, ...letters("Exif"), 0, 0, ...letters("II"), 42, 0, 8, 0, 0, 0],
  ...[1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, orientation, 0, 0, 0, 0, 0, 0, 0],
];
const GIF = [...letters("GIF89a"), 88, 2, 44, 1];

test.each<[string, string, number[], string]>([
  ["a photo with padding bytes", "jpeg", [...START, ...PADDING, ...FRAME], "jpeg 600x300"],
  ["an upright photo", "jpeg", [...START, ...exif(1), ...FRAME], "jpeg 600x300"],
  [
    "a photo that must be turned, with padding bytes",
    "jpeg",
    [...START, ...PADDING, ...exif(6), ...FRAME],
    "png from image/jpeg",
  ],
  ["GIF", "gif", GIF, "gif 600x300"],
])("%s", async (_name, kind, bytes, expected) => {
  // Stays empty unless the converter runs, which decides whether size or source type is compared.
  let converted = "";
  const found = await dataUrlImage(`data:image/${kind};base64,${btoa(String.fromCharCode(...bytes))}`, async (_bytes, type) => {
    converted = type;
    return new Uint8Array(GIF);
  });
  expect(`${found?.extension} ${converted ? `from ${converted}` : `${found?.width}x${found?.height}`}`).toBe(expected);
});
