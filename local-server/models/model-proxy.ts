/*
 * Turns an HTTP request into a call of the given `Ai` and sends the outcome back. A successful
 * completion is piped through piece by piece, while a provider's error is collected whole, counted
 * toward the request's memory, and reduced to one message. An abort signal ties the provider call
 * to the life of the response.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { sendJson } from "../../app/common/loopback-server.ts";
import { readJsonBody } from "../json-parts.ts";
import { measureStream } from "../memory-quota.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import { type Ai, failureText } from "./ai.ts";

const MAX_BODY_BYTES = 50 * 1024 * 1024;
const fail = (response: ServerResponse, status: number, message: string) => sendJson(response, status, { error: { message } });

/** Serves `models` and `chat/completions` for the programs on a person's computer. Streams the response. */
export async function answerModelCall(
  ai: Ai,
  accountId: string,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
) {
  if (request.method === "GET" && path === "models") {
    return sendJson(response, 200, { data: ai.modelsOf(accountId).map(({ id, name }) => ({ id, name })) });
  }
  if (request.method !== "POST" || path !== "chat/completions") return fail(response, 404, "No model answers at this address.");
  const asked = await readJsonBody(request, MAX_BODY_BYTES);
  // Status 403, because clients retry after a 5xx error, which would never succeed here.
  if (ai.off) return fail(response, 403, ai.off);
  const gone = new AbortController();
  // `complete` has no timeout, so this is what ends a call that still waits for tokens or for the
  // provider after the client has left.
  response.once("close", () => gone.abort());
  try {
    const answer = await ai.complete(accountId, asked, gone.signal);
    const status = answer.statusCode ?? 502;
    // A 401 would suggest to the calling program that its own credentials are wrong, though the
    // provider refused the key used upstream.
    if (status >= 400)
      return fail(response, status === 401 ? 403 : status, failureText(status, await text(measureStream(request, answer))));
    response.writeHead(status, {
      "content-type": answer.headers["content-type"] ?? "application/json",
      "cache-control": "no-store",
    });
    // Node.js would otherwise hold the headers back until the first piece of the body, which a
    // thinking model may delay.
    response.flushHeaders();
    await pipeline(answer, response);
  } catch (error) {
    if (gone.signal.aborted) return;
    // The status can't change once the headers are out. Cutting the connection keeps a broken
    // answer from looking complete.
    if (response.headersSent) response.destroy();
    else if (error instanceof PublicError) fail(response, error instanceof UsageLimit ? 402 : 502, error.message);
    else throw error;
  }
}
