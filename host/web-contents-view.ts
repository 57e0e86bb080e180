import { WebContents, type WebPreferences } from "./web-contents.ts";

export type Rectangle = { x: number; y: number; width: number; height: number };

/** A page in a rectangle of a window. A window's first view is its own page; later ones are drawn over it. */
export class WebContentsView {
  readonly webContents: WebContents;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = true;
  borderRadius = 0;
  /** Set by the window that shows this view; called after every change. */
  changed: (() => void) | null = null;
  /** True for a window's own page, which always has the window's size. */
  fillsWindow = false;

  constructor(options: { webPreferences?: WebPreferences; webContents?: WebContents } = {}) {
    this.webContents = options.webContents ?? new WebContents(options.webPreferences);
  }

  setBounds(bounds: Rectangle) {
    this.#bounds = { ...bounds };
    // Also without a window: a page has a size before it is shown.
    if (!this.fillsWindow && bounds.width > 0 && bounds.height > 0) this.webContents.resize(bounds);
    this.changed?.();
  }
  getBounds = () => ({ ...this.#bounds });
  setVisible(visible: boolean) {
    this.#visible = visible;
    this.changed?.();
  }
  getVisible = () => this.#visible;
  setBackgroundColor(_color: string) {}
  setBorderRadius(radius: number) {
    this.borderRadius = radius;
    this.changed?.();
  }
}
