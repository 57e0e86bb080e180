import { realpath } from "node:fs/promises";
import { looksSecret } from "../../common/looks-secret.ts";
import { isText, versionOf } from "../files/content.ts";
import { type ItemOnDisk, readItems } from "../files/read-many.ts";
import { walkFolder } from "../files/walk.ts";
import type { Content } from "./change.ts";
import type { GitStates } from "./git-history.ts";

/** Maximum size in bytes of a file whose text is part of the snapshot. */
const MAX_TRACKED_BYTES = 512 * 1024;
/**
 * Limits of a scan. The time limit is high: so few files take long only on a busy computer, and changes in files that aren't scanned can't
 * be undone.
 */
const LIMITS = { files: 5_000, bytes: 60 * 1024 * 1024, ms: 60_000 };
const FILES_AT_ONCE = 128;
/** Coarsest resolution of file times in ms. A file that was written this shortly before it was read may change again without a new time. */
const CLOCK_STEP_MS = 2_000;
/**
 * Velmo's own files, which an undo must not touch: signing keys and the state of the last build, which couldn't be recreated, and images
 * that the person attached.
 */
const VELMOS_OWN = /(?:^|\/)\.velmo\/(?:(?:keys|attached)(?:\/.*)?|build-state\.json)$/s;
/**
 * Temporary files: unfinished saves, lock files of Office programs, and files that Finder and Windows Explorer create in each folder that
 * they display.
 */
const PASSING = /\.velmo-(?:save|aside)-[0-9a-f]+$|(?:^|\/)(?:(?:~\$|\.~lock\.)[^/]*|\.DS_Store|Thumbs\.db|desktop\.ini)$/;

/**
 * An item in the folder. Texts are stored as bytes, since thousands are cached and few are ever used. For secrets, images and large files,
 * only metadata is stored.
 */
export type Item = Omit<ItemOnDisk, "bytes"> & { readAt: number; hash?: string; bytes: Buffer | null };

export type FolderSnapshot = {
  items: Map<string, Item>;
  /** Whether something was left out because of a limit. */
  truncated: boolean;
  /** Paths that weren't scanned, or not completely. Nothing is known about them and what is below them. */
  unknown: Set<string>;
  /** Paths that are known to be missing, also in places that weren't scanned. */
  missing: Set<string>;
  /** Paths that were listed, but missing when they were read. */
  vanished: Set<string>;
  /** Time in ms when the scan started. */
  at: number;
  /** Git state just before the scan. What Git brings later is attributed to nobody. */
  git: GitStates;
};

