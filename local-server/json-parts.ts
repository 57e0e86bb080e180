import type { IncomingMessage } from "node:http";
import { isRecord } from "../app/common/is-record.ts";
import { readBody } from "../app/common/loopback-server.ts";
import { ApiFailure } from "./api/api-failure.ts";
import { addMemory, isLong, takeNextTurn, takeTurn } from "./memory-quota.ts";

/** Maximum strings, arrays and records in one JSON text. Parsing more would block the event loop for all other clients. */
export const MAX_PARTS = 1_000_000;

/** Estimated memory in bytes of each string, array and record of a parsed text, in addition to the text's length. */
export const EACH_PART = 100;

/** Number of characters after which `indexOf` finds the end of a string faster than a loop. */
const LONG = 16;
const [QUOTE, BACKSLASH, LIST, RECORD, COMMA] = Buffer.from('"\\[{,');

/** Counts the strings, arrays and records in a JSON text without parsing it. Stops counting above the maximum. */
export function countJsonParts(text: string, max = MAX_PARTS): number {
  let parts = 0;
  let isText = false;
  let start = 0;
  for (let at = 0; at < text.length && parts <= max; at++) {
    if (isText && at - start > LONG) {
      start = text.indexOf('"', at);
      if (start < 0) break;
      // Go back to the backslashes before the quote, which may escape it.
      const from = at;
      for (at = start; at > from && text.charCodeAt(at - 1) === BACKSLASH; ) at--;
    }
    const letter = text.charCodeAt(at);
    if (isText) {
      if (letter === BACKSLASH) at++;
      else if (letter === QUOTE) isText = false;
    } else if (letter === QUOTE || letter === LIST || letter === RECORD || letter === COMMA) {
      isText = letter === QUOTE;
      start = at;
      parts++;
    }
  }
  return parts;
}

/** Parses JSON from an untrusted source. Throws if the text is invalid or has too many parts. */
export function parseUntrustedJson(text: string) {
  if (countJsonParts(text) > MAX_PARTS) throw new Error("too many parts");
  return JSON.parse(text);
}

/**
 * Reads the body of an HTTP request, which must be a JSON record. Requests take turns with the messages of RPC clients. Throws an `ApiFailure`
 * if the body is invalid or longer than `maxBytes`, or if the client has disconnected.
 */
export async function readJsonBody(request: IncomingMessage, maxBytes: number): Promise<Record<string, unknown>> {
  const tooLarge = new ApiFailure(413, "The request is too large.");
  async function wait(turn: (client: IncomingMessage) => Promise<void>) {
    await turn(request);
    // Nobody reads this error.
    if (request.socket.destroyed) throw new ApiFailure(400, "The client has disconnected.");
  }
  const body = await readBody(request, maxBytes);
  if (!body) throw tooLarge;
  await wait(takeTurn);
  const text = body.toString();
  const parts = countJsonParts(text);
  if (parts > MAX_PARTS) throw tooLarge;
  addMemory(request, parts * EACH_PART);
  if (isLong(text)) await wait(takeNextTurn);
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    // Throws below.
  }
  if (isLong(text)) await wait(takeNextTurn);
  if (isRecord(value)) return value;
  throw new ApiFailure(400, "The request’s body is not a JSON object.");
}
