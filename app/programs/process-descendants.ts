/** Which processes a program started: any descendant, and on Linux also one whose parents have gone. */
import { hasMark, hasMarks } from "./process-marker.ts";
import type { RunningProcess } from "./processes.ts";

/** A program that was started, and how what it started is known. */
export type Run = {
  /** 0 when it could not be started. */
  pid: number;
  mark: string;
  startedAt: number;
  /** Its process number was its own up to then. */
  exitedAt: number | null;
  /** What lists the programs of Git's bash on Windows, for a command that runs in it. */
  ps?: string | undefined;
  /** It was told to end from here. */
  isEnded?: boolean;
};

/** The processes that a shell left running. Windows keeps their parent number, which was the shell's only while it lived. */
export function orphansOf(
  { pid, startedAt, exitedAt }: Pick<Run, "pid" | "startedAt" | "exitedAt">,
  processes: readonly RunningProcess[],
): number[] {
  const until = exitedAt ?? Number.POSITIVE_INFINITY;
  return processes
    .filter(({ ppid, created }) => ppid === pid && created != null && created >= startedAt && created <= until)
    .map((child) => child.pid);
}

/** Everything of a run that still lives. Whoever ends it leaves out the person's programs (`personsPrograms`), with what runs below them. */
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
  // A run that could not be started has no number, and 0 is the group of the system's own processes.
  if (run.pid <= 0) return [];
  if (run.exitedAt === null && processes.some(({ pid }) => pid === run.pid)) add(run.pid);
  if (process.platform === "win32") orphansOf(run, processes).forEach(add);
  else if (!hasMarks()) for (const { pid, group } of processes) if (group === run.pid) add(pid);
  if (!hasMarks()) return [...found];
  // Where a parent has gone, a process above this one took its children in.
  const parents = new Map(processes.map(({ pid, ppid }) => [pid, ppid]));
  const above = new Set([0, 1]);
  for (let at = process.pid; !above.has(at); at = parents.get(at) ?? 0) above.add(at);
  for (const { pid, ppid } of processes) if (above.has(ppid) && !found.has(pid) && hasMark(pid, run.mark)) add(pid);
  return [...found];
}
