import { realpath } from "node:fs/promises";
import { looksSecret } from "../../common/looks-secret.ts";
import { isText, versionOf } from "../files/content.ts";
import { lookAtMany, type Seen } from "../files/read-many.ts";
import { walkFolder } from "../files/walk.ts";
import type { Content } from "./change.ts";
import type { Stands } from "./git-history.ts";

/** The content of a larger file is not kept. */
const MAX_TRACKED_BYTES = 512 * 1024;
/** So few files take long only on a busy computer: to lose sight of some would be to lose what a task did there. */
const LIMITS = { files: 5_000, bytes: 60 * 1024 * 1024, ms: 60_000 };
const FILES_AT_ONCE = 128;
/** The coarsest clock of a disk: a file written this shortly before it was read may change again without showing it. */
const CLOCK_STEP_MS = 2_000;
/**
 * What signs the next version of an app, and what it was last built as: nobody could bring it back after an undo. And the pictures that the
 * person attached, which are no work of a task.
 */
const VELMOS_OWN = /(?:^|\/)\.velmo\/(?:(?:keys|attached)(?:\/.*)?|build-state\.json)$/s;
/**
 * A save that is not over yet, what Office programs put beside a document while somebody has it open, and what a Mac's and Windows' own
 * windows keep in each folder that they show.
 */
const PASSING = /\.velmo-(?:save|aside)-[0-9a-f]+$|(?:^|\/)(?:(?:~\$|\.~lock\.)[^/]*|\.DS_Store|Thumbs\.db|desktop\.ini)$/;

/**
 * What a path holds. A text stays as bytes, since thousands are kept and few are ever looked at; of a secret, a picture or a
 * large file only the disk's own facts are known.
 */
export type Item = Omit<Seen, "bytes"> & { readAt: number; hash?: string; bytes: Buffer | null };

export type FolderSnapshot = {
  items: Map<string, Item>;
  /** Something was left out because the snapshot reached a limit. */
  truncated: boolean;
  /** Where nobody looked, or not far enough: what lies there, and below, is not known. */
  unknown: Set<string>;
  /** Paths of which is known that nothing was there, also in places that nobody looked at. */
  missing: Set<string>;
  /** What was listed, and gone when it was looked at. */
  vanished: Set<string>;
  /** When it was begun. */
  at: number;
  /** How Git stood there just before: what that brings later is nobody's work. */
  git: Stands;
};

export type Limits = typeof LIMITS;
export type LookOptions = {
  /** An earlier snapshot: what did not change since is not read again. */
  reuse?: FolderSnapshot;
  limits?: Partial<Limits>;
  /** Paths that are looked at before all others, however large the folder is. */
  first?: Iterable<string>;
};

export const emptySnapshot = (): FolderSnapshot => ({
  items: new Map(),
  truncated: false,
  unknown: new Set(),
  missing: new Set(),
  vanished: new Set(),
  at: 0,
  git: {},
});

/** Everything in a folder as it is now, with the texts of its text files. What looks like a secret is never read. */
export async function snapshotFolder(dir: string, { reuse, first = [], ...options }: LookOptions = {}): Promise<FolderSnapshot> {
  const limits = { ...LIMITS, ...options.limits };
  const snapshot: FolderSnapshot = { ...emptySnapshot(), at: Date.now() };
  const { items, unknown, missing, vanished } = snapshot;
  const root = await realpath(dir).catch(() => null);
  // A drive that is away for a moment is no emptied folder.
  if (root === null) {
    unknown.add("");
    return snapshot;
  }

  let bytes = 0;
  async function look(listed: string[], gone = vanished) {
    const paths = listed.filter((path) => !VELMOS_OWN.test(path));
    const earlier = paths.map((path) => reuse?.items.get(path));
    const readAt = Date.now();
    const wanted = paths.map((path, at) => ({
      file: `${root}/${path}`,
      unless: stampOf(earlier[at]),
      sealed: looksSecret(path) !== null,
    }));
    const found = await lookAtMany(wanted, MAX_TRACKED_BYTES);
    for (const [at, path] of paths.entries()) {
      const seen = found[at];
      const item = seen === "unchanged" ? earlier[at] : seen && itemOf(seen, readAt);
      if (!item) {
        missing.add(path);
        gone.add(path);
        continue;
      }
      items.set(path, item);
      missing.delete(path);
      bytes += item.bytes?.length ?? 0;
    }
  }

  const named = [...first];
  await look(named, missing);
  const walk = walkFolder(root, limits.ms);
  const nextFiles = () => walk.next(bytes < limits.bytes ? Math.min(FILES_AT_ONCE, limits.files - items.size) : 0);
  for (let batch = await nextFiles(); batch.length > 0; batch = await nextFiles()) {
    await look(batch.filter((path) => !PASSING.test(path) && !items.has(path)));
  }
  for (const path of walk.unseen()) unknown.add(path);
  // Folders come last, and the whole one too: their times tell when something was removed that was not found before.
  const others = walk.others();
  for (let at = 0; at < others.length; at += 1_000) await look(others.slice(at, at + 1_000));
  await look([...new Set(["", ...named.flatMap(foldersOf)])], missing);
  for (const path of others) if (items.get(path)?.kind === "link") unknown.delete(path);
  for (const path of items.keys()) if (items.get(path)!.kind === "file") unknown.delete(path);
  snapshot.truncated = walk.unfinished();
  return snapshot;
}

