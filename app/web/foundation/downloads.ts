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

/** Returns the installer for a user agent, or null. An iPad reports itself as a Mac, so its touch screen is checked. */
export function detectDesktopDownload(userAgent: string, touchPoints = 0): DesktopDownload | null {
  const agent = userAgent.toLowerCase();
  if (/android|iphone|ipad|ipod/.test(agent)) return null;
  if (/windows|win32|win64/.test(agent)) return download("windows");
  if (/mac os x|macintosh/.test(agent) && touchPoints <= 1) return download("mac");
  return null;
}

/** Returns the installer for this browser. Returns null with `skip`, which callers set inside the desktop application. */
export function detectBrowserDownload(skip: boolean): DesktopDownload | null {
  if (skip || typeof navigator === "undefined") return null;
  return detectDesktopDownload(navigator.userAgent, navigator.maxTouchPoints);
}

/** Returns the origin of the product's public website, for links that leave the application. */
export function getSiteOrigin(): string {
  const setting = (import.meta.env.VITE_SITE_ORIGIN ?? "").replace(/\/+$/, "");
  if (setting || !isDesktop()) return setting || window.location.origin;
  // The desktop application's own origin can't be opened in a browser, so use the server's, which also hosts the website.
  return new URL(sessionAddress(import.meta.env.VITE_SERVER_HOST ?? "", window.location)).origin.replace(/^ws/, "http");
}

/** Returns the URL of a page of the public website. In a browser it is a relative path. */
export const sitePage = (path: string) => (isDesktop() ? getSiteOrigin() : "") + path;
