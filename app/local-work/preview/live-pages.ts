/** Pages of the person's servers in the Preview: one overlay view for each window, without access to the studio. */
import { setTimeout as pause } from "node:timers/promises";
import type { BaseWindow, WebContents, WebContentsView } from "electron";
import type { LiveSiteAction, Rectangle, RemotePreviewState, Result } from "../../bridge/records.ts";
import { isFormResponse, reloadForPerson, trackFormSubmissions } from "../../browser/form-resubmission.ts";
import { allowOpenedPort } from "../../browser/outside-proxy.ts";
import { runPageScripts } from "../../browser/page-connection.ts";
import { handleShortcuts } from "../../browser/page-shortcuts.ts";
import { guardPopups, popupResponse } from "../../browser/popups.ts";
import type { ServerRecord } from "../../remote/server-profile.ts";
import { createReloadDebouncer, describeLoadFailure, isSameSite } from "../../remote/site-address.ts";
import { attachOverlay, CARD_CORNERS, detachOverlay, isOverlayAttached } from "../../window/overlay-view.ts";

const ABORTED = -3;
const TOO_MANY_REDIRECTS = -310;
const STAGING_ACTIONS: readonly LiveSiteAction[] = ["stage", "deploy", "undo-deploy", "unstage"];
/**
 * Maximum number of links to the live site that are followed in its staging copy without a click or key press. More mean that a page
 * redirects to itself: the page is then stopped.
 */
const MAX_REDIRECTS = 10;
/** Delay in ms of a second reload: web servers may run the old version of a program for some seconds. */
const LOOKS_AGAIN_MS = 2_500;
/** Delay in ms after a step through the history, until the page reports its URL. */
const SETTLES_MS = 400;
/** URLs of a view before its first page has loaded. */
const NOWHERE = ["", "about:blank"];

type Shown = Pick<RemotePreviewState, "hostId" | "hostName" | "url" | "tunnel" | "error" | "status">;
type LivePage = Shown & {
  view: WebContentsView;
  rect: Rectangle | null;
  /** Windows that the page has opened. */
  popups: Set<BaseWindow>;
  /** There is no page to load; `error` gives the reason. */
  unseen: boolean;
  /** The page was opened as a page of the server's staging copy. */
  isCopy: boolean;
  /** The staging copy's web server was restarted because the page failed. This happens only once per attempt to load the page. */
  revived: boolean;
  /** Number of links followed in the staging copy since the last click or key press. */
  redirects: number;
  reload: ReturnType<typeof createReloadDebouncer>;
  looksAgain?: ReturnType<typeof setTimeout>;
};

type Collaborators = {
  /** Creates a view with the cookies of one server's sites, or of its tunnels. */
  createView: (hostId: string, isTunnel: boolean) => WebContentsView;
  /** Returns the window in which the running action shows pages. */
  currentWindow: () => BaseWindow | null;
  /** Returns the zoom factor of the window's studio page. */
  zoomOf: (window: BaseWindow) => number;
  /** Returns the server that is known to serve a URL. */
  siteFor: (url: string) => Pick<ServerRecord, "id"> | null;
  stagingOf: (hostId: string) => Pick<RemotePreviewState, "staging" | "deployed" | "stages" | "busy">;
  /** Returns the same page in the staging copy that is shown, or null if the URL isn't a page of its live site. */
  pageInCopy: (page: Pick<RemotePreviewState, "hostId" | "url" | "tunnel">, url: string) => string | null;
  showsCopy: (page: Pick<RemotePreviewState, "hostId" | "tunnel">) => boolean;
  /** Called when the person clicks a button for the staging copy. "hard-reload" restarts the copy's web server. */
  stagingAction: (window: BaseWindow, action: LiveSiteAction) => void;
  /** Asks whether a form may be sent again, which a reload does. */
  mayRepeat: (window: BaseWindow) => Promise<boolean>;
  /** Asks whether to leave a page that warns of losing data. */
  mayLeave: (window: BaseWindow) => Promise<boolean>;
  /** Asks again about hosts to which the person hasn't let pages connect. */
  forgetRefusals: () => void;
  openFromPreview: (window: BaseWindow, page: WebContents, url: string) => void;
  openOutside: (url: string) => void;
  tell: (window: BaseWindow, state: RemotePreviewState | null) => void;
};

