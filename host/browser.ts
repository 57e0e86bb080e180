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
import { writePreferences } from "./preferences.ts";
import { KEY_HEADER, KEY_QUESTION } from "./renderer/page-world.ts";
import { readBody } from "./responses.ts";
import { live, type Session, type StorageChoice, setUsualUserAgent } from "./session.ts";

/** What a page of the host does with the events that concern it. */
export interface PageOwner {
  readonly session: Session;
  readonly frames: Set<string>;
  event(event: DevToolsEvent): void;
  /** What else a frame with a session of its own tells, which is for the page's debugger alone. */
  frameEvent(event: DevToolsEvent): void;
  /** Whether the main frame may go to an address that the page or a server's redirect asked for. */
  mayNavigate(url: string, kind: "navigate" | "redirect", mainFrame: boolean): boolean;
  keepsKey(input: object): boolean;
  /** A window that the page opened: true keeps it. The owner takes over the session before the page runs. */
  adopt(opened: OpenedPage): Promise<boolean>;
  /** A page that another DevTools client opened in the same partition: true when it becomes one like this. */
  accompany(page: Page): boolean;
  gone(): void;
}
export type OpenedPage = Page & { url: string; frameName: string; features: string[] };
type PageArea = { width: number; height: number; left?: number; top?: number };
type Opening = { opener: PageOwner; url: string; frameName: string; features: string[]; at: number };
type Attached = { sessionId: string; info: Protocol.Target.TargetInfo };

/** Kinds of storage by Chromium's own names. */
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
/** Frames without a process of their own are heard with their page. Workers wait as well, and have to be told to run. */
export const FOLLOW_FRAMES = {
  autoAttach: true,
  waitForDebuggerOnStart: true,
  flatten: true,
  filter: [{ type: "iframe" }, { type: "worker" }],
};

/** Chromium's last processes may still write into it: what came meanwhile is found only by looking again. */
function removeProfile(profile: string, tries = 5) {
  try {
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
  } catch (error) {
    if (!tries) throw error;
    removeProfile(profile, tries - 1);
  }
}

/** One Chromium process with the pages of one persistent partition, or of every partition that lives in memory. */
export class Browser {
  readonly chromium: Chromium;
  readonly onScreen: boolean;
  /** Whether its pages have no window that a person could see. */
  readonly headless: boolean;
  #downloads = followDownloads((guid) => void this.send("Browser.cancelDownload", { guid }).catch(() => {}));
  #downloadPath: string;
  #owners = new Map<string, PageOwner>();
  /** Frames of another site, and sandboxed ones, run in processes of their own and speak over sessions of their own. */
  #frameSessions = new Map<string, PageOwner>();
  #targets = new Map<string, PageOwner>();
  #contexts = new Map<string, Promise<string>>();
  #sessions = new Map<string, Session>();
  #attached = new Map<string, Attached>();
  #expected = new Map<string, (attached: Attached) => void>();
  #making: Session[] = [];
  #opened: Opening[] = [];
  /** On a screen. */
  #front: FrontWindow | null = null;

