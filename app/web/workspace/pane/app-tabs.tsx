/*
 * Renders a row of app buttons that scrolls sideways without a scrollbar. The active button is
 * marked with `aria-current`, and the scrolling code finds it by that same attribute, so the two
 * have to stay in step.
 */
import { useLayoutEffect, useRef } from "react";
import type { Workpiece } from "../../../../server-api/index.ts";
import { Pill } from "../../ui/index.ts";
import { AppIcon } from "./app-icon.tsx";

const APP_TAB_SCROLL_MARGIN = 8;

/** Tabs for the apps of the open chat. Scrolls to the active tab. */
export function AppTabs({
  apps,
  activeId,
  onSelect,
}: {
  apps: readonly Workpiece[];
  activeId: number;
  onSelect: (id: number) => void;
}) {
  const row = useRef<HTMLElement>(null);
  // Runs before the browser paints, so a newly active tab doesn't first appear cut off. The
  // observer repeats the check when the row's width changes.
  useLayoutEffect(() => {
    const element = row.current;
    if (!element) return;
    // Both boxes are in window coordinates, so their difference is the distance to scroll. If the
    // row ends at 300 and the tab at 340, it scrolls by 40 + 8 = 48. A tab already in sight moves
    // nothing.
    const keepInSight = () => {
      const active = element.querySelector("[aria-current]")?.getBoundingClientRect();
      const { left, right } = element.getBoundingClientRect();
      if (!active) return;
      if (active.right > right) element.scrollLeft += active.right - right + APP_TAB_SCROLL_MARGIN;
      else if (active.left < left) element.scrollLeft -= left - active.left + APP_TAB_SCROLL_MARGIN;
    };
    keepInSight();
    const observer = new ResizeObserver(keepInSight);
    observer.observe(element);
    return () => observer.disconnect();
  }, [activeId, apps]);
  return (
    <nav ref={row} aria-label="Apps" className="flex min-w-0 gap-1 overflow-x-auto [scrollbar-width:none]">
      {apps.map((app) => (
        <button
          key={app.id}
          type="button"
          title={app.title}
          aria-current={app.id === activeId ? "page" : undefined}
          className={`flex h-8 flex-none items-center gap-2 rounded-control px-2 ${app.id === activeId ? "font-medium text-ink" : "text-ink-soft hover:bg-tint"}`}
          onClick={() => onSelect(app.id)}
        >
          <AppIcon app={app} />
          <span className={`truncate ${app.id === activeId ? "max-w-60" : "max-w-38"}`}>{app.title}</span>
          {app.chatId !== undefined && <Pill tone="outline">Draft</Pill>}
        </button>
      ))}
    </nav>
  );
}
