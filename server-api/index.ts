/**
 * What the product's server answers: the objects of its RPC session at `/api`, written once for the studio that calls
 * them and the server that implements them. A call that the server doesn't know fails with "'name' is not a function".
 */
import type { RpcStub, RpcTarget } from "capnweb";
import type { AccountApi } from "./account.ts";
import type { Blueprint } from "./blueprints.ts";
import type { MaybePromise } from "./maybe-promise.ts";
import type { SharedChat } from "./shared-chat.ts";
import type { SharedWorkspace } from "./sharing.ts";
import type { OrgInvitation } from "./teams.ts";

export type * from "./account.ts";
export type * from "./actions.ts";
export type * from "./admin.ts";
export type * from "./api-keys.ts";
export type * from "./apps.ts";
export type * from "./billing.ts";
export type * from "./blueprints.ts";
export type * from "./chat.ts";
export type * from "./connections.ts";
export type * from "./models.ts";
export type * from "./purchases.ts";
export type * from "./shared-chat.ts";
export type * from "./sharing.ts";
export type * from "./startups.ts";
export type * from "./teams.ts";
export type * from "./workspace.ts";

/** A tone of the deployment's banner strip. */
export type BannerTone = "neutral" | "info" | "success" | "warning" | "danger" | "brand";

/** An outside provider whose accounts may sign in here. */
export type AuthVendor = { vendorId: string; displayName: string; logo?: { url: string } };

/** How this deployment is set up. Fields that an older server lacks are optional. */
export type ServerConfig = {
  siteName: string | null;
  siteLogo?: { url: string } | null;
  /** `#rrggbb` */
  accentColor?: string | null;
  /** Markdown shown above every page. */
  banner?: string | null;
  bannerColor?: BannerTone | null;
  /** One line in the top bar. */
  announcement?: string | null;
  coworkersEnabled?: boolean;
  coworkersUrl?: string | null;
  authVendors?: AuthVendor[];
  passwordAuthEnabled?: boolean;
  signupsEnabled?: boolean;
  emailVerificationRequired?: boolean;
  passwordResetEnabled?: boolean;
  billingEnabled?: boolean;
  /** What older servers send in place of `billingEnabled`. */
  stripeBillingEnabled?: boolean;
  cloudflareLimitsEnabled?: boolean;
  hostedAiLimitsEnabled?: boolean;
  /** No model answers until the person has given this server a key. */
  needsAiKey?: boolean;
};

/** A sign-in at an outside provider that is under way. Release it when the wait is over. */
export interface GatekeeperLoginAttempt extends RpcTarget {
  /** The session token, once the person has finished at the provider. */
  wait(): Promise<string>;
}

export type GatekeeperLoginOptions = {
  /** Asks for a claim, which still gives the token after the session or the window broke. */
  reclaimable?: boolean;
  /** Where the provider's last page sends the browser; only the application's own address is followed. */
  completionRedirect?: string;
};

export type GatekeeperLogin = {
  /** The provider's page for the person. */
  url: string;
  attempt: RpcStub<GatekeeperLoginAttempt>;
  claim?: string;
};

/**
 * The session's first object; it needs no sign-in. A password travels only as a 32-byte hash made on the page. Where a
 * call gives a session token or null, null means "refused"; a failure carries a sentence for people.
 */
export interface PublicApi extends RpcTarget {
  ping(): MaybePromise<number>;
  getServerConfig(): MaybePromise<ServerConfig>;
  /** The signed-in object. A refused token fails with "Invalid session token". */
  authenticate(token: string): MaybePromise<AccountApi>;

  /** Null when there is none with this id. */
  getBlueprint(id: string): MaybePromise<Blueprint | null>;
  /** The template as a file. */
  downloadBlueprint(id: string): MaybePromise<ReadableStream<Uint8Array>>;

  /** Null when the link was turned off or never existed. */
  getSharedChat(token: string): MaybePromise<SharedChat | null>;
  /** For whoever holds the link; null when it isn't valid any more. */
  describeShareLink(workspaceId: string, key: string): MaybePromise<SharedWorkspace | null>;
  describeOrgInvite(token: string): MaybePromise<OrgInvitation | null>;

  /** The id that salts the password hash of the account with this username or e-mail address, or null. */
  resolvePasswordLoginId(name: string): MaybePromise<string | null>;
  login(loginId: string, passwordHash: Uint8Array): MaybePromise<string | null>;
  /** Null when the username is taken. */
  createAccount(username: string, displayName: string, passwordHash: Uint8Array, email: string): MaybePromise<string | null>;

  requestPasswordReset(email: string): MaybePromise<void>;
  resetPasswordWithOtp(email: string, code: string, username: string, passwordHash: Uint8Array): MaybePromise<string | null>;
  resetPassword(linkToken: string, passwordHash: Uint8Array): MaybePromise<string | null>;

  verifyEmail(linkToken: string): MaybePromise<string | null>;
  verifyEmailOtp(email: string, code: string): MaybePromise<string | null>;
  resendVerificationEmail(email: string): MaybePromise<void>;

  startGatekeeperLogin(vendorId: string, options?: GatekeeperLoginOptions): MaybePromise<GatekeeperLogin>;
  /** Null while the person hasn't finished. */
  claimGatekeeperLogin(claim: string): MaybePromise<string | null>;
}
