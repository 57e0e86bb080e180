import { isUtf8 } from "node:buffer";
import { decodeText, type Encoding, LOOKED_AT_FOR_NUL, lettersOf } from "../../common/decode-text.ts";
import { sha256 } from "../../common/sha256.ts";

/** Whether a file holds UTF-8 text, and nothing else. */
export const isText = (bytes: Buffer): boolean => !bytes.subarray(0, LOOKED_AT_FOR_NUL).includes(0) && isUtf8(bytes);

const WINDOWS_1252 = lettersOf(
  Uint8Array.from({ length: 256 }, (_, byte) => byte),
  "windows-1252",
);

/** A text in the bytes of an encoding; null where it would be read as another one. */
export function encodeText(text: string, encoding: Encoding): Buffer | null {
  if (encoding === "utf-8") return Buffer.from(text);
  const bytes =
    encoding === "windows-1252"
      ? Buffer.from(Array.from(text, (character) => WINDOWS_1252.indexOf(character)))
      : Buffer.from(text, "utf16le");
  if (encoding === "utf-16be") bytes.swap16();
  const read = decodeText(bytes);
  return read && (read.bom ? "\uFEFF" : "") + read.text === text ? bytes : null;
}

/** Tells one content of a file from every other: the SHA-256 of its exact bytes. */
export const versionOf = (content: string | Uint8Array): string => sha256(content);
