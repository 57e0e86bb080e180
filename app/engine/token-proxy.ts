import { randomBytes } from "node:crypto";
import http, { type IncomingMessage, type OutgoingHttpHeaders, type ServerResponse } from "node:http";
import https from "node:https";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { decompressed } from "../common/decompress.ts";
import { bearerMatches, type ListenOptions, listenOnLoopback, readBody, sendJson } from "../common/loopback-server.ts";
import { trimAddress } from "../flavor.ts";

const MAX_BODY = 50 * 1024 * 1024;
const MAX_ERROR = 4_000;
const MAX_SENTENCE = 300;
const SEGMENT = /^[A-Za-z0-9_-][A-Za-z0-9_.-]*$/;

const KEPT_FROM_SERVER = new Set(
  "authorization host connection keep-alive proxy-authorization proxy-connection te trailer transfer-encoding upgrade content-length accept-encoding cookie expect".split(
    " ",
  ),
);
const REMOVED_RESPONSE_HEADERS = new Set(
  "content-encoding content-length transfer-encoding connection keep-alive set-cookie".split(" "),
);

/** Maps the first segment of a path to the URL of a model service. */
export type Routes = Record<string, string>;
/** Whether a task was stopped, by the engine session that sends the request and its parent session. */
export type IsHeld = (session: string, opener: string | undefined) => boolean;
export type TokenProxy = { url: string; key: string; close: () => Promise<void> };

/**
 * Loopback proxy that forwards model requests of local programs to the person's server and adds the session token. The programs never see
 * the token. Their key is valid only for these routes, until `close`.
 */
export async function startTokenProxy(
  token: string,
  routes: Routes,
  { isHeld = () => false, ...options }: ListenOptions & { isHeld?: IsHeld } = {},
): Promise<TokenProxy> {
  if (typeof token !== "string" || !token) throw new Error("no token to forward");
  for (const base of Object.values(routes)) {
    if (!/^https?:\/\//.test(base)) throw new Error(`not an upstream URL: ${base}`);
  }
  const key = randomBytes(32).toString("hex");

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (!bearerMatches(request, key)) return sendError(response, 401, "unauthorized");
    if (request.method !== "GET" && request.method !== "POST") return sendError(response, 405, "method not allowed");
    const target = upstreamUrl(routes, request.url);
    if (!target) return sendError(response, 404, "not found");
    const body = request.method === "POST" ? await readBody(request, MAX_BODY) : undefined;
    if (body === null) return sendError(response, 413, "request too large");

    const hungUp = new AbortController();
    response.once("close", () => hungUp.abort());
    if (response.destroyed) return;
    const held = () => isHeld(headerOf(request, "x-session-id"), headerOf(request, "x-parent-session-id") || undefined);
    // Delay the request while its task is stopped: without an answer the agent does nothing. The engine disconnects when it has processed
    // the stop.
    if (body?.includes('"tools"')) await whileHeld(held, response);
    if (response.destroyed) return;
    let upstream: IncomingMessage;
    try {
      upstream = await ask(target, request, body, hungUp.signal);
    } catch {
      return sendError(response, 502, "Velmo could not be reached.");
    }
    const check = /^\/code\/chat\/completions(?:\?|$)/.test(request.url ?? "") ? createAnswerCheck(body) : null;
    await forwardResponse(upstream, response, held, check);
  }

  function ask(
    target: string,
    request: IncomingMessage,
    body: Buffer | undefined,
    signal: AbortSignal,
  ): Promise<IncomingMessage> {
    const headers: OutgoingHttpHeaders = {};
    for (const [name, value] of Object.entries(request.headers)) {
      if (typeof value === "string" && !KEPT_FROM_SERVER.has(name)) headers[name] = value;
    }
    headers.authorization = `Bearer ${token}`;
    if (body) headers["content-length"] = body.length;
    const options = { method: request.method, headers, signal };
    return new Promise((resolve, reject) => {
      const sent = (target.startsWith("https:") ? https : http).request(target, options, resolve);
      sent.on("error", (error: NodeJS.ErrnoException) => {
        // Retry: the server had closed this idle keep-alive connection, so the request never arrived.
        if (sent.reusedSocket && error.code === "ECONNRESET") resolve(ask(target, request, body, signal));
        else reject(error);
      });
      sent.end(body);
    });
  }

  const server = await listenOnLoopback(
    (request, response) => void serve(request, response).catch(() => response.destroy()),
    options,
  );
  return { url: server.url, key, close: server.close };
}

