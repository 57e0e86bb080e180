import { useCallback, useEffect, useRef } from "react";

/** Distance from the end in px that counts as being at the end. */
const NEAR = 80;

/**
 * Keeps a scroll container at its end while the person is there, whatever changes the height: new text, loaded images, or a growing message
 * box. Doesn't scroll after the person has scrolled up.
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
    // The scroll event may arrive after the content has grown again. Only scrolling up is certain to come from the person.
    if (scrollHeight - scrollTop - clientHeight <= NEAR) follows.current = true;
    else if (goesUp) follows.current = false;
  }, []);
  /** Scrolls to the end and stays there, for example after sending a message. */
  const follow = useCallback(() => {
    follows.current = true;
    toEnd();
  }, [toEnd]);
  /** Stops following, because an earlier part will be shown. */
  const leave = useCallback(() => {
    follows.current = false;
  }, []);
  return { scroller, content, onScroll, follow, leave };
}
