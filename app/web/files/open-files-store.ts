/** Keeps the open files of each folder. Edits that are not saved yet outlive the page: they wait in the shell, which seals them. */
import type { DraftEdit } from "../../bridge/records.ts";
import { createListeners } from "../../common/listeners.ts";
import { localStore } from "../foundation/storage.ts";
import { type FilesBridge, getLocalFilesBridge } from "./files-bridge.ts";
import { isDirty, type OpenFile, type OpenFiles, restored } from "./open-files.ts";

/** Short, since a page may close right after the last key. */
const KEEP_AFTER = 100;

const settled = { status: "ok", saving: false, message: null } as const;
/** With the versions that they were made on, so that the next look at the disk finds what changed since. */
async function keptEdits(folder: string, bridge: FilesBridge | null): Promise<OpenFiles> {
  const answer = await bridge?.drafts?.(folder).catch(() => null);
  const files = answer?.ok ? answer.drafts.map((draft) => ({ ...draft, ...settled })) : [];
  return files.length ? { files, active: files.at(-1)!.path } : earlierEdits(folder);
}
/** Where earlier versions kept them. */
function earlierEdits(folder: string): OpenFiles {
  try {
    const { files, active } = JSON.parse(localStore.take(`velmo:unsaved-edits:${folder}`) ?? "") as OpenFiles;
    return { files: files.map((file) => ({ ...file, ...settled })), active };
  } catch {
    return { files: [], active: null };
  }
}

/** The one stretch in which a draft differs from what is saved: small enough for a page that is about to go. */
function editOf({ saved, draft, version, bom }: OpenFile): DraftEdit {
  const shorter = Math.min(saved.length, draft.length);
  let start = 0;
  while (start < shorter && saved[start] === draft[start]) start++;
  let alike = 0;
  while (alike < shorter - start && saved.at(-1 - alike) === draft.at(-1 - alike)) alike++;
  const insert = draft.slice(start, draft.length - alike);
  return { version, bom, start, end: saved.length - alike, insert, ...(version === null && { saved }) };
}

const folders = new Map<string, ReturnType<typeof makeStore>>();
function makeStore(folder: string) {
  const bridge = getLocalFilesBridge();
  let state: OpenFiles = { files: [], active: null };
  /** What the shell has, by path. */
  const kept = new Map<string, OpenFile>();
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
  async function send(file: OpenFile) {
    const edit = editOf(file);
    const answer = await bridge?.keepDraft?.(folder, file.path, edit);
    // The file on the disk is another by now.
    const isCurrent = kept.get(file.path) === file;
    if (answer?.ok && !answer.kept && isCurrent) await bridge?.keepDraft?.(folder, file.path, { ...edit, saved: file.saved });
  }
  function change(next: (state: OpenFiles) => OpenFiles) {
    const before = state;
    state = next(state);
    if (state === before) return;
    waiting ??= setTimeout(keep, KEEP_AFTER);
    tell();
  }
  // What a page says while it already makes way for the next one may not be heard any more.
  for (const leaving of ["beforeunload", "pagehide"]) window.addEventListener(leaving, keep);
  /** What the page before left here, or another window that was closed. */
  async function takeUp() {
    const known = new Set(kept.keys());
    const edits = await keptEdits(folder, bridge);
    const files = edits.files.filter(({ path }) => !known.has(path));
    for (const file of files) kept.set(file.path, file);
    change(restored({ ...edits, files }));
  }
  const ready = takeUp();
  window.addEventListener("focus", () => void takeUp());
  return {
    get: () => state,
    change,
    /** Settles when the edits of the last page are here again. */
    ready,
    subscribe,
  };
}
/** One for each folder: views that close keep their edits, and two views of a folder share them. */
export function openFilesOf(folder: string) {
  const store = folders.get(folder) ?? makeStore(folder);
  folders.set(folder, store);
  return store;
}
