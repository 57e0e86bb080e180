import { isConnectionError } from "../errors.ts";
import type { AccountStub } from "./rpc-session.ts";
import { signedInAccount } from "./token-store.ts";

/**
 * Maximum number of retries. A call that fails this often probably causes the disconnects itself: the server disconnects clients that send
 * too much at once.
 */
const MAX_REPEATS = 10;
/** Time in ms after which a message or a similar request isn't sent any more: the person may have changed their mind. */
export const MAX_WAIT_MS = 60 * 60_000;

let newest: AccountStub | null = null;
const waiting: (() => void)[] = [];

/** Sets the current session and retries the waiting calls. Null while there is no session. */
export function setSession(api: AccountStub | null) {
  newest = api;
  for (const goOn of waiting.splice(0)) goOn();
}

/**
 * Retries the call on the next session after a lost connection, up to 10 times, even if the page that started it is closed. Only for
 * idempotent calls. Rejects if the person signs out, and if the next session opens more than `maxWait` ms after the first try.
 */
export async function callWithRetry<T>(
  call: (api: AccountStub) => PromiseLike<T>,
  maxWait = Number.POSITIVE_INFINITY,
): Promise<T> {
  const caller = signedInAccount();
  const began = Date.now();
  for (let left = MAX_REPEATS; ; left--) {
    const asked = newest;
    try {
      if (asked) return await call(asked);
    } catch (error) {
      if (!left || !isConnectionError(error)) throw error;
    }
    while (newest === asked || !newest) {
      await new Promise<void>((goOn) => waiting.push(goOn));
      if (signedInAccount() !== caller) throw new Error("You signed out before this was done.");
    }
    if (Date.now() - began > maxWait) throw new Error("There was no connection for too long.");
  }
}
