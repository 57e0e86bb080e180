import { randomUUID } from "node:crypto";
import { createServer as createHttpServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { schemeOf } from "./addresses.ts";
import { hookHeaders, matchesFilter } from "./send-request.ts";
import type { Session } from "./session.ts";

/**
 * Loopback servers that stream bodies. DevTools transfers bodies only as a whole. For large or endless ones, Chromium is redirected to a
 * loopback URL that is valid for one request.
 */
type Handler = (request: IncomingMessage) => Promise<Response>;
const waiting = new Map<string, Handler>();
let port: Promise<number> | null = null;

function listen(server: Server): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", () => {
      server.unref();
      resolve((server.address() as AddressInfo).port);
    });
  });
}

/** Returns a URL that handles the first request with `answer`, and no others. */
export async function relayOnce(answer: Handler): Promise<string> {
  port ??= listen(createHttpServer((request, response) => void serve(request, response)));
  const id = randomUUID();
  waiting.set(id, answer);
  // Use a separate host name per request: Chromium limits the connections per host, and an endless response occupies one.
  return `http://${id}.localhost:${await port}/`;
}

async function serve(request: IncomingMessage, response: ServerResponse) {
  const id = request.headers.host?.split(".")[0] ?? "";
  const answer = waiting.get(id);
  waiting.delete(id);
  if (!answer) {
    response.writeHead(404).end();
    return;
  }
  try {
    const { status, headers, body } = await answer(request);
    response.writeHead(status, [...headers].flat());
    response.flushHeaders();
    if (body) await pipeline(Readable.fromWeb(body as unknown as NodeStream), response);
    else response.end();
  } catch {
    // The page gets a connection error, as from the server itself.
    response.destroy();
  }
}

/** Disables Nagle's algorithm, which would delay the second of two small messages by 40 ms. */
const NO_DELAY = { noDelay: true };

/**
 * Starts a TCP proxy between Chromium and one server, and returns its port. DevTools can't change WebSocket handshakes, so the partition's
 * header hook is applied here. Everything else passes unchanged, also the handshakes of other programs: the hook may add credentials.
 */
export function relaySockets(
  session: Session,
  target: { host: string; port: number },
  isOwnClient: (client: Socket) => Promise<boolean>,
): Promise<number> {
  return listen(
    createServer(NO_DELAY, (client) => {
      client.on("error", () => client.destroy());
      let head = Buffer.alloc(0);
      const read = (chunk: Buffer) => {
        head = Buffer.concat([head, chunk]);
        const end = head.indexOf("\r\n\r\n");
        if (end < 0 && head.length < 65_536) return;
        client.off("data", read).pause();
        void withHook(session, target, head, end, () => isOwnClient(client)).then(
          (first) => pass(client, target, first),
          () => client.destroy(),
        );
      };
      client.on("data", read);
    }),
  );
}

function pass(client: Socket, target: { host: string; port: number }, first: Buffer) {
  const server = connect({ ...target, ...NO_DELAY });
  server.on("error", () => client.destroy());
  server.on("close", () => client.destroy());
  client.on("close", () => server.destroy());
  server.write(first);
  client.pipe(server).pipe(client);
}

/** The headers of a WebSocket handshake. Without one of them, servers may treat the request as plain HTTP. */
const HANDSHAKE = [
  /^upgrade: *websocket$/i,
  /^connection: *upgrade$/i,
  /^sec-websocket-key: *\S+$/i,
  /^sec-websocket-version: *13$/i,
];

async function withHook(
  session: Session,
  { host, port }: { host: string; port: number },
  head: Buffer,
  end: number,
  isOwnClient: () => Promise<boolean>,
) {
  const [start = "", ...lines] = head.subarray(0, Math.max(end, 0)).toString("latin1").split("\r\n");
  const path = /^GET (\/\S*) HTTP\/1\.1$/.exec(start)?.[1];
  if (!path || !HANDSHAKE.every((header) => lines.some((line) => header.test(line)))) return head;
  const requestHeaders = Object.fromEntries(
    lines.map((line) => [line.slice(0, line.indexOf(":")), line.slice(line.indexOf(":") + 1).trim()]),
  );
  // All partitions of this Chromium process use this proxy. Apply the hook only to pages of the application and the server.
  const origin =
    lines
      .find((line) => /^origin:/i.test(line))
      ?.slice(7)
      .trim() ?? "";
  if (origin !== `http://${host}:${port}` && !schemeOf(`${origin}/`)) return head;
  // The parser resolves `..` like the server, so the hook sees the path that the server will use.
  const address = `ws://${host}:${port}${path}`;
  const url = URL.canParse(address) ? new URL(address).href : "";
  if (!matchesFilter(url, session.beforeSendHeaders?.urls ?? []) || !(await isOwnClient())) return head;
  const headers = await hookHeaders(session.beforeSendHeaders, { url, method: "GET", requestHeaders, resourceType: "webSocket" });
  const changed = Object.entries(headers ?? requestHeaders).map(([name, value]) => `${name}: ${value}`);
  return Buffer.concat([Buffer.from([start, ...changed].join("\r\n"), "latin1"), head.subarray(end)]);
}

/** Returns the unencrypted WebSocket servers that a partition's hook applies to, without duplicates. */
export function hookedSocketServers(session: Session): { host: string; port: number }[] {
  const found = new Set((session.beforeSendHeaders?.urls ?? []).flatMap((url) => /^ws:\/\/([^/:*]+:\d+)/.exec(url)?.[1] ?? []));
  return [...found].map((server) => ({ host: server.split(":")[0]!, port: Number(server.split(":")[1]) }));
}
