/**
 * Takes a snapshot that is consistent although files change during the scan. An item that is renamed meanwhile may be found under both
 * names or under neither, so an item counts as removed or moved only if a second scan agrees.
 */
import { type FolderSnapshot, type Item, identityOf, isKnown, type LookOptions, snapshotFolder } from "./folder-snapshot.ts";

/** Maximum number of scans. If the folder keeps changing, undecided paths are left for the next snapshot. */
const MAX_LOOKS = 5;
const LONGEST_MS = 5_000;
/** Resolution of file times in ms: two writes within this time may have the same time. */
const CLOCK_TICK_MS = 20;

/** `unsettled`: some paths still have their earlier state, so the folder should be scanned again. */
type Steady = { now: FolderSnapshot; unsettled: boolean };

type Options = Omit<LookOptions, "reuse"> & {
  /**
   * Whether a program is writing there now. Programs empty a file before they rewrite it, so the earlier text of an empty file is preserved
   * until new content appears.
   */
  isAtWork: boolean;
};

/** Returns a snapshot of the folder. `seen` is the previous one. */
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
  // Items that the next scan finds missing may have been removed since the earlier snapshot.
  now.at = seen.at;
  return { now, unsettled: true };
}

const isEmptied = (before: Item, now: Item | undefined) => before.size > 0 && now?.kind === "file" && now.size === 0;

/** Linux empties a file shortly before it updates the file's time. Until then, the change looks like an earlier save by the person. */
const isBeforeItsTime = (before: Item, now: Item) =>
  now.ctimeMs === before.ctimeMs && before.readAt - before.ctimeMs > CLOCK_TICK_MS;

/**
 * Returns paths that need a second scan: missing items, items that disappeared during the scan, and items that were found under their old
 * and a new name.
 */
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