  constructor(profile: string, onScreen: boolean, temporary: boolean, more: string[] = []) {
    mkdirSync(profile, { recursive: true });
    this.onScreen = onScreen;
    this.headless = !(onScreen && app.hasScreen);
    writePreferences(profile);
    this.#downloadPath = join(profile, "Unfinished Downloads");
    // Switches of the command line belong to the window's own browser, where a person's DevTools client looks for them.
    const followed = app.commandLine.hasSwitch("remote-debugging-port");
    const hosts = app.commandLine.getSwitchValue("host-resolver-rules");
    const others = [...(followed ? ["--remote-debugging-port=0"] : []), ...(hosts ? [`--host-resolver-rules=${hosts}`] : [])];
    const args = onScreen ? app.commandLine.forChromium() : others;
    // In a process of its own, the network would be up only after the first page has asked for something.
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
    // Chromium takes them in this order; no step has to wait for the answer to the one before.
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
      // Pages hear of an ordinary browser, with a window or without.
      this.send("Browser.getVersion").then(({ userAgent }) => setUsualUserAgent(userAgent.replace("Headless", ""))),
    ]);
    return this;
  }

  /** For a page of one address, or for those that are still to come. */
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

  /** Every page sees only what its partition serves or changes; the rest of its traffic is never paused. */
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

  /** Opens one of the host's own pages, such as a dialog. No page that just asked for a window may take it for that one. */
  async openHostPage(path: string, size: PageArea): Promise<string> {
    const { targetId, sessionId } = await this.#hostPage(path, size);
    await this.#letRun(sessionId);
    return targetId;
  }
  /** Opens one that nobody sees, and gives the session by which the host runs it. */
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
  /** A page may ask before its own number has come back from Chromium. */
  async #isHostPage(id: string): Promise<boolean> {
    for (let tries = 0; !this.#hostPages.has(id) && this.#asking > 0 && tries < 100; tries++) await pause(20);
    return this.#hostPages.has(id);
  }
  /** Only these may read and answer the host's own pages. */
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

  /** How fine the screen is that the front window stands on. */
  density = async () => (await this.#front?.density().catch(() => 1)) ?? 1;

  /** Settles when a person goes back to the front window. Without a screen nobody does. */
  frontFocused(): Promise<void> {
    return this.#front?.focused() ?? new Promise(() => {});
  }

  /** Leaves a page to whoever else drives it. */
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

  /** Empties what a partition's pages stored: everything, one origin's part, or some kinds of it. */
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

  async clearCache(session: Session) {
    if (await this.#leave(session)) return;
    await this.#inPage(session, (sessionId) => this.send("Network.clearBrowserCache", undefined, sessionId));
  }

  /** A partition in memory without a page is emptied by leaving it: its next page starts a new one. Answers whether it was. */
  async #leave(session: Session): Promise<boolean> {
    const used = [...this.#owners.values()].some((owner) => owner.session === session);
    if (session.persistent || used || this.#making.includes(session)) return false;
    const context = this.#contexts.get(session.partition);
    this.#contexts.delete(session.partition);
    if (context) await this.send("Target.disposeBrowserContext", { browserContextId: await context });
    return true;
  }

  /** Stores are reached through a page of their partition: one of its own, since any other may close meanwhile. */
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
        this.#opened.push({ opener: owner, url, frameName: windowName, features: windowFeatures, at: Date.now() });
      }
      if (event.method === "Page.frameRequestedNavigation" && owner) {
        const { url, frameId, disposition } = event.params;
        // A link clicked with Ctrl, Shift or the middle button asks for a window too.
        if (/^new/.test(disposition)) this.#opened.push({ opener: owner, url, frameName: "", features: [], at: Date.now() });
        // Frames and openers may ask it of a page that isn't their own.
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
        // A request that nobody answers would keep its page waiting for good.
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

  /** Follows a frame's own session, before it runs where Chromium can hold it: it may open windows and lead its page away. */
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

  /** Makes the pages that a person sees behave as an application's. */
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
    // A page without an opener may be the one that is being made, whose maker will look for it here.
    if ((this.#making.length || this.#asking) && !info.openerId) this.#attached.set(info.targetId, { sessionId, info });
    else await this.#sort({ sessionId, info });
  }

  /** Finds out who wanted a page that the shell did not make. */
  async #sort({ sessionId, info }: Attached) {
    const page = { targetId: info.targetId, sessionId };
    const opener = this.#targets.get(info.openerId ?? "");
    // A window that Chromium announced and then refused never comes.
    this.#opened = this.#opened.filter(({ at }) => Date.now() - at < 5_000);
    const at = this.#opened.findIndex((item) => item.opener === opener || !info.openerId);
    if (at >= 0) {
      const [{ opener: by, at: _at, ...opened }] = this.#opened.splice(at, 1) as [Opening];
      if (this.#front?.claims(opened.frameName, page)) return;
      if (!(await by.adopt({ ...opened, ...page }))) this.#refuse(page);
      return;
    }
    if (this.#front?.claimsFirst(page)) return;
    // Another DevTools client's partition is its own affair.
    if (!this.#ownContexts.has(info.browserContextId ?? "")) return this.#letRun(sessionId);
    // Such a client names an address with the page that it makes. What a page or Chromium itself opened has none yet, and a
    // window that nobody was heard asking for is one that no rule allowed.
    if (info.openerId || !info.url) return this.#refuse(page);
    if (!this.#pageIn(info.browserContextId)?.accompany(page)) await this.#letRun(sessionId);
  }
  #ownContexts = new Set<string>();

  /** Chromium forgets to close a page that is on its way to another address, so it is asked until the page is gone. */
  async closePage(targetId: string) {
    for (let tries = 0; tries < 10 && this.#contextOf.has(targetId); tries++) {
      await this.send("Target.closeTarget", { targetId });
      await pause(500);
    }
  }

  /** Closes a window that nobody wanted. Its opener waits for it to run, so it runs first, but reaches nothing. */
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

  /** What a page sends as it ends may come after it has gone, and is still its partition's to judge. */
  #remember({ frames, session }: PageOwner) {
    for (const frameId of frames) {
      this.#left.set(frameId, session);
      setTimeout(() => this.#left.delete(frameId), 60_000).unref();
    }
  }
  #left = new Map<string, Session>();

  /** For a page that another DevTools client opened, or a worker: never another partition's files or headers. */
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

  /** A page that is being made may ask for its document before its own number has come back from Chromium. */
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
