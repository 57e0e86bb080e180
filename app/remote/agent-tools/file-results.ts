/** Result types and errors of file operations, shared by the shell and SFTP implementations. */

import type { Result } from "../../bridge/records.ts";
import { decodeText, type Encoding, NUL_CHECK_BYTES } from "../../common/decode-text.ts";
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";

export const MAX_READ = 2_000_000;

export type TextFile = {
  text: string;
  bytes: Buffer;
  hash: string;
  /** Null if the encoding is unknown: writing the text back would change the file's bytes. */
  encoding: Encoding | null;
};
export type TextRead = Result<TextFile, { missing: true; binary: true }>;
export type Entry = { name: string; type: "file" | "dir" | "link" | "other"; size: number };
export type Listing = Result<{ entries: Entry[]; more: boolean }>;

/** Returns an error with the server's reason, without names of programs and temporary paths. */
export function refuseFor(what: string, said: string) {
  const reason = said.split("\n")[0]?.split(": ").at(-1)?.trim();
  return refuse(reason ? `${what}: ${reason}.` : `${what}.`);
}
export const missing = (file: string) => ({ ...refuse(`${file} does not exist.`), missing: true as const });
export const isFolderError = (file: string) => refuse(`${file} is a folder.`);
export const tooLongToRead = (file: string) =>
  refuse(`${file} is larger than 2 MB; read it in parts with remote_exec (head, sed -n).`);

export function asText(file: string, bytes: Buffer): TextRead {
  const read = decodeText(bytes);
  if (!read && bytes.subarray(0, NUL_CHECK_BYTES).includes(0)) return { ...refuse(`${file} is a binary file.`), binary: true };
  // Keep the byte-order mark: otherwise writing the text back would remove it.
  const text = read ? (read.bom ? "\uFEFF" : "") + read.text : bytes.toString();
  return { ok: true, text, bytes, hash: sha256(bytes), encoding: read?.encoding ?? null };
}

const MAX_WRITE = 5_000_000;
/** Maximum file size in bytes for a backup. */
export const MAX_BACKUP_BYTES = 25 * 1_024 * 1_024;

/** Precondition of a write: the file must have this hash, or not exist if null. Omitted: no check. */
type Expectation = { expect?: string | null };
export type WriteOptions = Expectation & {
  max?: number;
  /** Permissions of a new file. */
  mode?: string | null;
  owner?: string | null;
};
export type Written = Result<
  object,
  {
    /** The precondition failed: the file was changed. */
    conflict: true;
    /** The result is unknown, for example after a lost connection. */
    unknown: true;
  }
>;
export type BytesRead = Result<
  { bytes: Buffer; hash: string; mode: string | null; owner: string | null },
  { missing: true; tooLarge: true }
>;

export const conflict = (error: string) => ({ ...refuse(error), conflict: true as const });
export const changedSince = (file: string) => conflict(`${file} changed on the server since it was read.`);

/** Returns the bytes to write, or an error if there are too many. */
export function toWrite(content: string | Uint8Array, { max = MAX_WRITE }: WriteOptions) {
  const bytes = Buffer.from(content);
  return bytes.length > max ? refuse(`That is more than ${max / 1_000_000} MB.`) : { ok: true as const, bytes };
}

export const tooLargeToKeep = (file: string, size: number) => ({
  ...refuse(`${file} is ${Math.round(size / 1e6)} MB, more than the ${MAX_BACKUP_BYTES / 1e6} MB Velmo keeps a copy of.`),
  tooLarge: true as const,
});

/** Validate the server's output for permissions (octal) and owner (`uid:gid`). Null if invalid. */
export const readMode = (mode: unknown): string | null => (/^[0-7]{3,4}$/.test(String(mode)) ? String(mode) : null);
export const readOwner = (owner: unknown): string | null => (/^\d+:\d+$/.test(String(owner)) ? String(owner) : null);
