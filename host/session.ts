import { EventEmitter } from "node:events";
import { schemeOf } from "./addresses.ts";
import { app } from "./app.ts";
import { type BeforeSendHeaders, type HeaderHook, requestThrough } from "./send-request.ts";

/** One origin's part of what pages stored, and some kinds of it; without them all. */
export type StorageChoice = { origin?: string; storages?: ("serviceworkers" | "cachestorage")[] };

/** What a partition asks of the Chromium that holds its pages. */
type PartitionBrowser = {
  refreshPatterns: () => Promise<unknown>;
  clearStorage: (session: Session, options?: StorageChoice) => Promise<unknown>;
  clearCache: (session: Session) => Promise<unknown>;
};
/** The browser of a partition, started when it is first asked for; `browsers.ts` fills it in, so that this file needs no browser. */
export const browsers = {
  of: (_session: Session): Promise<PartitionBrowser> => Promise.reject(new Error("There is no browser yet.")),
};

type Handler = (request: Request) => Response | Promise<Response>;
type BeforeRequest = (
  details: { url: string; method: string; resourceType: string; uploadData?: { bytes: Buffer }[] },
  callback: (answer: { cancel?: boolean; redirectURL?: string }) => void,
) => void;

type PermissionHandler = (
  contents: unknown,
  permission: string,
  callback: (granted: boolean) => void,
  details: { requestingUrl: string; mediaTypes?: ("audio" | "video")[] },
) => void;

/** What a partition's observers hear about one request of its pages. */
export type RequestEnd = {
  id: number;
  url: string;
  method: string;
  resourceType: string;
  webContentsId: number;
  timestamp: number;
  fromCache: boolean;
  statusCode: number;
  statusLine: string;
  error: string;
};
type RequestObserver = (details: RequestEnd) => void;

/** One browsing partition: a Chromium profile of its own when persistent, a browser context when it lives in memory. */
export class Session extends EventEmitter {
  readonly partition: string;
  readonly handlers = new Map<string, Handler>();
  beforeSendHeaders: HeaderHook = null;
  beforeRequest: BeforeRequest | null = null;
  /** Told when a request of this partition's pages is sent elsewhere, and when its answer begins, is there whole, or fails. */
  observers: Record<"redirected" | "started" | "completed" | "failed", RequestObserver | null> = {
    redirected: null,
    started: null,
    completed: null,
    failed: null,
  };
  permission: PermissionHandler | null = null;
  userAgent: string | null = null;
  /** The way that its pages take to the network; the computer's own settings without one. */
  proxy: { proxyRules?: string; proxyBypassRules?: string } = {};

  constructor(partition: string) {
    super();
    this.partition = partition;
  }

  get persistent() {
    return this.partition === "" || this.partition.startsWith("persist:");
  }

  readonly protocol = {
    handle: (scheme: string, handler: Handler) => {
      this.handlers.set(scheme, handler);
      // Whoever serves pages will soon show one: Chromium starts while the shell goes on with its own start.
      // On a screen that would be an empty window, so there it waits for the page.
      if (this.persistent && !app.hasScreen) void browsers.of(this).catch(() => {});
    },
  };

  readonly webRequest = {
    onBeforeSendHeaders: (...given: [BeforeSendHeaders] | [{ urls: string[] }, BeforeSendHeaders]) => {
      const [{ urls }, listener] = given.length === 2 ? given : [{ urls: ["<all_urls>"] }, given[0]];
      this.beforeSendHeaders = { urls, listener };
      this.#refresh();
    },
    onBeforeRequest: (listener: BeforeRequest | null) => {
      this.beforeRequest = listener;
      this.#refresh();
    },
    onBeforeRedirect: (listener: RequestObserver | null) => {
      this.observers.redirected = listener;
    },
    onResponseStarted: (listener: RequestObserver | null) => {
      this.observers.started = listener;
    },
    onCompleted: (listener: RequestObserver | null) => {
      this.observers.completed = listener;
    },
    onErrorOccurred: (listener: RequestObserver | null) => {
      this.observers.failed = listener;
    },
  };

  /** A request of the shell's own, sent as this partition: its header hook applies, cookies of its pages do not. */
  fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    return requestThrough(this.beforeSendHeaders, new Request(input, init));
  }

  setPermissionRequestHandler(handler: PermissionHandler | null) {
    this.permission = handler;
  }

  /** Chromium answers by what was granted. */
  setPermissionCheckHandler(
    _handler: (contents: unknown, permission: string, origin: string, details: { mediaType?: string }) => boolean,
  ) {}

  /** For a partition in memory, and from its next first page on: Chromium can't change the way of one that is in use. */
  async setProxy(proxy: Session["proxy"]) {
    this.proxy = proxy;
  }

  /** What this computer's settings say, as far as they stand where Chromium looks for them without a desktop. */
  async resolveProxy(url: string) {
    const { protocol, hostname, port } = new URL(url);
    const read = (name: string) => process.env[name] || process.env[name.toUpperCase()];
    const set = read(`${protocol.slice(0, -1)}_proxy`) ?? read("all_proxy");
    const near = ["localhost", "127.0.0.1", "[::1]", ...(read("no_proxy") ?? "").split(/[\s,]+/)].some((entry) => {
      const name = entry.toLowerCase().replace(/^\*?\./, "");
      return name === "*" || (name && [hostname, `${hostname}:${port}`].some((host) => `.${host}`.endsWith(`.${name}`)));
    });
    return set && !near ? `PROXY ${new URL(set.includes("://") ? set : `http://${set}`).host}` : "DIRECT";
  }

  setUserAgent(userAgent: string) {
    this.userAgent = userAgent;
  }

  getUserAgent() {
    return this.userAgent ?? usualUserAgent;
  }

  /** Empties what this partition's pages stored, or what is chosen of it. */
  async clearStorageData(options?: StorageChoice) {
    await (await browsers.of(this)).clearStorage(this, options);
  }

  async clearCache() {
    await (await browsers.of(this)).clearCache(this);
  }

  /** Chromium keeps sign-ins to web servers with the partition's connections, which end with its pages. */
  async clearAuthCache() {}

  /** Answers a request for a registered scheme, or none when this partition does not serve it. */
  async serve(address: string, request: () => Request): Promise<Response | null> {
    const scheme = schemeOf(address);
    const handler = scheme && this.handlers.get(scheme);
    return handler ? handler(request()) : null;
  }

  #refresh() {
    if (live.has(this)) void browsers.of(this).then((browser) => browser.refreshPatterns());
  }
}

let usualUserAgent = "";
export function setUsualUserAgent(userAgent: string) {
  usualUserAgent = userAgent;
}

/** Partitions with a page: only these have a browser to tell about a new hook. */
export const live = new WeakSet<Session>();
const sessions = new Map<string, Session>();

function fromPartition(partition: string, _options?: { cache?: boolean }): Session {
  const known = sessions.get(partition);
  if (known) return known;
  const made = new Session(partition);
  sessions.set(partition, made);
  return made;
}

export const session = {
  fromPartition,
  get defaultSession() {
    return fromPartition("");
  },
};
