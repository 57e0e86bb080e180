/** Reads an image's size from its header without decoding it. Returns null for formats other than PNG, JPEG and WebP. */
export function readImageSize(bytes: Uint8Array): { width: number; height: number } | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return readPngSize(view) ?? readJpegSize(view) ?? readWebpSize(view);
}

const textAt = (view: DataView, at: number) =>
  String.fromCharCode(...Array.from({ length: 4 }, (_, index) => view.getUint8(at + index)));

export function readPngSize(view: DataView) {
  if (view.byteLength < 24 || view.getUint32(0) !== 0x89504e47 || view.getUint32(4) !== 0x0d0a1a0a) return null;
  return { width: view.getUint32(16), height: view.getUint32(20) };
}

/** JPEG start-of-frame markers, which contain the size. The excluded values in this range mark tables. */
const isFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);

/** Yields the header segments of a JPEG, and nothing for other formats. `at` is the position of the segment's length, after the marker. */
export function* jpegSegments(view: DataView) {
  const end = view.byteLength;
  if (end < 4 || view.getUint16(0) !== 0xffd8) return;
  let at = 2;
  while (at + 4 <= end) {
    if (view.getUint8(at) !== 0xff) return;
    while (at < end && view.getUint8(at) === 0xff) at++;
    if (at >= end) return;
    const marker = view.getUint8(at++);
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue;
    if (marker === 0 || marker === 0xd9 || marker === 0xda || at + 2 > end) return;
    const length = view.getUint16(at);
    if (length < 2 || at + length > end) return;
    yield { marker, at, length };
    at += length;
  }
}

export function readJpegSize(view: DataView) {
  const frame = [...jpegSegments(view)].find(({ marker }) => isFrame(marker));
  return frame && frame.length >= 7 ? { width: view.getUint16(frame.at + 5), height: view.getUint16(frame.at + 3) } : null;
}

function readWebpSize(view: DataView) {
  if (view.byteLength < 25 || textAt(view, 0) !== "RIFF" || textAt(view, 8) !== "WEBP") return null;
  const byte = (at: number) => view.getUint8(at);
  const chunk = textAt(view, 12);
  if (chunk === "VP8L" && byte(20) === 0x2f) {
    return {
      width: 1 + byte(21) + (byte(22) & 0x3f) * 256,
      height: 1 + (byte(22) >> 6) + byte(23) * 4 + (byte(24) & 0x0f) * 1024,
    };
  }
  if (view.byteLength < 30) return null;
  const three = (at: number) => view.getUint16(at, true) + byte(at + 2) * 65_536;
  if (chunk === "VP8X") return { width: 1 + three(24), height: 1 + three(27) };
  if (chunk === "VP8 " && byte(23) === 0x9d && byte(24) === 0x01 && byte(25) === 0x2a) {
    return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
  }
  return null;
}
