import { RpcTarget } from "capnweb";
import { IDEMPOTENT_CALL } from "../../app/common/idempotent-calls.ts";
import type { BrimloConnection } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Branch, Doer } from "./app-data.ts";
import type { IdempotencyCache } from "./idempotency-cache.ts";
import { lendUntil, whyEnded } from "./revocable.ts";
import type { Caller, RunningApps } from "./running-apps.ts";

export type Lending = {
  keep: RunningApps["keep"];
  /** `over` hears at its end whether the app may have done something by it: stored it, or had a connection send it. */
  call: (
    branch: Branch,
    name: string,
    values: unknown[],
    doer: Doer,
    caller: Caller,
    pageVersion?: string,
    over?: (isDone: boolean) => void,
  ) => Promise<unknown>;
  /** Left out for apps that themselves take a thing once. */
  once: IdempotencyCache | undefined;
};

/** Nobody presses anything so soon after a page has come. */
const OPENING_MS = 1_000;

/** An object whose methods are those of the app, whichever process runs it at the moment. Nothing of it outlives the signal. */
export function createAppProxy(
  lending: Lending,
  branch: Branch,
  branchNow: () => Promise<Branch>,
  ended: AbortSignal,
  caller: Caller,
  pageVersion?: string,
  hear?: (answer: Promise<unknown>) => void,
): BrimloConnection {
  let release = lending.keep(branch);
  let isReleased = false;
  /** Until then the page asks by itself, to have something to show: what the app stores by that, samples or a date, nobody entered. */
  let opensUntil = Date.now() + OPENING_MS;
  let isAnswered = false;
  class App extends RpcTarget {
    async call(name: string, values: unknown[], key?: string): Promise<{ value?: unknown; refusal?: Error }> {
      const doer = !values.length && Date.now() < opensUntil ? "app" : "person";
      try {
        const ask = (over?: (isDone: boolean) => void) => lending.call(branch, name, values, doer, caller, pageVersion, over);
        const value = await (key && lending.once ? lending.once(key, ask) : ask());
        // The app may have had to start first.
        if (doer === "app" && !isAnswered) opensUntil = Date.now() + OPENING_MS;
        isAnswered = true;
        return { value };
      } catch (error) {
        // As an answer, since a failure would arrive as one that is not for the person.
        if (error instanceof PublicError) return { refusal: error };
        throw error;
      }
    }
  }
  const app = lendUntil(ended, new App());
  async function call(name: string, values: unknown[], key?: string) {
    if (ended.aborted) throw whyEnded(ended);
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
  const heard = (name: string, values: unknown[]) => {
    const [key, method, ...given] = values;
    const answer = name === IDEMPOTENT_CALL ? call(String(method), given, String(key)) : call(name, values);
    hear?.(answer);
    return answer;
  };
  return callable(heard, () => {
    isReleased = true;
    release();
  });
}

/** An object that passes every method on. */
export function callable(call: (name: string, values: unknown[]) => unknown, release: () => void): BrimloConnection {
  class Connection extends RpcTarget {
    [Symbol.dispose]() {
      release();
    }
  }
  return new Proxy(new Connection(), {
    get(target, name) {
      // With a `then`, the object would be taken for a promise.
      if (typeof name === "symbol" || name === "then" || name in target) return Reflect.get(target, name, target);
      return (...values: unknown[]) => call(name, values);
    },
  }) as unknown as BrimloConnection;
}
