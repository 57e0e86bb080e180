/*
 * Draws the expanded part of a folder tree as one flat list of rows that can be used by mouse and
 * keyboard. The listings and the set of expanded folders come from the `tree` prop and are changed
 * through its `toggle`; only focus and scroll position are kept here. Long lists get elements for
 * a window of rows, and the height and top padding of the container stand in for the others. A
 * keyboard move records the wanted row first, and an effect focuses it once a render has produced
 * its element. The parent of the tree element has to be the scrolling box.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { ChevronRight, FileIcon, Folder, FolderOpen } from "../ui/index.ts";
import { treeRows } from "./tree-rows.ts";
import type { FolderTree } from "./use-folder-tree.ts";

/**
 * Height of each row in pixels. Total height, top padding and scroll targets are multiples of it,
 * so rows of another height would drift away from their computed places.
 */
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
  const shown = rows.slice(first, first + ROWS_AT_ONCE);
  const [focused, setFocused] = useState<string | null>(null);
  // The tree is one tab stop: the row that last had the focus, or else the open file.
  const tabStop = (shown.find(({ path }) => path === focused) ?? shown.find(({ path }) => path === active) ?? shown[0])?.path;

  /** Row that gets the focus as soon as it is rendered. */
  const next = useRef<string | null>(null);
  // Has no dependency list because the wanted row may appear only some renders later, after the
  // scroll event has moved the window. Until then `next` keeps its path.
  useEffect(() => {
    const row = next.current !== null && place.current?.querySelector<HTMLElement>(`[data-row="${CSS.escape(next.current)}"]`);
    if (!row) return;
    next.current = null;
    row.focus();
  });
  function focusRow(index: number) {
    const row = rows[index];
    // Covers moves past either end, and the -1 that the search for a parent gives on a top-level
    // row.
    if (!row) return;
    next.current = row.path;
    setFocused(row.path);
    // A row outside the window has no element to focus. Scrolling to its computed place moves the
    // window, and the render that follows lets the effect find it.
    if (!shown.includes(row)) place.current!.parentElement!.scrollTop = place.current!.offsetTop + index * ROW_HEIGHT;
  }
  function move(event: KeyboardEvent) {
    const index = rows.findIndex(({ path }) => path === (event.target as HTMLElement).dataset.row);
    const row = rows[index];
    // Combinations with modifier keys stay with the browser and the app's shortcuts.
    if (!row || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const isFolder = "entry" in row && row.entry.type === "directory";
    const isOpen = isFolder && expanded.has(row.path);
    // The order of the branches matters: the right arrow steps into an open folder and only
    // otherwise opens a closed one. The left arrow closes an open folder; on other rows it goes to
    // the nearest earlier row of smaller depth, which is the parent.
    if (event.key === "ArrowDown") focusRow(index + 1);
    else if (event.key === "ArrowUp") focusRow(index - 1);
    else if (event.key === "Home") focusRow(0);
    else if (event.key === "End") focusRow(rows.length - 1);
    else if (event.key === "ArrowRight" && isOpen) focusRow(index + 1);
    else if ((event.key === "ArrowRight" && isFolder) || (event.key === "ArrowLeft" && isOpen)) tree.toggle(row.path);
    else if (event.key === "ArrowLeft") focusRow(rows.findLastIndex(({ depth }, at) => at < index && depth < row.depth));
    else return;
    // Reached only for handled keys, so that they don't also scroll the box. Enter and Space
    // return earlier and still click the row's button.
    event.preventDefault();
  }

  // A root listing that is not there yet is `undefined`, not empty, and falls through to the tree.
  if (listings[""]?.length === 0) return <p className="px-3 py-2 text-ink-soft">This folder is empty.</p>;
  return (
    <div
      ref={place}
      role="tree"
      aria-label="Files"
      style={{ height: rows.length * ROW_HEIGHT, paddingTop: first * ROW_HEIGHT }}
      onKeyDown={move}
      onFocus={({ target }) => setFocused(target.dataset.row ?? null)}
    >
      {shown.map((row) => {
        // Note rows get these too, so arrow keys can pass through them. Depth 2 gives level 3 and
        // 8 + 2 * 14 = 36 pixels of indent.
        const shared = {
          role: "treeitem",
          tabIndex: row.path === tabStop ? 0 : -1,
          "aria-level": row.depth + 1,
          "data-row": row.path,
          style: { paddingLeft: 8 + row.depth * 14 },
        };
        if ("note" in row) {
          return (
            <div key={row.path} {...shared} className="files-note">
              {row.note}
            </div>
          );
        }
        const { entry } = row;
        const isFolder = entry.type === "directory";
        const isOpen = isFolder && expanded.has(entry.path);
        const Icon = isFolder ? (isOpen ? FolderOpen : Folder) : FileIcon;
        return (
          <button
            key={entry.path}
            {...shared}
            type="button"
            className={`files-row ${entry.ignored ? "opacity-55" : ""}`}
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
  // The effect depends on this flag and not on the count, so the listener is replaced only when
  // the list crosses the limit.
  const isLong = count > ROWS_AT_ONCE;
  useEffect(() => {
    const box = place.current?.parentElement;
    if (!isLong || !box) return setFirst(0);
    const follow = () => {
      // Distance by which the start of the tree has scrolled above the top edge of the box;
      // negative if it lies below.
      const above = box.getBoundingClientRect().top - place.current!.getBoundingClientRect().top;
      const top = Math.floor(above / ROW_HEIGHT);
      // Rounded to steps, so that scrolling rarely causes a render.
      const step = ROWS_AT_ONCE / 4;
      // Steps are 100 rows. With row 257 at the top, this gives 200 - 100 = 100, so rows 100 to
      // 499 are rendered and at least 100 rows lie ready above.
      setFirst(Math.max(0, Math.floor(top / step) * step - step));
    };
    follow();
    box.addEventListener("scroll", follow, { passive: true });
    return () => box.removeEventListener("scroll", follow);
  }, [place, isLong]);
  // Collapsing a folder can shorten the list before the next scroll event. With `first` at 800 and
  // 1000 rows left, this gives 600, so the window stays full.
  return Math.min(first, Math.max(0, count - ROWS_AT_ONCE));
}

export const UnsavedMark = () => (
  <span role="img" aria-label="unsaved" className="flex-none text-live">
    ●
  </span>
);
