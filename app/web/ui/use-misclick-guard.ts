import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useRef } from "react";

/** How long a question must stand still before it can be answered: nobody means to press what has just moved under their hand. */
const STANDS_MS = 300;

/**
 * Lets a press pass only when it began on buttons that had stood still, and were the same, for a moment. A key that is held down
 * since before is no press; a fresh one, or a screen reader's, means its button wherever that has just scrolled. `bar` is what must
 * stand, `shown` names what it agrees to, and `whole` is marked as disabled until then; the handlers belong on it.
 */
export function useMisclickGuard(whole: RefObject<HTMLElement | null>, bar: RefObject<HTMLElement | null>, shown: string) {
  /** Where the buttons stand, since when there and since when the same, and when they were last drawn: no other time counts. */
  const seen = useRef({ x: 0, y: 0, shown: "", there: Number.POSITIVE_INFINITY, same: Number.POSITIVE_INFINITY, until: 0 });
  const began = useRef(true);
  const latest = useRef(shown);
  latest.current = shown;

  const isSame = () => latest.current === seen.current.shown;
  const isAsSeen = ({ x, y }: DOMRectReadOnly) =>
    Math.abs(x - seen.current.x) < 2 && Math.abs(y - seen.current.y) < 2 && isSame();
  const lasts = (since: number) => seen.current.until - since >= STANDS_MS;
  const stands = (place: DOMRectReadOnly) => isAsSeen(place) && lasts(seen.current.there);
  const standsNow = () => stands(bar.current!.getBoundingClientRect());
  const isKnown = () => isSame() && lasts(seen.current.same);

  useLayoutEffect(() => {
    const element = bar.current!;
    // Asked anew each time, it tells once for each frame where the buttons were drawn: what scrolls along with a text that grows
    // above it has not moved for anybody. It rests while the page is out of sight.
    const frames = new IntersectionObserver((entries) => {
      const { boundingClientRect: place, time } = entries.at(-1)!;
      const now = performance.now();
      const same = isSame() ? seen.current.same : now;
      if (!isAsSeen(place)) seen.current = { x: place.x, y: place.y, shown: latest.current, there: now, same, until: 0 };
      seen.current.until = time;
      const disabled = String(!stands(place));
      if (whole.current!.ariaDisabled !== disabled) whole.current!.ariaDisabled = disabled;
      frames.unobserve(element);
      frames.observe(element);
    });
    frames.observe(element);
    return () => frames.disconnect();
  }, [whole, bar]);

  return {
    onPointerDownCapture() {
      began.current = standsNow();
    },
    onKeyDownCapture(event: KeyboardEvent) {
      if (!(event.target as Element).closest("button")) return;
      if (event.repeat) event.preventDefault();
      else began.current = isKnown();
    },
    onClickCapture(event: MouseEvent) {
      const isFresh = began.current && (event.detail ? standsNow() : isKnown());
      // A screen reader presses without a pointer or a key.
      began.current = true;
      if (isFresh) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
