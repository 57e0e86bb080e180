/**
 * Proxy for connections from a project's pages to other computers, and to other programs of this computer. A page could send data there in
 * any kind of request, so the proxy decides by host and port only: for HTTP, WebSockets, preconnects and WebRTC alike.
 */
import { connect } from "node:net";
import { type Session, session, type WebContents } from "electron";
import { servesThisComputer } from "../common/loopback.ts";
import { openTunnel } from "../common/proxy-settings.ts";
import { takesConnections } from "../programs/ports.ts";
import { isOnThisComputer } from "./addresses.ts";
import { CONNECTED, REFUSED, startSocksServer } from "./socks-server.ts";

/** The names of this computer for which Chromium may use no proxy. */
export const DIRECT_HOSTS = ["localhost", "*.localhost", "127.0.0.1", "[::1]"];
/** Removes Chromium's own list of such hosts, which also contains link-local addresses. */
export const NO_OTHER_DIRECT_HOSTS = "<-loopback>";

/** Chromium gives up a connection after 30 s without a reply of its proxy. Pages close connections earlier that they don't need any more. */
const GIVES_UP_MS = 29_000;

export type OutsideDecisions = {
  /**
   * Whether a page may connect to a host, named as in a URL, or to another program of this computer, named "localhost:5432". The connection
   * waits for the answer.
   */
  mayReach: (host: string) => Promise<boolean> | boolean;
  /** Whether a process of the page's own project listens on a port of this computer. */
  isOwnPort: (port: number) => Promise<boolean> | boolean;
  /** Called if a host was allowed only after the page's connection had timed out. */
  onLate?: () => void;
};

/** For each session with a proxy, the ports of this computer at which the person or the agent has opened a page. */
const openedPorts = new WeakMap<Session, Set<number>>();
/** Whether a page connects to other computers only through the proxy. */
export const usesOutsideProxy = (page: WebContents) => openedPorts.has(page.session);

const portOf = (url: string) => Number(new URL(url).port || (url.startsWith("https:") ? 443 : 80));

/** Call before loading a URL that the person or the agent opens. Its port then needs no question. */
export function allowOpenedPort(browsing: Session, url: string) {
  if (isOnThisComputer(url)) openedPorts.get(browsing)?.add(portOf(url));
}

/** Ports of this computer that refused the last connection through a proxy. */
const closedPorts = new Set<number>();
/** Returns the cause of a failed request. Chromium doesn't notice behind a proxy that a server of this computer isn't running. */
export const causeOf = (error: string, url: string) =>
  isOnThisComputer(url) && closedPorts.has(portOf(url))
    ? error.replace(/ERR_(?!ABORTED|SOCKS)\w+/, "ERR_CONNECTION_REFUSED")
    : error;

/**
 * Sends a partition's connections through a proxy. Call before the partition has a page. `ownUrl`: URL of the project's page, whose port needs
 * no proxy: a dev server may serve thousands of files.
 */
export async function useOutsideProxy(browsing: Session, decisions: OutsideDecisions, ownUrl?: string) {
  const opened = new Set<number>();
  openedPorts.set(browsing, opened);
  // Chromium would download dictionaries through the proxy, and the person would be asked about their host.
  browsing.setSpellCheckerEnabled(false);
  const direct = ownUrl ? DIRECT_HOSTS.map((host) => `${host}:${portOf(ownUrl)}`) : [];
  const useProxy = (port: number) =>
    browsing.setProxy({
      proxyRules: `socks5://127.0.0.1:${port}`,
      proxyBypassRules: [NO_OTHER_DIRECT_HOSTS, ...direct].join(";"),
    });
  // Nothing listens on port 9: if the proxy can't start, pages reach only their own server.
  await useProxy(9);
  const { port } = await startOutsideProxy(decisions, opened);
  await useProxy(port);
}

export function startOutsideProxy({ mayReach, isOwnPort, onLate }: OutsideDecisions, opened: ReadonlySet<number> = new Set()) {
  /** Cache of `isOwnPort`, which takes up to a second on Windows. */
  const ownPorts = new Map<number, Promise<boolean> | boolean>();
  async function isOwn(port: number) {
    const answer = ownPorts.get(port) ?? isOwnPort(port);
    ownPorts.set(port, answer);
    // Another program may get the port after the project has ended.
    if (await answer) ownPorts.delete(port);
    return answer;
  }
  async function mayReachPort(address: string, port: number) {
    if (opened.has(port)) return true;
    // Ask nothing if the port is closed: the project's server may be restarting.
    if (!ownPorts.has(port) && !(await takesConnections(`http://${address}:${port}`))) return true;
    return (await isOwn(port)) || mayReach(`localhost:${port}`);
  }

  return startSocksServer({
    async connectTo(page, { host: asked, port }) {
      // Only browsers resolve all names that end in ".localhost".
      const host = asked.replace(/^.+\.localhost\.?$/, "localhost");
      const start = Date.now();
      let hasTimedOut = false;
      page.once("close", () => {
        hasTimedOut = Date.now() - start > GIVES_UP_MS;
      });
      const name = host.includes(":") ? `[${host}]` : host;
      const isLocal = servesThisComputer(name);
      if (!(await (isLocal ? mayReachPort(name, port) : mayReach(name)))) return page.end(REFUSED);
      if (hasTimedOut) return onLate?.();
      if (page.destroyed) return;
      // Confirm before the server has answered: the page then gets the usual errors of a failed connection, not those of a proxy.
      page.pause().write(CONNECTED);
      try {
        const tunnel = await openTunnel(host, port, (url) => session.defaultSession.resolveProxy(url));
        const server = tunnel ?? connect({ host, port, autoSelectFamily: true, noDelay: true });
        server.on("error", () => server.destroy()).on("close", () => page.destroy());
        if (isLocal) {
          server.once("connect", () => closedPorts.delete(port));
          server.once("error", ({ code }: NodeJS.ErrnoException) => code === "ECONNREFUSED" && closedPorts.add(port));
        }
        page.on("close", () => server.destroy());
        if (page.destroyed) server.destroy();
        page.pipe(server).pipe(page);
      } catch {
        page.destroy();
      }
    },
  });
}
