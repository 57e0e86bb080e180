/** The changes of a task in a folder that are still to be reviewed, and how new changes are merged into them. */
import {
  type Change,
  type Content,
  hasConflictMarkers,
  hasNewMode,
  isCopied,
  isFolderMark,
  isTakenAfter,
  isUnchanged,
  knownContents,
  movedPath,
  sameContent,
} from "./change.ts";
import type { Difference, FolderChange, FolderRename } from "./compare.ts";
import type { HasCopy } from "./file-backups.ts";
import { type FolderSnapshot, identityOf } from "./folder-snapshot.ts";
import type { Accepted, Dropped } from "./review-decisions.ts";

export type ChangesByPath = Map<string, Change>;

/** Returns every content that an undo or redo may need. */
export const contentsOf = ({ entries, undone, accepted, dropped }: TaskChanges) => [
  ...[entries, undone, ...accepted.map((decision) => decision.entries)].flatMap((list) =>
    [...list.values()].flatMap(knownContents),
  ),
  ...dropped.map(({ content }) => content),
];

/** Returns the new names of renamed files and folders, by old name. */
export const targetsIn = (changes: ChangesByPath) =>
  new Map([...changes].flatMap(([path, { from }]) => (from === undefined ? [] : [[from, path] as const])));
export type TaskChanges = {
  dir: string;
  truncated: boolean;
  /** In the order in which paths were first recorded. Includes inactive changes, which aren't shown: see `inactive-changes.ts`. */
  entries: ChangesByPath;
  /** Folders that the task created, removed, or gave other permissions. Entries stay while these changes are undone. */
  folders: Map<string, FolderChange>;
  /** Undone changes, stored in reverse: reverting these redoes the task's work. */
  undone: ChangesByPath;
  /** Changes that the person accepted, latest last. Each acceptance can be reverted. */
  accepted: Accepted[];
  dropped: Dropped[];
  /** Set if the task left the folder on another Git branch. */
  branch?: { from: string; to: string };
  /** Id of the task's latest Git commit. */
  commit?: string;
  /** An undo was running when this was stored. After a crash, a file may be in the trash whose earlier version isn't restored yet. */
  undoing: boolean;
};

export const noChanges = (dir: string): TaskChanges => ({
  dir,
  truncated: false,
  entries: new Map(),
  folders: new Map(),
  undone: new Map(),
  accepted: [],
  dropped: [],
  undoing: false,
});

/** Returns the path at which the task found the file that is now at `path`, or undefined if the task created the file. */
function originOf(
  entries: ChangesByPath,
  moved: ReadonlySet<string | undefined>,
  path: string,
  content: Content | null,
): string | undefined {
  const entry = entries.get(path);
  // The person has edited the file since: an undo moves it back to this path, with the new text.
  if (entry && !sameContent(entry.after, content)) return path;
  // If the original file was renamed, the task created the one that is here now.
  return entry?.from ?? (entry?.before === null || moved.has(path) ? undefined : path);
}

/** If the task moved a file and the person put another one in its old place, an undo leaves both where they are. */
function leaveMoved(entries: ChangesByPath, differences: readonly Difference[]) {
  const targets = targetsIn(entries);
  for (const { path, before, after } of differences) {
    const [first, target] = [entries.get(path), targets.get(path)];
    if (!first || target === undefined || sameContent(first.after, before)) continue;
    const { from, ...moved } = entries.get(target)!;
    if (moved.before !== null || isFolderMark(moved.after)) continue;
    // A run that crashed had recorded this already.
    if (sameContent(first.before, before) && sameContent(first.after, after)) continue;
    const next = { ...moved, before: first.before, mode: first.mode };
    if (isUnchanged(next)) entries.delete(target);
    else entries.set(target, next);
  }
}