/** Returns the upstream URL for a request, or null if its path isn't clearly below one of the routes (path traversal). */
export function upstreamUrl(routes: Routes, target: unknown): string | null {
  if (typeof target !== "string" || !target.startsWith("/")) return null;
  const mark = target.indexOf("?");
  const path = mark < 0 ? target : target.slice(0, mark);
  const query = mark < 0 ? "" : target.slice(mark);
  const [route = "", ...segments] = path.slice(1).split("/");
  if (!Object.hasOwn(routes, route) || !segments.length || !segments.every((segment) => SEGMENT.test(segment))) return null;
  const base = trimAddress(routes[route]);
  const address = `${base}/${segments.join("/")}${query}`;
  if (!URL.canParse(address)) return null;
  const [wanted, allowed] = [new URL(address), new URL(base)];
  const inside = wanted.origin === allowed.origin && wanted.pathname.startsWith(`${trimAddress(allowed.pathname)}/`);
  return inside ? wanted.href : null;
}

const errorBody = (message: string) => ({ error: { message, type: "velmo_desktop_proxy" } });

function sendError(response: ServerResponse, status: number, message: string) {
  if (!response.destroyed) sendJson(response, status, errorBody(message));
}

/** Waits until the task may continue or the engine disconnects. */
async function whileHeld(held: () => boolean, response: ServerResponse) {
  while (held() && !response.destroyed) await pause(100);
}

const headerOf = ({ headers }: IncomingMessage, name: string) => String(headers[name] ?? "");

type AnswerCheck = ReturnType<typeof createAnswerCheck>;

async function forwardResponse(
  upstream: IncomingMessage,
  response: ServerResponse,
  held: () => boolean,
  check: AnswerCheck | null,
) {
  const status = upstream.statusCode ?? 502;
  const body = decompressed(upstream);
  let start: Buffer | null = null;
  if (status >= 400) {
    start = await readError(body);
    const sentence = restatedFailure(start, status);
    if (sentence) {
      body.destroy();
      return sendError(response, status >= 500 ? 502 : status, sentence);
    }
  }
  const headers = Object.entries(upstream.headers).filter(([name]) => !REMOVED_RESPONSE_HEADERS.has(name));
  response.writeHead(status, Object.fromEntries(headers));
  if (start) return response.end(start);
  // Send the headers now: the first event of a stream may take long, and the client should know that the request was accepted.
  response.flushHeaders();
  const isStream = /event-stream/i.test(String(upstream.headers["content-type"]));
  const whole = isStream ? check : null;
  try {
    for await (const chunk of isStream ? wholeLines(body) : body) {
      if (response.destroyed) return;
      if (held()) {
        body.destroy();
        await whileHeld(held, response);
        break;
      }
      if (whole && !whole.take(chunk)) continue;
      if (!response.write(chunk)) await drained(response);
    }
    if (!response.destroyed) response.end(whole?.rest());
  } catch {
    await whileHeld(held, response);
    if (response.destroyed) return;
    if (!isStream) return response.destroy();
    response.end(BROKEN_OFF);
  }
}

/**
 * Returns the last event for an answer that is incomplete. The engine retries forever after errors that look temporary; with the code
 * `invalid_prompt` it shows the message and stops.
 */
function finalErrorEvent(message: string): string {
  const inner = JSON.stringify({ type: "error", error: { code: "invalid_prompt", message } });
  return `\ndata: ${JSON.stringify({ error: { message: inner, type: "velmo" } })}\n\n`;
}
const BROKEN_OFF = finalErrorEvent("The model’s answer broke off before it was complete. Press Try again to have it continue.");
const EMPTY = finalErrorEvent("The model gave an empty answer. Press Try again to ask once more.");

