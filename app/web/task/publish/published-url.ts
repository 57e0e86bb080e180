import type { PublishedSite } from "../../../bridge/records.ts";
import { withApp } from "../../foundation/open-workspace.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";

/** Whether the site's workspace or its app was deleted. */
export function isGone(error: unknown): boolean {
  const { code } = error as { code?: unknown };
  return code === "WORKSPACE_NOT_FOUND" || code === "BRIMLO_NOT_FOUND";
}

/** Where visitors find a folder's site now: in its workspace it may have been moved or taken down. Where nobody can say, as it was last. */
export async function publishedUrl(api: AccountStub, site: PublishedSite): Promise<string | null> {
  try {
    const { published } = await withApp(api, site, async (app) => app.getSite());
    return published?.url ?? null;
  } catch (error) {
    return isGone(error) ? null : site.url;
  }
}
