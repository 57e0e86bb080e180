/** The tool `preview`: shows a server's website in the Preview panel. The person confirms each site once. */

import type { Result } from "../../bridge/records.ts";
import { servesThisComputer } from "../../common/loopback.ts";
import { refuse } from "../../common/refuse.ts";
import type { ServerRecord } from "../server-profile.ts";
import { isConfirmed, isSameSite, parsePreviewUrl } from "../site-address.ts";
import type { StagedAccess } from "../staging/staged-access.ts";
import type { Looks } from "./first-look.ts";
import { createKnownSites, sitesOf, siteUrlOf } from "./known-sites.ts";
import { describeNoMatch, matchSite } from "./match-site.ts";
import { fail, isGiven, type ToolAnswer, type ToolArgs, textArg } from "./tool-answer.ts";
import type { EnsureTunnel } from "./tunnel-tool.ts";

type Collaborators = StagedAccess & Pick<Looks, "refreshStaleLook"> & { ensureTunnel: EnsureTunnel };

/**
 * An address, a port, a site name and the saved address all lead to `showPreview`, which chooses
 * between a tunnel, a refusal and a prompt. `showSite` opens the panel itself, because a click
 * replaces the prompt. Server records are read from `store` again at several points, since they
 * can change while a call waits.
 */
