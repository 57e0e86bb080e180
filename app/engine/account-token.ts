import type { BaseWindow, WebContents } from "electron";

const LOOKS = 20;
const BETWEEN_LOOKS = 150;
const READ_PAGE_TOKEN = `(() => { try { return localStorage.getItem("authToken"); } catch { return null; } })()`;

type Collaborators = {
  /** The token that the shell itself keeps. */
  kept: () => string | null;
  homePage: (window: BaseWindow) => WebContents | undefined;
  isStudio: (url: string) => boolean;
  /** Told the account whenever a token was read. */
  identify: (account: string | null) => void;
};

/** The account of a token: what stands before its first colon. */
const accountFromToken = (token: string | null) => /^([^\s:]+):\S+$/.exec(token ?? "")?.[1] ?? null;

/**
 * Reads the session token of the person who is signed in: the shell's own, else the one that an older studio keeps in its
 * page. While a window shows no studio page, the last reading stands, so that an outage signs nobody out.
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
      for (let look = 0; look < LOOKS && !isStudio(page.getURL()); look++) {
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
    /** The person signed out: no earlier reading stands in for them any more. */
    forget: () => void note(null),
  };
}
