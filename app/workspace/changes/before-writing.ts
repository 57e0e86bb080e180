/** What a tool is about to write, as far as that can be told before. */
import { realpath } from "node:fs/promises";
import { relative, resolve } from "node:path";
import { isInsideFolder } from "../../common/inside-folder.ts";
import type { Intent } from "../../engine/judge/requests.ts";
import { slashed } from "../files/place.ts";
import type { Content } from "./change.ts";
import { contentsAt, type FolderSnapshot } from "./snapshot.ts";
import { isNamed } from "./writing.ts";

export type Endangered = { path: string; file: string; content: Content };

/** A path as the folder's snapshots know it; null for one outside. */
export function pathIn(dir: string, path: string): string | null {
  const inside = slashed(relative(dir, path));
  return inside && isInsideFolder(inside) ? inside : null;
}

/** Whether a command speaks of a file, of a folder that it lies in, or of its kind. */
const isMeant = (path: string, command: string) =>
  path.split("/").some((_, at, names) => isNamed(names.slice(0, at + 1).join("/"), command)) ||
  command.includes(`*${/\.\w+$/.exec(path)?.[0] ?? "."}`);

const wordsOf = (command: string) => command.split(/[\s'"`=;|&<>()]+/).filter(Boolean);

/** The files that are there now and may be gone afterwards. */
export async function endangeredFiles(dir: string, seen: FolderSnapshot | null, intent: Intent): Promise<Endangered[]> {
  const root = await realpath(dir).catch(() => null);
  if (root === null) return [];
  const named = "paths" in intent ? intent.paths : wordsOf(intent.command);
  // A link is written through.
  const files = await Promise.all(named.map((path) => realpath(resolve(root, path)).catch(() => null)));
  const paths = new Set(files.flatMap((file) => (file && pathIn(root, file)) || []));
  if ("command" in intent) {
    for (const [path, { kind, bytes }] of seen?.items ?? []) {
      if (kind === "file" && !bytes && isMeant(path, intent.command)) paths.add(path);
    }
  }
  const list = [...paths];
  const now = await contentsAt(root, list);
  return list.flatMap((path, at) => {
    const { content } = now[at]!;
    return content === null ? [] : [{ path, file: `${root}/${path}`, content }];
  });
}
