/** What one task changed in one folder and nobody has decided on yet, and how further changes join it. */
import {
  type Change,
  type Content,
  contentsIn,
  hasNewMode,
  isCopied,
  isFolderMark,
  isNone,
  isTakenAfter,
  isTorn,
  movedPath,
  sameContent,
} from "./change.ts";
import type { Difference, FolderChange, Step } from "./compare.ts";
import type { HasCopy } from "./file-backups.ts";
import { type FolderSnapshot, identityOf } from "./folder-snapshot.ts";
import type { Accepted, Dropped } from "./review-decisions.ts";

export type ChangesByPath = Map<string, Change>;

/** Every content that some way back may need. */
export const contentsOf = ({ entries, undone, accepted, dropped }: TaskChanges) => [
  ...[entries, undone, ...accepted.map((decision) => decision.entries)].flatMap((list) => [...list.values()].flatMap(contentsIn)),
  ...dropped.map(({ content }) => content),
];

/** The new name of each file or folder that got another one. */
export const targetsIn = (changes: ChangesByPath) =>
  new Map([...changes].flatMap(([path, { from }]) => (from === undefined ? [] : [[from, path] as const])));
export type TaskChanges = {
  dir: string;
  truncated: boolean;
  /** The path recorded first in front. Some may rest, which nobody sees: `inactive-changes.ts` knows. */
  entries: ChangesByPath;
  /** Folders that the task made, removed, or gave other permissions; also while that is put back. */
  folders: Map<string, FolderChange>;
  /** What was put back, turned round: putting these back brings the task's work again. */
  undone: ChangesByPath;
  /** What the person accepted, the latest last: each can be taken back. */
  accepted: Accepted[];
  dropped: Dropped[];
  /** The task left the folder on another branch of Git. */
  branch?: { from: string; to: string };
  /** The latest that the task committed to Git. */
  commit?: string;
  /** Files were being put back when this was kept. One may be in the trash whose earlier text is not in place yet. */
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

/** The path at which the task found what now lies at this one; undefined for what the task made itself. */
function originOf(
  entries: ChangesByPath,
  moved: ReadonlySet<string | undefined>,
  path: string,
  content: Content | null,
): string | undefined {
  const entry = entries.get(path);
  // Somebody else has written into it since: an undo brings it back to this path, with their text.
  if (entry && !sameContent(entry.after, content)) return path;
  // If the file that was here first was renamed, the task made the one that is here now.
  return entry?.from ?? (entry?.before === null || moved.has(path) ? undefined : path);
}

/** The task moved a file, and somebody else put another one in its old place: theirs stays there, the moved one where it is. */
function leaveMoved(entries: ChangesByPath, differences: readonly Difference[]) {
  const targets = targetsIn(entries);
  for (const { path, before, after } of differences) {
    const [first, target] = [entries.get(path), targets.get(path)];
    if (!first || target === undefined || sameContent(first.after, before)) continue;
    const { from, ...moved } = entries.get(target)!;
    if (moved.before !== null || isFolderMark(moved.after)) continue;
    // A run that was cut off had found it already.
    if (sameContent(first.before, before) && sameContent(first.after, after)) continue;
    const next = { ...moved, before: first.before, mode: first.mode };
    if (isNone(next)) entries.delete(target);
    else entries.set(target, next);
  }
}

/** Joins what a task did at one time to what it did before. */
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
    // A run that was cut off had found it already.
    const isSame = entry && sameContent(entry.before, before) && sameContent(entry.after, after);
    if (isSame && from === entry.from && newMode === entry.newMode) continue;
    // What somebody else wrote since is theirs: the task's next change goes back to that, and no further.
    const isOwn = entry && (!entry.shared || (entry.whileRunning && whileRunning) || isTorn(entry.after));
    const known = isOwn && sameContent(entry.after, before) ? entry : null;
    const isSavedBetween = entry && !known && before !== null && !sameContent(entry.before, before);
    // A moved file does not take along what the task did to others under its earlier name.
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
    if (!isNone(next)) entries.set(path, next);
    else if (other !== undefined) entries.set(path, { ...next, after: other, others });
    else entries.delete(path);
  }
}

/** The same changes under other names. */
const withNames = (list: ChangesByPath, nameOf: (path: string, change?: Change) => string): ChangesByPath =>
  new Map(
    [...list].map(([path, change]) => [
      nameOf(path, change),
      change.from === undefined ? change : { ...change, from: nameOf(change.from) },
    ]),
  );

/** Whatever stands in a task's changes goes along with its files. */
function eachList(changes: TaskChanges, follow: (list: ChangesByPath) => ChangesByPath) {
  changes.entries = follow(changes.entries);
  changes.undone = follow(changes.undone);
  for (const decision of changes.accepted) decision.entries = follow(decision.entries);
}

/** Moves along what lies in the folder. A change of the folder's own path is about something else, which had that name before. */
export const followFile = (path: string, move: Step) => (path === move.from ? path : movedPath(path, move));

/**
 * Somebody gave files other names: their changes go along. What a task made itself, and somebody else renamed, is not the task's any
 * more.
 */
export function followFiles(changes: TaskChanges, nameOf: (path: string, file: string | undefined) => string | undefined) {
  eachList(changes, (list) => {
    const moved = targetsIn(list);
    const next: ChangesByPath = new Map();
    for (const [path, change] of list) {
      const isAboutFile = change.from === undefined ? change.before !== null && !moved.has(path) : change.before === null;
      const place = change.after !== null && isAboutFile && !isAside(path) ? nameOf(path, change.file) : undefined;
      next.set(place === undefined || list.has(place) || next.has(place) ? path : place, change);
    }
    return [...next.keys()].some((path) => !list.has(path)) ? next : list;
  });
}

