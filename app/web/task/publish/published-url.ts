import type { PublishedSite } from "../../../bridge/records.ts";
import { withApp } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

/** Returns whether the site's workspace or its app was deleted. */
export function isGone(error: unknown): boolean {
  const { code } = error as { code?: unknown };
  return code === "WORKSPACE_NOT_FOUND" || code === "BRIMLO_NOT_FOUND";
}

/**
 * Current URL of a folder's site, which may have been moved or unpublished in its workspace. Returns null if the site is gone, and the last
 * known URL if the server can't be reached.
 */
export async function publishedUrl(api: AccountStub, site: PublishedSite): Promise<string | null> {
  try {
    const { published } = await withApp(api, site, async (app) => app.getSite());
    return published?.url ?? null;
  } catch (error) {
    return isGone(error) ? null : site.url;
  }
}
