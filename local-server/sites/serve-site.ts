/*
 * Answers visitors of published sites, over HTTP and over WebSocket. There are two kinds of site:
 * for a folder's site, the app itself answers each HTTP request and its response is streamed on,
 * while any other site gets a small HTML page whose script opens the app. Such an app is then
 * reached over a WebSocket: `mayVisit` decides whether the connection is allowed, and `serveSite`
 * connects it to the app. Visitors get general messages when an app fails, and the details go to
 * the server's log.
 */
import { readFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import type { RpcTarget } from "capnweb";
import { IDEMPOTENT_CALL } from "../../app/common/idempotent-calls.ts";
import COMPOSING from "../../app/common/ime-composition.js?raw";
import { STALE_PAGE_ERROR } from "../../app/common/stale-page-error.ts";
import ENTERED from "../../app/common/unsaved-input.js?raw";
import { isFolderSite } from "../apps/brimlos.ts";
import { readingMethods } from "../apps/formats.ts";
import { serveClient } from "../client-sessions.ts";
import { escapeHtml, sendPage } from "../pages.ts";
import { PublicError, toPageError } from "../public-error.ts";
import type { Services } from "../services.ts";
import { sessionLibrary } from "../session-library.ts";
import { WebSocket } from "../web-socket.ts";
import START from "./site-bootstrap.js?raw";
import type { Site } from "./sites.ts";

const SCRIPT = "/.velmo/app.js";
const CLIENT = "/.velmo/rpc.js";
const SOCKET = "/.velmo/app";
const MAX_MESSAGE_BYTES = 40 * 1024 * 1024;

/** Request headers forwarded to a folder's site, and response headers forwarded to the visitor. */
const ASKED = ["accept", "if-none-match"];
/**
 * Headers that aren't listed here are dropped, so an app can't set cookies, for example.
 */
const ANSWERED = ["content-type", "content-length", "cache-control", "etag", "allow", "location", "x-content-type-options"];
const BROKEN = "This site doesn’t work at the moment";

const isFolder = ({ brimlos }: Services, { workspaceId, brimloId }: Site) => isFolderSite(brimlos.get(workspaceId, brimloId));

const pathOf = ({ url = "/" }: IncomingMessage) => url.split("?")[0]!;

/** Serves a site's HTTP requests: the accepted app's page at every path, and the two scripts that it loads. */
export async function answerSite(services: Services, site: Site | null, request: IncomingMessage, response: ServerResponse) {
  if (!site)
    return sendPage(response, { title: "No site here", body: "<p>Nothing is published at this address.</p>", status: 404 });
  if (site.suspended)
    return sendPage(response, { title: "This site is suspended", body: "<p>It is not being served.</p>", status: 403 });
  // Comes before the method check because a folder's app answers unsupported methods itself.
  if (isFolder(services, site)) return answerFolder(services, site, request, response);
  if (request.method !== "GET" && request.method !== "HEAD") return response.writeHead(405, { allow: "GET, HEAD" }).end();

  const { apps, brimlos } = services;
  // Also used for HEAD requests, for which Node leaves out the body.
  const send = (type: string, text: string) =>
    response
      .writeHead(200, {
        "content-type": `${type}; charset=utf-8`,
        "cache-control": "no-cache",
        "x-content-type-options": "nosniff",
      })
      .end(text);
  const path = pathOf(request);
  // Has to come before the check for file extensions, which would answer this path with 404.
  if (path === CLIENT) return send("text/javascript", readFileSync(sessionLibrary("index.js"), "utf8"));
  const isScript = path === SCRIPT;
  // A path with a file extension is a missing file, not a page.
  if (!isScript && path.slice(path.lastIndexOf("/")).includes(".")) return response.writeHead(404).end();
  const page = await apps.page(site.workspaceId, site.brimloId);
  if (!page)
    return sendPage(response, { title: "Nothing here yet", body: "<p>This site has no page at the moment.</p>", status: 404 });
  if (page.failure) {
    const body = "<p>Its page has a mistake. Try again later.</p>";
    return sendPage(response, { title: BROKEN, body, status: 503 });
  }
  if (isScript) {
    // Each key stands in quotes in the bootstrap script and is replaced there by its value as a
    // JSON string: `"capnweb"` becomes `"/.velmo/rpc.js"`. Only the first occurrence is replaced,
    // so a key that is used twice would keep its second placeholder.
    const given = {
      capnweb: CLIENT,
      "page-version": page.version,
      "old-page": STALE_PAGE_ERROR,
      "call-once": IDEMPOTENT_CALL,
      "site-broken": `${BROKEN}. Try again later.`,
    };
    const start = Object.entries(given).reduce((text, [name, value]) => text.replace(`"${name}"`, JSON.stringify(value)), START);
    // The parts form one module and share its top-level scope. The app's code comes last, so the
    // statements of the other parts run before its own.
    return send("text/javascript", `${COMPOSING}\n${ENTERED}\n${start}\n${page.jsCode}`);
  }
  const app = brimlos.get(site.workspaceId, site.brimloId);
  send(
    "text/html",
    `<!doctype html>
<html${readingMethods(app) ? " data-read-only" : ""}><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${escapeHtml(app.title)}</title></head>
<body><script type="module" src="${SCRIPT}"></script></body></html>`,
  );
}

/** Streams the response of a folder's site. */
async function answerFolder({ apps }: Services, site: Site, request: IncomingMessage, response: ServerResponse) {
  // Aborts the app's work when the visitor disconnects. "close" also follows a completed response,
  // when nothing is left to abort.
  const left = new AbortController();
  response.once("close", () => left.abort());
  // Skips headers that are missing or have several values in an array.
  const pick = (names: string[], headers: IncomingMessage["headers"]) =>
    Object.fromEntries(names.flatMap((name) => (typeof headers[name] === "string" ? [[name, headers[name]]] : [])));
  try {
    await apps.visit(site.workspaceId, site.brimloId, async (app) => {
      const { method, url: path } = request;
      const headers = { ...pick(ASKED, request.headers), host: request.headers.host! };
      const answer = await app.fetch({ method, path, headers, signal: left.signal });
      // Thrown before any header is written, so the visitor can still get the 503 page instead of
      // the app's own error text.
      if (answer.statusCode === 500) throw new Error("the app failed");
      response.writeHead(answer.statusCode!, pick(ANSWERED, answer.headers));
      await pipeline(answer, response);
    });
  } catch (error) {
    if (left.signal.aborted) return;
    console.error(`the site ${request.headers.host} could not answer:`, error);
    // Once the headers are sent, the status can't change. Breaking the connection tells the
    // visitor that the body is incomplete, whereas a normal end could pass it off as whole.
    if (response.headersSent) response.destroy();
    else sendPage(response, { title: BROKEN, body: "<p>Try again later.</p>", status: 503 });
  }
}

/**
 * Whether a WebSocket client may call the site's app. Rejects pages of other origins (cross-site WebSocket hijacking). Browsers always send
 * `Origin`. A folder's site has no methods for visitors.
 */
export function mayVisit(services: Services, site: Site, request: IncomingMessage): boolean {
  const { origin, host = "" } = request.headers;
  const isOwnPage = origin === undefined || (URL.canParse(origin) && new URL(origin).host === host.toLowerCase());
  return !site.suspended && pathOf(request) === SOCKET && isOwnPage && !isFolder(services, site);
}

/** Converts an error for visitors. Hides stack traces of the app's code. */
function forVisitors(error: Error) {
  // Looks for a line after the first that starts with "at ", as in "Oops\n    at run". A message
  // that merely begins with "at " is passed on.
  const hasStack = error.message.split("\n").some((line, at) => at > 0 && line.trimStart().startsWith("at "));
  return toPageError(hasStack ? new PublicError(`${BROKEN}. Try again later.`) : error);
}

/** Gives a visitor the accepted app's RPC stub, until the site's address changes or the site is taken down. */
export async function serveSite(
  { apps, sites }: Services,
  site: Site,
  { headers, socket, url = "/" }: IncomingMessage,
  client: WebSocket,
) {
  // An "error" event without a listener would be thrown and could end the whole server.
  client.on("error", () => client.terminate());
  const over = new AbortController();
  // Looks the address up again, as it may now lead to another app or to none. Terminating the
  // client triggers "close" below, whose second `abort` has no effect.
  function check() {
    const now = sites.find(headers.host);
    if (now && !now.suspended && now.brimloId === site.brimloId) return;
    over.abort(new PublicError("This site isn’t served any more."));
    client.terminate();
  }
  const unfollow = sites.follow(check);
  // Checks again at each message, in addition to the changes reported by `follow`.
  client.on("message", check);
  client.once("close", () => {
    unfollow();
    over.abort();
  });
  // Messages that arrive before a listener is attached would be lost.
  client.pause();
  try {
    // The part after "?" in the socket's URL, or undefined if there is none.
    const pageVersion = url.split("?")[1];
    const app = await apps.connectStranger(over.signal, site.workspaceId, site.brimloId, pageVersion);
    over.signal.addEventListener("abort", () => (app as unknown as Disposable)[Symbol.dispose]());
    // The visitor may have left while the app was connecting. A listener added to an aborted
    // signal never runs, so the stub must be disposed of here.
    if (over.signal.aborted) return (app as unknown as Disposable)[Symbol.dispose]();
    serveClient(client, socket, `site ${site.brimloId}`, app as unknown as RpcTarget, {
      onSendError: (error) => (client.readyState === WebSocket.OPEN ? forVisitors(error) : undefined),
      limits: { maxMessageSize: MAX_MESSAGE_BYTES },
    });
    // Only now does `serveClient` have the socket, so waiting messages can flow.
    client.resume();
  } catch (error) {
    console.error("a site's visitor could not be served:", error);
    // Leads to "close", which also stops following the site and aborts `over`.
    client.terminate();
  }
}