export type Limits = typeof LIMITS;
export type LookOptions = {
  /** An earlier snapshot. Files that haven't changed since aren't read again. */
  reuse?: FolderSnapshot;
  limits?: Partial<Limits>;
  /** Paths that are scanned first, however large the folder is. */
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

/** Scans a folder, including the content of text files. Files whose names look like secrets are never read. */
export async function snapshotFolder(dir: string, { reuse, first = [], ...options }: LookOptions = {}): Promise<FolderSnapshot> {
  const limits = { ...LIMITS, ...options.limits };
  const snapshot: FolderSnapshot = { ...emptySnapshot(), at: Date.now() };
  const { items, unknown, missing, vanished } = snapshot;
  const root = await realpath(dir).catch(() => null);
  // A disconnected drive must not look like an emptied folder.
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
    const found = await readItems(wanted, MAX_TRACKED_BYTES);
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
  // The limits apply only to other files: if named ones used them up, the folder wouldn't be listed, like a disconnected drive.
  bytes = 0;
  const maxItems = items.size + limits.files;
  const walk = walkFolder(root, limits.ms);
  const nextFiles = () => walk.next(bytes < limits.bytes ? Math.min(FILES_AT_ONCE, maxItems - items.size) : 0);
  for (let batch = await nextFiles(); batch.length > 0; batch = await nextFiles()) {
    await look(batch.filter((path) => !PASSING.test(path) && !items.has(path)));
  }
  for (const path of walk.unseen()) unknown.add(path);
  // Read folders last, including the root: their times tell when the items were removed that this scan didn't find.
  const others = walk.others();
  for (let at = 0; at < others.length; at += 1_000) await look(others.slice(at, at + 1_000));
  await look([...new Set(["", ...named.flatMap(foldersOf)])], missing);
  for (const path of others) if (items.get(path)?.kind === "link") unknown.delete(path);
  for (const path of items.keys()) if (items.get(path)!.kind === "file") unknown.delete(path);
  snapshot.truncated = walk.unfinished();
  return snapshot;
}

const foldersOf = (path: string) => path.split("/").map((_, at, names) => names.slice(0, at).join("/"));

/** Returns the metadata by which an unchanged file is recognised, or undefined if the file was written too shortly before it was read. */
function stampOf(item: Item | undefined) {
  if (!item || item.readAt - item.mtimeMs <= CLOCK_STEP_MS) return undefined;
  return { size: item.size, mtimeMs: item.mtimeMs, ctimeMs: item.ctimeMs };
}

function itemOf({ bytes, ...facts }: ItemOnDisk, readAt: number): Item {
  // latin1 is the fastest decoding. Secrets consist of ASCII characters, so every decoding finds them.
  const text = bytes && isText(bytes) && !looksSecret("", bytes.toString("latin1")) ? bytes : null;
  return { ...facts, readAt, bytes: text, ...(text && { hash: versionOf(text) }) };
}

/**
 * Adds a text that was saved after the snapshot. The file on disk may have another content by now. Returns false if snapshots don't contain
 * the text of this file.
 */
export async function addSavedText({ items }: FolderSnapshot, dir: string, path: string, content: Buffer): Promise<boolean> {
  if (content.length > MAX_TRACKED_BYTES || looksSecret(path) !== null) return false;
  const known = items.get(path) ?? (await readItems([{ file: `${dir}/${path}`, sealed: true }], 0))[0];
  if (!known || known === "unchanged" || known.kind !== "file") return false;
  // Without a time of reading, the next scan reads the file again.
  const item = itemOf({ ...known, size: content.length, bytes: content }, 0);
  if (item.bytes) items.set(path, item);
  return item.bytes !== null;
}

/** Returns the identity of an item on disk, which doesn't depend on its name. Null if the file system stores no creation time. */
export const identityOf = ({ ino, birthtimeMs }: Pick<Item, "ino" | "birthtimeMs">) =>
  birthtimeMs > 0 ? `${ino}:${birthtimeMs}` : null;

export const modeOf = ({ kind, mode }: Pick<Item, "kind" | "mode">) => (kind === "link" ? undefined : mode & 0o777);

/** Returns an item's content in the form that a change stores. */
export function contentOf(item: Item): Content {
  if (item.bytes) return item.bytes.toString("utf8");
  if (item.kind === "link") return { mark: `link ${item.target}` };
  if (item.kind === "folder") return { mark: `folder ${item.ino} ${item.birthtimeMs}` };
  return { mark: `file ${item.ino} ${item.birthtimeMs} ${item.size} ${item.mtimeMs}` };
}

/** Content and permissions of a path. The content of a folder is null. */
export type State = { content: Content | null; mode?: number };

export const isFolderState = ({ content, mode }: State) => content === null && mode !== undefined;

export async function contentsAt(dir: string, paths: readonly string[]): Promise<State[]> {
  const wanted = paths.map((path) => ({ file: `${dir}/${path}`, sealed: looksSecret(path) !== null }));
  const found = await readItems(wanted, MAX_TRACKED_BYTES);
  return found.map((seen) => {
    if (!seen || seen === "unchanged") return { content: null };
    return { content: seen.kind === "folder" ? null : contentOf(itemOf(seen, 0)), mode: modeOf(seen) };
  });
}

/** Returns the current state of each path. */
export async function statesAt(dir: string, paths: Iterable<string>): Promise<Map<string, State>> {
  const asked = [...paths];
  return new Map((await contentsAt(dir, asked)).map((state, at) => [asked[at]!, state]));
}

export async function areAllThere(dir: string, paths: readonly string[]): Promise<boolean> {
  const found = await readItems(
    paths.map((path) => ({ file: `${dir}/${path}`, sealed: true })),
    0,
  );
  return !found.includes(null);
}

/** Returns the identity of the folder at a path, or null if there is none. */
export async function folderAt(dir: string, path: string): Promise<Content | null> {
  const [seen] = await readItems([{ file: `${dir}/${path}`, sealed: true }], 0);
  return seen && seen !== "unchanged" && seen.kind === "folder" ? contentOf(itemOf(seen, 0)) : null;
}

/** Whether a snapshot tells what is at a path, or that nothing is there. */
export function isKnown({ items, unknown, missing }: FolderSnapshot, path: string): boolean {
  if (items.has(path) || missing.has(path)) return true;
  if (unknown.has("") || unknown.has(path)) return false;
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    if (unknown.has(path.slice(0, end))) return false;
  }
  return true;
}
