import { RpcTarget } from "capnweb";
import { PublicError } from "./public-error.ts";

/** Maximum length of all strings and lists in one call's arguments, for methods that aren't in `takesLongTexts`. */
const MAX_ARGUMENTS_LENGTH = 20_000;

function lengthOf(said: unknown): number {
  if (typeof said === "string") return said.length;
  if (Array.isArray(said)) return said.reduce((sum, item) => sum + 1 + lengthOf(item), 0);
  const isRecord = said !== null && typeof said === "object" && Object.getPrototypeOf(said) === Object.prototype;
  return isRecord ? lengthOf(Object.entries(said)) : 0;
}

const bounded = new WeakSet<object>();

/** Base class of the RPC objects that pages call. Rejects arguments that are too long before a method processes them. */
export class PageTarget extends RpcTarget {
  /** Names of the methods that accept long texts and check their length themselves. */
  static readonly takesLongTexts: readonly string[] = [];

  constructor() {
    super();
    const { prototype, takesLongTexts } = new.target;
    if (bounded.has(prototype)) return;
    bounded.add(prototype);
    for (const [name, { value: method }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (name === "constructor" || typeof method !== "function" || takesLongTexts.includes(name)) continue;
      // A method without parameters ignores its arguments.
      if (method.length === 0) continue;
      const value = function (this: unknown, ...said: unknown[]) {
        if (lengthOf(said) > MAX_ARGUMENTS_LENGTH) throw new PublicError("That text is too long.");
        return method.apply(this, said);
      };
      Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
    }
  }
}
