import type { Stats } from "node:fs";
import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import { LOOKED_AT_FOR_NUL } from "../../common/decode-text.ts";
import READING from "./read-many-worker.js?raw";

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

type Waiting = { resolve: (reply: Reply) => void; reject: (error: Error) => void };
type Thread = { worker: Worker; waiting: Map<number, Waiting>; idle?: NodeJS.Timeout };
const threads = new Set<Thread>();
let lastId = 0;

function start(): Thread {
  const worker = new Worker(READING, { eval: true, workerData: { lookedAtForNul: LOOKED_AT_FOR_NUL } });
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
 * read; also for one whose UTF-8 text lacks `holding`, a text in small letters, whatever its case there.
 */
export async function readMany(files: Pick<Wanted, "file">[], limit: number, holding?: string): Promise<(ReadFile | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, holding })) as (ReadFile | null)[]);
}

/** The same for whatever is there, with what the disk knows of it; null for what is gone. */
export async function lookAtMany(files: LookedAt[], limit: number): Promise<(Seen | "unchanged" | null)[]> {
  return files.length === 0 ? [] : ((await ask({ files, limit, facts: true })) as (Seen | "unchanged" | null)[]);
}
