import { oncePerFrame } from "../foundation/next-frame.ts";

const MOST = 1000;
/** Longer than the browser takes to scroll by itself, before or after the frame asks for it. */
const WAIT = 200;
const limit = (value: number) => Math.min(MOST, Math.max(-MOST, value));

/** The nearest area around an element that scrolls. */
function areaAround(element: Element | null): Element | null {
  for (let area = element?.parentElement; area && area !== document.documentElement; area = area.parentElement) {
    if (getComputedStyle(area).overflowY !== "visible") return area;
  }
  return null;
}

/**
 * Scrolls the form when a frame in it has no use for the wheel. Most browsers do that already, so the first request is only done
 * when nothing moved by itself; from then on it is known who does it.
 */
export function createForwardedScroll(element: () => Element | null) {
  const sum = { x: 0, y: 0 };
  let byItself: boolean | null = null;
  let scrolledAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function apply() {
    const area = areaAround(element());
    const [left, top] = [limit(sum.x), limit(sum.y)];
    Object.assign(sum, { x: 0, y: 0 });
    if (!area || area.scrollHeight <= area.clientHeight || !(left || top)) return;
    const before = area.scrollTop;
    area.scrollBy({ left, top });
    if (area.scrollTop !== before) byItself = false;
  }
  const next = oncePerFrame(apply);
  return {
    add(x: number, y: number) {
      if (byItself) return;
      sum.x += x;
      sum.y += y;
      if (byItself === false) return next.ask();
      const asked = Date.now();
      timer ??= setTimeout(() => {
        timer = undefined;
        if (scrolledAt < asked - WAIT) apply();
        else byItself = true;
      }, WAIT);
    },
    /** Something scrolled around the frame. */
    scrolled() {
      scrolledAt = Date.now();
    },
    cancel() {
      clearTimeout(timer);
      next.cancel();
    },
  };
}
