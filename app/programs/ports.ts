import { get } from "node:http";
import { connect, createServer } from "node:net";

/** A dev server opens its port only after its first compile, so a port given out stays taken this long. */
const HANDED_OUT_MS = 120_000;
const handedOut = new Map<number, number>();
/** Systems give none of these to whoever asks for any port, so no connection holds one by chance. */
const LASTING = { first: 12_000, count: 6_000 };

async function claim(offer: () => number): Promise<number> {
  const now = Date.now();
  for (const [port, since] of handedOut) if (now - since > HANDED_OUT_MS) handedOut.delete(port);
  for (let attempt = 0; attempt < 50; attempt++) {
    const port = await listenBriefly(offer()).catch(() => 0);
    if (!port || handedOut.has(port)) continue;
    handedOut.set(port, now);
    return port;
  }
  throw new Error("No free port could be found.");
}

/** A free port that nobody was given lately. Throws when there is none. */
export const freePort = () => claim(() => 0);

/** The same for somebody who comes back to it: it will be free again later, too. `isKept` tells those that belong to others. */
export function lastingPort(isKept: (port: number) => boolean): Promise<number> {
  const offer = (): number => {
    const port = LASTING.first + Math.floor(Math.random() * LASTING.count);
    return isKept(port) ? offer() : port;
  };
  return claim(offer);
}

export const isFree = (port: number) =>
  listenBriefly(port).then(
    () => true,
    () => false,
  );

function listenBriefly(wanted: number): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once("error", reject);
    server.listen(wanted, "127.0.0.1", () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });
}

/** Whether somebody listens at an address, who is asked nothing. */
export function takesConnections(url: string): Promise<boolean> {
  const { hostname, port } = new URL(url);
  return new Promise((resolve) => {
    const socket = connect({ host: hostname.replace(/^\[|\]$/g, ""), port: Number(port || 80), autoSelectFamily: true });
    socket.once("connect", () => resolve(true)).once("error", () => resolve(false));
    socket.once("connect", () => socket.destroy());
  });
}

export type HttpReply = {
  /** 0 when nothing came that is an answer. */
  status: number;
  /** The connection was taken and nothing was said in time. */
  silent: boolean;
  type: string;
  /** The beginning of what came. */
  body: string;
};

const ENOUGH = 200_000;
const REST_MS = 2_000;

/** Asks an address as a browser would. Never rejects. */
export function ask(url: string, limitMs: number, signal?: AbortSignal): Promise<HttpReply> {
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
          if (body.length > ENOUGH) done();
        });
        response.on("end", done).on("error", done).on("close", done);
        // A page that is sent bit by bit is an answer all the same.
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
      // An address that plain HTTP cannot ask.
      resolve(nothing);
    }
  });
}
