/*
 * Wraps one Chromium page in an event emitter that is driven over the DevTools protocol. The
 * constructor asks for a page or takes one that is already open, and `#prepare` sets it up.
 * Commands go through `cdp`, which holds most of them back until that setup has finished. What
 * Chromium reports comes in through `event`, which updates the state kept here (script contexts,
 * frames, loading, title) and emits the application's events. `gone` ends the object once,
 * whichever side closed the page.
 */
import { EventEmitter } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { fromChromium } from "./addresses.ts";
import { app, Preventable } from "./app.ts";
import { type Browser, FOLLOW_FRAMES, type OpenedPage, type PageOwner } from "./browser.ts";
import { browserOf } from "./browsers.ts";
import { copying } from "./clipboard.ts";
import { clicked, contextMenuScript } from "./context-menu-params.ts";
import { Debugger } from "./debugger.ts";
import type { Command, DevToolsEvent, Page, Params, ProtocolResult } from "./devtools.ts";
import { WebFrameMain } from "./frame.ts";
import { PageHistory } from "./history.ts";
import { NativeImage } from "./native-image.ts";
import { BRIDGE_BINDING, PageBridge, WORLD } from "./page-bridge.ts";
import { PageDialogs } from "./page-dialogs.ts";
import { PageNavigation } from "./page-navigation.ts";
import { type Opened, PageOpenings, type WindowOpenHandler } from "./page-openings.ts";
import { PageSize } from "./page-size.ts";
import type { Report } from "./renderer/page-world.ts";
import { watchRequests } from "./requests.ts";
import { type Session, session as sessions } from "./session.ts";
import { encode } from "./wire.ts";

/**
 * `session` wins over `partition`. `preload` does more than name a script: it marks the
 * application's own pages, which get the bridge instead of network events, report their title
 * themselves, and may be joined by further pages in `accompany`.
 */
export type WebPreferences = {
  preload?: string;
  partition?: string;
  session?: Session;
  additionalArguments?: string[];
  contextIsolation?: boolean;
  nodeIntegration?: boolean;
  sandbox?: boolean;
  backgroundThrottling?: boolean;
  disableDialogs?: boolean;
  /** Whether the person can block further dialogs of a page. */
  safeDialogs?: boolean;
};

/**
 * Runs in the page. `link.href` is already resolved to an absolute address. Without such links, an
 * http or https page falls back to the usual icon at its origin, and a page of another kind, such
 * as a file, gets an empty list.
 */
const READ_ICONS = `(() => {
  const named = [...document.querySelectorAll("link[rel~=icon]")].map((link) => link.href);
  return named.length || !location.protocol.startsWith("http") ? named : [location.origin + "/favicon.ico"];
})()`;

// biome-ignore lint/suspicious/noExplicitAny: as in the shipping host, whoever sends the script knows what it answers
type JsValue = any;

/**
 * `keyCode` serves as the key's name and, for `char`, also as the text that is typed.
 */
type InputEvent = {
  type: "mouseDown" | "mouseUp" | "mouseMove" | "char" | "keyDown" | "keyUp" | "rawKeyDown";
  keyCode?: string;
  x?: number;
  y?: number;
  button?: "left" | "middle" | "right";
  clickCount?: number;
};

/**
 * The contents that haven't ended: the constructor adds them and `gone` removes them. Ids only
 * count up, so an id is not used again.
 */
const all = new Map<number, WebContents>();
let lastId = 0;

