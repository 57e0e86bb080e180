/** Finds the new paths of project folders after the person has moved them. */
import { existsSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { isFolder, realFolder } from "../common/file-stats.ts";
import { folderKey, foldersOverlap, sameFolder } from "../common/folders.ts";

export type MovedFolder = { from: string; to: string };

/**
 * Returns the topmost folder that was moved. A parent counts as moved if its old path is gone and the folder below it kept its name.
 */
function topmostMovedFolder(from: string, to: string): MovedFolder {
  const parent = dirname(from);
  const isMoved = basename(from) === basename(to) && parent !== dirname(parent) && !existsSync(parent);
  return isMoved ? topmostMovedFolder(parent, dirname(to)) : { from, to };
}

/**
 * The person has said that the folder `from` is now at `to`. Returns this move, and those of the `known` folders that were moved with the
 * same parent. Omits folders that are still at their old path, and new paths that may be another project: known folders and symbolic links.
 */
export function findMovedFolders(from: string, to: string, known: readonly string[]): MovedFolder[] {
  const knownKeys = new Set(known.map(folderKey));
  const parent = topmostMovedFolder(from, to);
  const moved = new Map([[folderKey(from), { from, to }]]);
  for (const folder of known) {
    const isInside = foldersOverlap(folder, parent.from) && folderKey(folder).length >= folderKey(parent.from).length;
    if (!isInside || moved.has(folderKey(folder)) || existsSync(folder)) continue;
    const target = join(parent.to, relative(parent.from, folder));
    const isOther = knownKeys.has(folderKey(target)) || !sameFolder(realFolder(target), target);
    if (isFolder(target) && !isOther) moved.set(folderKey(folder), { from: folder, to: target });
  }
  return [...moved.values()];
}
