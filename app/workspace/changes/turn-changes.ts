import { lstat, rmdir } from "node:fs/promises";
import type { FileChange, RejectedChange } from "../../bridge/records.ts";
import { folderKey } from "../../common/folders.ts";
import { versionOf } from "../files/content.ts";
import { removeFile, writeTextFile } from "../files/local-files.ts";
import { makeFoldersFor, placeItem } from "../files/place.ts";
import { readMany } from "../files/read-many.ts";
import { comparePaths } from "../files/walk.ts";
import { createBackups, type TaskChanges } from "./backups.ts";
import { type Change, describeChange } from "./patch.ts";
import { type FolderSnapshot, putText, snapshotDiff, snapshotFolder, textIn } from "./snapshot.ts";

type Turn = {
  task: string;
  dir: string;
  /** The folder when the turn began; null until it was looked at. */
  opening: FolderSnapshot | null;
  latest: FolderSnapshot | null;
  /** The paths that this turn has changed so far. */
  touched: Set<string>;
  /** A refresh that was asked for and has not begun: it will see everything that happens until then. */
  waiting: Promise<boolean> | null;
};

/**
 * Keeps, for each task, the text of every file it changed as it was before and as the task left it, until the person accepts or
 * rejects the change. Watch a turn from `begin` to `finish`, and `refresh` after each edit. One piece of work runs at a time.
 */
export class ChangeTracker {
  /** Grows whenever a task's list may have changed. */
  revision = 0;
  readonly #backups;
  readonly #running = new Map<string, Turn>();
  /** The running turns, and those whose last refresh is still to come. */
  readonly #turns = new Set<Turn>();
  readonly #changes = new Map<string, TaskChanges>();
  #queue: Promise<unknown> = Promise.resolve();

  constructor(stateDir: string) {
    this.#backups = createBackups(stateDir);
  }

