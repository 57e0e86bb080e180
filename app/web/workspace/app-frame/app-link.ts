import { type RpcStub, RpcTarget } from "capnweb";
import type { BrimloConnection } from "../../../../server-api/index.ts";
import { IDEMPOTENT_CALL } from "../../../common/idempotent-calls.ts";
import { errorMessageOr, isConnectionError } from "../../foundation/errors.ts";

type AppObject = RpcStub<BrimloConnection>;
export type Call = {
  name: string;
  values: unknown[];
  /** With it, the call may be sent again: the server has the app do it once. */
  key?: string;
};

const MAX_REPEATS = 5;

export const send = (app: AppObject, { name, values, key }: Call): Promise<unknown> =>
  key ? app[IDEMPOTENT_CALL]!(key, name, ...values) : app[name]!(...values);

/**
 * The way from a running app's page to its object on the server. The object is another one after a reconnect, or when a chat
 * changed the app; the page keeps running and hears nothing of it. A call that it makes meanwhile waits, however slow the line: an
 * app whose first question failed would show an empty list, and might save it.
 */
export class AppLink {
  /** Told of each call that the app's object refused. */
  onFailure: ((name: string, error: unknown) => void) | null = null;
  /** Told when the app's object has taken something from the page. */
  onGiven: (() => void) | null = null;

  /** What the page gave and the app has not taken yet, in its order. */
  readonly open = new Set<Call>();
  /** The page is going: what the app refuses now, nobody else has. */
  isLeft = false;
  /** Whether the app took what the page gave it last. */
  hasTaken = true;
  /** What the page holds: every method name leads to the app's object of that moment. */
  readonly door: RpcTarget;
  #connection = Promise.withResolvers<AppObject>();
  #current: AppObject | null = null;
  #attempt = 0;
  #knowsKeys: boolean;

  /** `knowsKeys` says whether the server does what has a key only once. */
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
      // Apps show people what went wrong.
      throw isConnectionError(error) ? new Error(errorMessageOr(error, "")) : error;
    }
  }

  /** Nobody can know what arrived on a line that broke: what has a key goes over the next one, too. */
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

  /** Leads to this app from now on. Fails when the server refuses; a lost session waits for the next call of this. */
  async lead(connect: () => unknown): Promise<void> {
    const attempt = ++this.#attempt;
    // What was asked before goes on over the old object; what is asked from here on, over the new one.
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
        // The session is down. Whoever opens the workspace again brings the new app object.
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
  /** Calls that wait fail; later ones wait again. */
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
