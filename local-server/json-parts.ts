import type { IncomingMessage } from "node:http";
import { isRecord } from "../app/common/is-record.ts";
import { readBody } from "../app/common/loopback-server.ts";
import { ApiFailure } from "./api/api-failure.ts";

/** Maximum strings, arrays and records in one JSON text. Parsing more would block the event loop for all other clients. */
export const MAX_PARTS = 1_000_000;

/** Number of bytes after which `indexOf` finds the end of a string faster than a loop. */
const LONG = 100;

/** Counts the strings, arrays and records in a JSON text without parsing it. */
export function countJsonParts(text: Buffer): number {
  const [quote, backslash, list, record, comma] = Buffer.from('"\\[{,');
  let parts = 0;
  let isText = false;
  let start = 0;
  for (let at = 0; at < text.length; at++) {
    if (isText && at - start > LONG) {
      start = text.indexOf(quote!, at);
      if (start < 0) break;
      // Go back to the backslashes before the quote, which may escape it.
      const from = at;
      for (at = start; at > from && text[at - 1] === backslash; ) at--;
    }
    const byte = text[at];
    if (isText) {
      if (byte === backslash) at++;
      else if (byte === quote) isText = false;
    } else if (byte === quote || byte === list || byte === record || byte === comma) {
      isText = byte === quote;
      start = at;
      parts++;
    }
  }
  return parts;
}

/** Whether the text must not be parsed. Doesn't count the parts of a short text. */
export const hasTooManyParts = (text: Buffer) => text.length > MAX_PARTS && countJsonParts(text) > MAX_PARTS;

/** Reads the body of an HTTP request, which must be a JSON record. Throws an `ApiFailure` if it is invalid or longer than `maxBytes`. */
export async function readJsonBody(request: IncomingMessage, maxBytes: number): Promise<Record<string, unknown>> {
  const body = await readBody(request, maxBytes);
  if (!body || hasTooManyParts(body)) throw new ApiFailure(413, "The request is too large.");
  try {
    const value = JSON.parse(body.toString("utf8"));
    if (isRecord(value)) return value;
  } catch {
    // Throws below.
  }
  throw new ApiFailure(400, "The request’s body is not a JSON object.");
}
