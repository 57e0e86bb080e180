import type { Command, Params, ProtocolResult } from "./devtools.ts";

type SizedPage = {
  cdp: <Name extends Command>(method: Name, params?: Params<Name>) => Promise<ProtocolResult<Name>>;
  ready: Promise<unknown>;
  isDestroyed: () => boolean;
  browser: { headless: boolean } | null;
};

/** How large a page is laid out, and how far it is zoomed: a zoomed page has fewer, larger pixels on the same area. */
export class PageSize {
  readonly #page: SizedPage;
  #size: { width: number; height: number } | null = null;
  zoom = 1;
  /** How many points of the screen a pixel has where the page is shown. */
  #density = 1;

  constructor(page: SizedPage) {
    this.#page = page;
  }

  /**
   * Before the page runs. Chromium empties its memory cache when a page is given a size for the first time, and the next load
   * would ask for every file again.
   */
  begin(size: { width: number; height: number }, send: SizedPage["cdp"]) {
    return send("Emulation.setDeviceMetricsOverride", { ...size, deviceScaleFactor: 1, mobile: false });
  }

  /** For a page that no Chromium window sizes. */
  resize({ width, height }: { width: number; height: number }) {
    this.#size = { width, height };
    void this.#measure();
  }

  showAt(density: number) {
    if (density === this.#density) return;
    this.#density = density;
    void this.#measure();
  }

  /** Whether that is another factor. */
  setZoom(factor: number): boolean {
    if (factor === this.zoom) return false;
    this.zoom = factor;
    void this.#measure();
    return true;
  }

  /** Chromium may lose the zoom on its way to another page. */
  keepZoom() {
    if (this.zoom !== 1) void this.#measure();
  }

  async #measure() {
    const page = this.#page;
    const { zoom } = this;
    await page.ready.catch(() => {});
    if (page.isDestroyed() || !page.browser) return;
    if (page.browser.headless) {
      const { width, height } = this.#size ?? { width: 800, height: 600 };
      await this.#override({ width: width / zoom, height: height / zoom, deviceScaleFactor: zoom * this.#density });
      return;
    }
    // With no size of its own, the page goes on filling its window, whatever size that gets.
    if (zoom === 1) await page.cdp("Emulation.clearDeviceMetricsOverride").catch(() => {});
    else await this.#override({ width: 0, height: 0, deviceScaleFactor: 0, scale: zoom });
  }

  async #override({ width, height, ...more }: { width: number; height: number; deviceScaleFactor: number; scale?: number }) {
    const size = { width: Math.round(width), height: Math.round(height) };
    await this.#page.cdp("Emulation.setDeviceMetricsOverride", { ...size, ...more, mobile: false }).catch(() => {});
  }
}
