import type { BaseWindow, WebContentsView } from "electron";
import type { Rectangle } from "../bridge/records.ts";

/** Corner radius of the studio's cards, in its CSS pixels. */
export const CARD_CORNERS = 13;

const isOn = (window: BaseWindow, view: WebContentsView) => window.contentView.children.includes(view);

/** Converts a rectangle from the studio's CSS pixels into window pixels, which differ while the page is zoomed. */
export function inWindow({ x, y, width, height }: Rectangle, zoom: number): Rectangle {
  const scaled = (side: number) => Math.round(side * zoom);
  return { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height) };
}

/** Shows a view over a rectangle of the studio's page, above all other views. */
export function attachOverlay(window: BaseWindow, view: WebContentsView, rect: Rectangle, { zoom = 1, corners = 0 } = {}) {
  if (!isOn(window, view)) window.contentView.addChildView(view);
  if (corners) view.setBorderRadius(Math.round(corners * zoom));
  view.setBounds(inWindow(rect, zoom));
}

/** Removes the view from the window. Its page continues unchanged. */
export function detachOverlay(window: BaseWindow, view: WebContentsView) {
  if (!window.isDestroyed() && isOn(window, view)) window.contentView.removeChildView(view);
}

/** Whether the view is attached to the window and its page exists. */
export const isOverlayAttached = (window: BaseWindow, view: WebContentsView) =>
  isOn(window, view) && !view.webContents.isDestroyed();
