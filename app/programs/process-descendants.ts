/** Finds the processes that a program started: all descendants, and on Linux also those whose parents have exited. */
import { hasMark, supportsMarkers } from "./process-marker.ts";
import type { RunningProcess } from "./processes.ts";

/** A started program, with the data needed to find its descendants. */
export type Run = {
  /** 0 if the program couldn't be started. */
  pid: number;
  mark: string;
  startedAt: number;
  /** When the process exited. The system may have given its PID to another process since then. */
  exitedAt: number | null;
  /** Windows: path of Git Bash's `ps`, for commands that run in Git Bash. */
  ps?: string | undefined;
  /** Velmo killed this run. */
  isEnded?: boolean;
};

/**
 * Windows: processes that an exited shell left running. They keep the shell's PID as parent, but another process may have got that PID: the
 * creation time tells.
 */
export function orphansOf(
  { pid, startedAt, exitedAt }: Pick<Run, "pid" | "startedAt" | "exitedAt">,
  processes: readonly RunningProcess[],
): number[] {
  const until = exitedAt ?? Number.POSITIVE_INFINITY;
  return processes
    .filter(({ ppid, created }) => ppid === pid && created != null && created >= startedAt && created <= until)
    .map((child) => child.pid);
}

/** All running processes of a run. Skips the processes in `persons` and their descendants: pass `protectedProcesses()` before killing. */
export function descendantsOf(
  run: Run,
  processes: readonly RunningProcess[],
  persons: ReadonlySet<number> = new Set(),
): number[] {
  const found = new Set<number>();
  const add = (pid: number) => {
    if (pid <= 1 || found.has(pid) || persons.has(pid)) return;
    found.add(pid);
    for (const child of processes) if (child.ppid === pid) add(child.pid);
  };
  // The run failed to start. Without this check, PID 0 would match the process group of the kernel.
  if (run.pid <= 0) return [];
  if (run.exitedAt === null && processes.some(({ pid }) => pid === run.pid)) add(run.pid);
  if (process.platform === "win32") orphansOf(run, processes).forEach(add);
  else if (!supportsMarkers()) for (const { pid, group } of processes) if (group === run.pid) add(pid);
  if (!supportsMarkers()) return [...found];
  // Orphans are adopted by init, by this process or by one of its ancestors: check the marker of all their children.
  const parents = new Map(processes.map(({ pid, ppid }) => [pid, ppid]));
  const above = new Set([0, 1]);
  for (let at = process.pid; !above.has(at); at = parents.get(at) ?? 0) above.add(at);
  for (const { pid, ppid } of processes) if (above.has(ppid) && !found.has(pid) && hasMark(pid, run.mark)) add(pid);
  return [...found];
}
