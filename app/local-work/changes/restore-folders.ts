/** Undoes and redoes the creation, removal and permissions of folders. Only folders that look empty to the person are removed. */
import { lstat, mkdir, readdir, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { failure, leadsIntoGit, makeFoldersFor, type ResolvedPath, resolveItem } from "../files/resolve-path.ts";
import { isFolderMark } from "./change.ts";
import type { FolderChange } from "./compare.ts";
import { type Failure, setMode } from "./restore-file.ts";
import { foldersAbove, isFolderRow, isMade, isTemporaryName, type TaskChanges } from "./task-changes.ts";

type Options = {
  isRedo: boolean;
  /** Paths that the person selected; null for all. */
  asked: readonly string[] | null;
  /** Files that are restored by the same undo. */
  wanted: ReadonlySet<string>;
};

/** Plans the work on folders. Call this before files are restored, since restoring files also creates folders. */
export async function foldersFor(changes: TaskChanges, { isRedo, asked, wanted }: Options) {
  const { dir } = changes;
  const from = isRedo ? "undone" : "entries";
  const [then, now] = isRedo ? (["newMode", "mode"] as const) : (["mode", "newMode"] as const);
  const chosen = new Set(asked);
  const above = foldersAbove([...wanted, ...chosen]);
  const ours = [...changes.folders].filter(
    ([path]) => !isTemporaryName(path) && (asked === null || chosen.has(path) || above.has(path)),
  );
  const outerFirst = ours.sort(([a], [b]) => a.length - b.length);

  const toMake: { path: string; mode: number }[] = [];
  /** Folders that can be created only after another folder has given up their name. */
  const late = new Set<FolderChange>();
  for (const [path, change] of outerFirst) {
    const mode = change[then];
    if (mode === undefined) continue;
    if ((await modeOf(dir, path)) === change[now]) toMake.push({ path, mode });
    else if (change[now] === undefined && isFolderMark(changes[from].get(path)?.after ?? null)) late.add(change);
  }
  const toRemove = new Set(ours.flatMap(([, change]) => (change[then] === undefined ? change : [])));
  const removed = new Set<FolderChange>();

  return {
    /** Whether an empty folder was removed. */
    isRemoved: (path: string) => removed.has(changes.folders.get(path)!),

    /** Creates folders and sets permissions. Returns the results for folders that the person sees as a change. */
    async make(): Promise<Map<string, Failure>> {
      const failures = new Map<string, Failure>();
      for (const { path } of toMake) failures.set(path, await makeFolder(dir, path));
      // Set permissions last: nothing can be created in a read-only folder.
      for (const { path, mode } of [...toMake].reverse()) {
        if (!failures.get(path)) failures.set(path, await setMode(dir, path, mode));
      }
      const rows = ours.filter(([, change]) => isFolderRow(change) && change[then] !== undefined);
      return new Map(rows.map(([path]) => [path, failures.get(path) ?? null]));
    },

    /** Creates the folders whose names were still taken before. */
    async makeLate() {
      // Paths may have changed since the folders were planned.
      for (const [path, change] of changes.folders) {
        if (late.has(change) && !(await makeFolder(dir, path))) await setMode(dir, path, change[then]!);
      }
    },

    /** Removes empty folders. `isLast`: nothing is left to be restored after this. */
    async remove({ isLast = false } = {}) {
      if (isLast) for (const change of changes.folders.values()) if (isMade(change) && !removed.has(change)) toRemove.add(change);
      const gone = [...changes.folders].filter(([, change]) => toRemove.has(change));
      for (const [path, change] of gone.sort(([a], [b]) => b.length - a.length)) {
        const at = await placeOf(dir, path);
        if (!at?.exists) continue;
        // Finder creates `.DS_Store` in each folder that it displays, also in empty ones.
        const left = await readdir(at.abs).catch(() => []);
        if (left.join() === ".DS_Store") await rm(join(at.abs, ".DS_Store"), { force: true }).catch(() => {});
        const isGone = await rmdir(at.abs).then(
          () => true,
          () => false,
        );
        // If a folder of this name appears again, it is another one, and must not be removed.
        if (isGone) removed.add(change);
        if (isGone) toRemove.delete(change);
      }
    },
  };
}

async function placeOf(dir: string, path: string): Promise<ResolvedPath | null> {
  const at = await resolveItem(dir, path.split("/"));
  return at.ok && !leadsIntoGit(at) ? at : null;
}

async function modeOf(dir: string, path: string): Promise<number | undefined> {
  const at = await placeOf(dir, path);
  const found = at?.exists ? await lstat(at.abs).catch(() => null) : null;
  return found?.isDirectory() ? found.mode & 0o777 : undefined;
}

async function makeFolder(dir: string, path: string): Promise<Failure> {
  if ((await modeOf(dir, path)) !== undefined) return null;
  await makeFoldersFor(dir, path.split("/"));
  const at = await placeOf(dir, path);
  if (!at) return { error: "Its folder is not there.", conflict: false };
  return mkdir(at.abs).then(
    () => null,
    (error) => ({ error: failure("It could not be put back", error), conflict: false }),
  );
}
