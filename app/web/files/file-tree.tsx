import { useEffect, useMemo, useRef, useState } from "react";
import { ChevronRight, FileIcon, Folder, FolderOpen } from "../ui/index.ts";
import { treeRows } from "./tree-rows.ts";
import type { FolderTree } from "./use-folder-tree.ts";

const ROW_HEIGHT = 26;
/** Maximum number of rendered rows. Longer lists are virtualized. */
const ROWS_AT_ONCE = 400;

type Props = {
  tree: FolderTree;
  /** Path of the selected file. */
  active: string | null;
  isUnsaved: (path: string) => boolean;
  onOpen: (path: string) => void;
};

export function FileTree({ tree, active, isUnsaved, onOpen }: Props) {
  const { listings, expanded } = tree;
  const rows = useMemo(() => treeRows(listings, expanded), [listings, expanded]);
  const place = useRef<HTMLDivElement>(null);
  const first = useFirstRow(place, rows.length);
  if (listings[""]?.length === 0) return <p className="px-3 py-2 text-ink-soft">This folder is empty.</p>;
  return (
    <div ref={place} style={{ height: rows.length * ROW_HEIGHT, paddingTop: first * ROW_HEIGHT }}>
      {rows.slice(first, first + ROWS_AT_ONCE).map((row) => {
        const indent = { paddingLeft: 8 + row.depth * 14 };
        if ("note" in row) {
          return (
            <p key={row.path} role="status" className="files-note" style={indent}>
              {row.note}
            </p>
          );
        }
        const { entry } = row;
        const isFolder = entry.type === "directory";
        const isOpen = isFolder && expanded.has(entry.path);
        const Icon = isFolder ? (isOpen ? FolderOpen : Folder) : FileIcon;
        return (
          <button
            key={entry.path}
            type="button"
            className={`files-row ${entry.ignored ? "opacity-55" : ""}`}
            style={indent}
            title={entry.path}
            aria-expanded={isFolder ? isOpen : undefined}
            aria-current={entry.path === active ? "true" : undefined}
            data-path={entry.path}
            data-folder={isFolder ? "" : undefined}
            onClick={() => (isFolder ? tree.toggle(entry.path) : onOpen(entry.path))}
          >
            <ChevronRight
              className={`size-3 flex-none text-ink-faint transition-transform ${isOpen ? "rotate-90" : ""} ${isFolder ? "" : "invisible"}`}
            />
            <Icon className="size-3.5 flex-none text-ink-soft" />
            <span className="truncate">{entry.name}</span>
            {isUnsaved(entry.path) && <UnsavedMark />}
          </button>
        );
      })}
    </div>
  );
}

/** Returns the index of the first row to render, slightly above the visible part. */
function useFirstRow(place: React.RefObject<HTMLElement | null>, count: number): number {
  const [first, setFirst] = useState(0);
  const isLong = count > ROWS_AT_ONCE;
  useEffect(() => {
    const box = place.current?.parentElement;
    if (!isLong || !box) return setFirst(0);
    const follow = () => {
      const above = box.getBoundingClientRect().top - place.current!.getBoundingClientRect().top;
      const top = Math.floor(above / ROW_HEIGHT);
      // Rounded to steps, so that scrolling rarely causes a render.
      const step = ROWS_AT_ONCE / 4;
      setFirst(Math.max(0, Math.floor(top / step) * step - step));
    };
    follow();
    box.addEventListener("scroll", follow, { passive: true });
    return () => box.removeEventListener("scroll", follow);
  }, [place, isLong]);
  return Math.min(first, Math.max(0, count - ROWS_AT_ONCE));
}

export const UnsavedMark = () => (
  <span role="img" aria-label="unsaved" className="flex-none text-live">
    ●
  </span>
);
