import { type BaseWindow, type BrowserWindow, shell, type WebContents } from "electron";
import {
  isAllowedInAppNavigation,
  isAllowedInAppRedirect,
  isExternallyOpenable,
  isPopupInApp,
  isStudioMailLink,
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
  const open = (url: string) => (isStudioMailLink(url, page.getURL(), uiUrl) ? void openInSystem(url) : void openExternal(url));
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
  page.on("did-create-window", (popup) => guardPopup(popup, appUrl, openInStudio));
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

/** Limits a popup to pages of the server. Popups are for a connector's sign-in, and the provider's own page opens in the system browser. */
function guardPopup(popup: BrowserWindow, appUrl: string, openInStudio: (url: string) => boolean) {
  const page = popup.webContents;
  // Close the popup with the person's last window: on its own, it would be taken for the studio.
  excludeWindow(popup);
  const handOff = (url: string) => {
    void openExternal(url);
    // The current navigation must end before its window is closed.
    setImmediate(() => {
      if (!page.isDestroyed()) page.close();
    });
  };
  page.setWindowOpenHandler(({ url }) => {
    if (openInStudio(url)) return { action: "deny" };
    if (isPopupInApp(url, appUrl)) return { action: "allow" };
    void openExternal(url);
    return { action: "deny" };
  });
  page.on("did-create-window", (window) => guardPopup(window, appUrl, openInStudio));
  page.on("will-navigate", (event) => {
    if (openInStudio(event.url)) return event.preventDefault();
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
