/** What each task's agent has seen of the files on the servers: a whole new text may only take the place of what it knows. */
import { AsyncLocalStorage } from "node:async_hooks";
import type { ToolArgs } from "./tool-answer.ts";

/** Of what a file holds; null when there is none. */
type Hash = string | null;
type View = {
  known: Hash;
  /** A long file is read in parts: it is known once they have reached its end, with nobody's change in between. */
  reading?: { hash: Hash; next: number };
};
/** The lines that were shown: the first, and the one that comes after them, if any. */
type Part = { from: number; next: number | null };
/** The task whose agent makes a call, where that can be told. */
export type TaskOf = (tool: string, args: ToolArgs) => Promise<string | null>;

export function createReadTracker(taskOf: TaskOf) {
  const calls = new AsyncLocalStorage<Promise<string | null>>();
  const files = new Map<string, Map<string | null, View>>();
  const task = async () => (await calls.getStore()) ?? null;

  return {
    /** Runs a tool call: what is seen in it, its task has seen. */
    during: <Answer>(tool: string, args: ToolArgs, work: () => Answer): Answer => calls.run(taskOf(tool, args), work),
    /** The task that makes the call under way. */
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
        /** An edit shows only the lines around it, so what else was changed before it stays unknown. */
        async edited(before: Hash, after: Hash) {
          const mine = await task();
          const view = viewOf(mine);
          if (!view || view.known === before) views.set(mine, { known: after });
        },
        /** Whether a file that holds this may be replaced as a whole. */
        async isKnown(hash: Hash): Promise<boolean> {
          const mine = await task();
          const known = mine === null ? [...views.values()] : [viewOf(mine)].filter((view) => view !== undefined);
          return !known.length || known.some((view) => view.known === hash);
        },
      };
    },
  };
}
