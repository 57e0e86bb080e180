import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useRef } from "react";

/** How long a question must stand still before it can be answered: nobody means to press what has just moved under their hand. */
const STANDS_MS = 300;

/**
 * Lets a press pass only when it began on buttons that had stood still, and were the same, for a moment. A key that is held down
 * since before is no press. `bar` is what must stand, `shown` names what it agrees to, and `whole` is marked as disabled until
 * then; the handlers belong on it.
 */
export function useFreshPress(whole: RefObject<HTMLElement | null>, bar: RefObject<HTMLElement | null>, shown: string) {
  /** Where the buttons stand, since when, and when they were last drawn there: no time counts in which nothing was drawn. */
  const seen = useRef({ x: 0, y: 0, shown: "", since: Number.POSITIVE_INFINITY, until: 0 });
  const began = useRef(true);
  const latest = useRef(shown);
  latest.current = shown;

  const isAsSeen = ({ x, y }: DOMRectReadOnly) =>
    Math.abs(x - seen.current.x) < 2 && Math.abs(y - seen.current.y) < 2 && latest.current === seen.current.shown;
  const stands = (place: DOMRectReadOnly) => isAsSeen(place) && seen.current.until - seen.current.since >= STANDS_MS;
  const standsNow = () => stands(bar.current!.getBoundingClientRect());

  useLayoutEffect(() => {
    const element = bar.current!;
    // Asked anew each time, it tells once for each frame where the buttons were drawn: what scrolls along with a text that grows
    // above it has not moved for anybody. It rests while the page is out of sight.
    const frames = new IntersectionObserver((entries) => {
      const { boundingClientRect: place, time } = entries.at(-1)!;
      if (!isAsSeen(place)) seen.current = { x: place.x, y: place.y, shown: latest.current, since: performance.now(), until: 0 };
      else seen.current.until = time;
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
      else began.current = standsNow();
    },
    onClickCapture(event: MouseEvent) {
      const isFresh = began.current && standsNow();
      // A screen reader presses without a pointer or a key.
      began.current = true;
      if (isFresh) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