  /** Starts watching a task's turn. Resolves when the folder's state before the turn is kept. */
  async begin(task: string, dir: unknown): Promise<void> {
    if (this.#running.has(task) || typeof dir !== "string") return;
    const turn: Turn = { task, dir, opening: null, latest: null, touched: new Set(), waiting: null };
    this.#running.set(task, turn);
    this.#turns.add(turn);
    await this.#queued(async () => {
      turn.opening = await snapshotFolder(dir);
    });
  }

  /** Looks at what the task changed by now. Resolves whether its list changed. */
  async refresh(task: string): Promise<boolean> {
    const turn = this.#running.get(task);
    return turn !== undefined && this.#refreshSoon(turn);
  }

  /** Refreshes every task at work in a folder, for an edit that names no task. */
  async refreshFolder(dir: string, same = (a: string, b: string) => a === b): Promise<boolean> {
    const turns = [...this.#running.values()].filter((turn) => same(turn.dir, dir));
    return (await Promise.all(turns.map((turn) => this.#refreshSoon(turn)))).includes(true);
  }

  /** Ends a task's turn, with a last look at what it changed. */
  async finish(task: string): Promise<boolean> {
    const turn = this.#running.get(task);
    if (!turn) return false;
    this.#running.delete(task);
    try {
      return await this.#refreshSoon(turn);
    } finally {
      this.#turns.delete(turn);
    }
  }

  /** Resolves when all that was asked for is done and kept on disk. Whoever ends the application waits for it. */
  async settled(): Promise<void> {
    await this.#queue;
  }

  /** What a task changed in a folder and nobody has decided on yet. */
  async list(task: string, dir: string): Promise<{ truncated: boolean; changes: FileChange[] }> {
    const { truncated, entries } = await this.#queued(async () => {
      const known = await this.#changesOf(task, dir);
      return { truncated: known.truncated, entries: [...known.entries] };
    });
    // Outside the queue: comparing texts takes time that the next task's start should not wait for.
    const changes: FileChange[] = [];
    for (const [path, change] of entries) {
      const edited = await isEdited(`${dir}/${path}`, change.after);
      changes.push({ path, ...describeChange(change), edited });
    }
    return { truncated, changes: changes.sort((a, b) => comparePaths(a.path, b.path)) };
  }

  /** Keeps these files as the task left them (null: all), and forgets what they were. */
  accept(task: string, dir: string, paths: string[] | null): Promise<{ ok: true }> {
    return this.#queued(async () => {
      const changes = await this.#changesOf(task, dir);
      for (const path of paths ?? [...changes.entries.keys()]) {
        const change = changes.entries.get(path);
        if (change) this.#decide(task, changes, path, change.after);
      }
      if (changes.entries.size === 0) changes.truncated = false;
      await this.#keep(task, changes);
      return { ok: true };
    });
  }

  /** Puts these files back as they were before the task (null: all), except those that somebody changed since. */
  reject(task: string, dir: string, paths: string[] | null): Promise<RejectedChange[]> {
    return this.#queued(async () => {
      const changes = await this.#changesOf(task, dir);
      const asked = paths ?? [...changes.entries.keys()];
      const results: RejectedChange[] = [];
      // What the task created goes first: it may stand where something was.
      const isNew = asked.map((path) => changes.entries.get(path)?.before === null);
      for (const at of [...asked.keys()].sort((a, b) => Number(isNew[b]) - Number(isNew[a]))) {
        const path = asked[at]!;
        const change = changes.entries.get(path);
        const result = change ? await putBack(dir, path, change) : { ok: false, error: "That change is not there any more." };
        if (change && result.ok) this.#decide(task, changes, path, change.before);
        results[at] = { path, ...result };
      }
      await this.#keep(task, changes);
      return results;
    });
  }

  #queued<T>(work: () => Promise<T>): Promise<T> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }

  #refreshSoon(turn: Turn): Promise<boolean> {
    turn.waiting ??= this.#queued(() => {
      turn.waiting = null;
      return this.#refresh(turn);
    });
    return turn.waiting;
  }

  async #refresh(turn: Turn): Promise<boolean> {
    const { task, dir, opening, touched } = turn;
    if (!opening) return false;
    const now = await snapshotFolder(dir, { reuse: turn.latest ?? opening });
    turn.latest = now;
    const changes = await this.#changesOf(task, dir);
    const { entries } = changes;
    changes.truncated ||= opening.truncated || now.truncated;

    let changed = false;
    const leave = (path: string, before: string | null, after: string | null) => {
      const entry = entries.get(path);
      if (before === after) {
        changed = entries.delete(path) || changed;
        // The turn may have begun with another text of the task's, which the next refresh must not take for the first one.
        putText(opening, path, before);
      } else if (!entry || entry.after !== after) {
        entries.set(path, { before, after, mode: entry ? entry.mode : opening.files.get(path)?.mode });
        changed = true;
      }
    };
    const differences = snapshotDiff(opening, now);
    for (const { path, before, after } of differences) {
      const entry = entries.get(path);
      // What somebody wrote between two turns is theirs: the task's next change goes back to that, and no further.
      const since = entry && !touched.has(path) && entry.after !== before;
      if (since) entries.delete(path);
      leave(path, entry && !since ? entry.before : before, after);
    }
    // What this turn changed and then put back is again as the turn found it, unless a snapshot cannot tell.
    const different = new Set(differences.map(({ path }) => path));
    for (const path of touched) {
      const entry = entries.get(path);
      const found = textIn(opening, path);
      if (!entry || different.has(path) || found === undefined || textIn(now, path) === undefined) continue;
      leave(path, entry.before, found);
    }
    for (const path of different) touched.add(path);
    if (changed || changes.truncated) await this.#keep(task, changes);
    return changed;
  }

  async #changesOf(task: string, dir: string): Promise<TaskChanges> {
    // By folder too: a task's texts are never listed for, or written into, another folder.
    const key = `${task}\n${folderKey(dir)}`;
    const known = this.#changes.get(key) ?? (await this.#backups.read(task, dir));
    this.#changes.set(key, known);
    return known;
  }

  async #keep(task: string, changes: TaskChanges) {
    await this.#backups.write(task, changes);
    this.revision++;
  }

  /** Takes a change off its list. Turns at work in the folder go on from the decided text, or they would list it again. */
  #decide(task: string, { dir, entries }: TaskChanges, path: string, text: string | null) {
    const left = entries.get(path)?.after;
    entries.delete(path);
    for (const turn of this.#turns) {
      if (!turn.opening || folderKey(turn.dir) !== folderKey(dir)) continue;
      if (turn.task !== task && textIn(turn.opening, path) !== left) continue;
      putText(turn.opening, path, text);
      turn.touched.delete(path);
    }
  }
}

async function isEdited(file: string, left: string | null): Promise<boolean> {
  if (left === null) {
    return lstat(file).then(
      () => true,
      () => false,
    );
  }
  const bytes = Buffer.from(left);
  const [now] = await readMany([{ file }], bytes.length);
  return !now || now === "unchanged" || !now.bytes.equals(bytes);
}

async function putBack(dir: string, path: string, { before, after, mode }: Change): Promise<Omit<RejectedChange, "path">> {
  if (after === null) {
    // The task may have removed the file's folder with it, or made a folder of the file's name, whose files are gone by now.
    await makeFoldersFor(dir, path);
    const at = await placeItem(dir, path);
    if (at.ok && at.exists) await rmdir(at.abs).catch(() => {});
  }
  const left = after === null ? null : versionOf(after);
  const done = before === null ? await removeFile(dir, path, left) : await writeTextFile(dir, path, before, left, { mode });
  if (done.ok) return { ok: true };
  if (!done.conflict) return { ok: false, error: done.error, conflict: false };
  return { ok: false, error: "You changed this file after the task wrote it, so it was left as it is.", conflict: true };
}
