/**
 * Crash recovery journal: the last snapshot of each watched folder, and the tool calls that are running there. After a crash, the next
 * start finds what had changed, and has the original texts.
 */
import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { sameFolder } from "../../common/folders.ts";
import type { WritePeriod } from "./attribution-rules.ts";
import { emptySnapshot, type FolderSnapshot, type Item } from "./folder-snapshot.ts";

const ALIVE_MS = 500;
const BLOCK_BYTES = 1024 * 1024;
/** Maximum number of bytes that are appended to a journal. Above it, the journal is rewritten. */
const MAX_GROWTH = 64 * 1024 * 1024;

/** What a crashed run was tracking. */
export type LeftWork = { file: string; dir: string; seen: FolderSnapshot; tasks: string[]; writings: WritePeriod[] };
export type Journal = ReturnType<ReturnType<typeof createJournals>["of"]>;

type Note = {
  tasks: string[];
  writings: (Omit<WritePeriod, "paths" | "end"> & { paths: string[] | null; end: number | null })[];
};
type State = Pick<FolderSnapshot, "at" | "truncated" | "git"> & { unknown?: string[] };

export function createJournals(stateDir: string) {
  const folder = join(stateDir, "open");
  /**
   * Journals of earlier runs that aren't processed yet. The value is null until the journal was read. Undefined until the folder was
   * listed.
   */
  let left: Map<string, Pick<LeftWork, "dir" | "tasks"> | null> | undefined;

  function of(dir: string) {
    const file = join(folder, `${randomUUID()}.log`);
    /** The snapshot in the file. Null if there is no file or a write failed: the next write then starts a new file. */
    let kept: FolderSnapshot | null = null;
    let grown = 0;
    let alive: NodeJS.Timeout | undefined;
    let last: Promise<unknown> = Promise.resolve();

    function inOrder(work: () => Promise<unknown>): Promise<unknown> {
      last = last.then(work).catch((error) => {
        kept = null;
        console.warn("[velmo] could not write the crash recovery journal:", (error as Error).message);
      });
      return last;
    }

    async function follow(now: FolderSnapshot) {
      const before = grown > MAX_GROWTH ? null : kept;
      if (!before) {
        await mkdir(folder, { recursive: true });
        await writeFile(file, `${JSON.stringify({ dir })}\n`, { mode: 0o600 });
        grown = 0;
      }
      let block: Buffer[] = [];
      let size = 0;
      const flush = async () => {
        if (size > 0) await appendFile(file, Buffer.concat(block));
        grown += before ? size : 0;
        block = [];
        size = 0;
      };
      const add = async (record: object, bytes?: Buffer | null) => {
        block.push(Buffer.from(`${JSON.stringify(record)}\n`), ...(bytes ? [bytes] : []));
        size += block.at(-1)!.length + (bytes ? block.at(-2)!.length : 0);
        if (size > BLOCK_BYTES) await flush();
      };
      for (const [path, item] of now.items) {
        if (before?.items.get(path) === item) continue;
        const { bytes, ...facts } = item;
        await add({ path, item: facts, length: bytes?.length ?? null }, bytes);
      }
      if (before) for (const path of before.items.keys()) if (!now.items.has(path)) await add({ gone: path });
      const state: State = { at: now.at, truncated: now.truncated, git: now.git };
      if (before?.unknown.size !== now.unknown.size) state.unknown = [...now.unknown];
      await add({ state });
      await flush();
      kept = { ...now, items: new Map(now.items) };
    }

    const write = ({ tasks, writings }: Pick<LeftWork, "tasks" | "writings">) => {
      const noted: Note = {
        tasks,
        writings: writings.map(({ paths, ...writing }) => ({ ...writing, paths: paths && [...paths] })),
      };
      return appendFile(file, `${JSON.stringify({ note: noted })}\n`);
    };

    return {
      /** Records which tasks and tool calls are running in the folder. */
      note(tasks: string[], writings: WritePeriod[]) {
        clearInterval(alive);
        // The file's mtime tells until when this run was alive.
        if (tasks.length > 0) alive = setInterval(() => void touch(file), ALIVE_MS).unref();
        void inOrder(async () => kept && (await write({ tasks, writings })));
      },
      /** Records a new snapshot of the folder. */
      follow: (now: FolderSnapshot, tasks: string[], writings: WritePeriod[]) =>
        inOrder(async () => {
          await follow(now);
          await write({ tasks, writings });
        }),
      remove() {
        clearInterval(alive);
        return inOrder(async () => {
          kept = null;
          await rm(file, { force: true });
        });
      },
    };
  }

  const forget = (file: string) => rm(file, { force: true });

  return {
    of,
    /**
     * Returns what earlier runs left, each journal once. If its folder is missing, the journal waits until this is called with that `dir`:
     * a drive that doesn't respond must not block anything else.
     */
    async left(dir?: string): Promise<LeftWork[]> {
      left ??= new Map((await readdir(folder).catch(() => [])).map((name) => [join(folder, name), null]));
      const found: LeftWork[] = [];
      for (const [file, known] of left) {
        if (known && !(dir && sameFolder(known.dir, dir) && (await isThere(dir)))) continue;
        const work = await read(file).catch(() => null);
        if (work && work.tasks.length > 0 && !(await isThere(work.dir))) {
          left.set(file, { dir: work.dir, tasks: work.tasks });
          continue;
        }
        left.delete(file);
        if (work && work.tasks.length > 0) found.push(work);
        else await forget(file);
      }
      return found;
    },
    /** Deletes a journal after everything in it was processed. */
    forget,
    /** Called when a task was deleted. Deletes journals that wait for their folder and concern only this task. */
    async forgetTask(task: string) {
      for (const [file, known] of left ?? []) {
        if (!known?.tasks.every((one) => one === task)) continue;
        left!.delete(file);
        await forget(file);
      }
    },
  };
}

