import { RpcTarget } from "capnweb";
import { PublicError } from "./public-error.ts";

/** What the texts and lists of one call come to at most, where its method doesn't take long ones. */
const MAX_SAID = 20_000;

function lengthOf(said: unknown): number {
  if (typeof said === "string") return said.length;
  if (Array.isArray(said)) return said.reduce((sum, item) => sum + 1 + lengthOf(item), 0);
  const isRecord = said !== null && typeof said === "object" && Object.getPrototypeOf(said) === Object.prototype;
  return isRecord ? lengthOf(Object.entries(said)) : 0;
}

const bounded = new WeakSet<object>();

/** An object whose methods pages call. What they say is no longer than this server can work through at once, before any rule looks at it. */
export class PageTarget extends RpcTarget {
  /** The methods that take long texts, and look at their length themselves. */
  static readonly takesLongTexts: readonly string[] = [];

  constructor() {
    super();
    const { prototype, takesLongTexts } = new.target;
    if (bounded.has(prototype)) return;
    bounded.add(prototype);
    for (const [name, { value: method }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (name === "constructor" || typeof method !== "function" || takesLongTexts.includes(name)) continue;
      // Whoever takes nothing hears nothing of it.
      if (method.length === 0) continue;
      const value = function (this: unknown, ...said: unknown[]) {
        if (lengthOf(said) > MAX_SAID) throw new PublicError("That text is too long.");
        return method.apply(this, said);
      };
      Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
    }
  }
}
