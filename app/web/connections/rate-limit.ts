import { RpcPromise, RpcStub, RpcTarget } from "capnweb";
import { isMissingMethodError } from "../foundation/errors.ts";

export type Limits = {
  /** Calls that run at once. */
  maxConcurrency: number;
  /** Calls that begin within any 60 seconds. */
  maxCallsPerMinute: number;
  /** Calls that wait or run. */
  maxPendingCalls: number;
  /** Whether a call over the minute's limit fails, or waits for its turn. */
  onRateLimit: "reject" | "throttle";
  /** Begins every message. */
  label: string;
};
type Methods = Record<string, (...values: unknown[]) => PromiseLike<unknown>>;
type Call = {
  target: RpcStub<RpcTarget>;
  method: string;
  values: unknown[];
  resolve: (result: unknown) => void;
  reject: (reason: Error) => void;
};

const MINUTE = 60_000;

/**
 * The one thing that a sandboxed frame gets of the server: calls reach the object in their order and under the limits, and so do
 * calls on whatever it answers with. Once closed, nothing of what waited is done.
 */
export function rateLimitCapability(target: RpcStub<RpcTarget>, limits: Limits): { capability: RpcTarget; close: () => void } {
  const { label } = limits;
  const queue: Call[] = [];
  let starts: number[] = [];
  let running = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let closed = false;

  const call = (target: RpcStub<RpcTarget>, method: string, values: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      if (closed) return reject(new Error(`${label} was closed.`));
      if (queue.length + running >= limits.maxPendingCalls) return reject(new Error(`${label} has too many pending requests.`));
      queue.push({ target, method, values, resolve, reject });
      drain();
    });

  function drain() {
    const now = Date.now();
    starts = starts.filter((start) => start >= now - MINUTE);
    while (running < limits.maxConcurrency && queue.length) {
      if (starts.length >= limits.maxCallsPerMinute) {
        if (limits.onRateLimit === "throttle") {
          timer ??= setTimeout(
            () => {
              timer = undefined;
              drain();
            },
            Math.max(0, starts[0]! + MINUTE - now) + 1,
          );
          return;
        }
        queue.shift()!.reject(new Error(`${label} made too many requests.`));
        continue;
      }
      const next = queue.shift()!;
      // The session library's own members would hand out the object itself, without limits.
      if (next.method in RpcPromise.prototype) {
        next.reject(new Error(`${label} method is not available: ${next.method}`));
        continue;
      }
      starts.push(now);
      running++;
      void run(next);
    }
  }

  async function run({ target, method, values, resolve, reject }: Call) {
    try {
      // Never inside the caller's own turn.
      await null;
      resolve(limited(await (target as unknown as Methods)[method]!(...values)));
    } catch (error) {
      const missing = isMissingMethodError(error) && (error as Error).message.startsWith(`'${method}'`);
      reject(missing ? new Error(`${label} method is not available: ${method}`) : (error as Error));
    } finally {
      running--;
      drain();
    }
  }

  /** The same value, with limits on the objects in it. */
  function limited(value: unknown): unknown {
    if (value instanceof RpcStub) return wrap(value as RpcStub<RpcTarget>, new Answered(value));
    if (Array.isArray(value)) return value.map(limited);
    if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value;
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, limited(part)]));
  }
  /** Every name is a method of the object; `own` says what is no name of its. */
  const wrap = (target: RpcStub<RpcTarget>, own: RpcTarget): RpcTarget =>
    new Proxy(own, {
      get: (_own, name) =>
        typeof name === "symbol" || name === "then"
          ? Reflect.get(own, name)
          : (...values: unknown[]) => call(target, name, values),
    });

  return {
    capability: wrap(target, new RpcTarget()),
    close() {
      closed = true;
      clearTimeout(timer);
      for (const { reject } of queue.splice(0)) reject(new Error(`${label} was closed.`));
    },
  };
}

/** An object that came with an answer belongs to the frame, and goes when the frame lets go of it. */
class Answered extends RpcTarget {
  #stub: Disposable;
  constructor(stub: Disposable) {
    super();
    this.#stub = stub;
  }
  [Symbol.dispose]() {
    this.#stub[Symbol.dispose]();
  }
}
