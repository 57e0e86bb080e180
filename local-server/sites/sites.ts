import { Resolver } from "node:dns/promises";
import { isIP } from "node:net";
import { domainToASCII } from "node:url";
import { createKeyedQueue } from "../../app/common/keyed-queue.ts";
import { createListeners } from "../../app/common/listeners.ts";
import { SITE_SLUG_PATTERN, SITE_SLUG_RULE } from "../../app/common/site-address.ts";
import type { PublishedSite, SiteDomain, SiteState, SitesConfig } from "../../server-api/index.ts";
import { createRateLimit } from "../accounts/rate-limit.ts";
import { PublicError } from "../public-error.ts";
import type { createSettings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";

type SiteRow = { brimlo_id: number; workspace_id: string; slug: string };
type DomainRow = { hostname: string; proof: string; attached: number; checked: string | null };
/** SQL condition for domains that lead to their site: the ownership is proved, or the domain was bought here and is still paid. */
const IS_ATTACHED = "attached = 1 and (expires is null or expires > 1000 * unixepoch())";
/** SQL expression for a new proof: the value of the DNS record that proves the ownership of a domain for one site. */
const NEW_PROOF = "lower(hex(randomblob(12)))";
type Check = NonNullable<SiteDomain["checked"]>;
type Target = NonNullable<SiteState["domainTarget"]>;

/** The app that a host name leads to. */
export type Site = { workspaceId: string; brimloId: number; suspended: boolean };

const DOMAIN = "localhost";
const HOSTNAME = /^(?=.{4,253}$)(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z][a-z0-9-]{0,61}[a-z0-9]$/;
const MAX_DOMAINS = 20;
const MAX_REASON = 1_000;
/** Maximum number of new site addresses per account and day. Addresses stay reserved, so one account could take all good names. */
const MAX_NEW_ADDRESSES = 50;
/** Maximum number of a person's websites that are listed for an agent in another workspace. */
const MAX_NAMED = 20;
const PAUSED = "Publishing is paused on this server.";
/** Host names of the studio's pages inside the application. */
const STUDIO_NAMES = ["localhost", "velmo-app.localhost", "velmo-host.localhost"];

const nameOf = (host = "") => host.toLowerCase().replace(/:\d*$/, "").replace(/\.$/, "");

type Collaborators = {
  store: Store;
  settings: ReturnType<typeof createSettings>;
  sharing: Pick<Workspaces["sharing"], "ownerOf" | "isPrivate">;
  ownUrl: string;
  available: boolean;
  /** Returns the id of the account that bought the domain here, or null. */
  buyerOf: (hostname: string) => string | null;
  /** Returns the end of the domain's paid time, or null if it wasn't bought here. */
  paidUntil: (hostname: string) => number | null;
};
export type Sites = ReturnType<typeof createSites>;

/** Published apps with their addresses and domains. */
export function createSites({ store, settings, sharing, ownUrl, available, buyerOf, paidUntil }: Collaborators) {
  // An address stays reserved for its owner after unpublishing, because other people may have links to it.
  store.define(`create table if not exists site_addresses (
      slug text primary key,
      account_id text not null,
      brimlo_id integer not null
    );
    create table if not exists sites (
      brimlo_id integer primary key references brimlos(id) on delete cascade,
      workspace_id text not null,
      slug text not null unique
    );
    create table if not exists site_domains (
      brimlo_id integer not null references sites(brimlo_id) on delete cascade,
      hostname text not null,
      proof text not null,
      attached integer not null default 0,
      checked text,
      primary key (brimlo_id, hostname)
    );
    create unique index if not exists attached_domains on site_domains (hostname) where attached = 1`);
  store.addColumn("sites", "published", "integer not null default 0");
  store.addColumn("site_addresses", "workspace_id", "text");
  // Migration: older versions didn't store the workspace of an address.
  store.run(`update site_addresses set workspace_id = (select workspace_id from brimlos where id = brimlo_id)
    where workspace_id is null`);
  // Migration: older versions gave all bought domains the same empty proof.
  store.run(`update site_domains set proof = ${NEW_PROOF} where proof = ''`);
  const changes = createListeners<[brimloId?: number]>();
  const { port } = new URL(ownUrl);
  const newAddresses = createRateLimit({ most: MAX_NEW_ADDRESSES, minutes: 24 * 60 });
  /** One domain check per account at a time: checks keep sockets open until the domain's name servers answer. */
  const inQueue = createKeyedQueue();
  const pendingChecks = new Map<string, Promise<SiteState>>();

  /** Whether the host name belongs to the server itself. */
  function isOwn(name: string): boolean {
    if (!name || isIP(name.replace(/^\[|\]$/g, "")) || STUDIO_NAMES.includes(name)) return true;
    const { publicUrl, siteDomainTarget } = settings();
    const publicName = publicUrl && URL.canParse(publicUrl) ? new URL(publicUrl).hostname : null;
    return name === publicName || name === siteDomainTarget?.cname;
  }

  /** All addresses that the site has had. */
  const addressesOf = ({ brimlo_id }: SiteRow) =>
    store.all<{ slug: string }>("select slug from site_addresses where brimlo_id = ?", brimlo_id).map(({ slug }) => slug);
  /** The administrator's reason for suspending the site, possibly empty. Null if it isn't suspended. */
  function suspensionReason(site: SiteRow): string | null {
    const { suspendedSites } = settings();
    const listed = addressesOf(site).find((slug) => Object.hasOwn(suspendedSites, slug));
    return listed === undefined ? null : String(suspendedSites[listed] ?? "");
  }
  /** Why the site isn't served, or null. */
  function suspension(site: SiteRow): { reason: string; byConnection?: true } | null {
    const reason = suspensionReason(site);
    if (reason !== null) return { reason };
    if (settings().sitesDisabled) return { reason: PAUSED };
    return lock(site);
  }
  function lock({ workspace_id }: SiteRow): { reason: string; byConnection: true } | null {
    if (!sharing.isPrivate(workspace_id)) return null;
    return { reason: "Its workspace is connected to data that can’t be shared.", byConnection: true };
  }
  const addressOf = ({ slug }: SiteRow) => `http://${slug}.${DOMAIN}:${port}`;
  const siteOf = (brimloId: number) => store.get<SiteRow>("select * from sites where brimlo_id = ?", brimloId);

  function stateOf(brimloId: number): SiteState {
    const { siteDomainTarget: target } = settings();
    const site = siteOf(brimloId);
    const halt = site ? suspension(site) : null;
    const domains = store.all<DomainRow>(
      `select *, ${IS_ATTACHED} as attached from site_domains where brimlo_id = ? order by rowid`,
      brimloId,
    );
    const last = "select slug from site_addresses where brimlo_id = ? order by rowid desc limit 1";
    return {
      available,
      domain: DOMAIN,
      ...(!site && { lastSlug: store.get<{ slug: string }>(last, brimloId)?.slug }),
      ...(target && { domainTarget: target }),
      ...(site && {
        published: {
          slug: site.slug,
          url: addressOf(site),
          suspended: halt !== null,
          ...(halt?.reason && halt),
          domains: domains.map(domainOf),
        },
      }),
    };
  }
  function changed(brimloId: number): SiteState {
    changes.tell(brimloId);
    return stateOf(brimloId);
  }
  function domainRow(brimloId: number, hostname: unknown): DomainRow {
    const name = String(hostname).toLowerCase();
    const row = store.get<DomainRow>("select * from site_domains where brimlo_id = ? and hostname = ?", brimloId, name);
    if (!row) throw new PublicError("This site has no such domain any more.");
    return row;
  }

  function published(slug: unknown): SiteRow {
    const site = bySlug(String(slug));
    if (!site) throw new PublicError("This site isn’t published any more.");
    return site;
  }
  const bySlug = (slug: string) => store.get<SiteRow>("select * from sites where slug = ?", slug);
  /** The site of a domain whose ownership is proved. */
  const siteOfDomain = (hostname: string) =>
    store.get<SiteRow>(
      `select sites.* from site_domains join sites using (brimlo_id) where hostname = ? and ${IS_ATTACHED}`,
      hostname,
    );
  /** Moves a domain to a published site. */
  function attach(brimloId: number, hostname: string) {
    store.together(() => {
      // The DNS records of earlier sites may still exist. With new proofs, these sites can't take the domain back.
      if (siteOfDomain(hostname)?.brimlo_id !== brimloId)
        store.run(
          `update site_domains set attached = 0, checked = null, proof = ${NEW_PROOF} where hostname = ? and brimlo_id != ?`,
          hostname,
          brimloId,
        );
      store.run(
        `insert into site_domains (brimlo_id, hostname, proof, attached, expires)
         select brimlo_id, ?, ${NEW_PROOF}, 1, ? from sites where brimlo_id = ?
         on conflict (brimlo_id, hostname) do update set attached = 1, expires = excluded.expires`,
        hostname,
        paidUntil(hostname),
        brimloId,
      );
    });
    changed(brimloId);
  }

  /** Checks the domain's DNS records. The site that last proved the ownership gets the domain. */
  async function checkDomain(brimloId: number, wanted: string): Promise<SiteState> {
    const { hostname, proof, attached } = domainRow(brimloId, wanted);
    // Domains bought here have no DNS records: this server is the registrar.
    if (attached && buyerOf(hostname) !== null) return stateOf(brimloId);
    const { siteDomainTarget: target } = settings();
    if (!target) throw new PublicError("This server can’t be reached under other domains.");
    const checked = await checkRecords(hostname, verificationOf(hostname, proof), target);
    const proven = checked.txt === "found" && checked.dns === "ok";
    if (attached && checked.dns !== "ok" && !checked.error)
      checked.error = "The last check found that this domain doesn’t point here any more.";
    // The domain may have been removed during the check.
    const isThere = store.run(
      "update site_domains set checked = ? where brimlo_id = ? and hostname = ? and proof = ?",
      JSON.stringify(checked),
      brimloId,
      hostname,
      proof,
    );
    if (isThere && proven) attach(brimloId, hostname);
    return stateOf(brimloId);
  }

  return {
    has: (brimloId: number): boolean => siteOf(brimloId) !== undefined,
    stateOf,
    /** The URL where visitors can open the app. Undefined if it isn't served. */
    liveAddress(brimloId: number): string | undefined {
      const site = siteOf(brimloId);
      return site && !suspension(site) ? addressOf(site) : undefined;
    },
    /** The served websites in all workspaces where the account may build, newest first. */
    changedBy(accountId: string): { workspaceId: string; brimloId: number; address: string }[] {
      const rows = store.all<SiteRow>(
        `select sites.* from sites join workspaces on workspaces.id = workspace_id
         where account_id = ?1 or workspace_id in (select workspace_id from members where account_id = ?1 and role = 'build')
         order by published desc, brimlo_id desc limit ${MAX_NAMED}`,
        accountId,
      );
      return rows.flatMap((site) =>
        suspension(site) ? [] : { workspaceId: site.workspace_id, brimloId: site.brimlo_id, address: addressOf(site) },
      );
    },
    /** All host names that lead to websites of the workspace. */
    namesIn: (workspaceId: string): string[] =>
      store
        .all<{ name: string }>(
          `select slug || '.${DOMAIN}' as name from sites where workspace_id = ?1 union all
           select hostname from site_domains join sites using (brimlo_id) where workspace_id = ?1 and ${IS_ATTACHED}`,
          workspaceId,
        )
        .map(({ name }) => name),
    attach,
    bySlug(slug: unknown): Pick<Site, "workspaceId" | "brimloId"> | null {
      const site = bySlug(String(slug));
      return site ? { workspaceId: site.workspace_id, brimloId: site.brimlo_id } : null;
    },
    slugUnder: (hostname: string): string | undefined => siteOfDomain(hostname)?.slug,
    /** Whether the name is the address of a current or former site. */
    isAddress(name: string): boolean {
      const [slug = "", ...domain] = name.split(".");
      return domain.join(".") === DOMAIN && store.get("select 1 from site_addresses where slug = ?", slug) !== undefined;
    },
    /** Whether the host name belongs to this server itself. Others may be custom domains without a site. */
    isOwn: (host: string | undefined): boolean => isOwn(nameOf(host)),
    /** The site of a host name. Null for a site address without a site, undefined if the name doesn't belong to a site. */
    find(host: string | undefined): Site | null | undefined {
      const name = nameOf(host);
      if (isOwn(name)) return undefined;
      const isAddress = name.endsWith(`.${DOMAIN}`);
      const site = siteOfDomain(name) ?? (isAddress ? bySlug(name.slice(0, -DOMAIN.length - 1)) : undefined);
      if (!site) return isAddress ? null : undefined;
      return { workspaceId: site.workspace_id, brimloId: site.brimlo_id, suspended: suspension(site) !== null };
    },
    /** Subscribes to changes of host names, with the id of the affected app, if any. */
    follow: changes.subscribe,

    publish(accountId: string, workspaceId: string, brimloId: number, wanted: unknown): SiteState {
      if (!available) throw new PublicError("Apps can’t run on this computer, so none can be published.");
      if (settings().sitesDisabled) throw new PublicError(PAUSED);
      const slug = String(wanted).trim().toLowerCase();
      if (!SITE_SLUG_PATTERN.test(slug)) throw new PublicError(SITE_SLUG_RULE);
      if (sharing.isPrivate(workspaceId))
        throw new PublicError("This workspace is connected to data that can’t be shared, so its apps can’t be published.");
      store.together(() => {
        const owner = sharing.ownerOf(workspaceId);
        const known = store.get<{ account_id: string; brimlo_id: number; workspace_id: string | null }>(
          "select * from site_addresses where slug = ?",
          slug,
        );
        // Only the owner in person may move an address between workspaces, not a collaborator of one of them.
        const mayTake = known?.account_id === owner && (known.workspace_id === workspaceId || accountId === owner);
        const name = `${slug}.${DOMAIN}`;
        // A site directly at the ending of sold domains could set cookies for all of them.
        const isKept =
          isOwn(name) || Object.hasOwn(settings().domainPrices, name) || buyerOf(name) !== null || siteOfDomain(name);
        if (isKept || (known && !mayTake)) throw new PublicError(`The address “${slug}” is taken. Choose another one.`);
        if (known && known.brimlo_id !== brimloId) {
          if (store.get("select 1 from sites where slug = ?", slug))
            throw new PublicError(`Another app is published as “${slug}”. Take it down first, or choose another address.`);
          if (Object.hasOwn(settings().suspendedSites, slug)) throw new PublicError(`The address “${slug}” is suspended.`);
        }
        if (!known && !newAddresses.take(accountId))
          throw new PublicError("You’ve chosen many new addresses today. Use one of them, or try again tomorrow.");
        // Replacing the row makes it the newest one: the site's last address.
        const address = { slug, account_id: owner, brimlo_id: brimloId, workspace_id: workspaceId };
        store.replace("site_addresses", address);
        store.run(
          `insert into sites (brimlo_id, workspace_id, slug, published) values (?, ?, ?, ?)
           on conflict (brimlo_id) do update set slug = excluded.slug`,
          brimloId,
          workspaceId,
          slug,
          Date.now(),
        );
      });
      return changed(brimloId);
    },
    takeDown(brimloId: number): SiteState {
      store.run("delete from sites where brimlo_id = ?", brimloId);
      return changed(brimloId);
    },

    addDomain(accountId: string, brimloId: number, wanted: unknown): SiteState {
      if (!siteOf(brimloId)) throw new PublicError("Publish this app first, then add its domain.");
      if (!settings().siteDomainTarget) throw new PublicError("This server can’t be reached under other domains.");
      const hostname = domainToASCII(nameOf(String(wanted).trim()));
      if (!HOSTNAME.test(hostname)) throw new PublicError("Type the domain alone, such as www.yourdomain.com.");
      const buyer = buyerOf(hostname);
      if (buyer === accountId) {
        attach(brimloId, hostname);
        return stateOf(brimloId);
      }
      if (buyer !== null) throw new PublicError(`“${hostname}” is somebody else’s.`);
      if (isOwn(hostname) || hostname.endsWith(`.${DOMAIN}`))
        throw new PublicError(`“${hostname}” is a name of this server. Use a domain that you own.`);
      const { count } = store.get<{ count: number }>("select count(*) as count from site_domains where brimlo_id = ?", brimloId)!;
      if (count >= MAX_DOMAINS) throw new PublicError(`A site has at most ${MAX_DOMAINS} domains.`);
      store.run(
        `insert or ignore into site_domains (brimlo_id, hostname, proof) values (?, ?, ${NEW_PROOF})`,
        brimloId,
        hostname,
      );
      return stateOf(brimloId);
    },
    /** Checks the domain's DNS records. Calls during a check of the same domain share its result. */
    async checkDomain(accountId: string, brimloId: number, wanted: unknown): Promise<SiteState> {
      const { hostname } = domainRow(brimloId, wanted);
      const key = `${accountId} ${brimloId} ${hostname}`;
      const check =
        pendingChecks.get(key) ??
        inQueue(accountId, () => checkDomain(brimloId, hostname)).finally(() => pendingChecks.delete(key));
      pendingChecks.set(key, check);
      return check;
    },
    removeDomain(brimloId: number, wanted: unknown): SiteState {
      const { hostname } = domainRow(brimloId, wanted);
      store.run("delete from site_domains where brimlo_id = ? and hostname = ?", brimloId, hostname);
      return changed(brimloId);
    },

    config: (): SitesConfig => ({ available, domain: DOMAIN, disabled: settings().sitesDisabled }),
    /** All published sites of all accounts, newest first. */
    listAll(): PublishedSite[] {
      const sites = store.all<SiteRow & { published: number; username: string | null; name: string | null }>(
        `select sites.*, username, name from sites join site_addresses using (slug)
         left join accounts on accounts.id = account_id order by published desc, slug`,
      );
      const domains = store.all<{ brimlo_id: number; hostname: string }>(
        `select brimlo_id, hostname from site_domains where ${IS_ATTACHED} order by rowid`,
      );
      return sites.map((site) => {
        const judged = suspensionReason(site);
        const reason = judged ?? lock(site)?.reason;
        return {
          slug: site.slug,
          url: addressOf(site),
          ownerId: site.username ?? site.name ?? "",
          published: site.published,
          suspended: judged !== null,
          ...(reason && { reason }),
          domains: domains.filter(({ brimlo_id }) => brimlo_id === site.brimlo_id).map(({ hostname }) => hostname),
        };
      });
    },
    pause(disabled: unknown) {
      settings.change({ sitesDisabled: disabled === true });
      changes.tell();
    },
    suspend(slug: unknown, suspended: unknown, reason: unknown) {
      const site = published(slug);
      const addresses = addressesOf(site);
      const others = Object.entries(settings().suspendedSites).filter(([address]) => !addresses.includes(address));
      const own =
        suspended === true
          ? [
              [
                site.slug,
                String(reason ?? "")
                  .trim()
                  .slice(0, MAX_REASON),
              ],
            ]
          : [];
      settings.change({ suspendedSites: Object.fromEntries([...others, ...own]) });
      changes.tell(site.brimlo_id);
    },
    /** Assigns a domain to the site as an administrator, without a DNS record that proves the ownership. */
    async setDomain(slug: unknown, wanted: unknown, on: unknown) {
      const { brimlo_id: brimloId, workspace_id: workspaceId } = published(slug);
      if (on !== true) return void this.removeDomain(brimloId, wanted);
      const hostname = domainToASCII(nameOf(String(wanted).trim()));
      if (!HOSTNAME.test(hostname)) throw new PublicError(`“${wanted}” is no domain. Type it alone, such as www.example.com.`);
      const other = siteOfDomain(hostname);
      if (other && other.brimlo_id !== brimloId)
        throw new PublicError(`“${hostname}” shows the site ${other.slug}. Remove it there first.`);
      const buyer = buyerOf(hostname);
      if (buyer !== null && buyer !== sharing.ownerOf(workspaceId)) throw new PublicError(`“${hostname}” is somebody else’s.`);
      if (buyer === null) {
        if (isOwn(hostname) || hostname.endsWith(`.${DOMAIN}`)) throw new PublicError(`“${hostname}” is a name of this server.`);
        const { siteDomainTarget: target } = settings();
        const leads = target && (await leadsTo(hostname, target));
        if (leads !== "ok") throw new PublicError(`“${hostname}” doesn’t lead to this server. Change its records first.`);
      }
      attach(brimloId, hostname);
    },
  };
}

const verificationOf = (hostname: string, proof: string) => ({ name: `_velmo.${hostname}`, value: `velmo-site=${proof}` });

function domainOf({ hostname, proof, attached, checked }: DomainRow): SiteDomain {
  return {
    hostname,
    state: attached ? "attached" : "pending",
    verification: verificationOf(hostname, proof),
    certificate: "managed",
    ...(checked && { checked: JSON.parse(checked) }),
  };
}

/** Returns the DNS records, or an empty list if the name has none. Throws other errors. */
async function lookUp<Answer>(question: Promise<Answer[]>): Promise<Answer[]> {
  try {
    return await question;
  } catch (error) {
    if (["ENOTFOUND", "ENODATA"].includes((error as NodeJS.ErrnoException).code ?? "")) return [];
    throw error;
  }
}

const createResolver = () => new Resolver({ timeout: 3_000, tries: 2 });
const NO_ANSWER = "The domain’s records couldn’t be looked up. Check the internet connection, then try again.";

async function whereTo(resolver: Resolver, hostname: string, target: Target): Promise<Check["dns"]> {
  const [names, addresses, ours] = await Promise.all([
    lookUp(resolver.resolveCname(hostname)),
    lookUp(resolver.resolve4(hostname)),
    target.ip ? [target.ip] : lookUp(resolver.resolve4(target.cname)),
  ]);
  const pointsHere = names.includes(target.cname) || addresses.some((address) => ours.includes(address));
  return pointsHere ? "ok" : names.length || addresses.length ? "elsewhere" : "missing";
}
async function leadsTo(hostname: string, target: Target): Promise<Check["dns"]> {
  try {
    return await whereTo(createResolver(), hostname, target);
  } catch (error) {
    console.error(`the records of ${hostname} could not be looked up:`, (error as Error).message);
    throw new PublicError(NO_ANSWER);
  }
}
async function checkRecords(hostname: string, { name, value }: { name: string; value: string }, target: Target): Promise<Check> {
  const resolver = createResolver();
  try {
    const [texts, dns] = await Promise.all([lookUp(resolver.resolveTxt(name)), whereTo(resolver, hostname, target)]);
    return { txt: texts.some((parts) => parts.join("") === value) ? "found" : "missing", dns };
  } catch (error) {
    console.error(`the records of ${hostname} could not be looked up:`, (error as Error).message);
    return { txt: "missing", dns: "missing", error: NO_ANSWER };
  }
}