export function createSitePreview(access: Collaborators) {
  const {
    store,
    context,
    ask,
    report,
    tunnels,
    preview,
    usableHost,
    refreshStaleLook,
    ensureTunnel,
    showStaged,
    returnToStaged,
  } = access;
  // Called after `preview.open` has succeeded, so a page that failed to open isn't reported as
  // shown.
  const shown = (host: ServerRecord, more: object = {}) =>
    report({ kind: "preview", host, ...more, decision: "allowed", decidedBy: "user" });

  /** Asks the person to confirm a new site, and stores it with the server. */
  async function confirm(host: ServerRecord, url: string): Promise<Result<{ host: ServerRecord }>> {
    // A saved address that covers `url` ends this without a prompt and without a write to the
    // store.
    if ([host.previewUrl, ...(host.sites ?? [])].some((saved) => isConfirmed(saved, url))) return { ok: true, host };
    if ((await ask({ kind: "preview", host, url })) !== "yes") {
      report({ kind: "preview", host, decision: "refused", decidedBy: "user" });
      return refuse("The user did not allow showing that page. Do not retry; ask them what address to show.");
    }
    // The server may have been edited while the prompt was open.
    const now = store.get(host.id) ?? host;
    // Spreading `now` keeps edits made during the prompt; `host` would bring the old values back.
    const saved = store.upsert(now.id, { ...now, previewUrl: url, sites: [...(now.sites ?? []), url] });
    return saved.ok ? saved : refuse(`The address could not be saved: ${saved.error}`);
  }

  async function showPreview(given: ServerRecord, input?: unknown): Promise<ToolAnswer> {
    const host = store.get(given.id) ?? given;
    // An answer from `showStaged` ends the call here, before an address is parsed or a prompt is
    // shown.
    const staged = await showStaged(host, input);
    if (staged) return staged;
    const { name, previewUrl } = host;
    // A blank or non-string `input` falls back to the saved address. If there is none either, the
    // error below asks for an address instead of passing on the parser's message.
    const read = parsePreviewUrl(textArg(input).trim() ? input : previewUrl);
    if (!read.ok) {
      return fail(
        input || previewUrl
          ? read.error
          : `No site address is saved for ${name}. Pass the site’s own address as url (for example https://example.com), or ask the user for it.`,
      );
    }
    const { url } = read;
    const behind = tunnels.forUrl(url);
    // The tunnel must belong to this server; one to another server doesn't count. This path
    // neither asks the person nor saves the address.
    if (behind?.hostId === host.id) {
      const { remotePort } = behind;
      const opened = preview.open(host, url, { remotePort });
      if (!opened.ok) return fail(opened.error);
      shown(host, { tunnel: remotePort });
      return {
        text: `Showing ${url} in the Preview panel, through the tunnel to port ${remotePort} on ${name}. It reloads by itself when you change a file on ${name} with write or edit.`,
      };
    }
    // An address on the user's computer gets this far only if it isn't a tunnel of this server. It
    // must be refused before `confirm`, which would save it as a site of the server.
    if (servesThisComputer(new URL(url).hostname)) {
      return fail(
        `${url} leads to the user’s own computer, not to ${name}. To show a private port of ${name}, pass its number as remote_port.`,
      );
    }
    const confirmed = await confirm(host, url);
    if (!confirmed.ok) return fail(confirmed.error);
    // `confirmed.host` is the record with the newly saved address, which `host` may lack.
    const opened = preview.open(confirmed.host, url);
    if (!opened.ok) return fail(opened.error);
    shown(confirmed.host);
    return {
      text: `Showing ${url} in the Preview panel. It reloads by itself (bypassing the cache) when you change a file on ${name} with write or edit, and after the user’s Undo. Commands (exec, git) do not reload it: after a deploy, tell the user to press Hard reload.`,
    };
  }

  const known = (host: ServerRecord) => sitesOf(store.get(host.id) ?? host, context.get(host.id));

  async function showNamed(host: ServerRecord, site: string): Promise<ToolAnswer> {
    let match = matchSite(site, known(host));
    // Another look at the server is worth its time only if nothing matched, not if the match
    // failed for another reason. `known` is called again because the refreshed look may have added
    // sites.
    if (!match.ok && match.reason === "none" && (await refreshStaleLook(host))) match = matchSite(site, known(host));
    return match.ok ? showPreview(host, siteUrlOf(host, match.host)) : fail(describeNoMatch(site, match, host.name));
  }

  return {
    showPreview,

    // The first argument given wins, in the order close, url, remote_port, site. With both a url
    // and a port, for example, the url is shown and no tunnel is requested. Even closing needs a
    // usable host.
    async preview(args: ToolArgs): Promise<ToolAnswer> {
      const found = usableHost(args.host);
      if (!found.ok) return fail(found.error);
      const { host } = found;
      if (args.close === true) {
        preview.close();
        return { text: "The live page is closed; the Preview is back to the normal view." };
      }
      if (textArg(args.url).trim()) return showPreview(host, args.url);
      // An empty string counts as omitted, but 0 counts as given and goes to `ensureTunnel`.
      if (isGiven(args.remote_port)) {
        const tunnel = await ensureTunnel(host, args.remote_port);
        return tunnel.ok ? showPreview(host, tunnel.url) : fail(tunnel.error);
      }
      const site = textArg(args.site).trim();
      if (site) return showNamed(host, site);
      const sites = known(host);
      // With no site or one there is nothing to choose, so `showPreview` uses the saved address.
      if (sites.length < 2) return showPreview(host);
      const last = host.previewUrl ? ` (the last one shown was ${new URL(host.previewUrl).hostname})` : "";
      // The first label of the host name serves as the example: "shop.example.com" gives "shop".
      const example = sites[0]?.split(".", 1)[0];
      return fail(
        `${host.name} hosts several websites: ${sites.join(", ")}${last}. Ask the user which one, or call preview again with site (for example "${example}") or url.`,
      );
    },

    /** Shows a site that the person clicked. The click counts as confirmation. */
    async showSite(hostId: unknown, address: unknown): Promise<Result> {
      const host = typeof hostId === "string" ? store.get(hostId) : null;
      if (!host) return refuse("That server is no longer in the list.");
      const staged = await returnToStaged(host, address);
      if (staged) return staged;
      const read = parsePreviewUrl(address);
      if (!read.ok) return read;
      const { url } = read;
      const offers = createKnownSites({ store, context }).siteOffers();
      // Without a prompt, the address must match an offer for this same server. The address of the
      // offer is saved, while the clicked address is opened.
      const site = offers.find((offer) => offer.hostId === host.id && isSameSite(offer.url, url))?.url;
      if (!site) return refuse("That address is not one this server is known to serve.");
      const sites = host.sites ?? [];
      const saved = store.upsert(host.id, {
        ...host,
        previewUrl: site,
        sites: sites.includes(site) ? sites : [...sites, site],
      });
      if (!saved.ok) return refuse(`The address could not be saved: ${saved.error}`);
      const opened = preview.open(saved.host, url);
      // The address stays saved even if the panel can't open it.
      if (opened.ok) shown(saved.host);
      return opened;
    },

    /** Shows the site of a server that the agent has just connected to, if the server has only one or a saved one. */
    async openSiteOnConnect({ id }: ServerRecord): Promise<string | null> {
      const host = store.get(id);
      // A preview of this server that is already open is left as it is.
      if (!host || preview.showing(id)) return null;
      const [only, ...others] = known(host);
      // The saved address comes first. Without one, a server with two known sites gives null,
      // because the choice would be a guess.
      const address = host.previewUrl ?? (only && !others.length ? siteUrlOf(host, only) : null);
      // `showPreview` may still prompt for a new site. A refusal or another error gives null, so
      // connecting doesn't fail because of it.
      if (!address || (await showPreview(host, address)).isError) return null;
      return `${address} is shown in the Preview panel (the person sees it there); it reloads after each write or edit.`;
    },
  };
}

export type SitePreview = ReturnType<typeof createSitePreview>;
