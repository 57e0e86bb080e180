/** Distributes the window's width among sidebar, page and side panel. */
import { useLayoutEffect, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import { MIN_CHAT_WIDTH, SIDEBAR_MIN_WIDTH } from "../foundation/layout-sizes.ts";
import { PANEL_MAX_SHARE, PANEL_MIN_WIDTH, useMaybeWorkbench } from "./workbench/workbench.ts";

/** Minimum page width in px. Below it, words wrap badly and buttons disappear. */
export const PAGE_MIN_WIDTH = 470;

/** Window width in px below which a workspace can't show its chat and app side by side, even without the sidebar. */
const NARROW_WINDOW = 860;
/** Minimum width in px at which the header of a workspace's app fits in one line beside the chat. */
export const CHAT_AND_APP_WIDTH = 800;

/** `panelWidth` is null while the side panel is closed. */
type Wishes = { windowWidth: number; sidebarWidth: number; panelWidth: number | null; pageWidth: number };

/**
 * If the window is too narrow, first the sidebar shrinks and collapses, then the panel and the page shrink, and finally the panel covers the
 * page.
 */
export function fitPanels({ windowWidth, sidebarWidth, panelWidth, pageWidth }: Wishes) {
  const panel = panelWidth === null ? 0 : Math.max(PANEL_MIN_WIDTH, Math.min(panelWidth, windowWidth * PANEL_MAX_SHARE));
  const left = windowWidth - pageWidth - panel;
  const panelOver = panelWidth !== null && windowWidth < PANEL_MIN_WIDTH + MIN_CHAT_WIDTH;
  return {
    /** The minimum width of the page. */
    pageWidth: Math.min(pageWidth, panelWidth === null || panelOver ? windowWidth : windowWidth - PANEL_MIN_WIDTH),
    sidebarWidth: Math.min(sidebarWidth, Math.max(left, SIDEBAR_MIN_WIDTH)),
    sidebarFolds: left < SIDEBAR_MIN_WIDTH,
    /** The panel covers the whole page, because next to the panel there isn't enough space for a chat. */
    panelOver,
  };
}

function followSize(change: () => void) {
  window.addEventListener("resize", change);
  return () => window.removeEventListener("resize", change);
}
export const useWindowWidth = () => useSyncExternalStore(followSize, () => window.innerWidth);

/** Returns whether a workspace must show its chat and app one at a time. */
export function useIsNarrow(): boolean {
  const windowWidth = useWindowWidth();
  const isPanelOpen = useMaybeWorkbench()?.open === true;
  return windowWidth < (isPanelOpen ? CHAT_AND_APP_WIDTH + PANEL_MIN_WIDTH : NARROW_WINDOW);
}

let wanted = PAGE_MIN_WIDTH;
const { subscribe, tell } = createListeners();
function want(width: number) {
  wanted = width;
  tell();
}
/** Returns the minimum width of the current page. */
export const usePageWidth = () => useSyncExternalStore(subscribe, () => wanted);

/** For pages with their own panel: sets the minimum width of page and panel together while the panel is open. */
export function useOwnPanelWidth(open: boolean, width: number) {
  useLayoutEffect(() => {
    if (!open) return;
    want(width);
    return () => want(PAGE_MIN_WIDTH);
  }, [open, width]);
}
