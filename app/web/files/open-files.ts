/** The files that a person has open in a folder, and what becomes of their edits. */

export type TextOnDisk = { content: string; version: string; bom: boolean };
export type OpenFile = {
  path: string;
  /** As it was last read from the disk or written to it. */
  saved: string;
  draft: string;
  /** Of `saved`; null for a file that is not on the disk. */
  version: string | null;
  /** The file begins with a byte-order mark, and keeps it. */
  bom: boolean;
  /** `outdated`: the disk holds another version than the one that is edited here. `gone`: the file was removed. */
  status: "ok" | "failed" | "outdated" | "gone";
  saving: boolean;
  message: string | null;
};
export type OpenFiles = { files: readonly OpenFile[]; active: string | null };
type Change = (state: OpenFiles) => OpenFiles;

export const isDirty = ({ draft, saved }: OpenFile) => draft !== saved;
/** Whether the path is that of the folder or file, or lies inside it. */
export const isWithin = (path: string, parent: string) =>
  path === parent || path.startsWith(`${parent}/`) || path.startsWith(`${parent}\\`);

const settled = { status: "ok", saving: false, message: null } as const;
const change =
  (path: string, next: (file: OpenFile) => Partial<OpenFile> | null): Change =>
  (state) => {
    const file = state.files.find((item) => item.path === path);
    const patch = file && next(file);
    return patch ? { ...state, files: state.files.map((item) => (item === file ? { ...item, ...patch } : item)) } : state;
  };
const fromDisk = ({ content, version, bom }: TextOnDisk) => ({ saved: content, version, bom, ...settled });

/** What the last page had not saved. A file that was opened and changed here meanwhile goes its own way. */
export const restored =
  (edits: OpenFiles): Change =>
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
/** What was typed while it was written stays unsaved. */
export const saved = (path: string, text: string, version: string) => change(path, () => ({ saved: text, version, ...settled }));
export const saveRefused = (path: string, message: string, conflict: boolean) =>
  change(path, () => ({ saving: false, status: conflict ? "outdated" : "failed", message }));
export const loadedFromDisk = (path: string, read: TextOnDisk) =>
  change(path, () => ({ draft: read.content, ...fromDisk(read) }));
/** The next save writes the draft over the version that is on the disk now. */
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

/** Something that can't be edited took the file's place. Edits that are not there yet wait for the person's word. */
export const replaced = (path: string, why: string) =>
  change(path, (file) =>
    isDirty(file) && !file.saving ? { status: "outdated", message: `${why} Your edits are still here.` } : null,
  );

/** A look at the disk: a file follows it, unless it has edits that are not there yet; then it is only marked. `asked` is the version known when the look began. */
export const seenOnDisk = (path: string, read: TextOnDisk, asked: string | null) =>
  change(path, (file) => {
    // A save came between: it knows better.
    if (file.saving || file.version !== asked) return null;
    if (read.version === file.version && file.status !== "gone") return null;
    if (!isDirty(file) || read.content === file.draft) return { draft: read.content, ...fromDisk(read) };
    // It was away, and is back as it was.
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
