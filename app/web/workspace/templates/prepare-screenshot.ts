const SCREENSHOT_WIDTH = 1280;
const SCREENSHOT_HEIGHT = 720;
const SCREENSHOT_MAX_BYTES = 700 * 1024;
const QUALITIES = [0.86, 0.74, 0.62, 0.5];
const LAST_QUALITY = 0.42;

/** Returns the largest centered 16:9 area of an image. */
export function cropToWide(width: number, height: number) {
  const kept = { width: Math.min(width, (height * 16) / 9), height: Math.min(height, (width * 9) / 16) };
  return { ...kept, x: (width - kept.width) / 2, y: (height - kept.height) / 2 };
}

/** Encodes with the best quality below the size limit. Uses the lowest quality if none fits. */
export async function encodeSmall(encode: (quality: number) => Promise<Blob>): Promise<Blob> {
  for (const quality of QUALITIES) {
    const picture = await encode(quality);
    if (picture.size <= SCREENSHOT_MAX_BYTES) return picture;
  }
  return encode(LAST_QUALITY);
}

/** Converts the chosen image into the JPEG screenshot of a template. */
export async function prepareBlueprintScreenshot(file: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const image = await createImageBitmap(file);
  try {
    const canvas = new OffscreenCanvas(SCREENSHOT_WIDTH, SCREENSHOT_HEIGHT);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Failed to get 2D canvas context");
    const { x, y, width, height } = cropToWide(image.width, image.height);
    // JPEG has no transparency: transparent areas would become black.
    context.fillStyle = "#fff";
    context.fillRect(0, 0, SCREENSHOT_WIDTH, SCREENSHOT_HEIGHT);
    context.drawImage(image, x, y, width, height, 0, 0, SCREENSHOT_WIDTH, SCREENSHOT_HEIGHT);
    const picture = await encodeSmall((quality) => canvas.convertToBlob({ type: "image/jpeg", quality }));
    return new Uint8Array(await picture.arrayBuffer());
  } finally {
    image.close();
  }
}
