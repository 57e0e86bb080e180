import { type ReactNode, useLayoutEffect, useRef, useState } from "react";

type Props<Item> = {
  items: readonly Item[];
  /** Search text of the list. When it changes, the list scrolls back to its start. */
  search: string;
  /** Minimum number of rendered items. */
  least?: number;
  /** Number of items rendered per step: slightly more than fit on a screen. */
  step?: number;
  children: (drawn: readonly Item[]) => ReactNode;
};

/** Renders the items of a long list as they scroll into view. Reserves the height of the others, so that the scrollbar stays correct. */
export function LongList<Item>({ items, search, step = 60, least = 0, children }: Props<Item>) {
  const [reach, setReach] = useState({ search, drawn: step });
  if (reach.search !== search) setReach({ search, drawn: step });
  const drawn = Math.min(Math.max(reach.drawn, least), items.length);
  const left = items.length - drawn;
  const above = useRef<HTMLDivElement>(null);
  const below = useRef<HTMLDivElement>(null);

  const reached = useRef(reach);
  useLayoutEffect(() => {
    if (reached.current.search !== reach.search && reached.current.drawn > step) above.current?.scrollIntoView();
    reached.current = reach;
  }, [reach, step]);

  useLayoutEffect(() => {
    const room = below.current;
    if (!room || !above.current || !left) return;
    const height = above.current.offsetHeight / drawn;
    room.style.height = `${height * left}px`;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return;
        // After a jump with the scrollbar, render all items up to that position in one step.
        const missing = (entry.intersectionRect.bottom - entry.boundingClientRect.top) / height;
        setReach((before) => ({ ...before, drawn: drawn + Math.ceil(missing) + step }));
      },
      { scrollMargin: "600px" },
    );
    observer.observe(room);
    return () => observer.disconnect();
  }, [drawn, left, step]);

  return (
    <>
      <div ref={above}>{children(items.slice(0, drawn))}</div>
      {/* Disables scroll anchoring: otherwise the page would scroll along when rows replace this placeholder. */}
      <div ref={below} hidden={!left} className="[overflow-anchor:none]" />
    </>
  );
}
