import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { newWebSocketRpcSession } from "capnweb";
import { WebSocket, WebSocketServer } from "ws";
import { followCoworkers } from "./coworkers.ts";
import { PublicApiTarget } from "./public-api.ts";
import { forThePage } from "./refusal.ts";
import { bearerSession, createRoutes } from "./routes.ts";
import { createServices, type Services } from "./services.ts";

// The session library asks the global class what state a socket is in; Node has one only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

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

/** Only the studio's own pages, and pages of this server, may open a session. */
export function isStudioOrigin(origin: string | undefined, port: number, publicUrl: string | null = null): boolean {
  if (!origin) return true;
  if (origin === "velmo://app" || origin === "http://velmo-app.localhost") return true;
  if (publicUrl && URL.canParse(publicUrl) && origin === new URL(publicUrl).origin) return true;
  return [`http://127.0.0.1:${port}`, `http://localhost:${port}`].includes(origin);
}

export async function startServer({ port, studioDir = null, ...options }: ServerOptions) {
  const url = `http://127.0.0.1:${port}`;
  // Browsers reach this server by any name that leads here, and its pages then come from there.
  const ownNames = new Set<string>();
  const answers: { handle?: (request: IncomingMessage, response: ServerResponse) => void } = {};
  // A model's answer takes as long as it takes.
  const server = createServer({ requestTimeout: 0 }, (request, response) => {
    const { accept, host } = request.headers;
    if (host && accept?.includes("text/html") && ownNames.size < 100) ownNames.add(`http://${host.toLowerCase()}`);
    answers.handle?.(request, response);
  });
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
    const path = new URL(request.url ?? "/", url).pathname;
    const refuse = (status: string) => void socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
    const { origin } = request.headers;
    if (!ownNames.has(origin ?? "") && !isStudioOrigin(origin, port, services.settings().publicUrl))
      return refuse("403 Forbidden");
    if (path === "/api") {
      sockets.handleUpgrade(request, socket, head, (client) => serveStudio(services, client));
    } else if (path.startsWith("/coworkers/")) {
      const session = bearerSession(services, request);
      if (!session) return refuse("401 Unauthorized");
      sockets.handleUpgrade(request, socket, head, (client) => followCoworkers(services.agents, session, client));
    } else refuse("404 Not Found");
  });
  console.log(`serving on ${url}`);
  return {
    url,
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
function serveStudio(services: Services, client: WebSocket) {
  const over = new AbortController();
  client.once("close", () => over.abort());
  // Answers that are on their way still arrive.
  const close = () => void setTimeout(() => client.close(), 500).unref();
  const root = new PublicApiTarget(services, { closed: over.signal, close });
  newWebSocketRpcSession(client as unknown as globalThis.WebSocket, root, {
    // The end of a connection is an error too, which nobody is left to read.
    onSendError: (error) => (client.readyState === WebSocket.OPEN ? forThePage(error) : undefined),
    limits: { maxMessageSize: MAX_MESSAGE_BYTES },
  });
}
