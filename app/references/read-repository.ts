/** Reads files and folders of a repository's copy, and nothing outside it. */
import { readdir, readFile, stat } from "node:fs/promises";
import { posix } from "node:path";
import { isFolderItself, leadsIntoGit, namesGit, resolvePath } from "../local-work/files/resolve-path.ts";

const MAX_READ_LINES = 2_000;
const DEFAULT_READ_LINES = 400;
/**
 * Compared with the size from `stat`, before the file is loaded into memory.
 */
const MAX_READ_BYTES = 2 * 1024 * 1024;
const MAX_LISTED = 500;
const MAX_LINE = 2_000;
const BINARY_TEST_BYTES = 8_192;

export type Unreadable = { ok: false; message: string };
export type CopyFolder = { ok: true; kind: "folder"; path: string; entries: string[]; more: number };
export type CopyFile = { ok: true; kind: "file"; path: string; totalLines: number; from: number; to: number; text: string };

const unreadable = (message: string): Unreadable => ({ ok: false, message });
/**
 * A line of 2,500 characters keeps its first 2,000 plus "…"; one of exactly 2,000 stays whole.
 */
export const cutLine = (line: string) => (line.length > MAX_LINE ? `${line.slice(0, MAX_LINE)}…` : line);

/** Resolves a path in a copy, including links (path traversal). `path` is "" for the copy itself. */
export async function resolveInCopy(copy: string, asked: string): Promise<{ ok: true; abs: string; path: string } | Unreadable> {
  // Makes the path relative with forward slashes: `/src/../lib/` becomes `lib`, and "" becomes
  // ".". A leading `..` survives this and is left to the checks below.
  const path = posix.normalize(asked.replaceAll("\\", "/").replace(/^\/+/, "")).replace(/\/$/, "");
  const outside = unreadable("That path is outside the reference (or inside its .git folder).");
  // Tests the path as written; leadsIntoGit below tests where it really ends, since a link with a
  // harmless name may point into .git.
  if (namesGit(path)) return outside;
  if (isFolderItself(path)) return { ok: true, abs: copy, path: "" };
  const found = await resolvePath(copy, path);
  if (found.ok ? !found.exists : found.missing) return unreadable(`There is no ${asked} in the reference.`);
  return found.ok && !leadsIntoGit(found) ? { ok: true, abs: found.abs, path } : outside;
}

/** Returns the entries of a folder, or a range of numbered lines of a file. */
export async function readRepository(
  copy: string,
  asked: string,
  { offset = 1, limit = DEFAULT_READ_LINES } = {},
): Promise<CopyFolder | CopyFile | Unreadable> {
  const found = await resolveInCopy(copy, asked);
  if (!found.ok) return found;
  const { abs, path } = found;
  try {
    const info = await stat(abs);
    if (info.isDirectory()) return { ok: true, kind: "folder", path: path || ".", ...(await listed(abs)) };
    if (info.size > MAX_READ_BYTES) {
      return unreadable(`${path} is ${Math.round(info.size / 1024)} KB, too large to read; search it instead.`);
    }
    const bytes = await readFile(abs);
    // A zero byte near the start marks a file as binary. This includes UTF-16 text, whose ASCII
    // characters contain zero bytes.
    if (bytes.subarray(0, BINARY_TEST_BYTES).includes(0)) return unreadable(`${path} is a binary file.`);
    return { ok: true, kind: "file", path, ...windowOf(bytes.toString("utf8"), offset, limit) };
  } catch {
    // Race condition: the copy was replaced or deleted during the call.
    return unreadable(`There is no ${asked || "."} in the reference.`);
  }
}

async function listed(folder: string) {
  const found = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => name !== ".git");
  // A link isn't a directory for `readdir`, so a link to a folder is listed among the files,
  // without a slash.
  const names = (isFolder: boolean) =>
    found
      .filter((entry) => entry.isDirectory() === isFolder)
      .map(({ name }) => name)
      .sort((a, b) => a.localeCompare(b));
  const entries = [...names(true).map((name) => `${name}/`), ...names(false)];
  // Folders come first, so files are cut off before them. With 503 entries, 500 are returned and
  // `more` is 3.
  return { entries: entries.slice(0, MAX_LISTED), more: Math.max(0, entries.length - MAX_LISTED) };
}

function windowOf(text: string, offset: number, limit: number) {
  const lines = text.split(/\r?\n/);
  // A final line break doesn't start another line: "a\nb\n" has 2 lines. An empty file keeps its
  // single empty line.
  if (lines.length > 1 && lines.at(-1) === "") lines.pop();
  // NaN, 0 and negative offsets become 1. An offset past the end gives no text: offset 50 in a
  // file of 10 lines returns `to` 49.
  const from = Math.max(1, Math.floor(offset) || 1);
  // NaN and 0 become the default of 400, negative limits become 1, and 5000 is reduced to 2000.
  const count = Math.min(MAX_READ_LINES, Math.max(1, Math.floor(limit || DEFAULT_READ_LINES)));
  const shown = lines.slice(from - 1, from - 1 + count);
  return {
    totalLines: lines.length,
    from,
    to: from + shown.length - 1,
    text: shown.map((line, at) => `${from + at}: ${cutLine(line)}`).join("\n"),
  };
}
