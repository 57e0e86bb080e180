import type { ChildProcess } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { endWindowsTree } from "./processes.ts";

type Timing = {
  /** How long the processes may take to end by themselves; 0 kills them at once. */
  graceMs?: number;
  /** When the waiting stops, counted from the start. */
  limitMs?: number;
  pollMs?: number;
};

/**
 * Ends a child and everything it started, and answers whether the tree is known to be ended.
 * Outside Windows the child must lead a process group of its own (`detached: true`), or it is ended alone.
 */
export async function killTree(child: ChildProcess, timing: Timing = {}): Promise<boolean> {
  // A group's number is its leader's; 0 and 1 would name every process there is.
  if (!child.pid || child.pid <= 1) return true;
  return process.platform === "win32" ? endOnWindows(child, child.pid) : endGroup(child, child.pid, timing);
}

const hasExited = (child: ChildProcess) => child.exitCode !== null || child.signalCode !== null;

/** Waits for the whole group: its leader may be gone while other members still run. */
async function endGroup(child: ChildProcess, pid: number, { graceMs = 3_000, limitMs = 4_000, pollMs = 50 }: Timing) {
  const signal = (name: NodeJS.Signals | 0) => {
    try {
      return process.kill(-pid, name);
    } catch {
      return false;
    }
  };
  const start = Date.now();
  let killed = graceMs <= 0;
  if (!signal(killed ? "SIGKILL" : "SIGTERM")) {
    if (!hasExited(child)) child.kill("SIGKILL");
    return true;
  }
  while (signal(0) && hasLivingMember(pid) && Date.now() - start < limitMs) {
    if (!killed && Date.now() - start >= graceMs) {
      signal("SIGKILL");
      killed = true;
    }
    await pause(pollMs);
  }
  return true;
}

/** Linux still counts processes that have ended until their parent, often a slow init, has taken note. */
function hasLivingMember(group: number): boolean {
  if (process.platform !== "linux") return true;
  return readdirSync("/proc").some((name) => {
    if (!/^\d+$/.test(name)) return false;
    try {
      const stat = readFileSync(`/proc/${name}/stat`, "utf8");
      const [state, , itsGroup] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      return Number(itsGroup) === group && state !== "Z" && state !== "X";
    } catch {
      return false;
    }
  });
}

async function endOnWindows(child: ChildProcess, pid: number) {
  // The number of an exited process may belong to somebody else's by now.
  if (hasExited(child)) return false;
  const exited = new Promise<void>((resolve) => child.once("exit", () => resolve()));
  const ended = await endWindowsTree(pid, 4_000);
  if (!hasExited(child)) await Promise.race([exited, pause(4_000, undefined, { ref: false })]);
  return ended;
}
