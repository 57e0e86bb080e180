/*
 * Manages windows as stacks of views over Chromium pages. The first view added becomes the
 * window's own page, whose Chromium window supplies size, state and lifetime; views added after it
 * are laid over it as overlays. Setters change the local fields first and then send the change to
 * Chromium, while `refresh` reads the real state back and emits events for the differences. Every
 * way of closing ends in `#closed`, which runs once. The assignments at the end provide the
 * functions that `popups` and `windows` offer to other modules.
 */
import { EventEmitter } from "node:events";
import { app, Preventable, windows } from "./app.ts";
import { closeBrowsers } from "./browsers.ts";
import { WORLD } from "./page-bridge.ts";
import { type Popup, popups } from "./page-openings.ts";
import { showOverlays } from "./views.ts";
import { WebContents, type WebPreferences } from "./web-contents.ts";
import { type Rectangle, WebContentsView } from "./web-contents-view.ts";

type WindowOptions = Partial<Rectangle> & {
  minWidth?: number;
  minHeight?: number;
  title?: string;
  show?: boolean;
  backgroundColor?: string;
  icon?: unknown;
  titleBarStyle?: string;
  trafficLightPosition?: { x: number; y: number };
  autoHideMenuBar?: boolean;
  alwaysOnTop?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullscreenable?: boolean;
  webPreferences?: WebPreferences;
  parent?: BaseWindow;
  modal?: boolean;
  useContentSize?: boolean;
};

/**
 * The same words as Chromium's `windowState`, so values pass in both directions without
 * translation.
 */
type WindowMode = "normal" | "minimized" | "maximized" | "fullscreen";

/**
 * Keeps the order of creation, so the first entry is the oldest open window, which gets the focus
 * when the focused one closes.
 */
const open = new Set<BaseWindow>();
let lastId = 0;
let focused: BaseWindow | null = null;
/**
 * Name of the binding that the focus script calls in the page. `#followFocus` uses it to pick its
 * own calls out of all `host-binding` events.
 */
const ENTERED = "__velmoHostEntered";

/** Sets the focused window, by its own page. */
export function enterWindow(home: WebContents) {
  const window = [...open].find(({ page }) => page === home);
  // No second `focus` event for a window that `focus()` has already made the focused one.
  if (!window || window === focused) return;
  focused = window;
  window.emit("focus");
}

export class BaseWindow extends EventEmitter {
  readonly id = ++lastId;
  /**
   * The bounds last asked for or last read from Chromium, whichever came later.
   */
  #bounds: Rectangle;
  #title: string;
  #visible: boolean;
  #state: WindowMode = "normal";
  #minimum: { width: number; height: number };
  /**
   * From bottom to top. Views before the window's own page in this list are not shown.
   */
  #views: WebContentsView[] = [];
  #home: WebContentsView | null = null;
  #laid: ReturnType<typeof showOverlays> | null = null;
  /** Whether the application has set the window's position. Otherwise the desktop chooses one. */
  #placed: boolean;
  #destroyed = false;
  /**
   * True once `close` has emitted its event without being prevented, so that `#closed` doesn't
   * emit it again.
   */
  #closing = false;
  #watch: NodeJS.Timeout | null = null;

  constructor(options: WindowOptions = {}) {
    super();
    const { x = 0, y = 0, width = 800, height = 600, minWidth = 0, minHeight = 0 } = options;
    // `x` alone decides. With only `y` given, the desktop still chooses the position.
    this.#placed = options.x !== undefined;
    this.#minimum = { width: minWidth, height: minHeight };
    // The minimum wins over a smaller size: a width of 300 with a `minWidth` of 400 gives 400.
    this.#bounds = { x, y, width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
    this.#title = options.title ?? app.getName();
    this.#visible = options.show !== false;
    open.add(this);
    // The first window counts as focused without waiting for Chromium, which reports no focus in
    // headless mode.
    focused ??= this;
  }

