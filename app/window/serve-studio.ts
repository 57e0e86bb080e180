import { Readable } from "node:stream";
import type { ReadableStream as NodeStream } from "node:stream/web";
import { net, type Session, session } from "electron";
import { originOf } from "./navigation-policy.ts";
import { BUNDLED_UI_SCHEME, createStudioHandler, forwardedServerHeaders, originIn } from "./studio-scheme.ts";

/** Serves the built-in studio in a partition. Its requests to the server use a separate partition. */
export function serveBundledUi(
  partition: Session,
  { uiUrl, ...studio }: { folder: string; uiUrl: string; appUrl: string; mayRun?: () => Promise<boolean> },
) {
  const forwarding = session.fromPartition("velmo-server-forward");
  // Set the headers here and not on the request: there, an `Origin` header would make the host apply CORS checks to the response.
  forwarding.webRequest.onBeforeSendHeaders((details, callback) => {
    callback({ requestHeaders: forwardedServerHeaders(details.requestHeaders, uiUrl, studio.appUrl) });
  });
  const forward = (request: Request, url: string) => forwardRequest(request, url, forwarding);
  partition.protocol.handle(BUNDLED_UI_SCHEME, createStudioHandler({ ...studio, forward }));
}

/**
 * Adds the session token to requests for the server's coworkers pages. Other pages don't get it, and external pages can't use it (CSRF).
 * Call this once per partition, before its first page loads.
 */
export function installCoworkersAuthInjection(
  partition: Session,
  { uiUrl, appUrl, readToken }: { uiUrl: string; appUrl: string; readToken: () => Promise<string | null> },
) {
  const server = originOf(appUrl);
  if (!server) return;
  const own = [undefined, server, originOf(uiUrl)];
  const origins = [server, server.replace(/^http/, "ws")];
  const urls = origins.flatMap((origin) => [`${origin}/coworkers`, `${origin}/coworkers?*`, `${origin}/coworkers/*`]);
  partition.webRequest.onBeforeSendHeaders({ urls }, async (details, callback) => {
    // External sign-in pages use the same partition.
    const token = own.includes(originIn(details.requestHeaders)) ? await readToken() : null;
    const requestHeaders = token ? { ...details.requestHeaders, Authorization: `Bearer ${token}` } : details.requestHeaders;
    callback({ requestHeaders });
  });
}

/**
 * Forwards a request and streams the bodies in both directions. The host's `fetch` can't be used, because it rejects redirects that aren't
 * followed.
 */
function forwardRequest(request: Request, url: string, through: Session): Promise<Response> {
  return new Promise((resolve, reject) => {
    const outgoing = net.request({ url, method: request.method, session: through, redirect: "manual" });
    for (const [name, value] of request.headers)
      if (name !== "host" && name !== "content-length") outgoing.setHeader(name, value);
    request.signal.addEventListener("abort", () => outgoing.abort(), { once: true });
    outgoing.on("redirect", (status, _method, location, headers) => {
      // Keep the original `Location`: a relative URL refers to the studio.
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
      // Backpressure: read the body no faster than the server accepts it.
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
