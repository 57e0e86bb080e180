/** Lets the agent into the page that a tab shows, by the person's word about its site. */

import { connectTo } from "../page-connection.ts";
import { type ChosenTab, isStillThere } from "./chosen-tab.ts";
import { framesOf, readIn } from "./page-frames.ts";
import type { SiteConsent } from "./site-consent.ts";

/** The address whose site the page belongs to: what a site writes itself, also into an empty window, is its own. Nothing for an empty tab. */
export async function addressOf({ id, tabs, page }: ChosenTab): Promise<string> {
  const url = tabs.state(id)?.url ?? "";
  if (url && url !== "about:blank" && !url.startsWith("blob:")) return url;
  const connection = await connectTo(page, "read");
  const [frame] = await framesOf(connection);
  const origin = frame ? await readIn<string>(connection, frame, "origin") : "null";
  return origin === "null" ? "" : origin;
}

/** Why the agent may not use the page; null when it may. */
export async function refusalOf(tab: ChosenTab, permit: SiteConsent["permitAgentSite"]): Promise<string | null> {
  const url = await addressOf(tab);
  const answer = url ? await permit(url) : { ok: true as const };
  if (!answer.ok) return answer.reason;
  // The person was asked about the page that was there.
  return isStillThere(tab) ? null : "The tab went to another page meanwhile, which you have not seen yet. Try again.";
}
