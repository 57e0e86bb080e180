import { type BaseWindow, type BrowserWindow, shell, type WebContents } from "electron";
import {
  isAllowedInAppNavigation,
  isAllowedInAppRedirect,
  isAppMailLink,
  isExternallyOpenable,
  isPopupInApp,
  isServerHome,
  studioPageOf,
} from "./navigation-policy.ts";
import { excludeWindow } from "./open-windows.ts";

/**
 * The only function that opens URLs in the system browser. Only web pages are allowed; everything else is rejected and logged. Never
 * rejects its promise.
 */
export async function openExternal(url: string): Promise<boolean> {
  if (!isExternallyOpenable(url)) {
    console.warn(`[velmo] refused to open outside the app: ${String(url).slice(0, 200)}`);
    return false;
  }
  return openInSystem(url);
}

async function openInSystem(url: string): Promise<boolean> {
  try {
    await shell.openExternal(url);
    return true;
  } catch (error) {
    console.warn("[velmo] the system did not open it:", (error as Error).message);
    return false;
  }
}

type Addresses = { uiUrl: string; appUrl: string };

/** Allows only studio and sign-in pages in the home view of `window`. Other pages open in the system browser. */
export function guardHome(window: BaseWindow, page: WebContents, { uiUrl, appUrl }: Addresses) {
  const open = (url: string) => (isAppMailLink(url, page.getURL(), uiUrl) ? void openInSystem(url) : void openExternal(url));
  page.setWindowOpenHandler(({ url }) => {
    if (isPopupInApp(url, uiUrl) || isPopupInApp(url, appUrl) || url.startsWith("blob:")) return { action: "allow" };
    open(url);
    return { action: "deny" };
  });
  /** Opens a link of a popup in this window if it leads into the studio. Popups don't have the person's session. */
  const openInStudio = (url: string) => {
    const address = studioPageOf(url, { uiUrl, appUrl });
    if (!address || window.isDestroyed()) return false;
    // Load errors are reported by the page's events.
    void page.loadURL(address).catch(() => {});
    window.focus();
    return true;
  };
  const focusStudio = () => {
    if (!window.isDestroyed()) window.focus();
  };
  page.on("did-create-window", (popup) => guardPopup(popup, appUrl, { openInStudio, focusStudio }));
  page.on("will-navigate", (event) => {
    if (isAllowedInAppNavigation(event.url, uiUrl)) return;
    event.preventDefault();
    open(event.url);
  });
  page.on("will-redirect", (event) => {
    if (isAllowedInAppRedirect(event.url, event.isMainFrame, uiUrl)) return;
    event.preventDefault();
    void openExternal(event.url);
  });
}

type Studio = { openInStudio: (url: string) => boolean; focusStudio: () => void };

/**
 * Limits a popup to pages of the server. Popups are for a connector's sign-in and for pages such as the support page. The sign-in
 * provider's own page opens in the system browser.
 */
function guardPopup(popup: BrowserWindow, appUrl: string, studio: Studio) {
  const page = popup.webContents;
  // Close the popup with the person's last window: on its own, it would be taken for the studio.
  excludeWindow(popup);
  const close = () => {
    // The current navigation must end before its window is closed.
    setImmediate(() => {
      if (!page.isDestroyed()) page.close();
    });
  };
  const handOff = (url: string) => {
    void openExternal(url);
    close();
  };
  /** Handles links that lead out of the popup without an error. Returns false for all others. */
  const leave = (url: string): boolean => {
    if (isAppMailLink(url, page.getURL(), appUrl)) void openInSystem(url);
    else if (isServerHome(url, appUrl)) {
      // The server's home page is the studio, which is already open.
      studio.focusStudio();
      close();
    } else return studio.openInStudio(url);
    return true;
  };
  page.setWindowOpenHandler(({ url }) => {
    if (leave(url)) return { action: "deny" };
    if (isPopupInApp(url, appUrl)) return { action: "allow" };
    void openExternal(url);
    return { action: "deny" };
  });
  page.on("did-create-window", (window) => guardPopup(window, appUrl, studio));
  page.on("will-navigate", (event) => {
    if (leave(event.url)) return event.preventDefault();
    if (isPopupInApp(event.url, appUrl)) return;
    event.preventDefault();
    handOff(event.url);
  });
  page.on("will-redirect", (event) => {
    if (event.isMainFrame === false || isPopupInApp(event.url, appUrl)) return;
    event.preventDefault();
    handOff(event.url);
  });
}
