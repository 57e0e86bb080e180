import { type BrowserWindow, shell, type WebContents } from "electron";
import {
  isAllowedInAppNavigation,
  isAllowedInAppRedirect,
  isExternallyOpenable,
  isOwnLetter,
  isPopupInApp,
} from "./navigation-policy.ts";
import { keepAside } from "./open-windows.ts";

/** The one gate to the system browser: web pages pass, everything else is refused and logged. Never fails. */
export async function openExternal(url: string): Promise<boolean> {
  if (!isExternallyOpenable(url)) {
    console.warn(`[velmo] refused to open outside the app: ${String(url).slice(0, 200)}`);
    return false;
  }
  return handOver(url);
}

async function handOver(url: string): Promise<boolean> {
  try {
    await shell.openExternal(url);
    return true;
  } catch (error) {
    console.warn("[velmo] the system did not open it:", (error as Error).message);
    return false;
  }
}

function refuse(url: string) {
  void openExternal(url);
}

/** Keeps the home view on the studio and sign-in pages; other pages open in the system browser. */
export function guardHome(page: WebContents, { uiUrl, appUrl }: { uiUrl: string; appUrl: string }) {
  const open = (url: string) => (isOwnLetter(url, page.getURL(), uiUrl) ? void handOver(url) : refuse(url));
  page.setWindowOpenHandler(({ url }) => {
    if (isPopupInApp(url, uiUrl) || isPopupInApp(url, appUrl) || url.startsWith("blob:")) return { action: "allow" };
    open(url);
    return { action: "deny" };
  });
  page.on("did-create-window", (window) => guardPopup(window, appUrl));
  page.on("will-navigate", (event) => {
    if (isAllowedInAppNavigation(event.url, uiUrl)) return;
    event.preventDefault();
    open(event.url);
  });
  page.on("will-redirect", (event) => {
    if (isAllowedInAppRedirect(event.url, event.isMainFrame, uiUrl)) return;
    event.preventDefault();
    refuse(event.url);
  });
}

/** A popup carries a connector's sign-in to the server; a provider's own page then belongs in the system browser. */
function guardPopup(popup: BrowserWindow, appUrl: string) {
  const page = popup.webContents;
  // It goes with the last window of the person's own: alone, it would stand in for the studio.
  keepAside(popup);
  const handOff = (url: string) => {
    refuse(url);
    // The navigation in progress must be over before its window goes.
    setImmediate(() => {
      if (!page.isDestroyed()) page.close();
    });
  };
  page.setWindowOpenHandler(({ url }) => {
    if (isPopupInApp(url, appUrl)) return { action: "allow" };
    refuse(url);
    return { action: "deny" };
  });
  page.on("did-create-window", (window) => guardPopup(window, appUrl));
  page.on("will-navigate", (event) => {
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
