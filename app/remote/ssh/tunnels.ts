/** SSH tunnels: a port on a server's loopback address becomes available on this computer's loopback address. */

import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import type { Result, Tunnel } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { SshSession } from "./ssh-session.ts";

type Connections = {
  get: (id: string) => Promise<Pick<SshSession, "forward">>;
  hold: (id: string) => () => void;
};

/** The listeners at `127.0.0.1` and `::1`. */
type Listeners = readonly [ipv4: Server, ipv6: Server];
type Open = {
  view: Tunnel;
  listeners: Listeners;
  locals: Set<Socket>;
  /** The SSH connection that is held open for the tunnel. */
  session: unknown;
  release: () => void;
};
type Opening = { answer: Promise<Opened>; isWanted: boolean };
export type Opened = Result<Tunnel & { reused: boolean }>;

const LOOPBACK = "127.0.0.1";
/** Maximum number of attempts to find a local port. A port assigned by the system may be in use on `::1`. */
const MAX_TRIES = 20;

const isWhole = (value: number, least: number) => Number.isInteger(value) && value >= least && value <= 65_535;

const listenAt = (listener: Server, port: number, host: string) =>
  new Promise<number>((resolve, reject) => {
    listener.once("error", reject);
    listener.listen(port, host, () => {
      listener.off("error", reject);
      resolve((listener.address() as AddressInfo).port);
    });
  });

/**
 * Listens on a port at both loopback addresses and returns the port. Port 0: the system chooses one. Browsers try `::1` first for
 * "localhost", so another program that listens there would get the tunnel's requests.
 */
async function listenOn([ipv4, ipv6]: Listeners, port: number): Promise<number> {
  const found = await listenAt(ipv4, port, LOOPBACK);
  try {
    await listenAt(ipv6, found, "::1");
  } catch (error) {
    // Without IPv6, no other program can listen there either.
    if (/^(?:EADDRNOTAVAIL|EAFNOSUPPORT)$/.test((error as NodeJS.ErrnoException).code ?? "")) return found;
    await new Promise((resolve) => ipv4.close(resolve));
    throw error;
  }
  return found;
}

async function listenSomewhere(listeners: Listeners): Promise<number> {
  for (let tries = 1; ; tries++) {
    try {
      return await listenOn(listeners, 0);
    } catch (error) {
      if (tries >= MAX_TRIES) throw error;
    }
  }
}

const keyOf = (id: string, remotePort: number) => `${id}:${remotePort}`;

