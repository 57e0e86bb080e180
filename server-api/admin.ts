/** What the people who run a deployment see and change, for everybody on it. Times are milliseconds since 1970. */
import type { RpcTarget } from "capnweb";
import type { OutputKind } from "./apps.ts";
import type { BannerTone } from "./index.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { StartupRegistration, StartupRegistrationList, StartupStatus } from "./startups.ts";

/** A service that people can connect, and what of it. */
export type ResourceVendor = {
  vendorId: string;
  displayName: string;
  logo?: { url: string };
  /** People may connect it. */
  enabled: boolean;
  /** It needs no sign-in, so it has a mode in place of `enabled`; a missing one is "optional". */
  autoProvisions: boolean;
  ambientMode?: AmbientMode;
  resources: { urlPattern: string; title: string; description: string; enabled: boolean }[];
};
/** Off for everyone, added by whoever wants it, or on for everyone. */
export type AmbientMode = "disabled" | "optional" | "enabled";

/** How a kind of output is named and drawn, without its id. */
export type OutputName = Omit<OutputKind, "id">;

/** A template that is offered by name wherever people start something. */
export type AdminFormatEntry = {
  blueprintId: string;
  enabled: boolean;
  /** What it is offered as; null while nobody has named it. */
  output: OutputName | null;
  /** The template was deleted. */
  missing: boolean;
  /** It comes with the server, and stays in the list. */
  bundled: boolean;
  blueprintTitle: string;
  blueprintDescription: string;
  /** What the template itself says that it makes. */
  declared?: OutputName;
  overrides?: Partial<OutputName>;
  agentHint: string;
};
/** Null goes back to what the template declares. */
export type FormatChanges = {
  enabled?: boolean;
  overrides?: { [Part in keyof OutputName]?: string | null };
  agentHint?: string;
};

export type SitesConfig = { available: boolean; domain: string; disabled: boolean };
export type PublishedSite = {
  slug: string;
  url: string;
  /** The user name of whoever published it; it may be empty. */
  ownerId: string;
  published: number;
  suspended: boolean;
  reason?: string;
  domains?: string[];
};

export type AdminSettings = {
  siteName: string;
  siteLogo?: { url: string };
  /** `#rgb` or `#rrggbb`, or empty for the product's own. */
  accentColor: string;
  banner: { text: string; color: BannerTone };
  announcement: string;
  /** Every agent reads them before it begins. */
  instanceInstructions: string;
  resourceVendors: ResourceVendor[];
  formats: AdminFormatEntry[];
  sites: SitesConfig;
};

export type AdminUser = {
  /** An older server has none. */
  id?: string;
  username: string;
  /** May be empty, and several accounts may share one. */
  email: string;
  /** "Free", "Starter", "Pro" or "Studio" */
  plan: string;
  loadFailed?: boolean;
  /** The newest purchase that doesn't renew. */
  payment?: { state: string; linkId: string };
  subscription?: {
    id: string;
    state: string;
    plan: string;
    renewsAt?: number;
    endsAt?: number;
    /** It was replaced, and was paid again all the same. */
    strayChargeAt?: number;
    cancelError?: string;
  };
  /** How the plan in force was come by. */
  renewal?: { kind: "manual" | "one_time" | "app_store" | "subscription"; endsAt?: number };
  lastCheckoutAt?: number;
  signInMethod: "password" | "oauth";
  emailVerified: boolean;
  /** AI tokens of this month, and how many there are in one; 0 for no limit. */
  dailyAiRequests: number;
  dailyAiLimit: number;
};

export type ProviderIncident = { at: number; kind: string; source: string; upstreamStatus: number };
export type UserList = {
  users: AdminUser[];
  totalUsers: number;
  paidUsers: number;
  /** What the free plan gives for a month. */
  dailyAiLimitPerUser?: number;
  /** When the AI provider refused to answer, the newest last. */
  providerIncidents?: ProviderIncident[];
  /** What the payment provider reported, the newest last. Missing where it reports nothing. */
  razorpayWebhooks?: { at: number; event: string; outcome: string }[];
  paymentBackfill?: { at: number; found: number; error?: string };
};

export type BillingSettings = {
  /** Something can be bought at all. */
  available: boolean;
  autoRenew: boolean;
  plans: { plan: string; planId: string }[];
};

export type PlanId = "free" | "starter" | "pro" | "studio";
export type PlanChange = {
  /** Which account, since several may share an address, and some have none. */
  id?: string;
  kind?: "grant" | "payment";
  /** Null for no end, which only a grant may have. */
  endsAt?: number | null;
};
export type PlanChangeResult = {
  email: string;
  plan: PlanId;
  accounts: Pick<AdminUser, "username" | "signInMethod">[];
  endsAt?: number;
  kind: "grant" | "payment";
};

/** What only the people who run the server may do. */
export interface AdminApi extends RpcTarget {
  getSettings(): MaybePromise<AdminSettings>;
  setSiteName(name: string): MaybePromise<void>;
  /** A PNG of at most 256 KiB, or null for the product's own. */
  setSiteLogo(png: Uint8Array | null): MaybePromise<{ url: string } | null>;
  setAccentColor(color: string): MaybePromise<void>;
  setBanner(text: string, tone: BannerTone): MaybePromise<void>;
  setAnnouncement(text: string): MaybePromise<void>;
  setInstanceInstructions(text: string): MaybePromise<void>;

  /** By e-mail address. */
  listUsers(): MaybePromise<UserList>;
  getBillingSettings(): MaybePromise<BillingSettings>;
  setAutoRenewPlans(on: boolean): MaybePromise<BillingSettings>;
  setUserBillingPlan(email: string, plan: PlanId, username: string, change: PlanChange): MaybePromise<PlanChangeResult>;

  /** What people have connected stays theirs. */
  setGatekeeperMode(vendorId: string, mode: AmbientMode): MaybePromise<void>;
  setResourceEnabled(vendorId: string, urlPattern: string, enabled: boolean): MaybePromise<void>;

  /** Null for one that can't be taken out or put in. */
  isBlueprintFeatured(id: string): MaybePromise<boolean | null>;
  setBlueprintFeatured(id: string, featured: boolean): MaybePromise<void>;
  promoteFormat(blueprintId: string): MaybePromise<void>;
  updateFormat(blueprintId: string, changes: FormatChanges): MaybePromise<void>;
  removeFormat(blueprintId: string): MaybePromise<void>;
  /** Every entry's id, in the order in which they are offered. */
  setFormatOrder(blueprintIds: string[]): MaybePromise<void>;

  listSites(): MaybePromise<PublishedSite[]>;
  setSitesDisabled(disabled: boolean): MaybePromise<void>;
  setSiteSuspended(slug: string, suspended: boolean, reason?: string): MaybePromise<void>;
  /** The domain must lead to this server already. */
  setSiteDomain(slug: string, domain: string, on: boolean): MaybePromise<void>;

  /** All without a status. The count is of those that wait, whatever is asked for. */
  listStartupRegistrations(status?: StartupStatus): MaybePromise<StartupRegistrationList>;
  /** There is one decision, and it stays. It is refused when the founder has changed the application since `updatedAt`, as it was read. */
  approveStartupRegistration(username: string, updatedAt?: number): MaybePromise<StartupRegistration>;
  rejectStartupRegistration(username: string, reason: string, updatedAt?: number): MaybePromise<StartupRegistration>;
  resendStartupRegistrationEmail(username: string): MaybePromise<StartupRegistration>;
}
