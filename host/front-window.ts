import { randomUUID } from "node:crypto";
import type { Chromium } from "./chromium.ts";
import type { Page, Protocol } from "./devtools.ts";
import { screen } from "./screen.ts";

const WORLD = "velmo-host-windows";

/**
 * The first window on a screen. All other windows are opened from its page, because Chromium only creates windows without an address bar
 * for a page that requests them.
 */
export class FrontWindow {
  readonly #chromium: Pick<Chromium, "send">;
  #page: Page | null = null;
  /** The window that Chromium opens at its start, until a page uses it. */
  #first: Promise<Page> | null;
  #firstCame: ((page: Page) => void) | null = null;
  /** Windows that are being opened, by their frame name. */
  readonly #wanted = new Map<string, (page: Page) => void>();

  constructor(chromium: Pick<Chromium, "send">) {
    this.#chromium = chromium;
    this.#first = new Promise((resolve) => {
      this.#firstCame = resolve;
    });
  }

  /** Returns Chromium's own window to the first caller, and null to all others. */
  takeFirst(): Promise<Page> | null {
    const first = this.#first;
    this.#first = null;
    void first?.then((page) => {
      this.#page = page;
    });
    return first;
  }

  /** Returns Chromium's own window for a dialog that is shown before any other window, centred on the screen. */
  async takeFirstFor(size: { width: number; height: number }): Promise<Page | null> {
    const page = await this.takeFirst();
    if (!page) return null;
    const { targetId, sessionId } = page;
    await this.#chromium.send("Runtime.runIfWaitingForDebugger", undefined, sessionId);
    const { windowId } = await this.#chromium.send("Browser.getWindowForTarget", { targetId });
    const { bounds } = screen.getPrimaryDisplay();
    const middle = (start: number, all: number, own: number) => Math.round(start + (all - own) / 2);
    const left = middle(bounds.x, bounds.width, size.width);
    const top = middle(bounds.y, bounds.height, size.height);
    await this.#chromium.send("Browser.setWindowBounds", { windowId, bounds: { left, top, ...size } });
    return page;
  }

  /** Opens a window, centred over this one unless it has a position. Returns null if this window's page can't open one. */
  async open({ url, width = 480, height = 320, ...place }: Protocol.Target.CreateTargetRequest): Promise<Page | null> {
    if (!this.#page) return null;
    const { targetId, sessionId } = this.#page;
    const name = randomUUID();
    const [{ bounds }, contextId] = await Promise.all([
      this.#chromium.send("Browser.getWindowForTarget", { targetId }),
      this.#world(this.#page),
    ]);
    const left = place.left ?? Math.round((bounds.left ?? 0) + ((bounds.width ?? width) - width) / 2);
    const top = place.top ?? Math.round((bounds.top ?? 0) + ((bounds.height ?? height) - height) / 2);
    const features = `popup,noopener,left=${left},top=${top},width=${width},height=${height}`;
    const came = new Promise<Page>((resolve) => this.#wanted.set(name, resolve));
    const expression = `void window.open(${JSON.stringify(url)},${JSON.stringify(name)},${JSON.stringify(features)})`;
    this.#chromium.send("Runtime.evaluate", { contextId, expression, userGesture: true }, sessionId).catch(() => {});
    // A page that hangs can't open a window.
    const page = await Promise.race([came, new Promise<null>((resolve) => setTimeout(resolve, 3_000, null))]);
    this.#wanted.delete(name);
    return page;
  }

  /** Returns the number of device pixels per CSS pixel. */
  async density(): Promise<number> {
    if (!this.#page) return 1;
    const expression = "devicePixelRatio";
    const { result } = await this.#chromium.send("Runtime.evaluate", { expression }, this.#page.sessionId);
    return Number(result.value) || 1;
  }

  /** Resolves when the window gets the focus. */
  async focused(): Promise<void> {
    if (!this.#page) return new Promise(() => {});
    const contextId = await this.#world(this.#page);
    const expression = 'new Promise((done) => addEventListener("focus", () => done(), { once: true }))';
    await this.#chromium.send("Runtime.evaluate", { contextId, expression, awaitPromise: true }, this.#page.sessionId);
  }

  /** Whether a new page was opened by `open`, according to its frame name. */
  claims(frameName: string, page: Page): boolean {
    const came = this.#wanted.get(frameName);
    came?.(page);
    return came !== undefined;
  }
  /** Whether a new page is the window that Chromium opens at its start. */
  claimsFirst(page: Page): boolean {
    const came = this.#firstCame;
    this.#firstCame = null;
    came?.(page);
    return came !== null;
  }

  gone(targetId: string) {
    if (this.#page?.targetId === targetId) this.#page = null;
  }

  /** Returns an isolated world, which the page's scripts can't access. */
  async #world({ targetId, sessionId }: Page) {
    const world = { frameId: targetId, worldName: WORLD };
    return (await this.#chromium.send("Page.createIsolatedWorld", world, sessionId)).executionContextId;
  }
}
