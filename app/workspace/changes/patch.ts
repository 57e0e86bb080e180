import { availableParallelism } from "node:os";
import { Worker } from "node:worker_threads";
import type { FileChange } from "../../bridge/records.ts";
import { lineDiff } from "../../common/line-diff.ts";
import { type Change, type Content, hasNewMode, isMark, sameContent } from "./change.ts";
import type { FolderChange } from "./compare.ts";

/** A list waits so long for texts to be compared, then it is sent with what is ready. */
const PATIENCE_MS = 1_000;
const TELL_AGAIN_MS = 3_000;
const IDLE_MS = 60_000;
/** Whoever else works on this computer needs the rest. */
const THREADS = Math.max(1, Math.min(4, availableParallelism() - 2));
const SMALL = 4_000;
const NOT_SHOWN = "(Not shown: it is no text, too large, or looks like a secret)";
const EMPTY = "(An empty file)";
const PERMISSIONS = "(Permissions changed)";
const LINE_ENDS = "(Line ends changed)";

/** What a person sees when they open a change. */
async function patchOf(before: string | null, after: string | null): Promise<string> {
  if ((before ?? after) === "" && (before === null || after === null)) return EMPTY;
  if (after === null) {
    const lines = (before ?? "").replace(/\n$/, "").split("\n");
    return lines.map((line) => `-${line}`).join("\n");
  }
  if (before === null) return lineDiff(null, after);
  const ends = [lineEndsOf(before), lineEndsOf(after)];
  if (ends.includes(null) || ends[0] === ends[1]) return compare(before, after);
  // Every line would be one that was taken out and put in again.
  const [old, now] = [before.replaceAll("\r\n", "\n"), after.replaceAll("\r\n", "\n")];
  return old === now ? LINE_ENDS : `${LINE_ENDS}\n${await compare(old, now)}`;
}

/** How all lines of a text end; null for a text of one line, or with both. */
function lineEndsOf(text: string): "\n" | "\r\n" | null {
  if (!text.includes("\r")) return text.includes("\n") ? "\n" : null;
  const lines = text.split("\n").length - 1;
  const windows = text.split("\r\n").length - 1;
  if (lines === 0 || (windows > 0 && windows < lines)) return null;
  return windows === 0 ? "\n" : "\r\n";
}

export const describeFolder = ({ newMode }: FolderChange): Described => ({
  status: newMode === undefined ? "deleted" : "modified",
  additions: 0,
  deletions: 0,
  patch: newMode === undefined ? "(An empty folder)" : PERMISSIONS,
});

type Described = Pick<FileChange, "status" | "additions" | "deletions" | "patch" | "pending">;
type Asked = { change: Change; before: Content | null };
const described = new WeakMap<Change, { before: Content | null; answer: Described }>();
/** What is being compared now, for whoever asks again meanwhile. */
const comparing = new WeakMap<Change, Promise<void>>();

function describe({ change: { after }, before }: Asked, patch: string): Described {
  const lines = patch.split("\n");
  return {
    status: before === null ? "added" : after === null ? "deleted" : "modified",
    additions: lines.filter((line) => line.startsWith("+")).length,
    deletions: lines.filter((line) => line.startsWith("-")).length,
    patch,
  };
}

/**
 * Changes in words and numbers, each worked out once, on a thread of its own. After a while the rest is only named, as
 * `pending`, and `onReady` tells when all is known.
 */
export async function describeChanges(list: readonly Asked[], onReady: () => void): Promise<Described[]> {
  const known = ({ change, before }: Asked) => {
    const entry = described.get(change);
    return entry?.before === before ? entry.answer : null;
  };
  const note = (asked: Asked, patch: string) => {
    described.set(asked.change, { before: asked.before, answer: describe(asked, patch) });
  };
  const toCompare: Promise<void>[] = [];
  for (const asked of list) {
    const { change, before } = asked;
    const { after } = change;
    if (known(asked)) continue;
    if (hasNewMode(change) && sameContent(change.before, after)) note(asked, PERMISSIONS);
    else if (before === after) note(asked, "");
    else if (isMark(before) || isMark(after)) note(asked, after === null ? NOT_SHOWN : "");
    else {
      const done = comparing.get(change) ?? patchOf(before, after).then((patch) => note(asked, patch));
      comparing.set(change, done);
      toCompare.push(done);
    }
  }
  if (toCompare.length > 0) {
    const all = Promise.all(toCompare);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<"late">((resolve) => {
      timer = setTimeout(resolve, PATIENCE_MS, "late");
    });
    if ((await Promise.race([all, late])) === "late") tellMeanwhile(all, onReady);
    clearTimeout(timer);
  }
  return list.map((asked) => known(asked) ?? { ...describe(asked, ""), pending: true });
}

let telling: NodeJS.Timeout | undefined;
/** Tells now and then that more is known, and when all is. */
function tellMeanwhile(all: Promise<unknown>, onReady: () => void) {
  if (telling) return;
  telling = setInterval(onReady, TELL_AGAIN_MS).unref();
  void all.finally(() => {
    clearInterval(telling);
    telling = undefined;
    onReady();
  });
}

type Thread = { worker: Worker; waiting: Map<number, (patch: string) => void>; idle?: NodeJS.Timeout };
const threads = new Set<Thread>();
let lastId = 0;

function startThread(): Thread {
  const answer = `port.on("message", ({ id, before, after }) => port.postMessage({ id, patch: diff(before, after) }))`;
  const worker = new Worker(`const diff = ${lineDiff}; const port = require("node:worker_threads").parentPort; ${answer}`, {
    eval: true,
  });
  const started: Thread = { worker, waiting: new Map() };
  worker.on("message", ({ id, patch }: { id: number; patch: string }) => {
    started.waiting.get(id)?.(patch);
    started.waiting.delete(id);
    if (started.waiting.size > 0) return;
    worker.unref();
    started.idle = setTimeout(() => {
      threads.delete(started);
      void worker.terminate();
    }, IDLE_MS).unref();
  });
  worker.on("error", (error: Error) => {
    console.warn("[velmo] comparing texts:", error.message);
    threads.delete(started);
    for (const resolve of started.waiting.values()) resolve("(Too large to compare)");
  });
  return started;
}

/** The one with least to do, or a new one while all are busy and there may be more. */
function freeThread(): Thread {
  const [least] = [...threads].sort((a, b) => a.waiting.size - b.waiting.size);
  if (least && (least.waiting.size === 0 || threads.size >= THREADS)) return least;
  const thread = startThread();
  threads.add(thread);
  return thread;
}

/** Small texts are compared here and now, which takes less than handing them over. */
async function compare(before: string, after: string): Promise<string> {
  if (before.length + after.length < SMALL) return lineDiff(before, after);
  const { worker, waiting, idle } = freeThread();
  clearTimeout(idle);
  const id = ++lastId;
  const patch = new Promise<string>((resolve) => waiting.set(id, resolve));
  worker.ref();
  worker.postMessage({ id, before, after });
  return patch;
}
