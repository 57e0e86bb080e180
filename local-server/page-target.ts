import { RpcTarget } from "capnweb";
import { PublicError } from "./public-error.ts";

/** Maximum length of all strings, lists and bytes in one call's arguments, without the argument in `takesLongTexts`. */
const MAX_ARGUMENTS_LENGTH = 20_000;

function lengthOf(said: unknown): number {
  if (typeof said === "string") return said.length;
  if (Array.isArray(said)) return said.reduce((sum, item) => sum + 1 + lengthOf(item), 0);
  if (ArrayBuffer.isView(said)) return said.byteLength;
  // Stubs are functions. Streams are limited by the method that reads them.
  if (typeof said !== "object" || said === null || said instanceof Date || said instanceof ReadableStream)
    return typeof said === "bigint" ? Number.POSITIVE_INFINITY : 0;
  // No method takes other objects of the RPC library, such as errors and URLs, which can contain long texts.
  return Object.getPrototypeOf(said) === Object.prototype ? lengthOf(Object.entries(said)) : Number.POSITIVE_INFINITY;
}

const bounded = new WeakSet<object>();

/** Base class of the RPC objects that pages call. Rejects arguments that are too long before a method processes them. */
export class PageTarget extends RpcTarget {
  /** Methods that accept a long text, a file or code, with the position of this argument. They limit its length themselves. */
  static readonly takesLongTexts: Readonly<Record<string, number>> = {};

  constructor() {
    super();
    const { prototype, takesLongTexts } = new.target;
    if (bounded.has(prototype)) return;
    bounded.add(prototype);
    for (const [name, { value: method }] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
      if (name === "constructor" || typeof method !== "function") continue;
      // A method without parameters ignores its arguments.
      if (method.length === 0) continue;
      const long = Object.hasOwn(takesLongTexts, name) ? takesLongTexts[name] : undefined;
      const value = function (this: unknown, ...said: unknown[]) {
        if (lengthOf(said.filter((_, position) => position !== long)) > MAX_ARGUMENTS_LENGTH)
          throw new PublicError("That text is too long.");
        return method.apply(this, said);
      };
      Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
    }
  }
}
