/*
 * Checks the crop arithmetic and the choice of JPEG quality with plain numbers and a fake encoder.
 */
import { expect, test } from "vitest";
import { cropToWide, encodeSmall } from "./prepare-screenshot.ts";

test("an image is cropped to the largest centered 16:9 area", () => {
  // The full height is kept: 1000 × 16/9 ≈ 1777.78, and half of the remaining width is 611.1.
  expect(cropToWide(3000, 1000)).toMatchObject({
    height: 1000,
    y: 0,
    width: expect.closeTo(1777.78, 1),
    x: expect.closeTo(611.1, 1),
  });
  expect(cropToWide(1000, 3000)).toMatchObject({ width: 1000, x: 0, height: 562.5, y: 1218.75 });
  expect(cropToWide(320, 180)).toEqual({ width: 320, height: 180, x: 0, y: 0 });
});

test("the first JPEG quality below the size limit is used, otherwise the last", async () => {
  // The fake blob carries its quality, which shows the attempt that was returned.
  const sized = (bytes: (quality: number) => number) => async (quality: number) =>
    ({ size: bytes(quality), quality }) as unknown as Blob;
  expect(await encodeSmall(sized((quality) => (quality > 0.8 ? 800 : 650) * 1024))).toMatchObject({ quality: 0.74 });
  // Each quality gives 900 KiB, so the last one is returned although it is too large.
  expect(await encodeSmall(sized(() => 900 * 1024))).toMatchObject({ quality: 0.42 });
});
