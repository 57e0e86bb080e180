/** Where web pages may go, and the small windows that they open, such as for signing in with another service. */
import type { BaseWindow, WebContents } from "electron";
import { keepAside } from "../window/open-windows.ts";
import { isBrowsableUrl } from "./addresses.ts";
import { runBeside } from "./page-connection.ts";
import { followPresses, mayOpenWindow } from "./presses.ts";
import { TYPED_SECRETS } from "./typed-secrets.ts";

export const POPUP = { width: 520, height: 700, autoHideMenuBar: true };

/** Pages go to the web, and to what they made themselves. */
export function mayGo(page: WebContents, url: string): boolean {
  if (!url.startsWith("blob:")) return isBrowsableUrl(url);
  return URL.canParse(page.getURL()) && isBrowsableUrl(page.getURL()) && new URL(url).origin === new URL(page.getURL()).origin;
}

/** Wherever a page is sent, it stays there. */
export function keepOnWeb(page: WebContents, first = "") {
  const check = (event: { url: string; isMainFrame?: boolean; preventDefault: () => void }) => {
    if (event.isMainFrame !== false && event.url !== first && !mayGo(page, event.url)) event.preventDefault();
  };
  page.on("will-navigate", check);
  page.on("will-redirect", check);
}

export const popupAnswer = (page: WebContents, url: string) =>
  isBrowsableUrl(url) && mayOpenWindow(page)
    ? { action: "allow" as const, overrideBrowserWindowOptions: POPUP }
    : { action: "deny" as const };

/** The same for the windows that a page opens, and theirs. */
export function guardPopups(page: WebContents, popups: Set<BaseWindow>) {
  followPresses(page);
  page.on("did-create-window", (window: BaseWindow & { webContents: WebContents }) => {
    const { webContents } = window;
    popups.add(window);
    keepAside(window);
    window.once("closed", () => popups.delete(window));
    webContents.setWindowOpenHandler(({ url }) => popupAnswer(webContents, url));
    keepOnWeb(webContents);
    // The page that opened it may repeat what was typed here.
    runBeside(webContents, [TYPED_SECRETS]);
    guardPopups(webContents, popups);
  });
}
