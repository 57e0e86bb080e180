/** Checks whether the agent may use the page that a tab shows. */

import { connectTo } from "../page-connection.ts";
import { type ChosenTab, isStillThere } from "./chosen-tab.ts";
import { framesOf, readIn } from "./page-frames.ts";
import type { SiteConsent } from "./site-consent.ts";

/**
 * URL or origin that decides which site a page belongs to. about:blank and `blob:` pages belong to the site that created them. Empty for an
 * empty tab.
 */
export async function pageSiteUrl({ id, tabs, page }: ChosenTab): Promise<string> {
  const url = tabs.state(id)?.url ?? "";
  if (url && url !== "about:blank" && !url.startsWith("blob:")) return url;
  const connection = await connectTo(page, "read");
  const [frame] = await framesOf(connection);
  const origin = frame ? await readIn<string>(connection, frame, "origin") : "null";
  return origin === "null" ? "" : origin;
}

/** Returns why the agent may not use the page, or null if it may. */
export async function refusalOf(tab: ChosenTab, permit: SiteConsent["permitAgentSite"]): Promise<string | null> {
  const url = await pageSiteUrl(tab);
  const answer = url ? await permit(url) : { ok: true as const };
  if (!answer.ok) return answer.reason;
  // The person allowed the site of the previous page, not of a page loaded while the prompt was open.
  return isStillThere(tab) ? null : "The tab went to another page meanwhile, which you have not seen yet. Try again.";
}
