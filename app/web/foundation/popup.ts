export const POPUP_BLOCKED_MESSAGE = "Pop-up blocked. Please allow pop-ups and try again.";

type PopupOptions = {
  /** Window name. Opening a second popup with the same name replaces the first. */
  name?: string;
  /** Open a small popup window on devices with a mouse. Touch devices always get a tab. */
  desktopPopup?: boolean;
};

/**
 * Opens a blank popup. Returns null if the browser blocked it. Must be called in the click handler before any `await`, or popup blockers
 * block it.
 */
export function openPopupWindow({ name = "_blank", desktopPopup = false }: PopupOptions = {}): Window | null {
  const small = desktopPopup && !window.matchMedia("(pointer: coarse)").matches;
  return window.open("about:blank", name, small ? "popup,width=520,height=680" : "");
}

/** Shows "Signing in…" in a blank popup until the provider's page loads. */
export function writeSigningInPage(popup: Window): void {
  try {
    const { document } = popup;
    document.title = "Signing in…";
    document.body.textContent = "Signing in…";
    document.body.style.cssText = "font: 14px system-ui, sans-serif; margin: 32px; color-scheme: light dark;";
  } catch {
    // The popup has already navigated to another origin.
  }
}

/**
 * Opens a popup during the click, then loads the URL that `resolveUrl` returns. Resolves with "blocked" if the browser blocked the popup,
 * and with "noop" if there was no URL.
 */
export async function openPendingPopup(
  resolveUrl: () => Promise<string | null | undefined>,
): Promise<"blocked" | "noop" | "opened"> {
  const popup = openPopupWindow();
  if (!popup) return "blocked";
  writeSigningInPage(popup);
  try {
    const url = await resolveUrl();
    if (!url) {
      popup.close();
      return "noop";
    }
    popup.location.replace(url);
    return "opened";
  } catch (error) {
    popup.close();
    throw error;
  }
}
