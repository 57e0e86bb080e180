export const POPUP_BLOCKED_MESSAGE = "Pop-up blocked. Please allow pop-ups and try again.";

type PopupOptions = {
  /** The window's name; a second popup of the same name takes its place. */
  name?: string;
  /** A small window of its own where there is a mouse; a tab elsewhere. */
  desktopPopup?: boolean;
};

/** Opens a blank window, or gives null when the browser refuses. Call it in the click itself, before any `await`. */
export function openPopupWindow({ name = "_blank", desktopPopup = false }: PopupOptions = {}): Window | null {
  const small = desktopPopup && !window.matchMedia("(pointer: coarse)").matches;
  return window.open("about:blank", name, small ? "popup,width=520,height=680" : "");
}

/** Says in a fresh popup what it is for, until the provider's page is there. */
export function writeSigningInPage(popup: Window): void {
  try {
    const { document } = popup;
    document.title = "Signing in…";
    document.body.textContent = "Signing in…";
    document.body.style.cssText = "font: 14px system-ui, sans-serif; margin: 32px; color-scheme: light dark;";
  } catch {
    // It has left the blank page already.
  }
}

/**
 * Opens a popup in the click and sends it to an address that has yet to be asked for. "blocked" when the browser
 * refused, "noop" when there was no address after all.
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
