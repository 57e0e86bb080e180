/** Stores the open files of each folder. Unsaved edits survive closing the page: the desktop shell stores them encrypted. */
import type { DraftEdit } from "../../bridge/records.ts";
import { createListeners } from "../../common/listeners.ts";
import { changedRange } from "../foundation/changed-range.ts";
import { localStore } from "../foundation/storage.ts";
import { type FilesBridge, getLocalFilesBridge } from "./files-bridge.ts";
import { isDirty, type OpenFileState, type OpenFilesState, restored, settled } from "./open-files.ts";

/** Delay in ms before edits are stored. Short, because the page may close right after a key press. */
const KEEP_AFTER = 100;

/** Loads stored edits together with the file versions on which they are based, so that later changes on disk are detected. */
async function loadStoredEdits(folder: string, bridge: FilesBridge | null): Promise<OpenFilesState> {
  const answer = await bridge?.drafts?.(folder).catch(() => null);
  const files = answer?.ok ? answer.drafts.map((draft) => ({ ...draft, ...settled })) : [];
  return files.length ? { files, active: files.at(-1)!.path } : loadLegacyEdits(folder);
}
/** Loads edits from localStorage, where earlier versions stored them. */
function loadLegacyEdits(folder: string): OpenFilesState {
  try {
    const { files, active } = JSON.parse(localStore.take(`velmo:unsaved-edits:${folder}`) ?? "") as OpenFilesState;
    return { files: files.map((file) => ({ ...file, ...settled })), active };
  } catch {
    return { files: [], active: null };
  }
}

/** Returns only the changed range of the text, which is small enough to be sent while the page closes. */
function editOf({ saved, draft, version, bom }: OpenFileState): DraftEdit {
  const { start, end, newEnd } = changedRange(saved, draft);
  return { version, bom, start, end, insert: draft.slice(start, newEnd), ...(version === null && { saved }) };
}

const folders = new Map<string, ReturnType<typeof makeStore>>();
function makeStore(folder: string) {
  const bridge = getLocalFilesBridge();
  let state: OpenFilesState = { files: [], active: null };
  /** Edits that the shell has stored, by path. */
  const kept = new Map<string, OpenFileState>();
  /** Edits that the shell hasn't confirmed yet, by path. */
  const unconfirmed = new Map<string, OpenFileState>();
  const { subscribe, tell } = createListeners();
  let waiting: ReturnType<typeof setTimeout> | null = null;

  function keep() {
    if (waiting !== null) clearTimeout(waiting);
    waiting = null;
    const edited = new Map(state.files.filter(isDirty).map((file) => [file.path, file]));
    for (const path of kept.keys()) {
      if (edited.has(path)) continue;
      kept.delete(path);
      void bridge?.keepDraft?.(folder, path, null).catch(() => {});
    }
    for (const [path, file] of edited) {
      if (kept.get(path) === file) continue;
      kept.set(path, file);
      void send(file).catch(() => {});
    }
  }
  async function send(file: OpenFileState) {
    const edit = editOf(file);
    unconfirmed.set(file.path, file);
    const answer = await bridge?.keepDraft?.(folder, file.path, edit);
    // The file on disk has changed, so the shell can't apply the edit. Send the complete saved text as well.
    const isCurrent = kept.get(file.path) === file;
    if (answer?.ok && !answer.kept && isCurrent) await bridge?.keepDraft?.(folder, file.path, { ...edit, saved: file.saved });
    if (unconfirmed.get(file.path) === file) unconfirmed.delete(file.path);
  }
  /** Stores the latest edits while the page closes. It gets no more answers, so it sends the complete saved texts at once. */
  function keepLast() {
    keep();
    for (const [path, file] of unconfirmed)
      void bridge?.keepDraft?.(folder, path, { ...editOf(file), saved: file.saved }).catch(() => {});
  }
  function change(next: (state: OpenFilesState) => OpenFilesState) {
    const before = state;
    state = next(state);
    if (state === before) return;
    waiting ??= setTimeout(keep, KEEP_AFTER);
    tell();
  }
  // Store the edits on `beforeunload` already: messages sent on `pagehide` may be lost.
  for (const leaving of ["beforeunload", "pagehide"]) window.addEventListener(leaving, keepLast);
  /** Loads edits that a previous page or a closed window has left. */
  async function takeUp() {
    const known = new Set(kept.keys());
    const edits = await loadStoredEdits(folder, bridge);
    const files = edits.files.filter(({ path }) => !known.has(path));
    for (const file of files) kept.set(file.path, file);
    change(restored({ ...edits, files }));
  }
  const ready = takeUp();
  window.addEventListener("focus", () => void takeUp());
  return {
    get: () => state,
    change,
    /** Resolves when the stored edits have loaded. */
    ready,
    subscribe,
  };
}
/** Returns the store of a folder. Edits survive closing the view, and several views of a folder share them. */
export function openFilesOf(folder: string) {
  const store = folders.get(folder) ?? makeStore(folder);
  folders.set(folder, store);
  return store;
}
