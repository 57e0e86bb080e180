import { createReadStream, statSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { DOWNLOAD_LINKS } from "../app/common/download-links.ts";
import { sendJson } from "../app/common/loopback-server.ts";
import { createStudioHandler } from "../app/window/studio-scheme.ts";
import { mayWork } from "./accounts/account-api.ts";
import { answerCoworkers } from "./accounts/coworkers.ts";
import type { Session } from "./accounts/sessions.ts";
import { ApiFailure } from "./api/api-failure.ts";
import { readJsonBody } from "./json-parts.ts";
import { joinAccount } from "./memory-quota.ts";
import { answerModelCall } from "./models/model-proxy.ts";
import { sendPage } from "./pages.ts";
import { PublicError } from "./public-error.ts";
import type { Services } from "./services.ts";
import { answerSite } from "./sites/serve-site.ts";

type Exchange = { request: IncomingMessage; response: ServerResponse; url: URL };
/** A path pattern and its handler. The handler gets the pattern's capture groups. */
type Route = [path: RegExp, answer: (exchange: Exchange, ...groups: string[]) => unknown];

/** The session of the bearer token in the `Authorization` header. Null if the token is missing or invalid. */
export function bearerSession({ accounts }: Services, request: IncomingMessage): Session | null {
  return accounts.sessions.find(/^bearer\s+(\S+)$/i.exec(request.headers.authorization ?? "")?.[1]);
}

/** Creates the handler of all plain HTTP requests. The first route that matches responds. */
export function createRoutes(services: Services, studioDir: string | null) {
  const { accounts, ai, agents, connections, outsideLogin, runs, ownUrl } = services;
  const studio =
    studioDir &&
    createStudioHandler({ folder: studioDir, appUrl: ownUrl, forward: async () => new Response(null, { status: 404 }) });

  /** The session of a signed-in account that may work. Otherwise responds with 401 or 403 and returns null. */
  function signedIn({ request, response }: Exchange): Session | null {
    const session = bearerSession(services, request);
    const account = session && accounts.get(session.accountId);
    if (account) joinAccount(request, account.id);
    if (account && mayWork(account, services)) return session;
    const message = account ? "Verify your email to go on." : "Invalid session token";
    sendJson(response, account ? 403 : 401, { error: { message } });
    return null;
  }

  /** API keys have their account's rights: they don't work until the account's e-mail address is verified, where that is required. */
  function requireVerified(accountId: string) {
    if (!mayWork(accounts.get(accountId)!, services)) throw new ApiFailure(403, "Verify your email to go on.");
  }

  async function sendFile(exchange: Exchange, file: string, type: string) {
    const { response } = exchange;
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    if (size === undefined) return sendNotFound(exchange);
    response.writeHead(200, { "content-type": type, "content-length": size, "x-content-type-options": "nosniff" });
    await pipeline(createReadStream(file), response);
  }

  /** Serves the studio: a file of its bundle, or `index.html` for all other paths. */
  async function sendStudio({ response, url }: Exchange) {
    if (!studio) return sendPage(response, { title: "Velmo Test", body: "<p>This server runs without the studio’s pages.</p>" });
    const answer = await studio(new Request(url));
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    response.end(Buffer.from(await answer.arrayBuffer()));
  }

  const routes: Route[] = [
    [
      /^\/api\/code\/(?:phone\/)?v1\/(.+)$/,
      async (exchange, path) => {
        const session = signedIn(exchange);
        if (session) await answerModelCall(ai, session.accountId, path, exchange.request, exchange.response);
      },
    ],
    [
      /^\/api\/v1(?:\/(.*))?$/,
      ({ request, response }, path = "") =>
        services.modelApi({ kind: "account", admit: requireVerified, pays: services.billing }, path, request, response),
    ],
    [/^\/v1\/(.+)$/, ({ request, response }, path) => services.startupApi.answer(request, response, path)],
    [
      /^\/api\/agent-runs$/,
      async (exchange) => {
        const session = signedIn(exchange);
        if (!session) return;
        runs.report(session.accountId, await readJsonBody(exchange.request, 100_000));
        exchange.response.writeHead(204).end();
      },
    ],
    [/^\/api\/site-logo$/, (exchange) => sendFile(exchange, services.siteLogo.file, "image/png")],
    [
      /^\/blueprint-screenshot\/(\w+)$/,
      (exchange, id) => {
        const picture = services.blueprints.screenshot(id);
        if (!picture) return sendNotFound(exchange);
        const headers = { "content-type": "image/jpeg", "content-length": picture.length, "x-content-type-options": "nosniff" };
        exchange.response.writeHead(200, headers).end(picture);
      },
    ],
    [/^\/gatekeeper\/login\/([\w-]+)$/, ({ request, response }, key) => outsideLogin.answer(request, response, key)],
    [/^\/gatekeeper\/connect\/([\w-]+)$/, ({ request, response }, key) => connections.answer(request, response, key)],
    [/^\/gatekeeper\/checkout\.js$/, ({ response }) => services.till.sendWindow(response)],
    [/^\/gatekeeper\/checkout\/([\w-]+)$/, ({ request, response }, order) => services.till.answer(request, response, order)],
    [
      /^\/gatekeeper\/team-billing\/([\w-]+)$/,
      ({ request, response }, key) => services.teams.answerBillingPage(request, response, key),
    ],
    [
      /^\/coworkers(?:\/.*)?$/,
      ({ request, response, url }) => answerCoworkers(agents, bearerSession(services, request), url, response),
    ],
    [
      /^\/downloads\/(\w[\w.-]*)$/,
      (exchange, name) => sendFile(exchange, join(services.dataDir, "downloads", name), "application/octet-stream"),
    ],
    [/^\/(?:api|gatekeeper|blueprint-screenshot|downloads)(?:\/.*)?$/, sendNotFound],
    // The public pages load this script to count visits. This server doesn't count them.
    [/^\/analytics\.js$/, ({ response }) => response.writeHead(200, { "content-type": "text/javascript; charset=utf-8" }).end()],
    [/^/, (exchange) => (isReading(exchange) ? sendStudio(exchange) : sendNotFound(exchange))],
  ];

  return async (request: IncomingMessage, response: ServerResponse) => {
    try {
      // The host name comes first: a published site has none of the server's own paths.
      const site = services.sites.find(request.headers.host);
      if (site !== undefined) return await answerSite(services, site, request, response);
      // Join the strings, not `new URL(path, base)`: a path that begins with "//" would change the host.
      const address = ownUrl + (request.url ?? "/");
      if (!URL.canParse(address)) return response.writeHead(400).end();
      // Path traversal: a proxy that allows some paths may forward `/coworkers/../api`. Browsers resolve `..` themselves.
      if (/[/\\](?:\.|%2e){2}(?:[/\\]|$)/i.test((request.url ?? "").split(/[?#]/)[0]!)) return response.writeHead(400).end();
      const url = new URL(address);
      // Under an unknown host name, only pages of e-mailed links (`?auth=`) are served.
      const isPage = request.headers.accept?.includes("text/html");
      if (isPage && !services.sites.isOwn(request.headers.host) && !url.searchParams.has("auth"))
        return await answerSite(services, null, request, response);
      for (const [path, answer] of routes) {
        const match = path.exec(url.pathname);
        if (match) return await answer({ request, response, url }, ...match.slice(1));
      }
    } catch (error) {
      const isExpected = error instanceof PublicError || error instanceof ApiFailure;
      if (!isExpected && !response.destroyed) console.error(`${request.method} ${request.url} failed:`, error);
      if (response.headersSent) return response.destroy();
      if (error instanceof ApiFailure) return sendJson(response, error.status, { error: { message: error.message } });
      const message = error instanceof PublicError ? error.message : "Something went wrong on the server. Try again.";
      sendJson(response, error instanceof PublicError ? 400 : 500, { error: { message } });
    } finally {
      // Discard an unread request body. Otherwise it blocks the next request on a keep-alive connection.
      request.resume();
    }
  };
}

const isReading = ({ request: { method } }: Exchange) => method === "GET" || method === "HEAD";

/** 404 response: an HTML page for browsers, JSON for programs. */
function sendNotFound(exchange: Exchange) {
  const { request, response, url } = exchange;
  const message = isReading(exchange)
    ? "Nothing is served at this address."
    : `${request.method} ${url.pathname} is not part of the API. Check the base address.`;
  if (!request.headers.accept?.includes("text/html")) return sendJson(response, 404, { error: { message } });
  const installer = Object.values(DOWNLOAD_LINKS).find((path) => path === url.pathname);
  if (!installer) return sendPage(response, { title: "Not on this server", body: `<p>${message}</p>`, status: 404 });
  const name = installer.slice("/downloads/".length);
  const body = `<p>You can <a href="/">use Velmo in your browser</a> meanwhile.</p>
<p>If you run this server, put ${name} into the folder “downloads” of its data to offer it here.</p>`;
  sendPage(response, { title: "This server has no installer yet", body, status: 404 });
}
