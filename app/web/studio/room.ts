/** Who gives way when a window has no room for the sidebar, a page and the side panel next to each other. */
import { useSyncExternalStore } from "react";
import { PANEL_MIN_WIDTH } from "./workbench.ts";

/** Below this, a page's words break and its buttons leave. */
export const PAGE_MIN_WIDTH = 480;
/** A task has a panel of its own beside its chat. */
const TASK_MIN_WIDTH = 660;

type Wishes = { windowWidth: number; sidebarWidth: number; panelOpen: boolean; onTask: boolean };

/** The sidebar folds first; then the panel lies over the page. */
export function shareRoom({ windowWidth, sidebarWidth, panelOpen, onTask }: Wishes) {
  const pageWidth = panelOpen && onTask ? TASK_MIN_WIDTH : PAGE_MIN_WIDTH;
  const needed = pageWidth + (panelOpen ? PANEL_MIN_WIDTH : 0);
  return {
    pageWidth: Math.min(pageWidth, windowWidth),
    sidebarFolds: windowWidth - sidebarWidth < needed,
    panelOver: panelOpen && windowWidth < needed,
  };
}

function followSize(change: () => void) {
  window.addEventListener("resize", change);
  return () => window.removeEventListener("resize", change);
}
export const useWindowWidth = () => useSyncExternalStore(followSize, () => window.innerWidth);
