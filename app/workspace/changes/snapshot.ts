import { lstat, realpath } from "node:fs/promises";
import { looksSecret } from "../../common/secret-files.ts";
import { decodeText, readSmall, versionOf } from "../files/content.ts";
import { comparePaths, walkFolder } from "../files/walk.ts";

/** A larger file is not tracked. */
const MAX_TRACKED_BYTES = 512 * 1024;
const LIMITS = { files: 5_000, bytes: 60 * 1024 * 1024, ms: 5_000 };
const FILES_AT_ONCE = 64;
/** The coarsest clock of a disk: a file written this shortly before it was read may change again without showing it. */
const CLOCK_STEP_MS = 2_000;
const SAVE_IN_PROGRESS = /\.velmo-save-[0-9a-f]+$/;

type FileRecord = { size: number; mtimeMs: number; readAt: number; mode: number; hash: string; text: string };

export type FolderSnapshot = {
  files: Map<string, FileRecord>;
  /** Something was left out because the snapshot reached a limit. */
  truncated: boolean;
  /** What is there, or may be, and was not kept: too large, no text, a secret, a link, unreadable, or never reached. */
  unknown: Set<string>;
};

/**
 * The text files of a folder as they are now. What looks like a secret is not kept. With `reuse`, files that did not change
 * since that earlier snapshot are not read again.
 */
export async function snapshotFolder(
  dir: string,
  { reuse, limits = LIMITS }: { reuse?: FolderSnapshot; limits?: typeof LIMITS } = {},
): Promise<FolderSnapshot> {
  const files: FolderSnapshot["files"] = new Map();
  const unknown = new Set<string>();
  const root = await realpath(dir).catch(() => null);
  // A drive that is away for a moment is no emptied folder.
  if (root === null) return { files, truncated: false, unknown: unknown.add("") };

  let bytes = 0;
  let truncated = false;
  const walk = walkFolder(root, limits.ms);
  const nextFiles = () => walk.next(bytes < limits.bytes ? Math.min(FILES_AT_ONCE, limits.files - files.size) : 0);
  for (let batch = await nextFiles(); batch.length > 0; batch = await nextFiles()) {
    const paths = batch.filter((path) => !SAVE_IN_PROGRESS.test(path) && !looksSecret(path));
    const records = await Promise.all(paths.map((path) => readRecord(`${root}/${path}`, reuse?.files.get(path))));
    for (const [at, path] of paths.entries()) {
      const record = records[at];
      const full = bytes >= limits.bytes;
      truncated ||= full;
      if (!record || full) {
        unknown.add(path);
        continue;
      }
      files.set(path, record);
      bytes += record.size;
    }
  }
  for (const path of walk.unseen()) unknown.add(path);
  return { files, truncated: truncated || walk.unfinished(), unknown };
}

async function readRecord(file: string, earlier: FileRecord | undefined): Promise<FileRecord | null> {
  try {
    if (earlier && earlier.readAt - earlier.mtimeMs > CLOCK_STEP_MS) {
      const { size, mtimeMs } = await lstat(file);
      if (size === earlier.size && mtimeMs === earlier.mtimeMs) return earlier;
    }
    const readAt = Date.now();
    const read = await readSmall(file, MAX_TRACKED_BYTES);
    const text = read && decodeText(read.bytes);
    if (!read || text === null || looksSecret("", text)) return null;
    const { size, mtimeMs, mode } = read.info;
    return { size, mtimeMs, readAt, mode: mode & 0o777, hash: versionOf(read.bytes), text };
  } catch {
    return null;
  }
}

/** The text of a path in a snapshot: null when no file was there, undefined when the snapshot cannot tell. */
export function textIn({ files, unknown }: FolderSnapshot, path: string): string | null | undefined {
  const record = files.get(path);
  if (record) return record.text;
  if (unknown.has("") || unknown.has(path)) return undefined;
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    if (unknown.has(path.slice(0, end))) return undefined;
  }
  return null;
}

/** Makes a snapshot say that a path held this text, or no file. */
export function putText({ files, unknown }: FolderSnapshot, path: string, text: string | null) {
  unknown.delete(path);
  if (text === null) files.delete(path);
  else files.set(path, { size: -1, mtimeMs: 0, readAt: 0, mode: 0o644, hash: versionOf(text), text });
}

export type Difference = { path: string; before: string | null; after: string | null };

/** What changed between two snapshots. A file counts as added or deleted only when the other snapshot knows that it was not there. */
export function snapshotDiff(first: FolderSnapshot, second: FolderSnapshot): Difference[] {
  const differences: Difference[] = [];
  for (const [path, { hash, text }] of first.files) {
    const now = second.files.get(path);
    const after = now ? now.text : textIn(second, path);
    if (after !== undefined && now?.hash !== hash) differences.push({ path, before: text, after });
  }
  for (const [path, { text }] of second.files) {
    if (!first.files.has(path) && textIn(first, path) === null) differences.push({ path, before: null, after: text });
  }
  return differences.sort((a, b) => comparePaths(a.path, b.path));
}
