/** Undoes and redoes changes of a task. No content is lost: removed and replaced files go to the trash. */
import { readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { RejectedChange } from "../../bridge/records.ts";
import { resolveItem } from "../files/resolve-path.ts";
import { type Change, type Content, isCopied, isFolderMark } from "./change.ts";
import type { FolderRename } from "./compare.ts";
import type { FileBackups } from "./file-backups.ts";
import { readActiveChanges, reverseChange } from "./inactive-changes.ts";
import { CHANGED, type Failure, type Outcome, setContent, UNFINISHED } from "./restore-file.ts";
import { renamedTogether, restoreFileNames, returnSteppedAside } from "./restore-file-names.ts";
import { restoreFolderNames } from "./restore-folder-names.ts";
import { foldersFor } from "./restore-folders.ts";
import {
  type ChangesByPath,
  foldersAbove,
  followFile,
  followFiles,
  isTemporaryName,
  listedPaths,
  lostFiles,
  restoreTemporaryNames,
  type TaskChanges,
  targetsIn,
  withRenamedPaths,
} from "./task-changes.ts";

export type Trash = (abs: string) => Promise<unknown>;

const FILES_AT_ONCE = 32;
const SHARED =
  "Something else was at work in this folder when it changed, so it was left as it is. Reject it by itself to put it back.";
const CHANGED_SINCE: Failure = {
  error: "This file changed after it was put back, so it was left as it is.",
  conflict: true,
};
const LEFT = "Velmo was closed before this file was put back.";

type Options = {
  trash: Trash;
  copies: FileBackups;
  /** Whether the application is quitting. Remaining changes can be undone after the next start. */
  isEnding: () => boolean;
  /** The changes of all tasks in this folder. Their paths are updated when a folder gets its old name back. */
  inFolder: () => Iterable<TaskChanges>;
  /** Called for each folder that is renamed. */
  onMove: (step: FolderRename) => void;
};

/**
 * Undoes a task's changes, or redoes undone ones (`from` is "undone"). `asked` null: all except changes that may not be the task's. Each
 * restored change moves to the other list, in reverse.
 */
export async function restoreChanges(
  changes: TaskChanges,
  from: "entries" | "undone",
  asked: readonly string[] | null,
  options: Options,
  isSecondTry = false,
): Promise<RejectedChange[]> {
  const { trash, copies, isEnding, inFolder, onMove } = options;
  const to = from === "entries" ? "undone" : "entries";
  const { dir } = changes;
  const present = new Map([...changes[from]].filter(([path, { from = "" }]) => !isTemporaryName(path) && !isTemporaryName(from)));
  const given = await readActiveChanges(dir, present, copies);
  const resting = new Set([...present.keys()].filter((path) => !given.has(path)));
  const lastNames = targetsIn(present);
  const results = new Map<string, Omit<RejectedChange, "path">>();
  for (const path of asked ?? []) if (resting.has(path)) results.set(path, { ok: true });
  const targets = new Map([...given].map(([path, change]) => [change.from, path]));
  const isRedo = from === "undone";
  const hasCopy = await copies.all();
  const lost = from === "entries" ? lostFiles(given, hasCopy) : new Set();
  const shared = withRenamedPaths(
    given,
    [...given.keys()].filter((path) => given.get(path)!.shared),
  );
  const all = [...given.keys()].filter((path) => !shared.has(path) && !lost.has(path));
  const wanted = withRenamedPaths(given, asked ?? all);
  const folders = [...wanted].filter((path) => isFolderMark(given.get(path)!.after));
  // A file can't be restored while a renamed folder has its path: first rename the folder.
  const taken = isSecondTry ? new Set<string>() : foldersAbove(folders);
  const late = withRenamedPaths(
    given,
    [...wanted].filter((path) => taken.has(path) && !folders.includes(path)),
  );
  for (const path of folders) late.delete(path);
  for (const path of late) wanted.delete(path);
  const namesBack = new Map<string, string>();
  if (asked === null) {
    const left = listedPaths(given).filter((path) => shared.has(path) && !lost.has(path));
    for (const path of left) results.set(path, { ok: false, shared: true, error: SHARED });
  }

  const report = (path: string, failure: Failure) => {
    const failed = isRedo && failure === CHANGED ? CHANGED_SINCE : failure;
    const savedBetween = !isRedo && given.get(path)?.savedBetween;
    const done = { ok: true, ...(savedBetween && { savedBetween }) };
    results.set(path, failed ? { ok: false, ...failed } : done);
  };
  function settle(path: string, change: Change, { failed, mode, put = change.before }: Outcome) {
    report(path, failed);
    if (failed) return;
    if (change.from !== undefined && change.before === null) namesBack.set(path, change.from);
    changes[from].delete(path);
    // The file already had its original name again: the change at that name is done, too.
    const lastName = lastNames.get(path);
    if (lastName !== undefined && resting.delete(lastName)) changes[from].delete(lastName);
    changes[to].set(path, reverseChange({ ...change, before: put, newMode: mode }, targets.get(path)));
  }

  /** Moves a file to the trash, with a backup, since a redo may need it. */
  async function remove(abs: string, content: Content) {
    if (isCopied(content)) await copies.keep(content, abs);
    await trash(abs);
  }

  async function alone([path]: readonly string[]) {
    const change = given.get(path!)!;
    settle(path!, change, await setContent(dir, path!, { ...change, remove, copies }));
  }

  /** Files that took each other's names: either all get their old names back, or none. */
  async function together(paths: readonly string[]) {
    const group: ChangesByPath = new Map(paths.map((path) => [path, given.get(path)!]));
    const outcomes = await restoreFileNames(dir, group, { remove, copies, hasCopy });
    for (const [path, change] of group) settle(path, change, outcomes.get(path)!);
    // If only some of them were restored, the undo can't be redone.
    const failed = paths.filter((path) => outcomes.get(path)!.failed);
    if (failed.length > 0 && failed.length < paths.length) for (const path of paths) changes[to].delete(path);
  }

  const files: ChangesByPath = new Map([...given].filter(([path, { after }]) => wanted.has(path) && !isFolderMark(after)));
  const groups = renamedTogether(files, hasCopy).map((group) => [...group]);
  const grouped = new Set(groups.flat());
  const rest = [...wanted].filter((path) => !grouped.has(path) && !folders.includes(path));
  // If a task replaced a file with a folder, the folder must be empty before the file can be restored. So new files are removed first.
  const isNew = (path: string) => given.get(path)!.before === null;
  const folderWork = await foldersFor(changes, { isRedo, asked, wanted });
  async function inTurn(work: readonly string[][], step: (paths: readonly string[]) => Promise<void>, atOnce = 1) {
    for (let at = 0; at < work.length; at += atOnce) {
      const batch = work.slice(at, at + atOnce);
      if (isEnding()) for (const path of batch.flat()) results.set(path, { ok: false, error: LEFT });
      else await Promise.all(batch.map(step));
    }
  }
  async function eachAlone(paths: readonly string[]) {
    await inTurn(
      paths.map((path) => [path]),
      alone,
      FILES_AT_ONCE,
    );
    // Folders that are empty now may occupy the path of a file.
    if (!isEnding()) await folderWork.remove();
  }
  await eachAlone(rest.filter(isNew));
  await inTurn(groups, together);
  await eachAlone(rest.filter((path) => !isNew(path)));
  if (!isEnding()) {
    for (const [path, failed] of await folderWork.make()) report(path, failed);
    // An empty folder may occupy the old name of another folder.
    await folderWork.remove();
  }
  const steps: FolderRename[] = [];
  const noteMove = (step: FolderRename) => {
    steps.push(step);
    onMove(step);
  };
  await inTurn([folders], (paths) =>
    restoreFolderNames(changes, paths, { isRedo, folderWork, inFolder, report, onMove: noteMove }),
  );
  for (const other of inFolder()) if (other !== changes) followFiles(other, (path) => namesBack.get(path));
  if (!isEnding()) await folderWork.makeLate();
  if (!isEnding()) await folderWork.remove({ isLast: !isRedo && changes.entries.size === resting.size });
  const lateNames = new Map([...late].map((path) => [steps.reduce(followFile, path), path]));
  if (isEnding()) for (const path of late) results.set(path, { ok: false, error: LEFT });
  else if (late.size > 0) {
    const more = await restoreChanges(changes, from, [...lateNames.keys()], options, true);
    for (const { path, ...result } of more) results.set(lateNames.get(path)!, result);
  }
  const gone = { ok: false, error: "That change is not there any more." };
  if (isRedo && !isEnding() && restoreTemporaryNames(changes)) {
    const more = await restoreChanges(changes, from, asked, options);
    for (const { path, ...result } of more) results.set(path, result);
  }
  const inOrder = [...new Set([...given.keys(), ...results.keys()])].filter((path) => results.has(path));
  // Folders have their old names back, which changed the paths of the remaining changes.
  const nameNow = (path: string) => (asked ? path : steps.reduce(followFile, path));
  return (asked ?? inOrder).map((path) => ({ path: nameNow(path), ...(results.get(path) ?? gone) }));
}

/** Crash recovery: deletes temporary files that an interrupted undo left beside the restored files. */
export async function removeUnfinished({ dir, entries, undone }: TaskChanges) {
  await returnSteppedAside(dir, [entries, undone]);
  const folders = new Set([...entries.keys(), ...undone.keys()].map((path) => dirname(path)));
  for (const folder of folders) {
    const names = await readdir(join(dir, folder)).catch(() => []);
    for (const name of names) {
      const target = name.slice(1).split(UNFINISHED)[0]!;
      const path = folder === "." ? target : `${folder}/${target}`;
      if (!name.includes(UNFINISHED) || !(entries.has(path) || undone.has(path))) continue;
      const at = await resolveItem(dir, [...path.split("/").slice(0, -1), name]);
      if (at.ok) await rm(at.abs, { force: true }).catch(() => {});
    }
  }
}
