/** The studio's one look at the shell around it. Outside the desktop application every answer is the browser's. */

import { useEffect, useState } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import { isRecord } from "../../common/is-record.ts";

type Bridge = Partial<VelmoDesktop>;

/** The shell's bridge object, or null in a browser. An older shell may lack members. */
export function getDesktopBridge(): Bridge | null {
  const bridge = typeof window === "undefined" ? null : window.velmoDesktop;
  return isRecord(bridge) ? bridge : null;
}

export const isDesktop = () => getDesktopBridge() !== null;
/** The window draws no title bar: the page sits under the window's buttons and moves the window itself. */
export const hasInsetChrome = () => getDesktopBridge()?.chrome === "inset";
export const isMacDesktop = () => getDesktopBridge()?.platform === "darwin";
export const isAgentSurface = () => getDesktopBridge()?.surface === "agent";
export const isAgentSurfacePath = (path: string) => path === "/agent" || path.startsWith("/agents") || isAgentSurface();

export const bringDesktopWindowForward = () => getDesktopBridge()?.bringForward?.();

/** A page of the studio in a window of its own; in a browser, in a tab. */
export function openWindow(path: string) {
  const open = getDesktopBridge()?.openWindow;
  if (open) open(path);
  else window.open(window.location.origin + path, "_blank", "noopener,noreferrer");
}

/** Whether room is needed for a Mac's window buttons: not in full screen, where they are away. */
export function useTrafficLightInset(): boolean {
  const [fullscreen, setFullscreen] = useState(false);
  useEffect(() => getDesktopBridge()?.onFullscreenChange?.(setFullscreen), []);
  return hasInsetChrome() && isMacDesktop() && !fullscreen;
}

/** A page that the desktop studio shows in a frame belongs to the application. */
export function isInsideDesktopFrame(): boolean {
  try {
    return window.parent !== window && isRecord(window.parent.velmoDesktop);
  } catch {
    return false;
  }
}

/** On a public web host the studio itself is not offered: everything but the legal pages is the download page. */
export function showsDownloadPage(path: string): boolean {
  if (typeof window === "undefined" || isDesktop() || isInsideDesktopFrame()) return false;
  if (["localhost", "127.0.0.1"].includes(window.location.hostname)) return false;
  return path !== "/privacy" && path !== "/terms";
}
