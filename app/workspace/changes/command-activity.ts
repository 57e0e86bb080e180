/**
 * When the agent's commands do nothing at all. What changes in a folder while a command only waits is another program's work.
 * Linux counts how often each thread ran; elsewhere nothing is known.
 */
import { readdirSync, readFileSync } from "node:fs";

const OWN = String(process.pid);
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
  /** By process number, as the system writes it. */
  type Process = { parent: string; isMarked: boolean; reads: number; isSure: boolean; unseenAt: number };
  let processes = new Map<string, Process>();
  let commands: string[] = [];
  let newest: string | undefined;
  let wasQuiet = false;
  /** When the commands that were found just now had surely not begun. */
  let foundSince = Number.POSITIVE_INFINITY;
  /** When some command did something, latest last. */
  let busy: { from: number; to: number }[] = [];
  let began = Number.POSITIVE_INFINITY;
  let last: { at: number; state: string; sawNone: boolean; before: number } | null = null;
  let timer: NodeJS.Timeout | undefined;

  /** One of this application's, also when what started it is over; other applications have commands too. */
  function isCommand(started: Process): boolean {
    let first: Process | null = null;
    for (let next: Process | undefined = started; next; next = processes.get(next.parent)) if (next.isMarked) first = next;
    return first !== null && (first.parent === OWN || first.parent === "1");
  }

  /** Processes are only read while they are new: there are hundreds, and this is done many times a second. */
  function followProcesses() {
    // Its last word is the number of the newest process, which may be listed only a moment later.
    const latest = readOrNothing("/proc/loadavg").trim().split(" ").at(-1);
    const isQuiet = latest !== undefined && latest === newest;
    const isAllKnown = isQuiet && wasQuiet && [...processes.values()].every(({ isSure }) => isSure);
    wasQuiet = isQuiet;
    newest = latest;
    if (isAllKnown) return;
    const present = new Map<string, Process>();
    for (const pid of readdirSync("/proc")) {
      if (pid > ":") continue;
      let process = processes.get(pid);
      if (!process?.isSure) {
        const [, state, parent = ""] = /^\d+ \(.*\) (\S) (\d+)/s.exec(readOrNothing(`/proc/${pid}/stat`)) ?? [];
        // One that is over already has no environment any more.
        const environment = readOrNothing(`/proc/${pid}/environ`);
        const isMarked = (state === "Z" && parent === OWN) || MARK.test(environment);
        // One that has only just been made may still have the environment of the one that made it, or none for a moment.
        const reads = (process?.reads ?? 0) + 1;
        const unseenAt = process?.unseenAt ?? last?.at ?? 0;
        process = { parent, isMarked, reads, isSure: isMarked || reads > (environment ? 2 : 10), unseenAt };
        if (isMarked) foundSince = Math.min(foundSince, unseenAt);
      }
      present.set(pid, process);
    }
    processes = present;
    commands = [...processes].filter(([, process]) => isCommand(process)).map(([pid]) => pid);
  }

  /** How often each thread of each command has run, and how much room those that are over have taken: it only grows. */
  function look(): string {
    followProcesses();
    // The page faults of ended children are counted when their parent hears of the end; commands are children of this process.
    const ended = [OWN, ...commands].map((pid) => readOrNothing(`/proc/${pid}/stat`).split(") ").at(-1)!.split(" ")[8]);
    const runs = commands.flatMap((pid) => threadsOf(pid).map((id) => readOrNothing(`/proc/${pid}/task/${id}/schedstat`)));
    return [...commands, ...ended, ...runs].join();
  }

  function note() {
    const at = Date.now();
    const state = look();
    // A look takes a moment, and what it still saw is no news to the next one.
    const seenBy = Date.now();
    const sawNone = commands.length === 0;
    if (last && state !== last.state) {
      // A short command may have come and gone between two looks, and be counted only at the third.
      const from = Math.min(foundSince, sawNone && last.sawNone ? last.before : last.at);
      const latest = busy.at(-1);
      if (latest && latest.to >= from) Object.assign(latest, { from: Math.min(latest.from, from), to: seenBy });
      else busy.push({ from, to: seenBy });
    }
    foundSince = Number.POSITIVE_INFINITY;
    last = { at, state, sawNone, before: last?.at ?? at };
    if (busy[0] && at - busy[0].to > KEPT_MS) busy = busy.slice(1);
  }

  return {
    start() {
      if (process.platform !== "linux" || timer) return;
      last = null;
      began = Date.now();
      timer = setInterval(note, INTERVAL_MS).unref();
      note();
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
    wasIdle({ since, at }: { since: number; at: number }): boolean | null {
      if (since < began || !last || since > last.at) return null;
      return !busy.some(({ from, to }) => from - TICK_MS <= at && since <= to);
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
function threadsOf(pid: string): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`);
  } catch {
    return [];
  }
}