/** Merges new differences into a task's changes. */
export function addDifferences(
  { entries }: TaskChanges,
  differences: readonly (Difference & Pick<Change, "shared" | "by" | "doubtful" | "whileRunning">)[],
) {
  leaveMoved(entries, differences);
  const moved = new Set([...entries.values()].map(({ from }) => from));
  const found = new Map(differences.map(({ path, before }) => [path, before]));
  const origins = new Map(
    differences.map(({ path, from }) => [
      path,
      from === undefined ? undefined : originOf(entries, moved, from, found.get(from) ?? null),
    ]),
  );
  const movedOn = new Set(differences.map(({ from }) => from));
  for (const { path, before, after, mode, newMode, from, shared, by, doubtful, whileRunning, brought, stand } of differences) {
    const entry = entries.get(path);
    // A run that crashed had recorded this already.
    const isSame = entry && sameContent(entry.before, before) && sameContent(entry.after, after);
    if (isSame && from === entry.from && newMode === entry.newMode) continue;
    // Preserve what the person wrote in between: an undo of the task's next change restores their version, not an older one.
    const isOwn = entry && (!entry.shared || (entry.whileRunning && whileRunning) || hasConflictMarkers(entry.after));
    const known = isOwn && sameContent(entry.after, before) ? entry : null;
    const isSavedBetween = entry && !known && before !== null && !sameContent(entry.before, before);
    // A moved file doesn't inherit the history of another file that had its name before.
    const last = movedOn.has(path) || from !== undefined ? null : known;
    const origin = from === undefined ? last?.from : origins.get(path);
    const next: Change = {
      before: known ? known.before : before,
      after,
      mode: known ? known.mode : mode,
      newMode,
      ...(origin !== undefined && origin !== path && after !== null && { from: origin }),
      ...((shared || known?.shared) && { shared: true }),
      ...(by && { by }),
      ...(doubtful && { doubtful }),
      ...(whileRunning && { whileRunning }),
      ...((brought || known?.brought) && { brought: true }),
      ...((known?.stand ?? stand) !== undefined && { stand: known?.stand ?? stand }),
      ...((isSavedBetween || known?.savedBetween) && { savedBetween: true }),
      ...(last?.others && { others: last.others }),
    };
    const [other, ...others] = last?.others ?? [];
    if (!isUnchanged(next)) entries.set(path, next);
    else if (other !== undefined) entries.set(path, { ...next, after: other, others });
    else entries.delete(path);
  }
}

/** Returns the same changes with renamed paths. */
const withNames = (list: ChangesByPath, nameOf: (path: string, change?: Change) => string): ChangesByPath =>
  new Map(
    [...list].map(([path, change]) => [
      nameOf(path, change),
      change.from === undefined ? change : { ...change, from: nameOf(change.from) },
    ]),
  );

/** Applies a function to all lists of a task's changes. */
function eachList(changes: TaskChanges, follow: (list: ChangesByPath) => ChangesByPath) {
  changes.entries = follow(changes.entries);
  changes.undone = follow(changes.undone);
  for (const decision of changes.accepted) decision.entries = follow(decision.entries);
}

/**
 * Returns a path as it is after a folder was moved. The folder's own path stays, because a file change at this path is about an earlier
 * file of that name.
 */
export const followFile = (path: string, move: FolderRename) => (path === move.from ? path : movedPath(path, move));

/**
 * Called after files were renamed outside of tasks: updates the paths of their changes. A file that the task created and the person renamed
 * isn't the task's any more.
 */
export function followFiles(changes: TaskChanges, nameOf: (path: string, file: string | undefined) => string | undefined) {
  eachList(changes, (list) => {
    const moved = targetsIn(list);
    const next: ChangesByPath = new Map();
    for (const [path, change] of list) {
      const isAboutFile = change.from === undefined ? change.before !== null && !moved.has(path) : change.before === null;
      const place = change.after !== null && isAboutFile && !isTemporaryName(path) ? nameOf(path, change.file) : undefined;
      next.set(place === undefined || list.has(place) || next.has(place) ? path : place, change);
    }
    return [...next.keys()].some((path) => !list.has(path)) ? next : list;
  });
}

/** Stores the identity on disk of each changed file, so that the file is found after a rename. */
export function noteFiles(changes: TaskChanges, { items }: FolderSnapshot) {
  eachList(changes, (known) => {
    const list = [...known].map(([path, change]): [string, Change] => {
      const item = change.after === null || isFolderMark(change.after) ? undefined : items.get(path);
      const file = item && identityOf(item);
      return [path, file && file !== change.file ? { ...change, file } : change];
    });
    return list.some(([path, change]) => known.get(path) !== change) ? new Map(list) : known;
  });
}

