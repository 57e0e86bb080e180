import type { Page } from "playwright-core";

/**
 * Delays the server's responses to a page, like a slow or stuck connection. Call this before the page opens.
 *
 *   const line = await slowConnection(page);
 *   const release = line.hold("listModels");
 *
 * `delay` is in ms, `speed` in bytes per second, both for each direction.
 */
export async function slowConnection(page: Page, delay = 0, speed = Number.POSITIVE_INFINITY) {
  const held = new Map<string, Promise<void>>();
  const failing = new Set<string>();
  /** Calls without a response, by number. */
  const open = new Map<number, string>();
  let drop = () => {};
  let isCut = false;
  await page.routeWebSocket(/\/api$|\/\.velmo\/app/, (socket) => {
    if (isCut) return void socket.close();
    const server = socket.connectToServer();
    let isOver = false;
    drop = () => {
      isOver = true;
      void socket.close();
      void server.close();
    };
    /** Returns a function that delivers messages in order, each after the time that the line needs for it. */
    const line = (deliver: (text: string | Buffer) => void) => {
      let freeAt = 0;
      let last = Promise.resolve();
      return (text: string | Buffer) => {
        freeAt = Math.max(freeAt, Date.now()) + (text.length / speed) * 1000;
        const arrivesAt = freeAt + delay;
        last = last.then(async () => {
          const wait = arrivesAt - Date.now();
          if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
          if (!isOver) deliver(text);
        });
      };
    };
    const toServer = line((text) => server.send(text));
    const toPage = line((text) => {
      socket.send(text);
      const [kind, call] = text[0] === "[" ? JSON.parse(String(text)) : [];
      if (kind === "resolve" || kind === "reject") open.delete(call);
    });
    open.clear();
    // The session protocol numbers calls in order; a response contains its call's number.
    let calls = 0;
    const waits = new Map<number, Promise<void>>();
    const failed = new Set<number>();
    socket.onMessage((text) => {
      const [kind, call] = JSON.parse(String(text));
      if (kind === "push" || kind === "stream") {
        calls++;
        const request = JSON.stringify(call);
        open.set(calls, request);
        for (const [method, until] of held) if (request.includes(`"${method}"`)) waits.set(calls, until);
        for (const method of failing) if (request.includes(`"${method}"`) && failing.delete(method)) failed.add(calls);
      }
      toServer(text);
    });
    server.onMessage(async (text) => {
      // Large messages arrive in parts.
      const [kind, call] = text[0] === "[" ? JSON.parse(String(text)) : [];
      const isResponse = kind === "resolve" || kind === "reject";
      if (isResponse) await waits.get(call);
      const fails = isResponse && failed.delete(call);
      toPage(fails ? JSON.stringify(["reject", call, ["error", "Error", "The server failed."]]) : text);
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
    /** Whether the page has the responses to all calls of a server method. */
    isAnswered: (method: string) => ![...open.values()].some((request) => request.includes(`"${method}"`)),
    /** Lets the next call of a server method fail. */
    failOnce: (method: string) => void failing.add(method),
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
