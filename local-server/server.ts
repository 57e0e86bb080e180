import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { WebSocketServer } from "ws";
import { followCoworkers } from "./accounts/coworkers.ts";
import { serveClient, splitMessages } from "./client-sessions.ts";
import { joinAccount, MeasuredRequest, measureRequest, measureSocket } from "./memory-quota.ts";
import { LinkPagesTarget, PublicApiTarget } from "./public-api.ts";
import { toPageError } from "./public-error.ts";
import { bearerSession, createRoutes } from "./routes.ts";
import { createServices, type Services } from "./services.ts";
import { mayVisit, serveSite } from "./sites/serve-site.ts";
import { WebSocket } from "./web-socket.ts";

export type ServerOptions = {
  port: number;
  dataDir: string;
  /** User names of the administrators. */
  admins: string[];
  openrouterKey: string | null;
  /** Folder of the built studio, to serve it to browsers as well. */
  studioDir?: string | null;
};

/** Maximum WebSocket message in bytes: an attached file of 50 MB, encoded as text. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;

type Visitor = "studio" | "link page" | "stranger";
/**
 * Decides by the `Origin` header which RPC methods a WebSocket client gets. The studio's origins are the application, this computer and
 * `publicUrl`. A page under any other host name that leads here may belong to a foreign site (DNS rebinding), so it gets only the methods
 * for e-mailed links.
 */
function visitorOf({ headers }: IncomingMessage, port: number, publicUrl: string | null): Visitor {
  const { origin, host } = headers;
  // Browsers always send `Origin` for WebSockets, so this client is a program.
  if (origin === undefined) return "studio";
  const known = ["velmo://app", "http://velmo-app.localhost", `http://127.0.0.1:${port}`, `http://localhost:${port}`];
  if (publicUrl && URL.canParse(publicUrl)) known.push(new URL(publicUrl).origin);
  if (known.includes(origin)) return "studio";
  return host && origin === `http://${host.toLowerCase()}` ? "link page" : "stranger";
}

export async function startServer({ port, studioDir = null, ...options }: ServerOptions) {
  const url = `http://127.0.0.1:${port}`;
  const answers: { handle?: (request: IncomingMessage, response: ServerResponse) => void } = {};
  // No request timeout: a model's response may take long.
  const server = createServer({ requestTimeout: 0, IncomingMessage: MeasuredRequest }, (request, response) => {
    measureRequest(request, response);
    answers.handle?.(request, response);
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      reject(error.code === "EADDRINUSE" ? new Error(`Port ${port} is already in use on this computer.`) : error);
    });
    server.listen(port, "127.0.0.1", resolve);
  });
  // Open the database only after the port is bound, so that two servers never use the same data folder.
  let services: Services;
  try {
    services = createServices({ ...options, ownUrl: url });
  } catch (error) {
    server.close();
    throw error;
  }
  answers.handle = createRoutes(services, studioDir);
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });
  server.on("upgrade", (request, socket, head) => {
    // The client may disconnect at any moment, also while the request is being rejected.
    socket.on("error", () => socket.destroy());
    const path = (request.url ?? "").split("?")[0]!;
    const rejectUpgrade = (status: string) => void socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
    const site = services.sites.find(request.headers.host);
    if (site !== undefined) {
      if (!site || !mayVisit(services, site, request)) return rejectUpgrade("403 Forbidden");
      return sockets.handleUpgrade(request, socket, head, (client) => void serveSite(services, site, request, client));
    }
    const visitor = visitorOf(request, port, services.settings().publicUrl);
    if (visitor === "stranger") return rejectUpgrade("403 Forbidden");
    if (path === "/api") {
      sockets.handleUpgrade(request, socket, head, (client) => serveSession(services, request, client, visitor));
    } else if (path.startsWith("/coworkers/")) {
      const session = bearerSession(services, request);
      if (!session) return rejectUpgrade("401 Unauthorized");
      sockets.handleUpgrade(request, socket, head, (client) => {
        measureSocket(client, request.socket, visitor);
        joinAccount(client, session.accountId);
        followCoworkers(services.agents, session, client);
      });
    } else rejectUpgrade("404 Not Found");
  });
  console.log(`serving on ${url}`);
  return {
    url,
    damagedFile: services.store.damagedFile,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      for (const client of sockets.clients) client.terminate();
      server.closeAllConnections();
      await closed;
      await services.close();
    },
  };
}

/** Serves one page's RPC session until its connection closes. */
function serveSession(services: Services, { socket }: IncomingMessage, client: WebSocket, visitor: Visitor) {
  client.on("error", () => client.terminate());
  const over = new AbortController();
  client.once("close", () => over.abort());
  // Delay in ms, so that pending responses still arrive.
  const close = () => void setTimeout(() => client.close(), 500).unref();
  const studio = new PublicApiTarget(services, {
    closed: over.signal,
    close,
    signedIn: (accountId) => joinAccount(client, accountId),
    splitMessages: () => splitMessages(client),
  });
  const options = {
    // A closed connection is also reported as an error. There is no page to send it to.
    onSendError: (error: Error) => (client.readyState === WebSocket.OPEN ? toPageError(error) : undefined),
    limits: { maxMessageSize: MAX_MESSAGE_BYTES },
  };
  serveClient(client, socket, visitor, visitor === "link page" ? new LinkPagesTarget(studio) : studio, options);
}
