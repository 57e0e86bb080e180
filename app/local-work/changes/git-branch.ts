import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";

/** `since`: when the folder got onto the branch. `committedAt`: when somebody last committed here. */
export type Branch = { name: string; since: number; commit: string; committedAt: number };

/** Where Git keeps how the files of a folder stand; null where there is no repository. */
export async function stateFolderOf(dir: string): Promise<string | null> {
  const git = join(dir, ".git");
  // A second work tree has a file there, which says where its own state lies.
  const place = /^gitdir: (.+)/.exec(await readFile(git, "utf8").catch(() => ""))?.[1] ?? git;
  const folder = resolve(dir, place);
  if (existsSync(join(folder, "HEAD"))) return folder;
  const above = dirname(dir);
  return above === dir ? null : stateFolderOf(above);
}

/** The branch of Git that a folder is on, with its latest commit; null where there is none. */
export async function branchOf(dir: string): Promise<Branch | null> {
  const folder = await stateFolderOf(dir);
  if (!folder) return null;
  try {
    const head = join(folder, "HEAD");
    const name = /^ref: refs\/heads\/(.+)/.exec(await readFile(head, "utf8"))?.[1];
    if (!name) return null;
    const shared = await readFile(join(folder, "commondir"), "utf8").catch(() => ".");
    const commit = await readFile(resolve(folder, shared.trim(), "refs/heads", name), "utf8").catch(() => "");
    const message = await stat(join(folder, "COMMIT_EDITMSG")).catch(() => null);
    return { name, since: (await stat(head)).mtimeMs, commit: commit.trim(), committedAt: message?.mtimeMs ?? 0 };
  } catch {
    return null;
  }
}
