/**
 * Serialises values for messages between a page and the main process. It supports values that JSON drops: byte arrays, undefined, dates and
 * non-finite numbers. Works in pages and in Node.
 */
const TAG = "\u0000velmo";

export function encode(value: unknown): string {
  return JSON.stringify(pack(value)) ?? "null";
}

export function decode(text: string): unknown {
  return unpack(JSON.parse(text));
}

function pack(value: unknown): unknown {
  if (value === undefined) return { [TAG]: "undefined" };
  if (typeof value === "number" && !Number.isFinite(value)) return { [TAG]: "number", value: String(value) };
  if (typeof value === "bigint") return { [TAG]: "bigint", value: String(value) };
  if (typeof value === "function" || typeof value === "symbol") throw new Error("An object could not be cloned.");
  if (value === null || typeof value !== "object") return value;
  if (value instanceof Date) return { [TAG]: "date", value: value.getTime() };
  if (value instanceof ArrayBuffer) return { [TAG]: "buffer", value: toBase64(new Uint8Array(value)) };
  if (ArrayBuffer.isView(value)) {
    return { [TAG]: "bytes", value: toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
  }
  if (value instanceof Error) return { [TAG]: "error", value: value.message };
  if (Array.isArray(value)) return value.map(pack);
  if (value instanceof Map) return { [TAG]: "map", value: [...value].map(pack) };
  if (value instanceof Set) return { [TAG]: "set", value: [...value].map(pack) };
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pack(item)]));
}

// biome-ignore lint/suspicious/noExplicitAny: the shape is what pack wrote
function unpack(value: any): unknown {
  if (value === null || typeof value !== "object") return value;
  if (Array.isArray(value)) return value.map(unpack);
  switch (value[TAG]) {
    case undefined:
      return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, unpack(item)]));
    case "undefined":
      return undefined;
    case "number":
      return Number(value.value);
    case "bigint":
      return BigInt(value.value);
    case "date":
      return new Date(value.value);
    case "bytes":
      return fromBase64(value.value);
    case "buffer":
      return fromBase64(value.value).buffer;
    case "error":
      return new Error(value.value);
    case "map":
      return new Map(value.value.map(unpack));
    default:
      return new Set(value.value.map(unpack));
  }
}

/** Maximum size in bytes of a byte array from a page. Larger ones could crash the page, with the loss of its unsaved data. */
const MAX_FROM_PAGE = 128 * 1024 * 1024;

function toBase64(bytes: Uint8Array): string {
  if (typeof Buffer !== "undefined") return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
  if (bytes.length > MAX_FROM_PAGE) throw new Error("Files of more than 128 MB can't be saved here yet.");
  let text = "";
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function fromBase64(text: string): Uint8Array {
  if (typeof Buffer !== "undefined") return new Uint8Array(Buffer.from(text, "base64"));
  return Uint8Array.from(atob(text), (char) => char.charCodeAt(0));
}
