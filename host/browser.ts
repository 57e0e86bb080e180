import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fromChromium, schemeOf, toChromium } from "./addresses.ts";
import { app } from "./app.ts";
import { Chromium } from "./chromium.ts";
import type { Command, DevToolsEvent, EventOf, Page, Params, Protocol, ProtocolResult } from "./devtools.ts";
import { followDownloads } from "./downloads.ts";
import { FrontWindow } from "./front-window.ts";
import { KEY_SECRET } from "./keys.ts";
import { HOST_PAGES, onScreenScript, servePage } from "./pages.ts";
import { answerAs, fulfil } from "./paused-requests.ts";
import { permissionsFor } from "./permissions.ts";
import { KEY_HEADER, KEY_QUESTION } from "./renderer/page-world.ts";
import { readBody } from "./responses.ts";
import { type Cookie, live, type NewCookie, type Session, type StorageChoice, setUsualUserAgent } from "./session.ts";

/** What a page of the host implements, so that the browser can pass events to it. */
export interface PageOwner {
  readonly session: Session;
  readonly frames: Set<string>;
  event(event: DevToolsEvent): void;
  /** Other events of a frame with its own DevTools session, needed only by the page's debugger. */
  frameEvent(event: DevToolsEvent): void;
  /** Whether a frame may navigate to a URL that the page or a redirect requested. */
  mayNavigate(url: string, kind: "navigate" | "redirect", mainFrame: boolean): boolean;
  keepsKey(input: object): boolean;
  /**
   * Called for a window that the page opened. Returning true keeps the window; the owner then controls its session before the page runs.
   */
  adopt(opened: OpenedPage): Promise<boolean>;
  /** Called for a page that another DevTools client opened in the same partition. Returning true makes it a page of the host. */
  accompany(page: Page): boolean;
  gone(): void;
}
export type OpenedPage = Page & { url: string; frameName: string; features: string[] };
type PageArea = { width: number; height: number; left?: number; top?: number };
type Opening = { opener: PageOwner; inFrame: boolean; url: string; frameName: string; features: string[]; at: number };
type Attached = { sessionId: string; info: Protocol.Target.TargetInfo };

/** Chromium's names for the `SameSite` values of cookies. */
const SAME_SITE = { no_restriction: "None", lax: "Lax", strict: "Strict", unspecified: undefined } as const;
/** Chromium's names for kinds of storage. */
const STORAGE_KINDS = { serviceworkers: "service_workers", cachestorage: "cache_storage" };

const UNATTENDED: Omit<PageOwner, "session" | "frames"> = {
  event: () => {},
  frameEvent: () => {},
  mayNavigate: () => true,
  keepsKey: () => false,
  adopt: async () => false,
  accompany: () => false,
  gone: () => {},
};
/** Attaches to frames and workers with processes of their own. They wait for the debugger and must be told to run. */
export const FOLLOW_FRAMES = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }],
};

/** Deletes a profile folder. Chromium's last processes may still be writing files into it, so retry. */
function removeProfile(profile: string, tries = 5) {
  try {
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    if (!tries) throw error;
    removeProfile(profile, tries - 1);
  }
}

/** One Chromium process, with the pages of one persistent partition or of all in-memory partitions. */
export class Browser {
  readonly chromium: Chromium;
  readonly onScreen: boolean;
  /** Whether its pages have no visible window. */
  readonly headless: boolean;
  #downloads = followDownloads((guid) => void this.send("Browser.cancelDownload", { guid }).catch(() => {}));
  #downloadPath: string;
  #owners = new Map<string, PageOwner>();
  /** Owners by DevTools session. Cross-site and sandboxed frames have processes and sessions of their own. */
  #frameSessions = new Map<string, PageOwner>();
  #targets = new Map<string, PageOwner>();
  #contexts = new Map<string, Promise<string>>();
  #sessions = new Map<string, Session>();
  #attached = new Map<string, Attached>();
  #expected = new Map<string, (attached: Attached) => void>();
  #making: Session[] = [];
  #opened: Opening[] = [];
  /** The first window on the screen; null in a headless browser. */
  #front: FrontWindow | null = null;

