import { EventEmitter } from "node:events";
import { schemeOf } from "./addresses.ts";
import { app } from "./app.ts";
import { type BeforeSendHeaders, type HeaderHook, requestThrough } from "./send-request.ts";

/** Limits the deletion to an origin and to some kinds of storage. By default everything is deleted. */
export type StorageChoice = { origin?: string; storages?: ("serviceworkers" | "cachestorage")[] };

type CookieDetails = {
  name: string;
  value: string;
  domain?: string;
  path?: string;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite: "unspecified" | "no_restriction" | "lax" | "strict";
  /** In seconds since 1970. A cookie without it ends with the browser. */
  expirationDate?: number;
};
export type Cookie = CookieDetails & { hostOnly: boolean; session: boolean };
export type NewCookie = Partial<CookieDetails> & { url: string };

/** The functions of a browser that a partition uses. */
type PartitionBrowser = {
  refreshPatterns: () => Promise<unknown>;
  clearStorage: (session: Session, options?: StorageChoice) => Promise<unknown>;
  clearCache: (session: Session) => Promise<unknown>;
  cookies: (session: Session) => Promise<Cookie[]>;
  setCookie: (session: Session, cookie: NewCookie) => Promise<void>;
};
/** Returns the browser of a partition, and starts it if necessary. Assigned by `browsers.ts`, which avoids a circular import. */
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

/** Details of a request for the observers. */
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

/** A partition: a Chromium profile if it is persistent, otherwise a browser context in memory. */
export class Session extends EventEmitter {
  readonly partition: string;
  readonly handlers = new Map<string, Handler>();
  beforeSendHeaders: HeaderHook = null;
  beforeRequest: BeforeRequest | null = null;
  /** Observers for requests: called for a redirect, the start of the response, its end, and an error. */
  observers: Record<"redirected" | "started" | "completed" | "failed", RequestObserver | null> = {
    redirected: null,
    started: null,
    completed: null,
    failed: null,
  };
  permission: PermissionHandler | null = null;
  userAgent: string | null = null;
  checksSpelling = true;
  /** Proxy of the partition. By default, the system's settings apply. */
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
      // A partition that serves pages will soon show one, so start Chromium now. With a screen that would show an empty window, so wait for
      // the page there.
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

  readonly cookies = {
    get: async (filter: { session?: boolean }) => {
      const all = await (await browsers.of(this)).cookies(this);
      return all.filter(({ session }) => session === (filter.session ?? session));
    },
    set: async (cookie: NewCookie) => (await browsers.of(this)).setCookie(this, cookie),
  };

  /** Sends a request of the application for this partition. The partition's header hook applies, but its cookies aren't sent. */
  fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    return requestThrough(this.beforeSendHeaders, new Request(input, init));
  }

  setPermissionRequestHandler(handler: PermissionHandler | null) {
    this.permission = handler;
  }

  /** Ignored: Chromium decides by the granted permissions. */
  setPermissionCheckHandler(
    _handler: (contents: unknown, permission: string, origin: string, details: { mediaType?: string }) => boolean,
  ) {}

  /**
   * Call before the partition's first page, and before its data is cleared: both may start its browser. Chromium can't change the proxy of a
   * context that is in use.
   */
  async setProxy(proxy: Session["proxy"]) {
    this.proxy = proxy;
  }

  /** Works only before the first page of a persistent partition. In memory, partitions use the dictionaries of their browser. */
  setSpellCheckerEnabled(isEnabled: boolean) {
    this.checksSpelling = isEnabled;
  }

  /** Returns the proxy from the environment variables, which Chromium uses without a desktop. */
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

  /** Deletes the stored data of this partition, or a part of it. */
  async clearStorageData(options?: StorageChoice) {
    await (await browsers.of(this)).clearStorage(this, options);
  }

  async clearCache() {
    await (await browsers.of(this)).clearCache(this);
  }

  /** Nothing to do: Chromium stores HTTP logins with the partition's connections, which end with its pages. */
  async clearAuthCache() {}

  /** Serves a request to a registered scheme. Returns null if this partition has no handler for it. */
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

/** Partitions with a page. Only their browsers need to know about a new hook. */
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
