/** RPC interface of the signed-in account, and the entry point to its workspaces and connections. */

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

/** Privacy consents: optional data sharing that the product doesn't need to work. */
export type ConsentRecord = {
  analytics: boolean;
  /** Allows sending AI model providers more data than a request needs. */
  providerSharing: boolean;
  /** Null until the person was asked for consent. */
  answeredAt: Date | null;
};

export type Agent = { id: string; name: string; description?: string };

/** One run of an agent. Times are Unix timestamps in ms. */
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
  /** Null if the account isn't an administrator. */
  getAdminApi(): MaybePromise<AdminApi | null>;
  getConsent(): MaybePromise<ConsentRecord>;
  setConsent(choices: { analytics: boolean; providerSharing: boolean }): MaybePromise<ConsentRecord>;
  getUiFeatureFlags(): MaybePromise<Record<string, boolean>>;
  /** Revokes the session token of this session. */
  logout(): MaybePromise<void>;
  /** Ends all other sessions of the account. */
  changePassword(oldHash: Uint8Array, newHash: Uint8Array): MaybePromise<void>;
  /** False for accounts that only sign in through an OAuth provider. */
  hasPasswordLogin(): MaybePromise<boolean>;
  /** Returns sentences for the person about what other people lose when this account is deleted. */
  previewDeleteAccount(): MaybePromise<string[]>;
  /**
   * Deletes the account and everything it owns. `typed` confirms it: the username, or without one the email address, or else the display
   * name. Renewing subscriptions are cancelled first.
   */
  deleteAccount(typed: string): MaybePromise<void>;

  isEmailVerified(): MaybePromise<boolean>;
  resendOwnVerificationEmail(): MaybePromise<void>;

  setOwnDisplayName(name: string): MaybePromise<void>;
  /** JPEG of at most 256 KiB. Null removes the avatar. */
  setAvatar(jpeg: Uint8Array | null): MaybePromise<void>;
  /** Returns a JPEG, or an empty array if the account has no avatar. */
  getAvatar(userId: string): MaybePromise<Uint8Array>;
  isOnboardingCompleted(): MaybePromise<boolean>;
  completeOnboarding(): MaybePromise<void>;

  /** The first model is the default. */
  listModels(): MaybePromise<Model[]>;
  setPreferredModel(modelId: string | null): MaybePromise<void>;
  getAiConfig(): MaybePromise<AiConfig>;
  /** Model for small background work such as chat titles. Null if none is set. */
  getQuickModel(): MaybePromise<string | null>;
  setQuickModel(modelId: string | null): MaybePromise<void>;
  addModel(model: Model, config: OwnModelConfig): MaybePromise<void>;
  /** Deletes a custom model. Built-in models can't be deleted. */
  deleteModel(modelId: string): MaybePromise<void>;

  listOrgs(): MaybePromise<OrgList>;
  createOrg(name: string): MaybePromise<{ orgId: string }>;
  getOrg(orgId: string): MaybePromise<OrgDetail>;
  /** Cancels the team's renewal first. */
  deleteOrg(orgId: string): MaybePromise<void>;
  /** Returns the URL of the payment page for this number of seats. */
  createOrgCheckoutSession(orgId: string, seats: number): MaybePromise<{ url: string; note?: string }>;
  /** Sets the seats of a renewing team without a payment: the current number, or fewer from the next renewal on. */
  keepOrgSeats(orgId: string, seats: number): MaybePromise<void>;
  /** Returns the URL of the page where the team's plan can be cancelled. */
  createOrgBillingPortalSession(orgId: string): MaybePromise<{ url: string }>;
  removeOrgMember(orgId: string, username: string): MaybePromise<void>;
  revokeOrgInvite(orgId: string, tokenHash: string): MaybePromise<void>;
  /** Selects whose AI allowance is used. Null selects the person's own. */
  setActiveOrg(orgId: string | null): MaybePromise<void>;
  /** Only the account with this email address can use the invitation link. */
  inviteToOrg(orgId: string, email: string, role: OrgRole): MaybePromise<{ inviteUrl: string }>;
  describeOrgInvite(token: string): MaybePromise<OrgInvitation>;
  acceptOrgInvite(token: string): MaybePromise<JoinedOrg>;

  listAgentRuns(): MaybePromise<AgentRun[]>;
  listAgents(): MaybePromise<Agent[]>;
  createAgent(agent: { name: string }): MaybePromise<Agent>;
  /** Returns ready-made prompts that fit the typed text. */
  suggestPrompts(text: string): MaybePromise<{ prompt: string }[]>;
  /** Transcribes a WAV file of at most 2 MiB. Returns an empty string if it contains no speech. */
  transcribeSpeech(wav: Uint8Array): MaybePromise<string>;

  listBrimlos(): MaybePromise<BrimloSummary[]>;
  /**
   * Creates an empty workspace, only one for each idempotency key, unless that one was deleted. Supports pipelining: call its methods before
   * this promise resolves.
   */
  newBrimlo(key?: string | null): MaybePromise<Workspace>;
  /**
   * Opens a workspace. Supports pipelining: call its methods before this promise resolves. Errors have a `WorkspaceErrorCode` in `code`.
   * The server calls `configurator` if the workspace reads data that the person must be able to reach with their own accounts.
   */
  openBrimlo(
    workspaceId: string,
    shareKey?: string | null,
    configurator?: RpcStub<ObserverConfigurator> | null,
  ): MaybePromise<Workspace>;
  /** Hides another person's workspace from the list until it is opened again. */
  dismissSharedBrimlo(workspaceId: string): MaybePromise<void>;
  /** Returns the outputs found so far. While `catchingUp` is true, the server is still collecting: call again for the rest. */
  listOutputs(): MaybePromise<{ outputs: OutputEntry[]; catchingUp: boolean }>;
  listOutputFormats(): MaybePromise<OutputFormat[]>;
  /**
   * Creates a workspace with an app from a blueprint. Supports pipelining: call its methods before this promise resolves. `assignments`
   * maps the blueprint's binding names to connections. Bindings without an assignment stay unconnected.
   */
  newBrimloFromBlueprint(id: string, assignments?: Record<string, BindingAssignment>): MaybePromise<Workspace>;
  /** Blueprints that the administrators of this server recommend. */
  listFeaturedBlueprints(): MaybePromise<Blueprint[]>;
  /** Null if the blueprint belongs to another account. */
  getOwnBlueprint(id: string): MaybePromise<BlueprintOrigin | null>;
  /** Deletes an own blueprint whose workspace was deleted, or where its author may no longer build. */
  deleteOrphanedBlueprint(id: string): MaybePromise<void>;
  listOwnBlueprints(): MaybePromise<OwnBlueprint[]>;
  listLibraryBlueprints(): MaybePromise<LibraryBlueprint[]>;
  /** Null if the blueprint isn't in the library. `uploaded` is true if it was imported from a file. */
  isBlueprintInLibrary(id: string): MaybePromise<{ uploaded: boolean } | null>;
  addBlueprintToLibrary(id: string): MaybePromise<void>;
  /** Also deletes the blueprint if it was imported from a file. */
  removeBlueprintFromLibrary(id: string): MaybePromise<void>;
  isBlueprintPinned(id: string): MaybePromise<boolean>;
  /** Also adds another person's blueprint to the library. */
  setBlueprintPinned(id: string, pinned: boolean): MaybePromise<void>;
  /** Adds a file made by `downloadBlueprint` to the library. */
  importBlueprint(file: ReadableStream<Uint8Array>): MaybePromise<void>;

  /** Null if this server sells no domains. */
  getDomainShop(): MaybePromise<DomainShopState | null>;
  searchDomains(text: string): MaybePromise<DomainOffer[]>;
  setRegistrant(details: Registrant): MaybePromise<DomainShopState>;

  getBillingStatus(): MaybePromise<BillingStatus>;
  getCloudflareUsage(): MaybePromise<AiTokenUsage>;
  getBillingCatalog(): MaybePromise<BillingCatalog>;
  /** Cancels the renewal. The plan stays active until the end of the paid period. */
  cancelPlan(): MaybePromise<CancelledPlan>;
  listCloudflareAccounts(): MaybePromise<CloudflareAccount[]>;
  /** Selects the Cloudflare account that pays for usage above the free tokens. */
  selectCloudflareAccount(accountId: string): MaybePromise<void>;

  /** Creates an order. The purchase takes effect only after payment. */
  startCheckout(purchase: Purchase): MaybePromise<StartedCheckout>;
  confirmCheckout(proof: PaymentProof): MaybePromise<CheckoutResult>;
  /** Cancels the order after the payment window was closed. If it was paid before that, returns the result of the payment. */
  endCheckout(orderId: string): MaybePromise<CheckoutResult>;
  /** Returns the URL of the provider's payment page. Used if `startCheckout` returned no URL. */
  createTopUpSession(): MaybePromise<{ url: string }>;
  createCheckoutSession(planId: string): MaybePromise<{ url: string }>;

  listApiKeys(): MaybePromise<ApiKey[]>;
  /** `secret` is returned only here. */
  createApiKey(name: string): MaybePromise<{ secret: string; key: ApiKey }>;
  revokeApiKey(id: string): MaybePromise<void>;
  /** Whether the account has any API key, including its startup's. */
  hasApiKeys(): MaybePromise<boolean>;
  revokeAllApiKeys(): MaybePromise<void>;

  /** Null if the person hasn't applied. */
  getStartupRegistration(): MaybePromise<StartupRegistration | null>;
  /** Creates or updates the application. Fails after the decision. */
  submitStartupRegistration(application: StartupApplication): MaybePromise<void>;
  getStartupApiAccess(): MaybePromise<StartupApiAccess>;
  /** Replaces the previous key. `secret` is returned only here. */
  generateStartupApiKey(): MaybePromise<{ secret: string; access: StartupApiAccess }>;

  listGatekeeperApps(): MaybePromise<GatekeeperApp[]>;
  /** Returns the app's page, or null if the person doesn't have this app. */
  getGatekeeperApp(appId: string): MaybePromise<GatekeeperFrame | null>;
  listGatekeeperVendors(): MaybePromise<GatekeeperVendor[]>;
  listAddableGatekeepers(): MaybePromise<AddableGatekeeper[]>;
  /** Adds a service that needs no sign-in. */
  provisionAmbientAccount(vendorId: string): MaybePromise<void>;
  /** Sends all connected accounts, then `ready`, then each change until the subscription is released. */
  subscribeConnectedAccounts(
    listener: RpcStub<ConnectedAccountsListener>,
    options?: { includeForcedAutoProvisionedAccounts?: boolean },
  ): MaybePromise<Subscription>;
  /** Returns the URL of the vendor's sign-in page, for all of its resources or only for those of `urlPatterns`. */
  connectAccount(vendorId: string, urlPatterns?: string[]): MaybePromise<OpenedPage>;
  ensureAccountResources(accountId: string, urlPatterns: string[]): MaybePromise<OpenedPage>;
  reconnectAccount(accountId: string): MaybePromise<OpenedPage>;
  disconnectAccount(accountId: string): MaybePromise<void>;
  /** Returns the service's page on which the person picks a resource that matches `urlPattern`. */
  startResourceConfigurator(accountId: string, urlPattern: string): MaybePromise<GatekeeperFrame>;
}