  /**
   * The arrow functions share the `this` of the window, but the getter `children` has its own, so
   * the window is also passed in as a parameter.
   */
  readonly contentView = ((window: BaseWindow) => ({
    addChildView: (view: WebContentsView, index?: number) => {
      // Taking the view out first turns adding it again into a move. `index` therefore counts
      // positions without the view itself.
      this.#views = this.#views.filter((item) => item !== view);
      this.#views.splice(index ?? this.#views.length, 0, view);
      // The first view becomes the window's own page. Later ones get a callback, so that each
      // change of bounds, visibility or radius lays out the overlays again.
      if (!this.#home) this.#host(view);
      else if (view !== this.#home) view.changed = () => this.#laid?.refresh();
      this.#laid?.refresh();
    },
    removeChildView: (view: WebContentsView) => {
      this.#views = this.#views.filter((item) => item !== view);
      view.changed = null;
      this.#laid?.refresh();
    },
    get children(): WebContentsView[] {
      return [...window.#views];
    },
    getBounds: () => this.getContentBounds(),
  }))(this);

  /** The window's own page, which is the first that was added. */
  get page(): WebContents | undefined {
    return this.#home?.webContents;
  }

  /** Returns the page with the focus: the window's own, or an overlay page. */
  pageInUse = async () => this.#laid?.inUse();

  /** Returns the views above the window's own page. Views below it are running but invisible. */
  #above = () => (this.#home ? this.#views.slice(this.#views.indexOf(this.#home) + 1) : []);

  /** Makes a page the window's own. It is a window in Chromium, with the same size, state and lifetime. */
  #host(view: WebContentsView) {
    const { webContents } = view;
    this.#home = view;
    // From now on the window sets this page's size, and the view's `setBounds` leaves it alone.
    view.fillsWindow = true;
    this.#laid = showOverlays(webContents, this.#above);
    webContents.on("host-zoom", () => this.#laid?.refresh());
    webContents.windowTitle = this.#title;
    // Covers a page that ends by itself. When the window closes first, `#closed` has run or runs
    // here, and a second call does nothing.
    webContents.once("destroyed", () => this.#closed());
    webContents.on("host-resized", () => void this.refresh());
    void webContents.ready
      .then(async () => {
        // Without a screen, the focus never changes.
        if (!webContents.browser?.headless) void this.#followFocus(webContents).catch(() => {});
        await this.#apply(this.#bounds);
        // Repeats a `maximize` that was asked for earlier, after the bounds, so that the maximized
        // state is the one that remains.
        if (this.#state === "maximized") await this.#setState("maximized");
        // Chromium has no event for a window that the person or another DevTools client moved or resized, so poll.
        this.#watch = setInterval(() => void this.refresh(), 2_000).unref();
      })
      .catch(() => {});
  }

  async #followFocus(page: WebContents) {
    page.on("host-binding", (name: string) => name === ENTERED && enterWindow(page));
    // The binding comes before the script, which calls it at once if the page has the focus
    // already.
    await page.cdp("Runtime.addBinding", { name: ENTERED, executionContextName: WORLD });
    // A `focus` event alone would miss a page that had the focus before the script ran. Bindings
    // take exactly one string, hence the empty argument.
    const source = `addEventListener("focus", () => ${ENTERED}("")); if (document.hasFocus()) ${ENTERED}("");`;
    // Runs in the current document and again in each new one, because listeners are lost on
    // navigation.
    await page.cdp("Page.addScriptToEvaluateOnNewDocument", { source, worldName: WORLD, runImmediately: true });
  }

  get #contents(): WebContents | undefined {
    return this.#home?.webContents;
  }

  /** Returns the window's state in Chromium, or null if it has none yet. */
  async #found() {
    const contents = this.#contents;
    if (!contents || contents.isDestroyed()) return null;
    // Waits for the page, so bounds and states set on a new window are sent as soon as its page is
    // ready.
    const { targetId } = await contents.ready;
    return contents.browser!.send("Browser.getWindowForTarget", { targetId });
  }

  async #apply(bounds: Rectangle) {
    const found = await this.#found();
    if (!found) return;
    // The position is sent only if the application has set one. Otherwise the default 0, 0 would
    // move the window into the corner of the screen.
    const { x, y, width, height } = bounds;
    await this.#contents?.browser?.send("Browser.setWindowBounds", {
      windowId: found.windowId,
      bounds: { ...(this.#placed ? { left: x, top: y } : {}), width, height },
    });
    // In headless mode there is no window frame, so the page gets the whole size.
    if (this.#contents?.browser?.headless) this.#contents.resize({ width, height });
  }

  async #setState(windowState: WindowMode) {
    const found = await this.#found();
    if (found)
      await this.#contents?.browser?.send("Browser.setWindowBounds", { windowId: found.windowId, bounds: { windowState } });
  }

  /** Reads the window's current state from Chromium, and emits events for changes. */
  async refresh() {
    const found = await this.#found().catch(() => null);
    // The window may have been closed while Chromium's answer was on its way.
    if (!found || this.#destroyed) return;
    const { left, top = 0, width = 0, height = 0, windowState = "normal" } = found.bounds;
    const before = this.#state;
    this.#state = windowState;
    // Leaving the old state is reported before entering the new one: from fullscreen to minimized
    // gives `leave-full-screen`, then `minimize`. A state set through `#change` is already stored,
    // so it isn't reported twice once Chromium has followed.
    if (before !== windowState) {
      const names: Record<string, string> = { minimized: "minimize", maximized: "maximize", fullscreen: "enter-full-screen" };
      if (before === "fullscreen") this.emit("leave-full-screen");
      if (before === "minimized") this.emit("restore");
      if (names[windowState]) this.emit(names[windowState]);
    }
    // While the window is minimized, `getBounds` keeps the last bounds it had before.
    if (windowState === "minimized" || left === undefined) return;
    const old = this.#bounds;
    // Stored before the events, so that listeners read the new bounds.
    this.#bounds = { x: left, y: top, width, height };
    if (old.width !== width || old.height !== height) {
      if (this.#contents?.browser?.headless) this.#contents.resize({ width, height });
      this.emit("resize");
    }
    if (old.x !== left || old.y !== top) this.emit("move");
  }

  #change(state: WindowMode, event: string) {
    this.#state = state;
    void this.#setState(state).catch(() => {});
    this.emit(event);
  }

  /** Gives one of the window's pages the focus. */
  protected focusOn = (view: WebContentsView) => this.#laid?.focus(view);

  getBounds = () => ({ ...this.#bounds });
  getContentBounds = () => ({ ...this.#bounds });
  setBounds(bounds: Partial<Rectangle>) {
    // Fields left out keep their value: `{ width: 500 }` changes neither the position nor the
    // height.
    const next = { ...this.#bounds, ...bounds };
    // Once the application has given an `x`, the position is sent with every later change, too.
    this.#placed ||= bounds.x !== undefined;
    this.#bounds = {
      ...next,
      width: Math.max(next.width, this.#minimum.width),
      height: Math.max(next.height, this.#minimum.height),
    };
    void this.#apply(this.#bounds).catch(() => {});
    this.emit("resize");
  }
  setContentSize(width: number, height: number) {
    this.setBounds({ width, height });
  }
  isDestroyed = () => this.#destroyed;
  isVisible = () => this.#visible && this.#state !== "minimized";
  isFocused = () => focused === this;
  isMinimized = () => this.#state === "minimized";
  isMaximized = () => this.#state === "maximized";
  isFullScreen = () => this.#state === "fullscreen";
  show() {
    if (!this.#visible) {
      this.#visible = true;
      this.emit("show");
    }
    this.focus();
  }
  focus() {
    // Takes effect at once. When Chromium reports the focus afterwards, `enterWindow` finds this
    // window already set and emits nothing.
    focused = this;
    this.#contents?.focus();
    this.emit("focus");
  }
  minimize = () => this.#change("minimized", "minimize");
  restore = () => this.#change("normal", "restore");
  maximize = () => this.#change("maximized", "maximize");
  setFullScreen = (on: boolean) => this.#change(on ? "fullscreen" : "normal", on ? "enter-full-screen" : "leave-full-screen");
  setAlwaysOnTop(_on: boolean) {}
  setMenuBarVisibility(_visible: boolean) {}
  flashFrame(_on: boolean) {}
  setProgressBar(_fraction: number) {}

  /**
   * Asks the listeners first: one that prevents the event keeps the window open, and a later call
   * asks again.
   */
  close() {
    if (this.#destroyed || this.#closing) return;
    const event = new Preventable();
    this.emit("close", event);
    if (event.defaultPrevented) return;
    this.#closing = true;
    this.destroy();
  }

  destroy() {
    // Closing the window's own page emits `destroyed`, which already leads to `#closed`. The call
    // after the loop is for a window without pages.
    for (const view of this.#views) view.webContents.close();
    this.#closed();
  }

  #closed() {
    if (this.#destroyed) return;
    // The window was closed by other means. Emit `close` while its last bounds can still be read.
    if (!this.#closing) this.emit("close", new Preventable());
    this.#destroyed = true;
    if (this.#watch) clearInterval(this.#watch);
    open.delete(this);
    // The focus passes to the oldest open window, without a `focus` event.
    if (focused === this) focused = [...open][0] ?? null;
    this.emit("closed");
    if (!open.size) app.lastWindowClosed();
  }

  static getAllWindows(): BaseWindow[] {
    return [...open];
  }
  static getFocusedWindow(): BaseWindow | null {
    return focused;
  }
}

/** A window with a single page. */
export class BrowserWindow extends BaseWindow {
  readonly webContents: WebContents;

  constructor(options: WindowOptions = {}, opened?: WebContents) {
    super(options);
    const { width = 800, height = 600 } = options;
    this.webContents = opened ?? new WebContents(options.webPreferences, { width, height });
    // A popup of a headless Chromium has no window of its own on the screen, so another page's
    // window has to carry it.
    if (opened?.browser?.headless && app.hasScreen) this.#showOnScreen({ width, height });
    else this.contentView.addChildView(new WebContentsView({ webContents: this.webContents }));
    // Must come after the view is added, because `#host` has just set the window's title on the
    // page. Null lets the page's own title show.
    if (!options.title) this.webContents.windowTitle = null;
    this.webContents.once("did-finish-load", () => this.emit("ready-to-show"));
  }

  loadURL = (url: string) => this.webContents.loadURL(url);

  /** Opens an empty window on the screen, and shows a page from a headless Chromium in all of it. */
  #showOnScreen(size: { width: number; height: number }) {
    // Takes the session of a window that is already on the screen, so that the frame opens in that
    // session's browser. Without one, `WebContents` chooses its default session.
    const session = [...open].find(({ page }) => page?.browser?.onScreen)?.page?.session;
    const frame = new WebContents({ session }, size);
    const view = new WebContentsView({ webContents: this.webContents });
    // The order matters: the empty frame, added first, becomes the window's own page, and the
    // popup's page lies above it.
    this.contentView.addChildView(new WebContentsView({ webContents: frame }));
    this.contentView.addChildView(view);
    const fill = async () => {
      const { cssLayoutViewport: area } = await frame.cdp("Page.getLayoutMetrics");
      const { width, height } = view.getBounds();
      // Nothing to do if the view already fills the frame. This also saves a new layout when both
      // events report the same change.
      if (area.clientWidth === width && area.clientHeight === height) return;
      view.setBounds({ x: 0, y: 0, width: area.clientWidth, height: area.clientHeight });
    };
    // Gives the page a size right away, before the frame can be measured.
    view.setBounds({ x: 0, y: 0, ...size });
    frame.on("host-resized", () => void fill().catch(() => {}));
    this.on("resize", () => void fill().catch(() => {}));
    void fill().then(
      () => this.focusOn(view),
      () => {},
    );
    // The screen shows the frame's title, so the page's title has to be passed on to it.
    this.webContents.on("page-title-updated", (_event, title: string) => {
      frame.windowTitle = title;
      void frame.showWindowTitle();
    });
    // Page and window end together, whichever ends first. Both sides ignore a second call, so the
    // two listeners don't call each other forever.
    this.webContents.once("destroyed", () => this.destroy());
    this.once("closed", () => this.webContents.close());
  }

  static override getAllWindows(): BrowserWindow[] {
    return [...open].filter((window) => window instanceof BrowserWindow);
  }
}

// Wraps a page that Chromium has already opened. `own` connects it with its new contents before a
// window is made. The application's `createWindow` takes precedence; otherwise the size is 900 by
// 700, unless the options say differently.
popups.open = ({ preferences, opened, options, createWindow }: Popup) => {
  const contents = new WebContents(preferences, undefined, opened);
  opened.browser.own(opened.page, contents);
  if (createWindow) return createWindow({ webContents: contents });
  return new BrowserWindow({ width: 900, height: 700, ...options }, contents);
};

// Loops over a copy, because closing removes windows from the set. False means that at least one
// window is still open, for example because a listener prevented it from closing.
windows.closeAll = () => {
  for (const window of [...open]) window.close();
  return open.size === 0;
};
windows.refresh = async () => {
  await Promise.all([...open].map((window) => window.refresh()));
};
windows.shutDown = closeBrowsers;
