/** Limits, defaults and stored values for the widths of the studio's panels. */
import { defineSetting, numberOrNull, oneOf } from "./setting.ts";

export const SIDEBAR_MIN_WIDTH = 200;
export const SIDEBAR_MAX_WIDTH = 420;
export const SIDEBAR_DEFAULT_WIDTH = 240;
export const sidebarWidthSetting = defineSetting("velmo:studio-sidebar-width", numberOrNull);
export const sidebarCollapsedSetting = defineSetting("velmo:studio-sidebar-collapsed", oneOf("0", "1"));

export const MIN_CHAT_WIDTH = 340;
export const MIN_PREVIEW_WIDTH = 480;
export const DEFAULT_CHAT_WIDTH = 420;
export const chatWidthSetting = defineSetting("brimlos:tessaron:chatWidth", numberOrNull);
export const previewMaximizedSetting = defineSetting("velmo:workspace-preview-maximized", oneOf("0", "1"));

/** Width of the side panel of a local task. */
export const taskPanelWidthSetting = defineSetting("velmo:task-panel-width", numberOrNull);

/** Window event, fired after the stored sizes were cleared. Components that hold a size in their state reset it. */
export const LAYOUT_RESET_EVENT = "velmo:layout-reset";

const clamp = (value: number, min: number, max: number) => Math.round(Math.min(max, Math.max(min, value)));

/** Rounds and clamps a sidebar width. Returns the default for NaN and infinity. */
export const clampSidebarWidth = (width: number) =>
  Number.isFinite(width) ? clamp(width, SIDEBAR_MIN_WIDTH, SIDEBAR_MAX_WIDTH) : SIDEBAR_DEFAULT_WIDTH;

/** Clamps the width of the chat column next to a preview. The chat shrinks to its minimum before the preview does. */
export function clampChatWidth(width: number, containerWidth: number): number {
  const most = Math.max(MIN_CHAT_WIDTH, containerWidth - MIN_PREVIEW_WIDTH);
  return Number.isFinite(width) ? clamp(width, MIN_CHAT_WIDTH, most) : Math.min(DEFAULT_CHAT_WIDTH, most);
}
export const defaultChatWidth = (containerWidth: number) =>
  clampChatWidth(Math.min(DEFAULT_CHAT_WIDTH, Math.floor(containerWidth * 0.4)), containerWidth);

/** Resets all panel widths to their defaults, immediately and permanently. */
export function resetStoredLayout(): void {
  const sizes = [sidebarWidthSetting, sidebarCollapsedSetting, chatWidthSetting, previewMaximizedSetting, taskPanelWidthSetting];
  for (const size of sizes) size.set(null);
  window.dispatchEvent(new Event(LAYOUT_RESET_EVENT));
}
