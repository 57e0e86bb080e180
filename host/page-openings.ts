import { fromChromium } from "./addresses.ts";
import type { Browser, OpenedPage } from "./browser.ts";
import type { Page } from "./devtools.ts";
import type { WebContents, WebPreferences } from "./web-contents.ts";

type WindowOpenDetails = {
  url: string;
  frameName: string;
  features: string;
  disposition: string;
  referrer: { url: string };
};
type WindowOpenAnswer = {
  action: "allow" | "deny";
  overrideBrowserWindowOptions?: Record<string, unknown>;
  /** Shows the new page in a view instead of a window. */
  createWindow?: (options: { webContents: WebContents }) => unknown;
};

export type WindowOpenHandler = (details: WindowOpenDetails) => WindowOpenAnswer;

/** A window that a page opened and the application allowed. Chromium has already created its page. */
export type Popup = {
  preferences: WebPreferences;
  opened: Opened;
  options: Record<string, unknown>;
  createWindow?: WindowOpenAnswer["createWindow"];
};
/** A page that Chromium has already created, and the URL that it is loading. */
export type Opened = { browser: Browser; page: Page; url?: string };
/** Assigned by `window.ts`, which avoids a circular import. */
export const popups = { open: (_popup: Popup): unknown => null };

/** Windows that a page opens. The application's handler decides about each. */
export class PageOpenings {
  readonly #page: WebContents;
  handler: WindowOpenHandler | null = null;

  constructor(page: WebContents) {
    this.#page = page;
  }

  decide(url: string, frameName: string, features: string[]): WindowOpenAnswer {
    const details = {
      url,
      frameName,
      features: features.join(","),
      // A page that specifies window features without a toolbar gets a window without tabs and address bar.
      disposition: features.length && !features.includes("toolbar") ? "new-window" : "foreground-tab",
      referrer: { url: this.#page.getURL() },
    };
    return this.handler?.(details) ?? { action: "allow" };
  }

  /** Offers a page that Chromium has created to the application. Returns false if it is denied. */
  async adopt({ url: address, frameName, features, ...page }: OpenedPage): Promise<boolean> {
    const { browser, session, preferences } = this.#page;
    const url = fromChromium(address) || "about:blank";
    const answer = this.decide(url, frameName, features);
    if (answer.action === "deny" || !browser) return false;
    const { overrideBrowserWindowOptions: options = {}, createWindow } = answer;
    const window = popups.open({
      preferences: { ...preferences, session, preload: undefined },
      opened: { browser, page, url },
      options,
      ...(createWindow && { createWindow }),
    });
    if (!createWindow) this.#page.emit("did-create-window", window, { url, frameName, options: {}, disposition: "new-window" });
    return true;
  }
}
