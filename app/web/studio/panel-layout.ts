/** Distributes the window's width among sidebar, page and side panel. */
import { useLayoutEffect, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import { MIN_CHAT_WIDTH, SIDEBAR_MIN_WIDTH } from "../foundation/layout-sizes.ts";
import { PANEL_MAX_SHARE, PANEL_MIN_WIDTH } from "./workbench/workbench.ts";

/** Minimum page width in px. Below it, words wrap badly and buttons disappear. */
export const PAGE_MIN_WIDTH = 470;

/** Window width in px below which a workspace can't show its chat and app side by side, even without the sidebar. */
export const NARROW_WINDOW = 860;

/** `panelWidth` is null while the side panel is closed. */
type Wishes = { windowWidth: number; sidebarWidth: number; panelWidth: number | null; pageWidth: number };

/** If the window is too narrow, first the sidebar shrinks and collapses, then the panel shrinks, and finally the panel covers the page. */
export function fitPanels({ windowWidth, sidebarWidth, panelWidth, pageWidth }: Wishes) {
  const panel = panelWidth === null ? 0 : Math.max(PANEL_MIN_WIDTH, Math.min(panelWidth, windowWidth * PANEL_MAX_SHARE));
  const left = windowWidth - pageWidth - panel;
  const panelOver = panelWidth !== null && windowWidth < pageWidth + PANEL_MIN_WIDTH;
  return {
    pageWidth: Math.min(pageWidth, windowWidth),
    sidebarWidth: Math.min(sidebarWidth, Math.max(left, SIDEBAR_MIN_WIDTH)),
    sidebarFolds: left < SIDEBAR_MIN_WIDTH,
    /**
     * Width in px that the panel covers; null if it is next to the page. The panel covers the whole page unless there is enough space left
     * for a chat.
     */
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
