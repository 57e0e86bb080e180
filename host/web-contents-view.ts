import { WebContents, type WebPreferences } from "./web-contents.ts";

export type Rectangle = { x: number; y: number; width: number; height: number };

/** A page laid over a window at a rectangle. The first one of a window is the window's own page; later ones are drawn over it. */
export class WebContentsView {
  readonly webContents: WebContents;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = true;
  borderRadius = 0;
  /** The window that shows this view hears of every change through it. */
  changed: (() => void) | null = null;
  /** Set on a window's own page, whose size is the window's. */
  fillsWindow = false;

  constructor(options: { webPreferences?: WebPreferences; webContents?: WebContents } = {}) {
    this.webContents = options.webContents ?? new WebContents(options.webPreferences);
  }

  setBounds(bounds: Rectangle) {
    this.#bounds = { ...bounds };
    // Also while no window shows it: a page has a size before anybody looks.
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
