/**
 * The repository of Git that a task made in a folder without one: it goes when all of the task's work is undone, and comes back with it.
 * One that holds somebody else's commits, or work that the person accepted, stays.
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

/** Whether it goes with all of the work that isn't decided yet. */
export const goesAlong = ({ repository, accepted }: TaskChanges) => repository !== undefined && accepted.length === 0;

export async function putAway(changes: TaskChanges, place: string, trash: Trash) {
  const { dir, repository, commit = "" } = changes;
  if (!goesAlong(changes) || !sameContent(await repositoryIn(dir), repository!)) return;
  if ((await branchOf(dir))?.commit !== commit) return;
  if (existsSync(place)) await trash(place);
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  await rename(join(dir, GIT), place);
}

export async function bringBack({ dir }: TaskChanges, place: string) {
  if (existsSync(place) && !existsSync(join(dir, GIT))) await rename(place, join(dir, GIT));
}