export class WebContents extends EventEmitter implements PageOwner {
  readonly id = ++lastId;
  readonly session: Session;
  readonly frames = new Set<string>();
  /**
   * Frames by their DevTools id. The main frame is stored under the page's target id.
   */
  readonly frameTree = new Map<string, WebFrameMain>();
  /**
   * A command with a session id goes straight to that session, for example a frame's. One without
   * goes through `cdp` and so waits for the page.
   */
  readonly debugger = new Debugger((method, params, sessionId) =>
    sessionId ? this.browser!.send(method, params, sessionId) : this.cdp(method, params),
  );
  readonly preferences: WebPreferences;
  /**
   * Null until `#prepare` runs. `cdp` may assert that it is set, because it has either seen a
   * session id or waited for `#page` by then.
   */
  browser: Browser | null = null;
  /**
   * A placeholder until `#prepare` replaces it, so that `getURL` works from the start. Don't keep
   * a reference to it from before the page is ready.
   */
  mainFrame = new WebFrameMain("", null);
  readonly navigationHistory: PageHistory["forShell"];
  /**
   * Settles when the setup commands have been answered. Awaiting it is what keeps other commands
   * behind the setup.
   */
  #page: Promise<Page>;
  #sessionId = "";
  #targetId = "";
  readonly #bridge = new PageBridge(this, (report) => this.#reported(report));
  /** Execution context ids of the main frame by the name of the world. The page's own world is "". */
  readonly #worlds = new Map<string, number>();
  #destroyed = false;
  #crashed = false;
  /**
   * The application's answer to the latest `keyDown`. It stays valid for the `char` and `keyUp`
   * that follow, until the next `keyDown`.
   */
  #isKeyKept = false;
  #loading = false;
  /** Number of loads that have started. */
  #loads = 0;
  /**
   * The reading of the title that began with the latest DOMContentLoaded. `#stopped` waits for it
   * before it reports the end of a load.
   */
  #named: Promise<void> = Promise.resolve();
  #title = "";
  readonly #navigation: PageNavigation;
  readonly #dialogs = new PageDialogs(this);
  #requests = watchRequests(this);
  /** Ids of requests for documents in frames. If one fails, the page itself has still loaded. */
  readonly #frameDocuments = new Set<string>();
  #size = new PageSize(this);
  #history: PageHistory;
  readonly #openings = new PageOpenings(this);
  /** Title of the window whose own page this is, shown instead of the page's title; otherwise null. */
  windowTitle: string | null = null;

