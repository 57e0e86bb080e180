import { timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export type ListenOptions = {
  host?: string;
  port?: number;
  /** How long a client may take for a request's headers, in ms; 0 is any time. */
  headersTimeout?: number;
};

/**
 * A small HTTP server for programs on this computer. Requests may take as long as they need: a model's answer or an
 * install runs for minutes. Idle connections stay open, since a request may come just as one would be closed. `close` drops every connection, also one whose request is still being worked on.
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

/** Whether a request's `Authorization` holds the secret, with or without "Bearer" before it. Takes equally long for each wrong one. */
export function bearerMatches(request: IncomingMessage, secret: string): boolean {
  const given = Buffer.from((request.headers.authorization ?? "").replace(/^bearer\s+/i, ""));
  const wanted = Buffer.from(secret);
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

/** A request's whole body; null when it is longer than the limit or breaks off. */
export async function readBody(request: IncomingMessage, limit: number): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of request) {
      size += chunk.length;
      // The rest is taken off the wire and dropped: a client that is still sending would not see the refusal.
      if (size <= limit) chunks.push(chunk);
      else chunks.length = 0;
    }
  } catch {
    return null;
  }
  return size <= limit ? Buffer.concat(chunks) : null;
}

/** Answers with JSON, or with an empty body when there is nothing to say. */
export function sendJson(response: ServerResponse, status: number, body?: unknown) {
  const text = body === undefined ? "" : JSON.stringify(body);
  response.writeHead(status, {
    "content-type": "application/json",
    "content-length": Buffer.byteLength(text),
    "cache-control": "no-store",
  });
  response.end(text);
}
