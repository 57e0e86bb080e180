/*
 * Joins the tree, the search and the open files of one folder, and carries out the actions of the
 * context menu. One refresh key, made from the caller's key and a count of returns to the window,
 * drives both the tree and the open files. A right-click stores the row as `entry`, from which the
 * menu is built. Its changes on disk run through `act`, which allows one at a time and shows
 * failures, and a successful rename or delete then goes through `forget` to bring tree, search and
 * tabs up to date.
 */
import { type KeyboardEvent, type MouseEvent, useEffect, useReducer, useState } from "react";
import { isMacDesktop } from "../foundation/desktop.ts";
import { askForName, askToConfirm } from "../foundation/dialogs.tsx";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { ContextMenu, IconButton, MenuItem, MenuSeparator, RefreshCw, TextInput, X } from "../ui/index.ts";
import { fileKindOf, isRenderedFileKind } from "./file-kinds.ts";
import { SearchResults, SHORTEST_SEARCH } from "./file-search.tsx";
import { FileTree } from "./file-tree.tsx";
import { failureText, getLocalFilesBridge } from "./files-bridge.ts";
import "./files.css";
import { baseName } from "../engine/paths.ts";
import { OpenFileArea } from "./open-file-view.tsx";
import { isDirty } from "./open-files.ts";
import { useFolderTree } from "./use-folder-tree.ts";
import { useOpenFiles } from "./use-open-files.ts";

export type LocalFileBrowserProps = {
  /** A folder to which the person has granted access. */
  folder: string;
  /** A change reloads the displayed files. */
  refreshKey: unknown;
  /** Opens a file whenever `nonce` changes. */
  openRequest?: { path: string; nonce: number } | null;
  /** Reports whether any open file has unsaved edits, initially and after each change. */
  onDirtyChange?: (dirty: boolean) => void;
  /** Opens the preview of the folder's app. */
  onShowApp?: () => void;
};
/**
 * The row for which the context menu was last opened.
 */
type Entry = { path: string; isFolder: boolean };
/**
 * Answer of the desktop shell. It can report a failure as a value as well as reject, and `act`
 * handles both. After a rename, `path` is the new path.
 */
type FileResult = { ok: true; path?: string } | { ok: false; error?: string };

