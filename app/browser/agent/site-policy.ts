/** Decides from a URL whether the agent may use it, must ask, or is blocked. */
import { servesThisComputer } from "../../common/loopback.ts";
import { isVelmoAppHost } from "../addresses.ts";

export type Access = "allowed" | "ask" | "blocked";

/** Returns the host of a web URL without "www.", or null for other URLs. */
export function siteOf(url: string): string | null {
  if (!URL.canParse(url)) return null;
  const { protocol, hostname } = new URL(url);
  return protocol === "http:" || protocol === "https:" ? hostname.replace(/\.$/, "").replace(/^www\./, "") : null;
}
const portOf = (url: string) => {
  const { port, protocol } = new URL(url);
  return port || (protocol === "https:" ? "443" : "80");
};

type Policy = {
  /** URL of Velmo's server, where the person is signed in. */
  appUrl: string;
  allowed?: ReadonlySet<string>;
};

export function agentAccess(url: string, { appUrl, allowed = new Set() }: Policy): Access {
  const site = siteOf(url);
  if (site === null) return url === "about:blank" ? "allowed" : "blocked";
  if (isVelmoAppHost(new URL(url).hostname) || isVelmoAppHost(site)) return "blocked";
  const app = siteOf(appUrl);
  // A local server is blocked by its port, a remote one with all subdomains.
  if (app !== null && servesThisComputer(app)) {
    if (servesThisComputer(site) && portOf(url) === portOf(appUrl)) return "blocked";
  } else if (app !== null && (site === app || site.endsWith(`.${app}`))) return "blocked";
  return servesThisComputer(site) || allowed.has(site) ? "allowed" : "ask";
}

/** The error for a blocked URL. It tells the agent how else the page can be shown to the person. */
export function describeBlocked(url: string, { appUrl, servers }: { appUrl: string; servers: readonly string[] }): string {
  const site = siteOf(url);
  if (site === null) return "Velmo Code may only use web pages (http and https).";
  const app = siteOf(appUrl);
  const where =
    site === app
      ? `${site} is the Velmo app, where the user is signed in, so the browser tools may not use it. It is never yours to read.`
      : `${site} is under Velmo's own domain${app ? ` (${app})` : ""}, which the browser tools may not read.`;
  const hosts = servers.filter(Boolean).slice(0, 5);
  const how = hosts.length
    ? `If the user wants to see this page and it is a website of a server you work on over SSH, show it NOW with velmo_remote_preview (host: ${hosts.map((host) => JSON.stringify(host)).join(" or ")}, url: ${JSON.stringify(url)}). The user is asked once to confirm the address. Do not tell the user to open it in their own browser instead: that call is how you show it.`
    : "If this is a website of a server you work on over SSH, connect to the server first (velmo_remote_connect), then show the page with velmo_remote_preview (host, url). Do not tell the user to open it in their own browser instead.";
  return `${where} ${how}`;
}

/** Prefix of hosts that only previewed pages may connect to. The agent may not use these sites: the person may be signed in there. */
export const PREVIEW_HOST = "preview:";

/**
 * Fonts and libraries that many pages load. Only the operator of such a host learns what a page requests. `esm.sh` isn't one of them: it
 * stores what pages post, and serves it to others.
 */
const SHARED_FILES = new Set([
  "ajax.googleapis.com",
  "cdn.jsdelivr.net",
  "cdn.tailwindcss.com",
  "cdnjs.cloudflare.com",
  "code.jquery.com",
  "fonts.googleapis.com",
  "fonts.gstatic.com",
  "unpkg.com",
  "use.typekit.net",
]);

/** Returns the port if a host is named like another program of this computer, such as "localhost:5432". */
export const programPort = (host: string) => /^localhost:(\d+)$/.exec(host)?.[1];
/** Returns the name under which the permission for a previewed page's host is stored. Null for an invalid host. */
export const previewSite = (host: string) => (programPort(host) ? host : siteOf(`https://${host}`));

/** Whether previewed pages may connect to a host. `allowed`: the sites and hosts that the person has allowed. */
export function isPreviewHostAllowed(host: string, allowed: ReadonlySet<string>): boolean {
  const site = previewSite(host);
  if (site === null) return false;
  return SHARED_FILES.has(site) || allowed.has(site) || allowed.has(PREVIEW_HOST + site);
}

const SITE = /^(?:preview:)?[a-z0-9.-]{1,253}$|^preview:localhost:\d{1,5}$/;
/** Parses the stored file. Invalid entries are dropped. */
export function readAllowedSites(saved: unknown): Set<string> {
  const always = (saved as { always?: unknown } | null)?.always;
  return new Set((Array.isArray(always) ? always : []).filter((site) => typeof site === "string" && SITE.test(site)));
}
export const writeAllowedSites = (sites: ReadonlySet<string>) => ({ always: [...sites].sort() });
