import { isConnectionError } from "../errors.ts";
import type { AccountStub } from "./rpc-session.ts";
import { signedInAccount } from "./token-store.ts";

/** What ends so many connections is itself at fault: the server cuts off whoever sends too much at once. */
const MAX_REPEATS = 10;

let newest: AccountStub | null = null;
const waiting: (() => void)[] = [];

/** Called by whoever holds the session, each time there is a new one. */
export function setSession(api: AccountStub | null) {
  newest = api;
  for (const goOn of waiting.splice(0)) goOn();
}

/**
 * Makes a call that outlasts the connection, and the page that asked for it: when the connection was lost meanwhile, it is made again
 * over the next one. For calls that may run twice, and hold what nobody should have to say again.
 */
export async function callWithRetry<T>(call: (api: AccountStub) => PromiseLike<T>): Promise<T> {
  const caller = signedInAccount();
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
  }
}
