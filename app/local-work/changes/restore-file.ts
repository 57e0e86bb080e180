/** Restores the content, the permissions or the name of a single path. */
import { randomBytes } from "node:crypto";
import { chmod, lstat, rename, rmdir, symlink, utimes } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { replaceFile } from "../../common/atomic-write.ts";
import { codeOf, failure, leadsIntoGit, makeFoldersFor, type ResolvedPath, resolveItem } from "../files/resolve-path.ts";
import { type Change, type Content, hasContent, isMark, linkTarget } from "./change.ts";
import type { FileBackups } from "./file-backups.ts";

/** Null on success. */
export type Failure = { error: string; conflict: boolean } | null;

export const UNFINISHED = ".velmo-save-";
export const changedBy = (who: string) => `${who} changed this file after the task wrote it, so it was left as it is.`;
export const CHANGED: Failure = { error: changedBy("You"), conflict: true };
export const NO_COPY: Failure = {
  error: "Velmo keeps no copy of this kind of file. Look for it in the trash.",
  conflict: false,
};

type Wanted = Pick<Change, "before" | "after" | "mode" | "newMode" | "brought"> & {
  remove: (abs: string, content: Content) => Promise<void>;
  copies: FileBackups;
};

/**
 * Result for a path. `mode`: permissions before the restore; if nothing was there, those that the change had stored. `put`: content of a
 * restored backup, which is a new file on disk.
 */
export type Outcome = { failed: Failure; mode?: number; put?: Content | null };

/**
 * Restores the previous content of a path. Fails if the file isn't as the task left it. A missing file is restored, unless Git removed it.
 */
export async function setContent(
  dir: string,
  path: string,
  { before, after, mode = 0o644, newMode, brought, remove, copies }: Wanted,
): Promise<Outcome> {
  const [now] = await copies.statesOf(dir, [[path, { before, after }]]);
  const { content } = now!;
  if (hasContent(content, before, after)) {
    const isAsLeft = newMode !== undefined && now!.mode === newMode && newMode !== mode;
    return { failed: isAsLeft ? await setMode(dir, path, mode) : null, mode: newMode ?? now!.mode };
  }
  if ((content !== null || brought) && !hasContent(content, after, before)) return { failed: CHANGED };
  const lastMode = content === null ? newMode : now!.mode;
  // Preserve permissions that were changed since.
  const nextMode = newMode === undefined || lastMode === undefined || lastMode === newMode ? mode : lastMode;
  const link = linkTarget(before);
  const copy = await copies.read(before);
  if (isMark(before) && link === null && !copy) return { failed: NO_COPY };
  if (before !== null && content === null) await makeFoldersFor(dir, path.split("/"));
  const at = await resolveItem(dir, path.split("/"));
  const refused = placeProblem(at);
  if (refused || !at.ok) return { failed: refused };
  try {
    if (before === null) {
      await remove(at.abs, content!);
      return { failed: null, mode: lastMode };
    }
    if (content === null && at.exists) await rmdir(at.abs);
    if (link !== null) {
      if (content !== null) await remove(at.abs, content);
      await symlink(link, at.abs);
      return { failed: null, mode: lastMode };
    }
    await replaceFile(at.abs, typeof before === "string" ? Buffer.from(before) : await copy!.open(), {
      mode: nextMode,
      overwrite: false,
      temporary: join(dirname(at.abs), `.${basename(at.abs)}${UNFINISHED}${randomBytes(4).toString("hex")}`),
      // The new content is completely on disk by now, so a full disk can't cause a loss.
      async beforeMove(temporary) {
        await chmod(temporary, nextMode);
        if (copy) await utimes(temporary, copy.atime, copy.mtimeMs / 1_000);
        if (content !== null) await remove(at.abs, content);
      },
    });
    return { failed: null, mode: lastMode, ...(copy && { put: await copies.follow(before, dir, path) }) };
  } catch (error) {
    if (["EEXIST", "ENOTEMPTY"].includes(codeOf(error))) return { failed: CHANGED };
    return { failed: { error: failure("It could not be put back", error), conflict: false } };
  }
}

export async function setMode(dir: string, path: string, mode: number): Promise<Failure> {
  const at = await resolveItem(dir, path.split("/"));
  const refused = placeProblem(at);
  if (refused || !at.ok) return refused;
  return chmod(at.abs, mode).then(
    () => null,
    (error) => ({ error: failure("Its permissions could not be put back", error), conflict: false }),
  );
}

function placeProblem(at: Awaited<ReturnType<typeof resolveItem>>): Failure {
  if (!at.ok) return { error: at.error, conflict: false };
  return leadsIntoGit(at) ? { error: "Files inside .git are left alone: Git runs what is in them.", conflict: false } : null;
}

/** Renames a file or folder. Never replaces another item. */
export async function renameItem(dir: string, path: string, name: string): Promise<Failure> {
  await makeFoldersFor(dir, name.split("/"));
  const [at, target] = [await resolveItem(dir, path.split("/")), await resolveItem(dir, name.split("/"))];
  const refused = placeProblem(at) ?? placeProblem(target);
  if (refused) return refused;
  const [from, to] = [at as ResolvedPath, target as ResolvedPath];
  if (!from.exists) return { error: "It is not there any more.", conflict: true };
  try {
    // An emptied folder may still have this name.
    if (to.exists && (await lstat(to.abs)).isDirectory()) await rmdir(to.abs);
    else if (to.exists) return { error: `${name} is taken by another file.`, conflict: true };
    await rename(from.abs, to.abs);
    return null;
  } catch (error) {
    if (codeOf(error) === "ENOTEMPTY") return { error: `${name} is taken by another folder.`, conflict: true };
    return { error: failure(`It could not be named ${name} again`, error), conflict: false };
  }
}
