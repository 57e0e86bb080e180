import { addToast } from "../ui/index.ts";

/** Whether the text is on the clipboard now. The caller says so to the person. */
export async function copyToClipboard(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    // Not offered to this page, or refused.
    return false;
  }
}

/** Copies, and tells the person so. */
export async function copyAndTell(text: string, done: string) {
  if (await copyToClipboard(text)) addToast({ title: done, variant: "success" });
  else addToast({ title: "Couldn’t copy", description: "Select the text and copy it yourself.", variant: "error" });
}

/** Tells that something is online, and where: to open, and to pass on. */
export function tellOnline(title: string, url: string | null) {
  const action = { label: "Copy link", onClick: () => void copyAndTell(url!, "Link copied") };
  addToast({ title, variant: "success", ...(url && { url, action }) });
}
