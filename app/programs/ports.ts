import { get } from "node:http";
import { connect, createServer } from "node:net";

/** How long a returned port stays reserved, in ms. A dev server opens its port only after its first compilation. */
const HANDED_OUT_MS = 120_000;
const handedOut = new Map<number, number>();
/** Range for persistent ports. It lies below the ephemeral ports of all systems, so no outgoing connection can occupy them. */
const LASTING = { first: 12_000, count: 6_000 };

async function claim(offer: () => number): Promise<number> {
  const now = Date.now();
  for (const [port, since] of handedOut) if (now - since > HANDED_OUT_MS) handedOut.delete(port);
  for (let attempt = 0; attempt < 50; attempt++) {
    const port = await probePort(offer()).catch(() => 0);
    if (!port || handedOut.has(port)) continue;
    handedOut.set(port, now);
    return port;
  }
  throw new Error("No free port could be found.");
}

/** Returns a free port that wasn't returned recently. Throws if there is none. */
export const freePort = () => claim(() => 0);

/** Returns a free port that a project can store and use again later. `isKept` returns true for ports that are stored for other projects. */
export function persistentPort(isKept: (port: number) => boolean): Promise<number> {
  const offer = (): number => {
    const port = LASTING.first + Math.floor(Math.random() * LASTING.count);
    return isKept(port) ? offer() : port;
  };
  return claim(offer);
}

export const isFree = (port: number) =>
  probePort(port).then(
    () => true,
    () => false,
  );

function probePort(wanted: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once("error", reject);
    server.listen(wanted, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });
}

/** Whether a server accepts TCP connections at this URL. Sends no request. */
export function takesConnections(url: string): Promise<boolean> {
  const { hostname, port } = new URL(url);
  return new Promise((resolve) => {
    const socket = connect({ host: hostname.replace(/^\[|\]$/g, ""), port: Number(port || 80), autoSelectFamily: true });
    socket.once("connect", () => resolve(true)).once("error", () => resolve(false));
    socket.once("connect", () => socket.destroy());
  });
}

export type HttpReply = {
  /** HTTP status, or 0 without a valid response. */
  status: number;
  /** The server accepted the connection but didn't respond in time. */
  silent: boolean;
  type: string;
  /** Start of the response body. */
  body: string;
};

const MAX_BODY_LENGTH = 200_000;
const REST_MS = 2_000;

/** Sends a GET request as a browser would. Never rejects. */
export function httpGet(url: string, limitMs: number, signal?: AbortSignal): Promise<HttpReply> {
  const nothing: HttpReply = { status: 0, silent: false, type: "", body: "" };
  return new Promise((resolve) => {
    try {
      let silent = false;
      const request = get(url, { headers: { accept: "text/html,*/*" }, agent: false, ...(signal && { signal }) }, (response) => {
        let body = "";
        const done = () => {
          resolve({ status: response.statusCode ?? 0, silent: false, type: response.headers["content-type"] ?? "", body });
          request.destroy();
        };
        response.setEncoding("utf8").on("data", (chunk: string) => {
          body += chunk;
          if (body.length > MAX_BODY_LENGTH) done();
        });
        response.on("end", done).on("error", done).on("close", done);
        // Return what has arrived after `REST_MS`: a streamed page may never end.
        setTimeout(done, REST_MS).unref();
      });
      const timer = setTimeout(() => {
        silent = true;
        request.destroy();
      }, limitMs);
      request.on("response", () => clearTimeout(timer));
      request.on("error", () => resolve({ ...nothing, silent }));
      request.on("close", () => {
        clearTimeout(timer);
        resolve({ ...nothing, silent });
      });
    } catch {
      // Invalid URL, or a protocol other than http.
      resolve(nothing);
    }
  });
}
