/** Access to the desktop shell's bridge. In a browser, all functions return the values for a web page. */

import { useEffect, useState } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { isRecord } from "../../common/is-record.ts";

type Bridge = Partial<VelmoDesktop>;

/** Returns the shell's bridge object, or null in a browser. An older shell may lack members. */
export function getDesktopBridge(): Bridge | null {
  const bridge = typeof window === "undefined" ? null : window.velmoDesktop;
  return isRecord(bridge) ? bridge : null;
}

export const isDesktop = () => getDesktopBridge() !== null;
/** The window has no title bar of its own: the page leaves space for the window buttons and provides the area to drag the window. */
export const hasInsetChrome = () => getDesktopBridge()?.chrome === "inset";
export const isMacDesktop = () => getDesktopBridge()?.platform === "darwin";
export const isAgentSurface = () => getDesktopBridge()?.surface === "agent";
export const isAgentSurfacePath = (path: string) => path === "/agent" || path.startsWith("/agents") || isAgentSurface();

export const bringDesktopWindowForward = () => getDesktopBridge()?.bringForward?.();

/** Opens a page of the studio in a new window of the desktop application, or in a new browser tab. */
export function openWindow(path: string) {
  const open = getDesktopBridge()?.openWindow;
  if (open) open(path);
  else window.open(window.location.origin + path, "_blank", "noopener,noreferrer");
}

/** Returns whether the page must leave space for the macOS window buttons. They are hidden in full screen. */
export function useTrafficLightInset(): boolean {
  const [fullscreen, setFullscreen] = useState(false);
  useEffect(() => getDesktopBridge()?.onFullscreenChange?.(setFullscreen), []);
  return hasInsetChrome() && isMacDesktop() && !fullscreen;
}

/** Returns whether this page runs in a frame of the desktop studio. Such pages belong to the application. */
export function isInsideDesktopFrame(): boolean {
  try {
    return window.parent !== window && isRecord(window.parent.velmoDesktop);
  } catch {
    return false;
  }
}

/** On a public web host, the studio isn't available: every path except the legal pages shows the download page. */
export function showsDownloadPage(path: string): boolean {
  if (typeof window === "undefined" || isDesktop() || isInsideDesktopFrame()) return false;
  if (["localhost", "127.0.0.1"].includes(window.location.hostname)) return false;
  return path !== "/privacy" && path !== "/terms";
}