/**
 * Checks a streamed answer for two faults. The engine would retry forever after an answer that ends without a reason, or that announces
 * tool calls and contains none. It would take an empty answer for the end of the work.
 */
function createAnswerCheck(request: Buffer | undefined) {
  let complete = false;
  let calls = false;
  let words = false;
  let failed = false;
  let end = "";
  const problem = () => {
    if (failed) return null;
    if (!complete) return BROKEN_OFF;
    return calls || words || !opensTurn(request) ? null : EMPTY;
  };
  return {
    /** Returns false for the end marker `[DONE]` of an incomplete answer, which `rest` replaces with an error. */
    take(chunk: Buffer): boolean {
      const text = chunk.toString("utf8");
      calls ||= /"tool_calls"\s*:\s*\[\s*\{/.test(text);
      words ||= /"content"\s*:\s*"(?:\s|\\[nrt])*(?:[^"\s\\]|\\[^nrt])/.test(text);
      failed ||= /^data:\s*\{\s*"error"/m.test(text);
      const reason = /"finish_reason"\s*:\s*"(\w+)"/.exec(text)?.[1];
      if (reason) complete = reason === "tool_calls" ? calls : ["stop", "length", "content_filter"].includes(reason);
      if (!/^data:\s*\[DONE\]/m.test(text) || !problem()) return true;
      end = text;
      return false;
    },
    rest() {
      const last = problem();
      return last ? end.replace(/^data:\s*\[DONE\]\s*$/gm, "") + last : undefined;
    },
  };
}

/** Whether a model request ends with the person's message, not with tool results. */
function opensTurn(request: Buffer | undefined): boolean {
  const { messages = [] } = JSON.parse(request?.toString("utf8") || "{}") as { messages?: { role: string }[] };
  const before = messages.findLast(({ role }) => role !== "user");
  return messages.at(-1)?.role === "user" && before?.role !== "tool";
}

/**
 * Splits a stream at line ends. If the server disconnects in the middle of a line, the incomplete line would corrupt the error event that
 * follows.
 */
async function* wholeLines(body: Readable): AsyncGenerator<Buffer> {
  const held: Buffer[] = [];
  for await (const chunk of body as AsyncIterable<Buffer>) {
    const end = chunk.lastIndexOf("\n") + 1;
    if (end) yield Buffer.concat([...held.splice(0), chunk.subarray(0, end)]);
    if (end < chunk.length) held.push(chunk.subarray(end));
  }
  if (held.length) yield Buffer.concat(held);
}

/** Backpressure: resolves when the client has read the sent data, or has disconnected. */
const drained = (response: ServerResponse) =>
  new Promise<void>((resolve) => {
    const go = () => {
      response.off("drain", go).off("close", go);
      resolve();
    };
    response.once("drain", go).once("close", go);
  });

/** Returns the body of an error response, or null if it is too long or incomplete. */
async function readError(body: Readable): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of body) {
      size += chunk.length;
      if (size > MAX_ERROR * 4) return null;
      chunks.push(chunk);
    }
  } catch {
    return null;
  }
  const whole = Buffer.concat(chunks);
  return whole.toString("utf8").length > MAX_ERROR ? null : whole;
}

/** Returns a readable message for an error response that the engine can't display, or null if it can. */
function restatedFailure(body: Buffer | null, status: number): string | null {
  let said: unknown;
  try {
    const { error, message } = JSON.parse(body?.toString("utf8") ?? "") ?? {};
    if (typeof error?.message === "string" && error.message) return null;
    said = typeof error === "string" ? error : message;
  } catch {
    // The body isn't JSON, such as the error page of a proxy.
  }
  const sentence = typeof said === "string" ? said.trim().slice(0, MAX_SENTENCE) : "";
  return sentence || `Velmo’s model service answered with an error (HTTP ${status}). Please try again.`;
}
