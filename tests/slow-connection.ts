import type { Page } from "playwright-core";

/**
 * Delays the server's responses to a page, like a slow or stuck connection. Call this before the page opens.
 *
 *   const line = await slowLine(page);
 *   const letGo = line.hold("listModels");
 *
 * `delay` is in ms per message and direction.
 */
export async function slowConnection(page: Page, delay = 0) {
  const held = new Map<string, Promise<void>>();
  let drop = () => {};
  let isCut = false;
  await page.routeWebSocket(/\/api$|\/\.velmo\/app/, (socket) => {
    if (isCut) return void socket.close();
    const server = socket.connectToServer();
    drop = () => {
      void socket.close();
      void server.close();
    };
    // The session protocol numbers calls in order; a response contains its call's number.
    let calls = 0;
    const waits = new Map<number, Promise<void>>();
    socket.onMessage((text) => {
      const [kind, call] = JSON.parse(String(text));
      if (kind === "push" || kind === "stream") {
        calls++;
        for (const [method, until] of held) if (JSON.stringify(call).includes(`"${method}"`)) waits.set(calls, until);
      }
      if (delay) setTimeout(() => server.send(text), delay);
      else server.send(text);
    });
    server.onMessage(async (text) => {
      const [kind, call] = JSON.parse(String(text));
      if (kind === "resolve" || kind === "reject") await waits.get(call);
      if (delay) setTimeout(() => socket.send(text), delay);
      else socket.send(text);
    });
  });
  return {
    /** Drops the connection. The page may reconnect. */
    drop: () => drop(),
    /** Drops the connection and every new one until the returned function is called. */
    cut(): () => void {
      isCut = true;
      drop();
      return () => {
        isCut = false;
      };
    },
    /** Delays the responses of a server method until the returned function is called. */
    hold(method: string): () => void {
      const { promise, resolve } = Promise.withResolvers<void>();
      held.set(method, promise);
      return () => {
        held.delete(method);
        resolve();
      };
    },
  };
}