/** Updates all paths in a folder after the task, another task or the person has renamed it. */
export function followFolder(changes: TaskChanges, move: FolderRename) {
  const nameOf = (path: string, isFolder: boolean) => (isFolder ? movedPath : followFile)(path, move);
  eachList(changes, (list) => withNames(list, (path, change) => nameOf(path, isFolderMark(change?.after ?? null))));
  for (const one of [changes, ...changes.accepted]) {
    one.folders = new Map([...one.folders].map(([path, change]) => [nameOf(path, change.newMode !== undefined), change]));
  }
}

/** If an undo reverted the rename of a folder and the person now renames the folder in the same way, the change becomes active again. */
export function reactivateFolderRename({ entries, undone }: TaskChanges, { from, to }: FolderRename) {
  const change = undone.get(from);
  if (!change || !isFolderMark(change.after) || change.from !== to) return;
  undone.delete(from);
  // Unless the task has renamed the folder again, or changed an item with the old name.
  if (!entries.has(from) && !entries.has(to)) entries.set(to, { before: null, after: change.after, from });
}

export const isMade = (change: FolderChange | undefined) => change !== undefined && change.mode === undefined;
/** Whether the person decides on this folder separately. All other folders are decided together with their content. */
export const isFolderRow = ({ mode, newMode, isEmpty }: FolderChange) => mode !== undefined && (newMode !== undefined || isEmpty);

export function addFolderChange({ entries, folders }: TaskChanges, path: string, { mode, newMode, isEmpty }: FolderChange) {
  const known = folders.get(path);
  const first = known && known.newMode === mode ? known.mode : mode;
  // Files in the folder may have been removed by an earlier command.
  const wasEmpty = isEmpty && ![...entries].some(([inside, { before }]) => before !== null && inside.startsWith(`${path}/`));
  if (first === newMode) folders.delete(path);
  else folders.set(path, { mode: first, newMode, ...(wasEmpty && { isEmpty }) });
}

/** Marks temporary names. No real path contains a NUL character. */
const ASIDE = "\0";

/**
 * Called before a folder gets its old name back. Undone changes in another folder of that name can be redone only when the name is free.
 * Until then, they are stored under a temporary name.
 */
export function useTemporaryNames(changes: TaskChanges, name: string) {
  const aside = (path: string) => (path === name ? name + ASIDE : temporaryPathIn(name, path));
  changes.undone = withNames(changes.undone, aside);
  changes.folders = new Map([...changes.folders].map(([path, change]) => [isMade(change) ? aside(path) : path, change]));
}
export const temporaryPathIn = (name: string, path: string) =>
  path.startsWith(`${name}/`) ? name + ASIDE + path.slice(name.length) : path;
export const isTemporaryName = (path: string) => path.includes(ASIDE);
/** Reverts `useTemporaryNames`. Returns false if there are no temporary names. */
export function restoreTemporaryNames(changes: TaskChanges): boolean {
  const paths = [...changes.undone].flatMap(([path, { from = "" }]) => [path, from]);
  if (![...paths, ...changes.folders.keys()].some(isTemporaryName)) return false;
  const up = (path: string) => path.replace(ASIDE, "");
  changes.undone = withNames(changes.undone, up);
  changes.folders = new Map([...changes.folders].map(([path, change]) => [up(path), change]));
  return true;
}

/** Returns every folder that contains one of these paths. */
export const foldersAbove = (paths: Iterable<string>): Set<string> =>
  new Set([...paths].flatMap((path) => path.split("/").map((_, at, names) => names.slice(0, at).join("/"))));

/**
 * Returns a function that tells whether the changes already know a file or folder by this name, after other folders were renamed. If so,
 * the folder that gets the name now is a different one.
 */
export function knownFolders(all: Iterable<TaskChanges>): (name: string, steps: readonly FolderRename[]) => boolean {
  let known: Set<string> | undefined;
  return (name, steps) => {
    const changes = known ? [] : [...all].flatMap(({ entries, undone }) => [...entries, ...undone]);
    if (!known) {
      const files = changes.filter(([, { before }]) => before !== null).map(([path]) => path);
      known = foldersAbove(changes.flatMap(([path, { from }]) => (from === undefined ? path : [path, from])));
      for (const path of files) known.add(path);
    }
    return isTakenAfter(steps, name, known);
  };
}

