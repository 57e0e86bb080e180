// Stands around the code of an app, as its main module. The host alone calls what begins with "velmo:".

import { DurableObject } from "cloudflare:workers";
import * as app from "./server.js";
import names from "./velmo-connections.js";

export * from "./server.js";

// A promise that nobody waits for would fail without a word.
addEventListener("unhandledrejection", ({ reason }) => console.error(reason?.stack ?? String(reason)));
if (typeof app.Brimlo !== "function") throw new TypeError("server.js exports no class “Brimlo”.");

/** A connection as the app's `env` has it, with whatever methods it is asked for. */
const lend = (name, connections) => {
  const get = (_, method) =>
    typeof method === "symbol" || method === "then" ? undefined : (input) => connections.call(name, method, input ?? {});
  return new Proxy({}, { get });
};

/** These aren't the app's methods. */
const OURS = { "velmo:starts": 0, "velmo:call": 0 };
export class Brimlo extends app.Brimlo {
  constructor(ctx, { connections }) {
    super(ctx, Object.fromEntries(names.map((name) => [name, lend(name, connections)])));
  }
  "velmo:starts"() {}
  /** Calls a method that the app's own code has. The name comes from outside. */
  async "velmo:call"(name, values, isVisitor) {
    const isForeign = [DurableObject.prototype, OURS].some((base) => name in base);
    if (isForeign || Object.hasOwn(this, name) || typeof this[name] !== "function")
      throw new TypeError(`The app’s server has no method “${name}”.`);
    // Pages ask to find out who visits them. Without a trace it isn't logged as a fault of the app.
    if (isVisitor && app.Brimlo.forMembers?.includes(name))
      throw Object.assign(new Error("This is only for the people who run this site."), { stack: "" });
    try {
      return await this[name](...values);
    } catch (error) {
      // What the app tells people, such as that a table is taken, is no fault of its code either. The storage's failures are.
      if (error?.constructor === Error && !error.message.includes("SQLITE_")) error.stack = "";
      throw error;
    }
  }
}
