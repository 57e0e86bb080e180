import { Worker } from "node:worker_threads";
import COPYING from "./copy-databases-worker.js?raw";

type Order = { from: string; to: string } | { from: string; than: string; isForm?: true };
type WorkerReply = { id: number; answer: unknown; failure?: string };
type Waiting = { resolve: (answer: unknown) => void; reject: (error: Error) => void };

let thread: Worker | null = null;
let orders = 0;
const waiting = new Map<number, Waiting>();

function start(): Worker {
  const worker = new Worker(COPYING, { eval: true, workerData: { base: import.meta.url } });
  const over = (error: Error) => {
    if (thread === worker) thread = null;
    for (const { reject } of waiting.values()) reject(error);
    waiting.clear();
  };
  worker.on("message", ({ id, answer, failure }: WorkerReply) => {
    const asked = waiting.get(id);
    waiting.delete(id);
    if (!waiting.size) worker.unref();
    if (failure === undefined) asked?.resolve(answer);
    else asked?.reject(new Error(`What an app has stored could not be read: ${failure}`));
  });
  worker.on("error", over);
  worker.on("exit", () => over(new Error("The thread that copies what apps have stored has ended.")));
  return worker;
}

function order<Result>(asked: Order): Promise<Result> {
  thread ??= start();
  const id = ++orders;
  const answer = new Promise<unknown>((resolve, reject) => waiting.set(id, { resolve, reject }));
  thread.ref();
  thread.postMessage({ id, order: asked });
  return answer as Promise<Result>;
}

/** Copies a folder of databases, even while apps use them. */
export const copyStored = (from: string, to: string) => order<void>({ from, to });
/**
 * Compares the data with an older copy: the added texts, whether it has anything that the copy lacks, and whether it has more than the copy
 * has in its place.
 */
export const addedSince = (from: string, than: string) =>
  order<{ texts: string[]; isMore: boolean; isLarger: boolean }>({ from, than });
/** Whether the other folder has all tables and columns of the first one, so that the same code can use it. */
export const fitsBeside = (from: string, than: string) => order<boolean>({ from, than, isForm: true });
