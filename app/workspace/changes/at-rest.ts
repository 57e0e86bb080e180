/**
 * A change of which nothing is there, since another task took it back, the person did, or Git has another branch there, is at rest:
 * nobody sees it, and what the file holds meanwhile is not the task's. Should the task's work be there again, so is the change.
 */
import { asGoodAs, type Change, type Content, hasNewMode, isCopied, isFolderMark, sameContent, sizeIn } from "./change.ts";
import type { Difference } from "./compare.ts";
import { contentOf, type FolderSnapshot, type State } from "./snapshot.ts";
import { type Changes, type TaskChanges, withPartners } from "./task-changes.ts";

type States = ReadonlyMap<string, State>;

/** The changes for which something holds, also for the files that they got their names from or gave them to. */
function allWith(changes: Changes, holds: (path: string, change: Change) => boolean): [string, Change][] {
  const targets = new Map([...changes].map(([path, { from }]) => [from, path]));
  const isSo = (path: string | undefined) => {
    const change = path === undefined ? undefined : changes.get(path);
    return !change || holds(path!, change);
  };
  return [...changes].filter(([path, { from }]) => isSo(path) && isSo(from) && isSo(targets.get(path)));
}

/**
 * Lays to rest what is as it was before the task. Only what an undo did that was cut off has a way back. True when there was such a
 * file.
 */
export function layToRest({ entries, undone, resting, undoing }: TaskChanges, now: States): boolean {
  const targets = new Map([...entries].map(([path, { from }]) => [from, path]));
  const done = allWith(entries, (path, change) => {
    const { content, mode } = now.get(path)!;
    const isAsBefore = !hasNewMode(change) || mode === change.mode;
    return !isFolderMark(change.after) && isAsBefore && sameContent(content, change.before);
  });
  for (const [path, change] of done) {
    const { before, after, mode, newMode } = change;
    const from = targets.get(path);
    entries.delete(path);
    if (!undoing) resting.set(path, change);
    else undone.set(path, { before: after, after: before, mode: newMode, newMode: mode, ...(from !== undefined && { from }) });
  }
  return done.length > 0;
}

/** A picture that Git brings again is another file on the disk: it is listed, as one that was edited. */
const hasItsSize = (now: Content | null, then: Content | null) => isCopied(now) && isCopied(then) && sizeIn(now) === sizeIn(then);

/** Takes up what is again exactly as the task had left it. True when there was such a file. */
export function takeUp({ entries, resting }: TaskChanges, now: States): boolean {
  const back = allWith(resting, (path, { before, after, newMode }) => {
    const state = now.get(path);
    if (!state || entries.has(path) || !(asGoodAs(state.content, after) || hasItsSize(state.content, after))) return false;
    // Git keeps few permissions: they count where nothing else was changed.
    return !sameContent(before, after) || state.mode === newMode;
  });
  for (const [path, change] of back) {
    resting.delete(path);
    entries.set(path, change);
  }
  return back.length > 0;
}

/**
 * Before a task's new changes are added: what rests under their paths goes on where the task found its own work again, and is over
 * where it found something else.
 */
export function endRest(changes: TaskChanges, differences: readonly Difference[], seen: FolderSnapshot) {
  const { resting } = changes;
  if (resting.size === 0) return;
  const touched = withPartners(
    resting,
    differences.map(({ path }) => path),
  );
  const found = new Map<string, State>();
  for (const path of touched) {
    const item = seen.items.get(path);
    found.set(path, { content: item && item.kind !== "folder" ? contentOf(item) : null });
  }
  for (const { path, before, mode } of [...differences].reverse())
    if (touched.has(path)) found.set(path, { content: before, mode });
  takeUp(changes, found);
  for (const path of touched) resting.delete(path);
}
