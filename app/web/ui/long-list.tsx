import { type ReactNode, useLayoutEffect, useRef, useState } from "react";

type Props<Item> = {
  items: readonly Item[];
  /** What the items were found by: another search is read from its first item. */
  search: string;
  /** How many are drawn in any case. */
  least?: number;
  /** How many are drawn at a time: a few more than fit on a screen. */
  step?: number;
  children: (drawn: readonly Item[]) => ReactNode;
};

/** Draws the items of a long list as they come near. The others keep their room, so that the scrollbar tells the truth. */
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
        // Whoever drags the scrollbar to the end gets there at once.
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
      {/* The rows that take its place must not push the page on. */}
      <div ref={below} hidden={!left} className="[overflow-anchor:none]" />
    </>
  );
}
