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

/** What a session tells the page of a failure. The page itself recognises a method that this server doesn't have. */
export function forThePage(error: Error): Error {
  if (error instanceof Refusal || (error instanceof TypeError && /^'[^']*' is not a function/.test(error.message))) return error;
  console.error("a call failed:", error);
  return new Error("Something went wrong on the server. Try again.");
}

/** Counts tries by key; `take` is false once there were more than a person needs. */
export function createLimiter({ most, minutes, now = Date.now }: { most: number; minutes: number; now?: () => number }) {
  const counts = new Map<string, { tries: number; until: number }>();
  return {
    take(key: string): boolean {
      for (const [old, { until }] of counts) {
        if (until > now()) break;
        counts.delete(old);
      }
      const count = counts.get(key) ?? { tries: 0, until: now() + minutes * 60_000 };
      counts.set(key, count);
      return ++count.tries <= most;
    },
    forget: (key: string) => void counts.delete(key),
  };
}
