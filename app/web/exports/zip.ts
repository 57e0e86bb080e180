/** File in the archive. Text given in chunks is encoded and compressed chunk by chunk, so that the page stays responsive. */
export type ZipEntry = { name: string; data: string | Uint8Array | Iterable<string> };

const VERSION = 20;
const UTF8_NAMES = 0x0800;
/** 1 January 1980. A fixed date, so that the same content always creates the same file. */
const DATE = 0x0021;
const PIECE = 128 * 1024;
const LONGEST_TURN_MS = 12;

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  for (let bit = 0; bit < 8; bit++) byte = byte & 1 ? (byte >>> 1) ^ 0xedb88320 : byte >>> 1;
  return byte;
});

/** Returns the CRC-32 checksum. Pass the previous result as `before` to continue it. */
export function crc32(bytes: Uint8Array, before = 0): number {
  let crc = ~before;
  for (let at = 0; at < bytes.length; at++) crc = CRC_TABLE[(crc ^ bytes[at]!) & 0xff]! ^ (crc >>> 8);
  return ~crc >>> 0;
}

function* piecesOf(data: ZipEntry["data"]): Generator<Uint8Array> {
  if (data instanceof Uint8Array) {
    for (let at = 0; at < data.length; at += PIECE) yield data.subarray(at, at + PIECE);
    return;
  }
  const encoder = new TextEncoder();
  for (const text of typeof data === "string" ? [data] : data) {
    for (let from = 0, to = 0; from < text.length; from = to) {
      to = Math.min(from + PIECE, text.length);
      // Don't split a surrogate pair.
      if (to < text.length && /[\uD800-\uDBFF]/.test(text[to - 1]!)) to--;
      yield encoder.encode(text.slice(from, to));
    }
  }
}

/**
 * Returns a function for long computations that should be awaited often. It yields to the event loop if the last yield was more than 12 ms
 * ago, so that the page stays responsive.
 */
export function createYield(): () => Promise<void> | undefined {
  let begun = performance.now();
  return () => {
    if (performance.now() - begun < LONGEST_TURN_MS) return;
    return new Promise((resolve) => {
      // Unlike a repeated `setTimeout`, a message arrives without a delay of 4 ms.
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => {
        port1.close();
        begun = performance.now();
        resolve();
      };
      port2.postMessage(null);
    });
  };
}

/** Returns the stored content: deflated if that is smaller. */
async function pack(data: ZipEntry["data"], compress: boolean, pause: ReturnType<typeof createYield>) {
  const plain: Uint8Array[] = [];
  let crc = 0;
  const stream = compress ? new CompressionStream("deflate-raw") : null;
  const writer = stream?.writable.getWriter();
  const deflated = stream && new Response(stream.readable).bytes();
  for (const piece of piecesOf(data)) {
    plain.push(piece);
    crc = crc32(piece, crc);
    await writer?.write(piece as Uint8Array<ArrayBuffer>);
    await pause();
  }
  await writer?.close();
  const size = plain.reduce((sum, { length }) => sum + length, 0);
  const shorter = await deflated;
  if (shorter && shorter.length < size) return { method: 8, crc, size, stored: shorter.length, chunks: [shorter] };
  return { method: 0, crc, size, stored: size, chunks: plain };
}

/** Encodes little-endian numbers, given as [bytes, value]. */
function record(...fields: [2 | 4, number][]): Uint8Array {
  const bytes = new Uint8Array(fields.reduce((sum, [size]) => sum + size, 0));
  const view = new DataView(bytes.buffer);
  let at = 0;
  for (const [size, value] of fields) {
    if (size === 2) view.setUint16(at, value, true);
    else view.setUint32(at, value, true);
    at += size;
  }
  return bytes;
}

/** Builds the archive. Rejects if two entries have the same name. */
export async function buildZip(entries: readonly ZipEntry[], { compress = true } = {}): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  const names = new Set<string>();
  const pause = createYield();
  let offset = 0;
  const add = (...parts: Uint8Array[]) => {
    for (const part of parts) {
      chunks.push(part);
      offset += part.length;
    }
  };
  for (const { name, data } of entries) {
    if (names.has(name)) throw new Error(`Duplicate ZIP entry: ${name}`);
    names.add(name);
    const label = new TextEncoder().encode(name);
    const { method, crc, size, stored, chunks: content } = await pack(data, compress, pause);
    const common: [2 | 4, number][] = [
      [2, VERSION],
      [2, UTF8_NAMES],
      [2, method],
      [2, 0],
      [2, DATE],
      [4, crc],
      [4, stored],
      [4, size],
      [2, label.length],
      [2, 0],
    ];
    directory.push(record([4, 0x02014b50], [2, VERSION], ...common, [2, 0], [2, 0], [2, 0], [4, 0], [4, offset]), label);
    add(record([4, 0x04034b50], ...common), label, ...content);
  }
  const start = offset;
  add(...directory);
  const count = names.size;
  add(record([4, 0x06054b50], [2, 0], [2, 0], [2, count], [2, count], [4, offset - start], [4, start], [2, 0]));
  const archive = new Uint8Array(offset);
  let at = 0;
  for (const chunk of chunks) {
    archive.set(chunk, at);
    at += chunk.length;
  }
  return archive;
}
