import { execFile } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { envForWindowsTools, POWERSHELL, TASKKILL } from "../common/commands.ts";

export type RunningProcess = {
  pid: number;
  ppid: number;
  cmd: string;
  /** Process group id. Missing on Windows. */
  group?: number;
  /** Creation time as a Unix timestamp in ms. Only on Windows. */
  created?: number | null;
};

const LISTING = { timeout: 20_000, maxBuffer: 64 * 1024 * 1024, windowsHide: true };

/** Returns the output of a system tool. Empty if the tool is missing, fails or times out. */
export function systemOutput(tool: string, args: string[]): Promise<string> {
  return new Promise((resolve) =>
    execFile(tool, args, { env: envForWindowsTools(), ...LISTING }, (error, stdout) => {
      // lsof exits with 1 if a process ended during the listing. Its output is still valid.
      const listed = !error || (tool === "lsof" && error.code === 1);
      resolve(listed ? stdout : "");
    }),
  );
}

/** Lists all processes. On Linux, reads only `/proc/<pid>/stat`, which takes a few ms: `cmd` is empty. */
export async function quickList(): Promise<RunningProcess[]> {
  if (process.platform !== "linux") return listProcesses();
  return readdirSync("/proc").flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const stat = readFileSync(`/proc/${name}/stat`, "utf8");
      const [state, ppid, group] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      // Skip zombies.
      return state === "Z" || state === "X" ? [] : [{ pid: Number(name), ppid: Number(ppid), group: Number(group), cmd: "" }];
    } catch {
      return [];
    }
  });
}

/** Sets the output encoding first. Without this, folder names such as "Jürgen" arrive garbled. */
const WINDOWS_QUERY =
  "[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,CommandLine,@{n='Created';e={if($_.CreationDate){([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds()}}} | ConvertTo-Json -Compress";

/** Lists all processes with their command lines. Empty if that fails. */
export async function listProcesses(): Promise<RunningProcess[]> {
  if (process.platform === "win32") {
    return fromWindowsListing(await systemOutput(POWERSHELL, ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_QUERY]));
  }
  const listed = await systemOutput("ps", ["-A", "-ww", "-o", "pid=,ppid=,pgid=,stat=,args="]);
  return [...listed.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s(.*)$/gm)].flatMap(([, pid, ppid, group, state, cmd = ""]) =>
    // Skip zombies.
    state?.startsWith("Z") ? [] : [{ pid: Number(pid), ppid: Number(ppid), group: Number(group), cmd: cmd.trim() }],
  );
}

/** Parses the JSON from PowerShell: nothing, one object, or an array. */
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

/**
 * Windows: kills a process and its descendants with `taskkill`. Resolves with whether that succeeded. `tell` receives the output of
 * `taskkill`.
 */
export const endWindowsTree = (pid: number, timeout = 0, tell = (_said: string) => {}) =>
  new Promise<boolean>((resolve) =>
    execFile(TASKKILL, ["/PID", String(pid), "/T", "/F"], { timeout, windowsHide: true }, (error, stdout) => {
      tell(stdout);
      resolve(!error);
    }),
  );

/**
 * Windows: returns the processes that `taskkill` missed in the process groups that it killed. Git Bash replaces the process between itself
 * and a started program, so Windows loses the parent link. `listed` is the output of Git Bash's `ps` from before, `said` the output of
 * `taskkill`.
 */
export function missedByTaskkill(listed: string, said: string, own = process.pid): number[] {
  const rows = [...listed.matchAll(/^\D*\d+\s+\d+\s+(\d+)\s+(\d+)\s/gm)].map(([, group, pid]) => ({ group, pid: Number(pid) }));
  // `taskkill` also prints the parent of the first process, which is this application.
  const ended = new Set([...said.matchAll(/\d+/g)].map(Number).filter((pid) => pid !== own));
  const groups = new Set(rows.filter(({ pid }) => ended.has(pid)).map(({ group }) => group));
  return rows.filter(({ group, pid }) => groups.has(group) && !ended.has(pid)).map(({ pid }) => pid);
}

export type KillOptions = {
  /** Grace period in ms before SIGKILL. 0 sends SIGKILL immediately. */
  graceMs?: number | undefined;
};

const POLL_INTERVAL_MS = 40;
/** Extra time in ms after SIGKILL: the system may need a moment to remove a process. */
const LAST_WAIT_MS = 1_000;

/**
 * Sends SIGTERM, and SIGKILL after the grace period, to all processes that `find` returns, until it returns none. Returns false if a process
 * survives SIGKILL. A negative number is a process group. Not for Windows.
 */
export async function endUntilGone(find: () => Promise<number[]>, { graceMs = 3_000 }: KillOptions = {}): Promise<boolean> {
  const signal = (pid: number, name: NodeJS.Signals) => {
    try {
      process.kill(pid, name);
    } catch {
      // The process has already exited.
    }
  };
  /** When the grace period began, after the first listing: on a busy computer, that listing may take longer than the whole period. */
  let askedAt: number | null = null;
  const asked = new Set<number>();
  const killedAt = new Map<number, number>();
  for (;;) {
    const listedAt = Date.now();
    const left = await find();
    if (!left.length) return true;
    const now = Date.now();
    askedAt ??= now;
    for (const pid of left) {
      if (now - askedAt >= graceMs) {
        signal(pid, "SIGKILL");
        if (!killedAt.has(pid)) killedAt.set(pid, now);
      } else if (!asked.has(pid)) signal(pid, "SIGTERM");
      asked.add(pid);
    }
    if (left.some((pid) => listedAt - (killedAt.get(pid) ?? listedAt) > LAST_WAIT_MS)) return false;
    await pause(POLL_INTERVAL_MS);
  }
}

/** Like `endUntilGone`, for known PIDs and process groups (negative numbers). */
export const endProcesses = (targets: readonly number[], patience?: KillOptions) =>
  endUntilGone(async () => {
    const processes = targets.length ? await quickList() : [];
    return targets.filter((target) => processes.some(({ pid, group = 0 }) => target === pid || target === -group));
  }, patience);
