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

/** Reads an image's size from its header. Returns null for unknown formats. */
export function sniffImageSize(bytes: Uint8Array): { width: number; height: number } | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const begins = (...start: number[]) => start.every((byte, at) => bytes[at] === byte);
  if (bytes.length >= 24 && begins(0x89, 0x50, 0x4e, 0x47)) return { width: view.getUint32(16), height: view.getUint32(20) };
  if (bytes.length >= 10 && begins(0x47, 0x49, 0x46)) return { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  for (const { marker, at } of segmentsOf(bytes)) {
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return { height: view.getUint16(at + 5), width: view.getUint16(at + 7) };
  }
  return null;
}

/** Yields the header segments of a JPEG; nothing for other formats. */
function* segmentsOf(bytes: Uint8Array) {
  if (bytes[0] !== 0xff || bytes[1] !== 0xd8) return;
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff; ) {
    const length = (bytes[at + 2]! << 8) | bytes[at + 3]!;
    yield { marker: bytes[at + 1]!, at, length };
    at += 2 + length;
  }
}

/** Returns whether a photo has an EXIF orientation other than upright. */
function isTurned(bytes: Uint8Array): boolean {
  const exif = [...segmentsOf(bytes)].find(
    ({ marker, at }) => marker === 0xe1 && bytes[at + 4] === 0x45 && bytes[at + 5] === 0x78,
  );
  if (!exif) return false;
  const start = exif.at + 10;
  const tiff = new DataView(bytes.buffer, bytes.byteOffset + start, Math.max(0, Math.min(exif.length - 8, bytes.length - start)));
  if (tiff.byteLength < 8) return false;
  const little = tiff.getUint16(0) === 0x4949;
  const list = tiff.getUint32(4, little);
  for (let entry = list + 2; entry + 12 <= tiff.byteLength; entry += 12) {
    if (tiff.getUint16(entry, little) === 0x0112) return tiff.getUint16(entry + 8, little) !== 1;
  }
  return false;
}

export const decodeBase64 = (text: string) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0));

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
  if (extension === "webp" || isTurned(bytes)) {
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
