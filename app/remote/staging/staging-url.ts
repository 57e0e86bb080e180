import type { RemotePreviewState } from "../../bridge/records.ts";
import { isSameSite } from "../site-address.ts";
import type { Staged } from "./staging-store.ts";

/** Returns the URL of a page's path on another host. Host and port always come from `site`, even if the path begins with "//". */
export function samePageAt(site: string, page: string): string {
  const url = new URL(site);
  ({ pathname: url.pathname, search: url.search, hash: url.hash } = new URL(page));
  return url.href;
}

/** Whether a page is served by the staging copy. */
export const showsCopy = (entry: Staged | null, { tunnel }: Pick<RemotePreviewState, "tunnel">): boolean =>
  entry !== null && tunnel !== null && tunnel.remotePort === entry.port;

/** Converts a link to the live site into the copy's URL while the copy is shown. The copy has no HTTPS. Null for other links. */
export function pageInCopy(entry: Staged | null, shown: Pick<RemotePreviewState, "url" | "tunnel">, url: string): string | null {
  if (!entry || !showsCopy(entry, shown)) return null;
  const isCopyOverHttps = url.startsWith("https:") && isSameSite(shown.url, url);
  return isCopyOverHttps || (entry.siteUrl && isSameSite(entry.siteUrl, url)) ? samePageAt(shown.url, url) : null;
}
