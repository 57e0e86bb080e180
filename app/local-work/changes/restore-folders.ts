/** Folders are again as they were before the task, or as it left them. Only those in which people see nothing are ever removed. */
import { lstat, mkdir, readdir, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { failure, leadsIntoGit, makeFoldersFor, type Place, placeItem } from "../files/resolve-path.ts";
import { isFolderMark } from "./change.ts";
import type { FolderChange } from "./compare.ts";
import { type Failure, setMode } from "./restore-file.ts";
import { foldersAbove, isAside, isFolderRow, isMade, type TaskChanges } from "./task-changes.ts";

type Options = {
  isRedo: boolean;
  /** The rows that a person chose; null for all of them. */
  asked: readonly string[] | null;
  /** The files that are put back with them. */
  wanted: ReadonlySet<string>;
};

/** To be asked before the files are put back, since that makes folders too. */
export async function foldersFor(changes: TaskChanges, { isRedo, asked, wanted }: Options) {
  const { dir } = changes;
  const from = isRedo ? "undone" : "entries";
  const [then, now] = isRedo ? (["newMode", "mode"] as const) : (["mode", "newMode"] as const);
  const chosen = new Set(asked);
  const above = foldersAbove([...wanted, ...chosen]);
  const ours = [...changes.folders].filter(([path]) => !isAside(path) && (asked === null || chosen.has(path) || above.has(path)));
  const outerFirst = ours.sort(([a], [b]) => a.length - b.length);

  const toMake: { path: string; mode: number }[] = [];
  /** They can be made only once another folder has given up their names. */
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
    /** It was empty, and is gone again. */
    isRemoved: (path: string) => removed.has(changes.folders.get(path)!),

    /** Gives what became of those that a person sees as a change. */
    async make(): Promise<Map<string, Failure>> {
      const failures = new Map<string, Failure>();
      for (const { path } of toMake) failures.set(path, await makeFolder(dir, path));
      // Only now, since nothing can be made in a folder that is read-only.
      for (const { path, mode } of [...toMake].reverse()) {
        if (!failures.get(path)) failures.set(path, await setMode(dir, path, mode));
      }
      const rows = ours.filter(([, change]) => isFolderRow(change) && change[then] !== undefined);
      return new Map(rows.map(([path]) => [path, failures.get(path) ?? null]));
    },

    /** `isLast`: nothing is left to be put back after this. */
    async makeLate() {
      // Their paths may have changed since they were noted.
      for (const [path, change] of changes.folders) {
        if (late.has(change) && !(await makeFolder(dir, path))) await setMode(dir, path, change[then]!);
      }
    },

    async remove({ isLast = false } = {}) {
      if (isLast) for (const change of changes.folders.values()) if (isMade(change) && !removed.has(change)) toRemove.add(change);
      const gone = [...changes.folders].filter(([, change]) => toRemove.has(change));
      for (const [path, change] of gone.sort(([a], [b]) => b.length - a.length)) {
        const at = await placeOf(dir, path);
        if (!at?.exists) continue;
        // A Mac's own window leaves a note in each folder that it showed, also in an empty one.
        const left = await readdir(at.abs).catch(() => []);
        if (left.join() === ".DS_Store") await rm(join(at.abs, ".DS_Store"), { force: true }).catch(() => {});
        const isGone = await rmdir(at.abs).then(
          () => true,
          () => false,
        );
        // If a folder of this name appears again, it is another one.
        if (isGone) removed.add(change);
        if (isGone) toRemove.delete(change);
      }
    },
  };
}

async function placeOf(dir: string, path: string): Promise<Place | null> {
  const at = await placeItem(dir, path.split("/"));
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
