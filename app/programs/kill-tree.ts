import { setTimeout as pause } from "node:timers/promises";
import { descendantsOf, orphansOf, type Run } from "./process-descendants.ts";
import {
  endUntilGone,
  endWindowsTree,
  type KillOptions,
  listProcesses,
  missedByTaskkill,
  quickList,
  systemOutput,
} from "./processes.ts";
import { protectedProcesses } from "./protected-processes.ts";

const WINDOWS_LIMIT_MS = 4_000;
const LISTING_MS = 1_000;

/** Kills runs with all their descendants, including detached ones, but not protected processes. Returns whether all of them have exited. */
export async function killTree(runs: readonly Run[], patience: KillOptions = {}): Promise<boolean> {
  const begun = runs.filter(({ pid }) => pid > 0);
  if (!begun.length) return true;
  for (const run of begun) run.isEnded = true;
  if (process.platform === "win32") return endOnWindows(begun);
  const persons = await protectedProcesses();
  // Remember all processes found so far: after a parent exits, its children can't be found through it.
  const known = new Set<number>();
  return endUntilGone(async () => {
    const processes = await quickList();
    for (const run of begun) for (const pid of descendantsOf(run, processes, persons)) known.add(pid);
    return processes.filter(({ pid }) => known.has(pid)).map(({ pid }) => pid);
  }, patience);
}

async function endOnWindows(runs: readonly Run[]): Promise<boolean> {
  const areWhole = await Promise.all(runs.map(endShell));
  // The shell has exited: Windows may have reused its PID, and its child processes may still be running.
  const exited = runs.filter((run, at) => !areWhole[at] && run.exitedAt !== null);
  const orphans = exited.length ? await killOrphans(exited) : true;
  return orphans && runs.every((run, at) => areWhole[at] || run.exitedAt !== null);
}

async function endShell(run: Run): Promise<boolean> {
  const listed = run.ps && run.exitedAt === null ? await Promise.race([systemOutput(run.ps, []), pause(LISTING_MS, "")]) : "";
  if (run.exitedAt !== null) return false;
  let said = "";
  const isWhole = await endWindowsTree(run.pid, WINDOWS_LIMIT_MS, (words) => {
    said = words;
  });
  await Promise.all(missedByTaskkill(listed, said).map((pid) => endWindowsTree(pid, WINDOWS_LIMIT_MS)));
  if (!isWhole) return false;
  for (let waited = 0; run.exitedAt === null && waited < WINDOWS_LIMIT_MS; waited += 50) await pause(50);
  return true;
}

/** Windows: kills processes that exited shells left running. Returns false if that can't be verified. */
async function killOrphans(shells: readonly Run[]): Promise<boolean> {
  const [processes, persons] = await Promise.all([listProcesses(), protectedProcesses()]);
  if (!processes.length) return false;
  const orphans = shells.flatMap((shell) => orphansOf(shell, processes)).filter((pid) => !persons.has(pid));
  const ended = await Promise.all(orphans.map((pid) => endWindowsTree(pid, WINDOWS_LIMIT_MS)));
  return ended.every(Boolean);
}
