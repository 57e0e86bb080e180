/** What the operations on a server's files answer, over a shell and over SFTP alike. */

import { isUtf8 } from "node:buffer";
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";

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

/** What could not be done, and why as the server's system puts it, without the programs and paths that only a script knows. */
export function refuseFor(what: string, said: string) {
  const reason = said.split("\n")[0]?.split(": ").at(-1)?.trim();
  return refuse(reason ? `${what}: ${reason}.` : `${what}.`);
}
export const missing = (file: string) => ({ ...refuse(`${file} does not exist.`), missing: true as const });
export const isFolderError = (file: string) => refuse(`${file} is a folder.`);
export const tooLongToRead = (file: string) =>
  refuse(`${file} is larger than 2 MB; read it in parts with remote_exec (head, sed -n).`);

export function asText(file: string, bytes: Buffer): TextRead {
  if (bytes.subarray(0, SNIFF).includes(0)) return { ...refuse(`${file} is a binary file.`), binary: true };
  // A byte-order mark stays: without it, the file would change when it is written back.
  const text = new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
  return { ok: true, text, hash: sha256(bytes), lossy: !isUtf8(bytes) };
}

const MAX_WRITE = 5_000_000;
/** The largest file of which a copy is kept. */
export const MAX_BACKUP_BYTES = 25 * 1_024 * 1_024;

/** What must still be true of a file for it to be changed: nothing is there (null), or exactly this content. */
type Expectation = { expect?: string | null };
export type WriteOptions = Expectation & {
  max?: number;
  /** For a file that isn't there yet. */
  mode?: string | null;
  owner?: string | null;
};
export type Written = Result<
  object,
  {
    /** The file isn't what was expected. */
    conflict: true;
    /** The server never said how it ended. */
    unknown: true;
  }
>;
export type BytesRead = Result<
  { bytes: Buffer; hash: string; mode: string | null; owner: string | null },
  { missing: true; tooLarge: true }
>;

export const conflict = (error: string) => ({ ...refuse(error), conflict: true as const });
export const changedSince = (file: string) => conflict(`${file} changed on the server since it was read.`);

/** The bytes to write, or why there are too many. */
export function toWrite(content: string | Uint8Array, { max = MAX_WRITE }: WriteOptions) {
  const bytes = Buffer.from(content);
  return bytes.length > max ? refuse(`That is more than ${max / 1_000_000} MB.`) : { ok: true as const, bytes };
}

export const tooLargeToKeep = (file: string, size: number) => ({
  ...refuse(`${file} is ${Math.round(size / 1e6)} MB, more than the ${MAX_BACKUP_BYTES / 1e6} MB Velmo keeps a copy of.`),
  tooLarge: true as const,
});

/** The permissions and the owner of a file, where they are what they should be. */
export const readMode = (mode: unknown): string | null => (/^[0-7]{3,4}$/.test(String(mode)) ? String(mode) : null);
export const readOwner = (owner: unknown): string | null => (/^\d+:\d+$/.test(String(owner)) ? String(owner) : null);
