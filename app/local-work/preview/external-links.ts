import type { BaseWindow, WebContents } from "electron";
import { mayOpenWindow } from "../../browser/user-activation.ts";
import { isExternallyOpenable } from "../../window/navigation-policy.ts";

const BETWEEN_TWO = 500;
const BETWEEN_THE_SAME = 3_000;

type Collaborators = {
  /** Opens the URL beside the previewed page, in its window. */
  open: (window: BaseWindow, url: string) => void;
  /** Whether a page may open a URL, which may contain data. Asks the person if its host is new, or if they click again after a refusal. */
  mayOpen: (page: WebContents, url: string, isClicked: boolean) => Promise<boolean>;
  now?: () => number;
};

/**
 * Opens external links of a previewed page. The page may be hostile, so only web URLs pass, and one click opens only one of them, though it
 * may arrive both as a navigation and as a popup. Without a click, each document may open one link.
 */
export function createLinksOut({ open, mayOpen, now = Date.now }: Collaborators) {
  const lastExternalOpen = new WeakMap<WebContents, { url: string; at: number }>();
  const hasLedAway = new WeakSet<WebContents>();
  return function openFromPreview(window: BaseWindow, page: WebContents, url: string) {
    if (!isExternallyOpenable(url)) return;
    const at = now();
    const last = lastExternalOpen.get(page);
    if (last && at - last.at < (last.url === url ? BETWEEN_THE_SAME : BETWEEN_TWO)) return;
    const isClicked = mayOpenWindow(page);
    if (!isClicked) {
      if (hasLedAway.has(page)) return;
      hasLedAway.add(page);
      page.once("did-navigate", () => hasLedAway.delete(page));
    }
    lastExternalOpen.set(page, { url, at });
    void mayOpen(page, url, isClicked).then((isAllowed) => isAllowed && open(window, url));
  };
}
