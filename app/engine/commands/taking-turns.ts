/**
 * Commands of different tasks in one folder follow each other, as long as they are short. So none reads what another has half
 * written, and what changes meanwhile is surely one task's work.
 */
import { sameFolder } from "../../common/folders.ts";

/** Whoever works for longer than this keeps nobody waiting. */
const SHORT_MS = 5_000;
/** What one command wrote last must not look like the next one's work. */
const APART_MS = 100;
const LOOK_AGAIN_MS = 20;

type Worker = { task: string; folder: string | null };

export function createTurnTaking(workerOf: (session: string) => Worker) {
  const atWork = new Set<Worker & { start: number }>();
  return {
    async wait(session: string, signal: AbortSignal) {
      const { task, folder } = workerOf(session);
      const isInTheWay = (other: Worker & { start: number }) =>
        other.task !== task && Date.now() - other.start < SHORT_MS && areSame(other.folder, folder);
      while (!signal.aborted && [...atWork].some(isInTheWay)) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    },
    begin(session: string, over: Promise<unknown>) {
      const worker = { ...workerOf(session), start: Date.now() };
      atWork.add(worker);
      void over.finally(() => setTimeout(() => atWork.delete(worker), APART_MS)).catch(() => {});
    },
  };
}

const areSame = (a: string | null, b: string | null) => a !== null && b !== null && sameFolder(a, b);
