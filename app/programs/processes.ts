import { execFile } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { envForWindowsTools, POWERSHELL, TASKKILL } from "../common/commands.ts";

export type RunningProcess = {
  pid: number;
  ppid: number;
  cmd: string;
  /** Its process group; Windows has none. */
  group?: number;
  /** When it began, in milliseconds since 1970; known on Windows alone. */
  created?: number | null;
};

const LISTING = { timeout: 20_000, maxBuffer: 64 * 1024 * 1024, windowsHide: true };

/** A system tool's output; empty when it is missing, fails or takes too long. */
export function systemOutput(tool: string, args: string[]): Promise<string> {
  return new Promise((resolve) =>
    execFile(tool, args, { env: envForWindowsTools(), ...LISTING }, (error, stdout) => {
      // lsof lists what it found, and fails with 1 when a process it was asked about has ended meanwhile.
      const listed = !error || (tool === "lsof" && error.code === 1);
      resolve(listed ? stdout : "");
    }),
  );
}

/** Every process that runs, on Linux without its command line: that takes no program and a few milliseconds. */
export async function quickList(): Promise<RunningProcess[]> {
  if (process.platform !== "linux") return listProcesses();
  return readdirSync("/proc").flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const stat = readFileSync(`/proc/${name}/stat`, "utf8");
      const [state, ppid, group] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      // One that has ended but was never collected still has its number.
      return state === "Z" || state === "X" ? [] : [{ pid: Number(name), ppid: Number(ppid), group: Number(group), cmd: "" }];
    } catch {
      return [];
    }
  });
}

/** Without its first words, the letters of a folder such as "Jürgen" would come as others. */
const WINDOWS_QUERY =
  "[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,CommandLine,@{n='Created';e={if($_.CreationDate){([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds()}}} | ConvertTo-Json -Compress";

/** Every process that runs; none when they can't be listed. */
export async function listProcesses(): Promise<RunningProcess[]> {
  if (process.platform === "win32") {
    return fromWindowsListing(await systemOutput(POWERSHELL, ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_QUERY]));
  }
  const listed = await systemOutput("ps", ["-A", "-ww", "-o", "pid=,ppid=,pgid=,stat=,args="]);
  return [...listed.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s(.*)$/gm)].flatMap(([, pid, ppid, group, state, cmd = ""]) =>
    // One that has ended but was never collected still has its number.
    state?.startsWith("Z") ? [] : [{ pid: Number(pid), ppid: Number(ppid), group: Number(group), cmd: cmd.trim() }],
  );
}

/** What Windows lists: nothing, one process, or a list of them. */
export function fromWindowsListing(listing: string): RunningProcess[] {
  type Row = { ProcessId?: unknown; ParentProcessId?: number; CommandLine?: string | null; Created?: number | null } | null;
  let rows: Row[];
  try {
    rows = [JSON.parse(listing.trim() || "[]")].flat();
  } catch {
    return [];
  }
  return rows.flatMap((row) =>
    typeof row?.ProcessId === "number" && Number.isInteger(row.ProcessId)
      ? [{ pid: row.ProcessId, ppid: row.ParentProcessId ?? 0, cmd: row.CommandLine ?? "", created: row.Created ?? null }]
      : [],
  );
}

/** Ends a process on Windows with everything below it; whether it did. `tell` hears what Windows says about each one. */
export const endWindowsTree = (pid: number, timeout = 0, tell = (_said: string) => {}) =>
  new Promise<boolean>((resolve) =>
    execFile(TASKKILL, ["/PID", String(pid), "/T", "/F"], { timeout, windowsHide: true }, (error, stdout) => {
      tell(stdout);
      resolve(!error);
    }),
  );

/**
 * What else ran in the groups of processes that were ended on Windows, by what Git's `ps` listed before and what Windows said at
 * their end. A program that Git's bash starts takes the place of the process between them, so Windows can't tell whose it is.
 */
export function restOfGroups(listed: string, said: string, own = process.pid): number[] {
  const rows = [...listed.matchAll(/^\D*\d+\s+\d+\s+(\d+)\s+(\d+)\s/gm)].map(([, group, pid]) => ({ group, pid: Number(pid) }));
  // Windows also names the parent of the first one, which is this application.
  const ended = new Set([...said.matchAll(/\d+/g)].map(Number).filter((pid) => pid !== own));
  const groups = new Set(rows.filter(({ pid }) => ended.has(pid)).map(({ group }) => group));
  return rows.filter(({ group, pid }) => groups.has(group) && !ended.has(pid)).map(({ pid }) => pid);
}

export type Patience = {
  /** How long processes may take to end by themselves; 0 kills them at once. */
  graceMs?: number | undefined;
};

const LOOK_EVERY_MS = 40;
/** For those that were killed: the system may take a moment to let go of one. */
const LAST_WAIT_MS = 1_000;

/**
 * Ends whatever `find` lists, first politely, then for good, until it lists nothing; whether it came to that. A number below zero
 * names a whole group. Not for Windows.
 */
export async function endUntilGone(find: () => Promise<number[]>, { graceMs = 3_000 }: Patience = {}): Promise<boolean> {
  const signal = (pid: number, name: NodeJS.Signals) => {
    try {
      process.kill(pid, name);
    } catch {
      // It has just ended.
    }
  };
  const start = Date.now();
  const asked = new Set<number>();
  for (;;) {
    const left = await find();
    const waited = Date.now() - start;
    if (!left.length) return true;
    if (waited > graceMs + LAST_WAIT_MS) return false;
    for (const pid of left) {
      if (waited >= graceMs) signal(pid, "SIGKILL");
      else if (!asked.has(pid)) signal(pid, "SIGTERM");
      asked.add(pid);
    }
    await pause(LOOK_EVERY_MS);
  }
}

/** The same for processes and groups that are known by number. */
export const endProcesses = (targets: readonly number[], patience?: Patience) =>
  endUntilGone(async () => {
    const processes = targets.length ? await quickList() : [];
    return targets.filter((target) => processes.some(({ pid, group = 0 }) => target === pid || target === -group));
  }, patience);
