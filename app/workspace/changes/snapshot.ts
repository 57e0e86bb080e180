import { realpath } from "node:fs/promises";
import { looksSecret } from "../../common/looks-secret.ts";
import { isText, versionOf } from "../files/content.ts";
import { type ReadFile, readMany } from "../files/read-many.ts";
import { comparePaths, walkFolder } from "../files/walk.ts";

/** A larger file is not tracked. */
const MAX_TRACKED_BYTES = 512 * 1024;
const LIMITS = { files: 5_000, bytes: 60 * 1024 * 1024, ms: 5_000 };
const FILES_AT_ONCE = 128;
/** The coarsest clock of a disk: a file written this shortly before it was read may change again without showing it. */
const CLOCK_STEP_MS = 2_000;
const SAVE_IN_PROGRESS = /\.velmo-save-[0-9a-f]+$/;

/** A file's content stays as bytes: thousands of texts are kept, and few are ever looked at. */
type FileRecord = { size: number; mtimeMs: number; readAt: number; mode: number; hash: string; bytes: Buffer };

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
    const earlier = paths.map((path) => reuse?.files.get(path));
    const wanted = paths.map((path, at) => ({ file: `${root}/${path}`, unless: stampOf(earlier[at]) }));
    const readAt = Date.now();
    const found = await readMany(wanted, MAX_TRACKED_BYTES);
    for (const [at, path] of paths.entries()) {
      const file = found[at];
      const record = file === "unchanged" ? earlier[at] : file && recordOf(file, readAt);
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

/** What tells that a file is still as it was read; nothing when its clock was too coarse to tell. */
function stampOf(record: FileRecord | undefined) {
  if (!record || record.readAt - record.mtimeMs <= CLOCK_STEP_MS) return undefined;
  return { size: record.size, mtimeMs: record.mtimeMs };
}

function recordOf({ bytes, size, mtimeMs, mode }: ReadFile, readAt: number): FileRecord | null {
  // Secrets are plain letters and digits, which every way of reading the bytes shows alike; this one is the quickest.
  if (!isText(bytes) || looksSecret("", bytes.toString("latin1"))) return null;
  return { size, mtimeMs, readAt, mode: mode & 0o777, hash: versionOf(bytes), bytes };
}

const textOf = ({ bytes }: FileRecord) => bytes.toString("utf8");

/** The text of a path in a snapshot: null when no file was there, undefined when the snapshot cannot tell. */
export function textIn({ files, unknown }: FolderSnapshot, path: string): string | null | undefined {
  const record = files.get(path);
  if (record) return textOf(record);
  if (unknown.has("") || unknown.has(path)) return undefined;
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    if (unknown.has(path.slice(0, end))) return undefined;
  }
  return null;
}

/** Makes a snapshot say that a path held this text, or no file. */
export function putText({ files, unknown }: FolderSnapshot, path: string, text: string | null) {
  unknown.delete(path);
  const mode = files.get(path)?.mode ?? 0o644;
  if (text === null) files.delete(path);
  else files.set(path, { size: -1, mtimeMs: 0, readAt: 0, mode, hash: versionOf(text), bytes: Buffer.from(text) });
}

export type Difference = { path: string; before: string | null; after: string | null };

/** What changed between two snapshots. A file counts as added or deleted only when the other snapshot knows that it was not there. */
export function snapshotDiff(first: FolderSnapshot, second: FolderSnapshot): Difference[] {
  const differences: Difference[] = [];
  for (const [path, file] of first.files) {
    if (second.files.get(path)?.hash === file.hash) continue;
    const after = textIn(second, path);
    if (after !== undefined) differences.push({ path, before: textOf(file), after });
  }
  for (const [path, file] of second.files) {
    if (!first.files.has(path) && textIn(first, path) === null) differences.push({ path, before: null, after: textOf(file) });
  }
  return differences.sort((a, b) => comparePaths(a.path, b.path));
}
