import { EventEmitter } from "node:events";
import { request as requestPlain } from "node:http";
import { request as requestSecure } from "node:https";
import { PassThrough, Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { matchesFilter, type Session, session as sessions } from "./session.ts";

/** The headers after a partition's hook has had its say. */
export function hookHeaders(
  session: Session,
  details: { url: string; method: string; requestHeaders: Record<string, string>; resourceType: string },
): Promise<Record<string, string> | null> {
  const hook = session.beforeSendHeaders;
  if (!hook || !matchesFilter(details.url, hook.urls)) return Promise.resolve(details.requestHeaders);
  return new Promise((resolve) =>
    hook.listener(details, (answer) => resolve(answer.cancel ? null : (answer.requestHeaders ?? details.requestHeaders))),
  );
}

/** Sends one request as a partition. Bodies stream both ways; a redirect is an answer like any other when the request says so. */
export async function requestThrough(session: Session, request: Request): Promise<Response> {
  const headers = await hookHeaders(session, {
    url: request.url,
    method: request.method,
    requestHeaders: Object.fromEntries(request.headers),
    resourceType: "xhr",
  });
  if (!headers) throw new Error("net::ERR_BLOCKED_BY_CLIENT");
  const send = request.url.startsWith("https:") ? requestSecure : requestPlain;
  const response = await new Promise<import("node:http").IncomingMessage>((resolve, reject) => {
    const outgoing = send(request.url, {
      method: request.method,
      headers: { ...headers, "accept-encoding": "identity" },
      signal: request.signal,
    });
    outgoing.once("response", resolve).once("error", reject);
    if (request.body) Readable.fromWeb(request.body as NodeStream).pipe(outgoing);
    else outgoing.end();
  });
  const status = response.statusCode ?? 502;
  const answer = new Headers();
  for (let at = 0; at < response.rawHeaders.length; at += 2) {
    answer.append(response.rawHeaders[at]!, response.rawHeaders[at + 1]!);
  }
  const location = answer.get("location");
  if (status >= 300 && status < 400 && location && request.redirect === "follow") {
    response.resume();
    const next = new URL(location, request.url).href;
    const keepsBody = status === 307 || status === 308;
    return requestThrough(session, new Request(next, { method: keepsBody ? request.method : "GET", headers: request.headers }));
  }
  const empty = [101, 204, 205, 304].includes(status) || request.method === "HEAD";
  if (empty) response.resume();
  return new Response(empty ? null : (Readable.toWeb(response) as unknown as ReadableStream), {
    status,
    statusText: response.statusMessage ?? "",
    headers: answer,
  });
}

type ClientOptions = {
  url: string;
  method?: string;
  session?: Session;
  redirect?: "follow" | "error" | "manual";
  headers?: Record<string, string>;
};

/** A request as an event emitter, for callers that need the redirect itself. */
class ClientRequest extends EventEmitter {
  /** As in the shipping host: with it on, what is written goes out at once and is never held whole. */
  chunkedEncoding = false;
  #options: ClientOptions;
  #headers = new Headers();
  #body: PassThrough | null = null;
  #stop = new AbortController();

  constructor(options: ClientOptions) {
    super();
    this.#options = options;
    for (const [name, value] of Object.entries(options.headers ?? {})) this.#headers.set(name, value);
  }

  setHeader(name: string, value: string) {
    this.#headers.set(name, value);
  }

  write(chunk: string | Buffer, _encoding?: BufferEncoding, callback?: () => void): boolean {
    if (!this.#body) {
      this.#body = new PassThrough();
      this.#start();
    }
    return this.#body.write(chunk, () => callback?.());
  }

  abort() {
    this.#stop.abort();
    this.#body?.destroy();
  }

  end(chunk?: string | Buffer) {
    if (chunk) this.write(chunk);
    if (this.#body) this.#body.end();
    else this.#start();
    return this;
  }

  #start() {
    const { url, method = "GET", session = sessions.defaultSession, redirect = "follow" } = this.#options;
    const init: RequestInit & { duplex?: "half" } = { method, headers: this.#headers, redirect, signal: this.#stop.signal };
    if (this.#body) Object.assign(init, { body: Readable.toWeb(this.#body), duplex: "half" });
    requestThrough(session, new Request(url, init)).then(
      (response) => {
        const headers: Record<string, string[]> = {};
        for (const [name, value] of response.headers) headers[name] = [...(headers[name] ?? []), value];
        const location = response.headers.get("location");
        if (redirect === "manual" && location && response.status >= 300 && response.status < 400) {
          this.emit("redirect", response.status, method, new URL(location, url).href, headers);
          return;
        }
        const stream = response.body ? Readable.fromWeb(response.body as NodeStream) : Readable.from([]);
        this.emit(
          "response",
          Object.assign(stream, { statusCode: response.status, statusMessage: response.statusText, headers }),
        );
      },
      (error) => this.emit("error", error),
    );
  }
}

export const net = {
  request: (options: ClientOptions | string) => new ClientRequest(typeof options === "string" ? { url: options } : options),
  fetch: (input: string | Request, init?: RequestInit) => sessions.defaultSession.fetch(input, init),
  isOnline: () => true,
};
