import { randomBytes } from "node:crypto";
import { chmod, readFile, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Result } from "../../bridge/records.ts";
import { replaceFile } from "../../common/atomic-write.ts";
import { decodeText, type Encoding } from "../../common/decode-text.ts";
import { encodeText } from "../../common/encode-text.ts";
import { versionOf } from "./content.ts";
import {
  codeOf,
  failure,
  leadsIntoGit,
  makeFoldersFor,
  namesGit,
  type Refusal,
  type ResolvedPath,
  refuse,
  resolvePath,
  segmentsOf,
} from "./resolve-path.ts";

/** Maximum size in bytes of a file that the editor opens or saves. */
export const MAX_FILE_BYTES = 2 * 1024 * 1024;
const BYTE_ORDER_MARK = "\uFEFF";
const PERMISSIONS = 0o777;

const A_FOLDER = "That is a folder, not a file.";
const GONE = "This file is not there any more.";
const NOT_SAVED_IN_GIT = "Files inside .git are not saved from here: Git runs what is in them.";

export type TextFile = Result<
  { content: string; version: string; bom: boolean },
  { missing: true; tooLarge: true; binary: true; folder: true; conflict: true }
>;

/** Returns a text file with its version, which must be passed when the file is saved. */
export async function readTextFile(dir: string, rel: unknown): Promise<TextFile> {
  const at = await resolvePath(dir, rel);
  if (!at.ok) return at;
  const info = await stat(at.abs).catch(() => null);
  if (!info) return refuse(GONE, { missing: true });
  if (!info.isFile()) return refuse(A_FOLDER, { folder: true });
  if (info.size > MAX_FILE_BYTES) {
    return refuse("This file is larger than 2 MB, which is more than the editor opens.", { tooLarge: true });
  }
  try {
    const bytes = await readFile(at.abs);
    const read = decodeText(bytes);
    if (read === null) return refuse("This is not a text file.", { binary: true });
    return { ok: true, content: read.text, version: versionOf(bytes), bom: read.bom };
  } catch (error) {
    return refuse(`This file could not be read (${codeOf(error)}).`);
  }
}

/**
 * Saves a text, but only if the file still has the version that was edited. `baseVersion` null: the file must not exist yet, and its folder
 * is created if missing. An existing file keeps its encoding. The write is atomic. `onSave` gets the file's new content.
 */
export async function writeTextFile(
  dir: string,
  rel: unknown,
  content: unknown,
  baseVersion: string | null,
  { bom = false, mode: newMode = 0o644, onSave = (_content: Buffer) => {} } = {},
): Promise<Result<{ version: string }, { conflict: true }>> {
  if (typeof content !== "string") return refuse("Nothing to save.");
  if (namesGit(rel)) return refuse(NOT_SAVED_IN_GIT);
  let at = await resolvePath(dir, rel);
  if (!at.ok && at.missing) {
    if (baseVersion !== null) return REMOVED;
    await makeFoldersFor(dir, segmentsOf(String(rel)));
    at = await resolvePath(dir, rel);
    if (!at.ok && at.missing) return refuse(NO_FOLDER);
  }
  if (!at.ok) return refuse(at.error);
  if (leadsIntoGit(at)) return refuse(NOT_SAVED_IN_GIT);
  const base = await checkBase(at, baseVersion);
  if ("ok" in base) return base;
  const { mode, encoding } = base;
  const bytes = encodeText(bom ? BYTE_ORDER_MARK + content : content, encoding);
  if (bytes === null) return refuse(LACKS_A_CHARACTER);
  if (bytes.length > MAX_FILE_BYTES) return refuse("The file is larger than 2 MB, which is more than the editor saves.");

  let changed: Refusal | null = null;
  try {
    await replaceFile(at.abs, bytes, {
      mode: mode ?? newMode,
      temporary: join(dirname(at.abs), `.${basename(at.abs)}.velmo-save-${randomBytes(4).toString("hex")}`),
      overwrite: at.exists,
      async beforeMove(temporary) {
        if (mode === undefined) return;
        await chmod(temporary, mode);
        // Race condition: check again, because the agent may have written the same file since the first check.
        const now = await checkBase(at, baseVersion);
        if ("ok" in now) changed = now;
        if (changed) throw changed;
      },
    });
  } catch (error) {
    if (changed) return changed;
    if (!at.exists && codeOf(error) === "EEXIST") return refuse(APPEARED, { conflict: true });
    if (codeOf(error) === "ENOTDIR") return refuse(NO_FOLDER);
    return refuse(failure("The file could not be saved", error));
  }
  onSave(bytes);
  return { ok: true, version: versionOf(bytes) };
}

const LACKS_A_CHARACTER = "This file keeps its older encoding, which lacks a character that you typed. Take that out, then save.";
const REMOVED = refuse("This file was removed while you were editing it.", { conflict: true });
const NO_FOLDER = "Its folder can't be made again: something else may have its name now. Rename that, then save.";
const APPEARED = "A file with that name appeared in the meantime.";

type Base = { mode?: number; encoding: Encoding };
const NEW_FILE: Base = { encoding: "utf-8" };

/** Returns the permissions and the encoding of the file that will be replaced, or the reason why it may not be replaced. */
async function checkBase({ abs, exists }: ResolvedPath, baseVersion: string | null): Promise<Base | Refusal> {
  if (!exists) return baseVersion === null ? NEW_FILE : REMOVED;
  const info = await stat(abs).catch(() => null);
  if (!info) return REMOVED;
  if (!info.isFile()) return refuse(A_FOLDER, { conflict: true });
  if (baseVersion === null) return refuse(APPEARED, { conflict: true });
  try {
    const bytes = await readFile(abs);
    if (versionOf(bytes) === baseVersion) {
      return { mode: info.mode & PERMISSIONS, encoding: decodeText(bytes)?.encoding ?? "utf-8" };
    }
    return refuse("This file changed on disk since you opened it.", { conflict: true });
  } catch (error) {
    return refuse(`This file could not be read to check it (${codeOf(error)}).`);
  }
}
