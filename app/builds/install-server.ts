import { randomBytes, timingSafeEqual } from "node:crypto";
import { open } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { basename } from "node:path";
import { pipeline } from "node:stream/promises";

const LIFETIME_MS = 10 * 60_000;
const SAME_PHONE_MS = 60_000;
const MAX_WRONG_REQUESTS = 20;
const MAX_CONNECTIONS = 8;
const HEADERS_MS = 15_000;
const REQUEST_MS = 5 * 60_000;

type Options = {
  file: string;
  /** The only one it listens on. */
  address: string;
  /** Called once: a phone has the file, or the link ended before. */
  onOver: (completed: boolean) => void;
  lifetime?: number;
};
export type InstallLink = { url: string; expiresAt: number; close: () => void };

/**
 * Hands an APK to one phone in the local network, under an address that nobody can guess. The phone that has it all may ask again
 * for a minute: its browser may have hung up after the first bytes, to leave the download to another program.
 */
export async function serveApkOnce({ file, address, onOver, lifetime = LIFETIME_MS }: Options): Promise<InstallLink> {
  const name = basename(file).replace(/[^\w.-]/g, "-") || "app.apk";
  const route = `/${randomBytes(24).toString("base64url")}/${name}`;
  let wrongRequests = 0;
  let isOver = false;
  let phone: string | undefined;

  function over(completed: boolean) {
    if (isOver) return;
    isOver = true;
    onOver(completed);
  }
  function close() {
    clearTimeout(timer);
    server.close();
    server.closeAllConnections();
    over(false);
  }

  const isRight = ({ method, url = "", socket }: IncomingMessage) =>
    (method === "GET" || method === "HEAD") &&
    (phone === undefined || phone === socket.remoteAddress) &&
    isSame(url.split("?", 1)[0]!, route);

  function refuse(response: ServerResponse, status: number, text: string) {
    response.writeHead(status, { "content-type": "text/plain; charset=utf-8" }).end(text);
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    response.setHeader("connection", "close");
    response.setHeader("cache-control", "no-store");
    response.setHeader("x-content-type-options", "nosniff");
    if (!isRight(request)) {
      refuse(response, 404, "Not found");
      if (++wrongRequests === MAX_WRONG_REQUESTS) response.once("close", close);
      return;
    }
    // A connection that is over has forgotten whose it was.
    const { socket } = request;
    const { remoteAddress } = socket;
    const apk = await open(file).catch(() => null);
    const stats = await apk?.stat();
    if (!apk || !stats?.isFile()) {
      await apk?.close();
      return refuse(response, 410, "This APK is no longer on the computer.");
    }
    response.writeHead(200, {
      "content-type": "application/vnd.android.package-archive",
      "content-length": stats.size,
      // Otherwise this computer closes it as soon as the system has taken all.
      connection: request.method === "HEAD" ? "close" : "keep-alive",
      "content-disposition": `attachment; filename="${name}"`,
    });
    if (request.method === "HEAD") {
      response.end();
      return apk.close();
    }
    // The system takes megabytes that no phone has yet. One that has them all hangs up; one that does so before ends in an error.
    const hungUp = new Promise<boolean>((resolve) => {
      let isPhone = false;
      socket.once("end", () => {
        isPhone = true;
      });
      socket.once("close", (hadError) => resolve(isPhone && !hadError));
    });
    await pipeline(apk.createReadStream(), response);
    // Says that nothing more comes, after all that is still on its way.
    socket.end();
    if (!(await hungUp) || phone !== undefined) return;
    phone = remoteAddress;
    clearTimeout(timer);
    timer = setTimeout(close, SAME_PHONE_MS).unref();
    over(true);
  }

  const server = createServer(
    { headersTimeout: HEADERS_MS, requestTimeout: REQUEST_MS, keepAliveTimeout: 0 },
    (request, response) => {
      // A phone that hangs up, or a file that can't be read to its end, leaves the link as it was.
      answer(request, response).catch(() => response.destroy());
    },
  );
  server.maxConnections = MAX_CONNECTIONS;
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, address, resolve);
  });
  let timer = setTimeout(close, lifetime).unref();
  const { port } = server.address() as AddressInfo;
  return { url: `http://${address}:${port}${route}`, expiresAt: Date.now() + lifetime, close };
}

/** Takes equally long for each wrong text of the right length. */
function isSame(given: string, wanted: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(wanted)];
  return one.length === other.length && timingSafeEqual(one, other);
}
