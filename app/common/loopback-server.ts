import { timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export type ListenOptions = {
  host?: string;
  port?: number;
  /** Timeout in ms for receiving the request headers. 0 = no timeout. */
  headersTimeout?: number;
};

/**
 * Starts an HTTP server for programs on this computer. It has no request timeout, because AI responses and installations take minutes. Idle
 * connections stay open: closing one could race with a new request. `close` drops all connections, including active ones.
 */
export async function listenOnLoopback(
  handle: RequestListener,
  { host = "127.0.0.1", port = 0, headersTimeout = 0 }: ListenOptions = {},
) {
  const server = createServer({ requestTimeout: 0, headersTimeout, keepAliveTimeout: 0 }, handle);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, () => {
      server.off("error", reject);
      resolve();
    });
  });
  const closed = new Promise<void>((resolve) => server.once("close", () => resolve()));
  return {
    url: `http://${host}:${(server.address() as AddressInfo).port}`,
    close(): Promise<void> {
      server.close();
      server.closeAllConnections();
      return closed;
    },
  };
}

/** Whether the `Authorization` header contains the secret, with or without "Bearer". Constant-time comparison, against timing attacks. */
export function bearerMatches(request: IncomingMessage, secret: string): boolean {
  const given = Buffer.from((request.headers.authorization ?? "").replace(/^bearer\s+/i, ""));
  const wanted = Buffer.from(secret);
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

/** Returns the request body, or null if it's longer than `limit` or was interrupted. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      size += chunk.length;
      // Read and discard the rest: a client that is still sending wouldn't see the error response.
      if (size <= limit) chunks.push(chunk);
      else chunks.length = 0;
    }
  } catch {
    return null;
  }
  return size <= limit ? Buffer.concat(chunks) : null;
}

const JSON_HEADERS = { "content-type": "application/json", "cache-control": "no-store" };
/** Interval in ms for keep-alive bytes. The coding engine drops a request that receives no data for five minutes. */
const KEEP_ALIVE_INTERVAL = 20_000;

/**
 * Sends spaces while a JSON response is being prepared, so that a long call isn't taken for a lost connection. The status is then 200, whatever
 * `sendJson` gets later.
 */
export function keepAlive(response: ServerResponse) {
  const timer = setInterval(() => {
    if (response.writableEnded) return;
    if (!response.headersSent) response.writeHead(200, JSON_HEADERS);
    response.write(" ");
  }, KEEP_ALIVE_INTERVAL);
  response.once("close", () => clearInterval(timer));
}

/** Sends a JSON response, or an empty one without `body`. */
export function sendJson(response: ServerResponse, status: number, body?: unknown) {
  const text = body === undefined ? "" : JSON.stringify(body);
  if (!response.headersSent) response.writeHead(status, { ...JSON_HEADERS, "content-length": Buffer.byteLength(text) });
  response.end(text);
}
