/**
 * What Git brought into a folder: other people's commits with a clone, a pull or a merge, or another branch. It is no task's work,
 * whoever gave the order, and an undo leaves it: put back, it would be taken out of the project by the next commit.
 *
 * A change remembers how Git stood before it. What lies between that and now is asked of Git each time that it matters, so it makes
 * no difference when somebody looked at the folder. In doubt a file is kept.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { readGit } from "../../git/run-git.ts";
import { type Change, type Content, isFolderMark, isTorn } from "./change.ts";
import type { Difference } from "./compare.ts";
import {
  createHistories,
  folderOf,
  type History,
  insideOf,
  isFrom,
  isSame,
  MOST_KNOWN,
  NOWHERE,
  plainTextOf,
  type Way,
  type Ways,
} from "./git-history.ts";
import { type FolderSnapshot, isKnown } from "./snapshot.ts";
import { foldersAbove, type TaskChanges } from "./task-changes.ts";

/** How Git stood where this file lies when the folder was last looked at. */
function standAt(path: string, seen: FolderSnapshot, now: FolderSnapshot): string {
  const folder = folderOf(path);
  // A repository that came since stood nowhere.
  return seen.git[folder] ?? (folder === "" || now.items.has(`${folder}/.git`) ? NOWHERE : standAt(folder, seen, now));
}

type Work = Pick<Change, "before" | "after" | "mode" | "newMode" | "from" | "brought" | "shared">;

/**
 * A change without what Git brought; null when that is all of it. What was done further is measured from what it brought. Where Git
 * joined others' work with what was done here, that stays in the list with a mark; and so does work that wasn't committed and that Git
 * wrote over, without one, since only an undo leads back to it.
 */
async function withoutBrought<T extends Work>(path: string, change: T, history: History): Promise<T | null> {
  const joined = { ...change, brought: true, shared: true };
  if (!history.ways) return joined;
  const inside = insideOf(history, path);
  const waysIn = (all: readonly Ways[]) => all.flatMap((ways) => ways.get(inside) ?? []);
  const is = (content: Content | null, kept: Way["old"]) => isFrom(history, content, kept);
  const { before, after, newMode = 0 } = change;
  const [brought, made] = [waysIn(history.ways.brought), waysIn(history.ways.made)];
  if (brought.length === 0) return change;
  // What one commit holds was made here, though a merge wrote it once more.
  for (const { old, next } of made) if ((await is(before, old)) && (await is(after, next))) return change;

  let isOnWay = false;
  let ways: Way[] = [];
  for (const [at, way] of brought.entries()) {
    isOnWay = (isOnWay && isSame(way.old, brought[at - 1]!.next)) || (await is(before, way.old));
    // The conflicts of an open merge are for the task to settle, on top of what was here.
    if (isOnWay && (await is(after, way.next))) return history.isOpen && isTorn(after) ? joined : null;
  }
  for (const way of brought) {
    // What came before the change, or led on from it, is no part of it.
    if (await is(after, way.old)) break;
    ways = (await is(before, way.next)) ? [] : [...ways, way];
  }
  if (ways.length === 0) return change;
  const last = ways.at(-1)!.next;
  const isJoined = ways.some(({ old }, at) => at > 0 && !isSame(old, ways[at - 1]!.next));
  if (isJoined || !(await is(before, ways[0]!.old))) return made.length === 0 && (await is(after, last)) ? change : joined;
  const { from, ...changed } = change;
  if (!last) return { ...changed, before: null } as T;
  const text = await plainTextOf(history, path, last);
  if (text === null || isTorn(text)) return joined;
  const isProgram = last.mode === "100755";
  return { ...changed, before: text, mode: Boolean(newMode & 0o100) === isProgram ? change.newMode : change.mode } as T;
}

/** Where a file that was committed here came from, if the same commit only gave it another name. */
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
 * What happened between two looks, without what Git alone did, and the paths of that. While a command is at work, Git may not be done
 * with what it touches: that counts as it was before until then.
 */
