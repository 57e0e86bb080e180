import { createHash } from "node:crypto";
import { appendFile, mkdir, open, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../common/atomic-write.ts";
import { folderKey } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { type Change, knownContents } from "./change.ts";
import type { FolderChange } from "./compare.ts";
import type { Accepted, Dropped } from "./review-decisions.ts";
import { type ChangesByPath, noChanges, type TaskChanges } from "./task-changes.ts";

/**
 * Maximum number of characters stored for a task: a longer file couldn't be read into one string. Above it, the oldest changes are only in
 * memory.
 */
const MAX_BACKUP_CHARACTERS = 200 * 1024 * 1024;

const fileName = (task: string) => task.replace(/[^A-Za-z0-9_-]/g, "_");

/**
 * Stores each task's changes on disk, so that they can be undone after a restart. A task's file begins with a full record. During a turn,
 * one line is appended for each later change.
 */
export function createChangeStore(folder: string) {
  /** The folder whose changes are in the task's first file. If the task moved to another folder, the changes there get a second file. */
  const owners = new Map<string, string>();
  /** What each file contains by now, including appended lines. */
  const kept = new Map<string, { entries: ChangesByPath; dropped: ReadonlySet<Dropped> }>();
  /** Incomplete files. "failed": nothing was stored since a write error. "cut": the oldest changes exceeded the limit. */
  const behind = new Map<string, "failed" | "cut">();

  function fileFor(task: string, dir: string): string {
    const name = fileName(task);
    const key = folderKey(dir);
    if (!owners.has(name)) owners.set(name, key);
    const suffix = owners.get(name) === key ? "" : `.${createHash("sha256").update(key).digest("hex").slice(0, 12)}`;
    return join(folder, `${name}${suffix}.json`);
  }

  async function write(task: string, { dir, entries, undone, accepted, dropped, folders, ...state }: TaskChanges) {
    const list = (changes: ChangesByPath) => [...changes].map(([path, change]) => ({ path, ...change }));
    const oldest = accepted.flatMap((decision) => [...decision.entries]);
    const lengths = [...oldest, ...entries].map(([, change]) => lengthOf(change));
    let total = lengths.reduce((sum, length) => sum + length, 0);
    let cut = 0;
    while (total > MAX_BACKUP_CHARACTERS) total -= lengths[cut++]!;
    if (cut > 0) console.warn(`[velmo] the ${cut} oldest changes of task ${task} exceed the limit and are only in memory`);
    const left = new Set(oldest.slice(cut).map(([, change]) => change));

    function* pieces() {
      yield JSON.stringify({ dir, ...state, folders: [...folders] }).slice(0, -1);
      const decisions = accepted.flatMap(({ at, entries, folders }) => [
        { at, folders: [...folders] },
        ...list(new Map([...entries].filter(([, change]) => left.has(change)))),
      ]);
      const lists = {
        entries: list(entries).slice(Math.max(0, cut - oldest.length)),
        undone: list(undone),
        accepted: decisions,
        dropped,
      };
      for (const [name, changes] of Object.entries(lists)) {
        yield `,"${name}":[`;
        for (const [at, item] of changes.entries()) yield (at > 0 ? "," : "") + JSON.stringify(item);
        yield "]";
      }
      yield "}\n";
    }
    const file = fileFor(task, dir);
    await mkdir(folder, { recursive: true });
    await replaceFile(file, inBlocks(pieces()));
    if (cut > 0) behind.set(file, "cut");
    else behind.delete(file);
    kept.set(file, { entries: new Map(entries), dropped: new Set(dropped) });
  }

  /**
   * Appends only the differences from what the file contains, so the cost doesn't depend on the size of the task. Returns false if there is
   * no file yet.
   */
  async function add(task: string, changes: TaskChanges): Promise<boolean> {
    const file = fileFor(task, changes.dir);
    const known = kept.get(file);
    if (!known) return false;
    const lines: string[] = [];
    for (const [path, change] of changes.entries) {
      if (known.entries.get(path) !== change) lines.push(JSON.stringify({ path, ...change }));
    }
    for (const item of changes.dropped) if (!known.dropped.has(item)) lines.push(JSON.stringify({ dropped: item }));
    for (const path of known.entries.keys()) if (!changes.entries.has(path)) lines.push(JSON.stringify({ path, gone: true }));
    if (lines.length > 0) lines.push(JSON.stringify({ folders: [...changes.folders], branch: changes.branch }));
    if (lines.length > 0) await appendFile(file, `${lines.join("\n")}\n`);
    kept.set(file, { entries: new Map(changes.entries), dropped: new Set(changes.dropped) });
    return true;
  }

  return {
    async read(task: string, dir: string): Promise<TaskChanges> {
      const first = await load(join(folder, `${fileName(task)}.json`));
      if (first) owners.set(fileName(task), folderKey(first.dir));
      const own = first && folderKey(first.dir) !== folderKey(dir) ? await load(fileFor(task, dir)) : first;
      return own ?? noChanges(dir);
    },

    /** Returns the task's changes in all folders that it worked in. */
    async all(task: string): Promise<TaskChanges[]> {
      const names = await readdir(folder).catch(() => []);
      const own = names.filter((name) => name.startsWith(`${fileName(task)}.`) && name.endsWith(".json"));
      const found = await Promise.all(own.map((name) => load(join(folder, name))));
      return found.filter((changes) => changes !== null);
    },

    /** Updates the stored changes after their folder was moved to `to`. */
    async move(task: string, changes: TaskChanges, to: string) {
      const old = fileFor(task, changes.dir);
      if (owners.get(fileName(task)) === folderKey(changes.dir)) owners.set(fileName(task), folderKey(to));
      changes.dir = to;
      await this.write(task, changes);
      if (fileFor(task, to) !== old) await rm(old, { force: true });
    },

    /** Returns the undone changes of all tasks in a folder. */
    async undoneIn(dir: string): Promise<ChangesByPath[]> {
      const start = `{"dir":${JSON.stringify(dir)},`;
      const found: ChangesByPath[] = [];
      for (const name of await readdir(folder).catch(() => [])) {
        const file = join(folder, name);
        if (name.endsWith(".json") && (await startsWith(file, start))) found.push((await load(file))?.undone ?? new Map());
      }
      return found;
    },

    async remove(task: string, dir: string) {
      const file = fileFor(task, dir);
      kept.delete(file);
      behind.delete(file);
      await rm(file, { force: true });
    },

    /** Whether some of a task's changes are only in memory. */
    isBehind: (task: string, dir: string) => behind.has(fileFor(task, dir)),

    async retry(task: string, changes: TaskChanges) {
      if (behind.get(fileFor(task, changes.dir)) === "failed") await this.write(task, changes);
    },

    /**
     * Stores the changes. If this fails, they are only in memory. `soon`: appends differences only, since more changes and then a full
     * write will follow.
     */
    async write(task: string, changes: TaskChanges, { soon = false } = {}) {
      const file = fileFor(task, changes.dir);
      try {
        if (!soon || !(await add(task, changes))) await write(task, changes);
      } catch (error) {
        kept.delete(file);
        behind.set(file, "failed");
        console.warn("[velmo] could not store a task's changes, so they are only in memory:", (error as Error).message);
      }
    },
  };
}

const lengthOf = (change: Change) =>
  knownContents(change).reduce((sum, content) => sum + (typeof content === "string" ? content.length : 0), 0);

/** Joins small pieces to blocks of 1 MB, to avoid thousands of small writes. */
function* inBlocks(pieces: Iterable<string>) {
  let block = "";
  for (const piece of pieces) {
    block += piece;
    if (block.length < 1024 * 1024) continue;
    yield block;
    block = "";
  }
  yield block;
}

async function startsWith(file: string, start: string): Promise<boolean> {
  const handle = await open(file).catch(() => null);
  if (!handle) return false;
  try {
    const length = Buffer.byteLength(start);
    const { buffer } = await handle.read(Buffer.alloc(length), 0, length, 0);
    return buffer.equals(Buffer.from(start));
  } finally {
    await handle.close();
  }
}

async function load(file: string): Promise<TaskChanges | null> {
  try {
    const [record = "", ...lines] = (await readFile(file, "utf8")).split("\n");
    const { dir, truncated, entries, folders, undone, resting, accepted, dropped, branch, commit, undoing } = JSON.parse(record);
    if (typeof dir !== "string" || !Array.isArray(entries)) return null;
    const changes: TaskChanges = {
      dir,
      truncated: truncated === true,
      // Older versions stored inactive changes in a list of their own.
      entries: new Map([...changesIn(resting), ...changesIn(entries)]),
      folders: foldersIn(folders),
      undone: changesIn(undone),
      accepted: acceptedIn(accepted),
      dropped: Array.isArray(dropped) ? dropped.filter(isDropped) : [],
      ...(isRecord(branch) && { branch: branch as TaskChanges["branch"] }),
      ...(typeof commit === "string" && { commit }),
      undoing: undoing === true,
    };
    for (const line of lines) follow(changes, line);
    return changes;
  } catch {
    return null;
  }
}

function follow(changes: TaskChanges, line: string) {
  try {
    const record = JSON.parse(line);
    if (record.dropped) changes.dropped.push(...[record.dropped].filter(isDropped));
    else if (record.folders) Object.assign(changes, { folders: foldersIn(record.folders), branch: record.branch });
    else if (record.gone === true) changes.entries.delete(record.path);
    else for (const [path, change] of changesIn([record])) changes.entries.set(path, change);
  } catch {
    // Incomplete last line, after a crash.
  }
}

const foldersIn = (list: unknown): Map<string, FolderChange> => new Map(Array.isArray(list) ? list : []);
const isContent = (value: unknown) =>
  value === null || typeof value === "string" || (isRecord(value) && typeof value.mark === "string");
const isDropped = (item: unknown): item is Dropped => isRecord(item) && typeof item.path === "string" && isContent(item.content);
/** In the stored list, each decision is followed by its changes. */
function acceptedIn(list: unknown): Accepted[] {
  const found: Accepted[] = [];
  for (const item of Array.isArray(list) ? list : []) {
    if (isRecord(item) && typeof item.at === "number")
      found.push({ at: item.at, entries: new Map(), folders: foldersIn(item.folders) });
    else for (const [path, change] of changesIn([item])) found.at(-1)?.entries.set(path, change);
  }
  return found;
}
function changesIn(list: unknown): ChangesByPath {
  const changes: ChangesByPath = new Map();
  if (!Array.isArray(list)) return changes;
  for (const item of list) {
    if (!isRecord(item) || typeof item.path !== "string" || !isContent(item.before) || !isContent(item.after)) continue;
    const { path, ...change } = item;
    changes.set(path, change as unknown as Change);
  }
  return changes;
}
