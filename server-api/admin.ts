/** RPC interface for administrators of a deployment. Times are Unix timestamps in ms. */
import type { RpcTarget } from "capnweb";
import type { OutputKind } from "./apps.ts";
import type { BannerTone } from "./index.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { StartupRegistration, StartupRegistrationList, StartupStatus } from "./startups.ts";

/** A service that people can connect, with the kinds of resources it offers. */
export type ResourceVendor = {
  vendorId: string;
  displayName: string;
  logo?: { url: string };
  enabled: boolean;
  /** The service needs no sign-in. `ambientMode` then replaces `enabled`; without it, the mode is "optional". */
  autoProvisions: boolean;
  ambientMode?: AmbientMode;
  resources: { urlPattern: string; title: string; description: string; enabled: boolean }[];
};
/** "disabled": nobody has the service. "optional": each person can add it. "enabled": everybody has it. */
export type AmbientMode = "disabled" | "optional" | "enabled";

export type OutputName = Omit<OutputKind, "id">;

/** An output format: a blueprint that is offered by name wherever people create something. */
export type AdminFormatEntry = {
  blueprintId: string;
  enabled: boolean;
  /** Name and icon in use. Null if neither the blueprint nor an administrator gave a name. */
  output: OutputName | null;
  /** The blueprint was deleted. */
  missing: boolean;
  /** Part of the server: it can't be removed from the list. */
  bundled: boolean;
  blueprintTitle: string;
  blueprintDescription: string;
  /** Name and icon from the blueprint itself. */
  declared?: OutputName;
  overrides?: Partial<OutputName>;
  agentHint: string;
};
/** Null resets a field to the blueprint's own value. */
export type FormatChanges = {
  enabled?: boolean;
  overrides?: { [Part in keyof OutputName]?: string | null };
  agentHint?: string;
};

export type SitesConfig = { available: boolean; domain: string; disabled: boolean };
export type PublishedSite = {
  slug: string;
  url: string;
  /** Username of the publisher. May be empty. */
  ownerId: string;
  published: number;
  suspended: boolean;
  reason?: string;
  domains?: string[];
};

export type AdminSettings = {
  siteName: string;
  siteLogo?: { url: string };
  /** `#rgb` or `#rrggbb`. Empty for the default colour. */
  accentColor: string;
  banner: { text: string; color: BannerTone };
  announcement: string;
  /** Added to the system prompt of every agent. */
  instanceInstructions: string;
  resourceVendors: ResourceVendor[];
  formats: AdminFormatEntry[];
  sites: SitesConfig;
};

export type AdminUser = {
  /** Missing on older servers. */
  id?: string;
  username: string;
  /** May be empty. Not unique: several accounts can have the same address. */
  email: string;
  plan: string;
  loadFailed?: boolean;
  /** The newest one-time purchase. */
  payment?: { state: string; linkId: string };
  subscription?: {
    id: string;
    state: string;
    plan: string;
    renewsAt?: number;
    endsAt?: number;
    /** When a subscription that was already replaced charged the person again. */
    strayChargeAt?: number;
    cancelError?: string;
  };
  /** Where the current plan came from. */
  renewal?: { kind: "manual" | "one_time" | "app_store" | "subscription"; endsAt?: number };
  lastCheckoutAt?: number;
  signInMethod: "password" | "oauth";
  emailVerified: boolean;
  /** Despite the names: AI tokens used this month, and the monthly limit (0 = unlimited). */
  dailyAiRequests: number;
  dailyAiLimit: number;
};

export type ProviderIncident = { at: number; kind: string; source: string; upstreamStatus: number };
export type UserList = {
  users: AdminUser[];
  totalUsers: number;
  paidUsers: number;
  /** Monthly AI tokens of the free plan. */
  dailyAiLimitPerUser?: number;
  /** Requests that the AI provider rejected, oldest first. */
  providerIncidents?: ProviderIncident[];
  /** Webhook calls of the payment provider, oldest first. Missing if no webhook is set up. */
  razorpayWebhooks?: { at: number; event: string; outcome: string }[];
  paymentBackfill?: { at: number; found: number; error?: string };
};

export type BillingSettings = {
  /** False if this deployment sells nothing. */
  available: boolean;
  autoRenew: boolean;
  plans: { plan: string; planId: string }[];
};

export type PlanId = "free" | "starter" | "pro" | "studio";
export type PlanChange = {
  /** Account id. Needed because an email address can be missing or shared by several accounts. */
  id?: string;
  kind?: "grant" | "payment";
  /** Null means no end date, which only a "grant" may have. */
  endsAt?: number | null;
};
export type PlanChangeResult = {
  email: string;
  plan: PlanId;
  accounts: Pick<AdminUser, "username" | "signInMethod">[];
  endsAt?: number;
  kind: "grant" | "payment";
};

export interface AdminApi extends RpcTarget {
  getSettings(): MaybePromise<AdminSettings>;
  setSiteName(name: string): MaybePromise<void>;
  /** PNG of at most 256 KiB. Null restores the default logo. */
  setSiteLogo(png: Uint8Array | null): MaybePromise<{ url: string } | null>;
  setAccentColor(color: string): MaybePromise<void>;
  setBanner(text: string, tone: BannerTone): MaybePromise<void>;
  setAnnouncement(text: string): MaybePromise<void>;
  setInstanceInstructions(text: string): MaybePromise<void>;

  /** Sorted by email address. */
  listUsers(): MaybePromise<UserList>;
  getBillingSettings(): MaybePromise<BillingSettings>;
  setAutoRenewPlans(on: boolean): MaybePromise<BillingSettings>;
  setUserBillingPlan(email: string, plan: PlanId, username: string, change: PlanChange): MaybePromise<PlanChangeResult>;

  /** Existing connections of the service are preserved. */
  setGatekeeperMode(vendorId: string, mode: AmbientMode): MaybePromise<void>;
  setResourceEnabled(vendorId: string, urlPattern: string, enabled: boolean): MaybePromise<void>;

  /** Null if the blueprint can't be featured. */
  isBlueprintFeatured(id: string): MaybePromise<boolean | null>;
  setBlueprintFeatured(id: string, featured: boolean): MaybePromise<void>;
  promoteFormat(blueprintId: string): MaybePromise<void>;
  updateFormat(blueprintId: string, changes: FormatChanges): MaybePromise<void>;
  removeFormat(blueprintId: string): MaybePromise<void>;
  /** Needs the ids of all formats, in the new order. */
  setFormatOrder(blueprintIds: string[]): MaybePromise<void>;

  listSites(): MaybePromise<PublishedSite[]>;
  setSitesDisabled(disabled: boolean): MaybePromise<void>;
  setSiteSuspended(slug: string, suspended: boolean, reason?: string): MaybePromise<void>;
  /** The domain's DNS must already point to this server. */
  setSiteDomain(slug: string, domain: string, on: boolean): MaybePromise<void>;

  /** Without `status`, returns all registrations. `pendingCount` ignores the filter. */
  listStartupRegistrations(status?: StartupStatus): MaybePromise<StartupRegistrationList>;
  /**
   * Decisions are final. Fails if the founder changed the application after `updatedAt`, so a reviewer can't decide on text they haven't
   * read.
   */
  approveStartupRegistration(username: string, updatedAt?: number): MaybePromise<StartupRegistration>;
  rejectStartupRegistration(username: string, reason: string, updatedAt?: number): MaybePromise<StartupRegistration>;
  resendStartupRegistrationEmail(username: string): MaybePromise<StartupRegistration>;
}
