/** State transitions of open files and their unsaved edits. */

export type TextOnDisk = { content: string; version: string; bom: boolean };
export type OpenFileState = {
  path: string;
  /** Text when the file was last read or written. */
  saved: string;
  draft: string;
  /** Version of `saved`. Null if the file doesn't exist on disk. */
  version: string | null;
  /** The file starts with a byte order mark, which is preserved when saving. */
  bom: boolean;
  /** `outdated`: the file on disk has changed since it was read. `gone`: the file was deleted. */
  status: "ok" | "failed" | "outdated" | "gone";
  saving: boolean;
  message: string | null;
};
export type OpenFilesState = { files: readonly OpenFileState[]; active: string | null };
type Change = (state: OpenFilesState) => OpenFilesState;

export const isDirty = ({ draft, saved }: OpenFileState) => draft !== saved;
/** Returns whether the path is the given item or is inside it. */
export const isWithin = (path: string, parent: string) =>
  path === parent || path.startsWith(`${parent}/`) || path.startsWith(`${parent}\\`);

export const settled = { status: "ok", saving: false, message: null } as const;
const change =
  (path: string, next: (file: OpenFileState) => Partial<OpenFileState> | null): Change =>
  (state) => {
    const file = state.files.find((item) => item.path === path);
    const patch = file && next(file);
    return patch ? { ...state, files: state.files.map((item) => (item === file ? { ...item, ...patch } : item)) } : state;
  };
const fromDisk = ({ content, version, bom }: TextOnDisk) => ({ saved: content, version, bom, ...settled });

/** Adds restored edits. Files that have been opened and changed since are not replaced. */
export const restored =
  (edits: OpenFilesState): Change =>
  (state) => {
    if (edits.files.length === 0) return state;
    const own = state.files.filter((file) => isDirty(file) || !edits.files.some(({ path }) => path === file.path));
    const added = edits.files.filter(({ path }) => !own.some((file) => file.path === path));
    return { files: [...added, ...own], active: state.active ?? edits.active };
  };
export const opened =
  (path: string, read: TextOnDisk): Change =>
  (state) =>
    state.files.some((file) => file.path === path)
      ? activated(path)(state)
      : { files: [...state.files, { path, draft: read.content, ...fromDisk(read) }], active: path };
export const activated =
  (path: string): Change =>
  (state) =>
    state.files.some((file) => file.path === path) && state.active !== path ? { ...state, active: path } : state;
export const edited = (path: string, draft: string) => change(path, (file) => (file.draft === draft ? null : { draft }));
export const savingStarted = (path: string) =>
  change(path, ({ status }) => ({ saving: true, ...(status === "failed" && { status: "ok", message: null }) }));
/** Text typed during the save stays unsaved. */
export const saved = (path: string, text: string, version: string) => change(path, () => ({ saved: text, version, ...settled }));
export const saveRefused = (path: string, message: string, conflict: boolean) =>
  change(path, () => ({ saving: false, status: conflict ? "outdated" : "failed", message }));
export const loadedFromDisk = (path: string, read: TextOnDisk) =>
  change(path, () => ({ draft: read.content, ...fromDisk(read) }));
/** Keeps the edits in a conflict. The next save overwrites the version on disk. */
export const keptEdits = (path: string, read: TextOnDisk) => change(path, () => fromDisk(read));
export const removed = (path: string) =>
  change(path, ({ status, version }) => {
    if (status === "gone") return null;
    const message =
      version === null
        ? "This file is not in the folder. Saving puts it there."
        : "This file was removed from the folder. Saving puts it back.";
    return { version: null, status: "gone", message };
  });

/** The path is now something that can't be edited, such as a folder. Unsaved edits are kept until the person decides. */
export const replaced = (path: string, why: string) =>
  change(path, (file) =>
    isDirty(file) && !file.saving ? { status: "outdated", message: `${why} Your edits are still here.` } : null,
  );

/**
 * Applies the result of reading a file again. Without unsaved edits, the file is updated; otherwise it is marked as `outdated`. `asked` is
 * the version known when reading started.
 */
export const applyDiskVersion = (path: string, read: TextOnDisk, asked: string | null) =>
  change(path, (file) => {
    // The file was saved while it was being read, so this result is old.
    if (file.saving || file.version !== asked) return null;
    if (read.version === file.version && file.status !== "gone") return null;
    if (!isDirty(file) || read.content === file.draft) return { draft: read.content, ...fromDisk(read) };
    // The file was deleted and restored with the same content.
    if (read.content === file.saved) return fromDisk(read);
    return {
      status: "outdated",
      message: "This file was changed on disk (by Velmo or another program) while you had unsaved edits.",
    };
  });

export const closed =
  (path: string): Change =>
  (state) => {
    const at = state.files.findIndex((file) => file.path === path);
    if (at < 0) return state;
    const files = state.files.toSpliced(at, 1);
    return { files, active: state.active === path ? ((files[at] ?? files.at(-1))?.path ?? null) : state.active };
  };
