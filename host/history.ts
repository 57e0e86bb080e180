import { fromChromium } from "./addresses.ts";
import type { Command, Params, ProtocolResult } from "./devtools.ts";

type HistoryPage = {
  cdp: <Name extends Command>(method: Name, params?: Params<Name>) => Promise<ProtocolResult<Name>>;
  getURL: () => string;
  isDestroyed: () => boolean;
};

/** The page's history. It is read from Chromium after each navigation, because the application needs it synchronously. */
export class PageHistory {
  readonly #page: HistoryPage;
  /** Whether the page has shown only Chromium's initial empty page. */
  #isBlank: boolean;
  #entries: { url: string; title: string }[] = [];
  #index = 0;

  constructor(page: HistoryPage, isBlank: boolean) {
    this.#page = page;
    this.#isBlank = isBlank;
  }

  /** The interface for the application. */
  readonly forShell = {
    canGoBack: () => this.#index > 0,
    canGoForward: () => this.#index < this.#entries.length - 1,
    goBack: () => this.#go(-1),
    goForward: () => this.#go(1),
    getActiveIndex: () => this.#index,
    getAllEntries: () => this.#entries,
    length: () => this.#entries.length,
    clear: () => void this.#page.cdp("Page.resetNavigationHistory").then(() => this.read()),
  };

  async #go(step: number) {
    const { currentIndex, entries } = await this.#page.cdp("Page.getNavigationHistory");
    const entry = entries[currentIndex + step];
    if (entry) await this.#page.cdp("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  async read() {
    // Remove Chromium's initial empty page from the history, so that the person can't go back to it.
    if (this.#isBlank && !["", "about:blank", "data:text/html,"].includes(this.#page.getURL())) {
      this.#isBlank = false;
      await this.#onceShown("Page.resetNavigationHistory").catch(() => {});
    }
    const found = await this.#onceShown("Page.getNavigationHistory").catch(() => null);
    this.#index = found?.currentIndex ?? 0;
    this.#entries = found?.entries.map(({ url, title }) => ({ url: fromChromium(url), title })) ?? [];
  }

  /** Retries a command. Chromium announces a new page shortly before it replaces the old one, and rejects commands in between. */
  async #onceShown<Name extends Command>(method: Name): Promise<ProtocolResult<Name>> {
    for (let tries = 1; ; tries++) {
      try {
        return await this.#page.cdp(method);
      } catch (error) {
        if (tries === 50 || this.#page.isDestroyed()) throw error;
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    }
  }
}
