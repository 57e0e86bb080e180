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

/**
 * The role of a list whose tabs have close buttons beside them. Only tabs may be inside an element with the role "tablist", so this element
 * is empty, and names its tabs.
 */
export function TabListRole({ label }: { label: string | undefined }) {
  const element = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const { current } = element;
    const ids = [...current!.parentElement!.querySelectorAll("[role=tab]")].map(({ id }) => id);
    current!.setAttribute("aria-owns", ids.join(" "));
    current!.hidden = !ids.length;
  });
  return <span ref={element} role="tablist" aria-label={label} />;
}

type ListProps = ComponentProps<typeof Primitive.List> & {
  /** The list also contains a close button for each tab. */
  closable?: boolean;
};

/** List of tabs. If it is too narrow for all tabs, it scrolls to the selected one. */
export function TabList({ className = "", closable, children, "aria-label": label, ...props }: ListProps) {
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
  const role = closable ? { role: undefined, "aria-orientation": undefined } : { "aria-label": label };
  return (
    <Primitive.List ref={list} {...props} {...role} className={`ui-tabs ${className}`}>
      {closable && <TabListRole label={label} />}
      {children}
    </Primitive.List>
  );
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
