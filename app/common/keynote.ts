import { isFile, readStart } from "./file-stats.ts";

const ZIP_SIGNATURE = "PK\x03\x04";

/**
 * Whether a file is a Keynote presentation, which is a ZIP archive with the extension of cryptographic keys. Returns false if the file can't be
 * read.
 */
export const isKeynote = (file: string): boolean =>
  /\.key$/i.test(file) && isFile(file) && readStart(file, ZIP_SIGNATURE.length)?.toString("latin1") === ZIP_SIGNATURE;
