import { fromChromium } from "./addresses.ts";
import type { Command, Params, ProtocolResult } from "./devtools.ts";

type HistoryPage = {
  cdp: <Name extends Command>(method: Name, params?: Params<Name>) => Promise<ProtocolResult<Name>>;
  getURL: () => string;
  isDestroyed: () => boolean;
};

/** Where a page has been. Chromium is asked after each navigation; the shell reads the last answer at once. */
export class PageHistory {
  readonly #page: HistoryPage;
  /** Whether nothing was shown yet but the empty page that Chromium made. */
  #isBlank: boolean;
  #entries: { url: string; title: string }[] = [];
  #index = 0;

  constructor(page: HistoryPage, isBlank: boolean) {
    this.#page = page;
    this.#isBlank = isBlank;
  }

  /** What the shell calls. */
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
    // Chromium remembers the first, empty page too; nobody may be led back there.
    if (this.#isBlank && !["", "about:blank", "data:text/html,"].includes(this.#page.getURL())) {
      this.#isBlank = false;
      await this.#onceShown("Page.resetNavigationHistory").catch(() => {});
    }
    const found = await this.#onceShown("Page.getNavigationHistory").catch(() => null);
    this.#index = found?.currentIndex ?? 0;
    this.#entries = found?.entries.map(({ url, title }) => ({ url: fromChromium(url), title })) ?? [];
  }

  /** Chromium tells of a new page a moment before it takes the old one's place, and answers for neither until then. */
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