const isThere = (dir: string) =>
  readdir(dir).then(
    () => true,
    () => false,
  );
const touch = (file: string) => utimes(file, new Date(), new Date()).catch(() => {});

async function read(file: string): Promise<LeftWork | null> {
  const { mtimeMs: aliveUntil } = await stat(file);
  const bytes = await readFile(file);
  const seen = emptySnapshot();
  let dir: string | null = null;
  let note: Note = { tasks: [], writings: [] };
  for (let at = 0; at < bytes.length; ) {
    const end = bytes.indexOf("\n", at);
    // The last record may be incomplete.
    if (end < 0) break;
    const record = JSON.parse(bytes.toString("utf8", at, end));
    at = end + 1;
    if (record.path !== undefined) {
      const length: number = record.length ?? 0;
      if (at + length > bytes.length) break;
      const text = record.length === null ? null : Buffer.from(bytes.subarray(at, at + length));
      seen.items.set(record.path, { ...(record.item as Omit<Item, "bytes">), bytes: text });
      at += length;
    } else if (record.gone !== undefined) seen.items.delete(record.gone);
    else if (record.state) {
      const { unknown, ...state } = record.state as State;
      Object.assign(seen, state, unknown && { unknown: new Set(unknown) });
    } else if (record.note) note = record.note;
    else if (record.dir) dir = record.dir;
  }
  if (dir === null) return null;
  return { file, dir, seen, tasks: note.tasks, writings: writingsUntil(note, dir, aliveUntil) };
}

/**
 * Returns who may have written files around and after a crash. Commands may have continued, and a tool call may have started without being
 * recorded. Except for changes by commands that were running at the end, all later changes may also be the person's.
 */
function writingsUntil({ tasks, writings }: Note, dir: string, aliveUntil: number): WritePeriod[] {
  const known = writings.map(({ paths, end, ...writing }) => ({
    ...writing,
    paths: paths && new Set(paths),
    end: end ?? aliveUntil + ALIVE_MS,
  }));
  const anything = { dir, paths: null, command: "", end: Number.POSITIVE_INFINITY };
  const wasAtWork = writings.some(({ paths, end }) => paths === null && end === null);
  const after = [
    ...tasks.map((task) => ({ ...anything, task, start: aliveUntil - ALIVE_MS })),
    { ...anything, task: null, start: aliveUntil + (wasAtWork ? ALIVE_MS : -ALIVE_MS) },
  ];
  return [...known, ...after];
}