export async function broughtBetween(dir: string, differences: readonly Difference[], seen: FolderSnapshot, now: FolderSnapshot) {
  const historyOf = createHistories(dir);
  const isMidway = now.git === seen.git;
  const left: Difference[] = [];
  const brought: string[] = [];
  for (const difference of differences) {
    const { path, before } = difference;
    const stand = standAt(path, seen, now);
    const history = isTorn(before) ? null : await historyOf(path, stand);
    const isTouched = history?.ways?.brought.some((ways) => ways.has(insideOf(history, path)));
    if (isTouched && (isMidway || !(await withoutBrought(path, difference, history!)))) brought.push(path);
    else left.push({ ...difference, stand });
  }
  const held = isMidway ? [...brought, ...foldersAbove(brought)] : [];
  // It may have changed since then.
  if (held.length > 0) now.at = seen.at;
  for (const path of held) {
    const item = seen.items.get(path);
    if (item && !(item.kind === "folder" && now.items.has(path))) now.items.set(path, item);
    else if (!item) now.items.delete(path);
    now.missing.delete(path);
  }
  const paths = new Set(left.map(({ path }) => path));
  const own = left.map(({ from, ...rest }) => (from !== undefined && paths.has(from) ? { ...rest, from } : rest));
  return { own: await withRemoved(dir, own, { seen, now, historyOf }), brought, isMidway };
}

/** Adds what Git brought and the same command moved or removed: no look ever met it. */
async function withRemoved(
  dir: string,
  own: Difference[],
  { seen, now, historyOf }: { seen: FolderSnapshot; now: FolderSnapshot; historyOf: ReturnType<typeof createHistories> },
): Promise<Difference[]> {
  const removed: Difference[] = [];
  for (const [home, stand] of Object.entries(seen.git)) {
    const pathOf = (inside: string) => (home ? `${home}/${inside}` : inside);
    const history = await historyOf(pathOf(".git"), stand);
    const last = new Map(history?.ways?.brought.flatMap((ways) => [...ways]));
    const missing = [...last].flatMap(([inside, { next }]) => {
      const path = pathOf(inside);
      const isGone = !now.items.has(path) && isKnown(now, path) && !existsSync(join(dir, path));
      return next && isGone ? [{ path, inside, next }] : [];
    });
    if (!history || missing.length === 0) continue;
    // Some people have only a part of the project in their folder.
    const left = (await readGit(history.folder, ["ls-files", "-t", "-z"])).stdout.split("\0");
    const isLeftOut = new Set(left.filter((line) => line.startsWith("S ")).map((line) => line.slice(2)));
    for (const [at, { path, inside, next }] of missing.entries()) {
      if (isLeftOut.has(inside) || next.mode === "160000") continue;
      const before = at < MOST_KNOWN ? await plainTextOf(history, path, next) : null;
      const mode = next.mode === "100755" ? 0o755 : 0o644;
      if (before !== null) {
        if (!seen.items.has(path)) removed.push({ path, before, after: null, mode, since: seen.at, at: now.at, stand });
        continue;
      }
      // It can't be had again, so it stays under its new name.
      for (const one of own)
        if (one.before === null && (await isFrom(history, one.after, next))) Object.assign(one, { brought: true, shared: true });
    }
  }
  return [...own, ...removed];
}

/**
 * Takes what Git brought out of a task's changes: it may say so only after it has written the files. `wholeOnly`: nothing else of them
 * is touched, since more is to be added. Gives whether something was.
 */
export async function leaveBrought({ dir, entries, folders }: TaskChanges, wholeOnly = false): Promise<boolean> {
  const historyOf = createHistories(dir);
  const gone: string[] = [];
  let isChanged = false;
  for (const [path, change] of [...entries]) {
    if (change.stand === undefined || (change.brought && change.shared) || isFolderMark(change.after)) continue;
    const history = await historyOf(path, change.stand);
    const left = history ? await withoutBrought(path, change, history) : change;
    if (left === change || (left && wholeOnly)) continue;
    isChanged = true;
    const first = left?.brought && left.before === null && left.from === undefined ? firstNameOf(path, history!) : undefined;
    // Both names are one file, which stays or goes back as a whole.
    const isRenamed = first !== undefined && entries.get(first)?.after === null;
    if (left) entries.set(path, isRenamed ? { ...left, from: first } : left);
    else gone.push(path);
  }
  for (const path of gone) entries.delete(path);
  for (const [path, { from, ...change }] of gone.length > 0 ? [...entries] : [])
    if (from !== undefined && gone.includes(from)) entries.set(path, change);
  // A folder goes with its files.
  for (const folder of foldersAbove(gone)) folders.delete(folder);
  return isChanged;
}
