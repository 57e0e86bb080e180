import type { LiveSite } from "../../bridge/records.ts";
import { isSameSite } from "../site-address.ts";
import type { Staged } from "./staging-store.ts";

/** The address of another page of the same site; host and port stay, whatever the page's path looks like. */
export function samePageAt(site: string, page: string): string {
  const url = new URL(site);
  ({ pathname: url.pathname, search: url.search, hash: url.hash } = new URL(page));
  return url.href;
}

/** Whether a page of the server comes from its staging copy. */
export const showsCopy = (entry: Staged | null, { tunnel }: Pick<LiveSite, "tunnel">): boolean =>
  entry !== null && tunnel !== null && tunnel.remotePort === entry.port;

/** Where a link of a shown staging copy leads that names a page of its live site; null for any other. */
export function pageInCopy(entry: Staged | null, shown: Pick<LiveSite, "url" | "tunnel">, url: string): string | null {
  return entry?.siteUrl && showsCopy(entry, shown) && isSameSite(entry.siteUrl, url) ? samePageAt(shown.url, url) : null;
}
