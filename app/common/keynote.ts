import { closeSync, openSync, readSync } from "node:fs";
import { isFile } from "./file-stats.ts";

const ZIP_SIGNATURE = "PK\x03\x04";

/**
 * Whether a file is a Keynote presentation, which is a ZIP archive with the extension of cryptographic keys. Returns false if the file can't be
 * read.
 */
export function isKeynote(file: string): boolean {
  if (!/\.key$/i.test(file) || !isFile(file)) return false;
  try {
    const handle = openSync(file, "r");
    try {
      const start = Buffer.alloc(ZIP_SIGNATURE.length);
      readSync(handle, start);
      return start.toString("latin1") === ZIP_SIGNATURE;
    } finally {
      closeSync(handle);
    }
  } catch {
    return false;
  }
}
