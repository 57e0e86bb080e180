import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath, pathToFileURL } from "node:url";
import { fromChromium, schemeOf, toChromium } from "./addresses.ts";
import { app, Preventable } from "./app.ts";
import { type Browser, browserOf, FOLLOW_FRAMES, type OpenedPage, type Page, type PageOwner } from "./browser.ts";
import { copying } from "./clipboard.ts";
import { Debugger } from "./debugger.ts";
import type { Answer, Command, DevToolsEvent, EventOf, Params, Protocol } from "./devtools.ts";
import { dialog } from "./dialog.ts";
import { WebFrameMain } from "./frame.ts";
import { PageHistory } from "./history.ts";
import { IpcMain } from "./ipc.ts";
import { KEY_SECRET, menuKeys } from "./keys.ts";
import { NativeImage } from "./native-image.ts";
import { PageSize } from "./page-size.ts";
import type { Report } from "./renderer/page-world.ts";
import { watchRequests } from "./requests.ts";
import { type Session, session as sessions } from "./session.ts";
import { decode, encode } from "./wire.ts";

const WORLD = "velmo-host";
const here = dirname(fileURLToPath(import.meta.url));
let pageWorld: string | null = null;

/** What Chromium answers for a load that failed, in the numbers that the shipping host uses. */
const NET_ERRORS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_CERT_WEAK_SIGNATURE_ALGORITHM: -208,
  ERR_CERT_WEAK_KEY: -211,
  ERR_CERT_VALIDITY_TOO_LONG: -213,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_EMPTY_RESPONSE: -324,
};

export type WebPreferences = {
  preload?: string;
  partition?: string;
  session?: Session;
  additionalArguments?: string[];
  contextIsolation?: boolean;
  nodeIntegration?: boolean;
  sandbox?: boolean;
  backgroundThrottling?: boolean;
  offscreen?: boolean;
  disableDialogs?: boolean;
  /** Whoever asks again and again can be told to stop. */
  safeDialogs?: boolean;
  images?: boolean;
};

const READ_ICONS = `(() => {
  const named = [...document.querySelectorAll("link[rel~=icon]")].map((link) => link.href);
  return named.length || !location.protocol.startsWith("http") ? named : [location.origin + "/favicon.ico"];
})()`;

/** Runs in the page. */
const whatLiesAt = `(x, y) => {
  const element = document.elementFromPoint(x, y);
  const field = element?.closest("input:not([type=button], [type=checkbox], [type=radio], [type=submit]), textarea");
  const isEditable = Boolean(field && !field.readOnly && !field.disabled) || Boolean(element?.isContentEditable);
  const marked = field ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : "";
  const selectionText = marked || String(getSelection() ?? "");
  const editFlags = {
    canUndo: isEditable, canRedo: isEditable, canCut: isEditable && selectionText !== "", canCopy: selectionText !== "",
    canPaste: isEditable, canDelete: isEditable && selectionText !== "", canSelectAll: true,
  };
  const link = element?.closest("a[href]");
  return { linkURL: link?.href ?? "", linkText: link?.textContent ?? "", srcURL: element?.currentSrc ?? "", isEditable, selectionText, editFlags };
}`;

// biome-ignore lint/suspicious/noExplicitAny: as in the shipping host, whoever sends the script knows what it answers
type JsValue = any;

type InputEvent = {
  type: "mouseDown" | "mouseUp" | "mouseMove" | "char" | "keyDown" | "keyUp" | "rawKeyDown";
  keyCode?: string;
  x?: number;
  y?: number;
  button?: "left" | "middle" | "right";
  clickCount?: number;
};

/** What lies under a right click. */
export type ContextMenuParams = {
  x: number;
  y: number;
  linkURL: string;
  isEditable: boolean;
  selectionText: string;
  editFlags: Record<"canUndo" | "canRedo" | "canCut" | "canCopy" | "canPaste", boolean>;
};

export type WindowOpenDetails = {
  url: string;
  frameName: string;
  features: string;
  disposition: string;
  referrer: { url: string };
};
type WindowOpenAnswer = {
  action: "allow" | "deny";
  overrideBrowserWindowOptions?: Record<string, unknown>;
  /** Shows the new page itself, in place of a window of its own. */
  createWindow?: (options: { webContents: WebContents }) => unknown;
};

