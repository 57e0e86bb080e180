import { domainToASCII } from "node:url";
import type { DomainOffer, DomainOrder, DomainShopState, Registrant } from "../../server-api/index.ts";
import type { Account } from "../accounts/accounts.ts";
import type { createPaymentProvider } from "../payment-provider.ts";
import { PublicError } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Sites } from "./sites.ts";

type Row = { domain: string; bought_at: number; expires_at: number; problem: string | null };
type Collaborators = {
  store: Store;
  settings: () => Settings;
  till: ReturnType<typeof createPaymentProvider>;
  sites: Sites;
  workspaces: Workspaces;
};

const LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
const MAX_YEARS = 10;
const yearsInWords = (years: number) => (years === 1 ? "one year" : `${years} years`);
/** SQL condition for an account's purchase of a domain that wasn't refunded. */
const IS_OWN = "domain = ? and account_id = ? and problem is null";
const REGISTRANT_RULES: Record<keyof Registrant, [rule: RegExp, refusal: string]> = {
  name: [/\S/, "Enter the registrant’s full name."],
  company: [/^/, ""],
  email: [/^[^\s@]+@[^\s@]+\.[^\s@]+$/, "Enter the registrant’s email address."],
  phoneCountryCode: [/^\+?\d{1,3}$/, "Enter the phone’s country code, such as 91."],
  phone: [/^[\d\s()-]{4,20}$/, "Enter the phone number in digits."],
  address: [/\S/, "Enter the registrant’s address."],
  city: [/\S/, "Enter the registrant’s city."],
  state: [/\S/, "Enter the registrant’s state."],
  country: [/^[a-z]{2}$/i, "Enter the country as two letters, such as IN."],
  postcode: [/\S/, "Enter the registrant’s postcode."],
};

