/** Pages of the person's servers in the Preview: one for each window, laid over it, with nothing of the studio in reach. */
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, WebContents, WebContentsView } from "electron";
import type { LiveSite, LiveSiteAction, Rectangle, Result } from "../../bridge/records.ts";
import { answersForm, followForms, reloadForPerson } from "../../browser/form-resubmission.ts";
import { runPageScripts } from "../../browser/page-connection.ts";
import { followKeys } from "../../browser/page-shortcuts.ts";
import { guardPopups, popupAnswer } from "../../browser/popups.ts";
import type { ServerRecord } from "../../remote/server-profile.ts";
import { createReloadDebouncer, describeLoadFailure, isSameSite } from "../../remote/site-address.ts";
import { attachOverlay, CARD_CORNERS, detachOverlay, isOverlayAttached } from "../../window/overlay-view.ts";

const ABORTED = -3;
const STAGING_ACTIONS: readonly LiveSiteAction[] = ["stage", "deploy", "undo-deploy", "unstage"];
/** Web servers go on with the old version of a program for some seconds. */
const LOOKS_AGAIN_MS = 2_500;
/** After a step through the history, the page needs a moment to say where it is. */
const SETTLES_MS = 400;
/** Where a view is before its first page has come. */
const NOWHERE = ["", "about:blank"];

type Shown = Pick<LiveSite, "hostId" | "hostName" | "url" | "tunnel" | "error" | "status">;
type LivePage = Shown & {
  view: WebContentsView;
  rect: Rectangle | null;
  /** The windows that the page opened for itself. */
  popups: Set<BaseWindow>;
  /** There is nothing to load; the error says why. */
  unseen: boolean;
  /** It was opened as a page of the server's staging copy. */
  isCopy: boolean;
  /** The copy's web server was started again for a page that failed, which is done once for each try to load it. */
  revived: boolean;
  reload: ReturnType<typeof createReloadDebouncer>;
  looksAgain?: ReturnType<typeof setTimeout>;
};

type Collaborators = {
  /** A view whose cookies belong to one server. */
  createView: (hostId: string) => WebContentsView;
  agentWindow: () => BaseWindow | null;
  /** How far the window's studio page is zoomed. */
  zoomOf: (window: BaseWindow) => number;
  /** The server that is known to serve an address. */
  siteFor: (url: string) => Pick<ServerRecord, "id"> | null;
  stagingOf: (hostId: string) => Pick<LiveSite, "staging" | "deployed" | "stages" | "busy">;
  /** The same page in the staging copy that is shown; null for what isn't a page of its live site. */
  pageInCopy: (page: Pick<LiveSite, "hostId" | "url" | "tunnel">, url: string) => string | null;
  showsCopy: (page: Pick<LiveSite, "hostId" | "tunnel">) => boolean;
  /** The person pressed a button of the staging copy; "hard-reload" has the copy served again. */
  stagingAction: (window: BaseWindow, action: LiveSiteAction) => void;
  /** Whether a form may be sent again, as a reload does. */
  mayRepeat: (window: BaseWindow) => Promise<boolean>;
  /** Whether the person agrees to leave a window of a page that says they may lose something. */
  mayLeave: (window: BaseWindow) => Promise<boolean>;
  openFromPreview: (page: WebContents, url: string) => void;
  openOutside: (url: string) => void;
  tell: (window: BaseWindow, state: LiveSite | null) => void;
};

