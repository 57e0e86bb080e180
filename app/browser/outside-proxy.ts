/**
 * Proxy for connections from a project's pages to other computers, and to other programs of this computer. A page could send data there in
 * any kind of request, so the proxy decides by host and port only: for HTTP, WebSockets, preconnects and WebRTC alike.
 */
import { connect, type Socket } from "node:net";
import { type Session, session, type WebContents } from "electron";
import { openTunnel } from "../common/proxy-settings.ts";
import { takesConnections } from "../programs/ports.ts";
import { isLocalHost, isOnThisComputer, resolveDomain } from "./addresses.ts";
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

/** Decides which connections of a partition's pages need a question. */
function createLimits({ mayReach, isOwnPort }: OutsideDecisions) {
  /** Cache of `isOwnPort`, which takes up to a second on Windows. */
  const ownPorts = new Map<number, Promise<boolean> | boolean>();
  async function isOwn(port: number) {
    const answer = ownPorts.get(port) ?? isOwnPort(port);
    ownPorts.set(port, answer);
    // Another program may get the port after the project has ended.
    if (await answer) ownPorts.delete(port);
    return answer;
  }
  /**
   * The port of the partition's only page, which needs no permission. The proxy can't tell pages apart, so the value is null if the partition
   * may also have a page of another port.
   */
  let freePort: number | null = null;
  /** Connections to `freePort`. */
  const connections = new Set<Socket>();
  function setFreePort(port: number | null) {
    if (port === freePort) return;
    freePort = port;
    // Chromium would use idle connections for the next page, too.
    for (const connection of connections) connection.destroy();
  }

  async function mayReachPort(name: string, port: number, connection?: Socket): Promise<boolean> {
    // Ask nothing if the port is closed: the project's server may be restarting.
    if (!ownPorts.has(port) && !(await takesConnections(`http://${name}:${port}`))) return true;
    if (await isOwn(port)) {
      setFreePort(null);
      return true;
    }
    if (port !== freePort) return mayReach(`localhost:${port}`);
    if (connection) connections.add(connection);
    connection?.once("close", () => connections.delete(connection));
    return true;
  }
  return {
    /** Whether a page may connect to a host, named as in a URL. `connection`: the one that waits for the answer. */
    mayConnect: async (name: string, port: number, connection?: Socket): Promise<boolean> =>
      isLocalHost(name) ? mayReachPort(name, port, connection) : mayReach(name),
    open(port: number, hasOtherPages: boolean) {
      if (port !== freePort) setFreePort(hasOtherPages ? null : port);
    },
  };
}

/** The limits of each session with a proxy. */
const limits = new WeakMap<Session, ReturnType<typeof createLimits>>();
/** Whether a page connects to other computers only through the proxy. */
export const usesOutsideProxy = (page: WebContents) => limits.has(page.session);

const portOf = (url: string) => Number(new URL(url).port || (url.startsWith("https:") ? 443 : 80));
/** Only browsers resolve all names that end in ".localhost". */
const resolvableHost = (host: string) => host.replace(/^.+\.localhost\.?$/, "localhost");

/**
 * Call before loading a URL that the person or the agent opens. Its port then needs no permission, until the partition has a page of another
 * port. `hasOtherPages`: the partition has other pages, which could use the port, too.
 */
export function allowOpenedPort(browsing: Session, url: string, hasOtherPages = false) {
  if (isOnThisComputer(url)) limits.get(browsing)?.open(portOf(url), hasOtherPages);
}

/**
 * Whether a page may open a URL outside its partition. The URL can contain data, so a page with a proxy needs the same permission as for a
 * connection.
 */
export async function mayOpenOutside(page: WebContents, url: string): Promise<boolean> {
  const limit = limits.get(page.session);
  if (!limit) return true;
  const mayOpen = await limit.mayConnect(resolvableHost(new URL(url).hostname), portOf(url));
  if (mayOpen) await resolveDomain(url);
  return mayOpen;
}

/**
 * Blocks pages of this computer in frames of websites, whose partitions have no proxy. The agent may have written the framed page. Chromium
 * blocks such frames only for public websites, and not if this computer has a public address. Call when the page is created.
 */
export function blockLocalFrames(page: WebContents) {
  if (usesOutsideProxy(page)) return;
  const check = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
    if (event.isMainFrame === false && isOnThisComputer(event.url) && !isOnThisComputer(page.getURL())) event.preventDefault();
  };
  page.on("will-frame-navigate", check);
  page.on("will-redirect", check);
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
  const own = createLimits(decisions);
  limits.set(browsing, own);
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
  const { port } = await startOutsideProxy(decisions, own);
  await useProxy(port);
}

export function startOutsideProxy(decisions: OutsideDecisions, { mayConnect } = createLimits(decisions)) {
  return startSocksServer({
    async connectTo(page, { host: asked, port }) {
      const host = resolvableHost(asked);
      const start = Date.now();
      let hasTimedOut = false;
      page.once("close", () => {
        hasTimedOut = Date.now() - start > GIVES_UP_MS;
      });
      const name = host.includes(":") ? `[${host}]` : host;
      if (!(await mayConnect(name, port, page))) return page.end(REFUSED);
      if (hasTimedOut) return decisions.onLate?.();
      if (page.destroyed) return;
      const isLocal = isLocalHost(name);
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
