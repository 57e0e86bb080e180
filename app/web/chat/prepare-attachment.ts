/** Prepares chosen and pasted files for sending. */
import { MAX_ATTACHMENT_BYTES, MAX_IMAGE_SOURCE_BYTES } from "../foundation/limits.ts";
import { detectMimeType } from "./attachment-types.ts";

/** Maximum width and height in pixels. A higher resolution costs time and doesn't help the model. */
const MAX_IMAGE_EDGE = 1_568;
const KEPT_TYPES = ["image/jpeg", "image/png", "image/webp"];

/** Formats a size: "512 B", "1.5 KB", "50.0 MB". */
export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kib = bytes / 1024;
  return kib < 1024 ? `${kib.toFixed(1)} KB` : `${(kib / 1024).toFixed(1)} MB`;
}

const TOO_LARGE = `Attachments must be ${formatByteSize(MAX_ATTACHMENT_BYTES)} or smaller.`;

/** Returns the size to which an image is scaled down. */
export function pictureSize(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, MAX_IMAGE_EDGE / Math.max(width, height));
  const side = (length: number) => Math.max(1, Math.round(length * scale));
  return { width: side(width), height: side(height) };
}

/** Converts an SVG image into a bitmap. Only an image element can render SVG. */
async function decodeDrawing(file: File): Promise<ImageBitmap> {
  const url = URL.createObjectURL(file);
  try {
    const image = new Image();
    image.src = url;
    await image.decode();
    // `createImageBitmap` returns an empty bitmap for SVG without a size.
    const { width, height } = pictureSize(image.naturalWidth || 300, image.naturalHeight || 150);
    const canvas = new OffscreenCanvas(width, height);
    canvas.getContext("2d")?.drawImage(image, 0, 0, width, height);
    return canvas.transferToImageBitmap();
  } finally {
    URL.revokeObjectURL(url);
  }
}

/** Scales down large images. Rejects with an error message for the person. */
export async function prepareAttachment(file: File): Promise<{ blob: Blob; mimeType: string }> {
  const mimeType = detectMimeType(file.name, file.type);
  if (!mimeType.startsWith("image/")) {
    if (file.size > MAX_ATTACHMENT_BYTES) throw new Error(TOO_LARGE);
    return { blob: file, mimeType };
  }
  if (file.size > MAX_IMAGE_SOURCE_BYTES) {
    throw new Error(`Images must be ${formatByteSize(MAX_IMAGE_SOURCE_BYTES)} or smaller before resizing.`);
  }
  const decoded = mimeType === "image/svg+xml" ? decodeDrawing(file) : createImageBitmap(file);
  const picture = await decoded.catch(() => {
    throw new Error("This picture can’t be read. Save it as JPEG or PNG, and attach that.");
  });
  try {
    const size = pictureSize(picture.width, picture.height);
    const kept = KEPT_TYPES.includes(file.type);
    if (kept && size.width === picture.width && size.height === picture.height) return { blob: file, mimeType: file.type };
    const canvas = document.createElement("canvas");
    Object.assign(canvas, size);
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Failed to get 2D canvas context.");
    const type = kept ? file.type : "image/jpeg";
    if (type === "image/jpeg") {
      // JPEG has no transparency: transparent areas would become black.
      context.fillStyle = "#fff";
      context.fillRect(0, 0, size.width, size.height);
    }
    context.imageSmoothingQuality = "high";
    context.drawImage(picture, 0, 0, size.width, size.height);
    const quality = type === "image/png" ? undefined : 0.85;
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
    if (!blob) throw new Error("Failed to encode image.");
    if (blob.size > MAX_ATTACHMENT_BYTES) throw new Error(TOO_LARGE);
    return { blob, mimeType: type };
  } finally {
    picture.close();
  }
}

type Pasted = { items: Iterable<Pick<DataTransferItem, "kind" | "type" | "getAsFile">>; getData?: (type: string) => string };

/** Returns the pasted files. Returns none if the clipboard also contains text, as for spreadsheet cells. */
export function filesFromClipboard(pasted: Pasted): File[] {
  const items = [...pasted.items];
  const files = items.flatMap((item) => (item.kind === "file" ? (item.getAsFile() ?? []) : []));
  const hasText = pasted.getData
    ? pasted.getData("text/plain").trim() !== ""
    : items.some(({ kind, type }) => kind === "string" && type === "text/plain");
  return hasText && files.every(({ type }) => type.startsWith("image/")) ? [] : files;
}
