/**
 * The server's RPC interface at `/api`, shared by the studio (client) and the server. Calls of methods that an older server lacks fail
 * with "'name' is not a function".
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

/** Colour of the banner at the top of every page. */
export type BannerTone = "neutral" | "info" | "success" | "warning" | "danger" | "brand";

/** An OAuth provider for signing in. */
export type AuthVendor = { vendorId: string; displayName: string; logo?: { url: string } };

/** Configuration of this deployment. Optional fields are missing on older servers. */
export type ServerConfig = {
  siteName: string | null;
  siteLogo?: { url: string } | null;
  accentColor?: string | null;
  /** Markdown, shown at the top of every page. */
  banner?: string | null;
  bannerColor?: BannerTone | null;
  /** One line of text in the top bar. */
  announcement?: string | null;
  coworkersEnabled?: boolean;
  coworkersUrl?: string | null;
  authVendors?: AuthVendor[];
  passwordAuthEnabled?: boolean;
  signupsEnabled?: boolean;
  emailVerificationRequired?: boolean;
  passwordResetEnabled?: boolean;
  billingEnabled?: boolean;
  /** Old name of `billingEnabled`, sent by older servers. */
  stripeBillingEnabled?: boolean;
  cloudflareLimitsEnabled?: boolean;
  hostedAiLimitsEnabled?: boolean;
  /** AI models work only after the person has entered an API key for this server. */
  needsAiKey?: boolean;
  /** Base URL of links for other people. Null if the server has no public address. */
  publicUrl?: string | null;
};

/** A pending OAuth sign-in. Release it after `wait` has settled. */
export interface GatekeeperLoginAttempt extends RpcTarget {
  /** Resolves with the session token after the person has signed in at the provider. */
  wait(): Promise<string>;
}

export type GatekeeperLoginOptions = {
  /** Requests a `claim` token. It returns the result of the sign-in even if the RPC session was lost or the window was closed. */
  reclaimable?: boolean;
  /** Redirect URL after the sign-in. The server ignores URLs outside this application, to prevent open redirects. */
  completionRedirect?: string;
};

export type GatekeeperLogin = {
  /** URL of the provider's sign-in page. */
  url: string;
  attempt: RpcStub<GatekeeperLoginAttempt>;
  claim?: string;
};

/**
 * First object of each RPC session; needs no sign-in. Pages send passwords only as a 32-byte hash. Methods that return a session token or
 * null return null if the sign-in was rejected. Error messages are sentences for the person.
 */
export interface PublicApi extends RpcTarget {
  /** `joinsMessages`: the page can receive large messages in parts. */
  ping(joinsMessages?: boolean): MaybePromise<number>;
  getServerConfig(): MaybePromise<ServerConfig>;
  /**
   * Fails with "Invalid session token" if the token is unknown or expired. `browserKey` is a random key of the browser. Attempts to sign in
   * with it later don't wait for those of strangers.
   */
  authenticate(token: string, browserKey?: string): MaybePromise<AccountApi>;

  /** Null if the blueprint doesn't exist. */
  getBlueprint(id: string): MaybePromise<Blueprint | null>;
  /** Returns the blueprint as a file for `importBlueprint`. */
  downloadBlueprint(id: string): MaybePromise<ReadableStream<Uint8Array>>;

  /** Null if the link is unknown or was disabled. */
  getSharedChat(token: string): MaybePromise<SharedChat | null>;
  /** Describes a workspace to a person who has its share link. Null if the link is no longer valid. */
  describeShareLink(workspaceId: string, key: string): MaybePromise<SharedWorkspace | null>;
  describeOrgInvite(token: string): MaybePromise<OrgInvitation | null>;

  /** Returns the salt for the password hash: the id of the account with this username or email address. Null if there is none. */
  resolvePasswordLoginId(name: string): MaybePromise<string | null>;
  login(loginId: string, passwordHash: Uint8Array, browserKey?: string): MaybePromise<string | null>;
  /** Returns null if the username is taken. */
  createAccount(username: string, displayName: string, passwordHash: Uint8Array, email: string): MaybePromise<string | null>;

  requestPasswordReset(email: string): MaybePromise<void>;
  resetPasswordWithOtp(email: string, code: string, username: string, passwordHash: Uint8Array): MaybePromise<string | null>;
  resetPassword(linkToken: string, passwordHash: Uint8Array): MaybePromise<string | null>;

  verifyEmail(linkToken: string): MaybePromise<string | null>;
  verifyEmailOtp(email: string, code: string): MaybePromise<string | null>;
  resendVerificationEmail(email: string): MaybePromise<void>;

  startGatekeeperLogin(vendorId: string, options?: GatekeeperLoginOptions): MaybePromise<GatekeeperLogin>;
  /** Returns null until the person has signed in at the provider. */
  claimGatekeeperLogin(claim: string): MaybePromise<string | null>;
}
