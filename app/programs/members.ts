/** Which processes a program started: any descendant, and on Linux also one whose parents have gone. */
import { readFileSync } from "node:fs";
import { hasMark, hasMarks } from "./mark.ts";
import type { RunningProcess } from "./processes.ts";

/** A program that was started, and how what it started is known. */
export type Run = {
  /** 0 when it could not be started. */
  pid: number;
  mark: string;
  startedAt: number;
  /** Its process number was its own up to then. */
  exitedAt: number | null;
};

/** A browser that the project opened for the person is the person's from then on; one that only a program drives is not. */
function isPersonsBrowser(pid: number): boolean {
  if (process.platform !== "linux") return false;
  let line = "";
  try {
    line = readFileSync(`/proc/${pid}/cmdline`, "utf8");
  } catch {
    // It has just ended.
  }
  const [program = "", ...args] = line.split("\0");
  const isBrowser = /(?:^|\/)(?:google-)?(?:chrom|firefox|brave|msedge|microsoft-edge|opera|vivaldi|epiphany)/i.test(program);
  return isBrowser && !args.some((arg) => /^--(?:headless|remote-debugging)/.test(arg));
}

/** The processes that a shell left running. Windows keeps their parent number, which was the shell's only while it lived. */
export function orphansOf({ pid, startedAt, exitedAt }: Omit<Run, "mark">, processes: readonly RunningProcess[]): number[] {
  const until = exitedAt ?? Number.POSITIVE_INFINITY;
  return processes
    .filter(({ ppid, created }) => ppid === pid && created != null && created >= startedAt && created <= until)
    .map((child) => child.pid);
}

/** Everything of a run that still lives. */
export function membersOf(run: Run, processes: readonly RunningProcess[]): number[] {
  const found = new Set<number>();
  const add = (pid: number) => {
    if (pid <= 1 || found.has(pid) || (pid !== run.pid && isPersonsBrowser(pid))) return;
    found.add(pid);
    for (const child of processes) if (child.ppid === pid) add(child.pid);
  };
  // A run that could not be started has no number, and 0 is the group of the system's own processes.
  if (run.pid <= 0) return [];
  if (run.exitedAt === null && processes.some(({ pid }) => pid === run.pid)) add(run.pid);
  if (process.platform === "win32") orphansOf(run, processes).forEach(add);
  else if (!hasMarks()) for (const { pid, group } of processes) if (group === run.pid) add(pid);
  if (!hasMarks()) return [...found];
  // Where a parent has gone, a process above this one took its children in. Below a browser of the person, nothing is the run's.
  const parents = new Map(processes.map(({ pid, ppid }) => [pid, ppid]));
  const above = new Set([0, 1]);
  for (let at = process.pid; !above.has(at); at = parents.get(at) ?? 0) above.add(at);
  for (const { pid, ppid } of processes) if (above.has(ppid) && !found.has(pid) && hasMark(pid, run.mark)) add(pid);
  return [...found];
}
