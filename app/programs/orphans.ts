import { endWindowsTree, listProcesses, type RunningProcess } from "./processes.ts";

/** A shell that has ended, with the time in which its process number was its own. */
type ExitedShell = { pid: number; startedAt: number; exitedAt: number };

/** The processes that a shell left running. Windows keeps their parent number, which was the shell's only while it lived. */
export function orphansOf(shell: ExitedShell, procs: RunningProcess[]): number[] {
  return procs
    .filter(
      ({ ppid, created }) => ppid === shell.pid && created != null && created >= shell.startedAt && created <= shell.exitedAt,
    )
    .map(({ pid }) => pid);
}

/** Ends what an exited shell left on Windows; false when that cannot be made sure of. */
export async function killOrphans(shell: ExitedShell): Promise<boolean> {
  const procs = await listProcesses();
  if (!procs.length) return false;
  const ended = await Promise.all(orphansOf(shell, procs).map((pid) => endWindowsTree(pid, 4_000)));
  return ended.every(Boolean);
}
