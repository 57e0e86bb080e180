import { decodeBase64 } from "../foundation/base64.ts";
import { jpegSegments, readJpegSize, readPngSize } from "../foundation/look/image-size.ts";

/** Image in a format that Office programs support. */
export type ImageAsset = {
  bytes: Uint8Array;
  extension: "png" | "jpeg" | "gif";
  contentType: string;
  width: number;
  height: number;
};
/** Converts an image to PNG. Returns null if it can't be decoded. */
export type Transcoder = (bytes: Uint8Array, contentType: string) => Promise<Uint8Array | null>;

/** Scale factor for rendered SVG images, because printing needs a higher resolution than the screen. */
const SHARPNESS = 2;

async function toPng(picture: ImageBitmap | HTMLImageElement, width: number, height: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")!.drawImage(picture, 0, 0, width, height);
  return new Uint8Array(await (await canvas.convertToBlob({ type: "image/png" })).arrayBuffer());
}

/** Applies the EXIF orientation of photos. */
export const transcodeToPng: Transcoder = async (bytes, contentType) => {
  try {
    const picture = await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: contentType }));
    try {
      return await toPng(picture, picture.width, picture.height);
    } finally {
      picture.close();
    }
  } catch {
    return null;
  }
};

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

function readGifSize(view: DataView) {
  if (view.byteLength < 10 || view.getUint32(0) !== 0x47494638) return null;
  return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
}

/** Reads an image's size from its header. Returns null for unknown formats. */
function sniffImageSize(bytes: Uint8Array): { width: number; height: number } | null {
  const view = viewOf(bytes);
  return readPngSize(view) ?? readJpegSize(view) ?? readGifSize(view);
}

/** Returns whether a photo has an EXIF orientation other than upright. */
function isTurned(view: DataView): boolean {
  const exif = [...jpegSegments(view)].find(
    ({ marker, at, length }) => marker === 0xe1 && length >= 16 && view.getUint32(at + 2) === 0x45786966,
  );
  if (!exif) return false;
  const tiff = new DataView(view.buffer, view.byteOffset + exif.at + 8, exif.length - 8);
  const little = tiff.getUint16(0) === 0x4949;
  const list = tiff.getUint32(4, little);
  for (let entry = list + 2; entry + 12 <= tiff.byteLength; entry += 12) {
    if (tiff.getUint16(entry, little) === 0x0112) return tiff.getUint16(entry + 8, little) !== 1;
  }
  return false;
}

/** Decodes an image from a data URL. Returns null for formats that Office programs don't support. */
export async function dataUrlImage(text: string, transcode: Transcoder): Promise<ImageAsset | null> {
  const address = text.replaceAll(/\s+/g, "");
  const [, kind] = /^data:image\/(png|jpe?g|gif|webp);base64,./i.exec(address) ?? [];
  if (!kind) return null;
  let extension = kind.toLowerCase().replace("jpg", "jpeg") as ImageAsset["extension"] | "webp";
  let bytes: Uint8Array | null;
  try {
    bytes = decodeBase64(address.slice(address.indexOf(",") + 1));
  } catch {
    return null;
  }
  if (extension === "webp" || isTurned(viewOf(bytes))) {
    bytes = await transcode(bytes, `image/${extension}`);
    extension = "png";
  }
  const size = bytes && sniffImageSize(bytes);
  return size?.width && size.height ? { bytes: bytes!, extension, contentType: `image/${extension}`, ...size } : null;
}

/** Parses a size in px or pt and returns px. Returns null for relative sizes. */
export function pixelsOf(size: string | null): number | null {
  const [, number, unit] = /^\s*([\d.]+)(px|pt)?\s*$/i.exec(size ?? "") ?? [];
  const pixels = Number(number) / (unit?.toLowerCase() === "pt" ? 0.75 : 1);
  return pixels > 0 ? pixels : null;
}

/** Parses an SVG image from a data URL. Returns null if it isn't one. */
export function readSvg(address: string): Element | null {
  const [, isBase64, data] = /^\s*data:image\/svg\+xml[^,]*?(;base64)?,(.*)$/is.exec(address) ?? [];
  if (!data) return null;
  try {
    const text = isBase64 ? new TextDecoder().decode(decodeBase64(data)) : decodeURIComponent(data);
    return new DOMParser().parseFromString(text, "image/svg+xml").documentElement;
  } catch {
    return null;
  }
}

/** Renders an SVG image as PNG. `room` is the width in px for images without their own size. Returns null if rendering fails. */
export async function drawSvg(drawing: Element, room: number): Promise<ImageAsset | null> {
  const copy = drawing.cloneNode(true) as Element;
  const [, , boxWidth = 2, boxHeight = 1] = (copy.getAttribute("viewBox") ?? "").match(/[-\d.]+/g)?.map(Number) ?? [];
  const [ownWidth, ownHeight] = ["width", "height"].map((name) => pixelsOf(copy.getAttribute(name)));
  const width = Math.ceil(ownWidth ?? (ownHeight ? (ownHeight * boxWidth) / boxHeight : room));
  const height = Math.ceil(ownHeight ?? (width * boxHeight) / boxWidth);
  const given = {
    xmlns: "http://www.w3.org/2000/svg",
    width,
    height,
    "font-family": copy.getAttribute("font-family") ?? "Arial",
  };
  for (const [name, value] of Object.entries(given)) copy.setAttribute(name, String(value));
  const picture = new Image();
  picture.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`;
  try {
    await picture.decode();
    const bytes = await toPng(picture, width * SHARPNESS, height * SHARPNESS);
    return { bytes, extension: "png", contentType: "image/png", width, height };
  } catch {
    return null;
  }
}
