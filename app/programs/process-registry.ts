import { killTree } from "./kill-tree.ts";
import { descendantsOf, type Run } from "./process-descendants.ts";
import { quickList } from "./processes.ts";
import { protectedProcesses } from "./protected-processes.ts";

type Program = {
  /** Who had it started. */
  owner: string;
  /** What was run, as people know it. */
  label: string;
  run: Run;
};
type Entry = Program & {
  /** The work that it was started for is done, and it runs on. */
  isLeft?: boolean;
};

/** Shorter than Stop may seem to take, and enough for a program to take its lock files away. */
export const GRACE_MS = 1_000;

/**
 * What was started for whom, for as long as anything of it runs: also what a command left in the background, and what made itself
 * independent of it. On macOS and Windows, a program whose parent has gone is known only while it stays in its group, or kept its
 * parent's number.
 */
export function createProcessRegistry() {
  let entries: Entry[] = [];

  async function lookAt(chosen: readonly Entry[], persons?: ReadonlySet<number>): Promise<Entry[]> {
    if (!chosen.length) return [];
    const processes = await quickList();
    const over = new Set(chosen.filter(({ run }) => !descendantsOf(run, processes, persons).length));
    entries = entries.filter((entry) => !over.has(entry));
    return chosen.filter((entry) => !over.has(entry));
  }
  const of = (owners?: ReadonlySet<string>) => entries.filter(({ owner }) => !owners || owners.has(owner));

  return {
    /** `exited` settles when the program itself has ended. */
    note(program: Program, exited: Promise<unknown>) {
      const entry = { ...program };
      entries.push(entry);
      // Windows takes long to list its programs, so there it is only done when somebody asks.
      if (process.platform !== "win32") void exited.then(() => lookAt([entry]));
    },
    /** What these owners, or all, had started and what still runs, without what is the person's. On Windows this takes a second. */
    running: async (owners?: ReadonlySet<string>) => lookAt(of(owners), await protectedProcesses()),
    /** The work of these owners is done: what they started so far is no part of what they do next. */
    leave(owners: ReadonlySet<string>) {
      for (const entry of of(owners)) entry.isLeft = true;
    },
    /** Ends what these owners started for the work that they do now, or everything; with `evenLeft` also what runs on from earlier. */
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
