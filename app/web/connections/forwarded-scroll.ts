import { oncePerFrame } from "../foundation/next-frame.ts";

const MAX = 1000;
const limit = (value: number) => Math.min(MAX, Math.max(-MAX, value));

/** Returns the nearest scrollable ancestor. */
function areaAround(element: Element | null): Element | null {
  for (let area = element?.parentElement; area && area !== document.documentElement; area = area.parentElement) {
    if (getComputedStyle(area).overflowY !== "visible") return area;
  }
  return null;
}

/**
 * Scrolls the form when the frame in it requests that, at most once per animation frame. Browsers scroll the form themselves if the frame
 * doesn't use the wheel event, so a frame that sends requests must call `preventDefault` on the event.
 */
export function createForwardedScroll(element: () => Element | null) {
  const sum = { x: 0, y: 0 };
  const next = oncePerFrame(() => {
    const area = areaAround(element());
    const [left, top] = [limit(sum.x), limit(sum.y)];
    Object.assign(sum, { x: 0, y: 0 });
    if (area && area.scrollHeight > area.clientHeight) area.scrollBy({ left, top });
  });
  return {
    add(x: number, y: number) {
      sum.x += x;
      sum.y += y;
      next.ask();
    },
    cancel: next.cancel,
  };
}
