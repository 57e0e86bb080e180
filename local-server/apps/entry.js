// Stands around the code of an app, as its main module. The host puts the KEY before it, and alone calls what begins with "velmo:".

import { DurableObject, RpcStub, RpcTarget } from "cloudflare:workers";
import { AsyncLocalStorage } from "node:async_hooks";
import * as app from "./server.js";
import names from "./velmo-connections.js";

export * from "./server.js";

// A promise that nobody waits for would fail without a word.
addEventListener("unhandledrejection", ({ reason }) => console.error(reason?.stack ?? String(reason)));
if (typeof app.Brimlo !== "function") throw new TypeError("server.js exports no class “Brimlo”.");

/** For which call the app does something: its ticket, and what was asked of connections, until the host has seen the ticket. */
const calls = new AsyncLocalStorage();
/** While the app's object is made. */
const making = { asked: [] };
/** A connection as the app's `env` has it, with whatever methods it is asked for. */
const lend = (name, env) => {
  const get = (_, method) =>
    typeof method === "symbol" || method === "then" ? undefined : (input) => ask(env, name, method, input ?? {});
  return new Proxy({}, { get });
};
function ask(env, ...wish) {
  const call = calls.getStore();
  const { promise: seen, resolve: see } = Promise.withResolvers();
  const answer = env.connections.call(...wish, call?.ticket ?? null, () => see());
  answer.then(see, see);
  call?.asked.push(seen);
  return answer;
}

/** Does what a call asks for. Its ticket counts until it is answered. */
async function answer(ticket, work) {
  const call = { ticket, asked: [] };
  try {
    const value = await calls.run(call, work);
    const lent = [];
    return { value: names.length ? takeOut(value, [], lent) : value, lent };
  } finally {
    await Promise.all([...making.asked, ...call.asked]);
  }
}
/** What an answer lends is called through the host too: it is taken out, and its place noted. */
function takeOut(value, path, lent) {
  const isFunction = typeof value === "function" && !(value instanceof RpcStub);
  if (isFunction || value instanceof RpcTarget) return void lent.push({ path, isFunction, target: new Lent(value) });
  if (Array.isArray(value)) return value.map((item, at) => takeOut(item, [...path, at], lent));
  if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value;
  return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, takeOut(item, [...path, name], lent)]));
}
/** Calls a method that the app's own code has. The name comes from outside. */
function callMethod(target, name, values, foreign) {
  if (foreign.some((base) => name in base) || Object.hasOwn(target, name) || typeof target[name] !== "function")
    throw new TypeError(`The app’s server has no method “${name}”.`);
  return target[name](...values);
}

class Lent extends RpcTarget {
  #target;
  constructor(target) {
    super();
    this.#target = target;
  }
  call(ticket, name, values) {
    const target = this.#target;
    return answer(ticket, () =>
      typeof target === "function" ? target(...values) : callMethod(target, name, values, [RpcTarget.prototype]),
    );
  }
  [Symbol.dispose]() {
    this.#target[Symbol.dispose]?.();
  }
}

/** These aren't the app's methods. */
const OURS = { "velmo:starts": 0, "velmo:call": 0 };
export class Brimlo extends app.Brimlo {
  // biome-ignore lint/correctness/noUnreachableSuper: it is run at once
  constructor(ctx, env) {
    making.ticket = env.ticket;
    calls.run(making, () => super(ctx, Object.fromEntries(names.map((name) => [name, lend(name, env)]))));
  }
  "velmo:starts"() {
    return answer(null, () => {});
  }
  "velmo:call"(key, ticket, name, values) {
    if (key !== KEY) throw new TypeError("Only the host calls the app.");
    return answer(ticket, () => callMethod(this, name, values, [DurableObject.prototype, OURS]));
  }
}
