// Main module of an app's process, which wraps the app's code. Methods that begin with "velmo:" are called only by host.js.

import { DurableObject } from "cloudflare:workers";
import * as app from "./server.js";
import names from "./velmo-connections.js";

export * from "./server.js";

// Without this, unhandled rejections are lost silently.
addEventListener("unhandledrejection", ({ reason }) => console.error(reason?.stack ?? String(reason)));
if (typeof app.Brimlo !== "function") throw new TypeError("server.js exports no class “Brimlo”.");

/** A connection in the app's `env`. Accepts any method name. */
const lend = (name, connections) => {
  const get = (_, method) =>
    typeof method === "symbol" || method === "then" ? undefined : (input) => connections.call(name, method, input ?? {});
  return new Proxy({}, { get });
};

/** Our own methods, which aren't part of the app. */
const OURS = { "velmo:starts": 0, "velmo:call": 0 };
export class Brimlo extends app.Brimlo {
  constructor(ctx, { connections }) {
    super(ctx, Object.fromEntries(names.map((name) => [name, lend(name, connections)])));
  }
  "velmo:starts"() {}
  /** Calls a method defined in the app's code. `name` is untrusted input. */
  async "velmo:call"(name, values, isVisitor) {
    const isForeign = [DurableObject.prototype, OURS].some((base) => name in base);
    if (isForeign || Object.hasOwn(this, name) || typeof this[name] !== "function")
      throw new TypeError(`The app’s server has no method “${name}”.`);
    // Pages call such methods to check whether the visitor is a member. Without a stack trace, this isn't logged as an error of the app.
    if (isVisitor && app.Brimlo.forMembers?.includes(name))
      throw Object.assign(new Error("This is only for the people who run this site."), { stack: "" });
    try {
      return await this[name](...values);
    } catch (error) {
      // An error that the app throws for people, such as "This table is taken", isn't a bug either. Errors of the database are.
      if (error?.constructor === Error && !error.message.includes("SQLITE_")) error.stack = "";
      throw error;
    }
  }
}
