/** How wide the studio's panels may be, and where this computer remembers it. */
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

/** Fired on the window after the stored sizes were cleared: whoever holds one goes back to its default. */
export const LAYOUT_RESET_EVENT = "velmo:layout-reset";

const clamp = (value: number, min: number, max: number) => Math.round(Math.min(max, Math.max(min, value)));

/** A whole width that the sidebar may have; the default for anything that isn't a number. */
export const clampSidebarWidth = (width: number) =>
  Number.isFinite(width) ? clamp(width, SIDEBAR_MIN_WIDTH, SIDEBAR_MAX_WIDTH) : SIDEBAR_DEFAULT_WIDTH;

/** The chat column beside a preview, in a container of the given width. The preview gives way last. */
export function clampChatWidth(width: number, containerWidth: number): number {
  const most = Math.max(MIN_CHAT_WIDTH, containerWidth - MIN_PREVIEW_WIDTH);
  return Number.isFinite(width) ? clamp(width, MIN_CHAT_WIDTH, most) : Math.min(DEFAULT_CHAT_WIDTH, most);
}
export const defaultChatWidth = (containerWidth: number) =>
  clampChatWidth(Math.min(DEFAULT_CHAT_WIDTH, Math.floor(containerWidth * 0.4)), containerWidth);

/** Every panel gets its first size back, here and now. */
export function resetStoredLayout(): void {
  for (const size of [sidebarWidthSetting, sidebarCollapsedSetting, chatWidthSetting, previewMaximizedSetting]) size.set(null);
  window.dispatchEvent(new Event(LAYOUT_RESET_EVENT));
}
