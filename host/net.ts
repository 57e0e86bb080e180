/*
 * Makes HTTP requests through a session, either as a promise or as an object that emits events. In
 * the second form, the first write sends the request with a streamed body, and `end` sends it if
 * nothing was written. Both paths use the session's `beforeSendHeaders`. The outcome arrives as a
 * "redirect", "response" or "error" event.
 */
import { EventEmitter } from "node:events";
import { PassThrough, Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { requestThrough } from "./send-request.ts";
import { type Session, session as sessions } from "./session.ts";

type ClientOptions = {
  url: string;
  method?: string;
  session?: Session;
  redirect?: "follow" | "error" | "manual";
  headers?: Record<string, string>;
};

/** An HTTP request as an event emitter, for callers that need the redirect itself. */
class ClientRequest extends EventEmitter {
  /** When true, written data is sent immediately and not buffered, as in Electron. */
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
    // Has an effect only before the first write or `end`, because the request copies the headers
    // when it starts.
    this.#headers.set(name, value);
  }

  write(chunk: string | Buffer, _encoding?: BufferEncoding, callback?: () => void): boolean {
    if (!this.#body) {
      // The stream must exist before the start, which decides by it whether the request has a
      // body.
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
    // With a chunk, this write may start the request, and the line below then only closes the
    // body.
    if (chunk) this.write(chunk);
    if (this.#body) this.#body.end();
    else this.#start();
    return this;
  }

  #start() {
    const { url, method = "GET", session = sessions.defaultSession, redirect = "follow" } = this.#options;
    const init: RequestInit & { duplex?: "half" } = { method, headers: this.#headers, redirect, signal: this.#stop.signal };
    // Fetch accepts a stream as body only with half duplex.
    if (this.#body) Object.assign(init, { body: Readable.toWeb(this.#body), duplex: "half" });
    requestThrough(session.beforeSendHeaders, new Request(url, init)).then(
      (response) => {
        const headers: Record<string, string[]> = {};
        // Repeated `set-cookie` headers come as separate entries, so two cookies give an array of
        // two; other repeated headers are already joined into one string.
        for (const [name, value] of response.headers) headers[name] = [...(headers[name] ?? []), value];
        const location = response.headers.get("location");
        if (redirect === "manual" && location && response.status >= 300 && response.status < 400) {
          // The address may be relative: "/b" requested from "/a/c" resolves to "/b" on the same
          // host. No "response" event follows.
          this.emit("redirect", response.status, method, new URL(location, url).href, headers);
          return;
        }
        // A response without a body, such as a 204, still gives a stream, which ends at once.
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
