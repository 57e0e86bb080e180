import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { readGit } from "../../git/run-git.ts";

/** `since`: when the folder switched to the branch. `committedAt`: time of the last commit made in this folder. */
export type Branch = { name: string; since: number; commit: string; committedAt: number };

/** Returns the folder that contains Git's state (HEAD and its log), or null if there is no repository. */
export async function stateFolderOf(dir: string): Promise<string | null> {
  const git = join(dir, ".git");
  // In a linked worktree, `.git` is a file with the path of the state folder.
  const place = /^gitdir: (.+)/.exec(await readFile(git, "utf8").catch(() => ""))?.[1] ?? git;
  const folder = resolve(dir, place);
  if (existsSync(join(folder, "HEAD"))) return folder;
  const above = dirname(dir);
  return above === dir ? null : stateFolderOf(above);
}

/**
 * Whether Git is replacing files in the folder now. Its lock file stays empty until all files are written. A commit fills the lock file
 * before its hooks run, which may take long.
 */
export async function isReplacingFiles(dir: string): Promise<boolean> {
  const folder = await stateFolderOf(dir);
  if (!folder) return false;
  const lock = await stat(join(folder, "index.lock")).catch(() => null);
  return lock?.size === 0;
}

/** Repositories in the reftable format store branches and logs in binary tables. This file is replaced after each change. */
export const tablesIn = (stateFolder: string) => join(stateFolder, "reftable/tables.list");

/** Returns the Git branch that a folder is on, with its last commit, or null if there is none. */
export async function branchOf(dir: string): Promise<Branch | null> {
  const folder = await stateFolderOf(dir);
  if (!folder) return null;
  try {
    const message = await stat(join(folder, "COMMIT_EDITMSG")).catch(() => null);
    const committedAt = message?.mtimeMs ?? 0;
    const tables = await stat(tablesIn(folder)).catch(() => null);
    if (tables) {
      const said = (await readGit(dir, ["rev-parse", "HEAD", "--symbolic-full-name", "HEAD"])).stdout;
      const [, commit, name] = /^(\w+)\nrefs\/heads\/(.+)/.exec(said) ?? [];
      return name ? { name, since: tables.mtimeMs, commit: commit!, committedAt } : null;
    }
    const head = join(folder, "HEAD");
    const name = /^ref: refs\/heads\/(.+)/.exec(await readFile(head, "utf8"))?.[1];
    if (!name) return null;
    const shared = await readFile(join(folder, "commondir"), "utf8").catch(() => ".");
    const commit = await readFile(resolve(folder, shared.trim(), "refs/heads", name), "utf8").catch(() => "");
    return { name, since: (await stat(head)).mtimeMs, commit: commit.trim(), committedAt };
  } catch {
    return null;
  }
}
