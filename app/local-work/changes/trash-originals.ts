/** Moves original contents to the trash that only Velmo still has and no undo leads to. */
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { buffer } from "node:stream/consumers";
import { type Content, isCopied, sameContent, sizeIn } from "./change.ts";
import type { FileBackups } from "./file-backups.ts";
import { contentsAt } from "./folder-snapshot.ts";
import type { Trash } from "./restore-changes.ts";
import { type Dropped, originalsIn } from "./review-decisions.ts";
import { type TaskChanges, targetsIn } from "./task-changes.ts";

/** `room`: folder that contains the files until they are in the trash. */
type Places = { copies: FileBackups; trash: Trash; room: string };
type Original = { path: string; content: Content | null; other?: string };

/** Called when a task was deleted, so that its changes can't be undone any more. Throws if the files can't be moved to the trash. */
export async function trashOriginals({ dir, entries, accepted, dropped }: TaskChanges, places: Places) {
  const lists = [entries, ...accepted.map((decision) => decision.entries)];
  const originals = [
    ...lists.flatMap((list) => {
      const names = targetsIn(list);
      return originalsIn(list).map((item) => ({ ...item, other: names.get(item.path) }));
    }),
    ...dropped,
  ];
  await moveToTrash(dir, originals, `${basename(dir)} before a deleted task`, places);
}

/** Moves contents to the trash that a command replaced and that the person may have saved while it was running. */
export async function keepSaved({ dir }: TaskChanges, saved: readonly Dropped[], places: Places) {
  await moveToTrash(dir, saved, `${basename(dir)} replaced by a command`, places);
}

async function moveToTrash(dir: string, originals: readonly Original[], name: string, { copies, trash, room }: Places) {
  const places = [...new Set(originals.flatMap(({ path, other }) => [path, other ?? path]))];
  const now = new Map((await contentsAt(dir, places)).map(({ content }, at) => [places[at]!, content]));

  /** Whether this content is still at a path. Compares bytes, since two small images can have the same size and time. */
  async function isAt(place: string | undefined, content: Content): Promise<boolean> {
    const there = now.get(place ?? "") ?? null;
    if (sameContent(there, content)) return true;
    if (!isCopied(there) || !isCopied(content) || sizeIn(there) !== sizeIn(content)) return false;
    const copy = await copies.read(content);
    return copy !== null && (await buffer(await copy.open())).equals(await readFile(join(dir, place!)));
  }

  const folder = join(room, name);
  const kept = new Map<string, Content[]>();
  try {
    for (const { path, content, other } of originals) {
      const versions = kept.get(path) ?? [];
      if (content === null || versions.some((version) => sameContent(version, content))) continue;
      if ((await isAt(path, content)) || (await isAt(other, content))) continue;
      const copy = await copies.read(content);
      if (typeof content !== "string" && !copy) continue;
      kept.set(path, [...versions, content]);
      const kind = extname(path);
      const place = join(
        folder,
        versions.length ? `${path.slice(0, path.length - kind.length)} (${versions.length + 1})${kind}` : path,
      );
      await mkdir(dirname(place), { recursive: true });
      await writeFile(place, copy ? await copy.open() : (content as string), { mode: 0o600 });
    }
    if (kept.size > 0) await trash(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
