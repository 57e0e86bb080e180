/** Converts requests and responses between Chromium and the handlers of custom schemes. */
import type { IncomingMessage } from "node:http";
import { Readable } from "node:stream";
import { fromChromium, toChromium } from "./addresses.ts";
import type { Protocol } from "./devtools.ts";

const START_LIMIT = 512 * 1024;
const START_TIME = 100;

/** Returns a short body as a buffer. If the body is long or slow, returns all of it as a stream. */
export async function readStart(
  response: Response,
  limit = START_LIMIT,
): Promise<{ start: Buffer; rest: ReadableStream | null }> {
  const reader = response.body?.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<"late">((resolve) => {
    if (Number.isFinite(limit)) timer = setTimeout(() => resolve("late"), START_TIME);
  });
  try {
    while (reader) {
      const reading = reader.read();
      const next = length > limit ? "late" : await Promise.race([reading, late]);
      if (next === "late") return { start: Buffer.alloc(0), rest: joined(chunks, reading, reader) };
      if (next.done) break;
      chunks.push(next.value);
      length += next.value.length;
    }
  } finally {
    clearTimeout(timer);
  }
  return { start: Buffer.concat(chunks), rest: null };
}

type Reader = ReadableStreamDefaultReader<Uint8Array>;

function joined(chunks: Uint8Array[], reading: ReturnType<Reader["read"]>, reader: Reader): ReadableStream {
  let next: ReturnType<Reader["read"]> | null = reading;
  return new ReadableStream({
    async pull(controller) {
      const chunk = chunks.shift();
      if (chunk) return controller.enqueue(chunk);
      const { done, value } = await (next ?? reader.read());
      next = null;
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: (reason) => reader.cancel(reason),
  });
}

const BETWEEN_HOPS = ["content-encoding", "transfer-encoding", "content-length", "connection", "keep-alive"];

/** Converts a handler's response for Chromium: without headers for compression and connections, and with Chromium's URLs. */
export function toAnswer(response: Response, address: string): Response {
  const headers = new Headers();
  for (const [name, value] of response.headers) {
    if (!BETWEEN_HOPS.includes(name))
      headers.append(name, name === "location" ? new URL(toChromium(value), address).href : value);
  }
  return new Response(response.body, { status: response.status, statusText: response.statusText, headers });
}

export function readBody(request: Protocol.Network.Request): Buffer | undefined {
  const parts = (request.postDataEntries ?? []).map((entry) => Buffer.from(entry.bytes ?? "", "base64"));
  return parts.length ? Buffer.concat(parts) : undefined;
}

/**
 * Creates the request for a scheme handler, with the original URLs, and without an `Origin` header that only Chromium's replacement URL
 * has.
 */
export function toRequest(
  url: string,
  { method, headers: given }: { method: string; headers: Record<string, string> },
  body?: Buffer | IncomingMessage,
): Request {
  const headers = new Headers();
  for (const [name, value] of Object.entries(given as Record<string, string>)) {
    const text = fromChromium(value);
    if (name.toLowerCase() !== "origin" || text === value) headers.set(name, text);
  }
  if (!body || ["GET", "HEAD"].includes(method)) return new Request(url, { method, headers });
  const stream = Buffer.isBuffer(body) ? new Uint8Array(body) : (Readable.toWeb(body) as unknown as ReadableStream);
  return new Request(url, { method, headers, body: stream, duplex: "half" } as RequestInit);
}
