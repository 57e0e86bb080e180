import { setTimeout as pause } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";
import { endProcesses, quickList, systemOutput } from "../programs/processes.ts";

/** How long, in ms, programs may continue after SIGHUP, such as an editor that is still saving. Quitting ends this time. */
const SAVE_MS = 60_000;
const POLL_INTERVAL_MS = 250;
/** Time in ms between SIGTERM and SIGKILL. It must be shorter than the time that quitting waits. */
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

/** Closes a shell's terminal, and kills the processes that continue for too long after that. `quits` aborts when the application quits. */
export async function endShell(pty: IPty, quits: AbortSignal) {
  const running = await onTerminalOf(pty.pid);
  try {
    pty.kill();
  } catch {
    // The shell has already ended.
  }
  for (let waited = 0; waited < SAVE_MS && !quits.aborted; waited += POLL_INTERVAL_MS) {
    const processes = await quickList();
    if (!processes.some(({ pid }) => running.includes(pid))) return;
    await pause(POLL_INTERVAL_MS, undefined, { signal: quits }).catch(() => {});
  }
  await endProcesses(running, { graceMs: GRACE_MS });
}
