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
  /** Shows the new page itself, in place of a window of its own. */
  createWindow?: (options: { webContents: WebContents }) => unknown;
};

export type WindowOpenHandler = (details: WindowOpenDetails) => WindowOpenAnswer;

/** A window that a page opened and the shell allowed; Chromium has made its page already. */
export type Popup = {
  preferences: WebPreferences;
  opened: Opened;
  options: Record<string, unknown>;
  createWindow?: WindowOpenAnswer["createWindow"];
};
/** A page that Chromium has made already, and where it is on its way to. */
export type Opened = { browser: Browser; page: Page; url?: string };
/** `window.ts` fills it in, so that a page needs no window. */
export const popups = { open: (_popup: Popup): unknown => null };

/** The windows that a page asks for: the shell's handler decides about each. */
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
      // A page that asks for a window of its own shape gets one without the browser's strips.
      disposition: features.length && !features.includes("toolbar") ? "new-window" : "foreground-tab",
      referrer: { url: this.#page.getURL() },
    };
    return this.handler?.(details) ?? { action: "allow" };
  }

  /** Keeps a page that Chromium has made, if the shell wants it. */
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
