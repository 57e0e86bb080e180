import { setTimeout as pause } from "node:timers/promises";
import { type Session, session } from "electron";
import { DIRECT_HOSTS, NO_OTHER_DIRECT_HOSTS, startOutsideProxy } from "../../browser/outside-proxy.ts";
import { openHiddenWindow, refuseDownloads } from "../../window/hidden-window.ts";
import { isData } from "./failed-requests.ts";
import type { FailedRequest } from "./quality.ts";
import { createRequestGuard, isPage, type RequestGuard } from "./request-guard.ts";
import { type Picture, readPicture } from "./screenshot-diff.ts";
import { startWebSocketProxy } from "./websocket-proxy.ts";

/** Initial size of the page in px. */
const SIZE = { width: 1280, height: 800 };
const PARTITION = "velmo-preview-verify";
const WORLD = 1_401;
/** How long, in ms, requests are still blocked after the window has closed: a page may send stored data while it ends. */
const ENDING_MS = 15_000;
/** Timeout in ms for resizing the page on a busy computer. Some windows keep a width of their own. */
const RESIZE_MS = 2_000;
/** Timeout in ms for a screenshot on a busy computer. Some windows never return one. */
const PICTURE_MS = 10_000;
const LAST_WORDS_MS = 200;
/** Timeout in ms for leaving the page: a page that hangs doesn't navigate. */
const LEAVES_WITHIN_MS = 2_000;
/** Partitions in use. Each check has its own; names are reused, so that partitions don't accumulate. */
const taken = new Set<string>();

