// Main module of an app's process, which wraps the app's code. Methods that begin with "velmo:" are called only by host.js.

import { DurableObject, RpcTarget } from "cloudflare:workers";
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

/** Size in characters above which a result is sent as text in pieces of this size. */
const LARGE = 1_000_000;
/** Maximum size of a result in characters. Larger ones may not fit into the app's memory as text. */
const MAX_RESULT = 32 * 1024 * 1024;

/** Estimated characters of each value beside its own text: quotes, commas and names. */
const EACH_VALUE = 6;

/** Estimates the size of a result in characters. Stops above the maximum, because a result may contain itself. */
function sizeOf(result) {
  let size = 0;
  for (const parts = [result]; parts.length && size <= MAX_RESULT; size += EACH_VALUE) {
    const part = parts.pop();
    if (typeof part === "string") size += part.length;
    else if (ArrayBuffer.isView(part) || part instanceof ArrayBuffer) size += part.byteLength;
    else if (typeof part === "object" && part !== null) for (const value of Object.values(part)) parts.push(value);
  }
  return size;
}
function* slicesOf(text) {
  for (let at = 0; at < text.length; at += LARGE) yield text.slice(at, at + LARGE);
}
/** Serializes a value in short texts. As a whole, a large one would take several times its memory. */
function* textsOf(value, serialize) {
  if (sizeOf(value) <= LARGE) yield serialize(value);
  else if (typeof value === "string") {
    yield '"';
    for (const slice of slicesOf(value)) yield JSON.stringify(slice).slice(1, -1);
    yield '"';
  } else if (Array.isArray(value)) {
    for (let at = 0; at < value.length; at++) {
      // The RPC library wraps each list in another one, to distinguish it from its own expressions.
      yield at ? "," : "[[";
      yield* textsOf(value[at], serialize);
    }
    yield "]]";
  } else if (Object.getPrototypeOf(value) === Object.prototype) {
    let before = "{";
    for (const [name, part] of Object.entries(value)) {
      yield `${before}${JSON.stringify(name)}:`;
      yield* textsOf(part, serialize);
      before = ",";
    }
    yield "}";
  } else yield* slicesOf(serialize(value));
}
/** Returns the value as text in pieces, or null if it contains functions or other objects that can only be sent as they are. */
async function piecesOf(value) {
  // Loaded only when needed, because it would delay the app's first call.
  const { serialize } = await import("./velmo-capnweb.js");
  const pieces = [];
  let piece = [];
  let length = 0;
  try {
    for (const text of textsOf(value, serialize)) {
      piece.push(text);
      length += text.length;
      if (length < LARGE) continue;
      pieces.push(piece.join(""));
      piece = [];
      length = 0;
    }
    return [...pieces, piece.join("")];
  } catch {
    return null;
  }
}

/** Number of large results that the server is reading. */
let reading = 0;
/** Calls that wait for their turn. */
const waiting = [];
const startNext = () => reading || waiting.shift()?.();
/** The text of a large result. The server reads it in pieces, the last of which is empty, and then releases this object. */
class Pieces extends RpcTarget {
  #pieces;
  constructor(pieces) {
    super();
    this.#pieces = pieces;
    reading++;
  }
  next() {
    return this.#pieces.shift() ?? "";
  }
  [Symbol.dispose]() {
    reading--;
    startNext();
  }
}

/** Our own methods, which aren't part of the app. */
const OURS = { "velmo:starts": 0, "velmo:call": 0, "velmo:callInPieces": 0 };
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
  /**
   * Like `velmo:call`, but returns a large result in pieces. The runtime refuses single messages above 32 MB, in which all letters of a text
   * take two bytes if it contains one emoji or typographic apostrophe. While the server reads a large result, new calls wait: if many
   * windows open at once, their results wouldn't fit into the memory together.
   */
  async "velmo:callInPieces"(...call) {
    if (reading || waiting.length) await new Promise((start) => waiting.push(start));
    // Don't wait for the end of a slow call: start the next one now, unless this call returns a large result at once.
    if (waiting.length) setTimeout(startNext);
    const value = await this["velmo:call"](...call);
    const size = sizeOf(value);
    if (size > MAX_RESULT) throw new Error("That is too much for one call: an app returns at most 30 MB at once.");
    const pieces = size > LARGE ? await piecesOf(value) : null;
    return pieces ? { "velmo:pieces": new Pieces(pieces) } : value;
  }
}
