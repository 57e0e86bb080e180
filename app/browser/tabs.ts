/**
 * The browser tabs of one window's side panel. The studio page draws the tab bar and sends the bounds; this module owns the web contents.
 */
import { setTimeout as pause } from "node:timers/promises";
import { type BaseWindow, type ContextMenuParams, type WebContents, type WebContentsView, webContents } from "electron";
import { isTabId } from "../bridge/page-input.ts";
import type { BrowserTabState, Rectangle } from "../bridge/records.ts";
import { attachOverlay, detachOverlay, inWindow, isOverlayAttached } from "../window/overlay-view.ts";
import { isBrowsableUrl, isOnThisComputer, withoutSignIn } from "./addresses.ts";
import { guardOf, guardUnload, type SiteLimit } from "./before-unload.ts";
import { type FormInputReport, formInputScript } from "./form-input-script.ts";
import type { FormRecovery } from "./form-recovery.ts";
import { reloadForPerson, trackFormSubmissions } from "./form-resubmission.ts";
import { type Failure, showLoadErrors } from "./load-errors.ts";
import { allowOpenedPort, mayOpenOutside, usesOutsideProxy } from "./outside-proxy.ts";
import { runPageScripts } from "./page-connection.ts";
import type { BrowserConsoleEntry, BrowserNetworkEntry, PageLogs } from "./page-logs.ts";
import { handleShortcuts } from "./page-shortcuts.ts";
import { blockOtherNavigation, guardPopups, isNavigationAllowed, POPUP } from "./popups.ts";
import type { AgentTabs, BrowserTabs } from "./side-browser.ts";
import { type TabControl, trackTabControl } from "./tab-control.ts";
import { TYPED_SECRETS } from "./typed-secrets.ts";
import { allowOneDownload, mayOpenWindow } from "./user-activation.ts";

type Tab = {
  view: WebContentsView;
  favicon: string | null;
  /** Load error of the page. While set, `failed.url` is the tab's URL. */
  failed: Failure | null;
  logs: { console: BrowserConsoleEntry[]; network: BrowserNetworkEntry[] };
  /** Id of the current document, unique in this window. */
  visit: number;
  /** Whether the agent is working in this tab. */
  driven: boolean;
  holder: TabControl;
  /** Number of running calls that need the page rendered, even while the tab is hidden. */
  awake: number;
  /** Whether the view is attached below the studio page: rendered, but invisible. */
  beneath: boolean;
};
/**
 * Whether the tab was opened for a page of this computer by the agent, a previewed page or another such tab. The agent may have written the
 * page, so its connections to other computers use a proxy. The studio stores the ids, so the proxy is also used after a restart.
 */
const isLocalTab = (id: string) => /^(?:agent|pop)-local-/.test(id);

/**
 * Whether the tab's partition has another page while the tab loads a URL. The tab's own page also counts: its scripts run until the next page
 * has arrived.
 */
const hasOtherPages = ({ view: { webContents: page }, failed }: Tab) =>
  (page.getURL() !== "" && !failed) ||
  webContents.getAllWebContents().some((other) => other !== page && other.session === page.session);

/** Resolves when the service workers of closed local pages are removed. All windows share it, like the partition of these pages. */
let workersRemoved: Promise<unknown> = Promise.resolve();

type Opened = { id: string; url: string; background?: boolean; person?: boolean };

type Collaborators = {
  /** Creates a web page view in the browser's own session partition, or in the one with the proxy if `isLocal` is true. */
  createView: (options: { opened?: WebContents; isLocal?: boolean }) => WebContentsView;
  logs: Pick<PageLogs, "follow">;
  zoom: () => number;
  tellState: (state: BrowserTabState) => void;
  tellOpened: (opened: Opened) => void;
  tellSelected: (id: string) => void;
  tellClosed: (id: string) => void;
  /** Opens the context menu of a page. */
  openMenu: (
    page: WebContents,
    clicked: ContextMenuParams,
    acts: { openInNewTab: (url: string) => void; reload: () => void },
  ) => void;
  /** Asks the person whether a reload may submit the form again. */
  mayRepeat: (over: BaseWindow) => Promise<boolean>;
  /** Called when the person reloads a page, which may then ask again for hosts that they refused. */
  forgetRefusals: () => void;
  /** Asks the person to confirm leaving a page that has a `beforeunload` handler. */
  mayLeave: (over: BaseWindow, silent?: AbortSignal) => Promise<boolean>;
  /** Stores and restores text that the person typed on web pages. */
  words: FormRecovery;
  copy: (text: string) => void;
};

