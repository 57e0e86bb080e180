import type { Stats } from "node:fs";
import { Worker } from "node:worker_threads";

/** A file to read, unless it still has this size and time. */
export type Wanted = { file: string; unless?: Pick<Stats, "size" | "mtimeMs"> };
export type ReadFile = Pick<Stats, "size" | "mtimeMs" | "mode"> & { bytes: Buffer };

type Found = (Pick<Stats, "size" | "mtimeMs" | "mode"> & { length: number }) | "unchanged" | null;
type Request = { id: number; files: Wanted[]; limit: number };
type Reply = { id: number; bytes: ArrayBuffer; found: Found[] };

const IDLE_MS = 60_000;

/**
 * The reading thread. It is started from its own text, so that it needs no file beside the program, and so it may use nothing but
 * its arguments.
 */
function readingThread(fs: typeof import("node:fs"), port: import("node:worker_threads").MessagePort) {
  function look({ file, unless }: Wanted, limit: number) {
    let handle: number | undefined;
    try {
      if (unless) {
        const { size, mtimeMs } = fs.lstatSync(file);
        if (size === unless.size && mtimeMs === unless.mtimeMs) return "unchanged";
      }
      // A pipe in a file's place would hold the thread until somebody writes into it.
      handle = fs.openSync(file, fs.constants.O_RDONLY | (fs.constants.O_NONBLOCK ?? 0));
      const info = fs.fstatSync(handle);
      if (info.isFile() && info.size <= limit) return { handle, info };
    } catch {
      // Gone, or not for us to read: the same as nothing.
    }
    if (handle !== undefined) fs.closeSync(handle);
    return null;
  }

  port.on("message", ({ id, files, limit }: Request) => {
    const opened = files.map((wanted) => look(wanted, limit));
    const total = opened.reduce((sum, file) => sum + (file && file !== "unchanged" ? file.info.size : 0), 0);
    const bytes = new Uint8Array(total);
    let end = 0;
    const found = opened.map((file): Found => {
      if (!file || file === "unchanged") return file;
      const { size, mtimeMs, mode } = file.info;
      try {
        let length = 0;
        for (let more = -1; length < size && more !== 0; length += more) {
          more = fs.readSync(file.handle, bytes, end + length, size - length, null);
        }
        end += length;
        return { size, mtimeMs, mode, length };
      } catch {
        return null;
      } finally {
        fs.closeSync(file.handle);
      }
    });
    port.postMessage({ id, bytes: bytes.buffer, found } satisfies Reply, [bytes.buffer]);
  });
}

type Waiting = { resolve: (reply: Reply) => void; reject: (error: Error) => void };
const waiting = new Map<number, Waiting>();
let thread: Worker | null = null;
let idle: NodeJS.Timeout | undefined;
let lastId = 0;

function start(): Worker {
  const started = new Worker(`(${readingThread})(require("node:fs"), require("node:worker_threads").parentPort)`, { eval: true });
  started.unref();
  started.on("message", (reply: Reply) => {
    waiting.get(reply.id)?.resolve(reply);
    waiting.delete(reply.id);
    if (waiting.size > 0) return;
    started.unref();
    idle = setTimeout(() => {
      thread = null;
      void started.terminate();
    }, IDLE_MS).unref();
  });
  started.on("error", (error: Error) => {
    thread = null;
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  });
  return started;
}

/**
 * Reads many small files in one go, on a thread of its own: handing over each file by itself takes longer than reading it. Answers
 * in the order asked, with null for a file that is larger than `limit`, no plain file, or not to be read.
 */
export async function readMany(files: Wanted[], limit: number): Promise<(ReadFile | "unchanged" | null)[]> {
  if (files.length === 0) return [];
  clearTimeout(idle);
  thread ??= start();
  thread.ref();
  const id = ++lastId;
  const reply = new Promise<Reply>((resolve, reject) => waiting.set(id, { resolve, reject }));
  thread.postMessage({ id, files, limit } satisfies Request);
  const { bytes, found } = await reply;
  let end = 0;
  return found.map((file) => {
    if (!file || file === "unchanged") return file;
    const { length, ...info } = file;
    end += length;
    return { ...info, bytes: Buffer.from(bytes, end - length, length) };
  });
}
