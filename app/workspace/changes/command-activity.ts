/**
 * When the agent's commands do nothing at all. What changes in a folder while a command only waits is another program's work.
 * Linux counts how often each thread ran; elsewhere nothing is known.
 */
import { readdirSync, readFileSync } from "node:fs";

const INTERVAL_MS = 50;
const KEPT_MS = 10 * 60_000;
/** The disk's clock is a little behind. */
const TICK_MS = 5;

export type Activity = {
  /** Whether all commands were waiting then, or null when nobody looked. */
  wasIdle: (change: { since: number; at: number }) => boolean | null;
};

/** In the environment of whatever a command of the agent started. */
const MARK = /(?:^|\0)VELMO_COMMAND=/;

export function createActivityWatch() {
  type Process = { parent: number; isMarked: boolean; seen: number };
  const processes = new Map<number, Process>();
  let looks: { from: number; to: number; idle: boolean }[] = [];
  let last: { at: number; state: string } | null = null;
  let timer: NodeJS.Timeout | undefined;

  function isCommand(pid: number): boolean {
    for (let next = processes.get(pid); next; next = processes.get(next.parent)) if (next.isMarked) return true;
    return false;
  }

  /** How often each thread of each command has run, and how much room those that are over have taken: it only grows. */
  function look(): string {
    const pids = readdirSync("/proc").map(Number).filter(Boolean);
    const present = new Set(pids);
    for (const pid of processes.keys()) if (!present.has(pid)) processes.delete(pid);
    for (const pid of pids) {
      const known = processes.get(pid);
      // A process that has only just been made may still have the environment of the one that made it.
      if (known && (known.isMarked || known.seen > 1)) continue;
      const [, parent] = /^\d+ \(.*\) \S (\d+)/s.exec(readOrNothing(`/proc/${pid}/stat`)) ?? [];
      if (parent === undefined) continue;
      const isMarked = MARK.test(readOrNothing(`/proc/${pid}/environ`));
      processes.set(pid, { parent: Number(parent), isMarked, seen: (known?.seen ?? 0) + 1 });
    }
    const states: string[] = [];
    for (const pid of pids) {
      if (!isCommand(pid)) continue;
      // The page faults of its ended children, counted when it hears of their end.
      states.push(`${pid} ${readOrNothing(`/proc/${pid}/stat`).split(") ").at(-1)!.split(" ")[8]}`);
      states.push(...threadsOf(pid).map((id) => readOrNothing(`/proc/${pid}/task/${id}/schedstat`)));
    }
    return states.join();
  }

  function note() {
    const at = Date.now();
    const state = look();
    const idle = state === last?.state;
    const latest = looks.at(-1);
    if (latest?.idle === idle && latest.to === last?.at) latest.to = at;
    else if (last) looks.push({ from: last.at, to: at, idle });
    last = { at, state };
    if (looks[0] && at - looks[0].to > KEPT_MS) looks = looks.slice(1);
  }

  return {
    start() {
      if (process.platform !== "linux" || timer) return;
      last = null;
      timer = setInterval(note, INTERVAL_MS).unref();
      note();
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
    wasIdle({ since, at }: { since: number; at: number }): boolean | null {
      const near = looks.filter(({ from, to }) => from - TICK_MS <= at && since <= to);
      if (near.length === 0) return null;
      return near.every(({ idle }) => idle);
    },
  };
}

function readOrNothing(file: string): string {
  try {
    return readFileSync(file, "latin1");
  } catch {
    return "";
  }
}
function threadsOf(pid: number): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`);
  } catch {
    return [];
  }
}
