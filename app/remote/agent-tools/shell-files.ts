/** File operations over a shell. They need the GNU tools of common Linux distributions. */

import { refuse } from "../../common/refuse.ts";
import { currentSignal } from "../../tools/call-context.ts";
import {
  asText,
  type Entry,
  isFolderError,
  type Listing,
  MAX_READ,
  missing,
  refuseFor,
  type TextRead,
  tooLongToRead,
} from "./file-results.ts";
import { readBytes, removeFile, writeFile } from "./shell-changes.ts";
import { type Account, runScript } from "./shell-script.ts";

/**
 * Keys are the letters that `find` prints for `%y`. A letter without an entry here, such as `p`
 * for a named pipe, becomes "other" in `listDir`.
 */
const TYPES: Record<string, Entry["type"]> = { f: "file", d: "dir", l: "link" };

/** Resolves symbolic links in paths, which may not exist yet. Returns null if the server can't. */
async function realPaths(session: Account, paths: readonly string[]): Promise<string[] | null> {
  // `-m` accepts paths that don't exist, and `-z` ends each result with a NUL, so a path with a
  // line break in it stays one result.
  const { code, text } = await runScript(session, 'realpath -mz -- "$@"', paths, { timeoutMs: 20_000 });
  const real = text.split("\0").slice(0, -1);
  // Callers can match results to `paths` by position, so one result too few or one that isn't
  // absolute voids the whole answer.
  return code === 0 && real.length === paths.length && real.every((path) => path.startsWith("/")) ? real : null;
}

/** Returns the account's home folder, or null if unknown. */
export async function homeFolder(session: Account): Promise<string | null> {
  // `printf %s` adds no line break, so the text is the path as it stands. An unset or empty HOME
  // gives the working directory.
  const { code, text } = await runScript(session, `printf %s "\${HOME:-$PWD}"`, [], { timeoutMs: 20_000 });
  return code === 0 ? text : null;
}

async function readFile(session: Account, file: string): Promise<TextRead> {
  // One byte more than `MAX_READ` is requested, which tells a file of exactly that size from a
  // longer one. `LC_ALL=C` keeps the error of `head` in English, because the check for a missing
  // file below matches its words.
  const script = `if [ -d "$1" ]; then exit 3; fi; LC_ALL=C head -c ${MAX_READ + 1} -- "$1"`;
  const options = { timeoutMs: 60_000, maxBytes: MAX_READ + 1, signal: currentSignal() };
  const { code, bytes, error } = await runScript(session, script, [file], options);
  if (code === 3) return isFolderError(file);
  if (code !== 0) return /no such file/i.test(error) ? missing(file) : refuseFor(`Could not read ${file}`, error);
  return bytes.length > MAX_READ ? tooLongToRead(file) : asText(file, bytes);
}

async function listDir(session: Account, dir: string, { limit = 500 } = {}): Promise<Listing> {
  // `-H` follows `$1` itself if it is a link, while links inside the folder are listed as links.
  // `sort` reads everything before `head` cuts, so the first names in byte order are kept and the
  // status of `find` isn't disturbed by the cut.
  const script = `{ find -H "$1" -mindepth 1 -maxdepth 1 -printf '%y\\t%s\\t%f\\0'; echo "status:$?" >&2; } |
LC_ALL=C sort -z -t "$(printf '\\t')" -k3 | head -z -n ${limit + 1}`;
  const options = { timeoutMs: 30_000, maxBytes: 500_000, signal: currentSignal() };
  const { text, error, whole } = await runScript(session, script, [dir], options);
  const entries = text.split("\0").flatMap((record): Entry[] => {
    // The record "f", tab, "120", tab, "a.txt" becomes a file named a.txt of 120 bytes. The `s`
    // flag lets a name contain line breaks, and the empty piece after the last NUL matches
    // nothing.
    const [, type = "", size, name] = /^(.)\t(\d+)\t(.+)$/s.exec(record) ?? [];
    return name ? [{ name, type: TYPES[type] ?? "other", size: Number(size) }] : [];
  });
  const failed = !whole || !/^status:0$/m.test(error);
  // Entries that did arrive are returned despite an error. An empty folder has status 0, so it
  // gives an empty list and no error.
  if (failed && !entries.length) return refuse(error.replace(/\s*^status:\d+$/m, "") || `Could not list ${dir}.`);
  // With a limit of 500, the script sends up to 501 records: the last one only shows that there
  // are more.
  return { ok: true, entries: entries.slice(0, limit), more: entries.length > limit || !whole };
}

/** Returns lines that match an extended regular expression, each with its file and line number. */
export async function search(session: Account, place: string, pattern: string, { maxLines = 200 } = {}) {
  // The exit code of a pipe is that of `head`, so the search prints its own to stderr.
  const script = `{ if command -v rg >/dev/null 2>&1; then
  rg --null --line-number --with-filename --no-heading --color never --max-count 20 --max-columns 300 --glob '!node_modules' --glob '!.git' -e "$2" -- "$1"
else
  # On macOS and FreeBSD, -Z searches compressed files instead.
  grep --null -rHnIE --exclude-dir=.git --exclude-dir=node_modules -m 20 -e "$2" -- "$1"
fi; echo "status:$?" >&2; } | head -n ${maxLines}`;
  const options = { timeoutMs: 60_000, maxBytes: 400_000, signal: currentSignal() };
  const { text, error, code } = await runScript(session, script, [place, pattern], options);
  // Both search programs exit with 1 if nothing matches and with 2 after an error, so 1 gives an
  // empty result below. A higher status is ignored if there is text, for example when `head`
  // stopped the search early.
  const status = Number(/^status:(\d+)$/m.exec(error)?.[1] ?? 0);
  const rest = error.replace(/\s*^status:\d+$/m, "").slice(0, 400);
  if (status > 1 && !text) return refuse(rest || `The search failed (exit ${status}).`);
  if (code === null && !text) return refuse("The search found nothing in the time it had. Search a smaller folder.");
  const found = text.split("\n").flatMap((line) => {
    // The capturing group takes all that follows the first NUL: "a.php", NUL, "12:foo" gives the
    // file a.php and the match "12:foo". A line without a NUL is dropped.
    const [file = "", match] = line.split(/\0(.*)/s);
    return match === undefined ? [] : [{ file, match }];
  });
  // After a timeout, the matches so far are returned with `whole` false.
  return { ok: true as const, found, whole: code !== null };
}

export const overShell = { realPaths, homeFolder, readFile, listDir, writeFile, removeFile, readBytes };
