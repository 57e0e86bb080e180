/**
 * Separates what Git brought into a folder from the work of tasks: other people's commits after a clone, a pull or a merge, or another
 * branch. An undo preserves these files, because reverting them would remove them from the project with the next commit.
 * Each change stores the Git state before it. What has happened since is read from Git when needed, so the result doesn't depend on when
 * the folder was scanned. If in doubt, a file is preserved.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { readGit } from "../../git/run-git.ts";
import { type Change, hasConflictMarkers, hasContent, isFolderMark } from "./change.ts";
import type { Difference } from "./compare.ts";
import { type FolderSnapshot, isKnown, statesAt } from "./folder-snapshot.ts";
import {
  applyGitChange,
  createHistories,
  folderOf,
  type GitVersion,
  gitChangeOf,
  type History,
  insideOf,
  isSame,
  MAX_KNOWN,
  matchesVersion,
  NOWHERE,
  plainTextOf,
} from "./git-history.ts";
import { foldersAbove, type TaskChanges } from "./task-changes.ts";

/** Returns the Git state, at the last scan, of the repository that contains this file. */
function standAt(path: string, seen: FolderSnapshot, now: FolderSnapshot): string {
  const folder = folderOf(path);
  // A repository that was created since the last scan had no state.
  return seen.git[folder] ?? (folder === "" || now.items.has(`${folder}/.git`) ? NOWHERE : standAt(folder, seen, now));
}

/** Whether Git may have changed this file. */
const isTouched = (history: History, path: string) => history.ways?.all.has(insideOf(history, path)) ?? true;

type Work = Pick<Change, "before" | "after" | "mode" | "newMode" | "from" | "brought" | "shared" | "stand">;

/**
 * Returns a change without what Git brought: that becomes a part of `before`, so an undo preserves it. Returns null if nothing else is
 * left. If the two can't be separated, marks the change as `brought` and `shared`. `there`: current content of the file.
 */
async function withoutGitChange<T extends Work>(
  path: string,
  change: T,
  history: History,
  there = change.after,
): Promise<T | null> {
  const joined = { ...change, brought: true, shared: true };
  if (!isTouched(history, path)) return change;
  if (!history.ways) return joined;
  const way = await gitChangeOf(history, path);
  if (!way) return joined;
  if (isSame(way.old, way.next) && way.old?.mode === way.next?.mode) return change;
  const before = await applyGitChange(history, path, way, change.before);
  if (before !== null && (await matchesVersion(history, change.after, before)))
    return history.isOpen && hasConflictMarkers(change.after) ? joined : null;
  let left = change;
  if (!hasContent(there, change.after, change.before)) {
    const after = await applyGitChange(history, path, way, change.after);
    // The task's work is missing, as on another branch, and may come back.
    if (before !== null && after !== null && isSame(after, before)) return change;
    if (after === null || !(await matchesVersion(history, there, after)))
      return change.brought ? change : { ...change, brought: true };
    left = { ...change, after: there };
  }
  // Git overwrote work that wasn't committed. Only an undo can restore it, so preserve the change.
  if (before === null) return (await matchesVersion(history, left.after, way.next)) ? left : joined;
  // Both texts now match the current Git state, which may be reverted. From here on, the change is compared with this state.
  const moved = { ...left, stand: history.stand };
  if (await matchesVersion(history, change.before, before)) return left === change ? change : moved;
  const { from, ...changed } = moved;
  if (!before) return { ...changed, before: null } as T;
  const text = await plainTextOf(history, path, before);
  if (text === null || hasConflictMarkers(text)) return joined;
  const isProgram = before.mode === "100755";
  const mode = Boolean((change.newMode ?? 0) & 0o100) === isProgram ? change.newMode : change.mode;
  return { ...changed, before: text, mode } as T;
}

/** Returns the original path of a file that was committed here, if the same commit only renamed it. */
function firstNameOf(path: string, history: History): string | undefined {
  const inside = insideOf(history, path);
  for (const ways of history.ways?.made ?? []) {
    const { old, next } = ways.get(inside) ?? {};
    const first = next && !old && [...ways].find(([, way]) => way.old?.id === next.id && !way.next);
    if (first) return path.slice(0, path.length - inside.length) + first[0];
  }
  return undefined;
}

/**
 * Returns the differences between two scans without what only Git changed, and the paths of the latter. While a command is running, Git may
 * not have finished: `now` then keeps the earlier state of these paths.
 */
