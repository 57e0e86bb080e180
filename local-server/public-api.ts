import type { GatekeeperLoginOptions, PublicApi, ServerConfig } from "../server-api/index.ts";
import { AccountTarget } from "./accounts/account-api.ts";
import { PageTarget } from "./page-target.ts";
import { PublicError } from "./public-error.ts";
import type { Services } from "./services.ts";
import { shownSettings } from "./settings.ts";

/** A page's connection: when it is over, and how to end it. */
export type Connection = { closed: AbortSignal; close: () => void };

/** What a studio page can ask for before anyone has signed in. */
export class PublicApiTarget extends PageTarget implements PublicApi {
  #services: Services;
  #connection: Connection;

  constructor(services: Services, connection: Connection) {
    super();
    this.#services = services;
    this.#connection = connection;
  }

  ping() {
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
  authenticate(token: string) {
    const session = this.#services.accounts.sessions.find(token);
    if (!session) throw new PublicError("Invalid session token");
    const connection = this.#connection;
    // Signed out from elsewhere, the page comes back with the same token and learns that it isn't good any more.
    const leave = () => session.signal.reason !== connection && connection.close();
    session.signal.addEventListener("abort", leave, { once: true, signal: connection.closed });
    return new AccountTarget(this.#services, session, connection);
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
  login(loginId: string, passwordHash: Uint8Array) {
    return this.#services.accounts.signIn(loginId, passwordHash);
  }
  createAccount(username: string, displayName: string, passwordHash: Uint8Array, email: string) {
    return this.#services.accounts.create(username, displayName, passwordHash, email);
  }

  requestPasswordReset(email: string) {
    this.#services.accounts.requestPasswordReset(email);
  }
  resetPasswordWithOtp(email: string, code: string, username: string, passwordHash: Uint8Array) {
    return this.#services.accounts.resetWithCode(email, code, username, passwordHash);
  }
  resetPassword(linkToken: string, passwordHash: Uint8Array) {
    return this.#services.accounts.resetWithLink(linkToken, passwordHash);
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

/** What the pages of e-mailed links ask for, and nothing that begins without the token of such a link or of a session. */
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

/** The session that a link's page was given, which it ends at once. */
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
  logout() {
    this.#account.logout();
  }
}
