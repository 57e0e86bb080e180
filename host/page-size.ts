import type { Command, Params, ProtocolResult } from "./devtools.ts";

type SizedPage = {
  cdp: <Name extends Command>(method: Name, params?: Params<Name>) => Promise<ProtocolResult<Name>>;
  ready: Promise<unknown>;
  isDestroyed: () => boolean;
  browser: { headless: boolean } | null;
};

/** Size and zoom of a page. A zoomed page has fewer, larger CSS pixels in the same area. */
export class PageSize {
  readonly #page: SizedPage;
  #size: { width: number; height: number } | null = null;
  zoom = 1;
  /** Device pixels per CSS pixel of the screen that shows the page. */
  #density = 1;

  constructor(page: SizedPage) {
    this.#page = page;
  }

  /**
   * Sets the first size before the page runs. Chromium clears its memory cache when a page gets its first size, and the next load would
   * request every file again.
   */
  begin(size: { width: number; height: number }, send: SizedPage["cdp"]) {
    return send("Emulation.setDeviceMetricsOverride", { ...size, deviceScaleFactor: 1, mobile: false });
  }

  /** Sets the size of a page without a window in Chromium. */
  resize({ width, height }: { width: number; height: number }) {
    this.#size = { width, height };
    void this.#measure();
  }

  showAt(density: number) {
    if (density === this.#density) return;
    this.#density = density;
    void this.#measure();
  }

  /** Sets the zoom factor. Returns false if it is unchanged. */
  setZoom(factor: number): boolean {
    if (factor === this.zoom) return false;
    this.zoom = factor;
    void this.#measure();
    return true;
  }

  /** Sets the zoom again, because Chromium may lose it during a navigation. */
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
    // Without a fixed size, the page always fills its window.
    if (zoom === 1) await page.cdp("Emulation.clearDeviceMetricsOverride").catch(() => {});
    else await this.#override({ width: 0, height: 0, deviceScaleFactor: 0, scale: zoom });
  }

  async #override({ width, height, ...more }: { width: number; height: number; deviceScaleFactor: number; scale?: number }) {
    const size = { width: Math.round(width), height: Math.round(height) };
    await this.#page.cdp("Emulation.setDeviceMetricsOverride", { ...size, ...more, mobile: false }).catch(() => {});
  }
}
