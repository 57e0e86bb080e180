/** The signed-in object: a person's own account, and the way to their workspaces and connections. */

import type { RpcStub, RpcTarget } from "capnweb";
import type { AdminApi } from "./admin.ts";
import type { ApiKey } from "./api-keys.ts";
import type { AiTokenUsage, BillingCatalog, BillingStatus, CancelledPlan, CloudflareAccount } from "./billing.ts";
import type { BindingAssignment, Blueprint, BlueprintOrigin } from "./blueprints.ts";
import type { Model } from "./chat.ts";
import type {
  AddableGatekeeper,
  ConnectedAccountsListener,
  GatekeeperApp,
  GatekeeperFrame,
  GatekeeperVendor,
  OpenedPage,
  Subscription,
} from "./connections.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { AiConfig, OwnModelConfig } from "./models.ts";
import type {
  CheckoutResult,
  DomainOffer,
  DomainShopState,
  PaymentProof,
  Purchase,
  Registrant,
  StartedCheckout,
} from "./purchases.ts";
import type { StartupApiAccess, StartupApplication, StartupRegistration } from "./startups.ts";
import type { JoinedOrg, OrgDetail, OrgInvitation, OrgList, OrgRole } from "./teams.ts";
import type {
  BrimloSummary,
  LibraryBlueprint,
  ObserverConfigurator,
  OutputEntry,
  OutputFormat,
  OwnBlueprint,
  Workspace,
} from "./workspace.ts";

export type CurrentUser = { id: string; name: string; email: string | null; username: string | null };

/** What the person lets others do with their data beyond what running the product takes. */
export type ConsentRecord = {
  analytics: boolean;
  /** Sharing more with the models' providers than a request needs. */
  providerSharing: boolean;
  /** Null until they were asked. */
  answeredAt: Date | null;
};

/** A named assistant that a chat can run as. */
export type Agent = { id: string; name: string; description?: string };

/** One stretch of an agent's work. Times are milliseconds since 1970. */
export type AgentRun = {
  runId: string;
  runtime: "cloud" | "coworker" | "local";
  agentName: string;
  contextTitle?: string;
  contextId?: string;
  status: "running" | "completed" | "failed" | "cancelled";
  error?: string;
  startedAt: number;
  endedAt?: number;
};

export interface AccountApi extends RpcTarget {
  whoami(): MaybePromise<CurrentUser>;
  amIAdmin(): MaybePromise<boolean>;
  /** Null for everybody else. */
  getAdminApi(): MaybePromise<AdminApi | null>;
  getConsent(): MaybePromise<ConsentRecord>;
  setConsent(choices: { analytics: boolean; providerSharing: boolean }): MaybePromise<ConsentRecord>;
  getUiFeatureFlags(): MaybePromise<Record<string, boolean>>;
  /** Ends this session: its token is refused from now on. */
  logout(): MaybePromise<void>;
  /** Every other session of the account ends. */
  changePassword(oldHash: Uint8Array, newHash: Uint8Array): MaybePromise<void>;
  /** Whether the person can sign in with a password. */
  hasPasswordLogin(): MaybePromise<boolean>;
  /** What becomes of other people then, in whole sentences. */
  previewDeleteAccount(): MaybePromise<string[]>;
  /**
   * Deletes the account with all that it owns, once the person has typed their username; without one their e-mail address, or else
   * their name. What renews is ended before.
   */
  deleteAccount(typed: string): MaybePromise<void>;

  isEmailVerified(): MaybePromise<boolean>;
  resendOwnVerificationEmail(): MaybePromise<void>;

  setOwnDisplayName(name: string): MaybePromise<void>;
  /** A JPEG of at most 256 KiB, or null for none. */
  setAvatar(jpeg: Uint8Array | null): MaybePromise<void>;
  /** The person's JPEG, empty for none. */
  getAvatar(userId: string): MaybePromise<Uint8Array>;
  isOnboardingCompleted(): MaybePromise<boolean>;
  completeOnboarding(): MaybePromise<void>;