  constructor(profile: string, onScreen: boolean, temporary: boolean, more: string[] = []) {
    mkdirSync(profile, { recursive: true });
    this.onScreen = onScreen;
    this.headless = !(onScreen && app.hasScreen);
    this.#downloadPath = join(profile, "Unfinished Downloads");
    // Command line switches apply to the browser with the window, where an external DevTools client expects them.
    const followed = app.commandLine.hasSwitch("remote-debugging-port");
    const hosts = app.commandLine.getSwitchValue("host-resolver-rules");
    const others = [...(followed ? ["--remote-debugging-port=0"] : []), ...(hosts ? [`--host-resolver-rules=${hosts}`] : [])];
    const args = onScreen ? app.commandLine.forChromium() : others;
    // Run the network service in Chromium's browser process. In a process of its own it starts too late for the first page.
    const network = "--enable-features=NetworkServiceInProcess2";
    this.chromium = new Chromium({ profile, headless: this.headless, args: [network, ...args, ...more] });
    if (!this.headless) this.#front = new FrontWindow(this.chromium);
    this.chromium.listen((event) => this.#take(event));
    void this.chromium.ended.then(() => {
      for (const owner of [...this.#targets.values()]) owner.gone();
      if (temporary) removeProfile(profile);
    });
  }

  async start() {
    // Chromium processes these commands in order, so don't wait for each response.
    await Promise.all([
      this.refreshPatterns(),
      this.send("Target.setDiscoverTargets", { discover: true }),
      this.send("Target.setAutoAttach", {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: "page" }],
      }),
      this.#acceptDownloads(),
      // Remove "Headless" from the user agent, so that pages see an ordinary browser.
      this.send("Browser.getVersion").then(({ userAgent }) => setUsualUserAgent(userAgent.replace("Headless", ""))),
    ]);
    return this;
  }

  /** Grants the permissions of the partition for the page's URL, or for pages that are still to be loaded. */
  async #grant(owner: PageOwner, url?: string) {
    const permissions = await permissionsFor(owner.session, owner, url ? fromChromium(url) : "about:blank");
    const browserContextId = await this.#contexts.get(owner.session.partition);
    const origin = url && new URL(url).origin;
    await this.send("Browser.grantPermissions", { permissions, browserContextId, ...(origin && { origin }) });
  }

