import type { IPty } from "@lydell/node-pty";
import { endProcesses, systemOutput } from "../programs/processes.ts";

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

/** Hangs up a shell's terminal, and kills what goes on all the same. */
export async function endShell(pty: IPty) {
  const running = await onTerminalOf(pty.pid);
  try {
    pty.kill();
  } catch {
    // It is gone already.
  }
  await endProcesses(running, { graceMs: GRACE_MS });
}
