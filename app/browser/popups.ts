/** Navigation rules for web pages, and the popup windows that pages open, such as for an OAuth login. */
import type { BaseWindow, WebContents } from "electron";
import { excludeWindow } from "../window/open-windows.ts";
import { isBrowsableUrl } from "./addresses.ts";
import { guardUnload } from "./before-unload.ts";
import { type FormInputReport, formInputScript } from "./form-input-script.ts";
import { reloadForPerson, trackFormSubmissions } from "./form-resubmission.ts";
import { showLoadErrors } from "./load-errors.ts";
import { blockLocalFrames, usesOutsideProxy } from "./outside-proxy.ts";
import { runPageScripts } from "./page-connection.ts";
import { handleShortcuts } from "./page-shortcuts.ts";
import { TYPED_SECRETS } from "./typed-secrets.ts";
import { mayOpenWindow, trackUserActivation } from "./user-activation.ts";

export const POPUP = { width: 520, height: 700, autoHideMenuBar: true };

/** Whether a page may navigate to a URL: web pages, and `blob:` URLs of its own origin. */
export function isNavigationAllowed(page: WebContents, url: string): boolean {
  if (!url.startsWith("blob:")) return isBrowsableUrl(url);
  return URL.canParse(page.getURL()) && isBrowsableUrl(page.getURL()) && new URL(url).origin === new URL(page.getURL()).origin;
}

/**
 * Blocks navigations and redirects to anything but web pages and the page's own `blob:` URLs. `first`: the URL that a new page is already
 * loading.
 */
export function blockOtherNavigation(page: WebContents, first = "") {
  const check = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
    if (event.isMainFrame !== false && event.url !== first && !isNavigationAllowed(page, event.url)) event.preventDefault();
  };
  page.on("will-navigate", check);
  page.on("will-redirect", check);
}

export const popupResponse = (page: WebContents, url: string) =>
  isBrowsableUrl(url) && mayOpenWindow(page)
    ? { action: "allow" as const, overrideBrowserWindowOptions: POPUP }
    : { action: "deny" as const };

type Guards = {
  /** All open popup windows. */
  popups: Set<BaseWindow>;
  /** Asks the person whether a reload may submit the form again. */
  mayRepeat: (over: BaseWindow) => Promise<boolean>;
  /** Asks the person to confirm leaving a page that has a `beforeunload` handler. */
  mayLeave: (over: BaseWindow, silent?: AbortSignal) => Promise<boolean>;
  /** Form recovery for text typed in popups. */
  words?: {
    opened: (page: WebContents) => void;
    hear: (page: WebContents, told: FormInputReport) => void;
    left: (page: WebContents) => void;
  };
};

/** Applies the navigation rules, prompts, shortcuts and form recovery of tabs to a page's popups, and to popups of those. */
export function guardPopups(page: WebContents, guards: Guards) {
  const { popups, mayRepeat, mayLeave, words } = guards;
  trackUserActivation(page);
  // Without this, WebRTC connections of Electron's pages would bypass the proxy.
  if (usesOutsideProxy(page)) page.setWebRTCIPHandlingPolicy("disable_non_proxied_udp");
  blockLocalFrames(page);
  page.on("did-create-window", (window: BaseWindow & { webContents: WebContents }) => {
    const { webContents } = window;
    popups.add(window);
    words?.opened(webContents);
    excludeWindow(window);
    window.once("closed", () => popups.delete(window));
    webContents.setWindowOpenHandler(({ url }) => popupResponse(webContents, url));
    blockOtherNavigation(webContents);
    trackFormSubmissions(webContents);
    showLoadErrors(webContents, () => words?.left(webContents));
    handleShortcuts(webContents, () => reloadForPerson(webContents, () => mayRepeat(window)), [["w", () => window.close()]]);
    // The opener page may show or log secrets that were typed in the popup.
    runPageScripts(webContents, [TYPED_SECRETS, formInputScript((what) => what !== "caret" && words?.hear(webContents, what))]);
    const { close } = guardUnload(webContents, (silent) => mayLeave(window, silent), page);
    window.on("close", (event) => {
      if (webContents.isDestroyed()) return;
      event.preventDefault();
      void close();
    });
    for (const gone of ["did-navigate", "destroyed"] as const)
      webContents.on(gone as "destroyed", () => words?.left(webContents));
    guardPopups(webContents, guards);
  });
}
