/** Events in a folder, and how they update a task's changes. */

import { isFolderMark, sameContent } from "./change.ts";
import type { Difference, FolderChange, FolderRename } from "./compare.ts";
import { contentOf, type FolderSnapshot, isKnown } from "./folder-snapshot.ts";
import { updateBeforeAdding } from "./inactive-changes.ts";
import {
  addDifferences,
  addFolderChange,
  addMovedFolder,
  foldersAbove,
  forgetMove,
  isMade,
  type TaskChanges,
} from "./task-changes.ts";

/** An event in a folder. `kind`: a file changed, a folder was created, removed or got other permissions, or a folder was moved. */
export type FolderEvent = Difference &
  FolderChange & { kind: "file" | "folder" | "moved"; isNewFolder?: boolean; unseenAt: number; seenBy: number };

/** An event that a task caused, or may have caused. */
export type TaskEvent = FolderEvent & {
  shared: boolean;
  /** Id of another task that may have caused the event. */
  by?: string;
  whileRunning?: boolean;
};

export function applyFolderEvents(changes: TaskChanges, happenings: readonly TaskEvent[], seen: FolderSnapshot) {
  const lostFolders = movesWithoutFolder(changes, happenings, seen);
  for (const { to } of lostFolders) changes.entries.delete(to);
  const written = happenings.filter(({ kind }) => kind === "file");
  updateBeforeAdding(changes, written, seen);
  for (const { kind, path, shared, ...change } of happenings) {
    if (kind === "folder" && !(shared && !isMade(change))) addFolderChange(changes, path, change);
  }
  for (const { kind, path, from, after, shared } of happenings) {
    if (kind === "moved") addMovedFolder(changes, { path, from: from!, after: after!, shared });
  }
  addDifferences(changes, written);
  for (const move of lostFolders) {
    const next = seen.items.get(move.to);
    const known = changes.folders.get(move.to);
    const newMode = next?.kind === "folder" && !isMade(known) ? next.mode & 0o777 : undefined;
    if (newMode !== undefined) changes.folders.set(move.to, { mode: known?.mode ?? newMode });
    forgetMove(changes, move);
    if (newMode !== undefined) changes.folders.set(move.to, { newMode });
  }
}

/** Returns folders that the task had renamed and has now removed or emptied, inner ones first. */
function movesWithoutFolder(
  { entries, folders }: TaskChanges,
  happenings: readonly FolderEvent[],
  seen: FolderSnapshot,
): FolderRename[] {
  const moves = [...entries].flatMap(([to, { from, after }]) => {
    const item = seen.items.get(to);
    const isThere = !isFolderMark(after) || !isKnown(seen, to) || (item && sameContent(contentOf(item), after));
    return isThere || from === undefined ? [] : [{ from, to }];
  });
  const touched = moves.length === 0 ? new Set() : foldersAbove(happenings.flatMap(({ path, from = path }) => [path, from]));
  // Another, older folder may have the original name by now.
  const isFree = ({ from }: FolderRename) => !seen.items.has(from) || isMade(folders.get(from));
  return moves.filter((move) => touched.has(move.to) && isFree(move)).sort((a, b) => b.to.length - a.to.length);
}
