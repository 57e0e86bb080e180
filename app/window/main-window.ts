import { existsSync } from "node:fs";
import { join } from "node:path";
import { app, BaseWindow, nativeImage, type WebContents, WebContentsView } from "electron";
import type { EventChannel, EventOf } from "../bridge/channels.ts";
import { isRecord } from "../common/is-record.ts";
import { JsonFile } from "../common/json-file.ts";
import { guardHome } from "./navigation-guards.ts";
import { isUiOrigin } from "./navigation-policy.ts";
import { offlinePage, showOfflineWhenUnreachable } from "./offline.ts";
import { closeExcludedWindows, openWindows } from "./open-windows.ts";
import { usablePosition } from "./window-state.ts";

type WindowState = { x?: number; y?: number; width: number; height: number; isMaximized?: boolean };
const DEFAULT_STATE: WindowState = { width: 1280, height: 840 };
const GROUND = "#f8f8f7";

export type WindowEvents = {
  /** The home view starts a new document. Remove views over the window and state that belonged to the old page. */
  pageReplaced: (window: BaseWindow) => void;
  created: (window: BaseWindow, page: WebContents) => void;
  /** The page may have signed in, signed out or changed the account. */
  lookAtToken: (window: BaseWindow) => void;
};

type Collaborators = {
  uiUrl: string;
  appUrl: string;
  title: string;
  /** Folder of the main process's modules. */
  folder: string;
  preload: string;
  events: WindowEvents;
};

/** Rate limit for reloading the studio page after its process has crashed. Above it, the offline page reports the crashes. */
const MAX_RELOADS_PER_MINUTE = 3;
/** Delay in ms before the offline page is loaded after a crash. It limits the rate of process starts if the offline page crashes, too. */
const CRASH_REPORT_DELAY_MS = 1_000;
/** Debounce in ms for saving the window's position and size: writing a file on each event makes moving and resizing stutter. */
const SAVE_DELAY_MS = 300;

