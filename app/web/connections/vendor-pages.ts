import { openPendingPopup, POPUP_BLOCKED_MESSAGE } from "../foundation/popup.ts";
import { addToast } from "../ui/index.ts";

/**
 * Opens a page of an outside service in a window of its own; call it in the click itself. The person hears when that fails.
 * What they do on that page comes back through their connected accounts.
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
