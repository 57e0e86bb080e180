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
