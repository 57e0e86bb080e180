import type { BaseWindow, WebContentsView } from "electron";
import type { Rectangle } from "../bridge/records.ts";

/** Those of the studio's cards, in its pixels. */
export const CARD_CORNERS = 13;

const isOn = (window: BaseWindow, view: WebContentsView) => window.contentView.children.includes(view);

/** What a rectangle of the studio's page covers of its window: the page counts in pixels of its own while it is zoomed. */
export function inWindow({ x, y, width, height }: Rectangle, zoom: number): Rectangle {
  const scaled = (side: number) => Math.round(side * zoom);
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height) };
}

/** Lays a page over a rectangle of the studio's page, above whatever lies there. */
export function attachOverlay(window: BaseWindow, view: WebContentsView, rect: Rectangle, { zoom = 1, corners = 0 } = {}) {
  if (!isOn(window, view)) window.contentView.addChildView(view);
  if (corners) view.setBorderRadius(Math.round(corners * zoom));
  view.setBounds(inWindow(rect, zoom));
}

/** Takes it off the window again; its page lives on as it is. */
export function detachOverlay(window: BaseWindow, view: WebContentsView) {
  if (!window.isDestroyed() && isOn(window, view)) window.contentView.removeChildView(view);
}

/** Whether the page can be seen there. */
export const isOverlayAttached = (window: BaseWindow, view: WebContentsView) =>
  isOn(window, view) && !view.webContents.isDestroyed();
