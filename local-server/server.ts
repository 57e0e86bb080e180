import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { WebSocketServer } from "ws";
import { followCoworkers } from "./accounts/coworkers.ts";
import { serveAnonymous } from "./anonymous-sessions.ts";
import { servePage } from "./page-session.ts";
import { LinkPagesTarget, PublicApiTarget } from "./public-api.ts";
import { forThePage } from "./public-error.ts";
import { bearerSession, createRoutes } from "./routes.ts";
import { createServices, type Services } from "./services.ts";
import { mayVisit, serveSite } from "./sites/serve-site.ts";
import { WebSocket } from "./web-socket.ts";

export type ServerOptions = {
  port: number;
  dataDir: string;
  /** The user names that get the administration panel. */
  admins: string[];
  openrouterKey: string | null;
  /** The built studio, which browsers get from this server too. */
  studioDir?: string | null;
};

/** An attached file of 50 MB travels as text. */
const MAX_MESSAGE_BYTES = 100 * 1024 * 1024;

type Visitor = "studio" | "link page" | "stranger";
/**
 * Who opens a session. The studio comes from the application, or from this server under a name that this computer or the settings
 * give it. Any other name that leads here may be a foreign site's own, so its pages get what an e-mailed link needs and no more.
 */
function visitorOf({ headers }: IncomingMessage, port: number, publicUrl: string | null): Visitor {
  const { origin, host } = headers;
  // No browser leaves it out.
  if (origin === undefined) return "studio";
  const known = ["velmo://app", "http://velmo-app.localhost", `http://127.0.0.1:${port}`, `http://localhost:${port}`];
  if (publicUrl && URL.canParse(publicUrl)) known.push(new URL(publicUrl).origin);
  if (known.includes(origin)) return "studio";
  return host && origin === `http://${host.toLowerCase()}` ? "link page" : "stranger";
}

export async function startServer({ port, studioDir = null, ...options }: ServerOptions) {
  const url = `http://127.0.0.1:${port}`;
  const answers: { handle?: (request: IncomingMessage, response: ServerResponse) => void } = {};
  // A model's answer takes as long as it takes.
  const server = createServer({ requestTimeout: 0 }, (request, response) => answers.handle?.(request, response));
  await new Promise<void>((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      reject(error.code === "EADDRINUSE" ? new Error(`Port ${port} is already in use on this computer.`) : error);
    });
    server.listen(port, "127.0.0.1", resolve);
  });
  // Only the one server that has the port may open the data.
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
    // A client may be gone at any moment, also while it is being refused.
    socket.on("error", () => socket.destroy());
    const path = (request.url ?? "").split("?")[0]!;
    const refuse = (status: string) => void socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
    const site = services.sites.find(request.headers.host);
    if (site !== undefined) {
      if (!site || !mayVisit(services, site, request)) return refuse("403 Forbidden");
      return sockets.handleUpgrade(request, socket, head, (client) => void serveSite(services, site, request, client));
    }
    const visitor = visitorOf(request, port, services.settings().publicUrl);
    if (visitor === "stranger") return refuse("403 Forbidden");
    if (path === "/api") {
      sockets.handleUpgrade(request, socket, head, (client) => serveSession(services, client, visitor));
    } else if (path.startsWith("/coworkers/")) {
      const session = bearerSession(services, request);
      if (!session) return refuse("401 Unauthorized");
      sockets.handleUpgrade(request, socket, head, (client) => followCoworkers(services.agents, session, client));
    } else refuse("404 Not Found");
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

/** One page's session, for as long as its connection lasts. */
function serveSession(services: Services, client: WebSocket, visitor: Visitor) {
  client.on("error", () => client.terminate());
  const over = new AbortController();
  client.once("close", () => over.abort());
  // Answers that are on their way still arrive.
  const close = () => void setTimeout(() => client.close(), 500).unref();
  const studio = new PublicApiTarget(services, { closed: over.signal, close });
  const options = {
    // The end of a connection is an error too, which nobody is left to read.
    onSendError: (error: Error) => (client.readyState === WebSocket.OPEN ? forThePage(error) : undefined),
    limits: { maxMessageSize: MAX_MESSAGE_BYTES },
  };
  if (visitor === "link page") return serveAnonymous(client, visitor, new LinkPagesTarget(studio), options);
  servePage(client, studio, options);
}
