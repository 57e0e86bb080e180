import type { Stats } from "node:fs";
import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { LOOKED_AT_FOR_NUL } from "./content.ts";

type Facts = Pick<Stats, "size" | "mtimeMs" | "ctimeMs" | "birthtimeMs" | "ino" | "mode">;
/** A file to read, unless it still has this size and these times. */
type Wanted = { file: string; unless?: Pick<Facts, "size" | "mtimeMs" | "ctimeMs"> };
type ReadFile = { bytes: Buffer };
/** Something to look at; the content of what is `sealed` stays unread. */
export type LookedAt = Wanted & { sealed?: boolean };
/** What is there. `bytes` is null for what is no plain file, plainly no text, too large, sealed or not to be read. */
export type Seen = Facts & { kind: "file" | "folder" | "link" | "other"; target?: string; bytes: Buffer | null };

/** `length` is that of the content, null where none was read. */
type Found = (Partial<Omit<Seen, "bytes">> & { length: number | null }) | "unchanged" | null;
/** With `facts` everything that is there is told of, also what can't be read. */
type Request = { id: number; files: LookedAt[]; limit: number; holding?: string; facts?: boolean };
type Reply = { id: number; bytes: ArrayBuffer; found: Found[] };

const IDLE_MS = 60_000;
/** Enough to keep a disk busy; whoever else works on this computer needs the rest. */
const THREADS = Math.max(1, Math.min(4, availableParallelism() - 2));

/**
 * A reading thread. It is started from its own text, so that it needs no file beside the program, and so it may use nothing but
 * its arguments.
 */
function readingThread(fs: typeof import("node:fs"), port: import("node:worker_threads").MessagePort, lookedAtForNul: number) {
  /** Enough for most texts in one go, and little to read in vain of a picture or an archive. */
  const FIRST_BYTES = 64 * 1024;

  type Opened = { handle?: number; size: number; facts?: Omit<Seen, "bytes"> };

  function factsOf(file: string, info: import("node:fs").Stats): Omit<Seen, "bytes"> {
    const { size, mtimeMs, ctimeMs, birthtimeMs, ino, mode } = info;
    const link = info.isSymbolicLink();
    const kind = link ? "link" : info.isFile() ? "file" : info.isDirectory() ? "folder" : "other";
    return { kind, size, mtimeMs, ctimeMs, birthtimeMs, ino, mode, ...(link && { target: fs.readlinkSync(file) }) };
  }

  function look({ file, unless, sealed }: LookedAt, { limit, facts }: Request): Opened | "unchanged" | null {
    let handle: number | undefined;
    let known: Opened["facts"];
    try {
      if (facts) {
        const info = fs.lstatSync(file);
        const same = unless && info.size === unless.size && info.mtimeMs === unless.mtimeMs && info.ctimeMs === unless.ctimeMs;
        if (same) return "unchanged";
        known = factsOf(file, info);
        if (known.kind !== "file" || sealed || info.size > limit) return { size: 0, facts: known };
      }
      // A pipe in a file's place would hold the thread until somebody writes into it.
      handle = fs.openSync(file, fs.constants.O_RDONLY | (fs.constants.O_NONBLOCK ?? 0));
      const info = fs.fstatSync(handle);
      if (facts) known = factsOf(file, info);
      if (info.isFile() && info.size <= limit) return { handle, size: info.size, facts: known };
    } catch {
      // Gone, or not for us to read: the same as nothing.
    }
    if (handle !== undefined) fs.closeSync(handle);
    return known ? { size: 0, facts: known } : null;
  }

  port.on("message", (request: Request) => {
    const { id, files, holding } = request;
    const opened = files.map((wanted) => look(wanted, request));
    const total = opened.reduce((sum, file) => sum + (file && file !== "unchanged" ? file.size : 0), 0);
    const bytes = new Uint8Array(total);
    let end = 0;
    const found = opened.map((file): Found => {
      if (!file || file === "unchanged") return file;
      const { handle, size, facts } = file;
      const unread = facts ? { ...facts, length: null } : null;
      if (handle === undefined) return unread;
      try {
        let length = 0;
        for (let more = -1; length < size && more !== 0; length += more) {
          const wanted = length === 0 ? Math.min(size, FIRST_BYTES) : size - length;
          more = fs.readSync(handle, bytes, end + length, wanted, null);
          if (length === 0 && bytes.subarray(end, end + Math.min(more, lookedAtForNul)).includes(0)) return unread;
        }
        if (holding && !Buffer.from(bytes.buffer, end, length).toString("utf8").toLowerCase().includes(holding)) return null;
        end += length;
        // It may have been written since it was opened: its times must not be older than its content.
        return { ...(facts && factsOf("", fs.fstatSync(handle))), length };
      } catch {
        return unread;
      } finally {
        fs.closeSync(handle);
      }
    });
    // Whoever keeps one file keeps all these bytes: none are for what was passed over.
    const read = end < total ? bytes.slice(0, end).buffer : bytes.buffer;
    port.postMessage({ id, bytes: read, found } satisfies Reply, [read]);
  });
}

