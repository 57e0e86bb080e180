import type { WorkspaceErrorCode } from "../server-api/index.ts";

/** A failure whose message is a sentence for the person. Anything else that goes wrong stays in the server's log. */
export class Refusal extends Error {}

/** Why a workspace could not be opened, with the code by which the page chooses what it shows. */
export class WorkspaceRefusal extends Refusal {
  readonly code: WorkspaceErrorCode;
  constructor(message: string, code: WorkspaceErrorCode) {
    super(message);
    this.code = code;
  }
}

/**
 * What a session tells the page of a failure: the sentence, and nothing of this computer. The page itself recognises a method that
 * this server doesn't have.
 */
export function forThePage(error: Error): Error {
  const isTold = error instanceof Refusal || (error instanceof TypeError && /^'[^']*' is not a function/.test(error.message));
  if (!isTold) console.error("a call failed:", error);
  const told = isTold ? error : new Error("Something went wrong on the server. Try again.");
  delete told.stack;
  return told;
}

/** Counts tries by key; `take` is false once there were more than a person needs. */
export function createLimiter({ most, minutes }: { most: number; minutes: number }) {
  const counts = countsFor(minutes);
  return { take: (key: string): boolean => ++counts.of(key).tries <= most };
}

/**
 * Slows guessing down without shutting anybody out: after the first tries for a key, each waits for its turn and a pause. `turn`
 * is false only when far more are waiting than one person could send.
 */
export function createPacing({ free, minutes, pause }: { free: number; minutes: number; pause: number }) {
  const counts = countsFor(minutes);
  return {
    async turn(key: string): Promise<boolean> {
      const count = counts.of(key);
      if (++count.tries <= free) return true;
      if (count.waiting >= 30) return false;
      count.waiting++;
      count.line = count.line.then(() => new Promise((resolve) => setTimeout(resolve, pause)));
      await count.line;
      count.waiting--;
      return true;
    },
    forget: counts.forget,
  };
}

function countsFor(minutes: number) {
  const counts = new Map<string, { tries: number; until: number; waiting: number; line: Promise<void> }>();
  return {
    of(key: string) {
      for (const [old, { until }] of counts) {
        if (until > Date.now()) break;
        counts.delete(old);
      }
      const count = counts.get(key) ?? { tries: 0, until: Date.now() + minutes * 60_000, waiting: 0, line: Promise.resolve() };
      counts.set(key, count);
      return count;
    },
    forget: (key: string) => void counts.delete(key),
  };
}
