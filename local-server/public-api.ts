import { createKeyedQueue } from "../app/common/keyed-queue.ts";
import type { GatekeeperLoginOptions, PublicApi, ServerConfig } from "../server-api/index.ts";
import { AccountTarget } from "./accounts/account-api.ts";
import { PageTarget } from "./page-target.ts";
import { PublicError } from "./public-error.ts";
import type { Services } from "./services.ts";
import { shownSettings } from "./settings.ts";

/**
 * A page's connection: the signal that it is closed, a function that closes it, one to call when the page has signed in, and one to send large
 * messages in parts from now on.
 */
export type Connection = {
  closed: AbortSignal;
  close: () => void;
  signedIn: (accountId: string) => void;
  splitMessages: () => void;
};

/** The RPC methods of the studio that need no sign-in. */
export class PublicApiTarget extends PageTarget implements PublicApi {
  #services: Services;
  #connection: Connection;
  #inQueue = createKeyedQueue();

  constructor(services: Services, connection: Connection) {
    super();
    this.#services = services;
    this.#connection = connection;
  }
  /** Runs the connection's password checks sequentially. So connections take turns, and one with many attempts doesn't delay the others. */
  #inTurn<Result>(check: () => Promise<Result>): Promise<Result> {
    return this.#inQueue("password", async () => {
      if (this.#connection.closed.aborted) throw new PublicError("The connection was closed.");
      return check();
    });
  }

  ping(joinsMessages = false) {
    if (joinsMessages === true) this.#connection.splitMessages();
    return Date.now();
  }
  getServerConfig(): ServerConfig {
    const { settings, ownUrl, siteLogo, ai } = this.#services;
    return {
      ...shownSettings(settings()),
      siteLogo: siteLogo.get(),
      needsAiKey: ai.off !== null,
      coworkersUrl: settings().coworkersEnabled ? `${ownUrl}/coworkers` : null,
    };
  }
  authenticate(token: string, browserKey?: string) {
    const { accounts } = this.#services;
    const session = accounts.sessions.find(token);
    if (!session) throw new PublicError("Invalid session token");
    accounts.knownBrowsers.add(session.accountId, browserKey);
    const connection = this.#connection;
    connection.signedIn(session.accountId);
    // Disconnects the page when its session is ended elsewhere. The page reconnects with the same token and learns that it is invalid.
    const leave = () => session.signal.reason !== connection && connection.close();
    session.signal.addEventListener("abort", leave, { once: true, signal: connection.closed });
    return new AccountTarget(this.#services, { ...session, closed: connection.closed }, connection);
  }

  getBlueprint(id: string) {
    return this.#services.blueprints.read(id);
  }
  downloadBlueprint(id: string) {
    return this.#services.blueprints.download(id);
  }

  getSharedChat(token: string) {
    return this.#services.sharedChats.read(token);
  }
  describeShareLink(workspaceId: string, key: string) {
    return this.#services.workspaces.sharing.describeLink(String(workspaceId), String(key));
  }
  describeOrgInvite(token: string) {
    return this.#services.teams.describeInvitation(token);
  }

  resolvePasswordLoginId(name: string) {
    return this.#services.accounts.loginIdOf(name);
  }
  login(loginId: string, passwordHash: Uint8Array, browserKey?: string) {
    return this.#inTurn(() => this.#services.accounts.signIn(loginId, passwordHash, browserKey));
  }
  createAccount(username: string, displayName: string, passwordHash: Uint8Array, email: string) {
    return this.#inTurn(() => this.#services.accounts.create(username, displayName, passwordHash, email));
  }

  requestPasswordReset(email: string) {
    this.#services.accounts.requestPasswordReset(email);
  }
  resetPasswordWithOtp(email: string, code: string, username: string, passwordHash: Uint8Array) {
    return this.#inTurn(() => this.#services.accounts.resetWithCode(email, code, username, passwordHash));
  }
  resetPassword(linkToken: string, passwordHash: Uint8Array) {
    return this.#inTurn(() => this.#services.accounts.resetWithLink(linkToken, passwordHash));
  }

  verifyEmail(linkToken: string) {
    return this.#services.accounts.verifyLink(linkToken);
  }
  verifyEmailOtp(email: string, code: string) {
    return this.#services.accounts.verifyCode(email, code);
  }
  resendVerificationEmail(email: string) {
    this.#services.accounts.resendVerification(email);
  }

  startGatekeeperLogin(vendorId: string, options?: GatekeeperLoginOptions) {
    return this.#services.outsideLogin.start(vendorId, options);
  }
  claimGatekeeperLogin(claim: string) {
    return this.#services.outsideLogin.claim(claim);
  }
}

/**
 * The RPC methods for pages that e-mailed links open. Each method but `ping` and `getServerConfig` needs a link's token or a session token.
 */
export class LinkPagesTarget extends PageTarget {
  #studio: PublicApiTarget;

  constructor(studio: PublicApiTarget) {
    super();
    this.#studio = studio;
  }

  ping() {
    return this.#studio.ping();
  }
  getServerConfig() {
    return this.#studio.getServerConfig();
  }
  verifyEmail(linkToken: string) {
    return this.#studio.verifyEmail(linkToken);
  }
  resetPassword(linkToken: string, passwordHash: Uint8Array) {
    return this.#studio.resetPassword(linkToken, passwordHash);
  }
  authenticate(token: string) {
    return new LinkSession(this.#studio.authenticate(token));
  }
}

/** The restricted session of a link page: it may only change the password, revoke the API keys and sign out. */
class LinkSession extends PageTarget {
  #account: AccountTarget;

  constructor(account: AccountTarget) {
    super();
    this.#account = account;
  }

  whoami() {
    return this.#account.whoami();
  }
  changePassword(oldHash: Uint8Array, newHash: Uint8Array) {
    return this.#account.changePassword(oldHash, newHash);
  }
  hasApiKeys() {
    return this.#account.hasApiKeys();
  }
  revokeAllApiKeys() {
    this.#account.revokeAllApiKeys();
  }
  logout() {
    this.#account.logout();
  }
}
