/** Which URLs the side panel's browser may load, and how address bar input becomes a URL. */
import { servesThisComputer } from "../common/loopback.ts";
import { PRODUCTION_SERVER } from "../flavor.ts";

const SEARCH_URL = "https://www.google.com/search?q=";
const productHost = new URL(PRODUCTION_SERVER).hostname;
const VELMO_APP_HOSTS = new Set([productHost, `www.${productHost}`, `app.${productHost}`]);
/** Matches localhost, an IP address or a domain name, with an optional port and path. */
const HOST_LIKE = /^(localhost|\[[\da-f:]+\]|\d{1,3}(\.\d{1,3}){3}|([a-z\d-]+\.)+[a-z]{2,})(:\d{1,5})?([/?#].*)?$/i;

/**
 * Hosts of the Velmo web application, where the person is signed in. Tabs may not open them. A trailing dot in the host name is ignored.
 */
export const isVelmoAppHost = (hostname: string) => VELMO_APP_HOSTS.has(hostname.replace(/\.$/, ""));

export function isBrowsableUrl(url: unknown): url is string {
  if (url === "about:blank") return true;
  if (typeof url !== "string" || !URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  return (protocol === "http:" || protocol === "https:") && !isVelmoAppHost(hostname);
}

/** Returns the URL for address bar input, which may be a search. Returns null if this browser may not open it. */
export function toBrowserUrl(input: unknown): string | null {
  const text = typeof input === "string" ? input.trim() : "";
  if (!text) return null;
  const allowed = (url: string) => (isBrowsableUrl(url) ? new URL(url).href : null);
  const isHostAndPort = /^[^\s/:]+:\d+($|[/?#])/.test(text);
  // Text such as "site:example.com tea" is a search, not a URL scheme.
  if (/^[a-z][a-z\d+.-]*:(\/\/|\S*$)/i.test(text) && !isHostAndPort) return allowed(text);
  if (/\s/.test(text) || !HOST_LIKE.test(text)) return SEARCH_URL + encodeURIComponent(text);
  // Local development servers rarely support HTTPS.
  const scheme = URL.canParse(`http://${text}`) && servesThisComputer(new URL(`http://${text}`).hostname) ? "http" : "https";
  return allowed(`${scheme}://${text}`);
}

/** Returns the URL if address bar input is a page of the Velmo web application, otherwise null. */
export function toVelmoAppUrl(input: unknown): string | null {
  const text = typeof input === "string" ? input.trim() : "";
  const full = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`;
  if (!URL.canParse(full)) return null;
  const { protocol, username, hostname, href } = new URL(full);
  // With "https://" in front, "mailto:me@velmo.example" is a URL with a user name.
  return /^https?:$/.test(protocol) && !username && isVelmoAppHost(hostname) ? href : null;
}

/** Whether this computer serves a URL. */
export const isOnThisComputer = (url: string) => URL.canParse(url) && servesThisComputer(new URL(url).hostname);

/** Removes the user name and password from a URL before it is shown or stored. */
export function withoutSignIn(address: string): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  if (!url.username && !url.password) return address;
  url.username = "";
  url.password = "";
  return url.href;
}

/** Removes the Electron and application tokens: some login pages reject embedded browsers. */
export const browserUserAgent = (userAgent: string, appName: string) =>
  userAgent
    .split(" ")
    .filter((token) => !["electron", appName.toLowerCase()].includes(token.split("/")[0]!.toLowerCase()))
    .join(" ");
