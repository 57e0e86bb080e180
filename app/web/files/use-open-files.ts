/*
 * Connects the shared store of a folder to React and to the bridge that reads and writes files.
 * Text files and their edits are kept in the store, while previews, errors and the line to reveal
 * belong to this hook alone. Answers from the bridge become transitions on the store. Because the
 * person can type, switch or close files during a read or write, code that continues after one
 * checks the selected path or relies on transitions that ignore files no longer open.
 */
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { conflictCopyName } from "../../common/conflict-copy-name.ts";
import { baseName } from "../engine/paths.ts";
import type { Reveal } from "./code-editor.tsx";
import { type FileKind, fileKindOf, isRenderedFileKind } from "./file-kinds.ts";
import { type FilesBridge, failureText } from "./files-bridge.ts";
import * as change from "./open-files.ts";
import { isDirty, isWithin } from "./open-files.ts";
import { openFilesOf } from "./open-files-store.ts";

/** File that is shown as a preview instead of in the editor. */
export type OutsideView = { path: string; kind: FileKind; reason?: string };

/** Opens, reloads and saves the files of a folder. */
export function useOpenFiles(folder: string, files: FilesBridge | null, refreshKey: unknown) {
  // Calls with the same folder get the same store, so edits outlive the component and `subscribe`
  // and `get` stay the same between renders.
  const store = openFilesOf(folder);
  const state = useSyncExternalStore(store.subscribe, store.get);
  const [outside, setOutside] = useState<OutsideView | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [asSource, setAsSource] = useState<ReadonlySet<string>>(new Set());
  const [reveal, setReveal] = useState<Reveal | null>(null);
  /** Path of the file that the person selected last, even if it is still loading. */
  const wanted = useRef("");
  const [opening, setOpening] = useState(false);

  // Records the selection before anything is awaited, so that a slower open can tell that it has
  // been overtaken.
  function want(path: string) {
    wanted.current = path;
    setOpening(false);
    setError(null);
    setOutside(null);
  }
  // Reads from the store because `state` belongs to the last render and may be old after an await.
  const find = (path: string) => store.get().files.find((file) => file.path === path);
  const read = useCallback(
    async (path: string) => {
      // Rejections become answers with `ok: false`, so callers handle one kind of failure. Without
      // a bridge, the answer is undefined and gets its own message.
      const answer = await files?.read(folder, path).catch((error: unknown) => ({
        ok: false as const,
        error: failureText(error, "This file could not be read."),
      }));
      return answer ?? { ok: false as const, error: "Files open in the desktop app." };
    },
    [files, folder],
  );
  useEffect(() => {
    // Waits for the stored edits so that restored files are compared with the disk too. `version`
    // is taken before the read, which lets `applyDiskVersion` drop the result if the file was
    // saved meanwhile.
    void store.ready.then(() => {
      for (const { path, version } of store.get().files) {
        void read(path).then((answer) => {
          if (answer.ok) store.change(change.applyDiskVersion(path, answer, version));
          else if ("missing" in answer && answer.missing) store.change(change.removed(path));
          // Ignore other errors, which may be temporary.
          else if (["binary", "tooLarge", "folder"].some((what) => what in answer))
            store.change(change.replaced(path, answer.error));
        });
      }
    });
  }, [store, read, refreshKey]);

  function showSource(path: string, source: boolean) {
    setAsSource((before) => {
      const next = new Set(before);
      if (source) next.add(path);
      else next.delete(path);
      return next;
    });
  }
  // A given line number turns on the source view unless `source` is passed explicitly.
  async function openFileInTab(path: string, { line, source = line !== undefined }: { line?: number; source?: boolean } = {}) {
    want(path);
    const kind = fileKindOf(path);
    // These kinds are shown as a preview at once, without being read as text here.
    if (kind && !isRenderedFileKind(kind)) return setOutside({ path, kind });
    if (source) showSource(path, true);
    if (find(path)) store.change(change.activated(path));
    else {
      setOpening(true);
      const answer = await read(path);
      // A file that loads late is still added. `opened` also makes it active, so the next check
      // has to activate the selected file again.
      if (answer.ok) store.change(change.opened(path, answer));
      // Race condition: the person selected another file while this file was loading.
      if (wanted.current !== path) return store.change(change.activated(wanted.current));
      setOpening(false);
      if (!answer.ok) {
        const isBinary = "binary" in answer && answer.binary;
        if (!isBinary && !("tooLarge" in answer && answer.tooLarge)) return setError(answer.error);
        // The table is too large for the editor, so show a preview of its first rows.
        if (kind === "table" && !isBinary) return setOutside({ path, kind });
        const notText = `${baseName(path)} is not a text file, so it opens in the app your computer has for it.`;
        return setOutside({ path, kind: "external", reason: isBinary ? notText : answer.error });
      }
    }
    if (line !== undefined) setReveal({ path, line });
  }
  async function saveOpenFile(path: string) {
    const file = find(path);
    // An outdated file isn't written until its conflict is resolved. A file without edits is
    // written only if it is gone, which puts it back on disk.
    if (!file || !files?.write || file.saving || file.status === "outdated") return;
    if (!isDirty(file) && file.status !== "gone") return;
    // Keeps the text as it is when the write starts. `saved` receives this text, so if "two" is
    // being written and the person types "three", the draft still counts as unsaved.
    const { draft, version, bom } = file;
    store.change(change.savingStarted(path));
    try {
      const answer = await files.write(folder, path, draft, file.status === "gone" ? null : version, bom);
      if (answer.ok) store.change(change.saved(path, draft, answer.version));
      else store.change(change.saveRefused(path, answer.error, "conflict" in answer && answer.conflict === true));
    } catch (error) {
      // False marks the file as failed rather than outdated, so it can be saved again.
      store.change(change.saveRefused(path, failureText(error, "The file could not be saved."), false));
    }
  }
  /** Resolves the conflict of an `outdated` file. */
  async function resolve(path: string, keepEdits: boolean) {
    // Reads the file again so that the choice applies to what is on disk now. Keeping the edits
    // takes over the new version but not the text, and the next save passes that version. If the
    // path exists but can't be read as text, kept edits go to a new file.
    const answer = await read(path);
    if (answer.ok) store.change((keepEdits ? change.keptEdits : change.loadedFromDisk)(path, answer));
    else if ("missing" in answer && answer.missing) store.change(change.removed(path));
    else if (keepEdits) await saveBeside(path);
    else if ("folder" in answer && answer.folder) store.change(change.closed(path));
    else if (("binary" in answer && answer.binary) || ("tooLarge" in answer && answer.tooLarge)) {
      // The file has to be closed first: `openFileInTab` only activates a file that is still open
      // and wouldn't read it again.
      store.change(change.closed(path));
      await openFileInTab(path);
    } else store.change(change.saveRefused(path, answer.error, true));
  }
  /** Saves the edits as a new file, because the original is no longer a text file. */
  async function saveBeside(path: string) {
    const file = find(path);
    if (!file || !files?.write) return;
    // A conflict means that the name is taken, so the next one is tried. After the 100th attempt,
    // the conflict is reported like other errors.
    for (let attempt = 1; ; attempt++) {
      const beside = conflictCopyName(path, attempt);
      const answer = await files.write(folder, beside, file.draft, null, file.bom).catch((error: unknown) => ({
        ok: false as const,
        error: failureText(error, "The file could not be saved."),
      }));
      if (!answer.ok && "conflict" in answer && answer.conflict && attempt < 100) continue;
      if (!answer.ok) return store.change(change.saveRefused(path, answer.error, true));
      // Closes the original only after the copy is written. If writing fails, its edits stay open.
      store.change(change.closed(path));
      return openFileInTab(beside);
    }
  }
  return {
    ...state,
    outside,
    error,
    /** Another file is loading and will be selected. */
    opening,
    reveal,
    asSource,
    showSource,
    open: openFileInTab,
    save: saveOpenFile,
    resolve,
    revealed: () => setReveal(null),
    edit: (path: string, text: string) => store.change(change.edited(path, text)),
    close: (path: string) => store.change(change.closed(path)),
    select(path: string) {
      // Also overtakes a file that is still loading, which then won't become the active one.
      want(path);
      store.change(change.activated(path));
    },
    unsavedIn: (path: string) => state.files.filter((file) => isDirty(file) && isWithin(file.path, path)),
    /** Closes all open files at or below the path. Returns whether a file with exactly this path was open. */
    closeAll(path: string): boolean {
      // Collects the files before closing them, because each close replaces the list in the store.
      const open = store.get().files.filter((file) => isWithin(file.path, path));
      for (const file of open) store.change(change.closed(file.path));
      const shown = outside !== null && isWithin(outside.path, path);
      if (shown) setOutside(null);
      // `outside` still has its value from this render, so a preview that was just closed counts
      // as open.
      return open.some((file) => file.path === path) || outside?.path === path;
    },
  };
}
export type OpenFilesView = ReturnType<typeof useOpenFiles>;
