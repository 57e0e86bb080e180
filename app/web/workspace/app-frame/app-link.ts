import { type RpcStub, RpcTarget } from "capnweb";
import type { BrimloConnection } from "../../../../server-api/index.ts";
import { IDEMPOTENT_CALL } from "../../../common/idempotent-calls.ts";
import { errorMessageOr, isConnectionError } from "../../foundation/errors.ts";

type AppObject = RpcStub<BrimloConnection>;
export type Call = {
  name: string;
  values: unknown[];
  /** Idempotency key: with it, the call can be repeated, and the server runs it only once. */
  key?: string;
};

const MAX_REPEATS = 5;

export const send = (app: AppObject, { name, values, key }: Call): Promise<unknown> =>
  key ? app[IDEMPOTENT_CALL]!(key, name, ...values) : app[name]!(...values);

/**
 * Connects a running app page to its object on the server. The object changes after a reconnect or when a chat changes the app, but the
 * page doesn't notice. Calls in between wait without a timeout: an app whose first call failed would show an empty list, and might save it.
 */
export class AppLink {
  /** Called for each call that the app's object rejected. */
  onFailure: ((name: string, error: unknown) => void) | null = null;
  /** Called when the app's object has processed a call with arguments. */
  onGiven: (() => void) | null = null;

  /** Calls with arguments that the app hasn't processed yet, in order. */
  readonly open = new Set<Call>();
  /** Whether the app is still processing typed input. Calls with numbers only ask for changes since a revision. */
  get isSaving() {
    return [...this.open].some(({ values }) => values.some((value) => typeof value !== "number"));
  }
  /** The page is closing. Calls that fail now stay in `open`, because nothing else has their data. */
  isLeft = false;
  /** Whether the last call with arguments succeeded. */
  hasTaken = true;
  /** The object that the page gets. Each method call is forwarded to the current app object. */
  readonly door: RpcTarget;
  #connection = Promise.withResolvers<AppObject>();
  #current: AppObject | null = null;
  #attempt = 0;
  #knowsKeys: boolean;

  /** `knowsKeys`: the server supports idempotency keys. */
  constructor(knowsKeys = false) {
    this.#knowsKeys = knowsKeys;
    this.#connection.promise.catch(() => {});
    this.door = new Proxy(new RpcTarget(), {
      get: (target, name) =>
        typeof name === "symbol" || name in target
          ? Reflect.get(target, name)
          : (...values: unknown[]) => this.#call(name, values),
    });
  }

  async #call(name: string, values: unknown[]) {
    const call: Call = { name, values, ...(this.#knowsKeys && { key: crypto.randomUUID() }) };
    if (values.length) this.open.add(call);
    try {
      const answer = await this.#send(call);
      this.open.delete(call);
      if (values.length) {
        this.hasTaken = true;
        this.onGiven?.();
      }
      return answer;
    } catch (error) {
      if (values.length) this.hasTaken = false;
      if (!this.isLeft) this.open.delete(call);
      this.onFailure?.(name, error);
      // The app may show this message to the person.
      throw isConnectionError(error) ? new Error(errorMessageOr(error, "")) : error;
    }
  }

  /** Retries after a lost connection if the call has an idempotency key, because it is unknown whether the call arrived. */
  async #send(call: Call) {
    for (let left = call.key ? MAX_REPEATS : 0; ; left--) {
      const connection = this.#current ?? (await this.#connection.promise);
      try {
        return await send(connection, call);
      } catch (error) {
        if (!left || this.#current === connection || !isConnectionError(error)) throw error;
      }
    }
  }

  /** Connects to a new app object. Rejects if the server refuses. On a lost session, calls wait for the next `lead`. */
  async lead(connect: () => unknown): Promise<void> {
    const attempt = ++this.#attempt;
    // Running calls finish on the old object. New calls wait for the new one.
    const before = this.#current;
    this.#current = null;
    if (before) this.#wait();
    try {
      const connection = (await connect()) as AppObject;
      if (attempt !== this.#attempt) return connection[Symbol.dispose]();
      this.#current = connection;
      this.#connection.resolve(connection);
      connection.onRpcBroken(() => {
        if (this.#current !== connection) return;
        // The session was lost. The workspace page reconnects and provides the new app object.
        this.#current = null;
        this.#wait();
      });
    } catch (error) {
      if (attempt !== this.#attempt || isConnectionError(error)) return;
      this.#giveUp(error);
      throw error;
    } finally {
      before?.[Symbol.dispose]();
    }
  }

  #wait() {
    this.#connection = Promise.withResolvers();
    this.#connection.promise.catch(() => {});
  }
  /** Rejects the waiting calls. Later calls wait again. */
  #giveUp(error: unknown) {
    this.#connection.reject(error);
    this.#wait();
  }

  close(reason: string) {
    this.#attempt++;
    this.#giveUp(new Error(reason));
    this.#current?.[Symbol.dispose]();
    this.#current = null;
  }
}
