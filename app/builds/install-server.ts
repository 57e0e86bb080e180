import { randomBytes, timingSafeEqual } from "node:crypto";
import { open } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";

const QR_LIFETIME_MS = 10 * 60_000;
const SAME_PHONE_MS = 60_000;
const QR_MAX_BAD_REQUESTS = 20;
const MAX_CONNECTIONS = 8;
const HEADERS_MS = 15_000;
const REQUEST_MS = 5 * 60_000;

type Options = {
  file: string;
  /** Local IP address to listen on. */
  address: string;
  /**
   * Called once, when a phone has downloaded the file or the link has expired. `completed` is false in the second case. A download that is
   * running when the link expires can still finish.
   */
  onOver: (completed: boolean) => void;
  lifetime?: number;
};
export type InstallLink = { url: string; expiresAt: number; close: () => void };

/**
 * Serves an APK to one phone in the local network, at a random URL. After the download, the same phone can request the file again for
 * `SAME_PHONE_MS`: some browsers disconnect after the first bytes and pass the download to another app.
 */
export async function serveApkOnce({ file, address, onOver, lifetime = QR_LIFETIME_MS }: Options): Promise<InstallLink> {
  const name = basename(file).replace(/[^\w.-]/g, "-") || "app.apk";
  const route = `/${randomBytes(24).toString("base64url")}/${name}`;
  let wrongRequests = 0;
  let isOver = false;
  let phone: string | undefined;
  let isExpired = false;
  let running = 0;

  function over(completed: boolean) {
    if (isOver) return;
    isOver = true;
    onOver(completed);
  }
  /** Refuses new requests, but lets running downloads finish. */
  function expire() {
    isExpired = true;
    if (!running) close();
  }
  function close() {
    clearTimeout(timer);
    server.close();
    server.closeAllConnections();
    over(false);
  }

  const isRight = ({ method, url = "", socket }: IncomingMessage) =>
    !isExpired &&
    (method === "GET" || method === "HEAD") &&
    (phone === undefined || phone === socket.remoteAddress) &&
    isSame(url.split("?", 1)[0]!, route);

  function sendError(response: ServerResponse, status: number, text: string) {
    response.writeHead(status, { "content-type": "text/plain; charset=utf-8" }).end(text);
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    response.setHeader("connection", "close");
    response.setHeader("cache-control", "no-store");
    response.setHeader("x-content-type-options", "nosniff");
    if (!isRight(request)) {
      sendError(response, 404, "Not found");
      if (++wrongRequests === QR_MAX_BAD_REQUESTS) response.once("close", close);
      return;
    }
    // Read the address now: a closed socket no longer has it.
    const { socket } = request;
    const { remoteAddress } = socket;
    const apk = await open(file).catch(() => null);
    const stats = await apk?.stat();
    if (!apk || !stats?.isFile()) {
      await apk?.close();
      return sendError(response, 410, "This APK is no longer on the computer.");
    }
    response.writeHead(200, {
      "content-type": "application/vnd.android.package-archive",
      "content-length": stats.size,
      // With "close", Node.js closes the connection once the kernel has buffered all data, before the phone has received it.
      connection: request.method === "HEAD" ? "close" : "keep-alive",
      "content-disposition": `attachment; filename="${name}"`,
    });
    if (request.method === "HEAD") {
      response.end();
      return apk.close();
    }
    // The kernel buffers megabytes, so a finished write doesn't mean that the phone has the file. After a complete download the phone
    // closes the connection cleanly; after an interrupted one, the socket reports an error.
    const hungUp = new Promise<boolean>((resolve) => {
      let isPhone = false;
      socket.once("end", () => {
        isPhone = true;
      });
      socket.once("close", (hadError) => resolve(isPhone && !hadError));
    });
    await pipeline(apk.createReadStream(), response);
    // Half-close: tells the phone that no more data follows the buffered data.
    socket.end();
    if (!(await hungUp) || phone !== undefined) return;
    phone = remoteAddress;
    clearTimeout(timer);
    timer = setTimeout(expire, SAME_PHONE_MS).unref();
    over(true);
  }

  const server = createServer(
    { headersTimeout: HEADERS_MS, requestTimeout: REQUEST_MS, keepAliveTimeout: 0 },
    (request, response) => {
      // If the phone disconnects or the file can't be read, the link stays valid.
      running++;
      void answer(request, response)
        .catch(() => response.destroy())
        .finally(() => {
          running--;
          if (isExpired && !running) close();
        });
    },
  );
  server.maxConnections = MAX_CONNECTIONS;
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, address, resolve);
  });
  let timer = setTimeout(expire, lifetime).unref();
  const { port } = server.address() as AddressInfo;
  return { url: `http://${address}:${port}${route}`, expiresAt: Date.now() + lifetime, close };
}

/** Constant-time comparison, against timing attacks on the random URL. */
function isSame(given: string, wanted: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(wanted)];
  return one.length === other.length && timingSafeEqual(one, other);
}
