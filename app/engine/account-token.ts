import type { BaseWindow, WebContents } from "electron";

const MAX_POLLS = 20;
const BETWEEN_LOOKS = 150;
const READ_PAGE_TOKEN = `(() => { try { return localStorage.getItem("authToken"); } catch { return null; } })()`;

type Collaborators = {
  /** Returns the session token that the application itself stores. */
  kept: () => string | null;
  homePage: (window: BaseWindow) => WebContents | undefined;
  isStudio: (url: string) => boolean;
  /** Called with the account name after each change of the token, or with null after a sign-out. */
  identify: (account: string | null) => void;
};

/** Returns the account name: the part of the token before the first colon. */
const accountFromToken = (token: string | null) => /^([^\s:]+):\S+$/.exec(token ?? "")?.[1] ?? null;

/**
 * Reads the session token of the person who is signed in: the token that the application stores, otherwise the `localStorage` token of an
 * older studio page. While the window shows no studio page, the last known token is returned, so that an outage signs nobody out.
 */
export function createTokenReader({ kept, homePage, isStudio, identify }: Collaborators) {
  let lastGoodToken: string | null = null;

  function note(token: string | null) {
    if (token !== lastGoodToken) identify(accountFromToken(token));
    lastGoodToken = token;
    return token;
  }

  async function readAuthToken(window: BaseWindow | null): Promise<string | null> {
    const token = kept();
    if (token) return note(token);
    const page = window && !window.isDestroyed() ? homePage(window) : undefined;
    if (!page || page.isDestroyed()) return null;
    try {
      for (let look = 0; look < MAX_POLLS && !isStudio(page.getURL()); look++) {
        await new Promise((resolve) => setTimeout(resolve, BETWEEN_LOOKS));
        if (page.isDestroyed()) return null;
      }
      if (!isStudio(page.getURL())) return lastGoodToken;
      const found = await page.executeJavaScript(READ_PAGE_TOKEN);
      // The person may have signed in while the page was being read.
      return note(kept() ?? (typeof found === "string" && found ? found : null));
    } catch {
      return lastGoodToken;
    }
  }

  return {
    readAuthToken,
    /** Discards the last known token after a sign-out. */
    forget: () => void note(null),
  };
}
