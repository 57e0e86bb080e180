/**
 * Pages that the shell lays over the studio: the Preview's and the browser's. Such a page covers whatever of the studio lies
 * beneath it, so it has to follow its placeholder and make way for menus.
 */
import { type RefObject, useEffect, useState } from "react";
import type { Rectangle } from "../../../bridge/records.ts";
import { oncePerFrame } from "../next-frame.ts";

const shown = new Map<Element, number>();
/** Tells the styles how much of the window's right side is under such pages, for what floats there and must be seen. */
function leaveRoom(element: Element, left: number | null) {
  if (left === null) shown.delete(element);
  else shown.set(element, left);
  const room = shown.size ? Math.max(0, innerWidth - Math.min(...shown.values())) : 0;
  document.documentElement.style.setProperty("--laid-over", `${room}px`);
}

/** Tells where the element is, in the page's pixels, now and after each change, until the returned function is called. */
export function observeElementBounds(element: Element, onRect: (rect: Rectangle) => void): () => void {
  let last = "";
  const measure = () => {
    const { x, y, width, height } = element.getBoundingClientRect();
    // The same place in the page is another one in the window when the page is zoomed.
    const place = [x, y, width, height, devicePixelRatio].join();
    if (place === last) return;
    last = place;
    // Out of sight, as under an expanded side panel, it takes no room.
    leaveRoom(element, width ? x : null);
    onRect({ x: Math.max(0, x), y: Math.max(0, y), width, height });
  };
  const { ask, cancel } = oncePerFrame(measure);
  const sizes = new ResizeObserver(ask);
  // No event tells that it moved, but then something around it has changed its size.
  for (let item: Element | null = element; item; item = item.parentElement) sizes.observe(item);
  window.addEventListener("resize", ask);
  measure();
  return () => {
    cancel();
    sizes.disconnect();
    window.removeEventListener("resize", ask);
    leaveRoom(element, null);
  };
}

const POPUPS = ["dialog", "alertdialog", "menu", "listbox"]
  .map((role) => `[role=${role}]:not([data-state=closed], [data-closed], [data-ending-style])`)
  // In a small window the side panel lies over the page.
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

/** Whether the element has to be free of a page that lies over it: under an open menu or dialog, or while a panel is resized. */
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