export function createTunnels({ connections }: { connections: Connections }) {
  const tunnels = new Map<string, Open>();
  const openings = new Map<string, Opening>();

  /** Forwards a local connection to the server. Reconnects to the server first if the SSH connection was lost. */
  async function lead(tunnel: Open, local: Socket) {
    const { hostId, remotePort } = tunnel.view;
    tunnel.locals.add(local);
    local.once("close", () => tunnel.locals.delete(local));
    local.on("error", () => local.destroy());
    try {
      const session = await connections.get(hostId);
      if (local.destroyed) return;
      if (session !== tunnel.session) {
        tunnel.release();
        tunnel.release = connections.hold(hostId);
        tunnel.session = session;
      }
      const channel = await session.forward(remotePort);
      channel.on("error", () => local.destroy());
      // Data that was already received is still sent.
      channel.once("close", () => local.end(() => local.destroy()));
      local.once("close", () => channel.destroy());
      if (local.destroyed) channel.destroy();
      else local.pipe(channel).pipe(local);
    } catch {
      local.destroy();
    }
  }

  function listen(listeners: Listeners, remotePort: number, localPort: number): Promise<number> {
    if (localPort) return listenOn(listeners, localPort);
    if (remotePort < 1_024) return listenSomewhere(listeners);
    return listenOn(listeners, remotePort).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE" || error.code === "EACCES") return listenSomewhere(listeners);
      throw error;
    });
  }

  async function make(host: ServerRecord, remotePort: number, localPort: number, opening: Opening): Promise<Opened> {
    const { id: hostId, name: hostName } = host;
    let session: unknown;
    try {
      session = await connections.get(hostId);
    } catch (error) {
      return refuse(`Could not reach ${hostName}: ${(error as Error).message}`);
    }
    const release = connections.hold(hostId);
    const listeners: Listeners = [createServer({ allowHalfOpen: true }), createServer({ allowHalfOpen: true })];
    let port: number;
    try {
      port = await listen(listeners, remotePort, localPort);
    } catch (error) {
      release();
      const { code, message } = error as NodeJS.ErrnoException;
      const isTaken = localPort !== 0 && code === "EADDRINUSE";
      return refuse(
        isTaken ? `Port ${localPort} on this computer is already in use.` : `Could not listen on this computer: ${message}`,
      );
    }
    if (!opening.isWanted) {
      release();
      for (const listener of listeners) listener.close();
      return refuse(`The tunnel to port ${remotePort} on ${hostName} was closed while it was being opened.`);
    }
    const view = { hostId, hostName, remotePort, localPort: port, url: `http://localhost:${port}/` };
    const tunnel: Open = { view, listeners, locals: new Set(), session, release };
    for (const listener of listeners) {
      listener.on("connection", (local) => void lead(tunnel, local));
      listener.on("error", (error) => console.error("[velmo] a tunnel could not take a connection:", error.message));
    }
    tunnels.set(keyOf(hostId, remotePort), tunnel);
    return { ok: true, ...view, reused: false };
  }

  function close(id: string, remotePort: number): boolean {
    const key = keyOf(id, remotePort);
    const tunnel = tunnels.get(key);
    if (!tunnel) return false;
    tunnels.delete(key);
    tunnel.release();
    for (const local of tunnel.locals) local.destroy();
    for (const listener of tunnel.listeners) listener.close();
    return true;
  }

  return {
    /** Opens a tunnel to a port of a server, or returns the existing one. `localPort` 0: any free port. */
    async open(host: ServerRecord, remotePort: number, localPort = 0): Promise<Opened> {
      if (!isWhole(remotePort, 1)) return refuse("That is not a port number (1 to 65535).");
      if (localPort !== 0 && !isWhole(localPort, 1_024)) return refuse("The local port must be 1024 or higher.");
      const key = keyOf(host.id, remotePort);
      const known = tunnels.get(key);
      if (known) return { ok: true, ...known.view, reused: true };
      const other = openings.get(key);
      if (other?.isWanted) {
        const answer = await other.answer;
        return answer.ok ? { ...answer, reused: true } : answer;
      }
      const opening = { isWanted: true } as Opening;
      openings.set(key, opening);
      opening.answer = make(host, remotePort, localPort, opening).finally(() => {
        if (openings.get(key) === opening) openings.delete(key);
      });
      return opening.answer;
    },

    list: (): Tunnel[] => [...tunnels.values()].map(({ view }) => ({ ...view })),

    /** Returns the tunnel that a localhost URL belongs to, or null. */
    forUrl(address: string): { hostId: string; remotePort: number } | null {
      if (!URL.canParse(address)) return null;
      const { protocol, hostname, port } = new URL(address);
      if (protocol !== "http:" || (hostname !== "localhost" && hostname !== LOOPBACK)) return null;
      const localPort = Number(port || 80);
      const found = [...tunnels.values()].find(({ view }) => view.localPort === localPort);
      return found ? { hostId: found.view.hostId, remotePort: found.view.remotePort } : null;
    },

    close,

    /** Closes the tunnels of one server, or all, including those being opened. */
    closeAll(id?: string) {
      for (const [key, opening] of openings) if (id === undefined || key.startsWith(`${id}:`)) opening.isWanted = false;
      for (const { view } of [...tunnels.values()]) {
        if (id === undefined || view.hostId === id) close(view.hostId, view.remotePort);
      }
    },
  };
}

export type Tunnels = ReturnType<typeof createTunnels>;