/** Records that the task renamed a folder. Paths in the folder were updated before. */
export function addMovedFolder(
  { entries, folders }: TaskChanges,
  { from, path, after, shared }: { from: string; path: string; after: Content; shared: boolean },
) {
  const entry = entries.get(path);
  const origin = entry && isFolderMark(entry.after) ? entry.from : from;
  if (isMade(folders.get(path)) || origin === path) entries.delete(path);
  else entries.set(path, { before: null, after, from: origin, ...((shared || entry?.shared) && { shared: true }) });
}

/**
 * Called when a folder that the task had renamed is gone, and another item may have its name. Changes in the folder get its original name
 * back.
 */
export function forgetMove(changes: TaskChanges, { from, to }: FolderRename) {
  const isInside = (path: string) => path.startsWith(`${to}/`);
  const first = (path: string) => (isInside(path) ? movedPath(path, { from: to, to: from }) : path);
  const entries: ChangesByPath = new Map();
  const earlier: ChangesByPath = new Map();
  for (const [path, { from: origin, ...change }] of changes.entries) {
    const next = { ...change, ...(origin !== undefined && first(origin) !== path && { from: first(origin) }) };
    if (!isInside(path)) entries.set(path, next);
    if (isInside(path) && change.before !== null) earlier.set(first(path), change);
    if (isInside(path) && change.after !== null) entries.set(path, { ...next, before: null });
  }
  for (const [path, { before, mode, shared }] of earlier) {
    const made = entries.get(path) ?? { after: null, ...(shared && { shared }) };
    entries.set(path, { ...made, before, ...(mode !== undefined && { mode }) });
  }
  for (const [path, change] of entries) {
    const isSame = sameContent(change.before, change.after) || isFolderMark(change.after);
    if (isSame && change.from === undefined && !hasNewMode(change)) entries.delete(path);
  }
  changes.entries = entries;

  for (const [path, change] of [...changes.folders]) {
    if ((path !== to && !isInside(path)) || change.mode === undefined || change.newMode !== undefined) continue;
    changes.folders.delete(path);
    const name = movedPath(path, { from: to, to: from });
    const { newMode } = changes.folders.get(name) ?? {};
    if (newMode === change.mode) changes.folders.delete(name);
    else changes.folders.set(name, newMode === undefined ? change : { mode: change.mode, newMode });
  }
}

/** Returns the paths, and those that their files were moved from or to: they are decided together. */
export function withRenamedPaths(entries: ChangesByPath, paths: Iterable<string>): Set<string> {
  const targets = targetsIn(entries);
  const all = new Set<string>();
  const add = (path: string | undefined) => {
    if (path === undefined || all.has(path) || !entries.has(path)) return;
    all.add(path);
    add(entries.get(path)?.from);
    add(targets.get(path));
  };
  for (const path of paths) add(path);
  return all;
}

/** Returns the changes of the last undo. If folders were renamed, returns all undone changes, because they can be redone only together. */
export function lastUndone(undone: ChangesByPath): ChangesByPath {
  const hasFolders = [...undone].some(
    ([path, { after, from = "" }]) => isFolderMark(after) || isTemporaryName(path) || isTemporaryName(from),
  );
  const last = [...undone.values()].reduce((latest, { undoneAt = 0 }) => Math.max(latest, undoneAt), 0);
  return hasFolders ? undone : new Map([...undone].filter(([, { undoneAt = 0 }]) => undoneAt === last));
}

/** Returns files that can't be restored: they were changed or removed without a backup, and not only renamed. */
export function lostFiles(entries: ChangesByPath, hasCopy: HasCopy): Set<string> {
  const moved = targetsIn(entries);
  const isLost = ([path, { before, after }]: [string, Change]) =>
    isCopied(before) && !sameContent(before, after) && !hasCopy(before) && !moved.has(path);
  return new Set([...entries].filter(isLost).map(([path]) => path));
}

/** Returns the paths that the person sees as changes. The old name of a renamed file isn't one of them. */
export function listedPaths(entries: ChangesByPath): string[] {
  const moved = targetsIn(entries);
  return [...entries].filter(([path, { after }]) => !(after === null && moved.has(path))).map(([path]) => path);
}
