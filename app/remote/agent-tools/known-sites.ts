/** Lists the websites of a server: those that the person confirmed, and those found by the first look. */
import { servesThisComputer } from "../../common/loopback.ts";
import type { HostStore } from "../hosts.ts";
import type { KnownLook, ServerContext } from "../server-context.ts";
import type { ServerRecord } from "../server-profile.ts";
import { parsePreviewUrl } from "../site-address.ts";

const MAX_OFFERED_SITES = 20;

const LABEL = "[a-z\\d](?:[a-z\\d-]*[a-z\\d])?";
const PUBLIC_NAME = new RegExp(`^(?!\\d{1,3}(?:\\.\\d{1,3}){3}$)(?!.*\\.(?:localhost|invalid|local)$)${LABEL}(?:\\.${LABEL})+$`);

const bareName = (host: string) => host.toLowerCase().replace(/^www\./, "");

/** Returns the unique public host names in the output of `first-look.sh`. */
export function siteHostsOf(text: string): string[] {
  const found = new Set<string>();
  const add = (name: string) => {
    const host = bareName(name.trim()).replace(/\.$/, "");
    if (host.length <= 253 && PUBLIC_NAME.test(host)) found.add(host);
  };
  let section = "";
  for (const line of text.split("\n")) {
    section = /^##\s+(.*)/.exec(line)?.[1]?.toLowerCase() ?? section;
    const served = /^\s*(?:server_?name|serveralias)\s+(\S.*)/i.exec(line)?.[1];
    for (const name of served?.split(/[\s;]+/) ?? []) add(name);
    if (!section.startsWith("site addresses")) continue;
    for (const [, host = ""] of line.matchAll(/https?:\/\/([^\s/:?#"']+)/gi)) add(host);
  }
  return [...found];
}

/** Returns the confirmed URLs of a server, each with its host name without "www.". */
const savedSites = ({ sites = [], previewUrl }: ServerRecord) =>
  [...sites, previewUrl].flatMap((address) => {
    const read = parsePreviewUrl(address);
    return read.ok ? [{ name: bareName(new URL(read.url).hostname), url: read.url }] : [];
  });

/** Returns the host names of a server's websites, without "www.". */
export const sitesOf = (host: ServerRecord, look: KnownLook | null): string[] => [
  ...new Set([...savedSites(host).map(({ name }) => name), ...siteHostsOf(look?.text ?? "")]),
];

/** Returns the URL of a website, as the person confirmed it. */
export const siteUrlOf = (host: ServerRecord, site: string): string =>
  savedSites(host).find(({ name }) => name === site)?.url ?? `https://${site}/`;

type Known = { store: Pick<HostStore, "list">; context: Pick<ServerContext, "get"> };

export function createKnownSites({ store, context }: Known) {
  const of = (host: ServerRecord) => sitesOf(host, context.get(host.id));
  return {
    /** Returns the server that hosts a URL, or null. */
    siteFor(address: string): ServerRecord | null {
      const url = /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `https://${address}`;
      if (!URL.canParse(url)) return null;
      const { hostname } = new URL(url);
      // URLs on this computer never belong to a server, even if one was confirmed earlier.
      if (servesThisComputer(hostname)) return null;
      return store.list().find((host) => of(host).includes(bareName(hostname))) ?? null;
    },

    /** Websites that the person can open without a prompt. */
    siteOffers: () =>
      store.list().flatMap((host) =>
        of(host)
          .slice(0, MAX_OFFERED_SITES)
          .map((site) => ({ hostId: host.id, hostName: host.name, url: siteUrlOf(host, site) })),
      ),
  };
}
