/** Where web pages may go, and the small windows that they open, such as for signing in with another service. */
import type { BaseWindow, WebContents } from "electron";
import { keepAside } from "../window/open-windows.ts";
import { isBrowsableUrl } from "./addresses.ts";
import { guardLeaving } from "./before-unload.ts";
import { formInputScript, type Told } from "./form-input-script.ts";
import { followForms, reloadForPerson } from "./form-resubmission.ts";
import { followFailures } from "./load-errors.ts";
import { runPageScripts } from "./page-connection.ts";
import { followKeys } from "./page-shortcuts.ts";
import { TYPED_SECRETS } from "./typed-secrets.ts";
import { mayOpenWindow, trackUserActivation } from "./user-activation.ts";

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

type Guards = {
  /** The windows that are open. */
  popups: Set<BaseWindow>;
  /** Whether a form may be sent again, as a reload does. */
  mayRepeat: (over: BaseWindow) => Promise<boolean>;
  /** Whether the person agrees to leave a page that says they may lose something. */
  mayLeave: (over: BaseWindow) => Promise<boolean>;
  /** Keeps what they write there. */
  words?: {
    opened: (page: WebContents) => void;
    hear: (page: WebContents, told: Told) => void;
    left: (page: WebContents) => void;
  };
};

/** The same for the windows that a page opens, and theirs: people write letters there, too. */
export function guardPopups(page: WebContents, guards: Guards) {
  const { popups, mayRepeat, mayLeave, words } = guards;
  trackUserActivation(page);
  page.on("did-create-window", (window: BaseWindow & { webContents: WebContents }) => {
    const { webContents } = window;
    popups.add(window);
    words?.opened(webContents);
    keepAside(window);
    window.once("closed", () => popups.delete(window));
    webContents.setWindowOpenHandler(({ url }) => popupAnswer(webContents, url));
    keepOnWeb(webContents);
    followForms(webContents);
    followFailures(webContents, () => words?.left(webContents));
    const { close } = guardLeaving(webContents, () => mayLeave(window));
    window.on("close", (event) => {
      if (webContents.isDestroyed()) return;
      event.preventDefault();
      void close();
    });
    followKeys(webContents, () => reloadForPerson(webContents, () => mayRepeat(window)), [["w", () => window.close()]]);
    // The page that opened it may repeat what was typed here.
    runPageScripts(webContents, [TYPED_SECRETS, formInputScript((what) => what !== "caret" && words?.hear(webContents, what))]);
    for (const gone of ["did-navigate", "destroyed"] as const)
      webContents.on(gone as "destroyed", () => words?.left(webContents));
    guardPopups(webContents, guards);
  });
}
