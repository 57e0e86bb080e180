import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { folderKey, sameFolder } from "../../common/folders.ts";
import { createChangeStore } from "./change-store.ts";
import { createFileBackups, type FileBackups, type Sealing } from "./file-backups.ts";
import { noteUndone, presentOf } from "./inactive-changes.ts";
import { removeUnfinished, type Trash } from "./restore-changes.ts";
import { noteFoldersBack } from "./restore-folder-names.ts";
import type { TaskChanges } from "./task-changes.ts";
import { keepSaved, trashOriginals } from "./trash-originals.ts";

type Collaborators = { stateDir: string; trash: Trash; sealing: Sealing; isEnding: () => boolean };

/** The changes of each task in each folder: cached in memory, stored on disk, and with backups of files that aren't stored as text. */
export function createTaskRecords({ stateDir, trash, sealing, isEnding }: Collaborators) {
  const backups = createChangeStore(stateDir);
  // The key includes the folder: a task's texts must never be listed for, or written into, another folder.
  const records = new Map<string, { task: string; changes: TaskChanges }>();
  const keyOf = (task: string, dir: string) => `${task}\n${folderKey(dir)}`;

  function copyFolderOf(task: string, dir: string): string {
    const name = createHash("sha256").update(keyOf(task, dir)).digest("hex").slice(0, 24);
    return join(stateDir, "copies", name);
  }
  const copiesOf = (task: string, dir: string): FileBackups => createFileBackups(copyFolderOf(task, dir), sealing);
  const inFolder = (dir: string) => [...records.values()].filter(({ changes }) => sameFolder(changes.dir, dir));

  return {
    backups,
    copiesOf,
    inFolder,
    changesIn: (dir: string) => inFolder(dir).map(({ changes }) => changes),

    async of(task: string, dir: string): Promise<TaskChanges> {
      const key = keyOf(task, dir);
      const changes = records.get(key)?.changes ?? (await backups.read(task, dir));
      records.set(key, { task, changes });
      if (changes.undoing && !isEnding() && existsSync(dir)) {
        await noteFoldersBack(changes, () => this.changesIn(dir));
        await removeUnfinished(changes);
        await noteUndone(changes, copiesOf(task, dir));
        changes.undoing = false;
        await backups.write(task, changes);
      }
      return changes;
    },

    /** Deletes backups that aren't needed any more. */
    async tidy(task: string, changes: TaskChanges) {
      const copies = copiesOf(task, changes.dir);
      const hasCopy = await copies.all();
      changes.dropped = changes.dropped.filter(({ content }) => typeof content === "string" || hasCopy(content));
      await copies.tidy(changes);
      await copies.note(changes.dir, changes.entries);
    },

    /** Moves contents to the trash that a command replaced and that the person may have saved while it was running. Returns their paths. */
    async trashSaved(task: string, changes: TaskChanges, isMeant: (path: string) => boolean): Promise<string[]> {
      const saved = changes.dropped.filter(({ path, meanwhile }) => meanwhile && isMeant(path));
      if (saved.length === 0) return [];
      try {
        await keepSaved(changes, saved, { copies: copiesOf(task, changes.dir), trash, room: stateDir });
        changes.dropped = changes.dropped.filter((item) => !saved.includes(item));
        return saved.map(({ path }) => path);
      } catch (error) {
        console.warn("[velmo] could not move replaced texts to the trash:", (error as Error).message);
        return [];
      }
    },

    /** Updates the records after the task's folder was moved to `to`. */
    async move(task: string, changes: TaskChanges, to: string) {
      const from = changes.dir;
      const copies = copyFolderOf(task, from);
      if (existsSync(copies)) await rename(copies, copyFolderOf(task, to));
      await backups.move(task, changes, to);
      records.delete(keyOf(task, from));
      records.set(keyOf(task, to), { task, changes });
    },

    /** Called when a task was deleted. Original contents that only Velmo still has go to the trash. */
    async forget(task: string) {
      const known = [...records.values()].filter((record) => record.task === task).map(({ changes }) => changes);
      const others = (await backups.all(task)).filter(({ dir }) => !known.some((changes) => sameFolder(changes.dir, dir)));
      for (const changes of [...known, ...others]) {
        const copies = copiesOf(task, changes.dir);
        await trashOriginals(await presentOf(changes, copies, backups.undoneIn), { copies, trash, room: stateDir });
        await copies.removeAll();
        await backups.read(task, changes.dir);
        await backups.remove(task, changes.dir);
        records.delete(keyOf(task, changes.dir));
      }
    },
  };
}
