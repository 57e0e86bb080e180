import { type KeyboardEvent, type MouseEvent, type RefObject, useLayoutEffect, useRef } from "react";

/** Ignore clicks until the buttons have stayed in place for 300 ms: a layout shift must not turn a click into consent. */
const STABLE_MS = 300;

/**
 * Protects approval buttons from accidental clicks. A click counts only if the buttons had the same position and meaning for 300 ms before
 * it began. Key repeat doesn't count. A new key press or a screen reader's click needs only the same meaning, not the same position. `bar`
 * contains the buttons, `shown` identifies what they approve, and `whole` gets `aria-disabled` until clicks count and must have the
 * returned event handlers.
 */
export function useMisclickGuard(whole: RefObject<HTMLElement | null>, bar: RefObject<HTMLElement | null>, shown: string) {
  /**
   * Last position and meaning of the buttons, since when each is unchanged, and the time of the last rendered frame. Only rendered time
   * counts.
   */
  const seen = useRef({ x: 0, y: 0, shown: "", there: Number.POSITIVE_INFINITY, same: Number.POSITIVE_INFINITY, until: 0 });
  const began = useRef(true);
  const latest = useRef(shown);
  latest.current = shown;

  const isSame = () => latest.current === seen.current.shown;
  const isAsSeen = ({ x, y }: DOMRectReadOnly) =>
    Math.abs(x - seen.current.x) < 2 && Math.abs(y - seen.current.y) < 2 && isSame();
  const lasts = (since: number) => seen.current.until - since >= STABLE_MS;
  const stands = (place: DOMRectReadOnly) => isAsSeen(place) && lasts(seen.current.there);
  const standsNow = () => stands(bar.current!.getBoundingClientRect());
  const isKnown = () => isSame() && lasts(seen.current.same);

  useLayoutEffect(() => {
    const element = bar.current!;
    // Observing the element again after each callback makes the observer report every rendered frame. That ignores movements within a
    // frame, when scrolling compensates for growing text above. It reports nothing while the page is hidden.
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
      // Screen readers send a click without pointer or key events before it.
      began.current = true;
      if (isFresh) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
