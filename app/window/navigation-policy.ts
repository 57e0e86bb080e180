/** Where pages may go, as pure rules over addresses. A text that does not parse is never allowed anywhere. */

/** Sign-in providers whose pages may load in the home view; each entry stands for itself and its subdomains. */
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

/** Scheme, `//` and host with port. The standard origin is opaque for `velmo://app`, which must be comparable. */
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

/** Only the top frame is confined: what a frame inside the page is redirected to is that page's affair. */
export function isAllowedInAppRedirect(url: string, isMainFrame: boolean | undefined, appUrl: string): boolean {
  return isMainFrame === false || isAllowedInAppNavigation(url, appUrl);
}

export function isPopupInApp(url: string, appUrl: string): boolean {
  return url === "about:blank" || sameOrigin(url, appUrl);
}

export function isExternallyOpenable(url: unknown): url is string {
  const parsed = parse(url);
  return parsed !== null && (parsed.protocol === "http:" || parsed.protocol === "https:") && parsed.hostname !== "";
}

/** A letter that the studio begins, or an app that it shows, goes to the person's program for it. No other page may start one. */
export function isOwnLetter(url: string, pageUrl: string, uiUrl: string): boolean {
  return parse(url)?.protocol === "mailto:" && sameOrigin(pageUrl, uiUrl);
}

export function isUiOrigin(url: string, uiUrl: string): boolean {
  return sameOrigin(url, uiUrl);
}

/** A top-level page of the application that a proxy answered because the server behind it did not. */
export function isGatewayFailure(url: string, status: number, appUrl: string): boolean {
  return sameOrigin(url, appUrl) && GATEWAY_FAILURE_CODES.has(status);
}

type Frame = { url: string };
type Message = { sender: unknown; senderFrame?: Frame | null };
type View = { webContents: { mainFrame: Frame } };

/** Whether a bridge message comes from the studio itself. Provider pages in the same view have the bridge script too. */
export function isStudioSender(message: Message, view: View | null | undefined, uiUrl: string): boolean {
  if (!view || message.sender !== view.webContents || !message.senderFrame) return false;
  const top = view.webContents.mainFrame;
  return message.senderFrame === top && isUiOrigin(top.url, uiUrl);
}
