import { type KeyboardEvent, type MouseEvent, type RefObject, useCallback, useEffect, useRef, useState } from "react";

/** So long must a question stand still before it can be answered: nobody answers what has just come under their hand. */
const STANDS_MS = 300;
const LOOK_MS = 100;

/**
 * Lets a press pass only when it began on buttons that had stood still, and were the same, for a moment. A key that is held down
 * since before is no press. `bar` is what must stand; `shown` names what its buttons agree to.
 */
export function useFreshPress(bar: RefObject<HTMLElement | null>, shown: string) {
  const last = useRef({ place: "", since: 0 });
  const began = useRef(true);
  const latest = useRef(shown);
  latest.current = shown;
  const [stands, setStands] = useState(false);

  const look = useCallback(() => {
    const { x = 0, y = 0 } = bar.current?.getBoundingClientRect() ?? {};
    const place = `${x} ${y} ${latest.current}`;
    const now = performance.now();
    if (place !== last.current.place) last.current = { place, since: now };
    const stands = now - last.current.since >= STANDS_MS;
    setStands(stands);
    return stands;
  }, [bar]);
  useEffect(() => {
    look();
    const timer = setInterval(look, LOOK_MS);
    return () => clearInterval(timer);
  }, [look]);

  return {
    stands,
    guard: {
      onPointerDownCapture() {
        began.current = look();
      },
      onKeyDownCapture(event: KeyboardEvent) {
        if (!(event.target as Element).closest("button")) return;
        if (event.repeat) event.preventDefault();
        else began.current = look();
      },
      onClickCapture(event: MouseEvent) {
        const isFresh = look() && began.current;
        // A screen reader presses without a pointer or a key.
        began.current = true;
        if (isFresh) return;
        event.preventDefault();
        event.stopPropagation();
      },
    },
  };
}
