/** Who gives way when a window has no room for the sidebar, a page and the side panel next to each other. */
import { useLayoutEffect, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import { MIN_CHAT_WIDTH, SIDEBAR_MIN_WIDTH } from "../foundation/layout-sizes.ts";
import { PANEL_MAX_SHARE, PANEL_MIN_WIDTH } from "./workbench/workbench.ts";

/** Below this, a page's words break and its buttons leave. */
export const PAGE_MIN_WIDTH = 470;

/** Below this, no folded sidebar makes the room for a workspace's chat and app: one of them is shown. */
export const NARROW_WINDOW = 860;

/** `panelWidth` is null while the side panel is closed. */
type Wishes = { windowWidth: number; sidebarWidth: number; panelWidth: number | null; pageWidth: number };

/** The sidebar gets narrower, then folds; after that the panel gets narrower, then lies over the page. */
export function fitPanels({ windowWidth, sidebarWidth, panelWidth, pageWidth }: Wishes) {
  const panel = panelWidth === null ? 0 : Math.max(PANEL_MIN_WIDTH, Math.min(panelWidth, windowWidth * PANEL_MAX_SHARE));
  const left = windowWidth - pageWidth - panel;
  const panelOver = panelWidth !== null && windowWidth < pageWidth + PANEL_MIN_WIDTH;
  return {
    pageWidth: Math.min(pageWidth, windowWidth),
    sidebarWidth: Math.min(sidebarWidth, Math.max(left, SIDEBAR_MIN_WIDTH)),
    sidebarFolds: left < SIDEBAR_MIN_WIDTH,
    /** How much of the page lies under the panel; null when it stands beside it. What is left shows a chat and its Send, or nothing. */
    panelOver: !panelOver ? null : windowWidth < PANEL_MIN_WIDTH + MIN_CHAT_WIDTH ? windowWidth : PANEL_MIN_WIDTH,
  };
}

function followSize(change: () => void) {
  window.addEventListener("resize", change);
  return () => window.removeEventListener("resize", change);
}
export const useWindowWidth = () => useSyncExternalStore(followSize, () => window.innerWidth);

let wanted = PAGE_MIN_WIDTH;
const { subscribe, tell } = createListeners();
function want(width: number) {
  wanted = width;
  tell();
}
/** The least width of the page that is shown. */
export const usePageWidth = () => useSyncExternalStore(subscribe, () => wanted);

/** For a page that has a panel of its own: the least width of the two together, while it is open. */
export function useRoomForOwnPanel(open: boolean, width: number) {
  useLayoutEffect(() => {
    if (!open) return;
    want(width);
    return () => want(PAGE_MIN_WIDTH);
  }, [open, width]);
}