  /** The first is the default. */
  listModels(): MaybePromise<Model[]>;
  setPreferredModel(modelId: string | null): MaybePromise<void>;
  getAiConfig(): MaybePromise<AiConfig>;
  /** The model for small work in the background, such as a chat's title; null for none. */
  getQuickModel(): MaybePromise<string | null>;
  setQuickModel(modelId: string | null): MaybePromise<void>;
  addModel(model: Model, config: OwnModelConfig): MaybePromise<void>;
  /** Only what the person added themselves. */
  deleteModel(modelId: string): MaybePromise<void>;

  listOrgs(): MaybePromise<OrgList>;
  createOrg(name: string): MaybePromise<{ orgId: string }>;
  getOrg(orgId: string): MaybePromise<OrgDetail>;
  /** Its renewals are ended before. */
  deleteOrg(orgId: string): MaybePromise<void>;
  /** The payment page for so many seats. */
  createOrgCheckoutSession(orgId: string, seats: number): MaybePromise<{ url: string; note?: string }>;
  /** As many seats as a renewing team has, or fewer from its next renewal on: nothing is paid today. */
  keepOrgSeats(orgId: string, seats: number): MaybePromise<void>;
  /** The page on which the team's plan can be ended. */
  createOrgBillingPortalSession(orgId: string): MaybePromise<{ url: string }>;
  removeOrgMember(orgId: string, username: string): MaybePromise<void>;
  revokeOrgInvite(orgId: string, tokenHash: string): MaybePromise<void>;
  /** Null for the person's own allowance. */
  setActiveOrg(orgId: string | null): MaybePromise<void>;
  /** The link is for the person with this address. */
  inviteToOrg(orgId: string, email: string, role: OrgRole): MaybePromise<{ inviteUrl: string }>;
  describeOrgInvite(token: string): MaybePromise<OrgInvitation>;
  acceptOrgInvite(token: string): MaybePromise<JoinedOrg>;

  /** Newest first. */
  listAgentRuns(): MaybePromise<AgentRun[]>;
  listAgents(): MaybePromise<Agent[]>;
  createAgent(agent: { name: string }): MaybePromise<Agent>;
  /** Ready-made prompts for what the person has typed so far. */
  suggestPrompts(text: string): MaybePromise<{ prompt: string }[]>;
  /** Writes down what is said in a WAV file of at most 2 MiB; empty when nothing is. */
  transcribeSpeech(wav: Uint8Array): MaybePromise<string>;

  listBrimlos(): MaybePromise<BrimloSummary[]>;
  /** A new, empty workspace. Calls on it may be made before this one is answered. */
  newBrimlo(): MaybePromise<Workspace>;
  /**
   * Calls on the workspace may be made before this one is answered. A failure carries a `WorkspaceErrorCode` in `code`. The
   * configurator is asked when the workspace reads data that this person's own accounts must be able to reach.
   */
  openBrimlo(
    workspaceId: string,
    shareKey?: string | null,
    configurator?: RpcStub<ObserverConfigurator> | null,
  ): MaybePromise<Workspace>;
  /** Takes a workspace of another person off the list, until it is opened again. */
  dismissSharedBrimlo(workspaceId: string): MaybePromise<void>;
  /** All that was gathered so far. While the server is `catchingUp`, the next call tells more. */
  listOutputs(): MaybePromise<{ outputs: OutputEntry[]; catchingUp: boolean }>;
  listOutputFormats(): MaybePromise<OutputFormat[]>;
  /**
   * A new workspace with an app made from a template. Calls on it may be made before this one is answered. The app is connected as
   * the assignments say, by the names of the template's bindings, and waits for the others.
   */
  newBrimloFromBlueprint(id: string, assignments?: Record<string, BindingAssignment>): MaybePromise<Workspace>;
  /** Those that this server's people recommend. */
  listFeaturedBlueprints(): MaybePromise<Blueprint[]>;
  /** Null for a template of somebody else. */
  getOwnBlueprint(id: string): MaybePromise<BlueprintOrigin | null>;
  /** For an own template whose workspace is gone. */
  deleteOrphanedBlueprint(id: string): MaybePromise<void>;
  listOwnBlueprints(): MaybePromise<OwnBlueprint[]>;
  listLibraryBlueprints(): MaybePromise<LibraryBlueprint[]>;
  /** Null when it isn't there; `uploaded` when the person brought it as a file. */
  isBlueprintInLibrary(id: string): MaybePromise<{ uploaded: boolean } | null>;
  addBlueprintToLibrary(id: string): MaybePromise<void>;
  /** An uploaded one is deleted with that. */
  removeBlueprintFromLibrary(id: string): MaybePromise<void>;
  isBlueprintPinned(id: string): MaybePromise<boolean>;
  /** Another person's template comes into the library with it. */
  setBlueprintPinned(id: string, pinned: boolean): MaybePromise<void>;
  /** Takes the file that `downloadBlueprint` gave, into the library. */
  importBlueprint(file: ReadableStream<Uint8Array>): MaybePromise<void>;