/** Creates the windows with their home views, and finds a window for callers that have none. */
export function createWindows({ uiUrl, appUrl, title, folder, preload, events }: Collaborators) {
  const stateFile = new JsonFile<WindowState>(join(app.getPath("userData"), "window-state.json"), {
    what: "where the window was",
    understand: (stored) => (isRecord(stored) ? { ...DEFAULT_STATE, ...stored } : null),
    disposable: true,
  });
  const homeViews = new WeakMap<BaseWindow, WebContentsView>();
  const homeView = (window: BaseWindow | null | undefined) => (window ? homeViews.get(window) : undefined);

  function saveWindowState(window: BaseWindow) {
    if (window.isDestroyed() || window.isMinimized()) return;
    const { x, y, width, height } = window.getBounds();
    stateFile.save({ x, y, width, height, isMaximized: window.isMaximized() });
  }

  function layoutViews(window: BaseWindow) {
    if (window.isDestroyed()) return;
    const { width, height } = window.getContentBounds();
    if (width < 10 || height < 10) {
      setTimeout(() => layoutViews(window), 50);
      return;
    }
    homeView(window)?.setBounds({ x: 0, y: 0, width, height });
  }

  function createWindow(address = uiUrl): BaseWindow {
    const state = stateFile.load() ?? DEFAULT_STATE;
    const additionalArguments = firstWithHome() ? ["--velmo-additional-window"] : [];
    const window = new BaseWindow({
      width: state.width || DEFAULT_STATE.width,
      height: state.height || DEFAULT_STATE.height,
      // A second window gets another position, so that it doesn't cover the first.
      ...(openWindows().length ? {} : usablePosition(state)),
      minWidth: 900,
      minHeight: 600,
      title,
      show: false,
      backgroundColor: GROUND,
      icon: appIcon(folder) ?? undefined,
      // On Windows the Alt key shows the menu; there is no other access to it.
      autoHideMenuBar: true,
      ...(process.platform === "darwin" ? { titleBarStyle: "hiddenInset", trafficLightPosition: { x: 18, y: 18 } } : {}),
    });
    if (state.isMaximized) window.maximize();
    const reveal = () => {
      if (!window.isDestroyed() && !window.isVisible()) window.show();
    };

    const view = new WebContentsView({
      webPreferences: {
        preload,
        partition: "persist:velmo",
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        additionalArguments,
      },
    });
    view.setBackgroundColor(GROUND);
    homeViews.set(window, view);
    window.contentView.addChildView(view);
    const page = view.webContents;

    let saving: NodeJS.Timeout | undefined;
    const saveSoon = () => {
      clearTimeout(saving);
      saving = setTimeout(() => saveWindowState(window), SAVE_DELAY_MS);
    };
    window.on("resize", () => {
      saveSoon();
      layoutViews(window);
    });
    window.on("move", saveSoon);
    window.on("close", () => {
      clearTimeout(saving);
      saveWindowState(window);
    });
    window.once("show", () => layoutViews(window));
    page.on("did-finish-load", reveal);
    page.on("did-fail-load", reveal);
    setTimeout(() => {
      reveal();
      layoutViews(window);
    }, 800);

    page.on("did-start-navigation", (event) => {
      if (event.isMainFrame && !event.isSameDocument) events.pageReplaced(window);
    });
    // Until the new page has loaded, the previous one may still show views over the window.
    page.on("did-navigate", () => events.pageReplaced(window));
    window.once("closed", () => {
      // Otherwise the page would continue invisibly, with its terminals, and receive the agent's questions.
      if (!page.isDestroyed()) page.close();
      if (process.platform !== "darwin" && !openWindows().length) closeExcludedWindows();
    });

    const tellFullscreen = () => sendToStudio(window, "shell:fullscreen", window.isFullScreen());
    window.on("enter-full-screen", tellFullscreen);
    window.on("leave-full-screen", tellFullscreen);
    page.on("dom-ready", tellFullscreen);

    let losses: number[] = [];
    page.on("render-process-gone", (_event, { reason }) => {
      console.warn("[velmo] home renderer gone:", reason);
      losses = [...losses.filter((at) => at > Date.now() - 60_000), Date.now()];
      if (reason === "clean-exit") return;
      // The system may kill the process when memory is low, so reload.
      if (losses.length <= MAX_RELOADS_PER_MINUTE) return void page.loadURL(uiUrl).catch(() => {});
      setTimeout(() => {
        // Another load may have replaced the crashed page during the delay.
        if (page.isDestroyed() || !page.isCrashed()) return;
        void page.loadFile(offlinePage(folder), { query: { reason: "crashed" } }).catch(() => {});
      }, CRASH_REPORT_DELAY_MS);
    });

    const look = () => events.lookAtToken(window);
    page.on("did-finish-load", look);
    page.on("did-navigate-in-page", look);
    const watch = setInterval(() => {
      if (window.isDestroyed()) clearInterval(watch);
      else look();
    }, 3_000);

    guardHome(window, page, { uiUrl, appUrl });
    showOfflineWhenUnreachable(page, { uiUrl, file: offlinePage(folder) });
    events.created(window, page);
    layoutViews(window);
    // Load errors are reported by the page's events.
    void page.loadURL(address).catch(() => {});
    return window;
  }

  /** Sends an event if the home view shows the studio. Otherwise the event is dropped. */
  function sendToStudio<Channel extends EventChannel>(window: BaseWindow, channel: Channel, payload: EventOf<Channel>) {
    const page = homeView(window)?.webContents;
    if (!page || page.isDestroyed() || !isUiOrigin(page.getURL(), uiUrl)) return;
    page.send(channel, payload);
  }

  const firstWithHome = () => openWindows().find((window) => homeView(window));
  /** The window that last showed each task while its agent used a window. */
  const taskWindows = new Map<string | null, BaseWindow>();
  /** Returns the window that shows the task. If no window shows it, returns the task's last one, otherwise the first. */
  function agentStudioWindow(task: string | null = null): BaseWindow | null {
    const pageOf = (window: BaseWindow) => homeView(window)?.webContents.getURL().split(/[?#]/)[0];
    const all = openWindows().filter(homeView);
    const showing = all.filter((window) => pageOf(window) === `${uiUrl}/local/${task}`);
    const last = taskWindows.get(task);
    if (last && (showing.length ? showing : all).includes(last)) return last;
    if (showing[0]) taskWindows.set(task, showing[0]);
    return showing[0] ?? all[0] ?? null;
  }

  return {
    createWindow,
    homeView,
    sendToStudio,
    notifyStudios<Channel extends EventChannel>(channel: Channel, payload: EventOf<Channel>) {
      for (const window of openWindows()) sendToStudio(window, channel, payload);
    },
    reloadStudios() {
      for (const window of openWindows()) homeView(window)?.webContents.reload();
    },
    /** Returns the URL of the studio's Agents page, with an agent selected if one is given. */
    coworkersPageUrl: (agentId?: string | null) => `${uiUrl}/agent${agentId ? `?agent=${encodeURIComponent(agentId)}` : ""}`,
    activeTabView: () => homeView(openWindows()[0]),
    primaryWindow: () => openWindows().find((window) => window.isFocused()) ?? openWindows()[0] ?? null,
    agentStudioWindow,
    mainAppWindow: () => firstWithHome() ?? openWindows().find((window) => window.isVisible()) ?? openWindows()[0] ?? null,
  };
}

export type Windows = ReturnType<typeof createWindows>;

export function appIcon(folder: string) {
  const file = ["icon.icns", "icon.png"].map((name) => join(folder, "build", name)).find((path) => existsSync(path));
  return file ? nativeImage.createFromPath(file) : null;
}