/** The simulated registrar. Its domains end in ".localhost" names, which browsers resolve to this computer. */
export function createDomainShop({ store, settings, till, sites, workspaces }: Collaborators) {
  store.define(`create table if not exists registrants (
      account_id text primary key references accounts(id) on delete cascade,
      details text not null
    );
    create table if not exists bought_domains (
      domain text not null,
      account_id text not null references accounts(id) on delete cascade,
      bought_at integer not null,
      expires_at integer not null,
      problem text
    )`);
  // Migration: older versions served bought domains after their paid time, too.
  if (store.addColumn("site_domains", "expires", "integer"))
    store.run(`update site_domains set expires = (
      select max(expires_at) from bought_domains where domain = hostname and problem is null) where attached = 1`);
  const registrantOf = (accountId: string): Registrant | undefined => {
    const row = store.get<{ details: string }>("select details from registrants where account_id = ?", accountId);
    return row && JSON.parse(row.details);
  };
  const purchaseOf = (domain: string) =>
    store.get<{ account_id: string; expires_at: number }>(
      "select account_id, expires_at from bought_domains where domain = ? and problem is null and expires_at > ?",
      domain,
      Date.now(),
    );
  /** The id of the account that owns the domain now, or null. */
  const ownerOf = (domain: string): string | null => purchaseOf(domain)?.account_id ?? null;
  /** Whether anybody may buy the domain. A domain without a buyer may still lead to a site, if the buyer's account was deleted. */
  const isFree = (domain: string) =>
    ownerOf(domain) === null && !sites.isAddress(domain) && sites.slugUnder(domain) === undefined;
  /** Whether the account may buy or renew the domain. */
  const mayBuy = (accountId: string, domain: string) => ownerOf(domain) === accountId || isFree(domain);
  /** The domains for sale under this name, with their prices. */
  const offersOf = (label: string) =>
    Object.entries(settings().domainPrices).map(([ending, pricePaise]) => {
      return { domain: `${label}${ending.startsWith("-") ? "" : "."}${ending}`, pricePaise };
    });
  /** The chosen name in a domain of this shop. For other domains, the first label. */
  function labelOf(domain: string): string {
    const ending = offersOf("").find((offer) => domain.endsWith(offer.domain))?.domain;
    return ending ? domain.slice(0, -ending.length) : domain.split(".")[0]!;
  }
  /** Price in paise. Undefined if the domain isn't for sale. */
  function priceOf(domain: string): number | undefined {
    const label = labelOf(domain);
    return LABEL.test(label) ? offersOf(label).find((offer) => offer.domain === domain)?.pricePaise : undefined;
  }
  function stateOf(accountId: string): DomainShopState {
    const registrant = registrantOf(accountId);
    const rows = store.all<Row>("select * from bought_domains where account_id = ? order by rowid desc", accountId);
    return {
      ...(registrant && { registrant }),
      domains: rows.map(({ domain, bought_at, expires_at, problem }) => {
        const boughtAt = new Date(bought_at);
        if (problem) return { domain, boughtAt, state: "refunded", attached: false, problem };
        // Somebody else may have bought the domain after this registration ended.
        const siteSlug = ownerOf(domain) === accountId ? sites.slugUnder(domain) : undefined;
        const site = siteSlug ? { siteSlug, attached: true } : { attached: false };
        const canRenew = mayBuy(accountId, domain);
        return { domain, boughtAt, state: "registered", expiresAt: new Date(expires_at), canRenew, ...site };
      }),
    };
  }

  till.sell<{ domain: string; years: number; brimloId: number }>("domain", ({ domain, years, brimloId }, { accountId }) => {
    const now = Date.now();
    const earlier = store.get<Row>(`select * from bought_domains where ${IS_OWN} order by expires_at desc`, domain, accountId);
    const until = new Date(Math.max(now, earlier?.expires_at ?? 0));
    until.setFullYear(until.getFullYear() + years);
    const add = (problem: string | null) =>
      store.run("insert into bought_domains values (?, ?, ?, ?, ?)", domain, accountId, now, until.getTime(), problem);
    if (!mayBuy(accountId, domain)) {
      add("somebody else was faster");
      return { state: "failed", message: `${domain} was taken meanwhile. Your payment was refunded.` };
    }
    if (earlier) store.run(`update bought_domains set expires_at = ? where ${IS_OWN}`, until.getTime(), domain, accountId);
    else add(null);
    // A renewed domain stays at its site.
    sites.attach(sites.find(domain)?.brimloId ?? brimloId, domain);
    return { state: "applied", message: `${domain} is ${earlier ? `renewed for ${yearsInWords(years)}` : "yours"}.` };
  });

  return {
    ownerOf,
    /** The end of the paid time in ms. Null if the domain wasn't bought here. */
    paidUntil: (domain: string): number | null => purchaseOf(domain)?.expires_at ?? null,
    /** Null if no domains are for sale. */
    stateOf: (accountId: string) => (Object.keys(settings().domainPrices).length ? stateOf(accountId) : null),
    search(text: unknown): DomainOffer[] {
      // Remove accents from Latin letters only ("Café" → "cafe"): other scripts need their marks.
      const plain = String(text)
        .normalize("NFKD")
        .replace(/(?<=\p{Script=Latin})\p{M}+/gu, "")
        .normalize("NFC");
      // People also paste URLs.
      const name = plain.toLowerCase().replace(/\s+|^(?:https?:\/\/)?(?:www\.)?|\/.*$/g, "");
      const typed = domainToASCII(name.slice(0, 200));
      const label = labelOf(typed);
      if (!LABEL.test(label)) throw new PublicError("A domain has letters, digits and hyphens.");
      const offers = offersOf(label).map(
        (offer): DomainOffer => ({ ...offer, availability: isFree(offer.domain) ? "available" : "taken" }),
      );
      // Sort the domains that match the typed ending first. "bakery.shop" also matches "bakery-shop.localhost".
      const parts = (name: string) => name.replaceAll("-", ".");
      const asked = (domain: string) => typed.includes(".") && parts(domain).startsWith(parts(typed));
      return offers.sort((one, other) => Number(asked(other.domain)) - Number(asked(one.domain)));
    },
    setRegistrant(accountId: string, details: Partial<Record<keyof Registrant, unknown>> | undefined): DomainShopState {
      const kept = Object.entries(REGISTRANT_RULES).map(([field, [rule, refusal]]) => {
        const value = String(details?.[field as keyof Registrant] ?? "")
          .trim()
          .slice(0, 200);
        if (!rule.test(value)) throw new PublicError(refusal);
        return [field, value];
      });
      store.run("insert or replace into registrants values (?, ?)", accountId, JSON.stringify(Object.fromEntries(kept)));
      return stateOf(accountId);
    },

    startCheckout({ id: accountId, email }: Account, { domain: wanted, years, siteSlug }: DomainOrder) {
      const domain = String(wanted).toLowerCase();
      const price = priceOf(domain);
      if (price === undefined) throw new PublicError("This server doesn’t sell that.");
      if (!Number.isInteger(years) || years < 1 || years > MAX_YEARS) throw new PublicError(`Choose 1 to ${MAX_YEARS} years.`);
      const site = sites.bySlug(siteSlug);
      if (!site) throw new PublicError("Publish the app first, then buy its domain.");
      // A collaborator would own the domain, and could take it away from the site.
      const { owner } = workspaces.describe(accountId, site.workspaceId);
      if (owner) throw new PublicError(`Only ${owner.name}, who owns this workspace, can buy domains for its sites.`);
      if (!registrantOf(accountId)) throw new PublicError("Add the registrant’s details first.");
      if (!mayBuy(accountId, domain)) throw new PublicError(`${domain} is taken. Choose another one.`);

      const description = `${domain} for ${yearsInWords(years)}`;
      return till.start(accountId, email, {
        amountPaise: price * years,
        description,
        kind: "domain",
        data: { domain, years, brimloId: site.brimloId },
      });
    },
  };
}
