/** Gives folders that a task renamed their old names back, with everything in them, also if folders took each other's names. */
import { isFolderMark, movedPath, sameContent } from "./change.ts";
import type { FolderRename } from "./compare.ts";
import { folderAt } from "./folder-snapshot.ts";
import { type Failure, renameItem } from "./restore-file.ts";
import { temporaryName } from "./restore-file-names.ts";
import type { foldersFor } from "./restore-folders.ts";
import { followFolder, isTemporaryName, type TaskChanges, temporaryPathIn, useTemporaryNames } from "./task-changes.ts";

type Options = {
  isRedo: boolean;
  /** Folders that are created and removed by the same undo. */
  folderWork: Awaited<ReturnType<typeof foldersFor>>;
  /** The changes of all tasks in this folder. Their paths are updated when a folder gets its old name back. */
  inFolder: () => Iterable<TaskChanges>;
  report: (path: string, failure: Failure) => void;
  /** Called for each folder that is renamed. */
  onMove: (step: FolderRename) => void;
};
/** `home`: the folder's path without temporary renames. `now`: its current path. */
type Item = { path: string; home: string; now: string };

export async function restoreFolderNames(
  changes: TaskChanges,
  paths: readonly string[],
  { isRedo, folderWork, inFolder, report, onMove }: Options,
) {
  const [from, to] = isRedo ? (["undone", "entries"] as const) : (["entries", "undone"] as const);
  // Inner folders first: they are found by the present name of their outer folder.
  let left = [...paths].sort((a, b) => b.length - a.length).map((path): Item => ({ path, home: path, now: path }));
  const nameOf = ({ now }: Item) => changes[from].get(now)!.from!;
  async function move(item: Item, name: string): Promise<Failure> {
    const step = { from: item.now, to: name };
    const failed = folderWork.isRemoved(step.from) ? null : await renameItem(changes.dir, step.from, name);
    if (failed) return failed;
    noteFolderMove(changes, step, { isRedo, inFolder });
    onMove(step);
    left = left.map(({ path, home, now }) => {
      return { path, home: path === item.path ? home : movedPath(home, step), now: movedPath(now, step) };
    });
    return null;
  }
  while (left.length > 0) {
    const isFree = (item: Item) => !left.some((other) => other !== item && other.now === nameOf(item));
    const next = left.find(isFree);
    if (!next) {
      const [first] = left;
      const failed = await move(first!, temporaryName(first!.now));
      if (!failed) continue;
    }
    const item = next ?? left[0]!;
    const { path, home } = item;
    const { from: name, after } = changes[from].get(item.now)!;
    // The folder was moved into a new folder of its own name, or has to move back into one.
    const outer = [item.now, name!].find((place, at, both) => both[1 - at]!.startsWith(`${place}/`));
    const aside = outer && temporaryName(outer);
    if (aside && !(await move(item, aside))) {
      // The temporary rename updated `from`, but the target name is still the same.
      changes[from].set(aside, { ...changes[from].get(aside)!, from: name! });
      await folderWork.remove();
      continue;
    }
    const failed = await move(item, name!);
    report(path, failed);
    if (failed && item.now !== home) await move(item, home);
    left = left.filter((other) => other.path !== path);
    if (failed) continue;
    changes[from].delete(name!);
    changes[to].set(name!, { before: null, after, from: isRedo ? home : temporaryPathIn(name!, home) });
  }
}

function noteFolderMove(changes: TaskChanges, step: FolderRename, { isRedo, inFolder }: Pick<Options, "inFolder" | "isRedo">) {
  const isOverlaid = changes[isRedo ? "undone" : "entries"].get(step.from)?.by !== undefined;
  if (!isRedo) useTemporaryNames(changes, step.to);
  for (const other of inFolder()) {
    // If another task renamed the folder after this one, that name is gone, too.
    if (isOverlaid && other !== changes && isFolderMark(other.entries.get(step.from)?.after ?? null))
      other.entries.delete(step.from);
    followFolder(other, step);
  }
}

/** Crash recovery: records folders that an interrupted undo had already renamed. */
export async function noteFoldersBack(changes: TaskChanges, inFolder: Options["inFolder"]) {
  for (const [from, to] of [["entries", "undone"] as const, ["undone", "entries"] as const]) {
    const isRedo = from === "undone";
    const folders = [...changes[from]].filter(([path, { after }]) => isFolderMark(after) && !isTemporaryName(path));
    const steps: FolderRename[] = [];
    for (const [start] of folders.sort(([a], [b]) => a.length - b.length)) {
      const path = steps.reduce(movedPath, start);
      const { from: name, after } = changes[from].get(path) ?? {};
      if (name === undefined || isTemporaryName(name) || !sameContent(await folderAt(changes.dir, name), after!)) continue;
      steps.push({ from: path, to: name });
      noteFolderMove(changes, steps.at(-1)!, { isRedo, inFolder });
      changes[from].delete(name);
      changes[to].set(name, { before: null, after: after!, from: isRedo ? path : temporaryPathIn(name, path) });
    }
  }
}
