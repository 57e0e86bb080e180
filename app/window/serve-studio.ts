import { Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { net, type Session, session } from "electron";
import { originOf } from "./navigation-policy.ts";
import { BUNDLED_UI_SCHEME, createStudioHandler, forwardedServerHeaders, originIn } from "./studio-scheme.ts";

/** Serves the built-in studio in one partition; its server requests leave through a partition of their own. */
export function serveBundledUi(
  partition: Session,
  { uiUrl, ...studio }: { folder: string; uiUrl: string; appUrl: string; mayRun?: () => Promise<boolean> },
) {
  const forwarding = session.fromPartition("velmo-server-forward");
  // Set on the way out: on the request itself, the header would make the host check the answer as a foreign one.
  forwarding.webRequest.onBeforeSendHeaders((details, callback) => {
    callback({ requestHeaders: forwardedServerHeaders(details.requestHeaders, uiUrl, studio.appUrl) });
  });
  const forward = (request: Request, url: string) => sendOn(request, url, forwarding);
  partition.protocol.handle(BUNDLED_UI_SCHEME, createStudioHandler({ ...studio, forward }));
}

/**
 * The server's coworkers pages are signed in by this header; no other page gets it, and none of somebody else may use it. Once for
 * the partition, before its first page.
 */
export function signInCoworkersPages(
  partition: Session,
  { uiUrl, appUrl, readToken }: { uiUrl: string; appUrl: string; readToken: () => Promise<string | null> },
) {
  const server = originOf(appUrl);
  if (!server) return;
  const own = [undefined, server, originOf(uiUrl)];
  const origins = [server, server.replace(/^http/, "ws")];
  const urls = origins.flatMap((origin) => [`${origin}/coworkers`, `${origin}/coworkers?*`, `${origin}/coworkers/*`]);
  partition.webRequest.onBeforeSendHeaders({ urls }, async (details, callback) => {
    // A sign-in page of others lies in the same partition.
    const token = own.includes(originIn(details.requestHeaders)) ? await readToken() : null;
    const requestHeaders = token ? { ...details.requestHeaders, Authorization: `Bearer ${token}` } : details.requestHeaders;
    callback({ requestHeaders });
  });
}

/** The host's `fetch` treats an unfollowed redirect as a failure, so the request is made by hand; bodies stream both ways. */
function sendOn(request: Request, url: string, through: Session): Promise<Response> {
  return new Promise((resolve, reject) => {
    const outgoing = net.request({ url, method: request.method, session: through, redirect: "manual" });
    for (const [name, value] of request.headers)
      if (name !== "host" && name !== "content-length") outgoing.setHeader(name, value);
    request.signal.addEventListener("abort", () => outgoing.abort(), { once: true });
    outgoing.on("redirect", (status, _method, location, headers) => {
      // As the server wrote it: an address without a host is one of the studio's own.
      resolve(new Response(null, { status, headers: toHeaders({ location, ...headers }) }));
      outgoing.abort();
    });
    outgoing.on("response", (incoming) => {
      const status = incoming.statusCode;
      const empty = [204, 205, 304].includes(status) || request.method === "HEAD";
      const body = empty ? null : (Readable.toWeb(incoming as unknown as Readable) as unknown as ReadableStream);
      resolve(new Response(body, { status, statusText: incoming.statusMessage, headers: toHeaders(incoming.headers) }));
    });
    outgoing.on("error", reject);
    if (!request.body) {
      outgoing.end();
      return;
    }
    outgoing.chunkedEncoding = true;
    const body = Readable.fromWeb(request.body as NodeStream);
    body.on("data", (chunk: Buffer) => {
      // Read no faster than the server takes it.
      body.pause();
      outgoing.write(chunk, undefined, () => body.resume());
    });
    body.on("end", () => outgoing.end());
    body.on("error", (error) => {
      outgoing.abort();
      reject(error);
    });
  });
}

function toHeaders(record: Record<string, string | string[]>): Headers {
  const headers = new Headers();
  for (const [name, values] of Object.entries(record)) {
    for (const value of [values].flat()) headers.append(name, value);
  }
  return headers;
}