  /** Null where no domains are sold. */
  getDomainShop(): MaybePromise<DomainShopState | null>;
  searchDomains(text: string): MaybePromise<DomainOffer[]>;
  setRegistrant(details: Registrant): MaybePromise<DomainShopState>;

  getBillingStatus(): MaybePromise<BillingStatus>;
  getCloudflareUsage(): MaybePromise<AiTokenUsage>;
  getBillingCatalog(): MaybePromise<BillingCatalog>;
  /** What is paid for stays until its end. */
  cancelPlan(): MaybePromise<CancelledPlan>;
  listCloudflareAccounts(): MaybePromise<CloudflareAccount[]>;
  /** Chooses the account that pays beyond the free tokens. */
  selectCloudflareAccount(accountId: string): MaybePromise<void>;

  /** Nothing is bought until it is paid. */
  startCheckout(purchase: Purchase): MaybePromise<StartedCheckout>;
  confirmCheckout(proof: PaymentProof): MaybePromise<CheckoutResult>;
  /** For a payment window that was closed: the order can't be paid any more. Answers what came of it if it was paid before. */
  endCheckout(orderId: string): MaybePromise<CheckoutResult>;
  /** The provider's page for tokens or for a plan, where a started checkout came without one. */
  createTopUpSession(): MaybePromise<{ url: string }>;
  createCheckoutSession(planId: string): MaybePromise<{ url: string }>;

  listApiKeys(): MaybePromise<ApiKey[]>;
  /** The one time that the key is told. */
  createApiKey(name: string): MaybePromise<{ secret: string; key: ApiKey }>;
  /** It is refused from the next request on. */
  revokeApiKey(id: string): MaybePromise<void>;

  /** Null before the person has applied. */
  getStartupRegistration(): MaybePromise<StartupRegistration | null>;
  /** Applies, or changes what was sent, until there is a decision. */
  submitStartupRegistration(application: StartupApplication): MaybePromise<void>;
  getStartupApiAccess(): MaybePromise<StartupApiAccess>;
  /** The one time that the key is told. The one before ends with it. */
  generateStartupApiKey(): MaybePromise<{ secret: string; access: StartupApiAccess }>;

  listGatekeeperApps(): MaybePromise<GatekeeperApp[]>;
  /** The page of one of those; null when the person doesn't have it. */
  getGatekeeperApp(appId: string): MaybePromise<GatekeeperFrame | null>;
  listGatekeeperVendors(): MaybePromise<GatekeeperVendor[]>;
  listAddableGatekeepers(): MaybePromise<AddableGatekeeper[]>;
  /** Adds a service that needs no sign-in. */
  provisionAmbientAccount(vendorId: string): MaybePromise<void>;
  /** Tells the listener every connected account, then `ready`, then each change, until the subscription is released. */
  subscribeConnectedAccounts(
    listener: RpcStub<ConnectedAccountsListener>,
    options?: { includeForcedAutoProvisionedAccounts?: boolean },
  ): MaybePromise<Subscription>;
  /** The vendor's page where the person connects an account, for all its resources or those of the patterns. */
  connectAccount(vendorId: string, urlPatterns?: string[]): MaybePromise<OpenedPage>;
  ensureAccountResources(accountId: string, urlPatterns: string[]): MaybePromise<OpenedPage>;
  reconnectAccount(accountId: string): MaybePromise<OpenedPage>;
  disconnectAccount(accountId: string): MaybePromise<void>;
  /** The service's page on which the person picks one resource of the pattern. */
  startResourceConfigurator(accountId: string, urlPattern: string): MaybePromise<GatekeeperFrame>;
}