export function createLivePages({
  createView,
  currentWindow,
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

  function remotePreviewState(window: BaseWindow): RemotePreviewState | null {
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
  const emitRemotePreview = (window: BaseWindow) => {
    if (!window.isDestroyed()) tell(window, remotePreviewState(window));
  };

  function load(live: LivePage, url: string) {
    // The page's events report a failure.
    void live.view.webContents.loadURL(url).catch(() => {});
  }

  /** Keeps the page on the sites of its server. All other links open in the browser. */
  function guard(window: BaseWindow, live: LivePage) {
    const page = live.view.webContents;
    const staysHere = (url: string) => isSameSite(live.url, url) || siteFor(url)?.id === live.hostId;
    /** Pages often contain absolute URLs, which would lead from the staging copy to the live site. */
    function staysInCopy(url: string): boolean {
      const address = pageInCopy(live, url);
      if (address === null) return false;
      if (++live.redirects <= MAX_REDIRECTS) load(live, address);
      else {
        page.stop();
        Object.assign(live, { error: describeLoadFailure(TOO_MANY_REDIRECTS), status: null, redirects: 0 });
        emitRemotePreview(window);
      }
      return true;
    }
    page.on("input-event", (_event, { type }) => {
      if (/Down$/.test(type)) live.redirects = 0;
    });
    page.setWindowOpenHandler(({ url, disposition }) => {
      // A sign-in window needs access to the page that opened it.
      if (disposition === "new-window") return popupResponse(page, url);
      if (staysInCopy(url)) return { action: "deny" };
      if (staysHere(url)) load(live, url);
      else open.openFromPreview(window, page, url);
      return { action: "deny" };
    });
    guardPopups(page, { popups: live.popups, mayRepeat, mayLeave });
    const keepInside = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
      if (event.isMainFrame === false) return;
      const isMoved = staysInCopy(event.url);
      if (!isMoved && staysHere(event.url)) return;
      event.preventDefault();
      if (isMoved) return;
      open.openFromPreview(window, page, event.url);
    };
    page.on("will-navigate", keepInside);
    page.on("will-redirect", keepInside);
    // Ignore `beforeunload` prompts: the page would keep the version from before a change.
    page.on("will-prevent-unload", (event) => event.preventDefault());
  }

  function follow(window: BaseWindow, live: LivePage) {
    const page = live.view.webContents;
    const isChanged = () => {
      if (pages.get(window) === live) emitRemotePreview(window);
    };
    page.on("did-start-loading", () => {
      live.error = null;
      isChanged();
    });
    page.on("did-fail-load", (_event, code, description, _url, isMainFrame) => {
      if (!isMainFrame || code === ABORTED) return;
      Object.assign(live, { error: describeLoadFailure(code, description), status: null });
      isChanged();
      // The server may have been restarted, which doesn't restart the staging copy's web server.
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

  /** Reloads the page. If the page hasn't arrived yet, loads it again, because a reload would stop it and leave the view empty. */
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
    open.forgetRefusals();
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

  function placeRemotePreview(window: BaseWindow, rect: Rectangle | null) {
    const live = pageOf(window);
    if (!live) return;
    live.rect = rect;
    if (rect) attachOverlay(window, live.view, rect, { zoom: zoomOf(window), corners: CARD_CORNERS });
    else detachOverlay(window, live.view);
  }

  function make(window: BaseWindow, shown: Shown): LivePage {
    const before = pages.get(window);
    const view = createView(shown.hostId, shown.tunnel !== null);
    view.setBackgroundColor("#ffffff");
    const reload = createReloadDebouncer(() => {
      const page = view.webContents;
      // Never send a form again without being asked, and never reload a staging copy that has ended.
      if (!page.isDestroyed() && !isFormResponse(page) && !isEndedCopy(live)) reloadWhole(window, live);
    });
    const live: LivePage = {
      ...shown,
      view,
      rect: null,
      popups: new Set(),
      unseen: shown.error !== null,
      isCopy: false,
      // The copy's web server may come back on another port, and the page may fail there, too.
      revived: before?.hostId === shown.hostId && before.revived,
      redirects: 0,
      reload,
    };
    if (before) end(window, before);
    else window.once("closed", () => closeRemotePreview(window));
    pages.set(window, live);
    trackFormSubmissions(view.webContents);
    handleShortcuts(view.webContents, () => reloadAsked(window, live));
    runPageScripts(view.webContents, []);
    guard(window, live);
    // Events of an empty page would clear the error.
    if (!live.unseen) follow(window, live);
    // The studio's page reports the position only when it changes.
    placeRemotePreview(window, before?.rect ?? null);
    return live;
  }

  function closeRemotePreview(window: BaseWindow) {
    const live = pages.get(window);
    if (!live) return;
    end(window, live);
    emitRemotePreview(window);
  }

  return {
    state: remotePreviewState,
    place: placeRemotePreview,
    close: closeRemotePreview,

    /** Shows a URL of a server in the current window. With an `error`, shows that in place of a page. */
    openRemotePreview(
      { id, name }: ServerRecord,
      url: string,
      tunnel: RemotePreviewState["tunnel"] = null,
      error: string | null = null,
    ): Result {
      const window = currentWindow();
      if (!window) return { ok: false, error: "Velmo has no open window to show the page in." };
      const shown: Shown = { hostId: id, hostName: name, url, tunnel, error, status: null };
      const known = pageOf(window);
      // Create a new view if "Back" would lead from a staging copy to its live site, or if a page that is still loading would clear the
      // error.
      const goesOn = known?.hostId === id && known.tunnel?.remotePort === tunnel?.remotePort && !known.unseen && !error;
      const live = goesOn ? Object.assign(known, shown) : make(window, shown);
      live.isCopy = live.unseen || showsCopy(shown);
      live.redirects = 0;
      allowOpenedPort(live.view.webContents.session, url);
      if (!error) load(live, url);
      emitRemotePreview(window);
      return { ok: true };
    },

    /**
     * Called when a file on the server was changed. Reloads the server's pages shortly after the last change. Returns whether a page wasn't
     * reloaded because that would send a form again.
     */
    remoteFilesChanged({ id }: Pick<ServerRecord, "id">): boolean {
      const shown = [...pages.values()].filter(({ hostId }) => hostId === id);
      for (const live of shown) {
        live.reload.trigger();
        clearTimeout(live.looksAgain);
        if (!live.isCopy) live.looksAgain = setTimeout(live.reload.trigger, LOOKS_AGAIN_MS);
      }
      return shown.some(({ view }) => isFormResponse(view.webContents));
    },

    /** Called when the state of a server's staging copy has changed. */
    stagingChanged(id: string) {
      for (const [window, live] of pages) if (live.hostId === id) emitRemotePreview(window);
    },

    /** Returns the server's page in the current window. */
    showing(id: string): Pick<RemotePreviewState, "url" | "tunnel"> | null {
      const window = currentWindow();
      const shown = window && remotePreviewState(window);
      return shown?.hostId === id ? shown : null;
    },

    /** Returns the visible page, or null. */
    shownPage(window: BaseWindow): WebContents | null {
      const view = pageOf(window)?.view;
      return view && isOverlayAttached(window, view) ? view.webContents : null;
    },

    /** Closes all pages and their windows, so that none can store its sign-in again. Returns a function that loads them again. */
    async unload() {
      const open = [...pages].flatMap(([window, live]) =>
        live.unseen ? [] : [{ window, live, url: remotePreviewState(window)?.url ?? live.url }],
      );
      await Promise.race([Promise.all(open.map(({ live }) => ended(live))), pause(2_000)]);
      return () => {
        for (const { window, live, url } of open) {
          if (window.isDestroyed() || pages.get(window) !== live) continue;
          const again = make(window, { ...live, url, error: null, status: null });
          again.isCopy = live.isCopy;
          load(again, url);
          emitRemotePreview(window);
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
      const settle = () => void setTimeout(() => emitRemotePreview(window), SETTLES_MS);
      if (action === "back" && history.canGoBack()) {
        history.goBack();
        settle();
      } else if (action === "forward" && history.canGoForward()) {
        history.goForward();
        settle();
      } else if (action === "reload") reloadAsked(window, live);
      else if (action === "hard-reload") reloadAsked(window, live, () => reloadWhole(window, live));
      else if (action === "external") open.openOutside(remotePreviewState(window)?.url ?? live.url);
      else if (action === "close") closeRemotePreview(window);
    },
  };
}
