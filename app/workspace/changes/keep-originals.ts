/** When a task is deleted, nobody can undo its changes any more: what only Velmo still has of the files before them goes to the trash. */
import { copyFile, mkdir, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { asGoodAs } from "./change.ts";
import type { Copies } from "./copies.ts";
import type { Trash } from "./put-back.ts";
import { contentsAt } from "./snapshot.ts";
import { type TaskChanges, targetsIn } from "./task-changes.ts";

/** `room` is for the files until they are in the trash. Fails when that does not take them. */
export async function keepOriginals({ dir, entries }: TaskChanges, copies: Copies, trash: Trash, room: string) {
  const paths = [...entries.keys()];
  const now = new Map((await contentsAt(dir, paths)).map(({ content }, at) => [paths[at]!, content]));
  const names = targetsIn(entries);
  const folder = join(room, `${basename(dir)} before a deleted task`);
  let any = false;
  try {
    for (const [path, { before }] of entries) {
      const isThere = [path, names.get(path)].some((place) => asGoodAs(now.get(place ?? "") ?? null, before));
      const copy = await copies.find(before);
      if (isThere || !(typeof before === "string" || copy)) continue;
      const place = join(folder, path);
      await mkdir(dirname(place), { recursive: true });
      await (copy ? copyFile(copy, place) : writeFile(place, before as string, { mode: 0o600 }));
      any = true;
    }
    if (any) await trash(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
