/** Parses and builds the NUL-terminated records that the staging scripts print and read. Most contain a file name. */
import { isUtf8 } from "node:buffer";

/**
 * File names on a server are bytes. If they aren't valid UTF-8, each non-ASCII byte is mapped to an unpaired surrogate, from which
 * `bytesOf` restores it.
 */
const decodeName = (bytes: Buffer): string =>
  isUtf8(bytes)
    ? bytes.toString("utf8")
    : bytes.toString("latin1").replace(/[\x80-\xff]/g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)));
const HAS_BYTES = /(?<![\ud800-\udbff])[\udc80-\udcff]/;

export function recordsOf(bytes: Buffer): string[] {
  const records: string[] = [];
  for (let at = 0, end = bytes.indexOf(0); end >= 0; at = end + 1, end = bytes.indexOf(0, at)) {
    records.push(decodeName(bytes.subarray(at, end)));
  }
  return records;
}

export const bytesOf = (records: readonly string[]): Buffer =>
  Buffer.concat(records.map((record) => Buffer.from(`${record}\0`, HAS_BYTES.test(record) ? "latin1" : "utf8")));

/** Returns the rest of all records that begin with a word. */
export const recordsAfter = (records: readonly string[], word: string): string[] =>
  records.flatMap((record) => (record.startsWith(`${word} `) ? [record.slice(word.length + 1)] : []));
export const plainNames = (records: readonly string[]): string[] => records.map((name) => name.replace(/^\.\//, ""));