const placeOf = (url: string) => url.split(/[?#]/)[0]!;

type Watchers = {
  /** Called for each console message, with its level and the URL of the script or resource that it is about. */
  onConsole: (level: string, message: string, source: string) => void;
  /** Called if the page can't be loaded from a URL, or its process has ended. */
  onFailure: (sentence: string, url?: string) => void;
  onFailedRequest: (request: FailedRequest) => void;
  /** Whether the project itself serves a URL. */
  isOwn: (url: string) => boolean;
  /** Whether the project is served as static files only. */
  isPlain: boolean;
  /** Whether the person has allowed the project's pages to connect to a host. */
  mayReach: (host: string) => boolean;
};

export type HiddenPage = Awaited<ReturnType<typeof openHiddenPage>>;

/**
 * Opens a page in a hidden window. Nothing is stored, and nothing reaches the person: no dialogs, popups, downloads, sounds or permission
 * prompts. Requests that could change data are blocked. The caller must close the page.
 */
export async function openHiddenPage({ onConsole, onFailure, onFailedRequest, isOwn, isPlain, mayReach }: Watchers) {
  let partition = PARTITION;
  for (let number = 2; taken.has(partition); number++) partition = `${PARTITION}-${number}`;
  taken.add(partition);
  const browsing = session.fromPartition(partition);
  const guard = createRequestGuard({ isOwn, isPlain, mayReach });
  const gate = await startWebSocketProxy(guard.ask);
  // The request guard doesn't see preconnects and WebRTC.
  const outside = await startOutsideProxy({ mayReach, isOwnPort: (port) => isOwn(`http://localhost:${port}/`) });
  const others = `socks5://127.0.0.1:${outside.port}`;
  await browsing.setProxy({
    proxyRules: `http=${others};https=${others};socks=socks5://127.0.0.1:${gate.port}`,
    // WebSockets to this computer use the proxy, too.
    proxyBypassRules: [NO_OTHER_DIRECT_HOSTS, ...DIRECT_HOSTS.flatMap((host) => [`http://${host}`, `https://${host}`])].join(";"),
  });
  // Clearing may start the partition's browser, which must have the proxy.
  await Promise.all([browsing.clearStorageData(), browsing.clearCache()]).catch(() => {});
  let downloads = 0;
  let answered = 0;
  let documents = 0;
  const awaited = new Map<string, string>();
  const brought = new Set<string>();
  const stay = `http://127.0.0.1:${gate.port}/`;
  const stopWatching = watchRequests(browsing, {
    guard,
    stay,
    awaited,
    brought,
    onFailed: onFailedRequest,
    onDownload: () => downloads++,
  });

  const { window, webContents, load } = openHiddenWindow({ partition, ...SIZE });
  webContents.on("console-message", ({ level, message, sourceId }) => onConsole(level, message, sourceId));
  webContents.on("did-fail-load", (_event, code, description, url, isMainFrame) => {
    // -3 is ERR_ABORTED: another navigation replaced this one.
    if (isMainFrame && code !== -3) onFailure(`${description} (${code}) loading ${url}`, url);
  });
  let arrive: (document: { url: string; status: number }) => void;
  const nextDocument = () =>
    new Promise<{ url: string; status: number }>((resolve) => {
      arrive = resolve;
    });
  let next = nextDocument();
  webContents.on("did-navigate", (_event, url, status) => {
    answered = status;
    documents++;
    arrive({ url, status });
    next = nextDocument();
  });
  // After the page's process has ended, `executeJavaScript` never settles. This promise then rejects instead.
  const ended = new Promise<never>((_resolve, reject) => {
    webContents.on("render-process-gone", (_event, { reason }) => {
      const sentence = `The page crashed (${reason}).`;
      onFailure(sentence);
      reject(new Error(sentence));
    });
    window.once("closed", () => reject(new Error("The page was closed.")));
  });
  ended.catch(() => {});

  /**
   * Runs a script that only reads, and returns its value. The script runs in an isolated world, because the page may have replaced built-in
   * functions. If a dev server reloads the page meanwhile, the script runs again on the new document.
   */
  async function read(script: string): Promise<unknown> {
    const run = () => Promise.race([webContents.executeJavaScriptInIsolatedWorld(WORLD, [{ code: script }]), ended]);
    const moved = next;
    try {
      return await run();
    } catch (error) {
      if (!(await Promise.race([moved, pause(1_000, null)]))) throw error;
      await pause(1_000);
      return run();
    }
  }

  return {
    /** Resolves when the page has loaded, and rejects if it can't be loaded. */
    load: (url: string) => Promise.race([load(url), ended]),
    /** Runs a script with user activation, as after a click, and returns its value. */
    run: (script: string): Promise<unknown> => Promise.race([webContents.executeJavaScript(script, true), ended]),
    read,
    /** Resolves at the page's next navigation, with the URL and HTTP status of the document. */
    nextDocument: () => next,
    /** Resizes the page. Returns whether the size was different. */
    async resize(width: number, height: number): Promise<boolean> {
      if ((await read("innerWidth")) === width) return false;
      window.setContentSize(width, height);
      const end = Date.now() + RESIZE_MS;
      while ((await read("innerWidth")) !== width && Date.now() < end) await pause(50);
      return true;
    },
    /** Returns a screenshot, or null if none can be taken. */
    async look(): Promise<Picture | null> {
      const taken = webContents.capturePage(undefined, { stayHidden: true }).then((image) => readPicture(image.toPNG()));
      return Promise.race([taken, ended, pause(PICTURE_MS, null)]).catch(() => null);
    },
    /** Blocks all further requests that could contain what the check types. */
    holdBack: guard.holdBack,
    /** What was blocked since then, and the number of downloads that the page started. */
    attempts: () => ({ held: guard.held(), downloads }),
    /** Requests that get no response. Missing content may be caused by them. */
    lacking: guard.lacking,
    lackingChanges: guard.lackingChanges,
    /** Whether new errors may be caused by these requests. */
    goesWithout: guard.goesWithout,
    lacksScript: guard.lacksScript,
    /** Hosts that the page wanted to connect to, and that the person hasn't allowed yet. */
    notAllowed: guard.notAllowed,
    /** Whether the page is waiting for data. Ignores URLs that have returned data before: the page then only polls for updates. */
    awaitsData: () => [...awaited].some(([url, kind]) => isData({ kind }) && !brought.has(placeOf(url))),
    /** URL of a script of the project that hasn't arrived yet. A dev server compiles scripts when they are first requested. */
    awaitedScript: () => [...awaited].find(([url, kind]) => kind === "script" && isOwn(url))?.[0],
    /** Scripts whose response wasn't observed. This happens with scripts of workers. */
    unseenScripts: () => [...awaited.keys()].filter((url) => /\.[cm]?js$/.test(placeOf(url))),
    /** Whether a response from outside the project has arrived. */
    hasOutside: () => guard.hasOutside(),
    /** Number of documents that the page has loaded. */
    documents: () => documents,
    /** HTTP status of the page's document. */
    status: () => answered,
    async close() {
      guard.end();
      gate.close();
      outside.close();
      // The page and its service worker may send requests while they end. These can be blocked only while the window exists.
      const leaves = load("about:blank").then(() => browsing.clearStorageData());
      await Promise.race([leaves.then(() => pause(LAST_WORDS_MS)), ended, pause(LEAVES_WITHIN_MS)]).catch(() => {});
      if (!window.isDestroyed()) window.destroy();
      browsing.clearStorageData().catch(() => {});
      setTimeout(() => {
        stopWatching();
        taken.delete(partition);
      }, ENDING_MS).unref();
    },
  };
}

type RequestWatchers = {
  guard: RequestGuard;
  /** URL to which blocked navigations are redirected. Its response keeps the page where it is. */
  stay: string;
  /** Pending requests: the resource type by URL. */
  awaited: Map<string, string>;
  /** URLs that have returned a response. */
  brought: Set<string>;
  onFailed: (request: FailedRequest) => void;
  onDownload: () => void;
};

function watchRequests(browsing: Session, { guard, stay, awaited, brought, onFailed, onDownload }: RequestWatchers) {
  const letDownload = refuseDownloads(browsing, onDownload);
  browsing.webRequest.onBeforeRequest(({ url, method, resourceType, uploadData = [] }, answer) => {
    if (url === stay) return answer({});
    const isWhole = uploadData.length > 0 && uploadData.every(({ bytes }) => bytes);
    const body = isWhole ? Buffer.concat(uploadData.map(({ bytes }) => bytes)).toString() : undefined;
    const request = { url, method, resourceType, body };
    guard.ask(request, (mayGo) => {
      if (mayGo) awaited.set(url, resourceType);
      answer(mayGo ? {} : isPage(request) ? { redirectURL: stay } : { cancel: true });
    });
  });
  // After a redirect, the request is pending at its new URL.
  browsing.webRequest.onBeforeRedirect(({ url }) => awaited.delete(url));
  browsing.webRequest.onResponseStarted(({ url, statusCode }) => {
    if (statusCode < 400) brought.add(placeOf(url));
  });
  browsing.webRequest.onCompleted(({ url, statusCode, resourceType }) => {
    awaited.delete(url);
    if (statusCode >= 400) onFailed({ url, status: statusCode, kind: resourceType });
    else guard.reached(url);
  });
  browsing.webRequest.onErrorOccurred(({ url, error, resourceType }) => {
    awaited.delete(url);
    // The page itself cancels requests when it navigates or doesn't need them any more.
    if (!/ERR_ABORTED|ERR_BLOCKED_BY_CLIENT|ERR_SOCKS/.test(error)) onFailed({ url, error, kind: resourceType });
  });
  return () => {
    letDownload();
    browsing.webRequest.onBeforeRequest(null);
    browsing.webRequest.onBeforeRedirect(null);
    browsing.webRequest.onResponseStarted(null);
    browsing.webRequest.onCompleted(null);
    browsing.webRequest.onErrorOccurred(null);
  };
}
