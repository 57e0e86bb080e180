/**
 * When the agent's commands do nothing at all, how much they write, and when their programs end. What changes in a folder while a
 * command only waits is another program's work. Linux counts all this; elsewhere nothing is known.
 */
import { readdirSync, readFileSync } from "node:fs";
import { statfs } from "node:fs/promises";
import { type Asked, type Count, type Look, TICK_MS, type Written, writersOf } from "./who-wrote.ts";
import { createPageCounter, type Program } from "./written-pages.ts";

const OWN = String(process.pid);
const INTERVAL_MS = 50;
const KEPT_MS = 10 * 60_000;
/** On a computer with hundreds of programs a look takes longer, and the next one comes later. */
const LOOK_SHARE = 4;
const LONGEST_INTERVAL_MS = 200;

export type Activity = {
  /** Whether all commands were waiting then, or null when nobody looked. */
  wasIdle: (change: { since: number; at: number }) => boolean | null;
};

/** In the environment of whatever a command of the agent started, with the session that it belongs to. */
const MARK = /(?:^|\0)VELMO_COMMAND=(?:[^\0:]*:)?([^\0]*)/;
/** The engine writes no files but those that its tools name; the built-in server and the application's pages only their own. */
const OWN_SERVICE = /(?:^|\0)VELMO_(?:COMMANDS_URL|LOCAL_SERVER|PAGES)=/;
/** Browsers, chats, players and the desktop write all day long. They may save a new file into a project, and change none there. */
const SAVES_ONLY = new RegExp(
  `^(?:${[
    "chrome|chromium|brave|msedge|vivaldi|opera|firefox|Isolated Web Co|Web Content|Socket Process|epiphany",
    "slack|discord|Discord|teams|signal-desktop|telegram|Telegram|zoom|thunderbird|spotify|vlc|mpv",
    "Xorg|Xwayland|gnome-shell|plasmashell|kwin|dbus|pipewire|wireplumber|pulseaudio|systemd|tracker|baloo",
  ].join("|")})`,
);
const showsOwnPage = (line: string) => line.startsWith(`${process.execPath}\0`) && line.includes("\0--type=");

/** Disks for which Linux tells which program wrote: ext4, XFS, Btrfs and F2FS. */
const COUNTED_DISKS: ReadonlySet<number> = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010]);
/** Whether it is known how much each program writes into a folder. */
export async function countsWrites(dir: string): Promise<boolean> {
  if (process.platform !== "linux") return false;
  return statfs(dir).then(
    ({ type }) => COUNTED_DISKS.has(type),
    () => false,
  );
}

const isNoted = (entry: readonly [string, string | null]): entry is readonly [string, string] => entry[1] !== null;

