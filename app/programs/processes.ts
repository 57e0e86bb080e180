import { execFile } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { POWERSHELL, TASKKILL } from "../common/commands.ts";

export type RunningProcess = {
  pid: number;
  ppid: number;
  cmd: string;
  /** Its process group; Windows has none. */
  group?: number;
  /** When it began, in milliseconds since 1970; known on Windows alone. */
  created?: number | null;
};

/** A system tool's output; empty when it is missing, fails or takes too long. */
export function systemOutput(tool: string, args: string[]): Promise<string> {
  return new Promise((resolve) =>
    execFile(tool, args, { timeout: 20_000, maxBuffer: 64 * 1024 * 1024, windowsHide: true }, (error, stdout) => {
      // lsof lists what it found, and fails with 1 when a process it was asked about has ended meanwhile.
      const listed = !error || (tool === "lsof" && error.code === 1);
      resolve(listed ? stdout : "");
    }),
  );
}

const WINDOWS_QUERY =
  "Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,CommandLine,@{n='Created';e={if($_.CreationDate){([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds()}}} | ConvertTo-Json -Compress";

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

/** Ends a process on Windows with everything below it; whether it did. */
export const endWindowsTree = (pid: number, timeout = 0) =>
  new Promise<boolean>((resolve) =>
    execFile(TASKKILL, ["/PID", String(pid), "/T", "/F"], { timeout, windowsHide: true }, (error) => resolve(!error)),
  );

/** Ends processes, first politely, then for good. A number below zero names a whole group, as the system has it. Not for Windows. */
export async function endProcesses(pids: readonly number[]) {
  const signal = (pid: number, name: NodeJS.Signals | 0) => {
    try {
      return process.kill(pid, name);
    } catch {
      return false;
    }
  };
  let left = pids.filter((pid) => signal(pid, "SIGTERM"));
  for (let waited = 0; waited < 2_000 && left.length; waited += 50) {
    await pause(50);
    left = left.filter((pid) => signal(pid, 0));
  }
  for (const pid of left) signal(pid, "SIGKILL");
}
