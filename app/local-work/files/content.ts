import { isUtf8 } from "node:buffer";
import { sha256 } from "../../common/sha256.ts";

/** A NUL in so many bytes at its beginning tells that a file is no text. */
export const LOOKED_AT_FOR_NUL = 8_000;

/** Whether a file holds UTF-8 text, and nothing else. */
export const isText = (bytes: Buffer): boolean => !bytes.subarray(0, LOOKED_AT_FOR_NUL).includes(0) && isUtf8(bytes);

/** The text of a file, with its byte-order mark if it has one; null for anything but UTF-8. */
export const decodeText = (bytes: Buffer): string | null => (isText(bytes) ? bytes.toString("utf8") : null);

/** Tells one content of a file from every other: the SHA-256 of its exact bytes. */
export const versionOf = (content: string | Uint8Array): string => sha256(content);
