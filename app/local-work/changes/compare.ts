/** Compares two snapshots of a folder: finds changed, added, removed and renamed items. */
import { comparePaths } from "../files/walk.ts";
import { type Content, isTakenAfter, movedPath, sameContent } from "./change.ts";
import { contentOf, type FolderSnapshot, type Item, identityOf, isKnown, modeOf } from "./folder-snapshot.ts";

/** Time in ms by which file system clocks may lag behind `Date.now()`. */
const CLOCK_LAG_MS = 30;

/** Time range of a change: not before `since`, and at the latest at `at`. */
type Moment = { since: number; at: number };
export type Difference = Moment & {
  path: string;
  before: Content | null;
  after: Content | null;
  /** File permissions before and after. */
  mode?: number;
  newMode?: number;
  from?: string;
  /** Git state before the change. */
  stand?: string;
  /** The file contains changes that Git brought from others. */
  brought?: boolean;
  shared?: boolean;
};
export type MovedFolder = Moment & { from: string; to: string; mark: Content };
/** Permissions of a folder before and after. Unset while the folder doesn't exist. */
export type FolderChange = {
  mode?: number;
  newMode?: number;
  /** The folder was empty when it was removed. */
  isEmpty?: boolean;
};
/** The rename of a folder. */
export type FolderRename = { from: string; to: string };
type IsTaken = (name: string, steps: readonly FolderRename[]) => boolean;
export type FolderChanges = {
  moved: MovedFolder[];
  /** The renames in order, since folders may have taken each other's names. */
  steps: readonly FolderRename[];
  folders: (Moment & FolderChange & { path: string })[];
  /** Sorted by path. Paths in moved folders have the folder's new name. */
  differences: Difference[];
};

const isFolder = (item: Item | undefined) => item?.kind === "folder";
const folderOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf("/")));
const madeAt = (item: Item) => ({ since: item.ctimeMs, at: item.ctimeMs });

/**
 * Ignores paths that one of the snapshots couldn't read. If the new name of a folder is taken (`isTaken`), the folder counts as a new one,
 * and its files as moved.
 */
export function compareSnapshots(earlier: FolderSnapshot, now: FolderSnapshot, isTaken: IsTaken = () => false): FolderChanges {
  const { moved, steps } = movedFolders(earlier, now, isTaken);
  const before = steps.reduce(withMovedFolder, earlier);
  const differences: Difference[] = [];
  const folders: FolderChanges["folders"] = [];
  let filled: ReadonlySet<string> | undefined;
  const gone: { difference: Difference; item: Item }[] = [];

  for (const [path, item] of before.items) {
    const next = now.items.get(path);
    if (isFolder(item)) {
      const mode = modeOf(item);
      if (!path) continue;
      if (next && isFolder(next)) {
        if (modeOf(next) !== mode) folders.push({ path, mode, newMode: modeOf(next), ...madeAt(next) });
      } else if (isKnown(now, path) && !before.unknown.has(path)) {
        filled ??= new Set([...before.items.keys()].map(folderOf));
        folders.push({ path, mode, isEmpty: !filled.has(path), ...removedAt(path, before, now) });
      }
      continue;
    }
    if ((next && modeOf(next) === modeOf(item) && sameItem(item, next)) || !isKnown(now, path)) continue;
    const after = next && !isFolder(next) ? contentOf(next) : null;
    const moment = after === null ? removedAt(path, before, now) : appearedAt(path, next!, before, now);
    const modes = { mode: modeOf(item), newMode: after === null ? undefined : modeOf(next!) };
    const difference = { path, before: contentOf(item), after, ...modes, ...moment };
    differences.push(difference);
    if (after === null || isReplaced(item, next!)) gone.push({ difference, item });
  }
  for (const [path, item] of now.items) {
    const last = before.items.get(path);
    if ((last && isFolder(last) === isFolder(item)) || !isKnown(before, path)) continue;
    if (isFolder(item)) folders.push({ path, newMode: modeOf(item), ...madeAt(item) });
    else
      differences.push({
        path,
        before: null,
        after: contentOf(item),
        newMode: modeOf(item),
        ...appearedAt(path, item, before, now),
      });
  }
  joinMoves(gone, differences, now);
  return { moved, steps, folders, differences: differences.sort((a, b) => comparePaths(a.path, b.path)) };
}

function sameItem(a: Item, b: Item): boolean {
  if (a === b) return true;
  if (a.hash !== undefined || b.hash !== undefined) return a.hash === b.hash;
  return sameContent(contentOf(a), contentOf(b));
}

/** Whether another file has this name now. The old file may then exist under a new name. */
function isReplaced(item: Item, next: Item): boolean {
  const [id, nextId] = [identityOf(item), identityOf(next)];
  return id !== null && nextId !== null && id !== nextId;
}

/** Whether an item was created, written or renamed after a snapshot: the snapshot contains no item with the same inode and ctime. */
function isTouchedSince({ at, items }: FolderSnapshot, item: Item | undefined): boolean {
  if (!item || item.ctimeMs < at - CLOCK_LAG_MS) return false;
  const isSame = (other: Item) => other.ctimeMs === item.ctimeMs && other.ino === item.ino;
  return item.ctimeMs > at || ![...items.values()].some(isSame);
}

/**
 * Returns when an item appeared at its path, or changed there. Renaming a folder changes only the folder's ctime, not that of its files.
 */
function appearedAt(path: string, item: Item, before: FolderSnapshot, now: FolderSnapshot): Moment {
  // A file that is written while a scan reads it may be in the snapshot with its old content and its new time. This time may even be before
  // the scan, because file system clocks lag.
  const isInPlace = before.items.get(path)?.ino === item.ino;
  if (isInPlace || isTouchedSince(before, item)) return madeAt(item);
  let folder = path;
  do folder = folderOf(folder);
  while (folder && !isTouchedSince(before, now.items.get(folder)));
  return { since: before.at, at: now.items.get(folder)?.ctimeMs ?? now.at };
}

