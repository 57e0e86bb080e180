/*
 * Keeps the listings of a folder tree in React state and reads them level by level. Expanding a
 * folder reads it if it has no listing yet, and a refresh reads every expanded folder again. Reads
 * of one path may overlap, so only the answer to the latest one is applied.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { LocalEngineError, readEngineFile } from "../engine/engine-client.ts";
import type { EngineFile } from "../engine/engine-records.ts";
import { isWithin } from "./open-files.ts";
import type { Listings } from "./tree-rows.ts";

/**
 * Compares digits as numbers, so "file2" comes before "file10".
 */
const names = new Intl.Collator(undefined, { numeric: true });
const isFolder = ({ type }: EngineFile) => type === "directory";
/** The engine returns folder paths with a trailing slash. The rest of the code uses paths without it. */
const tidy = (entries: readonly EngineFile[]) =>
  entries
    .map((entry) => ({ ...entry, path: entry.path.replace(/[\\/]+$/, "") }))
    .sort((a, b) => Number(isFolder(b)) - Number(isFolder(a)) || names.compare(a.name, b.name));

/** Content of a folder. Subfolders are read when they are expanded. The empty path is the folder itself. */
export function useFolderTree(folder: string, refreshKey: unknown) {
  const [listings, setListings] = useState<Listings>({});
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set([""]));
  const [error, setError] = useState<string | null>(null);
  // Number of the latest read by path. An older read that ends later sees a higher number and
  // changes nothing.
  const turns = useRef<Record<string, number>>({});
  // Lets `refresh` see the current state without depending on it. Otherwise each toggle would
  // create a new `refresh`, and the effect would read all expanded folders again.
  const latest = useRef({ expanded, listings });
  latest.current = { expanded, listings };

  const read = useCallback(
    async (path: string) => {
      const turn = (turns.current[path] ?? 0) + 1;
      turns.current[path] = turn;
      const isLast = () => turns.current[path] === turn;
      try {
        const entries = await readEngineFile(folder, path);
        if (!isLast()) return;
        setListings((before) => ({ ...before, [path]: tidy(entries) }));
        setError(null);
      } catch (error) {
        if (!isLast()) return;
        // A failed read keeps the entries that were loaded before. Null is stored only if there
        // were none.
        setListings((before) => ({ ...before, [path]: before[path] ?? null }));
        if (path === "") setError(error instanceof LocalEngineError ? error.message : "Could not read the folder.");
      }
    },
    [folder],
  );
  const refresh = useCallback(() => {
    for (const path of latest.current.expanded) void read(path);
  }, [read]);
  useEffect(refresh, [refresh, refreshKey]);

  return {
    listings,
    expanded,
    error,
    refresh,
    toggle(path: string) {
      const next = new Set(expanded);
      // `delete` returns false if the folder wasn't expanded, so in that case it is added.
      if (!next.delete(path)) {
        next.add(path);
        // A listing of null also counts as missing, so expanding an unreadable folder again
        // retries the read.
        if (!listings[path]) void read(path);
      }
      setExpanded(next);
    },
    /** Updates the tree after the item at this path was renamed or deleted. */
    forget(path: string) {
      setExpanded((before) => new Set([...before].filter((item) => !isWithin(item, path))));
      setListings((before) => Object.fromEntries(Object.entries(before).filter(([item]) => !isWithin(item, path))));
      // The longest path is the nearest loaded parent. If "a/b/c" is deleted while "a" and "a/b"
      // are loaded, "a/b" is read again. Without such a parent, the root is read.
      const parents = Object.keys(latest.current.listings).filter((item) => item && item !== path && isWithin(path, item));
      void read(parents.sort((a, b) => b.length - a.length)[0] ?? "");
    },
  };
}
export type FolderTree = ReturnType<typeof useFolderTree>;
