import { setTimeout as pause } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";
import { systemOutput } from "../programs/processes.ts";

/** Shorter than the moment that an ending application waits. */
const GRACE_MS = 600;

/** Everything that runs on the same terminal as this process. */
async function onTerminalOf(pid: number): Promise<number[]> {
  if (process.platform === "win32") return [];
  const listed = await systemOutput("ps", ["-A", "-o", "pid=,tty="]);
  const rows = [...listed.matchAll(/^\s*(\d+)\s+(\S+)/gm)].map(([, id, tty]) => ({ id: Number(id), tty }));
  const own = rows.find(({ id }) => id === pid)?.tty;
  // Processes without a terminal have "?" there.
  return own && /\w/.test(own) ? rows.filter(({ tty }) => tty === own).map(({ id }) => id) : [];
}

function lives(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

/** Hangs up a shell's terminal, and kills what goes on all the same. */
export async function endShell(pty: IPty) {
  const running = await onTerminalOf(pty.pid);
  try {
    pty.kill();
  } catch {
    // It is gone already.
  }
  const until = Date.now() + GRACE_MS;
  while (running.some(lives) && Date.now() < until) await pause(30);
  for (const pid of running.filter(lives)) {
    try {
      process.kill(pid, "SIGKILL");
    } catch {
      // It has just ended.
    }
  }
}