export type IpcMainEvent = { sender: WebContents; senderFrame: WebFrameMain | null; returnValue: unknown };
export const ipcMain = new IpcMain<IpcMainEvent>();

/** A window that a page opened and the shell allowed; Chromium has made its page already. */
export type Popup = {
  preferences: WebPreferences;
  opened: Opened;
  options: Record<string, unknown>;
  createWindow?: WindowOpenAnswer["createWindow"];
};
/** A page that Chromium has made already, and where it is on its way to. */
type Opened = { browser: Browser; page: Page; url?: string };
/** `window.ts` fills it in, so that a page needs no window. */
export const popups = { open: (_popup: Popup): unknown => null };

const all = new Map<number, WebContents>();
let lastId = 0;

export class WebContents extends EventEmitter implements PageOwner {
  readonly id = ++lastId;
  readonly session: Session;
  readonly frames = new Set<string>();
  readonly frameTree = new Map<string, WebFrameMain>();
  readonly debugger = new Debugger((method, params, sessionId) =>
    sessionId ? this.browser!.send(method, params, sessionId) : this.cdp(method, params),
  );
  readonly preferences: WebPreferences;
  browser: Browser | null = null;
  mainFrame = new WebFrameMain(this, "", null);
  readonly navigationHistory: PageHistory["forShell"];
  #page: Promise<Page>;
  #sessionId = "";
  #targetId = "";
  #bridge: number | null = null;
  #contexts = new Map<number, { frameId: string; name: string }>();
  #destroyed = false;
  #crashed = false;
  #loading = false;
  /** How many loads have begun. */
  #loads = 0;
  #named: Promise<void> = Promise.resolve();
  #title = "";
  #requested = new Set<string>();
  #status = 200;
  #failure = "";
  #requests = watchRequests(this);
  #size = new PageSize(this);
  #history: PageHistory;
  #openHandler: ((details: WindowOpenDetails) => WindowOpenAnswer) | null = null;
  /** The window's own title, shown in place of the page's; set by the window whose content this page is. */
  windowTitle: string | null = null;

