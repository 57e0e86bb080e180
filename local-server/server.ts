import { mkdirSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { newWebSocketRpcSession } from "capnweb";
import { WebSocket, WebSocketServer } from "ws";
import { PublicApiTarget } from "./public-api.ts";

// The session library asks the global class what state a socket is in; Node has one only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

export type ServerOptions = { port: number; dataDir: string; admins: string[]; openrouterKey: string | null };

/** Only the studio's own pages, and pages of this server, may open a session. */
export function isStudioOrigin(origin: string | undefined, port: number): boolean {
  if (!origin) return true;
  if (origin === "velmo://app" || origin === "http://velmo-app.localhost") return true;
  return [`http://127.0.0.1:${port}`, `http://localhost:${port}`].includes(origin);
}

export async function startServer({ port, dataDir }: ServerOptions) {
  mkdirSync(dataDir, { recursive: true });
  const server = createServer(handle);
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 256 * 1024 * 1024 });
  server.on("upgrade", (request, socket, head) => {
    const path = new URL(request.url ?? "/", "http://localhost").pathname;
    if (path !== "/api" || !isStudioOrigin(request.headers.origin, port)) {
      socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
      return;
    }
    sockets.handleUpgrade(request, socket, head, (client) => {
      newWebSocketRpcSession(client as unknown as globalThis.WebSocket, new PublicApiTarget());
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      reject(error.code === "EADDRINUSE" ? new Error(`Port ${port} is already in use on this computer.`) : error);
    });
    server.listen(port, "127.0.0.1", resolve);
  });
  console.log(`serving on http://127.0.0.1:${port}`);
  return {
    url: `http://127.0.0.1:${port}`,
    async close() {
      for (const client of sockets.clients) client.terminate();
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function handle(request: IncomingMessage, response: ServerResponse) {
  const { pathname } = new URL(request.url ?? "/", "http://localhost");
  request.resume();
  if (pathname === "/" || /^\/(support\/|about|privacy|terms)$/.test(pathname)) {
    response.writeHead(200, { "content-type": "text/html; charset=utf-8" });
    response.end("<!doctype html><title>Velmo</title><p>This is the built-in server of Velmo Test. Use the application.</p>");
    return;
  }
  response.writeHead(404, { "content-type": "application/json" });
  response.end(JSON.stringify({ error: { message: "Nothing is served at this address." } }));
}
