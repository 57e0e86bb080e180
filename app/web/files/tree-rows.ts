import type { EngineFile } from "../engine/engine-records.ts";

/** Entries by folder path. Missing while a folder is loading, null if it can't be read. */
export type Listings = Readonly<Record<string, readonly EngineFile[] | null>>;
/** File, folder, or a note in place of a folder's content. */
export type TreeRow = { path: string; depth: number } & ({ entry: EngineFile } | { note: string });

/** Returns the visible rows from top to bottom. */
export function treeRows(listings: Listings, expanded: ReadonlySet<string>, path = "", depth = 0): TreeRow[] {
  const entries = listings[path];
  if (!entries) return [{ path: `${path}/`, depth, note: entries === null ? "This folder can’t be read." : "Reading…" }];
  const rows: TreeRow[] = [];
  for (const entry of entries) {
    rows.push({ path: entry.path, depth, entry });
    if (entry.type !== "directory" || !expanded.has(entry.path)) continue;
    for (const row of treeRows(listings, expanded, entry.path, depth + 1)) rows.push(row);
  }
  return rows;
}