type Waiting = { resolve: (reply: Reply) => void; reject: (error: Error) => void };
type Thread = { worker: Worker; waiting: Map<number, Waiting>; idle?: NodeJS.Timeout };
const threads = new Set<Thread>();
let lastId = 0;

function start(): Thread {
  const given = `require("node:fs"), require("node:worker_threads").parentPort, ${LOOKED_AT_FOR_NUL}`;
  const worker = new Worker(`(${readingThread})(${given})`, { eval: true });
  const thread: Thread = { worker, waiting: new Map() };
  threads.add(thread);
  worker.on("message", (reply: Reply) => {
    thread.waiting.get(reply.id)?.resolve(reply);
    thread.waiting.delete(reply.id);
    if (thread.waiting.size > 0) return;
    worker.unref();
    thread.idle = setTimeout(() => {
      threads.delete(thread);
      void worker.terminate();
    }, IDLE_MS).unref();
  });
  worker.on("error", (error: Error) => {
    threads.delete(thread);
    for (const { reject } of thread.waiting.values()) reject(error);
  });
  return thread;
}

/** The one with least to do, or a new one while all are busy and there may be more. */
function freeThread(): Thread {
  const [least] = [...threads].sort((a, b) => a.waiting.size - b.waiting.size);
  return least && (least.waiting.size === 0 || threads.size >= THREADS) ? least : start();
}

async function ask(request: Omit<Request, "id">): Promise<unknown[]> {
  const { worker, waiting, idle } = freeThread();
  clearTimeout(idle);
  worker.ref();
  const id = ++lastId;
  const reply = new Promise<Reply>((resolve, reject) => waiting.set(id, { resolve, reject }));
  worker.postMessage({ id, ...request } satisfies Request);
  const { bytes, found } = await reply;
  let end = 0;
  return found.map((file) => {
    if (!file || file === "unchanged") return file;
    const { length, ...facts } = file;
    end += length ?? 0;
    return { ...facts, bytes: length === null ? null : Buffer.from(bytes, end - length, length) };
  });
}

/**
 * Reads many small texts in one go, on threads of their own: handing over each file by itself takes longer than reading it.
 * Answers in the order asked, with null for a file that is larger than `limit`, no plain file, plainly no text, or not to be
 * read; also for one whose text lacks `holding`, a text in small letters, whatever its case there.
 */
export async function readMany(files: Pick<Wanted, "file">[], limit: number, holding?: string): Promise<(ReadFile | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, holding })) as (ReadFile | null)[]);
}

/** The same for whatever is there, with what the disk knows of it; null for what is gone. */
export async function lookAtMany(files: LookedAt[], limit: number): Promise<(Seen | "unchanged" | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, facts: true })) as (Seen | "unchanged" | null)[]);
}
