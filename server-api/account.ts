/** The signed-in object: a person's own account, and the way to their workspaces and connections. */

import type { RpcStub, RpcTarget } from "capnweb";
import type { AdminApi } from "./admin.ts";
import type { Answer } from "./answer.ts";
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
  whoami(): Answer<CurrentUser>;
  amIAdmin(): Answer<boolean>;
  /** Null for everybody else. */
  getAdminApi(): Answer<AdminApi | null>;
  getConsent(): Answer<ConsentRecord>;
  setConsent(choices: { analytics: boolean; providerSharing: boolean }): Answer<ConsentRecord>;
  getUiFeatureFlags(): Answer<Record<string, boolean>>;
  /** Ends this session: its token is refused from now on. */
  logout(): Answer<void>;
  /** Every other session of the account ends. */
  changePassword(oldHash: Uint8Array, newHash: Uint8Array): Answer<void>;
  /** Whether the person can sign in with a password. */
  hasPasswordLogin(): Answer<boolean>;
  /**
   * Deletes the account with all that it owns, once the person has typed their username; without one their e-mail address, or else
   * their name. What renews is ended before.
   */
  deleteAccount(typed: string): Answer<void>;

  isEmailVerified(): Answer<boolean>;
  resendOwnVerificationEmail(): Answer<void>;

  setOwnDisplayName(name: string): Answer<void>;
  /** A JPEG of at most 256 KiB, or null for none. */
  setAvatar(jpeg: Uint8Array | null): Answer<void>;
  /** The person's JPEG, empty for none. */
  getAvatar(userId: string): Answer<Uint8Array>;
  isOnboardingCompleted(): Answer<boolean>;
  completeOnboarding(): Answer<void>;

  /** The first is the default. */
  listModels(): Answer<Model[]>;
  setPreferredModel(modelId: string | null): Answer<void>;
  getAiConfig(): Answer<AiConfig>;
  /** The model for small work in the background, such as a chat's title; null for none. */
  getQuickModel(): Answer<string | null>;
  setQuickModel(modelId: string | null): Answer<void>;
  addModel(model: Model, config: OwnModelConfig): Answer<void>;
  /** Only what the person added themselves. */
  deleteModel(modelId: string): Answer<void>;

  listOrgs(): Answer<OrgList>;
  createOrg(name: string): Answer<{ orgId: string }>;
  getOrg(orgId: string): Answer<OrgDetail>;
  /** Its renewals are ended before. */
  deleteOrg(orgId: string): Answer<void>;
  /** The payment page for so many seats. */
  createOrgCheckoutSession(orgId: string, seats: number): Answer<{ url: string; note?: string }>;
  /** As many seats as a renewing team has, or fewer from its next renewal on: nothing is paid today. */
  keepOrgSeats(orgId: string, seats: number): Answer<void>;
  /** The page on which the team's plan can be ended. */
  createOrgBillingPortalSession(orgId: string): Answer<{ url: string }>;
  removeOrgMember(orgId: string, username: string): Answer<void>;
  revokeOrgInvite(orgId: string, tokenHash: string): Answer<void>;
  /** Null for the person's own allowance. */
  setActiveOrg(orgId: string | null): Answer<void>;
  /** The link is for the person with this address. */
  inviteToOrg(orgId: string, email: string, role: OrgRole): Answer<{ inviteUrl: string }>;
  describeOrgInvite(token: string): Answer<OrgInvitation>;
  acceptOrgInvite(token: string): Answer<JoinedOrg>;

  /** Newest first. */
  listAgentRuns(): Answer<AgentRun[]>;
  listAgents(): Answer<Agent[]>;
  createAgent(agent: { name: string }): Answer<Agent>;
  /** Ready-made prompts for what the person has typed so far. */
  suggestPrompts(text: string): Answer<{ prompt: string }[]>;
  /** Writes down what is said in a WAV file of at most 2 MiB; empty when nothing is. */
  transcribeSpeech(wav: Uint8Array): Answer<string>;

  listBrimlos(): Answer<BrimloSummary[]>;
  /** A new, empty workspace. Calls on it may be made before this one is answered. */
  newBrimlo(): Answer<Workspace>;
  /**
   * Calls on the workspace may be made before this one is answered. A failure carries a `WorkspaceErrorCode` in `code`. The
   * configurator is asked when the workspace reads data that this person's own accounts must be able to reach.
   */
  openBrimlo(
    workspaceId: string,
    shareKey?: string | null,
    configurator?: RpcStub<ObserverConfigurator> | null,
  ): Answer<Workspace>;
  /** Takes a workspace of another person off the list, until it is opened again. */
  dismissSharedBrimlo(workspaceId: string): Answer<void>;
  /** All that was gathered so far. While the server is `catchingUp`, the next call tells more. */
  listOutputs(): Answer<{ outputs: OutputEntry[]; catchingUp: boolean }>;
  listOutputFormats(): Answer<OutputFormat[]>;
  /**
   * A new workspace with an app made from a template. Calls on it may be made before this one is answered. The app is connected as
   * the assignments say, by the names of the template's bindings, and waits for the others.
   */
  newBrimloFromBlueprint(id: string, assignments?: Record<string, BindingAssignment>): Answer<Workspace>;
  /** Those that this server's people recommend. */
  listFeaturedBlueprints(): Answer<Blueprint[]>;
  /** Null for a template of somebody else. */
  getOwnBlueprint(id: string): Answer<BlueprintOrigin | null>;
  /** For an own template whose workspace is gone. */
  deleteOrphanedBlueprint(id: string): Answer<void>;
  listOwnBlueprints(): Answer<OwnBlueprint[]>;
  listLibraryBlueprints(): Answer<LibraryBlueprint[]>;
  /** Null when it isn't there; `uploaded` when the person brought it as a file. */
  isBlueprintInLibrary(id: string): Answer<{ uploaded: boolean } | null>;
  addBlueprintToLibrary(id: string): Answer<void>;
  /** An uploaded one is deleted with that. */
  removeBlueprintFromLibrary(id: string): Answer<void>;
  isBlueprintPinned(id: string): Answer<boolean>;
  /** Another person's template comes into the library with it. */
  setBlueprintPinned(id: string, pinned: boolean): Answer<void>;
  /** Takes the file that `downloadBlueprint` gave, into the library. */
  importBlueprint(file: ReadableStream<Uint8Array>): Answer<void>;

  /** Null where no domains are sold. */
  getDomainShop(): Answer<DomainShopState | null>;
  searchDomains(text: string): Answer<DomainOffer[]>;
  setRegistrant(details: Registrant): Answer<DomainShopState>;

  getBillingStatus(): Answer<BillingStatus>;
  getCloudflareUsage(): Answer<AiTokenUsage>;
  getBillingCatalog(): Answer<BillingCatalog>;
  /** What is paid for stays until its end. */
  cancelPlan(): Answer<CancelledPlan>;
  listCloudflareAccounts(): Answer<CloudflareAccount[]>;
  /** Chooses the account that pays beyond the free tokens. */
  selectCloudflareAccount(accountId: string): Answer<void>;

  /** Nothing is bought until it is paid. */
  startCheckout(purchase: Purchase): Answer<StartedCheckout>;
  confirmCheckout(proof: PaymentProof): Answer<CheckoutResult>;
  /** For a payment window that was closed: the order can't be paid any more. Answers what came of it if it was paid before. */
  endCheckout(orderId: string): Answer<CheckoutResult>;
  /** The provider's page for tokens or for a plan, where a started checkout came without one. */
  createTopUpSession(): Answer<{ url: string }>;
  createCheckoutSession(planId: string): Answer<{ url: string }>;

  listApiKeys(): Answer<ApiKey[]>;
  /** The one time that the key is told. */
  createApiKey(name: string): Answer<{ secret: string; key: ApiKey }>;
  /** It is refused from the next request on. */
  revokeApiKey(id: string): Answer<void>;

  /** Null before the person has applied. */
  getStartupRegistration(): Answer<StartupRegistration | null>;
  /** Applies, or changes what was sent, until there is a decision. */
  submitStartupRegistration(application: StartupApplication): Answer<void>;
  getStartupApiAccess(): Answer<StartupApiAccess>;
  /** The one time that the key is told. The one before ends with it. */
  generateStartupApiKey(): Answer<{ secret: string; access: StartupApiAccess }>;

  listGatekeeperApps(): Answer<GatekeeperApp[]>;
  /** The page of one of those; null when the person doesn't have it. */
  getGatekeeperApp(appId: string): Answer<GatekeeperFrame | null>;
  listGatekeeperVendors(): Answer<GatekeeperVendor[]>;
  listAddableGatekeepers(): Answer<AddableGatekeeper[]>;
  /** Adds a service that needs no sign-in. */
  provisionAmbientAccount(vendorId: string): Answer<void>;
  /** Tells the listener every connected account, then `ready`, then each change, until the subscription is released. */
  subscribeConnectedAccounts(
    listener: RpcStub<ConnectedAccountsListener>,
    options?: { includeForcedAutoProvisionedAccounts?: boolean },
  ): Answer<Subscription>;
  /** The vendor's page where the person connects an account, for all its resources or those of the patterns. */
  connectAccount(vendorId: string, urlPatterns?: string[]): Answer<OpenedPage>;
  ensureAccountResources(accountId: string, urlPatterns: string[]): Answer<OpenedPage>;
  reconnectAccount(accountId: string): Answer<OpenedPage>;
  disconnectAccount(accountId: string): Answer<void>;
  /** The service's page on which the person picks one resource of the pattern. */
  startResourceConfigurator(accountId: string, urlPattern: string): Answer<GatekeeperFrame>;
}
