import { useLayoutEffect, useRef } from "react";

/** So near the end counts as reading along. */
const NEAR = 40;

/** Keeps a scrolling list at its end whenever the view is drawn anew, unless the person has scrolled up. */
export function useStayAtEnd() {
  const scroller = useRef<HTMLDivElement>(null);
  /** How long the list was when it was last drawn or scrolled. */
  const length = useRef(0);
  useLayoutEffect(() => {
    const element = scroller.current;
    // Out of sight it has no size to compare.
    if (!element?.clientHeight) return;
    if (length.current - element.scrollTop - element.clientHeight <= NEAR) element.scrollTop = element.scrollHeight;
    length.current = element.scrollHeight;
  });
  const onScroll = () => {
    length.current = scroller.current?.scrollHeight ?? 0;
  };
  return { ref: scroller, onScroll };
}
