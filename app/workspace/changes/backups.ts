import { createHash } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../common/atomic-write.ts";
import { folderKey } from "../../common/folders.ts";
import type { Change } from "./patch.ts";

const MAX_CHANGES = 500;
const MAX_BACKUP_CHARACTERS = 30 * 1024 * 1024;

/** What one task changed in one folder, the path recorded first in front. */
export type TaskChanges = { dir: string; truncated: boolean; entries: Map<string, Change> };

const fileName = (task: string) => task.replace(/[^A-Za-z0-9_-]/g, "_");

/** Keeps each task's changes on disk, one file for a task, so that they can still be put back after a restart. */
export function createBackups(folder: string) {
  /** The folder whose changes a task's file holds. A task that moved to another folder gets a second file: the first keeps its texts. */
  const owners = new Map<string, string>();

  function fileFor(task: string, dir: string): string {
    const name = fileName(task);
    const key = folderKey(dir);
    if (!owners.has(name)) owners.set(name, key);
    const suffix = owners.get(name) === key ? "" : `.${createHash("sha256").update(key).digest("hex").slice(0, 12)}`;
    return join(folder, `${name}${suffix}.json`);
  }

  return {
    async read(task: string, dir: string): Promise<TaskChanges> {
      const first = await load(join(folder, `${fileName(task)}.json`));
      if (first) owners.set(fileName(task), folderKey(first.dir));
      const own = first && folderKey(first.dir) !== folderKey(dir) ? await load(fileFor(task, dir)) : first;
      return own ?? { dir, truncated: false, entries: new Map() };
    },

    /** Leaves out the oldest changes of a file that would grow too large. After a failure the changes are only in memory. */
    async write(task: string, { dir, truncated, entries }: TaskChanges) {
      const kept = [...entries].map(([path, change]) => ({ path, ...change }));
      const lengths = kept.map(({ before, after }) => (before?.length ?? 0) + (after?.length ?? 0));
      let total = lengths.reduce((sum, length) => sum + length, 0);
      let first = 0;
      while (kept.length - first > MAX_CHANGES || total > MAX_BACKUP_CHARACTERS) total -= lengths[first++]!;

      function* pieces() {
        yield `{"dir":${JSON.stringify(dir)},"truncated":${truncated},"entries":[`;
        for (let at = first; at < kept.length; at++) yield (at > first ? "," : "") + JSON.stringify(kept[at]);
        yield "]}";
      }
      try {
        await mkdir(folder, { recursive: true });
        await replaceFile(fileFor(task, dir), pieces());
      } catch (error) {
        console.warn("[velmo] a task's changes are kept for this run only:", (error as Error).message);
      }
    },
  };
}

async function load(file: string): Promise<TaskChanges | null> {
  try {
    const { dir, truncated, entries } = JSON.parse(await readFile(file, "utf8"));
    if (typeof dir !== "string" || !Array.isArray(entries)) return null;
    const changes = entries.filter(isChange).map(({ path, before, after, mode }) => [path, { before, after, mode }] as const);
    return { dir, truncated: truncated === true, entries: new Map(changes) };
  } catch {
    return null;
  }
}

const isText = (value: unknown) => value === null || typeof value === "string";
const isChange = (entry: ({ path: string } & Change) | null): entry is { path: string } & Change =>
  typeof entry?.path === "string" && isText(entry.before) && isText(entry.after) && entry.before !== entry.after;
