import { oncePerFrame } from "../foundation/next-frame.ts";

const MAX = 1000;
const limit = (value: number) => Math.min(MAX, Math.max(-MAX, value));

/** The nearest area around an element that scrolls. */
function areaAround(element: Element | null): Element | null {
  for (let area = element?.parentElement; area && area !== document.documentElement; area = area.parentElement) {
    if (getComputedStyle(area).overflowY !== "visible") return area;
  }
  return null;
}

/**
 * Scrolls the form as far as a frame in it asks for. Browsers do that by themselves where the frame has no use for the wheel, so a
 * page that asks keeps its browser from it with `preventDefault`.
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
