import { setTimeout as pause } from "node:timers/promises";
import { type Session, session } from "electron";
import { openHiddenWindow, refuseDownloads } from "../../window/hidden-window.ts";
import { isData } from "./failed-requests.ts";
import type { FailedRequest } from "./quality.ts";
import { createRequestGuard, isPage, type RequestGuard } from "./request-guard.ts";
import { type Picture, readPicture } from "./screenshot-diff.ts";
import { socketsThrough, startWebSocketProxy } from "./websocket-proxy.ts";

/** How large the page is at first. */
const SIZE = { width: 1280, height: 800 };
const PARTITION = "velmo-preview-verify";
const WORLD = 1_401;
/** How long after its window a page may still be ending, and sending what it keeps for that moment. */
const ENDING_MS = 15_000;
/** How long a busy computer may take to give a page its new size. Some windows keep a width of their own. */
const RESIZE_MS = 2_000;
/** How long a busy computer may take to draw a page. Of some windows no picture ever comes. */
const PICTURE_MS = 10_000;
const LAST_WORDS_MS = 200;
/** A page that hangs doesn't leave by itself. */
const LEAVES_WITHIN_MS = 2_000;
/** Partitions in use: each check has one to itself, and a name is used again rather than a new one made for every check. */
const taken = new Set<string>();

const placeOf = (url: string) => url.split(/[?#]/)[0]!;

type Watchers = {
  /** Every message of the page's console, by level, with the address of the script or resource that it is about. */
  onConsole: (level: string, message: string, source: string) => void;
  /** The page could not be loaded from an address, or its process has ended. */
  onFailure: (sentence: string, url?: string) => void;
  onFailedRequest: (request: FailedRequest) => void;
  /** Whether an address is served by the project itself. */
  isOwn: (url: string) => boolean;
  /** Whether it is served as files alone. */
  isPlain: boolean;
};

export type HiddenPage = Awaited<ReturnType<typeof openHiddenPage>>;

/**
 * Opens a window that nobody sees, with nothing stored and no way to reach the person: no dialogs, popups, downloads,
 * sounds or permissions. What could change data somewhere is refused. The caller closes it.
 */
export async function openHiddenPage({ onConsole, onFailure, onFailedRequest, isOwn, isPlain }: Watchers) {
  let partition = PARTITION;
  for (let number = 2; taken.has(partition); number++) partition = `${PARTITION}-${number}`;
  taken.add(partition);
  const browsing = session.fromPartition(partition);
  await Promise.all([browsing.clearStorageData(), browsing.clearCache()]).catch(() => {});
  const guard = createRequestGuard(isOwn, isPlain);
  const gate = await startWebSocketProxy(guard.ask);
  const outwards = await session.defaultSession.resolveProxy("https://example.com");
  await browsing.setProxy(socketsThrough(gate.port, outwards));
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
    // A load that another one replaced is no failure.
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
  // A script's answer never comes once its page has gone, so whoever waits for one hears of the end instead.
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
   * Runs a script that only reads, beside those of the page, which may have changed what every script relies on, and answers its
   * value. A dev server may reload the page under it, so it gets a second try on the new document.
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
    /** Settles when the page has loaded, and rejects when it cannot. */
    load: (url: string) => Promise.race([load(url), ended]),
    /** Runs a script as if the person had just clicked, and answers its value. */
    run: (script: string): Promise<unknown> => Promise.race([webContents.executeJavaScript(script, true), ended]),
    read,
    /** The next time the page itself goes to another document, with the status that it answered. */
    nextDocument: () => next,
    /** Gives the page a size; answers whether it had another. */
    async resize(width: number, height: number): Promise<boolean> {
      if ((await read("innerWidth")) === width) return false;
      window.setContentSize(width, height);
      const end = Date.now() + RESIZE_MS;
      while ((await read("innerWidth")) !== width && Date.now() < end) await pause(50);
      return true;
    },
    /** The page as somebody would see it now; null where no picture can be had. */
    async look(): Promise<Picture | null> {
      const taken = webContents.capturePage(undefined, { stayHidden: true }).then((image) => readPicture(image.toPNG()));
      return Promise.race([taken, ended, pause(PICTURE_MS, null)]).catch(() => null);
    },
    /** From here on nothing leaves that could carry what the check types in. */
    holdBack: guard.holdBack,
    /** What was refused since, and how many files the page wanted to save. */
    attempts: () => ({ held: guard.held(), downloads }),
    /** What the page asked for and gets no answer to: whatever it doesn't show may come of that. */
    lacking: guard.lacking,
    /** Whether whatever the page says now may come of that, too. */
    goesWithout: guard.goesWithout,
    lacksScript: guard.lacksScript,
    /** Whether the page waits for data that it asked for. One that already had some from there only follows what is new. */
    awaitsData: () => [...awaited].some(([url, kind]) => isData({ kind }) && !brought.has(placeOf(url))),
    /** Scripts of which no answer was seen: those of workers are between two pages. */
    unseenScripts: () => [...awaited.keys()].filter((url) => /\.[cm]?js$/.test(placeOf(url))),
    /** Whether anything from outside the project came through. */
    hasOutside: () => guard.hasOutside(),
    /** How many documents the page has been at. */
    documents: () => documents,
    /** The status that the page's document was answered with. */
    status: () => answered,
    async close() {
      guard.end();
      gate.close();
      // What the page and its service worker send as they end is refused only while the window is there.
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
  /** The address that leaves a page where it is. */
  stay: string;
  /** What was asked for and hasn't come, with its kind. */
  awaited: Map<string, string>;
  /** Where answers have come from. */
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
  // From there on it is awaited at the address that it is sent to.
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
    // A page ends requests itself when it moves on or no longer wants them.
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
