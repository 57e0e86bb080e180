import { killTree } from "./kill-tree.ts";
import { descendantsOf, type Run } from "./process-descendants.ts";
import { quickList } from "./processes.ts";
import { protectedProcesses } from "./protected-processes.ts";

type Program = {
  /** Session of the coding engine that started the program: a task, or one of its subagents. */
  owner: string;
  /** Command as shown to the person. */
  label: string;
  run: Run;
};
type Entry = Program & {
  /** Started in an earlier turn and still running. Stop doesn't kill it. */
  isLeft?: boolean;
};

/** Grace period in ms between SIGTERM and SIGKILL: enough to delete lock files, short enough for the Stop button. */
export const GRACE_MS = 1_000;

/**
 * Records which task started which program while any of its processes is running, including background and detached ones. On macOS and
 * Windows, an orphaned process is found only if it stayed in its process group (macOS) or still has its parent's PID (Windows).
 */
export function createProcessRegistry() {
  let entries: Entry[] = [];

  async function removeFinished(chosen: readonly Entry[], persons?: ReadonlySet<number>): Promise<Entry[]> {
    if (!chosen.length) return [];
    const processes = await quickList();
    const over = new Set(chosen.filter(({ run }) => !descendantsOf(run, processes, persons).length));
    entries = entries.filter((entry) => !over.has(entry));
    return chosen.filter((entry) => !over.has(entry));
  }
  const of = (owners?: ReadonlySet<string>) => entries.filter(({ owner }) => !owners || owners.has(owner));

  return {
    /** `exited` settles when the program itself exits. Background processes may continue. */
    note(program: Program, exited: Promise<unknown>) {
      const entry = { ...program };
      entries.push(entry);
      // Remove the entry if nothing is left. Not on Windows: listing processes is slow there, so `running` does it.
      if (process.platform !== "win32") void exited.then(() => removeFinished([entry]));
    },
    /** Returns the running programs of these tasks, or of all, except protected ones. Takes about a second on Windows. */
    running: async (owners?: ReadonlySet<string>) => removeFinished(of(owners), await protectedProcesses()),
    /** Marks all programs of these tasks as left over from an earlier turn. */
    leave(owners: ReadonlySet<string>) {
      for (const entry of of(owners)) entry.isLeft = true;
    },
    /**
     * Kills the programs that these tasks started in the current turn. With `evenLeft`, also those from earlier turns. Without `owners`,
     * kills everything.
     */
    async end(owners?: ReadonlySet<string>, { evenLeft = !owners } = {}) {
      const chosen = of(owners).filter(({ isLeft }) => evenLeft || !isLeft);
      if (
        await killTree(
          chosen.map(({ run }) => run),
          { graceMs: GRACE_MS },
        )
      )
        entries = entries.filter((entry) => !chosen.includes(entry));
    },
  };
}
