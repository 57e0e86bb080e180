// Main module of an app's process, which wraps the app's code. Methods that begin with "velmo:" are called only by host.js.

import { DurableObject } from "cloudflare:workers";
import { AsyncLocalStorage } from "node:async_hooks";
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

/** Maximum length of a value that the workspace can still store in a full app. Apps also store something when they delete entries. */
const SHORT = 1_000;
/** Number of writes after which a call measures the storage again. Measuring takes as long as a short write. */
const WRITES_PER_MEASUREMENT = 20;
/** The storage limit of the current call, with the measured storage. */
const currentCall = new AsyncLocalStorage();
/** Makes calls fail that add data while the storage is full. Reading and deleting still work. */
function limitStorage(storage) {
  const limit = (owner, name, isLong) => {
    const write = owner[name].bind(owner);
    owner[name] = (...given) => {
      const call = currentCall.getStore();
      if (call && (name === "put" || /\b(insert|replace|update|create\b[^(]*\bas)\b/i.test(given[0]))) {
        if (call.writes++ % WRITES_PER_MEASUREMENT === 0) call.size = storage.sql.databaseSize;
        if (call.size >= (isLong(given) ? call.maxBytes : call.maxBytesForShort)) throw new Error(call.message);
      }
      return write(...given);
    };
  };
  limit(storage.sql, "exec", (given) => given.some((value, at) => at > 0 && (value?.length ?? value?.byteLength) > SHORT));
  // The length of a record isn't known.
  limit(storage, "put", () => false);
  limit(storage.kv, "put", () => false);
}

/** Our own methods, which aren't part of the app. */
const OURS = { "velmo:starts": 0, "velmo:call": 0 };
export class Brimlo extends app.Brimlo {
  constructor(ctx, { connections }) {
    limitStorage(ctx.storage);
    super(ctx, Object.fromEntries(names.map((name) => [name, lend(name, connections)])));
  }
  "velmo:starts"() {}
  /** Calls a method defined in the app's code. `name` is untrusted input. `limit` is the app's storage limit. */
  async "velmo:call"(name, values, isVisitor, limit) {
    const isForeign = [DurableObject.prototype, OURS].some((base) => name in base);
    if (isForeign || Object.hasOwn(this, name) || typeof this[name] !== "function")
      throw new TypeError(`The app’s server has no method “${name}”.`);
    // Pages call such methods to check whether the visitor is a member. Without a stack trace, this isn't logged as an error of the app.
    if (isVisitor && app.Brimlo.forMembers?.includes(name))
      throw Object.assign(new Error("This is only for the people who run this site."), { stack: "" });
    try {
      return await currentCall.run({ ...limit, writes: 0 }, () => this[name](...values));
    } catch (error) {
      // An error that the app throws for people, such as "This table is taken", isn't a bug either. Errors of the database are.
      if (error?.constructor === Error && !error.message.includes("SQLITE_")) error.stack = "";
      throw error;
    }
  }
}
