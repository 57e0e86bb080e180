import { useCallback, useEffect, useRef } from "react";

/** So near the end counts as reading along. */
const NEAR = 80;

/**
 * Keeps a scrolling element at its end while the person is there, whatever makes its content grow: words, a picture that has
 * loaded, a message box that takes room. Somebody who has scrolled up is left alone.
 */
export function useFollowBottom() {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const follows = useRef(true);
  const lastTop = useRef(0);
  const toEnd = useCallback(() => {
    const element = scroller.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);
  useEffect(() => {
    const element = scroller.current;
    if (!element || !content.current) return;
    const observer = new ResizeObserver(() => follows.current && toEnd());
    observer.observe(element);
    observer.observe(content.current);
    return () => observer.disconnect();
  }, [toEnd]);
  const onScroll = useCallback(() => {
    const { scrollHeight, scrollTop, clientHeight } = scroller.current!;
    const goesUp = scrollTop < lastTop.current;
    lastTop.current = scrollTop;
    // The news of a step down may come after the content has grown again: only a person goes up.
    if (scrollHeight - scrollTop - clientHeight <= NEAR) follows.current = true;
    else if (goesUp) follows.current = false;
  }, []);
  /** Back to the end, as after sending a message. */
  const follow = useCallback(() => {
    follows.current = true;
    toEnd();
  }, [toEnd]);
  /** Something further up is to be seen. */
  const leave = useCallback(() => {
    follows.current = false;
  }, []);
  return { scroller, content, onScroll, follow, leave };
}