export function createActivityWatch() {
  /** By process number, as the system writes it. */
  type Process = {
    parent: string;
    isMarked: boolean;
    session: string | undefined;
    isCounted: boolean;
    savesOnly: boolean;
    reads: number;
    isSure: boolean;
    unseenAt: number;
  };
  let processes = new Map<string, Process>();
  /** Each with the one that it belongs to. */
  let commands = new Map<string, string>();
  let newest: string | undefined;
  let wasQuiet = false;
  /** When the commands that were found just now had surely not begun. */
  let foundSince = Number.POSITIVE_INFINITY;
  /** When some command did something, latest last. */
  let busy: { from: number; to: number }[] = [];
  let began = Number.POSITIVE_INFINITY;
  let counts: Count[] = [];
  const pages = createPageCounter();
  /** When programs that commands consist of ended. */
  let programsEnds: Look[] = [];
  let endedBefore: ReadonlyMap<string, Ended> = new Map();
  let last: { at: number; state: string; sawNone: boolean; before: number } | null = null;
  let timer: NodeJS.Timeout | undefined;

  /** The first process of the command that one belongs to: one of this application's, since others have commands too. */
  function commandOf(pid: string): string | null {
    let first: string | null = null;
    for (let next = pid; processes.has(next); next = processes.get(next)!.parent) if (processes.get(next)!.isMarked) first = next;
    return first !== null && [OWN, "1"].includes(processes.get(first)!.parent) ? first : null;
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
        const [, name = "", state, parent = ""] = /^\d+ \((.*)\) (\S) (\d+)/s.exec(readOrNothing(`/proc/${pid}/stat`)) ?? [];
        // One that is over already has no environment any more.
        const environment = readOrNothing(`/proc/${pid}/environ`);
        const session = MARK.exec(environment)?.[1];
        const isMarked = (state === "Z" && parent === OWN) || session !== undefined;
        // One that has only just been made may still have the environment of the one that made it, or none for a moment.
        const reads = (process?.reads ?? 0) + 1;
        const unseenAt = process?.unseenAt ?? last?.at ?? 0;
        const isOwn = pid === OWN || OWN_SERVICE.test(environment) || showsOwnPage(readOrNothing(`/proc/${pid}/cmdline`));
        const isCounted = environment !== "" && !isOwn;
        const savesOnly = SAVES_ONLY.test(name);
        const isSure = isMarked || reads > (environment ? 2 : 10);
        process = { parent, isMarked, session, isCounted, savesOnly, reads, isSure, unseenAt };
        if (isMarked) foundSince = Math.min(foundSince, unseenAt);
      }
      present.set(pid, process);
    }
    processes = present;
    commands = new Map([...processes.keys()].flatMap((pid) => [[pid, commandOf(pid)] as const]).filter(isNoted));
  }

  /** A command consists of the programs that its shells wait for. */
  function followPrograms(ended: ReadonlyMap<string, Ended>) {
    // Every command begins as a shell, which becomes the last program that it starts.
    const hasOneEnded = [...ended].some(([pid, { isShell, faults }]) => {
      const before = endedBefore.get(pid) ?? { isShell: isShell || commands.get(pid) === pid, faults: "0" };
      return before.isShell && before.faults !== faults;
    });
    if (hasOneEnded && last) programsEnds.push({ from: last.at, to: Date.now() });
    endedBefore = ended;
  }

  /** How often each thread of each command has run, and how much room those that are over have taken: it only grows. */
  function look(): string {
    followProcesses();
    // The page faults of ended children are counted when their parent hears of the end; commands are children of this process.
    const pids = [...commands.keys()];
    const ended = new Map([OWN, ...pids].map((pid) => [pid, endedIn(pid)]));
    followPrograms(ended);
    const runs = pids.flatMap((pid) => threadsOf(pid).map((id) => readOrNothing(`/proc/${pid}/task/${id}/schedstat`)));
    return [...pids, ...[...ended.values()].map(({ faults }) => faults), ...runs].join();
  }

  function countPages(at: number) {
    const writers = new Map<string, Program>();
    for (const [pid, { parent, isCounted, savesOnly }] of processes) {
      const command = commands.get(pid);
      const session = command && processes.get(command)!.session;
      if (command === undefined ? isCounted : session !== undefined) writers.set(pid, { parent, session, savesOnly });
    }
    const count = pages.look(at, writers);
    if (count) counts.push(count);
  }

  function note() {
    const at = Date.now();
    const state = look();
    // A program that began during this look is counted by the next one.
    countPages(at);
    // A look takes a moment, and what it still saw is no news to the next one.
    const seenBy = Date.now();
    const sawNone = commands.size === 0;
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
    if (programsEnds[0] && at - programsEnds[0].to > 2 * KEPT_MS)
      programsEnds = programsEnds.filter(({ to }) => at - to < KEPT_MS);
    if (counts[0] && at - counts[0].by.to > 2 * KEPT_MS) counts = counts.filter(({ by }) => at - by.to < KEPT_MS);
  }

  function watch() {
    const at = Date.now();
    note();
    timer = setTimeout(watch, Math.min(LONGEST_INTERVAL_MS, Math.max(INTERVAL_MS, LOOK_SHARE * (Date.now() - at)))).unref();
  }

  return {
    start() {
      if (process.platform !== "linux" || timer) return;
      last = null;
      began = Date.now();
      watch();
    },
    stop() {
      clearTimeout(timer);
      timer = undefined;
      pages.stop();
    },
    wasIdle({ since, at }: { since: number; at: number }): boolean | null {
      if (since < began || !last || since > last.at) return null;
      return !busy.some(({ from, to }) => from - TICK_MS <= at && since <= to);
    },
    /** Whether all is known that commands did from then on. */
    knows: (start: number) => began <= start,
    /** Whether a session's commands wrote these files. */
    writersOf(files: readonly Written[], asked: Asked) {
      if (files.length === 0) return [];
      // What was written last is counted only now.
      if (timer) note();
      const first = Math.min(...files.map(({ from }) => from));
      const since = counts.findLastIndex(({ after }) => after.from < first - TICK_MS);
      return writersOf(files, counts.slice(Math.max(0, since)), asked);
    },
    /** Whether one of the programs that a command consists of may have ended then, or shortly after. */
    wasProgramsEnd: ({ since, at }: { since: number; at: number }, within: number) =>
      programsEnds.some(({ from, to }) => from - within <= at && since <= to + TICK_MS),
  };
}

function readOrNothing(file: string): string {
  try {
    return readFileSync(file, "latin1");
  } catch {
    return "";
  }
}
type Ended = { isShell: boolean; faults: string };
/** How often the children of a process that have ended asked for room. */
function endedIn(pid: string): Ended {
  const [, name = "", rest = ""] = /^\d+ \((.*)\) (.*)/s.exec(readOrNothing(`/proc/${pid}/stat`)) ?? [];
  return { isShell: /^(?:ba|da|k|z)?sh$/.test(name), faults: rest.split(" ")[8] ?? "" };
}
function threadsOf(pid: string): string[] {
  try {
    return readdirSync(`/proc/${pid}/task`);
  } catch {
    return [];
  }
}
