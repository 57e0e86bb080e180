import { RpcTarget } from "capnweb";
import { IDEMPOTENT_CALL } from "../../app/common/idempotent-calls.ts";
import type { BrimloConnection } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Branch, Doer } from "./app-data.ts";
import type { IdempotencyCache } from "./idempotency-cache.ts";
import { accessEndedError, createRevocableStub } from "./revocable.ts";
import type { Caller, RunningApps } from "./running-apps.ts";

export type AppAccess = {
  keep: RunningApps["keep"];
  /**
   * Calls a method of the app. `over` is called at the end with whether the app may have changed something: its data, or an external
   * service.
   */
  call: (
    branch: Branch,
    name: string,
    values: unknown[],
    doer: Doer,
    caller: Caller,
    pageVersion?: string,
    over?: (isDone: boolean) => void,
  ) => Promise<unknown>;
  /** Undefined for apps that detect repeated calls themselves. */
  once: IdempotencyCache | undefined;
};

/** Time in ms after a page has opened during which its calls aren't attributed to the person: nobody clicks that fast. */
const OPENING_MS = 1_000;

/** An RPC object with the methods of the app, whichever process runs it now. Stops working when `ended` aborts. */
export function createAppProxy(
  lending: AppAccess,
  branch: Branch,
  branchNow: () => Promise<Branch>,
  ended: AbortSignal,
  caller: Caller,
  pageVersion?: string,
): BrimloConnection {
  let release = lending.keep(branch);
  let isReleased = false;
  /**
   * Until this time, calls without arguments count as the app's own: the page loads its content, and data that the app stores on that
   * occasion (samples, a date) wasn't entered by a person.
   */
  let opensUntil = Date.now() + OPENING_MS;
  let isAnswered = false;
  class App extends RpcTarget {
    async call(name: string, values: unknown[], key?: string): Promise<{ value?: unknown; refusal?: Error }> {
      const doer = !values.length && Date.now() < opensUntil ? "app" : "person";
      try {
        const ask = (over?: (isDone: boolean) => void) => lending.call(branch, name, values, doer, caller, pageVersion, over);
        const value = await (key && lending.once ? lending.once(key, ask) : ask());
        // Starting the app may have taken longer than that.
        if (doer === "app" && !isAnswered) opensUntil = Date.now() + OPENING_MS;
        isAnswered = true;
        return { value };
      } catch (error) {
        // Return the error as a value. The RPC layer would replace a thrown error with a general message.
        if (error instanceof PublicError) return { refusal: error };
        throw error;
      }
    }
  }
  const app = createRevocableStub(ended, new App());
  async function call(name: string, values: unknown[], key?: string) {
    if (ended.aborted) throw accessEndedError(ended);
    const now = await branchNow();
    if (now.chatId !== branch.chatId && !isReleased) {
      release();
      release = lending.keep(now);
    }
    branch = now;
    const { value, refusal } = await app.call(name, values, key);
    if (refusal) throw Object.assign(new PublicError(refusal.message), { name: refusal.name });
    return value;
  }
  const forward = (name: string, values: unknown[]) => {
    const [key, method, ...given] = values;
    return name === IDEMPOTENT_CALL ? call(String(method), given, String(key)) : call(name, values);
  };
  return callable(forward, () => {
    isReleased = true;
    release();
  });
}

/** An RPC object that forwards all method calls. */
export function callable(call: (name: string, values: unknown[]) => unknown, release: () => void): BrimloConnection {
  class Connection extends RpcTarget {
    [Symbol.dispose]() {
      release();
    }
  }
  return new Proxy(new Connection(), {
    get(target, name) {
      // With a `then` method, `await` would treat the object as a promise.
      if (typeof name === "symbol" || name === "then" || name in target) return Reflect.get(target, name, target);
      return (...values: unknown[]) => call(name, values);
    },
  }) as unknown as BrimloConnection;
}
