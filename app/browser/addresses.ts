/** Which URLs the side panel's browser may load, and how address bar input becomes a URL. */
import { lookup } from "node:dns/promises";
import { BlockList, isIP, isIPv6 } from "node:net";
import { networkInterfaces } from "node:os";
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

/** Removes the brackets of an IPv6 address, and the trailing dot of a domain. */
const plainHost = (hostname: string) => hostname.replace(/^\[|\]$|\.$/g, "");

const typeOfAddress = (address: string) => (isIPv6(address) ? "ipv6" : "ipv4");

/** Whether an IP address is a loopback address, or an address of this computer in its networks. */
function isOwnAddress(address: string): boolean {
  const own = new BlockList();
  for (const each of Object.values(networkInterfaces()).flatMap((all) => all ?? []))
    own.addAddress(each.address, typeOfAddress(each.address));
  return servesThisComputer(address) || own.check(address, typeOfAddress(address));
}

/** Domains that lead to this computer, such as its own name, or "myapp.test" in the hosts file. `resolveDomain` adds them. */
const localDomains = new Set<string>();

/** Whether a URL's `hostname` leads to this computer, as far as known without a DNS query. */
export function isLocalHost(hostname: string): boolean {
  const host = plainHost(hostname);
  return servesThisComputer(hostname) || (isIP(host) ? isOwnAddress(host) : localDomains.has(host));
}
/** Whether this computer serves a URL, as far as known without a DNS query. */
export const isOnThisComputer = (url: string) => URL.canParse(url) && isLocalHost(new URL(url).hostname);

/** How long, in ms, a page waits for a DNS server. Names of this computer need none. A later answer counts for the next page. */
const LOOKUP_MS = 2_000;
/** The lookups that have no answer yet. Each promise also resolves after `LOOKUP_MS`. */
const lookups = new Map<string, Promise<unknown>>();

/**
 * Finds out for `isOnThisComputer` whether a URL's domain leads to this computer. Call before a page is opened, but after the person has
 * allowed its site: the DNS query could already send data out.
 */
export async function resolveDomain(url: string) {
  const domain = plainHost(new URL(url).hostname);
  if (isIP(domain) || servesThisComputer(domain)) return;
  async function resolve() {
    const found = await lookup(domain, { all: true }).catch(() => null);
    if (found?.some(({ address }) => isOwnAddress(address))) localDomains.add(domain);
    else if (found) localDomains.delete(domain);
    lookups.delete(domain);
  }
  if (!lookups.has(domain)) {
    const isLate = new Promise((late) => setTimeout(late, LOOKUP_MS).unref());
    lookups.set(domain, Promise.race([resolve(), isLate]));
  }
  await lookups.get(domain);
}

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
