/** Keeps the agent from leading a page away, or emptying it, in which the person is writing. */
import type { NetworkEntry } from "../page-logs.ts";
import { writtenIn } from "../typed-words.ts";
import type { ChosenTab } from "./chosen-tab.ts";
import { siteOf } from "./site-policy.ts";

export const KEPT_FOR_WORDS =
  "The user has written something on this page that would be lost. Open your own tab with tabs_create, or ask them.";

const ownerOf = (url: string) => siteOf(url)?.split(".").slice(-2).join(".");

/** Whether words of the person's go with the page, or with one frame of it. What a press sent since is not lost. */
export async function holdsWords(
  { page, tabs, id }: Pick<ChosenTab, "page" | "tabs" | "id">,
  frame: readonly number[] = [],
): Promise<boolean> {
  const written = await writtenIn(page, frame);
  if (!written) return false;
  const { typed, pressed } = written;
  const isSent = ({ method, type, time, url, status = 0 }: NetworkEntry) =>
    type === "xhr" &&
    time >= pressed &&
    /^(?:POST|PUT|PATCH)$/.test(method) &&
    status >= 200 &&
    status < 300 &&
    // Many pages tell others of every press.
    ownerOf(url) === ownerOf(page.getURL());
  return !(pressed >= typed && tabs.inspect(id)?.network.some(isSent));
}
