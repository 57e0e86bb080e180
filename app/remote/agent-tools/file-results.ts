/** What the operations on a server's files answer, over a shell and over SFTP alike. */
import { createHash } from "node:crypto";
import type { Result } from "../../bridge/records.ts";

export const MAX_READ = 2_000_000;
const SNIFF = 8_000;

export type TextRead = Result<
  {
    text: string;
    hash: string;
    /** The bytes are no valid UTF-8: writing the text back would change them. */
    lossy: boolean;
  },
  { missing: true; binary: true }
>;
export type Entry = { name: string; type: "file" | "dir" | "link" | "other"; size: number };
export type Listing = Result<{ entries: Entry[]; more: boolean }>;

export const refuse = (error: string) => ({ ok: false as const, error });
export const missing = (file: string) => ({ ...refuse(`${file} does not exist.`), missing: true as const });
export const isFolderError = (file: string) => refuse(`${file} is a folder.`);
export const tooLongToRead = (file: string) =>
  refuse(`${file} is larger than 2 MB; read it in parts with remote_exec (head, sed -n).`);

export const sha256 = (content: string | Uint8Array): string => createHash("sha256").update(content).digest("hex");

export function asText(file: string, bytes: Buffer): TextRead {
  if (bytes.subarray(0, SNIFF).includes(0)) return { ...refuse(`${file} is a binary file.`), binary: true };
  // A byte-order mark stays: without it, the file would change when it is written back.
  const text = new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
  return { ok: true, text, hash: sha256(bytes), lossy: !Buffer.from(text).equals(bytes) };
}
