import { RpcPromise, RpcStub, RpcTarget } from "capnweb";
import { isMissingMethodError } from "../foundation/errors.ts";

export type Limits = {
  /** Maximum number of calls that run in parallel. */
  maxConcurrency: number;
  /** Maximum number of calls started within any 60 seconds. */
  maxCallsPerMinute: number;
  /** Maximum number of calls that are queued or running. Further calls are rejected. */
  maxPendingCalls: number;
  /** Above `maxCallsPerMinute`, calls are rejected ("reject") or delayed ("throttle"). */
  onRateLimit: "reject" | "throttle";
  /** Prefix of all error messages. */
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
 * Wraps an RPC object for a sandboxed frame with a rate limit. Calls run in order. Objects that the calls return are wrapped, too, and
 * share the limits. `close` rejects all queued calls.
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
      // Security check: capnweb's own members, such as `dup`, would return the object without limits.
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
      // Always run asynchronously, never within the caller's stack.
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

  /** Wraps all RPC objects in the value. */
  function limited(value: unknown): unknown {
    if (value instanceof RpcStub) return wrap(value as RpcStub<RpcTarget>, new Answered(value));
    if (Array.isArray(value)) return value.map(limited);
    if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value;
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, limited(part)]));
  }
  /** Proxy that treats every property name as a method of `target`. Symbols and `then` are read from `own`. */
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

/** Target for an object that a call has returned. When the frame disposes of it, the server's object is disposed of, too. */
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