/** Notes which files on the disk the changes are about, to know them again under other names. */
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

/** A folder has another name now, whoever gave it: everything in it goes on under that. */
export function followFolder(changes: TaskChanges, move: Step) {
  const nameOf = (path: string, isFolder: boolean) => (isFolder ? movedPath : followFile)(path, move);
  eachList(changes, (list) => withNames(list, (path, change) => nameOf(path, isFolderMark(change?.after ?? null))));
  for (const one of [changes, ...changes.accepted]) {
    one.folders = new Map([...one.folders].map(([path, change]) => [nameOf(path, change.newMode !== undefined), change]));
  }
}

/** An undo took back the name that the task gave a folder, and somebody now gives it that name again: the change counts again. */
export function takeUpFolder({ entries, undone }: TaskChanges, { from, to }: Step) {
  const change = undone.get(from);
  if (!change || !isFolderMark(change.after) || change.from !== to) return;
  undone.delete(from);
  // The task may have renamed it anew, or have changed what had that name.
  if (!entries.has(from) && !entries.has(to)) entries.set(to, { before: null, after: change.after, from });
}

export const isMade = (change: FolderChange | undefined) => change !== undefined && change.mode === undefined;
/** Whether a person decides on it by itself. All others go with what lies in them. */
export const isFolderRow = ({ mode, newMode, isEmpty }: FolderChange) => mode !== undefined && (newMode !== undefined || isEmpty);

export function addFolderChange({ entries, folders }: TaskChanges, path: string, { mode, newMode, isEmpty }: FolderChange) {
  const known = folders.get(path);
  const first = known && known.newMode === mode ? known.mode : mode;
  // Its files may be gone since an earlier command.
  const wasEmpty = isEmpty && ![...entries].some(([inside, { before }]) => before !== null && inside.startsWith(`${path}/`));
  if (first === newMode) folders.delete(path);
  else folders.set(path, { mode: first, newMode, ...(wasEmpty && { isEmpty }) });
}

/** Marks the name of what is set aside: no real path holds it. */
const ASIDE = "\0";

/**
 * Before a folder gets its old name back: what a task had made in another one of that name is put back by now, and can only be
 * there again once the name is free. Until then it is kept under a name of its own.
 */
export function setAside(changes: TaskChanges, name: string) {
  const aside = (path: string) => (path === name ? name + ASIDE : asideIn(name, path));
  changes.undone = withNames(changes.undone, aside);
  changes.folders = new Map([...changes.folders].map(([path, change]) => [isMade(change) ? aside(path) : path, change]));
}
export const asideIn = (name: string, path: string) =>
  path.startsWith(`${name}/`) ? name + ASIDE + path.slice(name.length) : path;
export const isAside = (path: string) => path.includes(ASIDE);
/** Gives what was set aside its name again. False when there is nothing. */
export function takeUpAside(changes: TaskChanges): boolean {
  const paths = [...changes.undone].flatMap(([path, { from = "" }]) => [path, from]);
  if (![...paths, ...changes.folders.keys()].some(isAside)) return false;
  const up = (path: string) => path.replace(ASIDE, "");
  changes.undone = withNames(changes.undone, up);
  changes.folders = new Map([...changes.folders].map(([path, change]) => [up(path), change]));
  return true;
}

/** Every folder above these paths. */
export const foldersAbove = (paths: Iterable<string>): Set<string> =>
  new Set([...paths].flatMap((path) => path.split("/").map((_, at, names) => names.slice(0, at).join("/"))));

/**
 * Tells whether a file of this name, or something that lay in a folder of it, is known by that name, once other folders were
 * renamed: it is not the one, or in the one, that gets the name now.
 */
export function knownFolders(all: Iterable<TaskChanges>): (name: string, steps: readonly Step[]) => boolean {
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

/** The task gave a folder its new name, which everything in it follows already. */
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
 * A folder that the task had renamed is not there any more, and something else may have its name: what was in it goes by its first
 * name again.
 */
export function forgetMove(changes: TaskChanges, { from, to }: Step) {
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

/** The paths with those that their files were moved from or to: they are decided together. */
export function withPartners(entries: ChangesByPath, paths: Iterable<string>): Set<string> {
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

/** What was put back last. Where folders had other names by then, only all of it together can be taken back. */
export function lastUndone(undone: ChangesByPath): ChangesByPath {
  const hasFolders = [...undone].some(([path, { after, from = "" }]) => isFolderMark(after) || isAside(path) || isAside(from));
  const last = [...undone.values()].reduce((latest, { undoneAt = 0 }) => Math.max(latest, undoneAt), 0);
  return hasFolders ? undone : new Map([...undone].filter(([, { undoneAt = 0 }]) => undoneAt === last));
}

/** What was changed or removed for good: nothing of it was kept, and it did not only get another name. */
export function lostFiles(entries: ChangesByPath, hasCopy: HasCopy): Set<string> {
  const moved = targetsIn(entries);
  const isLost = ([path, { before, after }]: [string, Change]) =>
    isCopied(before) && !sameContent(before, after) && !hasCopy(before) && !moved.has(path);
  return new Set([...entries].filter(isLost).map(([path]) => path));
}

/** What a person sees as one change: a file that has another name now is not also a removed one. */
export function rowsOf(entries: ChangesByPath): string[] {
  const moved = targetsIn(entries);
  return [...entries].filter(([path, { after }]) => !(after === null && moved.has(path))).map(([path]) => path);
}
