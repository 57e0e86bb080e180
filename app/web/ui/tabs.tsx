import { Tabs as Primitive } from "radix-ui";
import { type ComponentProps, useEffect, useRef } from "react";
import { Count } from "./status.tsx";

/** Views of one thing, side by side: `Tabs` around a `TabList` of `Tab`s and one `TabPanel` for each. */
export const Tabs = Primitive.Root;

/** Moves the list alone: the page around it stays where it is. */
function bringIntoSight(tab: Element, list: Element) {
  const [{ left, right }, room] = [tab.getBoundingClientRect(), list.getBoundingClientRect()];
  list.scrollLeft += Math.min(0, left - room.left) || Math.max(0, right - room.right);
}

/** Where there is no room for all of them, the chosen tab is in sight. */
export function TabList({ className = "", ...props }: ComponentProps<typeof Primitive.List>) {
  const list = useRef<HTMLDivElement>(null);
  const shown = useRef<Element | null>(null);
  useEffect(() => {
    const chosen = list.current?.querySelector("[aria-selected=true]") ?? null;
    if (chosen && chosen !== shown.current) bringIntoSight(chosen, list.current!);
    shown.current = chosen;
  });
  // What stands beside the list may take room from it later.
  useEffect(() => {
    const sizes = new ResizeObserver(() => shown.current && bringIntoSight(shown.current, list.current!));
    sizes.observe(list.current!);
    return () => sizes.disconnect();
  }, []);
  return <Primitive.List ref={list} {...props} className={`ui-tabs ${className}`} />;
}

export function Tab({
  count,
  children,
  className = "",
  ...props
}: ComponentProps<typeof Primitive.Trigger> & { count?: number }) {
  return (
    <Primitive.Trigger {...props} className={`ui-tab ${className}`}>
      {children}
      {!!count && <Count>{count}</Count>}
    </Primitive.Trigger>
  );
}

export function TabPanel({ className = "", ...props }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content {...props} className={`min-h-0 outline-none ${className}`} />;
}