export async function gitChangesBetween(
  dir: string,
  differences: readonly Difference[],
  seen: FolderSnapshot,
  now: FolderSnapshot,
) {
  const historyOf = createHistories(dir);
  const isMidway = now.git === seen.git;
  const left: Difference[] = [];
  const brought: string[] = [];
  for (const difference of differences) {
    const { path, before, after } = difference;
    // The `.git` file of a linked worktree or of an inner repository.
    if (path.endsWith("/.git") && after !== null) continue;
    const stand = standAt(path, seen, now);
    const history = hasConflictMarkers(before) ? null : await historyOf(path, stand);
    const isWhole =
      history?.ways && isTouched(history, path) && (isMidway || !(await withoutGitChange(path, difference, history)));
    if (isWhole) brought.push(path);
    else left.push({ ...difference, stand });
  }
  const held = isMidway ? [...brought, ...foldersAbove(brought)] : [];
  // The next scan must find changes since the earlier snapshot.
  if (held.length > 0) now.at = seen.at;
  for (const path of held) {
    const item = seen.items.get(path);
    if (item && !(item.kind === "folder" && now.items.has(path))) now.items.set(path, item);
    else if (!item) now.items.delete(path);
    now.missing.delete(path);
  }
  const paths = new Set(left.map(({ path }) => path));
  const own = left.map(({ from, ...rest }) => (from !== undefined && paths.has(from) ? { ...rest, from } : rest));
  return { own: await withRemoved(dir, own, { seen, now, historyOf }), brought };
}

/** Adds files that Git brought and that the same command moved or removed: no scan has ever found them. */
async function withRemoved(
  dir: string,
  own: Difference[],
  { seen, now, historyOf }: { seen: FolderSnapshot; now: FolderSnapshot; historyOf: ReturnType<typeof createHistories> },
): Promise<Difference[]> {
  const removed: Difference[] = [];
  for (const [home, stand] of Object.entries(seen.git)) {
    const pathOf = (inside: string) => (home ? `${home}/${inside}` : inside);
    const history = await historyOf(pathOf(".git"), stand);
    const last = new Map<string, GitVersion | undefined>();
    // The command may have committed the removal.
    for (const ways of history?.ways?.made.toReversed() ?? []) for (const [inside, { old }] of ways) last.set(inside, old);
    for (const [inside, { next }] of history?.ways?.all ?? []) if (next) last.set(inside, next);
    const missing = [...last].flatMap(([inside, next]) => {
      const path = pathOf(inside);
      const isGone = !now.items.has(path) && isKnown(now, path) && !existsSync(join(dir, path));
      return next && isGone ? [{ path, inside, next }] : [];
    });
    if (!history || missing.length === 0) continue;
    // With a sparse checkout, only a part of the project is in the folder.
    const left = (await readGit(history.folder, ["ls-files", "-t", "-z"])).stdout.split("\0");
    const isLeftOut = new Set(left.filter((line) => line.startsWith("S ")).map((line) => line.slice(2)));
    for (const [at, { path, inside, next }] of missing.entries()) {
      if (isLeftOut.has(inside) || next.mode === "160000") continue;
      const before = at < MAX_KNOWN ? await plainTextOf(history, path, next) : null;
      const mode = next.mode === "100755" ? 0o755 : 0o644;
      if (before !== null) {
        if (!seen.items.has(path)) removed.push({ path, before, after: null, mode, since: seen.at, at: now.at, stand });
        continue;
      }
      // The original can't be restored from Git, so an undo preserves the file under its new name.
      for (const one of own)
        if (one.before === null && (await matchesVersion(history, one.after, next)))
          Object.assign(one, { brought: true, shared: true });
    }
  }
  return [...own, ...removed];
}

/**
 * Removes what Git brought from a task's changes. Needed again later, because Git may log an operation only after it has written the files.
 * `wholeOnly`: changes that are only partly Git's stay as they are, since more differences will be added. Returns whether anything changed.
 */
export async function removeGitChanges({ dir, entries, folders }: TaskChanges, wholeOnly = false): Promise<boolean> {
  const historyOf = createHistories(dir);
  const touched: [string, Change, History][] = [];
  for (const [path, change] of entries) {
    if (change.stand === undefined || (change.brought && change.shared) || isFolderMark(change.after)) continue;
    const history = await historyOf(path, change.stand);
    if (history && isTouched(history, path)) touched.push([path, change, history]);
  }
  const paths = wholeOnly ? [] : touched.map(([path]) => path);
  const states = await statesAt(dir, paths);
  const gone: string[] = [];
  let isChanged = false;
  for (const [path, change, history] of touched) {
    const left = await withoutGitChange(path, change, history, states.get(path)?.content);
    if (left === change || (left && wholeOnly)) continue;
    isChanged = true;
    const first = left?.brought && left.before === null && left.from === undefined ? firstNameOf(path, history) : undefined;
    // Both names belong to one file, which is preserved or restored as a whole.
    const isRenamed = first !== undefined && entries.get(first)?.after === null;
    if (left) entries.set(path, isRenamed ? { ...left, from: first } : left);
    else gone.push(path);
  }
  for (const path of gone) entries.delete(path);
  for (const [path, { from, ...change }] of gone.length > 0 ? [...entries] : [])
    if (from !== undefined && gone.includes(from)) entries.set(path, change);
  // Folders of these files came from Git, too.
  for (const folder of foldersAbove(gone)) folders.delete(folder);
  return isChanged;
}
