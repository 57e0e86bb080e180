import { useLayoutEffect, useRef } from "react";

/** Distance in pixels from the end within which the list scrolls automatically. */
const NEAR = 40;

/** Keeps a list scrolled to its end after each render, unless the person has scrolled up. */
export function useStayAtEnd() {
  const scroller = useRef<HTMLDivElement>(null);
  /** Scroll height at the last render or scroll event. */
  const length = useRef(0);
  useLayoutEffect(() => {
    const element = scroller.current;
    // A hidden list has no height to compare.
    if (!element?.clientHeight) return;
    if (length.current - element.scrollTop - element.clientHeight <= NEAR) element.scrollTop = element.scrollHeight;
    length.current = element.scrollHeight;
  });
  const onScroll = () => {
    length.current = scroller.current?.scrollHeight ?? 0;
  };
  return { ref: scroller, onScroll };
}