/** File browser of a folder: tree, search and editor. Needs the folder as its `key`. */
export function LocalFileBrowser({ folder, refreshKey: given, openRequest, onDirtyChange, onShowApp }: LocalFileBrowserProps) {
  // The function itself is passed as the initializer, so the bridge is fetched once, on mount, and
  // stays the same object.
  const [files] = useState(getLocalFilesBridge);
  const [returns, comeBack] = useReducer((count: number) => count + 1, 0);
  useRefetchOnFocus(comeBack);
  // Changes when either part does: with a given key of 3, coming back to the window turns "3 1"
  // into "3 2".
  const refreshKey = `${given} ${returns}`;
  const tree = useFolderTree(folder, refreshKey);
  const view = useOpenFiles(folder, files, refreshKey);
  const [query, setQuery] = useState("");
  const [entry, setEntry] = useState<Entry | null>(null);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Counts renames and deletions. It is the refresh key of the search results, which would
  // otherwise still list the old paths.
  const [changes, setChanges] = useState(0);

  const dirty = view.files.some(isDirty);
  // Depends on the flag alone, so typing on in an edited file, or editing a second one, reports
  // nothing new.
  useEffect(() => onDirtyChange?.(dirty), [dirty]);
  // Asking for the same path again needs a new nonce. A new path with the old nonce is not opened.
  useEffect(() => {
    if (openRequest) void view.open(openRequest.path);
  }, [openRequest?.nonce]);

  // Runs one file operation and returns its answer only on success. Null stands for a failure,
  // whose message is then displayed, and also for a call that was skipped because another is
  // running. Callers must stop on null.
  async function act(work: () => Promise<FileResult>): Promise<(FileResult & { ok: true }) | null> {
    if (busy) return null;
    setBusy(true);
    setError(null);
    try {
      const answer = await work();
      if (answer.ok) return answer;
      // An empty message counts as missing too and gets the general text.
      setError(answer.error || "That did not work.");
    } catch (error) {
      setError(failureText(error, "That did not work."));
    } finally {
      // Also runs after the early return above, so the menu items are enabled again in each case.
      setBusy(false);
    }
    return null;
  }
  /** Returns whether the renamed or deleted item itself was open. */
  function forget(path: string): boolean {
    // Callers get here only after the change on disk has succeeded. Before that, a failed
    // operation would close tabs of files that still exist.
    tree.forget(path);
    setChanges((count) => count + 1);
    return view.closeAll(path);
  }
  async function renameFileEntry({ path, isFolder }: Entry) {
    // Renaming closes the open files under the old path, which would drop their edits. One unsaved
    // file, perhaps deep inside the folder, is therefore enough to refuse.
    const [unsaved] = view.unsavedIn(path);
    if (unsaved) return setError(`Save or close ${baseName(unsaved.path)} first: it has edits that are not saved.`);
    const initial = baseName(path);
    // For "report.md" the dot is at 6, so "report" is preselected. A folder gives -1 and ".env"
    // gives 0; both count as having no extension.
    const dot = isFolder ? -1 : initial.lastIndexOf(".");
    const name = await askForName({
      title: `Rename ${isFolder ? "folder" : "file"}`,
      label: "New name",
      initial,
      // Typing replaces the name and keeps the extension.
      selected: dot > 0 ? dot : undefined,
      confirmLabel: "Rename",
      icon: "rename",
    });
    // An empty answer or an unchanged name ends here without a call to the shell.
    if (!name || name === initial) return;
    // The assertions hold because the menu offers the item only if the shell has `rename`.
    const answer = await act(() => files!.rename!(folder, path, name));
    if (!answer) return;
    // Has to come before the new path is opened: it closes the tab of the old path and tells
    // whether there was one.
    const wasOpen = forget(path);
    // Only a file that was open itself is opened again; files inside a renamed folder stay closed.
    // The new path takes over the separators of the old one, because open files and tree rows are
    // matched by exact string: with `src\a.ts` before, the answer `src/b.ts` is opened as
    // `src\b.ts`.
    if (wasOpen && !isFolder && answer.path)
      void view.open(path.includes("\\") ? answer.path.replaceAll("/", "\\") : answer.path);
  }
  async function deleteFileEntry({ path, isFolder }: Entry) {
    // Unlike a rename, deleting is not refused because of unsaved edits. The question names the
    // files concerned instead.
    const unsaved = view.unsavedIn(path).map((file) => baseName(file.path));
    const sure = await askToConfirm({
      title: `Delete ${baseName(path)}?`,
      message:
        `${isFolder ? "The folder and everything in it go" : "It goes"} to the ${isMacDesktop() ? "Trash" : "Recycle Bin"}, where you can restore it.` +
        (unsaved.length ? ` Unsaved edits to ${unsaved.join(", ")} are lost.` : ""),
      confirmLabel: "Delete",
    });
    // The order is the rule here: confirm, then delete, and forget the path only if the deletion
    // worked.
    if (sure && (await act(() => files!.remove!(folder, path)))) forget(path);
  }

  /** Shows the context menu of the clicked or focused row. Outside the rows there is none. */
  function chooseEntry(event: MouseEvent) {
    // Looks for `data-path`, which note rows lack, so the menu appears only on real files and
    // folders. `closest` is needed because the click may hit the icon or the name inside the row.
    const row = (event.target as Element).closest<HTMLElement>("[data-path]");
    // A folder carries `data-folder` with an empty value, so the test is for presence; a truth
    // test would take folders for files.
    if (row) setEntry({ path: row.dataset.path!, isFolder: row.dataset.folder !== undefined });
    else event.preventDefault();
  }
  /** The editor has already handled the shortcut if it has the focus. */
  function saveByKeys(event: KeyboardEvent) {
    // A shortcut that the editor has handled arrives with its default prevented, and must not save
    // a second time.
    if (event.defaultPrevented || !(event.ctrlKey || event.metaKey) || event.key !== "s") return;
    // Keeps the browser's own dialog for saving the page from opening, even when no file is
    // active.
    event.preventDefault();
    if (view.active) void view.save(view.active);
  }
  // Null for folders and for files without a special kind. The latter open as text, so their menu
  // item is called "Edit".
  const kind = entry && !entry.isFolder ? fileKindOf(entry.path) : null;
  // Null until a row has been chosen. Items that need the shell depend on the single function,
  // because an older shell may have `open` but not `rename`, for example.
  const items = entry && (
    <>
      {!entry.isFolder && <MenuItem onSelect={() => void view.open(entry.path)}>{kind === null ? "Edit" : "Open"}</MenuItem>}
      {isRenderedFileKind(kind) && <MenuItem onSelect={() => void view.open(entry.path, { source: true })}>Edit source</MenuItem>}
      {files?.rename && (
        <MenuItem disabled={busy} onSelect={() => void renameFileEntry(entry)}>
          Rename…
        </MenuItem>
      )}
      {files?.remove && (
        <MenuItem danger disabled={busy} onSelect={() => void deleteFileEntry(entry)}>
          Delete…
        </MenuItem>
      )}
      {(files?.open || files?.reveal) && <MenuSeparator />}
      {files?.open && !entry.isFolder && (
        <MenuItem onSelect={() => void act(() => files.open!(folder, entry.path))}>Open with default app</MenuItem>
      )}
      {files?.reveal && <MenuItem onSelect={() => void act(() => files.reveal!(folder, entry.path))}>Show in folder</MenuItem>}
    </>
  );

  const wanted = query.trim();
  // A query below the minimum length leaves the tree in place. The test for `files` also tells the
  // type checker that the search gets a bridge.
  const searching = files !== null && wanted.length >= SHORTEST_SEARCH;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut, wherever in here the focus is
    <div className="@container h-full" onKeyDown={saveByKeys}>
      <div className="flex h-full flex-col @min-[520px]:flex-row">
        <div className="flex h-2/5 flex-none flex-col border-b border-line @min-[520px]:h-auto @min-[520px]:w-[clamp(180px,32%,280px)] @min-[520px]:border-r @min-[520px]:border-b-0">
          <div className="flex flex-none items-center gap-1 p-2">
            {files && (
              <div className="relative min-w-0 flex-1">
                <TextInput
                  aria-label="Search files"
                  placeholder="Search files"
                  className="h-7! pr-7"
                  value={query}
                  onChange={(event) => setQuery(event.target.value)}
                  onKeyDown={(event) => event.key === "Escape" && setQuery("")}
                />
                {query && (
                  <button
                    type="button"
                    aria-label="Clear search"
                    className="absolute inset-y-0 right-0 grid w-7 place-content-center text-ink-soft hover:text-ink"
                    onClick={() => setQuery("")}
                  >
                    <X className="size-3.5" />
                  </button>
                )}
              </div>
            )}
            <IconButton label="Refresh" aria-label="Refresh files" size="small" className="ml-auto" onClick={tree.refresh}>
              <RefreshCw className="size-3.5" />
            </IconButton>
          </div>
          <ContextMenu label={entry ? `Actions for ${baseName(entry.path)}` : undefined} items={items}>
            {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for controls of a form */}
            <div role="group" aria-label="Files" className="min-h-0 flex-1 overflow-auto px-1 pb-2" onContextMenu={chooseEntry}>
              {searching ? (
                <SearchResults
                  files={files}
                  folder={folder}
                  wanted={wanted}
                  refreshKey={changes}
                  onOpen={(path, line) => void view.open(path, { line })}
                />
              ) : tree.error ? (
                <p className="px-3 py-2 text-ink-soft">{tree.error}</p>
              ) : (
                <FileTree
                  tree={tree}
                  active={view.outside?.path ?? view.active}
                  isUnsaved={(path) => view.files.some((file) => file.path === path && isDirty(file))}
                  onOpen={(path) => void view.open(path)}
                />
              )}
            </div>
          </ContextMenu>
          {error && (
            <p role="alert" className="flex flex-none items-start gap-1 px-3 py-1 text-small text-bad">
              <span className="flex-1">{error}</span>
              <IconButton label="Dismiss" size="small" onClick={() => setError(null)}>
                <X className="size-3.5" />
              </IconButton>
            </p>
          )}
          {(files?.rename || files?.remove) && !tree.error && (
            <p className="hidden flex-none px-3 py-2 text-small text-ink-faint @min-[520px]:block">
              Right-click a file or folder to rename or delete it.
            </p>
          )}
        </div>
        <OpenFileArea view={view} files={files} folder={folder} refreshKey={refreshKey} onShowApp={onShowApp} />
      </div>
    </div>
  );
}
