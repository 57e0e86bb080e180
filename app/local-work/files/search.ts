import { realpath } from "node:fs/promises";
import type { FileMatch, FileSearch, Result } from "../../bridge/records.ts";
import { decodeText } from "../../common/decode-text.ts";
import { readMany } from "./read-many.ts";
import { MAX_FILE_BYTES } from "./text-file.ts";
import { walkFolder } from "./walk.ts";

const MAX_NAMES = 100;
const MAX_MATCHES_PER_FILE = 3;
const MAX_MATCH_TEXT = 200;
/** Number of files in a batch. Batches are small, because files may be large and the first few may contain all matches that are shown. */
const FILES_AT_ONCE = 16;
/** Number of batches that are read ahead. */
const BATCHES_AHEAD = 8;

/** Finds files whose path or text contains `query`, ignoring case. */
export async function searchFiles(
  dir: string,
  query: unknown,
  { limit = 200, maxFiles = 6_000, ms = 4_000, from = 0 } = {},
): Promise<Result<FileSearch>> {
  const wanted = typeof query === "string" ? query.trim().normalize().toLowerCase() : "";
  if (wanted.length < 2 || wanted.length > 200) return { ok: false, error: "Type at least two characters." };
  const root = await realpath(dir).catch(() => null);
  if (root === null) return { ok: false, error: "The project folder is not there any more." };

  const names: string[] = [];
  const matches: FileMatch[] = [];
  let leftOut = false;
  let hasLargeTexts = false;
  let seen = 0;
  // Walking to the position where the last search ended takes time, too, though no file is read there.
  const walk = walkFolder(root, from > 0 ? ms * 3 : ms);
  if (from > 0) await walk.next(from);
  const reading: { paths: string[]; files: ReturnType<typeof readMany> }[] = [];

  async function readOn() {
    const paths = await walk.next(Math.min(FILES_AT_ONCE, maxFiles - seen));
    if (paths.length === 0) return false;
    seen += paths.length;
    const wantedFiles = matches.length < limit ? paths.map((path) => ({ file: `${root}/${path}` })) : [];
    const files = readMany(wantedFiles, MAX_FILE_BYTES, wanted);
    // Avoids an unhandled rejection if an earlier batch fails first.
    files.catch(() => {});
    reading.push({ paths, files });
    return true;
  }

  for (let more = true; ; ) {
    while (more && reading.length < BATCHES_AHEAD) more = await readOn();
    const batch = reading.shift();
    if (!batch) break;
    const files = await batch.files;
    for (const [at, path] of batch.paths.entries()) {
      // macOS may store "ü" as two characters.
      if (path.normalize().toLowerCase().includes(wanted)) names.push(path);
      const file = files[at];
      if (matches.length >= limit) leftOut = true;
      else if (file?.isLarge) hasLargeTexts ||= decodeText(file.bytes, true) !== null;
      else if (file) {
        const lines = matchingLines(path, file.bytes, wanted);
        matches.push(...lines.slice(0, MAX_MATCHES_PER_FILE));
        leftOut ||= lines.length > MAX_MATCHES_PER_FILE;
      }
    }
  }
  leftOut ||= names.length > MAX_NAMES || matches.length > limit;
  const next = walk.unfinished() && seen > 0 ? { next: from + seen } : {};
  return {
    ok: true,
    names: names.slice(0, MAX_NAMES),
    matches: matches.slice(0, limit),
    truncated: leftOut || hasLargeTexts || walk.unfinished(),
    leftOut,
    ...(hasLargeTexts && { hasLargeTexts }),
    ...next,
  };
}

/** Returns the matching lines, and at most one more than are shown. */
function matchingLines(path: string, bytes: Buffer, wanted: string): FileMatch[] {
  const text = decodeText(bytes)?.text.normalize() ?? "";
  const found: FileMatch[] = [];
  for (const [at, line] of text.split(/\r?\n/).entries()) {
    if (!line.toLowerCase().includes(wanted)) continue;
    found.push({ path, line: at + 1, text: line.trim().slice(0, MAX_MATCH_TEXT) });
    if (found.length > MAX_MATCHES_PER_FILE) break;
  }
  return found;
}
