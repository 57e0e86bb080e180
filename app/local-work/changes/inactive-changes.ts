/**
 * Decides which changes are listed, depending on what is in the folder now. This never modifies the stored changes.
 * A change is inactive while nothing of it is in the folder: the person or another task reverted it, or another Git branch is checked out.
 * An undone change whose content is in the folder again becomes a normal change.
 */
import { type Change, hasContent, hasNewMode, isFolderMark, isUnchanged, movedPath, sameContent } from "./change.ts";
import type { Difference, FolderRename } from "./compare.ts";
import type { FileBackups } from "./file-backups.ts";
import { contentOf, contentsAt, type FolderSnapshot, isFolderState, modeOf, type State } from "./folder-snapshot.ts";
import { type ChangesByPath, isTemporaryName, type TaskChanges, targetsIn, withRenamedPaths } from "./task-changes.ts";

type Found = {
  states: ReadonlyMap<string, State>;
  /** Renames that were reverted: folders that have their original names again, inner ones first. */
  away: readonly FolderRename[];
};

async function findNow(dir: string, changes: ChangesByPath, copies: FileBackups): Promise<Found> {
  const away: FolderRename[] = [];
  const place = (path: string) => away.reduce(movedPath, path);
  const moves = [...changes].filter(([, { after }]) => isFolderMark(after)).sort(([a], [b]) => a.length - b.length);
  for (const [path, { from }] of moves) {
    const [there, before] = await contentsAt(dir, [path, place(from!)]);
    if (!isFolderState(there!) && isFolderState(before!)) away.unshift({ from: path, to: from! });
  }
  const states = await copies.statesOf(
    dir,
    [...changes].map(([path, change]) => [place(path), change]),
  );
  return { away, states: new Map([...changes.keys()].map((path, at) => [path, states[at]!])) };
}

/** Returns the inactive changes. Files that took each other's names are inactive only together. */
function findInactive(changes: ChangesByPath, { states, away }: Found): ChangesByPath {
  const targets = targetsIn(changes);
  function rests(path: string | undefined): boolean {
    const change = path === undefined ? undefined : changes.get(path);
    if (!change) return true;
    if (isFolderMark(change.after)) return change.from === path || away.some(({ from }) => from === path);
    const { content, mode } = states.get(path!)!;
    return hasContent(content, change.before, change.after) && (!hasNewMode(change) || mode === change.mode);
  }
  return new Map([...changes].filter(([path, { from }]) => rests(path) && rests(from) && rests(targets.get(path))));
}

/**
 * Returns the active changes. If the person gave a file its original name back and continued editing it, only the task's edits of its
 * content remain.
 */
function findActive(changes: ChangesByPath, found: Found): ChangesByPath {
  const resting = findInactive(changes, found);
  const there = new Map([...changes].filter(([path]) => !resting.has(path)));
  const contentAt = (path: string) => found.states.get(path)?.content ?? null;
  for (const [path, { from, before, after, newMode }] of there) {
    const isGone = before === null && contentAt(path) === null && !isFolderMark(after);
    if (from === undefined || !isGone || contentAt(from) === null) continue;
    there.delete(path);
    const first = there.get(from);
    if (first?.after !== null) continue;
    const change = { ...first, after, newMode };
    if (isUnchanged(change)) there.delete(from);
    else there.set(from, change);
  }
  return there;
}

/** Returns the reverse of a change. `from`: new path of the file, if the change moved it. */
export const reverseChange = (
  { before, after, mode, newMode, savedBetween, doubtful, moreInTrash, others }: Change,
  from: string | undefined,
): Change => ({
  before: after,
  after: before,
  mode: newMode,
  newMode: mode,
  ...(savedBetween && { savedBetween }),
  ...(doubtful && { doubtful }),
  ...(moreInTrash && { moreInTrash }),
  ...(others && { others }),
  ...(from !== undefined && { from }),
});

/** Moves inactive changes from one list to the other, in reverse. */
function moveReversed(changes: TaskChanges, list: "entries" | "undone", resting: ChangesByPath, away: Found["away"] = []) {
  const targets = targetsIn(resting);
  const place = (path: string) => away.reduce(movedPath, path);
  const other = changes[list === "entries" ? "undone" : "entries"];
  for (const path of resting.keys()) changes[list].delete(path);
  for (const [path, change] of resting) {
    const target = targets.get(path);
    if (isFolderMark(change.after)) other.set(change.from!, { before: null, after: change.after, from: path });
    else other.set(place(path), reverseChange(change, target && place(target)));
  }
}

/** If Git restored another text that the task had written into a file, updates the change to this text. */
function followTexts(changes: TaskChanges, states: Found["states"]) {
  for (const [list, own] of [["entries", "after"] as const, ["undone", "before"] as const]) {
    for (const [path, change] of changes[list]) {
      const { [own]: last, others = [] } = change;
      const state = states.get(path);
      const text = state && others.find((other) => hasContent(state.content, other, last));
      if (text === undefined) continue;
      changes[list].set(path, { ...change, [own]: text, others: [last, ...others.filter((other) => other !== text)] });
    }
  }
}

/** Returns the undone changes of all tasks in a folder. */
export type UndoneIn = (dir: string) => Promise<readonly ChangesByPath[]>;

