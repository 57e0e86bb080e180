/** Sends HTTPS requests through the system's proxy. Some company networks allow no direct connections. */
import http from "node:http";
import https from "node:https";
import { isIPv6 } from "node:net";
import type { Duplex } from "node:stream";
import type { buildConnector } from "undici";
import { isLoopbackHost } from "./loopback.ts";

const ANSWER_WITHIN = 10_000;

/** Returns the proxy list for a URL, such as "PROXY proxy:8080; DIRECT". */
type ResolveProxy = (url: string) => Promise<string>;

/** From now on, all HTTPS requests of this process use the system's proxy settings, with `fetch` and with `https`. */
export function followProxySettings(resolveProxy: ResolveProxy) {
  https.globalAgent = new ProxiedAgent(resolveProxy);
  const plain = globalThis.fetch;
  let ready: Promise<void> | undefined;
  globalThis.fetch = async (input, init) => {
    const { hostname } = new URL(input instanceof Request ? input.url : input);
    // Load `undici` at the first request: it takes 100 ms, which would delay the application's start.
    if (!isLoopbackHost(hostname)) {
      ready ??= proxyFetch(resolveProxy);
      await ready;
    }
    return plain(input, init);
  };
}

async function proxyFetch(resolveProxy: ResolveProxy) {
  const { Agent, buildConnector, setGlobalDispatcher } = await import("undici");
  const connect = buildConnector({});
  setGlobalDispatcher(
    new Agent({
      connect(options, done) {
        if (options.protocol !== "https:") return connect(options, done);
        openTunnel(options.hostname, options.port || 443, resolveProxy).then(
          // The tunnel through the proxy replaces a direct connection.
          (httpSocket) => connect({ ...options, ...(httpSocket && { httpSocket }) } as buildConnector.Options, done),
          (error) => done(error, null),
        );
      },
    }),
  );
}

class ProxiedAgent extends https.Agent {
  #resolveProxy: ResolveProxy;

  constructor(resolveProxy: ResolveProxy) {
    super({ keepAlive: true, timeout: 5_000 });
    this.#resolveProxy = resolveProxy;
  }

  override createConnection(options: https.RequestOptions, done: (error: Error | null, socket: Duplex) => void) {
    openTunnel(options.host ?? "localhost", options.port ?? 443, this.#resolveProxy)
      .then((socket) => super.createConnection(socket ? ({ ...options, socket } as https.RequestOptions) : options) as Duplex)
      .then(
        (socket) => done(null, socket),
        (error) => done(error, undefined as never),
      );
    return undefined;
  }
}

/** Returns a tunnel through the first proxy that works. Null for a direct connection, which is always used for this computer. */
export async function openTunnel(host: string, port: number | string, resolveProxy: ResolveProxy): Promise<Duplex | null> {
  if (isLoopbackHost(host)) return null;
  const target = `${isIPv6(host) ? `[${host}]` : host}:${port}`;
  let failure: unknown = null;
  for (const way of (await resolveProxy(`https://${target}/`)).split(";")) {
    const [kind, proxy] = way.trim().split(/\s+/);
    if (kind === "DIRECT") return null;
    if (!proxy || (kind !== "PROXY" && kind !== "HTTPS")) continue;
    try {
      return await tunnel(`${kind === "PROXY" ? "http" : "https"}://${proxy}`, target);
    } catch (error) {
      failure = error;
    }
  }
  if (failure) throw failure;
  return null;
}

function tunnel(proxy: string, target: string): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    const { request } = proxy.startsWith("https:") ? https : http;
    const { hostname, port } = new URL(proxy);
    const asked = request({
      hostname,
      port: port || undefined,
      method: "CONNECT",
      path: target,
      headers: { host: target },
      agent: false,
      timeout: ANSWER_WITHIN,
    });
    asked.once("connect", ({ statusCode }, socket) => {
      socket.setTimeout(0);
      if (statusCode === 200) return resolve(socket);
      socket.destroy();
      reject(new Error(`The proxy ${proxy} answered ${statusCode}.`));
    });
    asked.once("timeout", () => asked.destroy(new Error(`The proxy ${proxy} did not answer.`)));
    asked.once("error", reject).end();
  });
}
