/**
 * Looking at a folder takes a while, and what gets another name meanwhile may be met under both names or under neither. So nothing
 * counts as gone, or as moved, before a second look says the same.
 */
import { type FolderSnapshot, type Item, identityOf, isKnown, type LookOptions, snapshotFolder } from "./folder-snapshot.ts";

/** In a folder that never rests, what is still in doubt waits for the next time. */
const MAX_LOOKS = 5;
const LONGEST_MS = 5_000;
/** What happens to a file within this time may leave it with one and the same time. */
const CLOCK_TICK_MS = 20;

/** `unsettled`: something stands as it was before, and the folder should be looked at again. */
type Steady = { now: FolderSnapshot; unsettled: boolean };

type Options = Omit<LookOptions, "reuse"> & {
  /** Somebody writes there just now. Whoever writes a file anew empties it first: its text stands until there is another one. */
  isAtWork: boolean;
};

/** The folder as it is now, after `seen`. */
export async function takeStableSnapshot(
  dir: string,
  seen: FolderSnapshot | null,
  { isAtWork, ...options }: Options,
): Promise<Steady> {
  const until = Date.now() + LONGEST_MS;
  let now = await snapshotFolder(dir, { ...options, reuse: seen ?? undefined });
  if (!seen) return { now, unsettled: false };
  let doubts = doubtsAbout(seen, now);
  let fresh = [...doubts];
  for (let looks = 1; fresh.length > 0 && looks < MAX_LOOKS && (looks === 1 || Date.now() < until); looks++) {
    const next = await snapshotFolder(dir, { ...options, reuse: now });
    const later = doubtsAbout(seen, next);
    fresh = [...later].filter((path) => !doubts.has(path));
    [now, doubts] = [next, later];
  }
  if (fresh.length === 0) doubts.clear();
  for (const [path, item] of seen.items) {
    const next = now.items.get(path);
    if (isEmptied(item, next) && (isAtWork || isBeforeItsTime(item, next!))) doubts.add(path);
  }
  if (doubts.size === 0) return { now, unsettled: false };
  for (const path of doubts) {
    const item = seen.items.get(path);
    if (item) now.items.set(path, item);
    else now.items.delete(path);
    now.missing.delete(path);
  }
  // What is found to be gone later may have been so since then.
  now.at = seen.at;
  return { now, unsettled: true };
}

const isEmptied = (before: Item, now: Item | undefined) => before.size > 0 && now?.kind === "file" && now.size === 0;

/** Linux empties a file a moment before it changes the file's time: until then this looks like somebody's earlier save. */
const isBeforeItsTime = (before: Item, now: Item) =>
  now.ctimeMs === before.ctimeMs && before.readAt - before.ctimeMs > CLOCK_TICK_MS;

/** What was there and is not, what went while it was looked at, and what is there under a new name as well as the old one. */
function doubtsAbout(seen: FolderSnapshot, now: FolderSnapshot): Set<string> {
  const doubts = new Set(now.vanished);
  const names = new Map<string, string>();
  for (const [path, item] of seen.items) {
    const next = now.items.get(path);
    const id = identityOf(item);
    if (!next && isKnown(now, path)) doubts.add(path);
    if (next && id !== null && identityOf(next) === id) names.set(id, path);
  }
  for (const [path, item] of now.items) {
    const other = names.get(identityOf(item) ?? "");
    const last = seen.items.get(path);
    if (other !== undefined && other !== path && (!last || identityOf(last) !== identityOf(item))) doubts.add(path);
  }
  return doubts;
}
