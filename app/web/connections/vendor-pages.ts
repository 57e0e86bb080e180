import { openPendingPopup, POPUP_BLOCKED_MESSAGE } from "../foundation/popup.ts";
import { addToast } from "../ui/index.ts";

/**
 * Opens a page of an external service in a popup and shows a toast if that fails. Must be called directly in the click handler, or the
 * popup is blocked. The result arrives through the subscription to connected accounts.
 */
export async function openVendorPage(
  page: () => PromiseLike<{ url: string }>,
  failure: { title: string; log: string },
): Promise<"opened" | "blocked" | "noop" | "failed"> {
  try {
    const answer = await openPendingPopup(async () => (await page()).url);
    if (answer === "blocked") addToast({ title: POPUP_BLOCKED_MESSAGE, variant: "error" });
    return answer;
  } catch (error) {
    console.error(failure.log, error);
    addToast({ title: failure.title, variant: "error" });
    return "failed";
  }
}