export function createBrowserTabs(
  window: BaseWindow,
  { createView, logs, zoom, tellState, mayRepeat, mayLeave, forgetRefusals, words, copy, ...tell }: Collaborators,
) {
  const tabs = new Map<string, Tab>();
  /** Popup windows opened by pages. */
  const popups = new Set<BaseWindow>();
  let popupSeq = 0;
  let visits = 0;
  /** Bounds of the last visible tab, also used as the layout size of hidden tabs. */
  let lastBounds: Rectangle = { x: 0, y: 0, width: 1024, height: 768 };

  const newId = (prefix: string) => `${prefix}-${Date.now().toString(36)}-${++popupSeq}`;
  const alive = (id: string) => {
    const tab = tabs.get(id);
    return tab && !tab.view.webContents.isDestroyed() ? tab : null;
  };

  function state(id: string): BrowserTabState | null {
    const tab = alive(id);
    if (!tab) return null;
    const page = tab.view.webContents;
    const { failed } = tab;
    const url = withoutSignIn(failed?.url ?? page.getURL());
    return {
      id,
      url,
      title: failed ? url : page.getTitle(),
      favicon: failed ? null : tab.favicon,
      loading: page.isLoading(),
      canGoBack: page.navigationHistory.canGoBack(),
      canGoForward: page.navigationHistory.canGoForward(),
      error: failed?.description ?? null,
      agent: tab.holder.isShown() ? "paused" : tab.driven ? "working" : null,
      written: failed ? null : words.stateFor(page),
    };
  }
  function changed(id: string) {
    const now = state(id);
    if (now) tellState(now);
  }

  function ensure(id: string): Tab {
    return alive(id) ?? make(id, createView({ isLocal: isLocalTab(id) }));
  }
  /** `opener`: the page that opens this one, with `first`, the URL that it is already loading. */
  function make(id: string, view: WebContentsView, opener?: WebContents, first = ""): Tab {
    const tab: Tab = {
      view,
      favicon: null,
      failed: null,
      logs: logs.follow(view.webContents),
      visit: 0,
      driven: false,
      holder: trackTabControl(view.webContents, () => changed(id)),
      awake: 0,
      beneath: false,
    };
    tab.view.setBackgroundColor("#ffffff");
    tab.view.setBounds(lastBounds);
    tabs.set(id, tab);
    follow(id, tab, opener, first);
    return tab;
  }

  function follow(id: string, tab: Tab, opener: WebContents | undefined, first: string) {
    const page = tab.view.webContents;
    page.setWindowOpenHandler(({ url, disposition }) => {
      const mayOpen = () => guardOf(page)?.mayOpen(url, () => openInNewTab(url, page)) !== false;
      if (!isNavigationAllowed(page, url) || !mayOpen() || !mayOpenWindow(page)) return { action: "deny" };
      // Popups, such as login windows, open as windows in front of the page.
      if (disposition === "new-window") return { action: "allow", overrideBrowserWindowOptions: POPUP };
      // Reuse the web contents that Chromium created: the opener may still write into the page or submit a form to it.
      const createWindow = (options: object) => {
        const view = createView({ opened: (options as { webContents?: WebContents }).webContents });
        const opened = newId(isLocalTab(id) ? "pop-local" : "pop");
        const child = make(opened, view, page, url);
        // Pages may close themselves, as login pages do after the login.
        view.webContents.once("destroyed", () => {
          if (tabs.get(opened) !== child) return;
          tabs.delete(opened);
          detachOverlay(window, view);
          tell.tellClosed(opened);
        });
        // A tab opened from a hidden tab opens in the background.
        const background = isShown(tab) ? {} : { background: true };
        tell.tellOpened({ id: opened, url: url === "about:blank" ? "" : url, ...background });
        return view.webContents;
      };
      return { action: "allow", createWindow };
    });
    function hearWords(from: WebContents, told: FormInputReport) {
      const before = alive(id) && words.stateFor(page);
      words.hear(from, told);
      if (alive(id) && words.stateFor(page) !== before) changed(id);
    }
    const inWindows = {
      opened(opened: WebContents) {
        words.opened(opened, page);
        changed(id);
      },
      hear: hearWords,
      left(opened: WebContents) {
        words.left(opened);
        changed(id);
      },
    };
    guardPopups(page, { popups, mayRepeat, mayLeave, words: inWindows });
    blockOtherNavigation(page, first);
    trackFormSubmissions(page);
    function hear(what: "caret" | FormInputReport) {
      if (what === "caret") tab.holder.take();
      else hearWords(page, what);
    }
    runPageScripts(page, [TYPED_SECRETS, formInputScript(hear)]);
    guardUnload(page, (silent) => mayLeave(window, silent), opener);
    handleShortcuts(page, () => reload(page), [
      ["[", () => page.navigationHistory.goBack()],
      ["]", () => page.navigationHistory.goForward()],
      ["w", () => closeForPerson(id).then((isGone) => isGone && tell.tellClosed(id))],
    ]);
    async function openLink(url: string) {
      if (await mayOpenOutside(page, url)) openInNewTab(url, undefined, isLocalTab(id) && isOnThisComputer(url));
    }
    page.on("context-menu", (_event, clicked) =>
      tell.openMenu(page, clicked, { openInNewTab: openLink, reload: () => reload(page) }),
    );
    page.on("page-favicon-updated", (_event, icons) => {
      // The studio loads the icon without the page's proxy, so its URL could send data of the page.
      const isShown = usesOutsideProxy(page) ? /^data:image\// : /^(https?:|data:image\/)/;
      tab.favicon = icons.find((icon: string) => isShown.test(icon)) ?? null;
      changed(id);
    });
    showLoadErrors(page, arrive);
    const isChanged = () => changed(id);
    page.on("did-start-loading", isChanged);
    page.on("did-stop-loading", isChanged);
    function arrive(failed: Failure | null) {
      tab.failed = failed;
      tab.visit = ++visits;
      words.left(page);
      changed(id);
    }
    page.on("did-navigate", () => arrive(null));
    page.once("destroyed", () => words.left(page));
    page.on("did-navigate-in-page", () => {
      words.moved(page);
      changed(id);
    });
    page.on("page-title-updated", isChanged);
    page.on("render-process-gone", () => arrive({ url: page.getURL(), description: "ERR_PAGE_CRASHED" }));
  }

  function reload(page: WebContents) {
    forgetRefusals();
    void reloadForPerson(page, () => mayRepeat(window));
  }
  /** `opener`: the page that opens the tab. Without it, the person does, so the tab is shown although they may be typing. */
  function openInNewTab(url: string, opener?: WebContents, isLocal = false) {
    const id = newId(isLocal ? "pop-local" : "pop");
    if (opener) make(id, createView({}), opener);
    if (navigate(id, url, opener && guardOf(opener)?.siteLimit())) tell.tellOpened({ id, url, ...(!opener && { person: true }) });
  }
  /** Limits the sites that a page may load. Without a limit, the person navigates it. */
  function limitSites(page: WebContents, siteLimit: SiteLimit | null) {
    if (siteLimit) guardOf(page)?.limitSites(siteLimit);
    else guardOf(page)?.endLimit();
  }
  async function load(id: string, tab: Tab, url: string) {
    const page = tab.view.webContents;
    const hasOthers = hasOtherPages(tab);
    if (isLocalTab(id)) {
      // Service workers of closed pages may still run, and could use the port of the new page.
      if (!hasOthers) workersRemoved = page.session.clearStorageData({ storages: ["serviceworkers"] }).catch(() => {});
      await workersRemoved;
    }
    allowOpenedPort(page.session, url, hasOthers);
    await page.loadURL(url);
  }
  function navigate(id: string, url: string, siteLimit: SiteLimit | null = null): boolean {
    if (!isTabId(id) || !isBrowsableUrl(url)) return false;
    const tab = ensure(id);
    const page = tab.view.webContents;
    if (isLocalTab(id) && page.getURL() && !isOnThisComputer(url)) {
      // The person is signed in to other sites only in other tabs.
      openInNewTab(url);
      return true;
    }
    limitSites(page, siteLimit);
    allowOneDownload(page);
    // Load errors are shown in the tab.
    load(id, tab, url).catch(() => {});
    changed(id);
    return true;
  }
  function close(id: string) {
    const tab = tabs.get(id);
    tabs.delete(id);
    if (!tab) return;
    detachOverlay(window, tab.view);
    words.left(tab.view.webContents);
    if (!tab.view.webContents.isDestroyed()) tab.view.webContents.close();
  }
  /** Resolves with false if the person chose to stay in the page's "Leave site?" dialog. */
  async function closeForPerson(id: string): Promise<boolean> {
    const tab = alive(id);
    const isKept = tab && !(await guardOf(tab.view.webContents)?.close());
    if (!isKept) close(id);
    return !isKept;
  }
  function setDriven(id: string, driven: boolean) {
    const tab = alive(id);
    if (!tab || tab.driven === driven) return;
    tab.driven = driven;
    changed(id);
  }

  /** Hides the tab. While `awake` calls run, the page stays rendered below the studio page. */
  function putAway(tab: Tab) {
    if (tab.beneath) return;
    detachOverlay(window, tab.view);
    if (tab.awake) layBeneath(tab);
  }
  function layBeneath(tab: Tab) {
    window.contentView.addChildView(tab.view, 0);
    tab.view.setBounds(lastBounds);
    tab.beneath = true;
  }
  const hide = () => {
    for (const tab of tabs.values()) putAway(tab);
  };
  const isShown = (tab: Tab) => !tab.beneath && isOverlayAttached(window, tab.view);
  /** Whether the person is typing in the visible tab. Switching tabs then would send their next key presses to another page. */
  const isWritten = () => [...tabs.values()].some((tab) => isShown(tab) && tab.holder.isPersons());

  return {
    state,
    navigate,
    hide,
    show(id, rect) {
      if (!isTabId(id) || window.isDestroyed()) return;
      const shown = ensure(id);
      for (const tab of tabs.values()) if (tab !== shown) putAway(tab);
      if (shown.beneath) detachOverlay(window, shown.view);
      shown.beneath = false;
      lastBounds = inWindow(rect, zoom());
      attachOverlay(window, shown.view, rect, { zoom: zoom() });
    },
    create(url, { background, person, siteLimit }) {
      const id = newId(isOnThisComputer(url) ? "agent-local" : "agent");
      if (url) navigate(id, url, siteLimit);
      else ensure(id);
      tell.tellOpened({ id, url, background: background || (!person && isWritten()), ...(person && { person }) });
      return id;
    },
    command(id, name, siteLimit = null) {
      const tab = alive(id);
      if (tab && /^(?:back|forward|reload)$/.test(name)) limitSites(tab.view.webContents, siteLimit);
      if (name === "close") {
        // The studio has already removed the tab from its tab bar.
        if (tab) putAway(tab);
        const url = state(id)?.url ?? "";
        void closeForPerson(id).then((isGone) => isGone || tell.tellOpened({ id, url }));
        return;
      }
      const page = tab?.view.webContents;
      if (name === "takeover") tab?.holder.takeOver();
      if (name === "handback") tab?.holder.handBack();
      if (name === "back") page?.navigationHistory.goBack();
      if (name === "forward") page?.navigationHistory.goForward();
      if (name === "reload" && page) reload(page);
      if (name === "stop") page?.stop();
      if (!page) return;
      if (name === "putback") void words.putBack(page).then(() => changed(id));
      if (name === "copywritten") copy(words.textFor(page));
      if (name === "forgetwritten") {
        words.forget(page);
        changed(id);
      }
    },
    destroy: () => [...tabs.keys()].forEach(close),
    async unload() {
      const pages = [...tabs].map(([id, tab]) => ({
        id,
        url: state(id)?.url,
        isShown: isShown(tab),
        page: tab.view.webContents,
      }));
      for (const popup of popups) popup.destroy();
      const gone = pages.map(
        ({ page }) => page.isDestroyed() || new Promise((resolve) => page.once("destroyed", () => resolve(true))),
      );
      for (const { id } of pages) close(id);
      await Promise.race([Promise.all(gone), pause(2_000)]);
      return () => {
        for (const { id, url, isShown } of pages) {
          if (url) navigate(id, url);
          if (!isShown || window.isDestroyed()) continue;
          const { view } = ensure(id);
          window.contentView.addChildView(view);
          view.setBounds(lastBounds);
        }
      };
    },

    list: () =>
      [...tabs].flatMap(([id, tab]) => {
        const now = state(id);
        return now ? [{ ...now, shown: isShown(tab) }] : [];
      }),
    windows: () => popups.size,
    inspect(id) {
      const tab = alive(id);
      return tab && { contents: tab.view.webContents, ...tab.logs, visit: tab.visit };
    },
    markDriving(id, siteLimit) {
      setDriven(id, true);
      const tab = alive(id);
      const guard = tab && guardOf(tab.view.webContents);
      guard?.limitSites(siteLimit);
      return () => {
        setDriven(id, false);
        guard?.limitSites(null);
      };
    },
    async lost(id) {
      const tab = alive(id);
      return tab ? words.lostFrom(tab.view.webContents) : 0;
    },
    mayAct: (id) => alive(id)?.holder.mayAct() ?? true,
    begin: (id) => alive(id)?.holder.begin() ?? (() => true),
    handBack: (id) => alive(id)?.holder.handBack(),
    async awake(id, work) {
      const tab = alive(id);
      if (!tab || window.isDestroyed()) return work();
      if (!tab.awake++ && !isOverlayAttached(window, tab.view)) layBeneath(tab);
      try {
        return await work();
      } finally {
        if (!--tab.awake && tab.beneath) {
          tab.beneath = false;
          detachOverlay(window, tab.view);
        }
      }
    },
    select(id) {
      const tab = alive(id);
      const isFree = !isWritten() || (tab !== null && isShown(tab));
      if (tab && isFree) tell.tellSelected(id);
      return isFree;
    },
    closeTab(id) {
      close(id);
      tell.tellClosed(id);
    },
  } satisfies BrowserTabs & AgentTabs & { destroy: () => void; unload: () => Promise<() => void> };
}
