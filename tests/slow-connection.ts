import type { Page } from "playwright-core";

/**
 * Lets a test keep back what the server answers to a page, as a slow or stuck line does. Call it before the page opens.
 *
 *   const line = await slowLine(page);
 *   const letGo = line.hold("listModels");
 *
 * `delay` is what every message takes, each way.
 */
export async function slowLine(page: Page, delay = 0) {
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
    // The session numbers its calls in their order, and an answer names the number of its call.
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
    /** Breaks the connection, with whatever is on its way. The page may make another. */
    drop: () => drop(),
    /** Breaks it, and each that the page makes after that, until the returned function is called. */
    cut(): () => void {
      isCut = true;
      drop();
      return () => {
        isCut = false;
      };
    },
    /** Keeps back the answers to a method of the server, until the returned function is called. */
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
