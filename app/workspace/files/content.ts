import { isUtf8 } from "node:buffer";
import { createHash } from "node:crypto";
import { closeSync, fstatSync, open, read, type Stats } from "node:fs";

const LOOKED_AT_FOR_NUL = 8_000;

/** The text of a file, with its byte-order mark if it has one; null for anything but UTF-8. */
export function decodeText(bytes: Buffer): string | null {
  if (bytes.subarray(0, LOOKED_AT_FOR_NUL).includes(0) || !isUtf8(bytes)) return null;
  return bytes.toString("utf8");
}

/** Tells one content of a file from every other: the SHA-256 of its exact bytes. */
export const versionOf = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex");

/** Reads a file of at most `limit` bytes; null when it is larger or no plain file. Made for reading thousands in a row. */
export async function readSmall(file: string, limit: number): Promise<{ bytes: Buffer; info: Stats } | null> {
  const handle = await openFile(file);
  try {
    // Only opening and reading can wait for a disk. The rest is quicker than handing it to another thread.
    const info = fstatSync(handle);
    if (!info.isFile() || info.size > limit) return null;
    const bytes = Buffer.allocUnsafe(info.size);
    let length = 0;
    while (length < bytes.length) {
      const more = await readInto(handle, bytes, length);
      if (more === 0) break;
      length += more;
    }
    return { bytes: bytes.subarray(0, length), info };
  } finally {
    closeSync(handle);
  }
}

const openFile = (file: string) =>
  new Promise<number>((resolve, reject) => {
    open(file, (error, handle) => (error ? reject(error) : resolve(handle)));
  });

const readInto = (handle: number, bytes: Buffer, from: number) =>
  new Promise<number>((resolve, reject) => {
    read(handle, bytes, from, bytes.length - from, null, (error, count) => (error ? reject(error) : resolve(count)));
  });
