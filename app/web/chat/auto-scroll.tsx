import { useCallback, useEffect, useRef, useState } from "react";
import { ArrowDown } from "../ui/index.ts";

/** From so far above the end on, the way back is offered. */
const AWAY = 48;
/** A scroll position is a whole pixel or a part of one. */
const CLOSE = 2;

/**
 * Keeps a scrolling element at its end, whatever makes its content grow: words, a picture that has loaded, a message box that
 * takes room. Any step upwards of the person lets go, and reaching the end takes hold again.
 *
 * `holds`: whether it begins at the end. `onMove` hears of each movement, of the person and of the page.
 */
export function useAutoScroll({ holds = true, onMove }: { holds?: boolean; onMove?: (follows: boolean) => void } = {}) {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const follows = useRef(holds);
  const [away, setAway] = useState(false);
  const latest = useRef(onMove);
  latest.current = onMove;

  useEffect(() => {
    const element = scroller.current;
    if (!element || !content.current) return;
    const endOf = () => element.scrollHeight - element.clientHeight;
    let top = element.scrollTop;
    let end = endOf();
    const note = () => {
      top = element.scrollTop;
      end = endOf();
      setAway(!follows.current && end - top > AWAY);
    };
    const sizes = new ResizeObserver(() => {
      if (follows.current) element.scrollTop = element.scrollHeight;
      note();
    });
    sizes.observe(element);
    sizes.observe(content.current);
    const onScroll = () => {
      // Content that gets shorter moves the position by itself. Only a larger step up means that the person scrolled.
      const up = top - element.scrollTop - Math.max(0, end - endOf());
      if (up > 0.1) follows.current = false;
      else if (endOf() - element.scrollTop <= CLOSE) follows.current = true;
      note();
      latest.current?.(follows.current);
    };
    element.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", onScroll);
    };
  }, []);

  /** Back to the end, as after sending a message. */
  const toEnd = useCallback(() => {
    follows.current = true;
    setAway(false);
    const element = scroller.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);
  return { scroller, content, away, toEnd };
}

/** The way back to the end, over the lower edge of the list that it stands beside. */
export function ToLatest({ shown, onPress }: { shown: boolean; onPress: () => void }) {
  if (!shown) return null;
  return (
    <div className="pointer-events-none relative z-10 h-0">
      <button
        type="button"
        className="pointer-events-auto absolute bottom-3 left-1/2 flex h-8 -translate-x-1/2 items-center gap-1.5 rounded-full border border-line-strong bg-raised px-3 text-small font-medium whitespace-nowrap text-ink-soft shadow-float hover:text-ink"
        // The keyboard stays where the person writes.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onPress}
      >
        <ArrowDown className="size-3.5" />
        To the latest
      </button>
    </div>
  );
}
