/** How wide the studio's panels may be, and where this computer remembers it. */
import { localStore } from "./storage.ts";

export const SIDEBAR_MIN_WIDTH = 200;
export const SIDEBAR_MAX_WIDTH = 420;
export const SIDEBAR_DEFAULT_WIDTH = 240;
export const SIDEBAR_WIDTH_KEY = "velmo:studio-sidebar-width";
export const SIDEBAR_COLLAPSED_KEY = "velmo:studio-sidebar-collapsed";

export const MIN_CHAT_WIDTH = 340;
export const MIN_PREVIEW_WIDTH = 480;
export const DEFAULT_CHAT_WIDTH = 420;
export const CHAT_WIDTH_KEY = "brimlos:tessaron:chatWidth";
export const PREVIEW_MAXIMIZED_KEY = "velmo:workspace-preview-maximized";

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

export function readStoredNumber(key: string): number | null {
  const stored = localStore.get(key)?.trim();
  const value = stored ? Number(stored) : Number.NaN;
  return Number.isFinite(value) ? value : null;
}
export const writeStoredValue = (key: string, value: string | number | boolean) => localStore.set(key, String(value));

/** Every panel gets its first size back, here and now. */
export function resetStoredLayout(): void {
  for (const key of [SIDEBAR_WIDTH_KEY, SIDEBAR_COLLAPSED_KEY, CHAT_WIDTH_KEY, PREVIEW_MAXIMIZED_KEY]) localStore.remove(key);
  window.dispatchEvent(new Event(LAYOUT_RESET_EVENT));
}
