import { accessEndedError } from "../apps/revocable.ts";
import type { createExports } from "./exports.ts";

/** Maximum number of parallel exports. Each one runs a browser and a copy of the app. */
const MAX_RUNNING = 2;

type Exports = ReturnType<typeof createExports>;
type Wanted = Parameters<Exports["pdf"]>[0];

/**
 * Runs exports in a queue. One export per person runs at a time, and people take turns. The time in the queue isn't limited. An export ends
 * when the page that wants it disconnects.
 */
export function queueExports({ pdf, png, mp4 }: Exports): Exports {
  /** Waiting exports by account. The next turn is the first account's. */
  const waiting = new Map<string, (() => Promise<void>)[]>();
  const running = new Set<string>();
  function startNext() {
    const accountId = [...waiting.keys()].find((id) => !running.has(id));
    if (accountId === undefined || running.size >= MAX_RUNNING) return;
    const start = waiting.get(accountId)!.shift()!;
    running.add(accountId);
    void start().then(() => {
      running.delete(accountId);
      // The person's next export waits until all others had a turn.
      const next = waiting.get(accountId)!;
      waiting.delete(accountId);
      if (next.length) waiting.set(accountId, next);
      startNext();
    });
  }
  const inTurn = (work: Exports["pdf"]) => (wanted: Wanted) => {
    const { accountId, closed, signal: valid } = wanted.session;
    const signal = closed ? AbortSignal.any([valid, closed]) : valid;
    return new Promise<Awaited<ReturnType<typeof work>>>((resolve, reject) => {
      const start = async () => {
        try {
          if (signal.aborted) throw accessEndedError(signal);
          resolve(await work({ ...wanted, session: { ...wanted.session, signal } }));
        } catch (error) {
          reject(error);
        }
      };
      waiting.set(accountId, [...(waiting.get(accountId) ?? []), start]);
      startNext();
    });
  };
  return { pdf: inTurn(pdf), png: inTurn(png), mp4: inTurn(mp4) };
}
