import { randomBytes } from "node:crypto";
import { chmod, readFile, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Result } from "../../bridge/records.ts";
import { replaceFile } from "../../common/atomic-write.ts";
import { decodeText, versionOf } from "./content.ts";
import {
  codeOf,
  failure,
  leadsIntoGit,
  makeFoldersFor,
  namesGit,
  type Place,
  place,
  type Refusal,
  refuse,
  segmentsOf,
} from "./place.ts";

/** The largest file the editor opens, and the largest it saves. */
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

/** A text file with its version, which a save of it has to hand back. */
export async function readTextFile(dir: string, rel: unknown): Promise<TextFile> {
  const at = await place(dir, rel);
  if (!at.ok) return at;
  const info = await stat(at.abs).catch(() => null);
  if (!info) return refuse(GONE, { missing: true });
  if (!info.isFile()) return refuse(A_FOLDER, { folder: true });
  if (info.size > MAX_FILE_BYTES) {
    return refuse("This file is larger than 2 MB, which is more than the editor opens.", { tooLarge: true });
  }
  try {
    const bytes = await readFile(at.abs);
    const text = decodeText(bytes);
    if (text === null) return refuse("This is not a text file.", { binary: true });
    const bom = text.startsWith(BYTE_ORDER_MARK);
    return { ok: true, content: bom ? text.slice(1) : text, version: versionOf(bytes), bom };
  } catch (error) {
    return refuse(`This file could not be read (${codeOf(error)}).`);
  }
}

/**
 * Saves a text, but only over the version that was edited; `baseVersion` is null for a file that should not exist yet, whose
 * folder is made where it is missing. Whatever happens, the disk holds the old file or the new one, whole.
 */
export async function writeTextFile(
  dir: string,
  rel: unknown,
  content: unknown,
  baseVersion: string | null,
  { bom = false, mode: newMode = 0o644 } = {},
): Promise<Result<{ version: string }, { conflict: true }>> {
  if (typeof content !== "string") return refuse("Nothing to save.");
  if (namesGit(rel)) return refuse(NOT_SAVED_IN_GIT);
  const bytes = Buffer.from(bom ? BYTE_ORDER_MARK + content : content);
  if (bytes.length > MAX_FILE_BYTES) return refuse("The file is larger than 2 MB, which is more than the editor saves.");
  let at = await place(dir, rel);
  if (!at.ok && at.missing) {
    if (baseVersion !== null) return REMOVED;
    await makeFoldersFor(dir, segmentsOf(String(rel)));
    at = await place(dir, rel);
    if (!at.ok && at.missing) return refuse(NO_FOLDER);
  }
  if (!at.ok) return refuse(at.error);
  if (leadsIntoGit(at)) return refuse(NOT_SAVED_IN_GIT);
  const mode = await checkBase(at, baseVersion);
  if (typeof mode === "object") return mode;

  let changed: Refusal | null = null;
  try {
    await replaceFile(at.abs, bytes, {
      mode: mode ?? newMode,
      temporary: join(dirname(at.abs), `.${basename(at.abs)}.velmo-save-${randomBytes(4).toString("hex")}`),
      overwrite: at.exists,
      async beforeMove(temporary) {
        if (mode === undefined) return;
        await chmod(temporary, mode);
        // Writing took a moment, in which the agent may have written the same file.
        const now = await checkBase(at, baseVersion);
        if (typeof now === "object") changed = now;
        if (changed) throw changed;
      },
    });
  } catch (error) {
    if (changed) return changed;
    if (!at.exists && codeOf(error) === "EEXIST") return refuse(APPEARED, { conflict: true });
    if (codeOf(error) === "ENOTDIR") return refuse(NO_FOLDER);
    return refuse(failure("The file could not be saved", error));
  }
  return { ok: true, version: versionOf(bytes) };
}

const REMOVED = refuse("This file was removed while you were editing it.", { conflict: true });
const NO_FOLDER = "Its folder can't be made again: something else may have its name now. Rename that, then save.";
const APPEARED = "A file with that name appeared in the meantime.";

/** The permissions of the file about to be replaced, undefined when there is none; or why it may not be replaced. */
async function checkBase({ abs, exists }: Place, baseVersion: string | null): Promise<number | undefined | Refusal> {
  if (!exists) return baseVersion === null ? undefined : REMOVED;
  const info = await stat(abs).catch(() => null);
  if (!info) return REMOVED;
  if (!info.isFile()) return refuse(A_FOLDER, { conflict: true });
  if (baseVersion === null) return refuse(APPEARED, { conflict: true });
  try {
    if (versionOf(await readFile(abs)) === baseVersion) return info.mode & PERMISSIONS;
    return refuse("This file changed on disk since you opened it.", { conflict: true });
  } catch (error) {
    return refuse(`This file could not be read to check it (${codeOf(error)}).`);
  }
}