export function createLivePages({
  createView,
  agentWindow,
  zoomOf,
  siteFor,
  stagingOf,
  pageInCopy,
  showsCopy,
  stagingAction,
  mayRepeat,
  mayLeave,
  tell,
  ...open
}: Collaborators) {
  const pages = new Map<BaseWindow, LivePage>();

  function pageOf(window: BaseWindow | null): LivePage | null {
    const live = window && pages.get(window);
    return live && !live.view.webContents.isDestroyed() ? live : null;
  }

  const isEndedCopy = ({ isCopy, hostId }: LivePage) => isCopy && stagingOf(hostId).staging === null;

  function state(window: BaseWindow): LiveSite | null {
    const live = pageOf(window);
    if (!live) return null;
    const { hostId, hostName, tunnel, error, status, view } = live;
    const page = view.webContents;
    const at = page.getURL();
    return {
      hostId,
      hostName,
      tunnel,
      error,
      status,
      url: NOWHERE.includes(at) ? live.url : at,
      title: page.getTitle(),
      loading: page.isLoading(),
      canGoBack: page.navigationHistory.canGoBack(),
      canGoForward: page.navigationHistory.canGoForward(),
      ...stagingOf(hostId),
      endedCopy: isEndedCopy(live),
    };
  }
  const changed = (window: BaseWindow) => {
    if (!window.isDestroyed()) tell(window, state(window));
  };

  function load(live: LivePage, url: string) {
    // A failure reports itself through the page's own events.
    void live.view.webContents.loadURL(url).catch(() => {});
  }

  /** Keeps the page on the sites of its server; whatever else it leads to belongs in the browser. */
  function guard(live: LivePage) {
    const page = live.view.webContents;
    const staysHere = (url: string) => isSameSite(live.url, url) || siteFor(url)?.id === live.hostId;
    /** Pages of a site often hold full addresses, which would lead from its copy to the live site. */
    function staysInCopy(url: string): boolean {
      const page = pageInCopy(live, url);
      if (page) load(live, page);
      return page !== null;
    }
    page.setWindowOpenHandler(({ url, disposition }) => {
      // A sign-in window needs the page that opened it.
      if (disposition === "new-window") return popupAnswer(page, url);
      if (staysInCopy(url)) return { action: "deny" };
      if (staysHere(url)) load(live, url);
      else open.openFromPreview(page, url);
      return { action: "deny" };
    });
    guardPopups(page, { popups: live.popups, mayRepeat, mayLeave });
    const keepInside = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
      if (event.isMainFrame === false) return;
      const isMoved = staysInCopy(event.url);
      if (!isMoved && staysHere(event.url)) return;
      event.preventDefault();
      if (isMoved) return;
      open.openFromPreview(page, event.url);
    };
    page.on("will-navigate", keepInside);
    page.on("will-redirect", keepInside);
    // A page that asks before it is left would hold on to what was there before a change.
    page.on("will-prevent-unload", (event) => event.preventDefault());
  }

  function follow(window: BaseWindow, live: LivePage) {
    const page = live.view.webContents;
    const isChanged = () => {
      if (pages.get(window) === live) changed(window);
    };
    page.on("did-start-loading", () => {
      live.error = null;
      isChanged();
    });
    page.on("did-fail-load", (_event, code, description, _url, isMainFrame) => {
      if (!isMainFrame || code === ABORTED) return;
      Object.assign(live, { error: describeLoadFailure(code, description), status: null });
      isChanged();
      // The server may have been started anew, and the copy's web server doesn't come back with it.
      if (live.revived || pages.get(window) !== live || !showsCopy(live)) return;
      live.revived = true;
      stagingAction(window, "hard-reload");
    });
    page.on("did-navigate", (_event, _url, status) => {
      live.status = status > 0 ? status : null;
      isChanged();
    });
    page.on("did-navigate-in-page", isChanged);
    page.on("did-frame-navigate", isChanged);
    page.on("did-stop-loading", isChanged);
    page.on("did-finish-load", isChanged);
    page.on("page-title-updated", isChanged);
  }

  /** To reload a page that hasn't come yet would stop it, and leave the view empty. */
  function loadAgain(live: LivePage, reload: (page: WebContents) => void) {
    const page = live.view.webContents;
    if (NOWHERE.includes(page.getURL())) load(live, live.url);
    else reload(page);
  }
  function reloadWhole(window: BaseWindow, live: LivePage) {
    if (live.unseen) return stagingAction(window, "hard-reload");
    live.revived = false;
    loadAgain(live, (page) => page.reloadIgnoringCache());
  }
  function reloadAsked(window: BaseWindow, live: LivePage, reload = () => loadAgain(live, (page) => page.reload())) {
    void reloadForPerson(live.view.webContents, () => mayRepeat(window), reload);
  }

  function end(window: BaseWindow, { view, reload, looksAgain, popups }: LivePage) {
    pages.delete(window);
    clearTimeout(looksAgain);
    reload.stop();
    for (const popup of popups) popup.destroy();
    detachOverlay(window, view);
    if (!view.webContents.isDestroyed()) view.webContents.close();
  }

  function ended({ view: { webContents: page }, popups }: LivePage) {
    for (const popup of popups) popup.destroy();
    if (page.isDestroyed()) return;
    const gone = new Promise<void>((resolve) => page.once("destroyed", () => resolve()));
    page.close();
    return gone;
  }

  function place(window: BaseWindow, rect: Rectangle | null) {
    const live = pageOf(window);
    if (!live) return;
    live.rect = rect;
    if (rect) attachOverlay(window, live.view, rect, { zoom: zoomOf(window), corners: CARD_CORNERS });
    else detachOverlay(window, live.view);
  }

  function make(window: BaseWindow, shown: Shown): LivePage {
    const before = pages.get(window);
    const view = createView(shown.hostId);
    view.setBackgroundColor("#ffffff");
    const reload = createReloadDebouncer(() => {
      const page = view.webContents;
      // Nobody asked for that form to be sent again, and a copy that has ended has no more pages.
      if (!page.isDestroyed() && !answersForm(page) && !isEndedCopy(live)) reloadWhole(window, live);
    });
    const live: LivePage = {
      ...shown,
      view,
      rect: null,
      popups: new Set(),
      unseen: shown.error !== null,
      isCopy: false,
      // It may come back on another port, and fail there as well.
      revived: before?.hostId === shown.hostId && before.revived,
      reload,
    };
    if (before) end(window, before);
    else window.once("closed", () => close(window));
    pages.set(window, live);
    followForms(view.webContents);
    followKeys(view.webContents, () => reloadAsked(window, live));
    runPageScripts(view.webContents, []);
    guard(live);
    // An empty page has nothing to tell, and would take the error away.
    if (!live.unseen) follow(window, live);
    // The studio's page tells where it lies only when that changes.
    place(window, before?.rect ?? null);
    return live;
  }

  function close(window: BaseWindow) {
    const live = pages.get(window);
    if (!live) return;
    end(window, live);
    changed(window);
  }

  return {
    state,
    place,
    close,

    /** Shows an address for a server, in the window that the agent works in; with an `error`, that in place of a page. */
    open({ id, name }: ServerRecord, url: string, tunnel: LiveSite["tunnel"] = null, error: string | null = null): Result {
      const window = agentWindow();
      if (!window) return { ok: false, error: "Velmo has no open window to show the page in." };
      const shown: Shown = { hostId: id, hostName: name, url, tunnel, error, status: null };
      const known = pageOf(window);
      // "Back" must not lead from a staging copy to its live site, and a page that goes on would take the error away.
      const goesOn = known?.hostId === id && known.tunnel?.remotePort === tunnel?.remotePort && !known.unseen && !error;
      const live = goesOn ? Object.assign(known, shown) : make(window, shown);
      live.isCopy = live.unseen || showsCopy(shown);
      if (!error) load(live, url);
      changed(window);
      return { ok: true };
    },

    /**
     * A file of the server was changed: its pages load anew, a moment after the last change. Answers whether one stays as it is,
     * since that would send a form again.
     */
    filesChanged({ id }: Pick<ServerRecord, "id">): boolean {
      const shown = [...pages.values()].filter(({ hostId }) => hostId === id);
      for (const live of shown) {
        live.reload.trigger();
        clearTimeout(live.looksAgain);
        if (!live.isCopy) live.looksAgain = setTimeout(live.reload.trigger, LOOKS_AGAIN_MS);
      }
      return shown.some(({ view }) => answersForm(view.webContents));
    },

    /** What is told of a server's staging copy has changed. */
    stagingChanged(id: string) {
      for (const [window, live] of pages) if (live.hostId === id) changed(window);
    },

    /** The page of a server in the window that the agent works in. */
    showing(id: string): Pick<LiveSite, "url" | "tunnel"> | null {
      const window = agentWindow();
      const shown = window && state(window);
      return shown?.hostId === id ? shown : null;
    },

    /** The page on screen; null while there is none. */
    shownPage(window: BaseWindow): WebContents | null {
      const view = pageOf(window)?.view;
      return view && isOverlayAttached(window, view) ? view.webContents : null;
    },

    /** Ends every page and what it opened, so that none writes its sign-in back; gives the way to load them again. */
    async unload() {
      const open = [...pages].flatMap(([window, live]) =>
        live.unseen ? [] : [{ window, live, url: state(window)?.url ?? live.url }],
      );
      await Promise.race([Promise.all(open.map(({ live }) => ended(live))), pause(2_000)]);
      return () => {
        for (const { window, live, url } of open) {
          if (window.isDestroyed() || pages.get(window) !== live) continue;
          const again = make(window, { ...live, url, error: null, status: null });
          again.isCopy = live.isCopy;
          load(again, url);
          changed(window);
        }
      };
    },

    act(window: BaseWindow, action: unknown) {
      const live = pageOf(window);
      if (!live) return;
      const staged = STAGING_ACTIONS.find((name) => name === action);
      if (staged) return stagingAction(window, staged);
      const page = live.view.webContents;
      const { navigationHistory: history } = page;
      const settle = () => void setTimeout(() => changed(window), SETTLES_MS);
      if (action === "back" && history.canGoBack()) {
        history.goBack();
        settle();
      } else if (action === "forward" && history.canGoForward()) {
        history.goForward();
        settle();
      } else if (action === "reload") reloadAsked(window, live);
      else if (action === "hard-reload") reloadAsked(window, live, () => reloadWhole(window, live));
      else if (action === "external") open.openOutside(state(window)?.url ?? live.url);
      else if (action === "close") close(window);
    },
  };
}
