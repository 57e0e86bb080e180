import { get } from "node:http";
import { createServer } from "node:net";

/** A dev server opens its port only after its first compile, so a port given out stays taken this long. */
const HANDED_OUT_MS = 120_000;
const handedOut = new Map<number, number>();

/** A free port that nobody was given lately, shared by all runners. Throws when there is none. */
export async function freePort(host = "127.0.0.1"): Promise<number> {
  const now = Date.now();
  for (const [port, since] of handedOut) if (now - since > HANDED_OUT_MS) handedOut.delete(port);
  for (let attempt = 0; attempt < 20; attempt++) {
    const port = await offeredPort(host);
    if (handedOut.has(port)) continue;
    handedOut.set(port, now);
    return port;
  }
  throw new Error("No free port could be found for the dev server.");
}

function offeredPort(host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer();
    server.once("error", reject);
    server.listen(0, host, () => {
      const { port } = server.address() as { port: number };
      server.close(() => resolve(port));
    });
  });
}

/** The status that an address answers with, or 0 when nothing answers in time. */
export function probe(url: string, limitMs = 3_000): Promise<number> {
  return new Promise((resolve) => {
    try {
      const request = get(url, { headers: { accept: "text/html,*/*" }, agent: false }, (response) => {
        resolve(response.statusCode ?? 0);
        response.resume();
      });
      const timer = setTimeout(() => request.destroy(), limitMs);
      request.on("error", () => resolve(0));
      request.on("close", () => {
        clearTimeout(timer);
        resolve(0);
      });
    } catch {
      // An address that plain HTTP cannot ask.
      resolve(0);
    }
  });
}
