/** Keeps the open files of each folder. Edits that are not saved yet outlive the page: they wait in the browser's storage. */
import { looksSecret } from "../../common/looks-secret.ts";
import { localStore } from "../foundation/storage.ts";
import { isDirty, type OpenFile, type OpenFiles } from "./open-files.ts";

const KEEP_AFTER = 1_000;
const keyOf = (folder: string) => `velmo:unsaved-edits:${folder}`;

/** With the versions that they were made on, so that the next look at the disk finds what changed since. */
function keptEdits(folder: string): OpenFiles {
  try {
    const { files, active } = JSON.parse(localStore.get(keyOf(folder)) ?? "") as OpenFiles;
    return { files: files.map((file) => ({ ...file, status: "ok", saving: false, message: null })), active };
  } catch {
    return { files: [], active: null };
  }
}

/** A secret is written to its own file only, and only when the person saves it. */
const mayBeKept = (file: OpenFile) => !looksSecret(file.path, file.saved) && !looksSecret(file.path, file.draft);
function keepEdits(folder: string, state: OpenFiles) {
  const files = state.files.filter((file) => isDirty(file) && mayBeKept(file));
  const active = (files.find(({ path }) => path === state.active) ?? files.at(-1))?.path;
  if (active) localStore.set(keyOf(folder), JSON.stringify({ files, active }));
  else localStore.remove(keyOf(folder));
}

type Listener = () => void;
const folders = new Map<string, ReturnType<typeof makeStore>>();
function makeStore(folder: string) {
  let state = keptEdits(folder);
  const listeners = new Set<Listener>();
  let waiting: ReturnType<typeof setTimeout> | null = null;
  function keep() {
    if (waiting === null) return;
    clearTimeout(waiting);
    waiting = null;
    keepEdits(folder, state);
  }
  window.addEventListener("pagehide", keep);
  return {
    get: () => state,
    change(next: (state: OpenFiles) => OpenFiles) {
      const before = state;
      state = next(state);
      if (state === before) return;
      waiting ??= setTimeout(keep, KEEP_AFTER);
      for (const listener of listeners) listener();
    },
    subscribe(listener: Listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
/** One for each folder: views that close keep their edits, and two views of a folder share them. */
export function openFilesOf(folder: string) {
  const store = folders.get(folder) ?? makeStore(folder);
  folders.set(folder, store);
  return store;
}