  constructor(preferences: WebPreferences = {}, size = { width: 1280, height: 840 }, opened?: Opened) {
    super();
    this.preferences = preferences;
    this.#allowed = opened?.url ?? null;
    this.session = preferences.session ?? sessions.fromPartition(preferences.partition ?? "");
    all.set(this.id, this);
    app.emit("web-contents-created", new Preventable(), this);
    this.#history = new PageHistory(this, !opened);
    this.navigationHistory = this.#history.forShell;
    // On a screen the first page is there already: Chromium opened it.
    if (opened || app.hasScreen) this.#first = null;
    this.#page = opened
      ? this.#prepare(opened.browser, opened.page)
      : browserOf(this.session).then(async (browser) =>
          this.#prepare(browser, await browser.createPage(this.session, this, size, this.#beginAt())),
        );
    this.#page.catch((error) => {
      if (!this.#destroyed) console.error("[velmo] A page could not open:", error.message);
      this.gone();
    });
  }

  /** Where the page is to begin, while it is not made yet; null from then on, when it is led there instead. */
  #first: string | null = "about:blank";
  #beginAt(): string {
    const address = this.#first ?? "about:blank";
    this.#first = null;
    return address;
  }

  /** The page's DevTools target, once it can be used. */
  get ready() {
    return this.#page;
  }

  async cdp<Name extends Command>(method: Name, params?: Params<Name>): Promise<Answer<Name>> {
    const { sessionId } = await this.#page;
    if (method.startsWith("Input.dispatch")) this.#entered((params as { type: string }).type);
    return this.browser!.send(method, params, sessionId);
  }

  #entered(kind: string) {
    const type = { mousePressed: "mouseDown", keyDown: "keyDown", rawKeyDown: "rawKeyDown" }[kind];
    if (type) this.emit("input-event", new Preventable(), { type });
  }

  // Navigation ------------------------------------------------------------------------------------------------------

  async loadURL(url: string, _options?: { userAgent?: string; extraHeaders?: string }): Promise<void> {
    this.#failure = "";
    const finished = new Promise<void>((resolve, reject) => {
      const done = (error?: Error) => {
        this.off("did-finish-load", loaded).off("did-fail-load", failed).off("destroyed", loaded);
        if (error) reject(error);
        else resolve();
      };
      const loaded = () => done();
      const failed = (_event: unknown, code: number, description: string, address: string, mainFrame: boolean) => {
        if (mainFrame)
          done(Object.assign(new Error(`${description} (${code}) loading '${address}'`), { errno: code, code: description }));
      };
      this.on("did-finish-load", loaded).on("did-fail-load", failed).on("destroyed", loaded);
    });
    finished.catch(() => {});
    const address = toChromium(url);
    // The host answers for such an address itself, so nothing can keep the page from opening there.
    if (this.#first !== null && schemeOf(address)) {
      this.#first = address;
      return finished;
    }
    const { errorText } = await this.cdp("Page.navigate", { url: address });
    // An address that commits an error page reports its failure with that page; one that never commits reports it here.
    if (errorText === "net::ERR_ABORTED") this.#failed(errorText, url);
    return finished;
  }

  loadFile(path: string, { query = {} }: { query?: Record<string, string> } = {}) {
    const url = pathToFileURL(path);
    url.search = new URLSearchParams(query).toString();
    return this.loadURL(url.href);
  }

  reload = () => void this.cdp("Page.reload", {}).catch(() => {});
  reloadIgnoringCache = () => void this.cdp("Page.reload", { ignoreCache: true }).catch(() => {});
  stop = () => void this.cdp("Page.stopLoading").catch(() => {});
  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title;
  isLoading = () => this.#loading;
  isLoadingMainFrame = () => this.#loading;
  isDestroyed = () => this.#destroyed;
  isCrashed = () => this.#crashed;
  getType = () => "window";
  getOSProcessId = () => 0;

  // The page's content ----------------------------------------------------------------------------------------------

  executeJavaScript(code: string, userGesture = false): Promise<JsValue> {
    return this.runIn(this.#targetId, "", code, userGesture);
  }

  async executeJavaScriptInIsolatedWorld(world: number, scripts: { code: string }[], userGesture = false): Promise<JsValue> {
    const name = `velmo-world-${world}`;
    let answer: JsValue;
    for (const { code } of scripts) answer = await this.runIn(this.#targetId, name, code, userGesture);
    return answer;
  }

  /** Runs code in one frame, in the page's own world or in a named one that the page cannot reach. */
  async runIn(frameId: string, world: string, expression: string, userGesture: boolean): Promise<JsValue> {
    await this.#page;
    const frame = frameId || this.#targetId;
    const known = [...this.#contexts].find(([, context]) => context.frameId === frame && context.name === world)?.[0];
    const contextId =
      known ??
      (world ? (await this.cdp("Page.createIsolatedWorld", { frameId: frame, worldName: world })).executionContextId : undefined);
    const { result, exceptionDetails } = await this.cdp("Runtime.evaluate", {
      expression,
      contextId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  async insertCSS(css: string) {
    await this.executeJavaScriptInIsolatedWorld(1, [
      {
        code: `document.documentElement.append(Object.assign(document.createElement("style"),{textContent:${JSON.stringify(css)}}))`,
      },
    ]);
    return "";
  }

  async capturePage(
    area?: { x: number; y: number; width: number; height: number },
    _options?: { stayHidden?: boolean },
  ): Promise<NativeImage> {
    const clip = area && { ...area, scale: 1 };
    const { data } = await this.cdp("Page.captureScreenshot", { format: "png", clip });
    return NativeImage.fromPng(Buffer.from(data, "base64"));
  }

  sendInputEvent(input: InputEvent) {
    const { type, keyCode, x = 0, y = 0, button = "left", clickCount = 1 } = input;
    const mouse = ({ mouseDown: "mousePressed", mouseUp: "mouseReleased", mouseMove: "mouseMoved" } as const)[
      type as "mouseDown"
    ];
    const sent = mouse
      ? this.cdp("Input.dispatchMouseEvent", { type: mouse, x, y, button, clickCount })
      : this.cdp("Input.dispatchKeyEvent", {
          type: type as "char",
          key: keyCode,
          text: type === "char" ? keyCode : undefined,
        });
    void sent.catch(() => {});
  }

  /** The page's size on screen, for a page that no Chromium window sizes. */
  resize = (size: { width: number; height: number }) => this.#size.resize(size);

  setZoomFactor = (factor: number) => {
    if (this.#size.setZoom(factor)) this.emit("host-zoom", factor);
  };

  getZoomFactor = () => this.#size.zoom;
  get zoomFactor() {
    return this.#size.zoom;
  }
  set zoomFactor(factor: number) {
    this.setZoomFactor(factor);
  }
  setUserAgent = (userAgent: string) => void this.cdp("Emulation.setUserAgentOverride", { userAgent }).catch(() => {});
  getUserAgent = () => this.session.getUserAgent();
  setBackgroundThrottling = (_on: boolean) => {};
  setAudioMuted = (_muted: boolean) => {};
  focus = () => void this.cdp("Page.bringToFront").catch(() => {});
  inspectElement = (_x: number, _y: number) => this.openDevTools();
  toggleDevTools = () => this.openDevTools();
  openDevTools = () =>
    console.log("[velmo] Developer tools: start with --remote-debugging-port=9333 and open that port in a browser.");
  forcefullyCrashRenderer = () => void this.cdp("Page.crash").catch(() => {});

  close = (_options?: { waitForBeforeUnload?: boolean }) => {
    if (this.#destroyed) return;
    const { browser } = this;
    void this.#page.then(({ targetId }) => browser?.send("Target.closeTarget", { targetId })).catch(() => {});
    this.gone();
  };

  // Messages --------------------------------------------------------------------------------------------------------

  /** To the bridge script of the page shown now; a page without one hears nothing, and nothing is kept for later. */
  send(channel: string, ...args: unknown[]) {
    this.#deliver("event", channel, encode(args));
  }

  #deliver(kind: "reply" | "fail" | "event", key: string, text: string) {
    const contextId = this.#bridge;
    if (this.#destroyed || contextId === null) return;
    const expression = `__velmoHostDeliver(${JSON.stringify(kind)},${JSON.stringify(key)},${JSON.stringify(text)})`;
    void this.browser?.send("Runtime.evaluate", { contextId, expression, silent: true }, this.#sessionId).catch(() => {});
  }

  /** Which keys the page leaves to the application menu. */
  watchKeys(keys: string[]) {
    const contextId = this.#bridge;
    if (contextId === null) return;
    const expression = `__velmoHostKeys(${JSON.stringify(keys)},${this.listenerCount("before-input-event") > 0})`;
    void this.browser?.send("Runtime.evaluate", { contextId, expression, silent: true }, this.#sessionId).catch(() => {});
  }

  setWindowOpenHandler(handler: (details: WindowOpenDetails) => WindowOpenAnswer) {
    this.#openHandler = handler;
  }

  // What Chromium tells of the page ---------------------------------------------------------------------------------

  async #prepare(browser: Browser, page: Page): Promise<Page> {
    this.browser = browser;
    this.#sessionId = page.sessionId;
    this.#targetId = page.targetId;
    this.mainFrame = new WebFrameMain(this, page.targetId, null);
    this.frameTree.set(page.targetId, this.mainFrame);
    const send = <Name extends Command>(method: Name, params?: Params<Name>) => browser.send(method, params, page.sessionId);
    const steps: Promise<unknown>[] = [
      send("Page.enable"),
      send("Runtime.enable"),
      send("Log.enable"),
      send("Inspector.enable"),
      send("Target.setAutoAttach", FOLLOW_FRAMES),
      ...browser.dress(page.sessionId),
      send("Emulation.setUserAgentOverride", { userAgent: this.session.getUserAgent() }),
    ];
    if (!this.preferences.preload) {
      // Not for the application's own pages: it copies every message of a socket, and theirs carry whole files.
      steps.push(send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }));
    } else {
      pageWorld ??= readFileSync(join(here, "page-world.host.js"), "utf8");
      const { platform, version } = process;
      const argv = [process.execPath, ...(this.preferences.additionalArguments ?? [])];
      const about = JSON.stringify({ platform, argv, env: {}, versions: { node: version.slice(1) } });
      const preload = readFileSync(this.preferences.preload, "utf8");
      steps.push(
        // Else Chromium reads the application's scripts again whenever they make an error, to say where.
        send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }),
        send("Runtime.addBinding", { name: "__velmoHostCall", executionContextName: WORLD }),
        send("Page.addScriptToEvaluateOnNewDocument", { source: pageWorld }),
        // Frames inside the page get no bridge: what they show is not the application's own.
        send("Page.addScriptToEvaluateOnNewDocument", {
          worldName: WORLD,
          source: `if (window === window.top) { const process = ${about}, __velmoHostKeySecret = "${KEY_SECRET}";\n${preload}\n}`,
        }),
      );
    }
    // Asked for in order but not waited for: a page that has no process yet answers only once it may run.
    await Promise.all([...steps, send("Runtime.runIfWaitingForDebugger")]);
    return page;
  }

  event(event: DevToolsEvent) {
    this.debugger.tell(event, event.sessionId === this.#sessionId ? "" : (event.sessionId ?? ""));
    const { method, params } = event;
    switch (method) {
      case "Runtime.executionContextCreated": {
        const { id, name, auxData } = params.context;
        this.#contexts.set(id, { frameId: auxData.frameId, name });
        if (name === WORLD && auxData.frameId === this.#targetId) this.#bridge = id;
        return;
      }
      case "Runtime.executionContextDestroyed":
        this.#contexts.delete(params.executionContextId);
        if (this.#bridge === params.executionContextId) this.#bridge = null;
        return;
      case "Runtime.executionContextsCleared":
        this.#contexts.clear();
        this.#bridge = null;
        return;
      case "Runtime.bindingCalled":
        if (params.name === "__velmoHostCall" && params.executionContextId === this.#bridge)
          this.#called(JSON.parse(params.payload));
        else if (params.name !== "__velmoHostCall") this.emit("host-binding", params.name, params.payload);
        return;
      case "Page.fileChooserOpened":
        this.emit("host-files", params);
        return;
      case "Page.screencastFrame":
        this.emit("host-frame", params);
        return;
      case "Page.frameAttached": {
        const parent = this.frameTree.get(params.parentFrameId) ?? this.mainFrame;
        if (!this.frameTree.has(params.frameId))
          this.frameTree.set(params.frameId, new WebFrameMain(this, params.frameId, parent));
        return;
      }
      case "Page.frameDetached":
        if (params.reason === "remove") this.frameTree.delete(params.frameId);
        return;
      case "Page.frameScheduledNavigation":
        this.#requested.add(fromChromium(params.url));
        return;
      case "Page.frameRequestedNavigation":
        this.#asked(params.url);
        return;
      case "Page.frameStartedNavigating":
        this.#starting(params);
        return;
      case "Page.frameNavigated":
        this.#navigated(params.frame);
        return;
      case "Page.navigatedWithinDocument": {
        const url = fromChromium(params.url);
        const frame = this.frameTree.get(params.frameId);
        if (frame) frame.url = url;
        void this.#history.read().then(() => this.emit("did-navigate-in-page", new Preventable(), url, frame === this.mainFrame));
        return;
      }
      case "Page.frameStartedLoading":
        if (params.frameId !== this.#targetId) return;
        this.#loads++;
        if (this.#loading) return;
        this.#loading = true;
        this.emit("did-start-loading");
        return;
      case "Page.frameStoppedLoading":
        if (params.frameId === this.#targetId && this.#loading) void this.#stopped(this.#loads);
        return;
      case "Page.domContentEventFired":
        this.#named = this.#nameWindow();
        this.watchKeys(menuKeys.all());
        this.emit("dom-ready", new Preventable());
        return;
      case "Page.loadEventFired":
        if (!this.#failure) this.emit("did-finish-load", new Preventable());
        if (this.listenerCount("page-favicon-updated")) void this.#readIcons();
        return;
      case "Page.frameResized":
        this.emit("host-resized");
        return;
      case "Network.responseReceived":
        if (params.type === "Document" && params.frameId === this.#targetId) this.#status = params.response.status;
        this.#requests.answered(params);
        return;
      case "Network.loadingFailed":
        if (params.type === "Document") this.#failure = params.errorText;
        this.#requests.failed(params);
        return;
      case "Network.loadingFinished":
        this.#requests.finished(params);
        return;
      case "Network.requestWillBeSent":
        this.#requests.sent(params);
        return;
      case "Runtime.consoleAPICalled":
        this.#said(
          ({ error: "error", assert: "error", warning: "warning", debug: "debug" } as Record<string, string>)[params.type] ??
            "info",
          params.args.map((item) => item.value ?? item.description ?? item.unserializableValue ?? String(item.type)).join(" "),
          params.stackTrace?.callFrames[0],
        );
        return;
      case "Runtime.exceptionThrown": {
        const { exception, text, url, lineNumber } = params.exceptionDetails;
        const what = exception?.description ?? (exception && "value" in exception ? String(exception.value) : "");
        this.#said("error", what ? `${text} ${what}` : text, { url, lineNumber });
        return;
      }
      case "Log.entryAdded": {
        const { level, text, url, lineNumber } = params.entry;
        this.#said(level === "verbose" ? "debug" : level, text, { url, lineNumber });
        return;
      }
      case "Page.javascriptDialogOpening":
        this.#dialog(params);
        return;
      case "Page.javascriptDialogClosed":
        this.#answered?.abort();
        return;
      case "Target.targetCrashed":
        this.#crashed = true;
        this.#bridge = null;
        this.emit("render-process-gone", new Preventable(), {
          reason: params.status === "killed" ? "killed" : params.status === "oom" ? "oom" : "crashed",
          exitCode: params.errorCode,
        });
        return;
    }
  }

  /** Whether the shell keeps a key that its page was about to see. */
  keepsKey(input: object): boolean {
    const event = new Preventable();
    this.emit("before-input-event", event, input);
    return event.defaultPrevented;
  }

  /** Where a window was allowed to open: its page may ask for that once without another word. */
  #allowed: string | null;

  /** The page's script or a link asks to go somewhere; what never becomes a request is decided here. */
  #asked(address: string) {
    const url = fromChromium(address);
    const allowed = this.#allowed;
    this.#allowed = null;
    if (url === allowed) return;
    this.#requested.add(url);
    if (/^(https?|about|blob|data|javascript):/.test(address)) return;
    this.cdp("Page.stopLoading").catch(() => {});
    if (this.#requested.size > 50) this.#requested.clear();
    this.mayNavigate(url, "navigate", true);
    this.#requested.delete(url);
  }

  mayNavigate(url: string, kind: "navigate" | "redirect", isMainFrame: boolean): boolean {
    // What the shell itself loads is not a request of the page, and a redirect is checked wherever it started.
    if (kind === "navigate" && !this.#requested.delete(url)) return true;
    const event = Object.assign(new Preventable(), { url, isMainFrame, isSameDocument: false, frame: this.mainFrame });
    if (kind === "redirect") this.emit("will-redirect", event, url, false, isMainFrame);
    else if (isMainFrame) this.emit("will-navigate", event, url, false, true);
    if (kind === "navigate") this.emit("will-frame-navigate", event);
    return !event.defaultPrevented;
  }

  #starting({ frameId, url: address, navigationType }: EventOf<"Page.frameStartedNavigating">) {
    const url = fromChromium(address);
    const isMainFrame = frameId === this.#targetId;
    const isSameDocument = navigationType === "sameDocument" || navigationType === "historySameDocument";
    if (isMainFrame && !isSameDocument) this.#failure = "";
    this.emit(
      "did-start-navigation",
      Object.assign(new Preventable(), { url, isMainFrame, isSameDocument, frame: this.frameTree.get(frameId) ?? null }),
      url,
      isSameDocument,
      isMainFrame,
    );
  }

  #navigated(frame: Protocol.Page.Frame) {
    const known = this.frameTree.get(frame.id);
    const url = fromChromium(frame.unreachableUrl ?? frame.url) + (frame.urlFragment ?? "");
    if (known) known.url = url;
    if (frame.id !== this.#targetId) {
      this.emit("did-frame-navigate", new Preventable(), url, 200, "OK", false);
      return;
    }
    this.#crashed = false;
    this.#title = "";
    for (const [id, item] of this.frameTree) if (item !== this.mainFrame) this.frameTree.delete(id);
    void this.#history.read();
    if (frame.unreachableUrl) {
      this.#failed(this.#failure || "net::ERR_FAILED", url);
      return;
    }
    const tell = (status: number) => this.emit("did-navigate", new Preventable(), url, status, "");
    // The responses of the application's own pages aren't followed; one from the web knows its status itself.
    if (this.preferences.preload && /^https?:/.test(url)) {
      const ask = `performance.getEntriesByType("navigation")[0]?.responseStatus`;
      void this.runIn("", "velmo-status", ask, false).then(
        (status) => tell(Number(status) || 200),
        () => tell(200),
      );
      return;
    }
    tell(this.#status);
    this.#status = 200;
  }

  #failed(errorText: string, url: string) {
    const name = errorText.replace(/^net::/, "");
    this.#failure = errorText;
    this.emit("did-fail-load", new Preventable(), NET_ERRORS[name] ?? -2, name, url, true);
  }

  #said(level: string, message: string, from?: { url?: string; lineNumber?: number }) {
    const lineNumber = (from?.lineNumber ?? 0) + 1;
    const sourceId = fromChromium(from?.url ?? "");
    const event = Object.assign(new Preventable(), { level, message, lineNumber, sourceId, frame: this.mainFrame });
    this.emit("console-message", event, ["debug", "info", "warning", "error"].indexOf(level), message, lineNumber, sourceId);
  }

  async #dialog({ type, message }: { type: string; message: string }) {
    const answer = (accept: boolean) => void this.cdp("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (type === "beforeunload" || this.preferences.disableDialogs) return answer(type === "beforeunload");
    const { host } = new URL(this.getURL() || "about:blank");
    const asked = this.#asks.get(host) ?? 0;
    if (asked === Number.POSITIVE_INFINITY) return answer(false);
    this.#asks.set(host, asked + 1);
    // Another DevTools client may answer it first: then nothing is left to ask.
    this.#answered = new AbortController();
    const { signal } = this.#answered;
    const isOwn = Boolean(this.preferences.preload);
    const { response, checkboxChecked } = await dialog.showMessageBox({
      // A page of the web never speaks in the application's name.
      ...(isOwn ? { message } : { message: `${host || "A web page"} says`, detail: message.slice(0, 2_000) }),
      buttons: type === "alert" ? ["OK"] : ["OK", "Cancel"],
      cancelId: 1,
      signal,
      ...(this.preferences.safeDialogs && asked && { checkboxLabel: "Show no more dialogs of this site here" }),
    });
    if (checkboxChecked) this.#asks.set(host, Number.POSITIVE_INFINITY);
    if (!signal.aborted) answer(response === 0);
  }
  #answered: AbortController | null = null;
  /** How often each site has asked here. */
  #asks = new Map<string, number>();

  async #called([kind, channel, text, id]: [string, string, string, number]) {
    if (kind === "report") return this.#reported(channel as unknown as Report);
    if (kind === "key") return menuKeys.press(channel);
    // As the frame was when it spoke: a page that has moved on since is answered nothing.
    const event: IpcMainEvent = { sender: this, senderFrame: this.mainFrame, returnValue: undefined };
    const args = decode(text) as unknown[];
    if (kind === "send") {
      this.emit("ipc-message", event, channel, ...args);
      ipcMain.emit(channel, event, ...args);
      return;
    }
    try {
      this.#deliver("reply", String(id), encode(await ipcMain.answer(channel, event, args)));
    } catch (error) {
      this.#deliver("fail", String(id), `Error invoking remote method '${channel}': ${error}`);
    }
  }

  #reported(report: Report) {
    if (report.type === "copied") copying.fromPage(report.text);
    if (report.type === "title") this.#retitle(report.title);
    if (report.type === "navigate") {
      this.#requested.add(report.url);
      this.mayNavigate(report.url, "navigate", true);
    }
    if (report.type === "open") this.#decideOpen(report.url, report.target, []);
  }

  #retitle(title: string) {
    this.#title = title;
    this.emit("page-title-updated", new Preventable(), title, true);
  }

  /** Whoever waits for a page finds its title there too; one that hangs is waited for no longer than this. */
  async #stopped(load: number) {
    await Promise.race([this.#named, pause(500)]);
    if (load !== this.#loads || !this.#loading || this.#destroyed) return;
    this.#loading = false;
    this.emit("did-stop-loading");
  }

  async #nameWindow() {
    const load = this.#loads;
    const title = await this.executeJavaScript("document.title").catch(() => "");
    if (title && load === this.#loads) this.#retitle(title);
    await this.showWindowTitle();
  }

  async #readIcons() {
    const icons = await this.runIn(this.#targetId, WORLD, READ_ICONS, false).catch(() => []);
    if (icons.length) this.emit("page-favicon-updated", new Preventable(), icons);
  }

  /** What lies under a right click, for a menu of the shell's own. */
  async askForMenu(x: number, y: number) {
    if (!this.listenerCount("context-menu")) return;
    const found = await this.runIn(this.#targetId, WORLD, `(${whatLiesAt})(${x},${y})`, false).catch(() => null);
    if (found) this.emit("context-menu", new Preventable(), { x, y, pageURL: this.getURL(), frame: this.mainFrame, ...found });
  }

  /** Chromium shows a page's own title on its window; the shell's windows have a title of their own. */
  async showWindowTitle() {
    if (this.windowTitle === null) return;
    await this.runIn(this.#targetId, WORLD, `document.title = ${JSON.stringify(this.windowTitle)}`, false).catch(() => {});
  }

  #decideOpen(url: string, frameName: string, features: string[]): WindowOpenAnswer {
    const details = {
      url,
      frameName,
      features: features.join(","),
      // A page that asks for a window of its own shape gets one without the browser's strips.
      disposition: features.length && !features.includes("toolbar") ? "new-window" : "foreground-tab",
      referrer: { url: this.getURL() },
    };
    return this.#openHandler?.(details) ?? { action: "allow" };
  }

  async adopt({ url: address, frameName, features, ...page }: OpenedPage): Promise<boolean> {
    const url = fromChromium(address) || "about:blank";
    const answer = this.#decideOpen(url, frameName, features);
    if (answer.action === "deny" || !this.browser) return false;
    const preferences = { session: this.session, preload: undefined };
    const opened = { browser: this.browser, page, url };
    const { overrideBrowserWindowOptions: options = {}, createWindow } = answer;
    const window = popups.open({ preferences, opened, options, ...(createWindow && { createWindow }) });
    if (createWindow) return true;
    this.emit("did-create-window", window, { url, frameName, options: {}, disposition: "new-window" });
    return true;
  }

  accompany(page: Page): boolean {
    if (!this.browser || !this.preferences.preload) return false;
    const contents = new WebContents(this.preferences, undefined, { browser: this.browser, page });
    this.browser.own(page, contents, this.session);
    return true;
  }

  gone() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#bridge = null;
    all.delete(this.id);
    this.emit("destroyed");
  }

  static fromId(id: number) {
    return all.get(id);
  }
}

export const webContents = {
  getAllWebContents: () => [...all.values()],
  fromId: (id: number) => all.get(id),
  getFocusedWebContents: () => [...all.values()][0] ?? null,
};

/** The page that the desktop's clipboard is reached through. Chromium gives it only to one that a person is looking at. */
async function withClipboard(expression: string): Promise<unknown> {
  const [page] = webContents.getAllWebContents();
  if (!page?.browser) return null;
  await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    return await page.runIn("", WORLD, expression, true);
  } finally {
    if (!page.browser.headless) await page.cdp("Emulation.setFocusEmulationEnabled", { enabled: false }).catch(() => {});
  }
}
copying.toPages = (value) => {
  void withClipboard(`navigator.clipboard.writeText(${JSON.stringify(value)})`).catch(() => {});
};
copying.fromDesktop = async () => {
  const [page] = webContents.getAllWebContents();
  if (!app.hasScreen || !page?.browser) return null;
  const origin = new URL(toChromium(page.getURL())).origin;
  // Allowed for this one look: the page itself may not read what people copy elsewhere.
  const allow = (setting: "granted" | "denied") =>
    page.browser!.send("Browser.setPermission", { origin, permission: { name: "clipboard-read" }, setting });
  try {
    await allow("granted");
    return String((await withClipboard("navigator.clipboard.readText()")) ?? "");
  } catch (error) {
    console.error("[host] the clipboard could not be read:", (error as Error).message);
    return null;
  } finally {
    await allow("denied").catch(() => {});
  }
};

app.on("quit", () => {
  for (const contents of [...all.values()]) contents.gone();
});
