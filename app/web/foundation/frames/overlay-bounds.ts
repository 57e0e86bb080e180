/**
 * Bounds of native overlay views: the preview and the browser, which the desktop shell draws above the studio. An overlay hides everything
 * beneath it, so it must follow its placeholder element and be hidden while a menu or dialog overlaps it.
 */
import { type RefObject, useEffect, useState } from "react";
import type { Rectangle } from "../../../bridge/records.ts";
import { oncePerFrame } from "../next-frame.ts";

const shown = new Map<Element, number>();
/**
 * Sets the CSS variable `--laid-over`: the width at the window's right edge that overlays cover. Floating elements such as toasts stay
 * outside it.
 */
function reserveOverlaySpace(element: Element, left: number | null) {
  if (left === null) shown.delete(element);
  else shown.set(element, left);
  const room = shown.size ? Math.max(0, innerWidth - Math.min(...shown.values())) : 0;
  document.documentElement.style.setProperty("--laid-over", `${room}px`);
}

/** Calls `onRect` with the element's bounds in CSS pixels, now and after each change. Returns a function that stops observing. */
export function observeElementBounds(element: Element, onRect: (rect: Rectangle) => void): () => void {
  let last = "";
  const measure = () => {
    const { x, y, width, height } = element.getBoundingClientRect();
    // Includes the zoom factor: after zooming, the same CSS pixels are another place in the window.
    const place = [x, y, width, height, devicePixelRatio].join();
    if (place === last) return;
    last = place;
    // A hidden element, for example under an expanded side panel, has no width and covers nothing.
    reserveOverlaySpace(element, width ? x : null);
    onRect({ x: Math.max(0, x), y: Math.max(0, y), width, height });
  };
  const { ask, cancel } = oncePerFrame(measure);
  const sizes = new ResizeObserver(ask);
  // Browsers have no event for a moved element. It moves only when an ancestor changes its size, so observe all ancestors.
  for (let item: Element | null = element; item; item = item.parentElement) sizes.observe(item);
  window.addEventListener("resize", ask);
  measure();
  return () => {
    cancel();
    sizes.disconnect();
    window.removeEventListener("resize", ask);
    reserveOverlaySpace(element, null);
  };
}

const POPUPS = ["dialog", "alertdialog", "menu", "listbox"]
  .map((role) => `[role=${role}]:not([data-state=closed], [data-closed], [data-ending-style])`)
  // In a small window, the side panel is drawn above the page.
  .concat("[data-side-panel]")
  .join();

function isCovered(element: Element | null): boolean {
  if (!element) return false;
  const box = element.getBoundingClientRect();
  return [...document.querySelectorAll(POPUPS)].some((popup) => {
    const { left, right, top, bottom } = popup.getBoundingClientRect();
    const hasSize = right > left && bottom > top;
    return hasSize && !popup.contains(element) && left < box.right && right > box.left && top < box.bottom && bottom > box.top;
  });
}

/** Returns whether the overlay must be hidden: a menu or dialog overlaps the element, or a panel is being resized. */
export function usePopupOverlap(element: RefObject<Element | null>): boolean {
  const [covered, setCovered] = useState(false);
  useEffect(() => {
    const look = () => setCovered("panelResizing" in document.body.dataset || isCovered(element.current));
    const { ask, cancel } = oncePerFrame(look);
    const changes = new MutationObserver(ask);
    const attributeFilter = ["data-state", "data-closed", "data-ending-style", "data-panel-resizing", "style"];
    changes.observe(document.body, { childList: true, subtree: true, attributeFilter });
    window.addEventListener("resize", ask);
    look();
    return () => {
      cancel();
      changes.disconnect();
      window.removeEventListener("resize", ask);
    };
  }, [element]);
  return covered;
}
