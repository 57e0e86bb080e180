import type { Stats } from "node:fs";
import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { NUL_CHECK_BYTES } from "../../common/decode-text.ts";
import READING from "./read-many-worker.js?raw";

type Facts = Pick<Stats, "size" | "mtimeMs" | "ctimeMs" | "birthtimeMs" | "ino" | "mode">;
/** A file to read, unless it still has this size and these times. */
type Wanted = { file: string; unless?: Pick<Facts, "size" | "mtimeMs" | "ctimeMs"> };
/** `isLarge`: the file is larger than the limit, and `bytes` is only its beginning. */
type ReadFile = { bytes: Buffer; isLarge?: true };
/** `sealed`: the content must not be read. */
export type ItemToRead = Wanted & { sealed?: boolean };
/** What is at a path. `bytes` is null for folders and links, and for files that are binary, too large, sealed or unreadable. */
export type ItemOnDisk = Facts & { kind: "file" | "folder" | "link" | "other"; target?: string; bytes: Buffer | null };

/** `length`: length of the content, or null if it wasn't read. */
type Found = (Partial<Omit<ItemOnDisk, "bytes">> & { length: number | null }) | "unchanged" | null;
/** `facts`: return metadata of everything that exists, also if its content can't be read. */
type Request = { id: number; files: ItemToRead[]; limit: number; holding?: string; facts?: boolean };
type Reply = { id: number; bytes: ArrayBuffer; found: Found[] };

const IDLE_MS = 60_000;
/** Maximum number of threads: enough to keep a disk busy, without slowing down other programs. */
const THREADS = Math.max(1, Math.min(4, availableParallelism() - 2));

type Waiting = { resolve: (reply: Reply) => void; reject: (error: Error) => void };
type Thread = { worker: Worker; waiting: Map<number, Waiting>; idle?: NodeJS.Timeout };
const threads = new Set<Thread>();
let lastId = 0;

function start(): Thread {
  const worker = new Worker(READING, { eval: true, workerData: { lookedAtForNul: NUL_CHECK_BYTES } });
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

/** Returns the thread with the fewest requests, or a new one if all are busy and the limit allows it. */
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
 * Reads many small texts in a worker thread. One message covers all files, because a message takes longer than reading a file. Returns the
 * files in the given order, with null for a file that is missing, larger than `limit`, binary or unreadable. `holding`: a text in lower
 * case. UTF-8 files that don't contain it, in any case, return null, too, and of larger files, only the beginning is returned.
 */
export async function readMany(files: Pick<Wanted, "file">[], limit: number, holding?: string): Promise<(ReadFile | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, holding })) as (ReadFile | null)[]);
}

/** Like `readMany`, but returns everything that exists, with its metadata. Null if nothing is there. */
export async function readItems(files: ItemToRead[], limit: number): Promise<(ItemOnDisk | "unchanged" | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, facts: true })) as (ItemOnDisk | "unchanged" | null)[]);
}
