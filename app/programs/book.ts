import { killTree } from "./kill-tree.ts";
import { membersOf, type Run } from "./members.ts";
import { quickList } from "./processes.ts";

type Entry = {
  /** Who had it started. */
  owner: string;
  /** What was run, as people know it. */
  label: string;
  run: Run;
};

/**
 * What was started for whom, for as long as anything of it runs: also what a command left in the background, and what made itself
 * independent of it. On macOS and Windows, a program whose parent has gone is known only while it stays in its group, or kept its
 * parent's number.
 */
export function createProgramBook() {
  let entries: Entry[] = [];

  async function lookAt(chosen: readonly Entry[]): Promise<Entry[]> {
    if (!chosen.length) return [];
    const processes = await quickList();
    const over = new Set(chosen.filter(({ run }) => !membersOf(run, processes).length));
    entries = entries.filter((entry) => !over.has(entry));
    return chosen.filter((entry) => !over.has(entry));
  }
  const of = (owners?: ReadonlySet<string>) => entries.filter(({ owner }) => !owners || owners.has(owner));

  return {
    /** `exited` settles when the program itself has ended. */
    note(entry: Entry, exited: Promise<unknown>) {
      entries.push(entry);
      // Windows takes long to list its programs, so there it is only done when somebody asks.
      if (process.platform !== "win32") void exited.then(() => lookAt([entry]));
    },
    /** What these owners, or all, had started and what still runs. On Windows this takes a second. */
    running: (owners?: ReadonlySet<string>) => lookAt(of(owners)),
    /** Ends it at once. */
    async end(owners?: ReadonlySet<string>) {
      const chosen = of(owners);
      if (
        await killTree(
          chosen.map(({ run }) => run),
          { graceMs: 0 },
        )
      )
        entries = entries.filter((entry) => !chosen.includes(entry));
    },
  };
}