  /**
   * `opened` is a page that exists in a browser already, so `size` has no effect for it.
   */
  constructor(preferences: WebPreferences = {}, size = { width: 1280, height: 840 }, opened?: Opened) {
    super();
    this.preferences = preferences;
    // With a screen, Chromium has already opened the first page.
    const isMade = opened !== undefined || app.hasScreen;
    // The callback drops what belonged to the previous document. It uses `#history`, which is
    // assigned only further down, so it must not be called while `PageNavigation` is being
    // constructed.
    this.#navigation = new PageNavigation(this, isMade, opened?.url ?? null, () => {
      this.#crashed = false;
      this.#title = "";
      void this.#history.read();
    });
    this.session = preferences.session ?? sessions.fromPartition(preferences.partition ?? "");
    // Registered and announced before a page is requested, so that listeners can be attached
    // before the page's first events.
    all.set(this.id, this);
    app.emit("web-contents-created", new Preventable(), this);
    this.#history = new PageHistory(this, !opened);
    this.navigationHistory = this.#history.forShell;
    // Only a page created here passes its size on to `#prepare`, which takes a missing size as the
    // sign of an opened page.
    this.#page = opened
      ? this.#prepare(opened.browser, opened.page)
      : browserOf(this.session).then(async (browser) =>
          this.#prepare(browser, await browser.createPage(this, size, this.#navigation.beginAt()), size),
        );
    // A page that can't open ends like a closed one, with `destroyed`. `#page` itself stays
    // rejected, so commands waiting for it fail too. After `close`, the failure is expected and
    // not logged.
    this.#page.catch((error) => {
      if (!this.#destroyed) console.error("[velmo] A page could not open:", error.message);
      this.gone();
    });
  }

  /** Resolves with the page's DevTools target when the page can be used. */
  get ready() {
    return this.#page;
  }

  async cdp<Name extends Command>(method: Name, params?: Params<Name>): Promise<ProtocolResult<Name>> {
    // `Fetch` and `Target` commands don't wait for the page: they pause its first request and find out which frame sent it. Other commands
    // wait, because scripts would lose their listeners when `window.open("")` replaces the first document.
    const isEarly = /^(?:Fetch|Target)\./.test(method) && this.#sessionId !== "";
    // Early commands need only the session id, which `#prepare` sets before it sends anything.
    const sessionId = isEarly ? this.#sessionId : (await this.#page).sessionId;
    // Input is announced here because both `sendInputEvent` and debugger commands without a
    // session id pass this point.
    if (method.startsWith("Input.dispatch")) this.#entered((params as { type: string }).type);
    return this.browser!.send(method, params, sessionId);
  }

  #entered(kind: string) {
    // Only presses count. Other kinds, such as `mouseReleased` or `char`, give undefined, and
    // nothing is emitted.
    const type = { mousePressed: "mouseDown", keyDown: "keyDown", rawKeyDown: "rawKeyDown" }[kind];
    if (type) this.emit("input-event", new Preventable(), { type });
  }

  // Navigation ------------------------------------------------------------------------------------------------------

  loadURL = (url: string) => this.#navigation.load(url);

  /**
   * The conversion escapes the path: a space becomes `%20`, and the query `{ tab: "2" }` is
   * appended as `?tab=2`.
   */
  loadFile(path: string, { query = {} }: { query?: Record<string, string> } = {}) {
    const url = pathToFileURL(path);
    url.search = new URLSearchParams(query).toString();
    return this.loadURL(url.href);
  }

  /**
   * These commands return nothing to wait for. A failure, for example because the page has gone,
   * is dropped so that it doesn't become an unhandled rejection.
   */
  reload = () => void this.cdp("Page.reload", {}).catch(() => {});
  reloadIgnoringCache = () => void this.cdp("Page.reload", { ignoreCache: true }).catch(() => {});
  stop = () => void this.cdp("Page.stopLoading").catch(() => {});
  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title;
  isLoading = () => this.#loading;
  isLoadingMainFrame = () => this.#loading;
  isDestroyed = () => this.#destroyed;
  isCrashed = () => this.#crashed;

  // The page's content ----------------------------------------------------------------------------------------------

  executeJavaScript(code: string, userGesture = false): Promise<JsValue> {
    return this.runIn("", code, userGesture);
  }

  /**
   * Runs the scripts one after another and returns the last one's answer, or undefined for an
   * empty list. If one throws, the rest don't run. Calls with the same number share a world as
   * long as the document lasts.
   */
  async executeJavaScriptInIsolatedWorld(world: number, scripts: { code: string }[]): Promise<JsValue> {
    const name = `velmo-world-${world}`;
    let answer: JsValue;
    for (const { code } of scripts) answer = await this.runIn(name, code);
    return answer;
  }

  contextOf = (world: string) => this.#worlds.get(world);

  /** Runs code in the page's own world (""), or in an isolated world that the page can't access. */
  async runIn(world: string, expression: string, userGesture = false): Promise<JsValue> {
    await this.#page;
    // The target id of a page is also the id of its main frame, so isolated worlds are made there.
    const made = { frameId: this.#targetId, worldName: world };
    // An isolated world is created on first use. Chromium then reports its context, which `event`
    // stores by name for the next call. When the document goes, the entry goes too, and the world
    // is made anew. Without a known context for the page's own world, `contextId` stays undefined
    // and Chromium picks the page's default one.
    const contextId =
      this.contextOf(world) ?? (world ? (await this.cdp("Page.createIsolatedWorld", made)).executionContextId : undefined);
    // A promise is awaited in the page, so callers get its result. Results travel as JSON, so
    // functions and DOM nodes don't survive the trip.
    const { result, exceptionDetails } = await this.cdp("Runtime.evaluate", {
      expression,
      contextId,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    // A thrown Error has a description that includes its stack; otherwise the general text has to
    // do.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  async capturePage(
    area?: { x: number; y: number; width: number; height: number },
    _options?: { stayHidden?: boolean },
  ): Promise<NativeImage> {
    // Without an area, `clip` is undefined and Chromium captures the viewport.
    const clip = area && { ...area, scale: 1 };
    const { data } = await this.cdp("Page.captureScreenshot", { format: "png", clip });
    return new NativeImage(Buffer.from(data, "base64"));
  }

  sendInputEvent(input: InputEvent) {
    const { type, keyCode, x = 0, y = 0, button = "left", clickCount = 1 } = input;
    // Undefined for keyboard events, which the rest of the method uses to tell the two kinds
    // apart.
    const mouse = ({ mouseDown: "mousePressed", mouseUp: "mouseReleased", mouseMove: "mouseMoved" } as const)[
      type as "mouseDown"
    ];
    // As for real key presses: if the application intercepts a key, its character is dropped, too.
    const held = { shift: false, control: false, alt: false, meta: false };
    // Only `keyDown` asks the application. `rawKeyDown`, `char` and `keyUp` follow its last
    // answer.
    if (type === "keyDown") this.#isKeyKept = this.keepsKey({ type, key: keyCode, code: "", ...held });
    if (!mouse && this.#isKeyKept) return;
    // Only `char` carries text. For `keyDown`, `char` and `keyUp` with "a", the letter is
    // therefore typed once, by `char`.
    const sent = mouse
      ? this.cdp("Input.dispatchMouseEvent", { type: mouse, x, y, button, clickCount })
      : this.cdp("Input.dispatchKeyEvent", {
          type: type as "char",
          key: keyCode,
          text: type === "char" ? keyCode : undefined,
        });
    void sent.catch(() => {});
  }

  /** Sets the size of a page without a window in Chromium. */
  resize = (size: { width: number; height: number }) => this.#size.resize(size);

  /** Sets the device pixel ratio for a page that is drawn in another page's window. */
  showAt = (density: number) => this.#size.showAt(density);

  /**
   * `host-zoom` is emitted only if `setZoom` reports a change. The window listens to it to lay out
   * its overlays again.
   */
  setZoomFactor = (factor: number) => {
    if (this.#size.setZoom(factor)) this.emit("host-zoom", factor);
  };

  getZoomFactor = () => this.#size.zoom;
  paste = () => void copying.paste(this).catch(() => {});
  setAudioMuted = (_muted: boolean) => {};
  /** Nothing to do: browsers of partitions with a proxy start with this policy. */
  setWebRTCIPHandlingPolicy = (_policy: "disable_non_proxied_udp") => {};
  focus = () => void this.cdp("Page.bringToFront").catch(() => {});
  /** Chromium shows its developer tools only in another browser that connects to the debugging port. */
  readonly inspectElement?: (x: number, y: number) => void;
  toggleDevTools = () =>
    console.log("[velmo] Developer tools: start with --remote-debugging-port=9333 and open that port in a browser.");

  /** With `waitForBeforeUnload`, the page may ask for a confirmation first: see `will-prevent-unload`. */
  close = ({ waitForBeforeUnload = false } = {}) => {
    if (this.#destroyed) return;
    // The page may refuse, so the contents must stay usable: this path doesn't call `gone`.
    if (waitForBeforeUnload) return void this.cdp("Page.close").catch(() => {});
    // A page that is still opening is closed afterwards.
    void this.#page.then(({ targetId }) => this.browser?.closePage(targetId)).catch(() => {});
    // Doesn't wait for Chromium: `isDestroyed` is true and `destroyed` has been emitted when
    // `close` returns.
    this.gone();
  };

  // Messages --------------------------------------------------------------------------------------------------------

  send(channel: string, ...args: unknown[]) {
    this.#bridge.deliver("event", channel, encode(args));
  }

  watchKeys = () => this.#bridge.watchKeys();

  setWindowOpenHandler(handler: WindowOpenHandler) {
    this.#openings.handler = handler;
  }

  mayNavigate = (url: string, kind: "navigate" | "redirect", isMainFrame: boolean) =>
    this.#navigation.mayNavigate(url, kind, isMainFrame);

  // Events from Chromium --------------------------------------------------------------------------------------------

  async #prepare(browser: Browser, page: Page, size?: { width: number; height: number }): Promise<Page> {
    // These ids must be set before the first command is sent, because `event` compares incoming
    // events with them.
    this.browser = browser;
    this.#sessionId = page.sessionId;
    this.#targetId = page.targetId;
    this.mainFrame = new WebFrameMain(page.targetId, null);
    this.frameTree.set(page.targetId, this.mainFrame);
    // Goes past `cdp`, which would wait for `#page`. That promise resolves only when this method
    // returns, so the setup would wait for itself.
    const send = <Name extends Command>(method: Name, params?: Params<Name>) => browser.send(method, params, page.sessionId);
    // Each call sends its command at once, so the order in this list is the order in which
    // Chromium receives them.
    const steps: Promise<unknown>[] = [
      send("Page.enable"),
      send("Runtime.enable"),
      send("Log.enable"),
      send("Inspector.enable"),
      send("Target.setAutoAttach", FOLLOW_FRAMES),
      ...browser.dress(page.sessionId),
      send("Emulation.setUserAgentOverride", { userAgent: this.session.getUserAgent() }),
    ];
    // A page on the screen gets its size from its window. A headless one has to be told.
    if (size && browser.headless) steps.push(this.#size.begin(size, send));
    const { preload } = this.preferences;
    if (preload) steps.push(...this.#bridge.install(preload, send));
    // Not for the application's own pages: Chromium would copy every WebSocket message, and theirs contain whole files.
    else steps.push(send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 }));
    // The application's handlers for a page that another one has opened run first, and may pause its requests.
    if (!size) await null;
    // Send all commands at once and in order: a page without a process responds only after it may run.
    await Promise.all([...steps, send("Runtime.runIfWaitingForDebugger")]);
    return page;
  }

  /**
   * Debugger listeners get an empty session id for the page's own events and the real id for those
   * of its frames.
   */
  frameEvent(event: DevToolsEvent) {
    this.debugger.tell(event, event.sessionId === this.#sessionId ? "" : (event.sessionId ?? ""));
  }

  /**
   * Entry point for the page's events. Debugger listeners hear each one first, also those that
   * have no case below.
   */
  event(event: DevToolsEvent) {
    this.frameEvent(event);
    const { method, params } = event;
    switch (method) {
      case "Runtime.executionContextCreated": {
        const { id, name, auxData } = params.context;
        // Frames inside the page have worlds with the same names. Storing theirs would send
        // scripts for the main frame into the wrong document.
        if (auxData.frameId === this.#targetId) this.#worlds.set(name, id);
        return;
      }
      case "Runtime.executionContextDestroyed":
        // The event names only the context's id, so the entry is searched by value. A Map allows
        // deleting while it is iterated.
        for (const [name, id] of this.#worlds) if (id === params.executionContextId) this.#worlds.delete(name);
        return;
      case "Runtime.executionContextsCleared":
        this.#worlds.clear();
        return;
      case "Runtime.bindingCalled":
        // Other bindings belong to listeners outside, such as the window's focus script. A bridge
        // message counts only if it comes from the bridge's current context in the main frame;
        // from anywhere else it is ignored.
        if (params.name !== BRIDGE_BINDING) this.emit("host-binding", params.name, params.payload);
        else if (params.executionContextId === this.contextOf(WORLD)) void this.#bridge.heard(JSON.parse(params.payload));
        return;
      case "Page.fileChooserOpened":
        this.emit("host-files", params);
        return;
      case "Page.screencastFrame":
        this.emit("host-frame", params);
        return;
      case "Page.frameAttached": {
        const parent = this.frameTree.get(params.parentFrameId) ?? this.mainFrame;
        // A frame that is already known keeps its object, so references to it stay valid.
        if (!this.frameTree.has(params.frameId)) this.frameTree.set(params.frameId, new WebFrameMain(params.frameId, parent));
        return;
      }
      case "Page.frameDetached":
        // The other reason is `swap`: the frame continues in another process and must stay in the
        // tree.
        if (params.reason === "remove") this.frameTree.delete(params.frameId);
        return;
      case "Page.frameScheduledNavigation":
        this.#navigation.noteAsked(fromChromium(params.url));
        return;
      case "Page.frameRequestedNavigation":
        this.#navigation.asked(params.url);
        return;
      case "Page.frameStartedNavigating":
        this.#navigation.starting(params);
        return;
      case "Page.frameNavigated":
        this.#navigation.arrived(params.frame);
        return;
      case "Page.navigatedWithinDocument": {
        const url = fromChromium(params.url);
        const frame = this.frameTree.get(params.frameId);
        if (frame) frame.url = url;
        // Emitted after the history has been read, so that listeners find the new entry in it.
        void this.#history.read().then(() => this.emit("did-navigate-in-page", new Preventable(), url, frame === this.mainFrame));
        return;
      }
      case "Page.frameStartedLoading":
        if (params.frameId !== this.#targetId) return;
        // Counted even while a load is running. Suppose load 1 has stopped and waits for its title
        // when load 2 starts: the count becomes 2, `#stopped(1)` sees the difference and stays
        // silent, and listeners get one start and one stop for both.
        this.#loads++;
        if (this.#loading) return;
        this.#loading = true;
        this.emit("did-start-loading");
        return;
      case "Page.frameStoppedLoading":
        if (params.frameId === this.#targetId && this.#loading) void this.#stopped(this.#loads);
        return;
      case "Page.domContentEventFired":
        // Must be assigned before the load stops, because `#stopped` waits for whatever promise is
        // stored here.
        this.#named = this.#nameWindow();
        this.watchKeys();
        this.#size.keepZoom();
        this.emit("dom-ready", new Preventable());
        return;
      case "Page.loadEventFired":
        // If the document's request failed, the load event that follows is not reported as a
        // finished load.
        if (!this.#navigation.failure) this.emit("did-finish-load", new Preventable());
        // Runs a script in the page, so it is skipped when nobody listens.
        if (this.listenerCount("page-favicon-updated")) void this.#readIcons();
        return;
      case "Page.frameResized":
        this.emit("host-resized");
        return;
      case "Network.responseReceived":
        if (params.type === "Document" && params.frameId === this.#targetId) this.#navigation.status = params.response.status;
        this.#requests.answered(params);
        return;
      case "Network.loadingFailed":
        // `delete` answers whether the id belonged to a frame's document, and forgets it in the
        // same step. Only when it didn't is this the failure of the page itself.
        if (params.type === "Document" && !this.#frameDocuments.delete(params.requestId))
          this.#navigation.failure = params.errorText;
        this.#requests.failed(params);
        return;
      case "Network.loadingFinished":
        this.#frameDocuments.delete(params.requestId);
        this.#requests.finished(params);
        return;
      case "Network.requestWillBeSent":
        // Noted when the request starts, because `Network.loadingFailed` doesn't say which frame
        // it belongs to.
        if (params.type === "Document" && params.frameId !== this.#targetId) this.#frameDocuments.add(params.requestId);
        this.#requests.sent(params);
        return;
      case "Runtime.consoleAPICalled":
        // Types not listed here, such as `log`, become `info`. Arguments are joined by spaces:
        // `console.log("n", 3, undefined)` gives "n 3 undefined", where the last word is the
        // argument's type.
        this.#said(
          ({ error: "error", assert: "error", warning: "warning", debug: "debug" } as Record<string, string>)[params.type] ??
            "info",
          params.args.map((item) => item.value ?? item.description ?? item.unserializableValue ?? String(item.type)).join(" "),
          params.stackTrace?.callFrames[0],
        );
        return;
      case "Runtime.exceptionThrown": {
        const { exception, text, url, lineNumber } = params.exceptionDetails;
        // An Error has a description with its stack; for other thrown values the value itself may
        // have to do. `throw 5` gives "Uncaught 5".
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
        void this.#dialogs.opened(params);
        return;
      case "Page.javascriptDialogClosed":
        this.#dialogs.closed();
        return;
      case "Target.targetCrashed":
        // A crash doesn't end the contents. The flag stays until the navigation callback from the
        // constructor clears it, and the contexts are forgotten because they died with the
        // process.
        this.#crashed = true;
        this.#worlds.clear();
        this.emit("render-process-gone", new Preventable(), {
          reason: params.status === "killed" ? "killed" : params.status === "oom" ? "oom" : "crashed",
          exitCode: params.errorCode,
        });
        return;
    }
  }

  /** Whether the application intercepts a key before the page gets it. */
  keepsKey(input: object): boolean {
    // Listeners run during `emit`, so one that calls `preventDefault` later, after waiting for
    // something, has no effect.
    const event = new Preventable();
    this.emit("before-input-event", event, input);
    return event.defaultPrevented;
  }

  #said(level: string, message: string, from?: { url?: string; lineNumber?: number }) {
    // Chromium counts lines from 0 and listeners expect 1 for the first, so 0 becomes 1. A missing
    // line also gives 1.
    const lineNumber = (from?.lineNumber ?? 0) + 1;
    const sourceId = fromChromium(from?.url ?? "");
    const event = Object.assign(new Preventable(), { level, message, lineNumber, sourceId, frame: this.mainFrame });
    // The same values go out twice: as fields of the event, and as arguments with the level as a
    // number from 0 for debug to 3 for error.
    this.emit("console-message", event, ["debug", "info", "warning", "error"].indexOf(level), message, lineNumber, sourceId);
  }

  #reported(report: Report) {
    if (report.type === "copied") copying.fromPage(report.text);
    if (report.type === "title") this.#retitle(report.title);
    if (report.type === "navigate") {
      this.#navigation.noteAsked(report.url);
      this.mayNavigate(report.url, "navigate", true);
    }
    if (report.type === "open") this.#openings.decide(report.url, report.target, []);
  }

  #retitle(title: string) {
    this.#title = title;
    this.emit("page-title-updated", new Preventable(), title, true);
  }

  /** Emits the end of a load after the page's title is known, with a timeout of 500 ms for pages that hang. */
  async #stopped(load: number) {
    await Promise.race([this.#named, pause(500)]);
    // During the wait, another load may have started, another call may have reported the end, or
    // the page may have been closed.
    if (load !== this.#loads || !this.#loading || this.#destroyed) return;
    this.#loading = false;
    this.emit("did-stop-loading");
  }

  async #nameWindow() {
    // Remembered so that a slow answer from an earlier document doesn't replace the title of a
    // newer one.
    const load = this.#loads;
    const title = await this.executeJavaScript("document.title").catch(() => "");
    if (title && load === this.#loads) this.#retitle(title);
    await this.showWindowTitle();
    // The application's own pages report their title, and a window's own page shows the window's title.
    if (!this.preferences.preload && this.windowTitle === null) void this.#followTitle().catch(() => {});
  }

  /** Waits for changes of the page's title, until the document ends. */
  async #followTitle() {
    // Ends by an exception: when the document goes, its context goes too, `runIn` rejects, and
    // `#nameWindow` drops the error. The next DOMContentLoaded starts a new loop.
    for (;;) {
      // `look` also runs once right away, because the title may have changed between two rounds,
      // while no observer was active.
      const next = `new Promise((changed) => {
        const observer = new MutationObserver(look);
        observer.observe(document.head ?? document, { childList: true, subtree: true, characterData: true });
        function look() {
          if (document.title === ${JSON.stringify(this.#title)}) return;
          observer.disconnect();
          changed(document.title);
        }
        look();
      })`;
      const title = await this.runIn(WORLD, next);
      if (title !== this.#title) this.#retitle(title);
    }
  }

  async #readIcons() {
    const icons = await this.runIn(WORLD, READ_ICONS).catch(() => []);
    if (icons.length) this.emit("page-favicon-updated", new Preventable(), icons);
  }

  /** Emits `context-menu` with what is at the position of a right click. The application's menu opens at this position of the screen. */
  async askForMenu(x: number, y: number, place: { left: number; top: number }) {
    if (!this.listenerCount("context-menu")) return;
    const found = await this.runIn(WORLD, `(${contextMenuScript})(${x},${y})`).catch(() => null);
    // Set only while the listeners run, so a menu has to be opened from within the listener to
    // find this position.
    clicked.place = place;
    if (found) this.emit("context-menu", new Preventable(), { x, y, pageURL: this.getURL(), frame: this.mainFrame, ...found });
    clicked.place = null;
  }

  /** Sets the document's title to the window's, because Chromium shows it as the title of the window. */
  async showWindowTitle() {
    if (this.windowTitle === null) return;
    await this.runIn(WORLD, `document.title = ${JSON.stringify(this.windowTitle)}`).catch(() => {});
  }

  adopt = (opened: OpenedPage) => this.#openings.adopt(opened);

  /**
   * Returns whether the page was taken over. Only pages with a preload script do so; the new
   * contents share their preferences and browser. For false, the page remains the caller's
   * concern.
   */
  accompany(page: Page): boolean {
    if (!this.browser || !this.preferences.preload) return false;
    const contents = new WebContents(this.preferences, undefined, { browser: this.browser, page });
    this.browser.own(page, contents);
    return true;
  }

  /**
   * Can be reached by `close`, by a page that fails to open and on quit, so only the first call
   * counts. The flag is set before the event, so a listener that calls `close` again gets nowhere.
   */
  gone() {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#worlds.clear();
    all.delete(this.id);
    this.emit("destroyed");
  }
}

export const webContents = {
  getAllWebContents: () => [...all.values()],
};

app.on("quit", () => {
  for (const contents of [...all.values()]) contents.gone();
});
