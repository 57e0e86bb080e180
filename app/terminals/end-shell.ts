import type { IPty } from "@lydell/node-pty";
import { endProcesses, systemOutput } from "../programs/processes.ts";

/** Timeout in ms before SIGKILL. It must be shorter than the time that quitting waits. */
const GRACE_MS = 600;

/** Returns all processes on the same terminal as this process. */
async function onTerminalOf(pid: number): Promise<number[]> {
  if (process.platform === "win32") return [];
  const listed = await systemOutput("ps", ["-A", "-o", "pid=,tty="]);
  const rows = [...listed.matchAll(/^\s*(\d+)\s+(\S+)/gm)].map(([, id, tty]) => ({ id: Number(id), tty }));
  const own = rows.find(({ id }) => id === pid)?.tty;
  // `ps` prints "?" for processes without a terminal.
  return own && /\w/.test(own) ? rows.filter(({ tty }) => tty === own).map(({ id }) => id) : [];
}

/** Closes a shell's terminal, and kills the processes that continue after that. */
export async function endShell(pty: IPty) {
  const running = await onTerminalOf(pty.pid);
  try {
    pty.kill();
  } catch {
    // The shell has already ended.
  }
  await endProcesses(running, { graceMs: GRACE_MS });
}
