/** What a tool is about to write, as far as that can be told before. */
import { readdir, realpath, stat } from "node:fs/promises";
import { relative, resolve } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";
import type { Intent } from "../../engine/judge/requests.ts";
import { wildcardMatch } from "../../engine/permissions.ts";
import { slashed } from "../files/place.ts";
import { walkFolder } from "../files/walk.ts";
import { isNamed } from "./whose.ts";

/** What a command names is looked at before all else each time. */
const MOST_NAMED = 2_000;
const LONGEST_WALK_MS = 1_000;

/** A path as the folder's snapshots know it; null for one outside. */
export function pathIn(dir: string, path: string): string | null {
  const inside = slashed(relative(dir, path));
  return inside && isInsideFolder(inside) ? inside : null;
}

/** Whether a command speaks of a file, of a folder that it lies in, or of its kind. */
export const isMeant = (path: string, command: string) =>
  path.split("/").some((_, at, names) => isNamed(names.slice(0, at + 1).join("/"), command)) ||
  command.includes(`*${/\.\w+$/.exec(path)?.[0] ?? "."}`);

/** The words of a command as the shell reads them, and those of a program within it. */
function wordsOf(command: string): Set<string> {
  const whole = command.match(/(?:\\.|'[^']*'|"(?:\\.|[^"\\])*"|[^\s'"`=;|&<>()\\])+/gs) ?? [];
  const plain = whole.map((word) => word.replace(/\\(.)|['"]/gs, "$1"));
  return new Set([...plain, ...command.split(/[\s'"`=;|&<>()]+/)].filter((word) => word && !word.startsWith("-")));
}

/** The paths in a folder that a call names, whether something is there or not. */
export async function pathsNamedBy(dir: string, { paths, command, cwd = "." }: Intent): Promise<Set<string>> {
  const named = new Set<string>();
  const root = await realpath(dir).catch(() => null);
  if (root === null) return named;
  const add = (path: string) => {
    const inside = pathIn(root, path);
    if (inside && named.size < MOST_NAMED) named.add(inside);
  };
  // A link is written through.
  for (const path of paths ?? []) add(await realpath(resolve(root, path)).catch(() => resolve(root, path)));
  if (command === undefined) return named;

  const words = [...wordsOf(command)];
  const isFolder = async (path: string) => (await stat(path).catch(() => null))?.isDirectory() === true;
  const from = new Set([root, resolve(root, cwd)]);
  // It may go there first.
  for (const word of words)
    if (pathIn(root, resolve(root, cwd, word)) && (await isFolder(resolve(root, cwd, word)))) from.add(resolve(root, cwd, word));
  for (const folder of from) {
    for (const word of words) {
      const path = resolve(folder, word);
      if (!pathIn(root, path)) continue;
      add(path);
      if (/[*?]/.test(word)) {
        const [above, pattern] = [resolve(path, ".."), path.slice(path.lastIndexOf("/") + 1)];
        const names = await readdir(above).catch(() => []);
        for (const name of names) if (wildcardMatch(name, pattern)) add(`${above}/${name}`);
      } else if (paths === undefined && (await isFolder(path))) {
        const files = await walkFolder(path, LONGEST_WALK_MS).next(MOST_NAMED - named.size);
        for (const file of files) add(`${path}/${file}`);
      }
    }
  }
  return named;
}
