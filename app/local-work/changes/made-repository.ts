/**
 * The repository of Git that a task made in a folder without one: it goes when all of the task's work is undone, and comes back with it.
 * One that holds somebody else's commits stays.
 */
import { existsSync } from "node:fs";
import { mkdir, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { sameContent } from "./change.ts";
import { branchOf } from "./git-branch.ts";
import type { Trash } from "./put-back.ts";
import { folderAt } from "./snapshot.ts";
import type { TaskChanges } from "./task-changes.ts";

const GIT = ".git";

/** Which one is in the folder itself; null for none. */
export const repositoryIn = (dir: string) => folderAt(dir, GIT);

export async function putAway({ dir, repository, commit = "" }: TaskChanges, place: string, trash: Trash) {
  if (!repository || !sameContent(await repositoryIn(dir), repository)) return;
  if ((await branchOf(dir))?.commit !== commit) return;
  if (existsSync(place)) await trash(place);
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  await rename(join(dir, GIT), place);
}

export async function bringBack({ dir }: TaskChanges, place: string) {
  if (existsSync(place) && !existsSync(join(dir, GIT))) await rename(place, join(dir, GIT));
}
