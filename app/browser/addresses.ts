/** What the side panel's browser may load, and what the text of its address bar means. */
import { servesThisComputer } from "../common/loopback.ts";
import { PRODUCTION_SERVER } from "../flavor.ts";

const SEARCH_URL = "https://www.google.com/search?q=";
const productHost = new URL(PRODUCTION_SERVER).hostname;
const VELMO_APP_HOSTS = new Set([productHost, `www.${productHost}`, `app.${productHost}`]);
/** localhost, an address of numbers or a name with dots; a port, a path. */
const HOST_LIKE = /^(localhost|\[[\da-f:]+\]|\d{1,3}(\.\d{1,3}){3}|([a-z\d-]+\.)+[a-z]{2,})(:\d{1,5})?([/?#].*)?$/i;

/** Where the person is signed in to the product: no tab may show them, however the name is written. */
export const isVelmoAppHost = (hostname: string) => VELMO_APP_HOSTS.has(hostname.replace(/\.$/, ""));
export const isSignedInVelmoAppUrl = (url: string) => URL.canParse(url) && isVelmoAppHost(new URL(url).hostname);

export function isBrowsableUrl(url: unknown): url is string {
  if (url === "about:blank") return true;
  if (typeof url !== "string" || !URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  return (protocol === "http:" || protocol === "https:") && !isVelmoAppHost(hostname);
}

/** The address for what was typed, which may be a search; null for what this browser doesn't open. */
export function toBrowserUrl(input: unknown): string | null {
  const text = typeof input === "string" ? input.trim() : "";
  if (!text) return null;
  const allowed = (url: string) => (isBrowsableUrl(url) ? new URL(url).href : null);
  const isHostAndPort = /^[^\s/:]+:\d+($|[/?#])/.test(text);
  // People also search for "site:example.com tea".
  if (/^[a-z][a-z\d+.-]*:(\/\/|\S*$)/i.test(text) && !isHostAndPort) return allowed(text);
  if (/\s/.test(text) || !HOST_LIKE.test(text)) return SEARCH_URL + encodeURIComponent(text);
  // Developers' servers hardly ever speak https.
  const scheme = URL.canParse(`http://${text}`) && servesThisComputer(new URL(`http://${text}`).hostname) ? "http" : "https";
  return allowed(`${scheme}://${text}`);
}

/** As it is shown and kept: a password that somebody signs in with may stand in an address. */
export function withoutSignIn(address: string): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  if (!url.username && !url.password) return address;
  url.username = "";
  url.password = "";
  return url.href;
}

/** Some sign-in pages refuse a browser that names the application around it. */
export const browserUserAgent = (userAgent: string, appName: string) =>
  userAgent
    .split(" ")
    .filter((token) => !["electron", appName.toLowerCase()].includes(token.split("/")[0]!.toLowerCase()))
    .join(" ");
