/** Folder and symbolic link operations over a shell. */
import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import { conflict, refuseFor, type Written } from "./file-results.ts";
import { type Account, runScript } from "./shell-script.ts";

export const MAX_RECORDS = 4_000;
/** Maximum length of a command in bytes. Linux limits one argument to 128 KB. */
const LONGEST_COMMAND = 90_000;

export type TreeEntry = {
  type: "f" | "l" | "d" | "other";
  size: number;
  mode: string;
  /** Target of a symbolic link. */
  link: string;
  path: string;
};
export type PathKind = "dir" | "file" | "link" | "missing";

async function kindOf(session: Account, path: string): Promise<PathKind | null> {
  const script = `if [ -L "$1" ]; then echo link; elif [ -d "$1" ]; then echo dir; elif [ -e "$1" ]; then echo file; else echo missing; fi`;
  const { code, text } = await runScript(session, script, [path], { timeoutMs: 20_000 });
  const kinds: PathKind[] = ["dir", "file", "link", "missing"];
  return (code === 0 && kinds.find((kind) => kind === text.trim())) || null;
}

/** Lists a folder and everything in it. Fails if the list may be incomplete, because the folder may be deleted based on it. */
async function listTree(session: Account, dir: string): Promise<Result<{ entries: TreeEntry[] }, { more: true }>> {
  const script = `{ find "$1" -printf '%y\\0%s\\0%m\\0%l\\0%p\\0'; echo "status:$?" >&2; } | head -z -n ${MAX_RECORDS * 5}`;
  const options = { timeoutMs: 60_000, maxBytes: 8_000_000 };
  const { text, error, whole } = await runScript(session, script, [dir], options);
  const fields = text.split("\0").slice(0, -1);
  if (fields.length >= MAX_RECORDS * 5) return { ...refuse("too many"), more: true };
  if (!whole || error !== "status:0" || fields.length % 5) {
    return refuse(error.replace(/\s*^status:\d+$/m, "").slice(0, 400) || `Could not list ${dir}.`);
  }
  const entries: TreeEntry[] = [];
  for (let at = 0; at < fields.length; at += 5) {
    const [type = "", size, mode = "", link = "", path = ""] = fields.slice(at, at + 5);
    entries.push({ type: /^[fld]$/.test(type) ? (type as "f") : "other", size: Number(size), mode, link, path });
  }
  return { ok: true, entries };
}

async function readLink(session: Account, path: string): Promise<string | null> {
  const { code, text } = await runScript(session, 'readlink -n -- "$1"', [path], { timeoutMs: 20_000 });
  return code === 0 ? text : null;
}

const done = (code: number | null, error: string, otherwise: string, taken: string): Written => {
  if (code === 0) return { ok: true };
  return code === 4 ? conflict(taken) : refuseFor(otherwise, error);
};

/** Creates a symbolic link. Fails if the path exists. */
async function makeLink(session: Account, target: string, path: string): Promise<Written> {
  const script = `if [ -e "$2" ] || [ -L "$2" ]; then exit 4; fi
mkdir -p -- "$(dirname -- "$2")" && ln -s -- "$1" "$2"`;
  const { code, error } = await runScript(session, script, [target, path], { timeoutMs: 20_000 });
  return done(code, error, `Could not make the link ${path}`, `${path} exists now.`);
}

/** Creates a folder with permissions. An existing folder is unchanged. */
async function makeDir(session: Account, dir: string, mode: string | null): Promise<Written> {
  const script = `[ ! -d "$1" ] || exit 0
if [ -e "$1" ] || [ -L "$1" ]; then exit 4; fi
mkdir -p -- "$1" && { [ -z "$2" ] || chmod "$2" -- "$1"; }`;
  const { code, error } = await runScript(session, script, [dir, mode], { timeoutMs: 20_000 });
  return done(code, error, `Could not make the folder ${dir}`, `${dir} exists now.`);
}

/** An entry to delete if it is unchanged since the backup. `was`: the file's hash, or the link's target. */
export type Copied = { type: "f" | "l" | "d"; was: string; path: string };

/** Sorts entries so that a folder comes after its content. */
export function inOrderOfRemoval(entries: readonly Copied[]): Copied[] {
  const folders = entries.filter(({ type }) => type === "d").sort((a, b) => b.path.length - a.path.length);
  return [...entries.filter(({ type }) => type !== "d"), ...folders];
}

const REMOVE = `while [ $# -gt 0 ]; do
  case $1 in
    f) if [ -f "$3" ] && [ ! -L "$3" ]; then now=$(sha256sum < "$3"); [ "\${now%% *}" = "$2" ] && rm -f -- "$3"; fi ;;
    l) [ -L "$3" ] && [ "$(readlink -n -- "$3"; echo .)" = "$2." ] && rm -f -- "$3" ;;
    d) [ -d "$3" ] && [ ! -L "$3" ] && rmdir -- "$3" ;;
  esac
  if [ -e "$3" ] || [ -L "$3" ]; then printf '%s\\0' "$3"; fi
  shift 3
done 2>/dev/null
exit 0`;

/**
 * Deletes entries that were backed up and haven't changed, and folders that are then empty. Returns the paths that still exist, or null if
 * the server didn't respond.
 */
async function removeCopied(session: Account, entries: readonly Copied[]): Promise<string[] | null> {
  const waiting = inOrderOfRemoval(entries);
  const left: string[] = [];
  while (waiting.length) {
    const args: string[] = [];
    for (let length = 0; waiting.length && length < LONGEST_COMMAND; ) {
      const { type, was, path } = waiting.shift()!;
      args.push(type, was, path);
      length += Buffer.byteLength(was + path) + 20;
    }
    const options = { timeoutMs: 120_000, maxBytes: 1_000_000 };
    const run = await runScript(session, REMOVE, args, options).catch(() => null);
    if (run?.code !== 0 || !run.whole) return null;
    left.push(...run.text.split("\0").slice(0, -1));
  }
  return left;
}

export const treesOverShell = { kindOf, listTree, readLink, makeLink, makeDir, removeCopied };
