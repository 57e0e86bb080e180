/** Engines are known by the port that was noted for them: no engine of the person's own, or of another build, is touched. */
import { execFile } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { TASKKILL } from "../common/commands.ts";

const run = promisify(execFile);
const GRACE = 2_000;
const WINDOWS_LIST_COMMAND =
  "Get-CimInstance Win32_Process -Filter \"Name='opencode.exe'\" | Select-Object ProcessId,CommandLine | ConvertTo-Json -Compress";

const isPort = (port: number) => Number.isInteger(port) && port > 0;

/** Whether a command line is an engine serving on that port. */
export function isStaleServeCommand(command: unknown, port: number): boolean {
  if (typeof command !== "string" || !isPort(port)) return false;
  return new RegExp(`opencode(\\.exe)?"? serve .*--port=${port}( |$)`, "i").test(command);
}

/** The engines on a port among what Windows lists: nothing, one process, or a list of them. */
export function stalePidsFromWindowsListing(listing: string, port: number, self: number): number[] {
  let found: { ProcessId?: unknown; CommandLine?: unknown } | { ProcessId?: unknown; CommandLine?: unknown }[];
  try {
    found = JSON.parse(listing.trim() || "[]");
  } catch {
    return [];
  }
  return [found].flat().flatMap((row) => {
    const pid = row?.ProcessId;
    return typeof pid === "number" && Number.isInteger(pid) && pid !== self && isStaleServeCommand(row.CommandLine, port)
      ? [pid]
      : [];
  });
}

type Process = { pid: number; parent: number; command: string };

async function listProcesses(): Promise<Process[]> {
  const { stdout } = await run("ps", ["-A", "-ww", "-o", "pid=,ppid=,stat=,args="], { maxBuffer: 64 * 1024 * 1024 });
  return stdout.split("\n").flatMap((line) => {
    const [, pid, parent, state, command = ""] = line.match(/^\s*(\d+)\s+(\d+)\s+(\S+)\s(.*)$/) ?? [];
    // One that has ended but was never collected still has its number.
    return pid && !state?.startsWith("Z") ? [{ pid: Number(pid), parent: Number(parent), command }] : [];
  });
}

/** The engines on a port and every process below them: the commands that the agent runs are groups of their own. */
async function enginesOn(port: number): Promise<number[]> {
  if (process.platform === "win32") {
    const args = ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_LIST_COMMAND];
    const { stdout } = await run("powershell.exe", args, { timeout: 15_000, windowsHide: true });
    return stalePidsFromWindowsListing(stdout, port, process.pid);
  }
  const all = await listProcesses();
  const found = all.filter(({ pid, command }) => pid !== process.pid && isStaleServeCommand(command, port)).map(({ pid }) => pid);
  // The list grows while it is walked: children of children follow.
  for (const engine of found) {
    for (const { pid, parent } of all) if (parent === engine && !found.includes(pid)) found.push(pid);
  }
  return found;
}

/** Those of the processes that have not ended yet. */
async function stillRunning(pids: number[]): Promise<number[]> {
  const known = pids.filter((pid) => signal(pid, 0));
  if (!known.length) return [];
  const running = new Set((await listProcesses()).map(({ pid }) => pid));
  return known.filter((pid) => running.has(pid));
}

/** False when the process is gone, or nobody's business of ours. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name);
  } catch {
    return false;
  }
}

/** Ends the engine on a port with everything it runs, and waits until it is gone. Never fails. */
export async function stopEnginesOn(port: number) {
  try {
    const found = await enginesOn(port);
    if (process.platform === "win32") {
      await Promise.all(
        found.map((pid) => run(TASKKILL, ["/PID", String(pid), "/T", "/F"], { windowsHide: true }).catch(() => {})),
      );
      return;
    }
    let left = found;
    for (const [name, patience] of [
      ["SIGTERM", GRACE],
      ["SIGKILL", 1_000],
    ] as const) {
      for (const pid of left) signal(pid, name);
      const end = Date.now() + patience;
      while (left.length && Date.now() < end) {
        await pause(50);
        left = await stillRunning(left);
      }
    }
  } catch (error) {
    console.error("cleanupStaleOpencodeServe:", error);
  }
}

/** The note by which a later start finds an engine that outlived its shell. */
export function createEngineNote(file: string) {
  function notedPort(): number | null {
    try {
      const port = Number(JSON.parse(readFileSync(file, "utf8"))?.port);
      return isPort(port) ? port : null;
    } catch {
      return null;
    }
  }

  /** Removes the note, unless it names another engine by now. */
  function forget(port: number) {
    if (notedPort() === port) rmSync(file, { force: true });
  }

  return {
    rememberCodeServer(port: number) {
      try {
        writeFileSync(file, JSON.stringify({ port, startedBy: process.pid }), { mode: 0o600 });
      } catch {
        // Then a later start cannot find this engine; this one can still run.
      }
    },
    forget,
    /** Ends the engine that the note names. Never fails. */
    async cleanupStaleOpencodeServe() {
      const port = notedPort();
      if (port === null) return;
      await stopEnginesOn(port);
      forget(port);
    },
  };
}

export type EngineNote = ReturnType<typeof createEngineNote>;

/** A port that is free now. */
export async function reserveLoopbackPort(host = "127.0.0.1"): Promise<number> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, host, () => {
      const { port } = server.address() as { port: number };
      server.close((error) => (error ? reject(error) : resolve(port)));
    });
  });
}