/**
 * Moves undone changes whose content is in the folder again back to `entries`. Returns the exceptions, which another undo caused: if a task
 * reverted another task's work and both are undone, neither has changed anything.
 */
export async function reactivateUndone(changes: TaskChanges, copies: FileBackups, undoneIn: UndoneIn): Promise<ChangesByPath> {
  const several = [...changes.entries, ...changes.undone].filter(([path, { others }]) => others && !isTemporaryName(path));
  const states = await copies.statesOf(changes.dir, several);
  followTexts(changes, new Map(several.map(([path], at) => [path, states[at]!])));

  const undone = new Map([...changes.undone].filter(([path, { from = "" }]) => !isTemporaryName(path) && !isTemporaryName(from)));
  const found = await findNow(changes.dir, undone, copies);
  const resting = findInactive(undone, found);
  const lists = resting.size > 0 ? await undoneIn(changes.dir) : [];
  const isPutBack = ([path, { before, from }]: [string, Change]) =>
    from === path || lists.some((list) => list.has(path) && sameContent(list.get(path)!.after, before));
  const putBack = withRenamedPaths(
    resting,
    [...resting].filter(isPutBack).map(([path]) => path),
  );
  moveReversed(changes, "undone", new Map([...resting].filter(([path]) => !putBack.has(path))), found.away);
  return new Map([...resting].filter(([path]) => putBack.has(path)));
}

/** Crash recovery: finds out which changes an interrupted undo had already reverted. */
export async function noteUndone(changes: TaskChanges, copies: FileBackups) {
  const found = await findNow(changes.dir, changes.entries, copies);
  moveReversed(changes, "entries", findInactive(changes.entries, found), found.away);
}

export const readActiveChanges = async (dir: string, changes: ChangesByPath, copies: FileBackups) =>
  findActive(changes, await findNow(dir, changes, copies));

/** Returns the changes as the person sees them now, with the current state of their paths. */
export async function presentOf(
  kept: TaskChanges,
  copies: FileBackups,
  undoneIn: UndoneIn,
): Promise<TaskChanges & Pick<Found, "states">> {
  const changes = { ...kept, entries: new Map(kept.entries), undone: new Map(kept.undone) };
  for (const path of (await reactivateUndone(changes, copies, undoneIn)).keys()) changes.undone.delete(path);
  const found = await findNow(changes.dir, changes.entries, copies);
  return { ...changes, entries: findActive(changes.entries, found), states: found.states };
}

/**
 * Called before new differences of a task are added. Updates earlier changes of the same files to what the task found, which may be its own
 * restored work.
 */
export function updateBeforeAdding(changes: TaskChanges, differences: readonly Difference[], seen: FolderSnapshot) {
  const paths = differences.map(({ path }) => path);
  const states = new Map<string, State>();
  for (const path of [...withRenamedPaths(changes.entries, paths), ...withRenamedPaths(changes.undone, paths)]) {
    const item = seen.items.get(path);
    states.set(path, item && item.kind !== "folder" ? { content: contentOf(item), mode: modeOf(item) } : { content: null });
  }
  for (const { path, before, mode } of [...differences].reverse())
    if (states.has(path)) states.set(path, { content: before, mode });
  followTexts(changes, states);
  const touchedIn = (list: ChangesByPath) => new Map([...withRenamedPaths(list, paths)].map((path) => [path, list.get(path)!]));
  const found = { states, away: [] };

  const undone = touchedIn(changes.undone);
  const again = findInactive(undone, found);
  const renamed = renamedIn(undone);
  const isPutBack = (path: string, { before, after }: Change) =>
    !renamed.has(path) && hasContent(states.get(path)!.content, after, before);
  moveReversed(changes, "undone", new Map([...undone].filter(([path, change]) => again.has(path) || isPutBack(path, change))));
  // Once the task writes a file again, an earlier undo of this file can't be redone.
  for (const path of undone.keys()) changes.undone.delete(path);

  const entries = touchedIn(changes.entries);
  const resting = findInactive(entries, found);
  const next = new Map([...resting, ...findActive(entries, found)]);
  const isOther = ({ path, after }: Difference) => resting.has(path) && !sameContent(resting.get(path)!.after, after);
  const others = differences.filter(isOther).map(({ path }) => path);
  const renamedAtRest = renamedIn(resting);
  for (const path of withRenamedPaths(resting, others)) {
    if (renamedAtRest.has(path)) next.delete(path);
    else next.set(path, restartChange(resting.get(path)!, states.get(path)!));
  }
  for (const path of entries.keys()) {
    const change = next.get(path);
    if (change) changes.entries.set(path, change);
    else changes.entries.delete(path);
  }
}

/** Returns both names of each renamed file or folder. */
const renamedIn = (changes: ChangesByPath) => new Set([...targetsIn(changes)].flat());

/** Restarts an inactive change, because the task changes the file again. Stores its earlier text, since Git may bring it back. */
function restartChange({ after, others = [], ...change }: Change, { content, mode }: State): Change {
  const last = sameContent(after, content) ? [] : [after];
  return { ...change, before: content, after: content, mode, newMode: mode, others: [...last, ...others] };
}
