import { DOWNLOAD_LINKS } from "../../common/download-links.ts";
import { isDesktop } from "./desktop.ts";
import { sessionAddress } from "./session/rpc-session.ts";

export const DOWNLOAD_LABELS = { mac: "Download for Mac", windows: "Download for Windows" } as const;
export type DesktopDownload = { platform: "mac" | "windows"; url: string; label: string };

const download = (platform: "mac" | "windows"): DesktopDownload => ({
  platform,
  url: DOWNLOAD_LINKS[platform],
  label: DOWNLOAD_LABELS[platform],
});

/** The installer that fits a browser, if one does. A tablet that calls itself a Mac is told by its touch screen. */
export function detectDesktopDownload(userAgent: string, touchPoints = 0): DesktopDownload | null {
  const agent = userAgent.toLowerCase();
  if (/android|iphone|ipad|ipod/.test(agent)) return null;
  if (/windows|win32|win64/.test(agent)) return download("windows");
  if (/mac os x|macintosh/.test(agent) && touchPoints <= 1) return download("mac");
  return null;
}

/** The installer for this browser; none with `skip`, which callers set inside the desktop application. */
export function detectBrowserDownload(skip: boolean): DesktopDownload | null {
  if (skip || typeof navigator === "undefined") return null;
  return detectDesktopDownload(navigator.userAgent, navigator.maxTouchPoints);
}

/** The origin of the product's public web site, for links that leave the application. */
export function getSiteOrigin(): string {
  const setting = (import.meta.env.VITE_SITE_ORIGIN ?? "").replace(/\/+$/, "");
  if (setting || !isDesktop()) return setting || window.location.origin;
  // Nobody outside the application can open its own address; its server has the site.
  return new URL(sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location)).origin.replace(/^ws/, "http");
}

/** A page of the public site. In the application it is the site's own, since a page there can't leave the studio's address. */
export const sitePage = (path: string) => (isDesktop() ? getSiteOrigin() : "") + path;
