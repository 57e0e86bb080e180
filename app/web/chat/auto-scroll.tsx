import { type ComponentProps, useCallback, useEffect, useRef, useState } from "react";
import { ArrowDown, ScrollArea } from "../ui/index.ts";

/** Distance in pixels from the end above which the "To the latest" button is shown. */
const BUTTON_DISTANCE = 48;
/** Tolerance in pixels, because scroll positions are fractional. */
const CLOSE = 2;

/**
 * Keeps an element scrolled to its end while its content or its own size changes. Stops when the person scrolls up, and starts again when
 * they reach the end.
 *
 * `startsAtEnd`: whether the element starts at its end. `onMove` is called at each scroll event.
 */
export function useAutoScroll({
  startsAtEnd = true,
  onMove,
}: {
  startsAtEnd?: boolean;
  onMove?: (follows: boolean) => void;
} = {}) {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const follows = useRef(startsAtEnd);
  const [away, setAway] = useState(false);
  const latest = useRef(onMove);
  latest.current = onMove;

  useEffect(() => {
    const element = scroller.current;
    if (!element || !content.current) return;
    const endOf = () => element.scrollHeight - element.clientHeight;
    let top = element.scrollTop;
    let end = endOf();
    const updatePosition = () => {
      top = element.scrollTop;
      end = endOf();
      setAway(!follows.current && end - top > BUTTON_DISTANCE);
    };
    const sizes = new ResizeObserver(() => {
      if (follows.current) element.scrollTop = element.scrollHeight;
      updatePosition();
    });
    sizes.observe(element);
    sizes.observe(content.current);
    const onScroll = () => {
      // When content gets shorter, the browser scrolls up by that difference. More than that was the person.
      const up = top - element.scrollTop - Math.max(0, end - endOf());
      if (up > 0.1) follows.current = false;
      else if (endOf() - element.scrollTop <= CLOSE) follows.current = true;
      updatePosition();
      latest.current?.(follows.current);
    };
    element.addEventListener("scroll", onScroll, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", onScroll);
    };
  }, []);

  /** Scrolls to the end and follows it again, for example after a message was sent. */
  const toEnd = useCallback(() => {
    follows.current = true;
    setAway(false);
    const element = scroller.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);
  /** Follows the end only if it is on screen. Call this after scrolling to another part. */
  const followIfAtEnd = useCallback(() => {
    const { scrollHeight, clientHeight, scrollTop } = scroller.current!;
    follows.current = scrollHeight - clientHeight - scrollTop <= CLOSE;
  }, []);
  return { scroller, content, away, toEnd, followIfAtEnd };
}

/** A scroll area that follows its end. When `current` changes, it scrolls to the element with `aria-current`. */
export function AutoScrollArea({ current, children, ...props }: ComponentProps<typeof ScrollArea> & { current?: string | null }) {
  const { scroller, content, followIfAtEnd } = useAutoScroll();
  useEffect(() => {
    const part = current && content.current!.querySelector("[aria-current]");
    if (!part) return;
    scroller.current!.scrollTop += part.getBoundingClientRect().top - scroller.current!.getBoundingClientRect().top;
    followIfAtEnd();
  }, [current, scroller, content, followIfAtEnd]);
  return (
    <ScrollArea {...props} ref={scroller}>
      <div ref={content}>{children}</div>
    </ScrollArea>
  );
}

/** Button that scrolls to the end. Rendered over the lower edge of the list before it. */
export function ToLatest({ shown, onPress }: { shown: boolean; onPress: () => void }) {
  if (!shown) return null;
  return (
    <div className="pointer-events-none relative z-10 h-0">
      <button
        type="button"
        className="pointer-events-auto absolute bottom-3 left-1/2 flex h-8 -translate-x-1/2 items-center gap-1.5 rounded-full border border-line-strong bg-raised px-3 text-small font-medium whitespace-nowrap text-ink-soft shadow-float hover:text-ink"
        // Keeps the focus in the message box.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onPress}
      >
        <ArrowDown className="size-3.5" />
        To the latest
      </button>
    </div>
  );
}
