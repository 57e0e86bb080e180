/** Keeps the open files of each folder. Edits that are not saved yet outlive the page: they wait in the shell, which seals them. */
import { localStore } from "../foundation/storage.ts";
import { type FilesBridge, getLocalFilesBridge } from "./files-bridge.ts";
import { isDirty, type OpenFile, type OpenFiles, restored } from "./open-files.ts";

/** A page may be gone a moment after the last key. A large text takes longer to hand over, so it is done less often. */
const KEEP_AFTER = 150;
const CHARACTERS_PER_MS = 5_000;

const NOTHING: OpenFiles = { files: [], active: null };
/** With the versions that they were made on, so that the next look at the disk finds what changed since. */
function editsIn(text: string | null | undefined): OpenFiles {
  try {
    const { files, active } = JSON.parse(text ?? "") as OpenFiles;
    return { files: files.map((file) => ({ ...file, status: "ok", saving: false, message: null })), active };
  } catch {
    return NOTHING;
  }
}
async function keptEdits(folder: string, bridge: FilesBridge | null): Promise<OpenFiles> {
  const answer = await bridge?.drafts?.(folder).catch(() => null);
  const kept = editsIn(answer?.ok ? answer.text : null);
  // Where earlier versions kept them.
  return kept.files.length ? kept : editsIn(localStore.take(`velmo:unsaved-edits:${folder}`));
}

type Listener = () => void;
const folders = new Map<string, ReturnType<typeof makeStore>>();
function makeStore(folder: string) {
  const bridge = getLocalFilesBridge();
  let state = NOTHING;
  let kept: readonly OpenFile[] = [];
  const listeners = new Set<Listener>();
  let waiting: ReturnType<typeof setTimeout> | null = null;

  function keep() {
    if (waiting !== null) clearTimeout(waiting);
    waiting = null;
    const files = state.files.filter(isDirty);
    if (files.length === kept.length && files.every((file, at) => file === kept[at])) return;
    kept = files;
    const active = (files.find(({ path }) => path === state.active) ?? files.at(-1))?.path;
    void bridge?.keepDrafts?.(folder, active ? JSON.stringify({ files, active }) : null).catch(() => {});
  }
  function change(next: (state: OpenFiles) => OpenFiles) {
    const before = state;
    state = next(state);
    if (state === before) return;
    const size = state.files.reduce((sum, { draft, saved }) => sum + draft.length + saved.length, 0);
    waiting ??= setTimeout(keep, KEEP_AFTER + size / CHARACTERS_PER_MS);
    for (const listener of listeners) listener();
  }
  window.addEventListener("pagehide", keep);
  const ready = keptEdits(folder, bridge).then((edits) => change(restored(edits)));
  return {
    get: () => state,
    change,
    /** Settles when the edits of the last page are here again. */
    ready,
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
