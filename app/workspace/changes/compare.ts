/** What happened in a folder between two snapshots: what was changed, added and removed, and what only got another name. */
import { comparePaths } from "../files/walk.ts";
import { type Content, movedPath, sameContent } from "./change.ts";
import { contentOf, type FolderSnapshot, type Item, identityOf, isKnown } from "./snapshot.ts";

/** When something happened: not before `since`, and `at` the latest. */
type Moment = { since: number; at: number };
export type Difference = Moment & {
  path: string;
  before: Content | null;
  after: Content | null;
  /** The permissions before, and those that it has now where they are others. */
  mode?: number;
  newMode?: number;
  from?: string;
};
export type MovedFolder = Moment & { from: string; to: string; mark: Content };
export type FolderChanges = {
  moved: MovedFolder[];
  /** Folders that were made. */
  made: (Moment & { path: string })[];
  /** By path, each with its folder's new name where that was moved. */
  differences: Difference[];
};

const isFolder = (item: Item | undefined) => item?.kind === "folder";
const modeOf = ({ mode }: Item) => mode & 0o777;
const madeAt = (item: Item) => ({ since: item.ctimeMs, at: item.ctimeMs });

/** What is known in one snapshot and surely not there in the other counts; where one of them cannot tell, nothing does. */
export function compareSnapshots(earlier: FolderSnapshot, now: FolderSnapshot): FolderChanges {
  const moved = movedFolders(earlier, now);
  const before = moved.reduce(withMovedFolder, earlier);
  const differences: Difference[] = [];
  const made: FolderChanges["made"] = [];
  const gone: { difference: Difference; item: Item }[] = [];

  for (const [path, item] of before.items) {
    const next = now.items.get(path);
    const newMode = next && modeOf(next) !== modeOf(item) && next.kind === item.kind ? modeOf(next) : undefined;
    if (isFolder(item) || (next && newMode === undefined && sameItem(item, next)) || !isKnown(now, path)) continue;
    const after = next && !isFolder(next) ? contentOf(next) : null;
    const moment = after === null ? removedAt(path, before, now) : madeAt(next!);
    const modes = { mode: modeOf(item), ...(newMode !== undefined && { newMode }) };
    const difference = { path, before: contentOf(item), after, ...modes, ...moment };
    differences.push(difference);
    if (after === null || isReplaced(item, next!)) gone.push({ difference, item });
  }
  for (const [path, item] of now.items) {
    const last = before.items.get(path);
    if ((last && isFolder(last) === isFolder(item)) || !isKnown(before, path)) continue;
    if (isFolder(item)) made.push({ path, ...madeAt(item) });
    else differences.push({ path, before: null, after: contentOf(item), ...madeAt(item) });
  }
  joinMoves(gone, differences, now);
  return { moved, made, differences: differences.sort((a, b) => comparePaths(a.path, b.path)) };
}

function sameItem(a: Item, b: Item): boolean {
  if (a === b) return true;
  if (a.hash !== undefined || b.hash !== undefined) return a.hash === b.hash;
  return sameContent(contentOf(a), contentOf(b));
}

/** Another file has its name now, so that it may lie under another one itself. */
function isReplaced(item: Item, next: Item): boolean {
  const [id, nextId] = [identityOf(item), identityOf(next)];
  return id !== null && nextId !== null && id !== nextId;
}

/** Nothing tells when a file was removed but the folder that it lay in, which changed with it. */
function removedAt(path: string, before: FolderSnapshot, now: FolderSnapshot): Moment {
  let folder = path;
  do folder = folder.slice(0, Math.max(0, folder.lastIndexOf("/")));
  while (folder && !isFolder(now.items.get(folder)));
  const { mtimeMs = now.at, ctimeMs = now.at } = now.items.get(folder) ?? {};
  // The first of these can be set to any time.
  return { since: before.at, at: Math.max(mtimeMs, ctimeMs) };
}

/** A file that is gone from its name and a new one that is the same on the disk, or has the same text as no other, are one file that was moved. */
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
  const textsGone = onlyOnes(removed, ({ item }) => item.hash);
  const textsCome = onlyOnes(
    arrived.filter(({ from, before }) => !from && before === null),
    ({ path }) => now.items.get(path)!.hash,
  );
  for (const [hash, entry] of textsGone) {
    const difference = textsCome.get(hash);
    if (difference && entry.item.size > 0) join(difference, entry);
  }
}

function onlyOnes<T>(list: T[], keyOf: (item: T) => string | undefined): Map<string, T> {
  const found = new Map<string, T | null>();
  for (const item of list) {
    const key = keyOf(item);
    if (key !== undefined) found.set(key, found.has(key) ? null : item);
  }
  return new Map([...found].filter((entry): entry is [string, T] => entry[1] !== null));
}

/** Folders that are the same on the disk under another name, outer ones first. */
function movedFolders(earlier: FolderSnapshot, now: FolderSnapshot): MovedFolder[] {
  const arrived = new Map<string, string>();
  for (const [path, item] of now.items) {
    const id = isFolder(item) && !isFolder(earlier.items.get(path)) && isKnown(earlier, path) ? identityOf(item) : null;
    if (id) arrived.set(id, path);
  }
  const moved: MovedFolder[] = [];
  if (arrived.size === 0) return moved;
  const gone = [...earlier.items].filter(([path, item]) => isFolder(item) && !isFolder(now.items.get(path)));
  for (const [path, item] of gone.sort(([a], [b]) => a.length - b.length)) {
    const to = arrived.get(identityOf(item) ?? "");
    const from = moved.reduce(movedPath, path);
    const there = to === undefined ? undefined : now.items.get(to);
    if (to && there && to !== from && isKnown(now, path)) moved.push({ from, to, mark: contentOf(there), ...madeAt(there) });
  }
  return moved;
}

/** The same snapshot as it would be had the folder had its new name all along. */
function withMovedFolder(snapshot: FolderSnapshot, move: MovedFolder): FolderSnapshot {
  return {
    ...snapshot,
    items: new Map([...snapshot.items].map(([path, item]) => [movedPath(path, move), item])),
    unknown: new Set([...snapshot.unknown].map((path) => movedPath(path, move))),
  };
}
