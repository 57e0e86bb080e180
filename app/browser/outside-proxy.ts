/**
 * Proxy for connections from a project's pages to other computers. A page could send data there in any kind of request, so the proxy
 * decides by host only: for HTTP, WebSockets, preconnects and WebRTC alike.
 */
import { connect } from "node:net";
import { type Session, session, type WebContents } from "electron";
import { servesThisComputer } from "../common/loopback.ts";
import { openTunnel } from "../common/proxy-settings.ts";
import { CONNECTED, REFUSED, startSocksServer } from "./socks-server.ts";

/** Chromium uses no proxy for these hosts. `<-loopback>` removes its own list, which also contains link-local addresses. */
export const DIRECT_HOSTS = ["localhost", "*.localhost", "127.0.0.1", "[::1]"];
export const NO_OTHER_DIRECT_HOSTS = "<-loopback>";

/** Chromium gives up a connection after 30 s without a reply of its proxy. Pages close connections earlier that they don't need any more. */
const GIVES_UP_MS = 29_000;

type Decisions = {
  /** Whether a page may connect to a host, named as in a URL. The connection waits for the answer. */
  mayReach: (host: string) => Promise<boolean> | boolean;
  /** Called if a host was allowed only after the page's connection had timed out. */
  onLate?: () => void;
};

const proxied = new WeakSet<Session>();
/** Whether a page connects to other computers only through the proxy. */
export const usesOutsideProxy = (page: WebContents) => proxied.has(page.session);

/** Sends a partition's connections to other computers through a proxy. Call before the partition has a page. */
export async function useOutsideProxy(browsing: Session, decisions: Decisions) {
  proxied.add(browsing);
  const useProxy = (port: number) =>
    browsing.setProxy({
      proxyRules: `socks5://127.0.0.1:${port}`,
      proxyBypassRules: [NO_OTHER_DIRECT_HOSTS, ...DIRECT_HOSTS].join(";"),
    });
  // Nothing listens on port 9: if the proxy can't start, pages reach only this computer.
  await useProxy(9);
  const { port } = await startOutsideProxy(decisions);
  await useProxy(port);
}

export function startOutsideProxy({ mayReach, onLate }: Decisions) {
  return startSocksServer({
    async connectTo(page, { host, port }) {
      const start = Date.now();
      let hasTimedOut = false;
      page.once("close", () => {
        hasTimedOut = Date.now() - start > GIVES_UP_MS;
      });
      const name = host.includes(":") ? `[${host}]` : host;
      if (!servesThisComputer(name) && !(await mayReach(name))) return page.end(REFUSED);
      if (hasTimedOut) return onLate?.();
      if (page.destroyed) return;
      // Confirm before the server has answered: the page then gets the usual errors of a failed connection, not those of a proxy.
      page.pause().write(CONNECTED);
      try {
        const tunnel = await openTunnel(host, port, (url) => session.defaultSession.resolveProxy(url));
        const server = tunnel ?? connect({ host, port, autoSelectFamily: true, noDelay: true });
        server.on("error", () => server.destroy()).on("close", () => page.destroy());
        page.on("close", () => server.destroy());
        if (page.destroyed) server.destroy();
        page.pipe(server).pipe(page);
      } catch {
        page.destroy();
      }
    },
  });
}
