/**
 * Tracks which file versions each task's agent has read. A file may be overwritten as a whole only if the agent knows its current content.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import type { ToolArgs } from "./tool-answer.ts";

/** Hash of a file's content; null if the file doesn't exist. */
type Hash = string | null;
type View = {
  known: Hash;
  /** A long file is read in parts. It counts as known after the last part, if it hasn't changed in between. */
  reading?: { hash: Hash; next: number };
};
/** The lines that were returned: the first, and the next one to read, or null at the end. */
type Part = { from: number; next: number | null };
/** Returns the task that a tool call belongs to, or null if unknown. */
export type TaskOf = (tool: string, args: ToolArgs) => Promise<string | null>;

export function createReadTracker(taskOf: TaskOf) {
  const calls = new AsyncLocalStorage<Promise<string | null>>();
  const files = new Map<string, Map<string | null, View>>();
  const task = async () => (await calls.getStore()) ?? null;

  return {
    /** Runs a tool call. Files read during the call are recorded for its task. */
    during: <Answer>(tool: string, args: ToolArgs, work: () => Answer): Answer => calls.run(taskOf(tool, args), work),
    /** The task of the current tool call. */
    task,

    file(name: string) {
      const views = files.get(name) ?? new Map<string | null, View>();
      files.set(name, views);
      const viewOf = (task: string | null) => views.get(task) ?? views.get(null);

      return {
        async saw(hash: Hash) {
          views.set(await task(), { known: hash });
        },
        async read(hash: Hash, { from, next }: Part) {
          const mine = await task();
          const { known = hash, reading } = viewOf(mine) ?? {};
          const goesOn = from <= (reading?.hash === hash ? reading.next : 1);
          if (goesOn && next === null) views.set(mine, { known: hash });
          else views.set(mine, { known, ...(goesOn ? { reading: { hash, next: next ?? from } } : reading && { reading }) });
        },
        /** An edit shows only the lines around the change. If the file had other unknown changes, it stays unknown. */
        async edited(before: Hash, after: Hash) {
          const mine = await task();
          const view = viewOf(mine);
          if (!view || view.known === before) views.set(mine, { known: after });
        },
        /** Whether the agent knows the content with this hash, so that it may replace the file. */
        async isKnown(hash: Hash): Promise<boolean> {
          const mine = await task();
          const known = mine === null ? [...views.values()] : [viewOf(mine)].filter((view) => view !== undefined);
          return !known.length || known.some((view) => view.known === hash);
        },
      };
    },
  };
}