/** Returns when a file was removed, estimated from the times of the folder that contained it. */
function removedAt(path: string, before: FolderSnapshot, now: FolderSnapshot): Moment {
  let folder = path;
  do folder = folderOf(folder);
  while (folder && !isFolder(now.items.get(folder)));
  const { mtimeMs = now.at, ctimeMs = now.at } = now.items.get(folder) ?? {};
  // Programs can set mtime to any value, so the later time counts.
  return { since: before.at, at: Math.max(mtimeMs, ctimeMs) };
}

/** Finds moved files: a removed and a new file that have the same identity on disk, or the same text, if no other file has it. */
function joinMoves(gone: { difference: Difference; item: Item }[], differences: Difference[], now: FolderSnapshot) {
  if (gone.length === 0) return;
  const keyOf = (item: Item) => identityOf(item) ?? `${item.ino} ${item.size} ${item.mtimeMs}`;
  const byItem = new Map(gone.map((entry) => [keyOf(entry.item), entry]));
  const arrived = differences.filter(({ after }) => after !== null);
  const join = (difference: Difference, entry: (typeof gone)[number]) => {
    difference.from = entry.difference.path;
    if (entry.difference.after === null) Object.assign(entry.difference, { since: difference.since, at: difference.at });
    byItem.delete(keyOf(entry.item));
  };
  for (const difference of arrived) {
    const entry = byItem.get(keyOf(now.items.get(difference.path)!));
    if (entry) join(difference, entry);
  }
  const removed = [...byItem.values()].filter(({ difference }) => difference.after === null);
  const textsGone = uniqueByKey(removed, ({ item }) => item.hash);
  const textsCome = uniqueByKey(
    arrived.filter(({ from, before }) => !from && before === null),
    ({ path }) => now.items.get(path)!.hash,
  );
  for (const [hash, entry] of textsGone) {
    const difference = textsCome.get(hash);
    if (difference && entry.item.size > 0) join(difference, entry);
  }
}

function uniqueByKey<T>(list: T[], keyOf: (item: T) => string | undefined): Map<string, T> {
  const found = new Map<string, T | null>();
  for (const item of list) {
    const key = keyOf(item);
    if (key !== undefined) found.set(key, found.has(key) ? null : item);
  }
  return new Map([...found].filter((entry): entry is [string, T] => entry[1] !== null));
}

/**
 * Returns folders with the same identity but a new path, outer ones first. `steps` are the renames, in an order in which each new name is
 * free.
 */
function movedFolders(
  earlier: FolderSnapshot,
  now: FolderSnapshot,
  isTaken: IsTaken,
): { moved: MovedFolder[]; steps: FolderRename[] } {
  const places = new Map<string, string>();
  for (const [path, item] of now.items) if (isFolder(item)) places.set(identityOf(item) ?? "", path);
  places.delete("");
  let left: FolderRename[] = [];
  for (const [path, item] of earlier.items) {
    if (!isFolder(item) || !path) continue;
    const to = places.get(identityOf(item) ?? "");
    if (to && to !== path && isKnown(now, path) && isKnown(earlier, to)) left.push({ from: path, to });
  }
  left.sort((a, b) => a.from.length - b.from.length);

  const moved: MovedFolder[] = [];
  const steps: FolderRename[] = [];
  const asideFrom = new Map<string, string>();
  function take(step: FolderRename) {
    steps.push(step);
    left = left.map(({ from, to }) => ({ from: movedPath(from, step), to })).filter(({ from, to }) => from !== to);
  }
  while (left.length > 0) {
    const isInner = (path: string) => left.some(({ from }) => path.startsWith(`${from}/`));
    // The folder into which this one moves must have its new name first.
    const isEarly = ({ from, to }: FolderRename) =>
      left.some(
        (other) =>
          other.from !== from && (to.startsWith(`${other.from}/`) || to.startsWith(`${other.to}/`)) && !isInner(other.from),
      );
    const isReady = (step: FolderRename) => !isInner(step.from) && !isEarly(step);
    const next = left.find((step) => !isTakenAfter(steps, step.to, earlier.items) && isReady(step));
    if (next && !isTaken(next.to, steps)) {
      const there = now.items.get(next.to)!;
      const from = asideFrom.get(next.from) ?? next.from;
      moved.push({ from, to: next.to, mark: contentOf(there), ...appearedAt(next.to, there, earlier, now) });
      take(next);
      continue;
    }
    // An item was removed to free this name. Then don't follow the folder, only its files.
    const isStuck = (step: FolderRename) => step === next || (isReady(step) && !left.some(({ from }) => from === step.to));
    if (left.some(isStuck)) left = left.filter((step) => !isStuck(step));
    else {
      const isInTheWay = ({ from }: FolderRename) => left.some(({ to }) => to === from || to.startsWith(`${from}/`));
      const { from } = left.find((step) => !isInner(step.from) && isInTheWay(step))!;
      asideFrom.set(`${from}\0`, from);
      take({ from, to: `${from}\0` });
    }
  }
  return { moved, steps };
}

/** Returns the snapshot as if the folder had always had its new name. */
export function withMovedFolder(snapshot: FolderSnapshot, move: FolderRename): FolderSnapshot {
  return {
    ...snapshot,
    items: new Map([...snapshot.items].map(([path, item]) => [movedPath(path, move), item])),
    unknown: new Set([...snapshot.unknown].map((path) => movedPath(path, move))),
  };
}
