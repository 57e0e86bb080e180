import { Tabs as Primitive } from "radix-ui";
import { type ComponentProps, useEffect, useRef } from "react";
import { Count } from "./status.tsx";

/** Tabs: `Tabs` contains a `TabList` with `Tab`s, and one `TabPanel` for each tab. */
export const Tabs = Primitive.Root;

/** Scrolls only the tab list. `scrollIntoView` would also scroll the page. */
function scrollTabIntoView(tab: Element, list: Element) {
  const [{ left, right }, room] = [tab.getBoundingClientRect(), list.getBoundingClientRect()];
  list.scrollLeft += Math.min(0, left - room.left) || Math.max(0, right - room.right);
}

/** List of tabs. If it is too narrow for all tabs, it scrolls to the selected one. */
export function TabList({ className = "", ...props }: ComponentProps<typeof Primitive.List>) {
  const list = useRef<HTMLDivElement>(null);
  const shown = useRef<Element | null>(null);
  useEffect(() => {
    const chosen = list.current?.querySelector("[aria-selected=true]") ?? null;
    if (chosen && chosen !== shown.current) scrollTabIntoView(chosen, list.current!);
    shown.current = chosen;
  });
  // Elements next to the list may change its width.
  useEffect(() => {
    const sizes = new ResizeObserver(() => shown.current && scrollTabIntoView(shown.current, list.current!));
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
