/** Finds out what a tool call is going to write, as far as its input tells. */
import { readdir, realpath, stat } from "node:fs/promises";
import { basename, dirname, relative, resolve } from "node:path";
import { matchesRule } from "../../common/command-pattern.ts";
import { isInsideFolder } from "../../common/inside-folder.ts";
import type { Intent } from "../../engine/permissions/permission-requests.ts";
import { commandsIn, readScript, type ShellCommand } from "../../engine/permissions/shell-parser.ts";
import { slashed } from "../files/resolve-path.ts";
import { isMadeByTools, mayHoldWork, walkFolder } from "../files/walk.ts";
import { isNamed } from "./attribution-rules.ts";
import type { FolderSnapshot } from "./folder-snapshot.ts";

/** Maximum number of paths that count as named by a command. These are scanned first each time. */
const MAX_NAMED = 2_000;

/** Returns a path relative to the folder, as snapshots contain it, or null if it is outside. */
export function pathIn(dir: string, path: string): string | null {
  const inside = slashed(relative(dir, path));
  return inside && isInsideFolder(inside) ? inside : null;
}

/** Whether a command names a file, a folder that contains it, or its type, such as `*.txt`. */
export const isMeant = (path: string, command: string) =>
  path.split("/").some((_, at, names) => isNamed(names.slice(0, at + 1).join("/"), command)) ||
  command.includes(`*${/\.\w+$/.exec(path)?.[0] ?? "."}`);

const textsOf = ({ words, reads, writes, given = "" }: ShellCommand) =>
  [...words, ...reads, ...writes].map(({ text }) => text).concat(given);
/** Returns everything in a command that may be a path, also within a script or an option's value. */
const namesIn = (command: ShellCommand) =>
  textsOf(command)
    .flatMap((text) => [text, ...text.split("="), ...text.split(/[\s'"`=;|&<>()]+/)])
    .filter((name) => /^(?!-)[^\0\n]+$/.test(name));

/** Returns the paths in a folder that a tool call names, whether they exist or not. */
export async function pathsNamedBy(
  dir: string,
  { paths, command = "", cwd = "." }: Intent,
  commands = commandsIn(command),
): Promise<Set<string>> {
  const named = new Set<string>();
  const root = await realpath(dir).catch(() => null);
  if (root === null) return named;
  const add = (path: string) => {
    const inside = pathIn(root, path);
    if (inside && named.size < MAX_NAMED) named.add(inside);
  };
  // Writing to a symbolic link changes its target.
  for (const path of paths ?? []) add(await realpath(resolve(root, path)).catch(() => resolve(root, path)));

  const words = [...new Set(commands.flatMap(namesIn))];
  const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() === true;
  const from = new Set([root, resolve(root, cwd)]);
  // The command may first change to one of the folders that it names.
  for (const word of words)
    if (pathIn(root, resolve(root, cwd, word)) && (await isFolder(resolve(root, cwd, word)))) from.add(resolve(root, cwd, word));
  for (const folder of from) {
    for (const word of words) {
      const path = resolve(folder, word);
      if (!pathIn(root, path)) continue;
      add(path);
      if (/[*?]/.test(word)) {
        const [above, pattern] = [dirname(path), basename(path)];
        const names = await readdir(above).catch(() => []);
        for (const name of names) if (matchesRule(name, pattern)) add(`${above}/${name}`);
      } else if (paths === undefined && (await isFolder(path))) {
        // No time limit: files that a slow disk lists too late would get no backup.
        const walk = walkFolder(path, Infinity);
        while (named.size < MAX_NAMED && walk.unfinished()) {
          for (const file of await walk.next(MAX_NAMED - named.size)) add(`${path}/${file}`);
        }
      }
    }
  }
  return named;
}

const REMOVES = /(?:^|[\s;&|("'])(?:rm|mv|shred|trash|rsync|find)\s/;
/** Git commands that delete data which is in no file of the folder. */
const FORGETS =
  /\bgit\b.*\s(?:stash\s+(?:drop|clear)|branch\s.*(?:-D|--delete)|tag\s+-d|reflog\s+(?:expire|delete)|gc\s.*--prune|filter-branch|update-ref\s+-d)\b/;
/** Commands that change only what they name. */
const NAMES_ALL = /^(?:cd|ls|echo|rm|rmdir|mv|cp|mkdir|touch|shred|trash)$/;

export const isWithin = (path: string, paths: ReadonlySet<string>) =>
  path.split("/").some((_, at, names) => paths.has(names.slice(0, at + 1).join("/")));

/** Returns what a command may change or remove without a backup: Git's own data, and the part of a large folder that wasn't scanned. */
export async function withoutCopy(
  { items, unknown, truncated }: FolderSnapshot,
  dir: string,
  { command = "", cwd = "." }: Intent,
) {
  const named = new Set<string>();
  const removed = new Set<string>();
  let from = cwd;
  for (const one of commandsIn(command)) {
    const texts = textsOf(one);
    const removes = REMOVES.test(texts.join(" "));
    const found = truncated || removes ? await pathsNamedBy(dir, { cwd: from }, [one]) : [];
    for (const path of found) named.add(path);
    if (removes) for (const path of found) removed.add(path);
    if (texts[0] === "cd") from = resolve(dir, from, texts[1]!);
  }
  const isHistory = (path: string) => /(?:^|\/)\.git$/.test(path);
  const histories = [...unknown].filter((path) => isHistory(path) && (isWithin(path, removed) || FORGETS.test(command)));
  if (!truncated) return histories;
  const isAllRead = named.size < MAX_NAMED;
  const namesAll = readScript(command)?.commands.every(({ words }) => NAMES_ALL.test(words[0]?.text ?? ""));
  const unread = [...unknown].filter((path) => {
    if (isMadeByTools(path) || mayHoldWork(path)) return false;
    return isWithin(path, named) ? !isAllRead : !namesAll;
  });
  // Return the outermost folders: a permanent permission then also covers new files.
  const outermost = new Set(unread.map((path) => path.split("/")[0]!));
  return [...histories, ...[...outermost].map((path) => (items.get(path)?.kind === "folder" ? `${path}/` : path))];
}