const foldersOf = (path: string) => path.split("/").map((_, at, names) => names.slice(0, at).join("/"));

/** What tells that a file is still as it was read; nothing when its clock was too coarse to tell. */
function stampOf(item: Item | undefined) {
  if (!item || item.readAt - item.mtimeMs <= CLOCK_STEP_MS) return undefined;
  return { size: item.size, mtimeMs: item.mtimeMs, ctimeMs: item.ctimeMs };
}

function itemOf({ bytes, ...facts }: Seen, readAt: number): Item {
  // Secrets are plain letters and digits, which every way of reading the bytes shows alike; this one is the quickest.
  const text = bytes && isText(bytes) && !looksSecret("", bytes.toString("latin1")) ? bytes : null;
  return { ...facts, readAt, bytes: text, ...(text && { hash: versionOf(text) }) };
}

/** Tells one thing on the disk from every other, whatever its name; null where the disk does not say when it was made. */
export const identityOf = ({ ino, birthtimeMs }: Pick<Item, "ino" | "birthtimeMs">) =>
  birthtimeMs > 0 ? `${ino}:${birthtimeMs}` : null;

export const modeOf = ({ kind, mode }: Pick<Item, "kind" | "mode">) => (kind === "link" ? undefined : mode & 0o777);

/** The content of an item as a change keeps it. */
export function contentOf(item: Item): Content {
  if (item.bytes) return item.bytes.toString("utf8");
  if (item.kind === "link") return { mark: `link ${item.target}` };
  if (item.kind === "folder") return { mark: `folder ${item.ino} ${item.birthtimeMs}` };
  return { mark: `file ${item.ino} ${item.birthtimeMs} ${item.size} ${item.mtimeMs}` };
}

/** What a path holds, with its permissions. A folder holds nothing: no file is there. */
export type State = { content: Content | null; mode?: number };

export const isFolderState = ({ content, mode }: State) => content === null && mode !== undefined;

export async function contentsAt(dir: string, paths: readonly string[]): Promise<State[]> {
  const wanted = paths.map((path) => ({ file: `${dir}/${path}`, sealed: looksSecret(path) !== null }));
  const found = await lookAtMany(wanted, MAX_TRACKED_BYTES);
  return found.map((seen) => {
    if (!seen || seen === "unchanged") return { content: null };
    return { content: seen.kind === "folder" ? null : contentOf(itemOf(seen, 0)), mode: modeOf(seen) };
  });
}

/** By path, what each of them holds now. */
export async function statesAt(dir: string, paths: Iterable<string>): Promise<Map<string, State>> {
  const asked = [...paths];
  return new Map((await contentsAt(dir, asked)).map((state, at) => [asked[at]!, state]));
}

export async function areAllThere(dir: string, paths: readonly string[]): Promise<boolean> {
  const found = await lookAtMany(
    paths.map((path) => ({ file: `${dir}/${path}`, sealed: true })),
    0,
  );
  return !found.includes(null);
}

/** Which folder is at a path; null for none. */
export async function folderAt(dir: string, path: string): Promise<Content | null> {
  const [seen] = await lookAtMany([{ file: `${dir}/${path}`, sealed: true }], 0);
  return seen && seen !== "unchanged" && seen.kind === "folder" ? contentOf(itemOf(seen, 0)) : null;
}

/** Whether a snapshot can tell what is, or is not, at a path. */
export function isKnown({ items, unknown, missing }: FolderSnapshot, path: string): boolean {
  if (items.has(path) || missing.has(path)) return true;
  if (unknown.has("") || unknown.has(path)) return false;
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    if (unknown.has(path.slice(0, end))) return false;
  }
  return true;
}
