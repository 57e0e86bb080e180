/** Rules for which URLs pages may open. A text that isn't a valid URL is never allowed. */

/** Domains of sign-in providers whose pages may load in the home view, including subdomains. */
const OAUTH_HOST_SUFFIXES = [
  "google.com",
  "googleapis.com",
  "accounts.google.com",
  "github.com",
  "notion.so",
  "notion.com",
  "slack.com",
  "stripe.com",
  "razorpay.com",
];
const GATEWAY_FAILURE_CODES = new Set([502, 503, 504, 520, 521, 522, 523, 524, 530]);

function parse(url: unknown): URL | null {
  return typeof url === "string" && URL.canParse(url) ? new URL(url) : null;
}

/** Returns scheme and host with port. `URL.origin` is "null" for `velmo://app` and can't be compared. */
export function originOf(url: string | URL): string | null {
  const parsed = url instanceof URL ? url : parse(url);
  return parsed && `${parsed.protocol}//${parsed.host}`;
}

function sameOrigin(url: string, other: string): boolean {
  const origin = originOf(url);
  return origin !== null && origin === originOf(other);
}

export function isAllowedInAppNavigation(url: string, appUrl: string): boolean {
  const parsed = parse(url);
  if (!parsed) return false;
  if (sameOrigin(url, appUrl) || parsed.protocol === "about:" || parsed.protocol === "blob:") return true;
  return OAUTH_HOST_SUFFIXES.some((host) => parsed.hostname === host || parsed.hostname.endsWith(`.${host}`));
}

/** Only the top frame is restricted. Redirects of frames inside the page are allowed. */
export function isAllowedInAppRedirect(url: string, isMainFrame: boolean | undefined, appUrl: string): boolean {
  return isMainFrame === false || isAllowedInAppNavigation(url, appUrl);
}

export function isPopupInApp(url: string, appUrl: string): boolean {
  return url === "about:blank" || sameOrigin(url, appUrl);
}

/** Pages of the studio that other pages of the server link to. */
const LINKED_STUDIO_PAGES = /^\/(login|signup|profile|startups\/(apply|dashboard|signin|signup))$/;
/** Returns the URL under which the studio's window shows a page that another page of the server links to. Null for other pages. */
export function studioPageOf(url: string, { uiUrl, appUrl }: { uiUrl: string; appUrl: string }): string | null {
  const parsed = parse(url);
  if (!parsed || !sameOrigin(url, appUrl) || !LINKED_STUDIO_PAGES.test(parsed.pathname)) return null;
  return new URL(parsed.pathname + parsed.search + parsed.hash, uiUrl).href;
}

/** Whether a URL is the server's home page. In a browser, this is the download page. */
export const isServerHome = (url: string, appUrl: string): boolean => sameOrigin(url, appUrl) && parse(url)?.pathname === "/";

export function isExternallyOpenable(url: unknown): url is string {
  const parsed = parse(url);
  return parsed !== null && (parsed.protocol === "http:" || parsed.protocol === "https:") && parsed.hostname !== "";
}

/** Whether a URL is a `mailto:` link on a page of the application, which may open the person's mail program. Other pages may not do that. */
export function isAppMailLink(url: string, pageUrl: string, appUrl: string): boolean {
  return parse(url)?.protocol === "mailto:" && sameOrigin(pageUrl, appUrl);
}

export function isUiOrigin(url: string, uiUrl: string): boolean {
  return sameOrigin(url, uiUrl);
}

/** Whether a proxy returned an error for a page of the application, because the server behind it didn't respond. */
export function isGatewayFailure(url: string, status: number, appUrl: string): boolean {
  return sameOrigin(url, appUrl) && GATEWAY_FAILURE_CODES.has(status);
}

type Frame = { url: string };
type Message = { sender: unknown; senderFrame?: Frame | null };
type View = { webContents: { mainFrame: Frame } };

/** Whether a message comes from the studio itself. Sign-in pages in the same view have the preload script, too. */
export function isStudioSender(message: Message, view: View | null | undefined, uiUrl: string): boolean {
  if (!view || message.sender !== view.webContents || !message.senderFrame) return false;
  const top = view.webContents.mainFrame;
  return message.senderFrame === top && isUiOrigin(top.url, uiUrl);
}