  #acceptDownloads(browserContextId?: string) {
    const downloadPath = this.#downloadPath;
    return this.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      browserContextId,
      downloadPath,
      eventsEnabled: true,
    });
  }

  send<Name extends Command>(method: Name, params?: Params<Name>, sessionId?: string): Promise<ProtocolResult<Name>> {
    return this.chromium.send(method, params, sessionId);
  }

  /** Sets which requests are intercepted: those that a partition serves or changes. All other requests are never paused. */
  async refreshPatterns() {
    const hooks = [...this.#sessions.values()].flatMap(({ beforeSendHeaders, beforeRequest }) =>
      beforeRequest ? ["<all_urls>"] : (beforeSendHeaders?.urls ?? []),
    );
    await this.send("Fetch.enable", {
      patterns: [
        { urlPattern: "http://*.localhost/*" },
        { urlPattern: "*", resourceType: "Document" },
        ...hooks.map((url) => ({ urlPattern: url === "<all_urls>" ? "*" : url })),
      ],
    });
  }

  async createPage(owner: PageOwner, size: { width: number; height: number }, url = "about:blank") {
    const { session } = owner;
    const first = session.persistent && this.#front?.takeFirst();
    if (first) {
      const page = await first;
      this.own(page, owner);
      return page;
    }
    this.#making.push(session);
    try {
      const browserContextId = await this.#context(session);
      const page = await this.#newTarget({ url, browserContextId, newWindow: true, ...size });
      this.own(page, owner);
      return page;
    } finally {
      this.#making.splice(this.#making.indexOf(session), 1);
      this.#sortOthers();
    }
  }

  /** Opens a page of the host, such as a dialog. Until it is identified, new pages aren't assigned to pages that requested a window. */
  async openHostPage(path: string, size: PageArea): Promise<string> {
    const { targetId, sessionId } = await this.#hostPage(path, size);
    await this.#letRun(sessionId);
    return targetId;
  }
  /** Opens a hidden page of the host, and returns its DevTools session. */
  async keepHostPage(path: string): Promise<string> {
    const { sessionId } = await this.#hostPage(path, { width: 200, height: 200 });
    await this.send("Runtime.runIfWaitingForDebugger", undefined, sessionId);
    return sessionId;
  }
  async #hostPage(path: string, size: PageArea): Promise<Page> {
    this.#asking++;
    try {
      const url = HOST_PAGES + path;
      const early = await this.#front?.takeFirstFor(size);
      const page = early ?? (await this.#newTarget({ url, newWindow: true, ...size }));
      this.#hostPages.add(page.targetId);
      if (early) await this.send("Page.navigate", { url }, page.sessionId);
      return page;
    } finally {
      this.#asking--;
      this.#sortOthers();
    }
  }
  #asking = 0;
  /**
   * Whether a target is a page of the host. Waits while one is being created: its first request may arrive before Chromium has returned its
   * id.
   */
  async #isHostPage(id: string): Promise<boolean> {
    for (let tries = 0; !this.#hostPages.has(id) && this.#asking > 0 && tries < 100; tries++) await pause(20);
    return this.#hostPages.has(id);
  }
  /** Ids of the host's own pages. Only they may load the host's URLs. */
  #hostPages = new Set<string>();

  async #newTarget(options: Protocol.Target.CreateTargetRequest): Promise<Page> {
    const opened = options.browserContextId ? null : await this.#front?.open(options).catch(() => null);
    if (opened) return opened;
    const { targetId } = await this.send("Target.createTarget", options);
    const known = this.#attached.get(targetId);
    const { sessionId } = known ?? (await new Promise<Attached>((resolve) => this.#expected.set(targetId, resolve)));
    this.#attached.delete(targetId);
    return { targetId, sessionId };
  }

  /** Returns the device pixel ratio of the screen with the front window. */
  density = async () => (await this.#front?.density().catch(() => 1)) ?? 1;

  /** Resolves when the front window gets the focus. Without a screen, that never happens. */
  frontFocused(): Promise<void> {
    return this.#front?.focused() ?? new Promise(() => {});
  }

  /** Lets a page run and detaches from it, because another DevTools client controls it. */
  #letRun(sessionId: string) {
    return this.send("Runtime.runIfWaitingForDebugger", undefined, sessionId)
      .then(() => this.send("Target.detachFromTarget", { sessionId }))
      .catch(() => {});
  }

  own({ targetId, sessionId }: Page, owner: PageOwner) {
    const { session } = owner;
    this.#owners.set(sessionId, owner);
    this.#targets.set(targetId, owner);
    owner.frames.add(targetId);
    this.#ownContexts.add(this.#contextOf.get(targetId) ?? "");
    live.add(session);
    void this.#grant(owner).catch(() => {});
    this.#sessions.set(session.partition, session);
    void this.refreshPatterns().catch(() => {});
  }

  /** Deletes the stored data of a partition: all of it, one origin's, or some kinds. */
  async clearStorage(session: Session, { origin = "*", storages }: StorageChoice = {}) {
    const isAll = origin === "*" && !storages;
    if (isAll && (await this.#leave(session))) return;
    const storageTypes = storages?.map((kind) => STORAGE_KINDS[kind]).join() ?? "all";
    await this.#inPage(session, (sessionId) =>
      this.send("Storage.clearDataForOrigin", { origin: toChromium(origin), storageTypes }, sessionId),
    );
    if (isAll) {
      await this.send("Storage.clearCookies", { browserContextId: await this.#contexts.get(session.partition) });
    }
  }

  async cookies(session: Session): Promise<Cookie[]> {
    const { cookies } = await this.send("Storage.getCookies", { browserContextId: await this.#contexts.get(session.partition) });
    return cookies.map(({ sameSite, expires, ...cookie }) => ({
      ...cookie,
      hostOnly: !cookie.domain.startsWith("."),
      sameSite: (Object.keys(SAME_SITE) as Cookie["sameSite"][]).find((name) => SAME_SITE[name] === sameSite)!,
      ...(!cookie.session && { expirationDate: expires }),
    }));
  }
  async setCookie(session: Session, { name = "", value = "", sameSite = "unspecified", expirationDate, ...cookie }: NewCookie) {
    await this.send("Storage.setCookies", {
      browserContextId: await this.#contexts.get(session.partition),
      cookies: [{ ...cookie, name, value, sameSite: SAME_SITE[sameSite], expires: expirationDate }],
    });
  }

  async clearCache(session: Session) {
    if (await this.#leave(session)) return;
    await this.#inPage(session, (sessionId) => this.send("Network.clearBrowserCache", undefined, sessionId));
  }

  /**
   * Clears an in-memory partition that has no page, by deleting its browser context. The next page creates a new one. Returns false if the
   * partition is in use or persistent.
   */
  async #leave(session: Session): Promise<boolean> {
    const used = [...this.#owners.values()].some((owner) => owner.session === session);
    if (session.persistent || used || this.#making.includes(session)) return false;
    const context = this.#contexts.get(session.partition);
    this.#contexts.delete(session.partition);
    if (context) await this.send("Target.disposeBrowserContext", { browserContextId: await context });
    return true;
  }

  /** Storage commands need a page of the partition. Open a separate one, because any other may close in the meantime. */
  async #inPage(session: Session, work: (sessionId: string) => Promise<unknown>) {
    const page = await this.createPage({ ...UNATTENDED, session, frames: new Set() }, { width: 200, height: 200 });
    await this.send("Runtime.runIfWaitingForDebugger", undefined, page.sessionId);
    return work(page.sessionId).finally(() => this.send("Target.closeTarget", { targetId: page.targetId }).catch(() => {}));
  }

  #context(session: Session): Promise<string | undefined> {
    if (session.persistent) return Promise.resolve(undefined);
    const known = this.#contexts.get(session.partition);
    if (known) return known;
    const { proxyRules: proxyServer, proxyBypassRules: proxyBypassList } = session.proxy;
    const way = { disposeOnDetach: true, proxyServer, proxyBypassList };
    const made = this.send("Target.createBrowserContext", way).then(async ({ browserContextId }) => {
      await this.#acceptDownloads(browserContextId);
      return browserContextId as string;
    });
    this.#contexts.set(session.partition, made);
    return made;
  }

  #take(event: DevToolsEvent) {
    if (event.sessionId) {
      const owner = this.#owners.get(event.sessionId) ?? this.#frameSessions.get(event.sessionId);
      if (event.method === "Target.attachedToTarget") {
        if (event.params.targetInfo.type === "worker") return void this.#letRun(event.params.sessionId);
        owner?.event(event);
        return this.#hearFrame(event.params, owner);
      }
      if (event.method === "Target.detachedFromTarget") {
        owner?.event(event);
        return void this.#frameSessions.delete(event.params.sessionId);
      }
      if (event.method === "Page.windowOpen" && owner) {
        const { url, windowName, windowFeatures } = event.params;
        const inFrame = this.#frameSessions.has(event.sessionId);
        this.#opened.push({ opener: owner, inFrame, url, frameName: windowName, features: windowFeatures, at: Date.now() });
      }
      if (event.method === "Page.frameRequestedNavigation" && owner) {
        const { url, frameId, disposition } = event.params;
        // A click with Ctrl, Shift or the middle button opens a window, too.
        const inFrame = this.#frameSessions.has(event.sessionId);
        if (/^new/.test(disposition))
          this.#opened.push({ opener: owner, inFrame, url, frameName: "", features: [], at: Date.now() });
        // Frames and openers may navigate other pages.
        else (this.#targets.get(frameId) ?? owner).event(event);
        return;
      }
      if (event.method === "Page.frameNavigated" && owner?.session.permission && /^https?:/.test(event.params.frame.url)) {
        void this.#grant(owner, event.params.frame.url).catch(() => {});
      }
      if (event.method === "Page.frameAttached") owner?.frames.add(event.params.frameId);
      if (event.method === "Page.frameDetached" && event.params.reason === "remove") owner?.frames.delete(event.params.frameId);
      if (this.#owners.has(event.sessionId) || /^Page\.frame(Attached|Detached|Navigated)$/.test(event.method))
        owner?.event(event);
      else owner?.frameEvent(event);
      return;
    }
    switch (event.method) {
      case "Fetch.requestPaused":
        // Fail the request after an error. Otherwise its page would wait forever.
        void this.#request(event.params)
          .catch(() => this.send("Fetch.failRequest", { requestId: event.params.requestId, errorReason: "Failed" }))
          .catch(() => {});
        break;
      case "Target.attachedToTarget":
        void this.#attach(event.params);
        break;
      case "Target.targetCreated":
        this.#contextOf.set(event.params.targetInfo.targetId, event.params.targetInfo.browserContextId ?? "");
        break;
      case "Target.targetDestroyed": {
        this.#contextOf.delete(event.params.targetId);
        const owner = this.#targets.get(event.params.targetId);
        this.#refused.delete(event.params.targetId);
        this.#hostPages.delete(event.params.targetId);
        this.#front?.gone(event.params.targetId);
        this.#targets.delete(event.params.targetId);
        if (owner) this.#remember(owner);
        for (const [sessionId, other] of this.#owners) if (other === owner) this.#owners.delete(sessionId);
        owner?.gone();
        break;
      }
      case "Browser.downloadWillBegin": {
        const owner = this.#ownerOf(event.params.frameId);
        this.#downloads.begin(event.params, owner?.session, owner);
        break;
      }
      case "Browser.downloadProgress":
        this.#downloads.progress(event.params);
        break;
      case "Target.targetCrashed":
        this.#targets.get(event.params.targetId)?.event(event);
        break;
    }
  }

  /** Attaches to a frame's own session, if possible before the frame runs: it may open windows and navigate its page. */
  #hearFrame({ sessionId }: EventOf<"Target.attachedToTarget">, owner: PageOwner | undefined) {
    if (owner) this.#frameSessions.set(sessionId, owner);
    const steps = [
      this.send("Page.enable", undefined, sessionId),
      ...this.dress(sessionId),
      this.send("Target.setAutoAttach", FOLLOW_FRAMES, sessionId),
      this.send("Runtime.runIfWaitingForDebugger", undefined, sessionId),
    ];
    for (const step of steps) step.catch(() => {});
  }

  /** Adjusts visible pages, so that they behave like those of an application. */
  dress(sessionId: string) {
    return this.headless ? [] : [this.send("Page.addScriptToEvaluateOnNewDocument", { source: onScreenScript() }, sessionId)];
  }

  async #attach({ sessionId, targetInfo: info }: EventOf<"Target.attachedToTarget">) {
    const expected = this.#expected.get(info.targetId);
    if (expected) {
      this.#expected.delete(info.targetId);
      expected({ sessionId, info });
      return;
    }
    // A page without an opener may be the one that is being created. `createPage` looks for it here.
    if ((this.#making.length || this.#asking) && !info.openerId) this.#attached.set(info.targetId, { sessionId, info });
    else await this.#sort({ sessionId, info });
  }

  /** Finds out who opened a page that the application didn't create. */
  async #sort({ sessionId, info }: Attached) {
    const page = { targetId: info.targetId, sessionId };
    const opener = this.#targets.get(info.openerId ?? "");
    // Chromium may announce a window and then block it. Drop such entries after 5 seconds.
    this.#opened = this.#opened.filter(({ at }) => Date.now() - at < 5_000);
    const possible = this.#opened.filter((item) => item.opener === opener || !info.openerId);
    // The page's own windows come first: sandboxed frames announce windows, too, which Chromium then blocks.
    const found = possible.find(({ inFrame }) => !inFrame) ?? possible[0];
    if (found) {
      this.#opened.splice(this.#opened.indexOf(found), 1);
      const { opener: by, inFrame: _inFrame, at: _at, ...opened } = found;
      if (this.#front?.claims(opened.frameName, page)) return;
      if (!(await by.adopt({ ...opened, ...page }))) this.#refuse(page);
      return;
    }
    if (this.#front?.claimsFirst(page)) return;
    // Ignore the partitions of other DevTools clients.
    if (!this.#ownContexts.has(info.browserContextId ?? "")) return this.#letRun(sessionId);
    // Another DevTools client creates a page with a URL. Pages that a page or Chromium opened have none yet. Without a matching request,
    // such a window isn't allowed.
    if (info.openerId || !info.url) return this.#refuse(page);
    if (!this.#pageIn(info.browserContextId)?.accompany(page)) await this.#letRun(sessionId);
  }
  #ownContexts = new Set<string>();

  /** Closes a page. Chromium ignores this while the page is navigating, so repeat it until the page is gone. */
  async closePage(targetId: string) {
    for (let tries = 0; tries < 10 && this.#contextOf.has(targetId); tries++) {
      await this.send("Target.closeTarget", { targetId });
      await pause(500);
    }
  }

  /** Closes a window that isn't allowed. Its opener is blocked until the window runs, so let it run, with all its requests blocked. */
  #refuse({ targetId, sessionId }: Page) {
    this.#refused.add(targetId);
    this.send("Runtime.runIfWaitingForDebugger", undefined, sessionId).catch(() => {});
    this.send("Target.closeTarget", { targetId }).catch(() => {});
  }
  #refused = new Set<string>();

  #sortOthers() {
    if (this.#making.length || this.#asking) return;
    const others = [...this.#attached.values()];
    this.#attached.clear();
    for (const other of others) void this.#sort(other);
  }

  /** Remembers the partition of a closed page for a minute: its last requests may arrive later. */
  #remember({ frames, session }: PageOwner) {
    for (const frameId of frames) {
      this.#left.set(frameId, session);
      setTimeout(() => this.#left.delete(frameId), 60_000).unref();
    }
  }
  #left = new Map<string, Session>();

  /**
   * Returns the partition for requests of workers and of pages from other DevTools clients, so that they never get the files and headers of
   * another partition.
   */
  #sessionBeside(frameId: string) {
    const left = this.#left.get(frameId);
    if (left) return left;
    const sessions = [...this.#sessions.values()];
    if (sessions.length === 1) return sessions[0];
    return this.#pageIn(this.#contextOf.get(frameId))?.session;
  }
  #pageIn(context: string | undefined) {
    return [...this.#targets].find(([targetId]) => context && this.#contextOf.get(targetId) === context)?.[1];
  }
  #contextOf = new Map<string, string>();

  #ownerOf(frameId: string) {
    return [...this.#targets.values()].find((item) => item.frames.has(frameId));
  }

  /**
   * Returns the owner of a frame. Waits while a page is being created: its first request may arrive before Chromium has returned its id.
   */
  async #ownerOfPage(frameId: string) {
    for (let tries = 0; !this.#ownerOf(frameId) && this.#making.length > 0 && tries < 100; tries++) await pause(20);
    return this.#ownerOf(frameId);
  }

  async #request(paused: EventOf<"Fetch.requestPaused">) {
    const { requestId, request, frameId, resourceType } = paused;
    const fail = (errorReason: Protocol.Network.ErrorReason) => this.send("Fetch.failRequest", { requestId, errorReason });
    if (this.#refused.has(frameId)) return fail("Aborted");
    const owner = resourceType === "Document" ? await this.#ownerOfPage(frameId) : this.#ownerOf(frameId);
    const session = owner?.session ?? this.#sessionBeside(frameId);
    const url = fromChromium(request.url);
    if (request.url.startsWith(HOST_PAGES)) {
      if (!(await this.#isHostPage(frameId))) return fail("AccessDenied");
      const answer = await servePage(request.url, request.method, readBody(request));
      return fulfil(paused, answer, this.chromium);
    }
    if (owner && schemeOf(request.url) && new URL(request.url).pathname === KEY_QUESTION) {
      if (request.headers[KEY_HEADER] !== KEY_SECRET) return fail("AccessDenied");
      const input = JSON.parse(readBody(request)?.toString("utf8") ?? "{}");
      return fulfil(paused, new Response(owner.keepsKey(input) ? "kept" : ""), this.chromium);
    }
    if (resourceType === "Document" && owner) {
      const kind = paused.redirectedRequestId ? "redirect" : "navigate";
      const address = url + (request.urlFragment ?? "");
      if (!owner.mayNavigate(address, kind, this.#targets.get(frameId) === owner)) return fail("Aborted");
    }
    if (!session) return this.send("Fetch.continueRequest", { requestId });
    return answerAs(session, paused, this.chromium);
  }
}
