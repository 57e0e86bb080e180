import { addToast } from "../ui/index.ts";

/** Copies the text. Returns false if that failed; the caller informs the person. */
export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    // The Clipboard API is missing or denied on this page.
    return false;
  }
}

/** Copies the text and shows a toast with the result. */
export async function copyWithToast(text: string, done: string) {
  if (await copyToClipboard(text)) addToast({ title: done, variant: "success" });
  else addToast({ title: "Couldn’t copy", description: "Select the text and copy it yourself.", variant: "error" });
}

/** Shows a toast that something was published, with its link and a button to copy the link. */
export function notifyPublished(title: string, url: string | null) {
  const action = { label: "Copy link", onClick: () => void copyWithToast(url!, "Link copied") };
  addToast({ title, variant: "success", ...(url && { url, action }) });
}
