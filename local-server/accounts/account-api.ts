/*
 * These methods answer the calls of a signed-in page. Most of them look up the account behind the
 * session and hand its id, or the account itself, to one of the services, which do the work. Two
 * getters guard that lookup: one demands a live session and an existing account, the other also
 * demands that the account may work here, and many methods that create, connect or buy something
 * use the stricter one. Methods that open a workspace return a further RPC object bound to the
 * same session. The only state that changes here is the count of workspaces whose outputs were
 * listed.
 */
import type { RpcStub } from "capnweb";
import type {
  AccountApi,
  BindingAssignment,
  ConnectedAccountsListener,
  Model,
  ObserverConfigurator,
  OrgRole,
  OutputEntry,
  OwnModelConfig,
  PaymentProof,
  Purchase,
  Registrant,
  StartupApplication,
} from "../../server-api/index.ts";
import { transcribe } from "../models/transcribe.ts";
import { PageTarget } from "../page-target.ts";
import { PublicError } from "../public-error.ts";
import type { Services } from "../services.ts";
import { WorkspaceTarget } from "../workspaces/workspace-api.ts";
import type { Account } from "./accounts.ts";
import { AdminTarget } from "./admin-api.ts";
import type { Session } from "./sessions.ts";

/** Number of workspaces whose outputs one call lists. */
const GATHERED_AT_ONCE = 200;

/** The RPC object of a signed-in account, valid as long as its session token. */
export class AccountTarget extends PageTarget implements AccountApi {
  /**
   * In both methods named here, the long value is the parameter at index 0: the image and the
   * recording.
   */
  static override readonly takesLongTexts = { setAvatar: 0, transcribeSpeech: 0 };
  #services: Services;
  #session: Session;
  /**
   * Used at sign-out, to tell the window that asked for it from other windows of the same session.
   */
  #connection: object;
  /** Number of workspaces whose outputs were returned to this session. */
  #gathered = 0;

  constructor(services: Services, session: Session, connection: object) {
    super();
    this.#services = services;
    this.#session = session;
    this.#connection = connection;
  }

  /**
   * Looks the account up again at each use, so an ended session or a deleted account takes effect
   * at the next call, even for an object the page has held for long. Both cases give the same
   * error. Keep the result in a local variable only within one call.
   */
  get #me(): Account {
    const account = this.#session.signal.aborted ? null : this.#services.accounts.get(this.#session.accountId);
    if (!account) throw new PublicError("Invalid session token");
    return account;
  }
  /** The account, if it may work here. Throws if its e-mail address must be verified first. */
  get #worker(): Account {
    // Going through the basic check first means that an ended session is reported as such and not
    // as an unverified address.
    const account = this.#me;
    if (!mayWork(account, this.#services)) throw new PublicError("Verify your email to go on.");
    return account;
  }

  whoami() {
    // Picks the fields one by one, so that the rest of the account, such as its preferred model,
    // isn't sent to the page. The username is null for an account that came from an outside
    // provider.
    const { id, name, email, username } = this.#me;
    return { id, name, email, username };
  }
  amIAdmin() {
    // The name is put in lower case before the lookup, so "Ann" is found if the set holds "ann".
    // An entry with capitals would match nobody.
    return this.#services.admins.has(this.#me.username?.toLowerCase() ?? "");
  }
  getAdminApi() {
    // Others get null, not an error. The admin object receives a function and not a result, so it
    // can ask again later whether the account is still an admin; that question throws once the
    // session has ended. The username, in contrast, is read once, here.
    return this.amIAdmin() ? new AdminTarget(this.#services, () => this.amIAdmin(), this.#me.username ?? "") : null;
  }
  getConsent() {
    return this.#services.accounts.consentOf(this.#me.id);
  }
  setConsent(choices: { analytics: boolean; providerSharing: boolean }) {
    return this.#services.accounts.consent(this.#me.id, choices);
  }
  getUiFeatureFlags() {
    return this.#services.settings().featureFlags;
  }
  logout() {
    // Takes the session as it is, without looking up the account, so signing out doesn't depend on
    // the account still being there.
    this.#services.accounts.sessions.end(this.#session, this.#connection);
  }
  async changePassword(oldHash: Uint8Array, newHash: Uint8Array) {
    // Gets the session and not just the account id, because this session survives the change while
    // the others of the account end.
    await this.#services.accounts.changePassword(this.#session, oldHash, newHash);
  }

  hasPasswordLogin() {
    return this.#services.accounts.hasPassword(this.#me.id);
  }
  previewDeleteAccount() {
    return this.#services.accountRemoval.concerns(this.#me.id);
  }
  async deleteAccount(typed: string) {
    await this.#services.accountRemoval.remove(this.#me, typed);
  }

  isEmailVerified() {
    return this.#me.verified;
  }
  resendOwnVerificationEmail() {
    this.#services.accounts.resendOwnVerification(this.#me.id);
  }

  setOwnDisplayName(name: string) {
    this.#services.accounts.rename(this.#me.id, name);
  }
  setAvatar(jpeg: Uint8Array | null) {
    this.#services.accounts.setAvatar(this.#me.id, jpeg);
  }
  getAvatar(userId: string) {
    // The getter throws and never returns a falsy value, so the left side serves purely as the
    // sign-in check and the result is that of the right side. Other methods that need no account
    // id use the same form; dropping the left side would let ended sessions through.
    return this.#me && this.#services.accounts.avatar(userId);
  }
  isOnboardingCompleted() {
    return this.#me.onboarded;
  }
  completeOnboarding() {
    this.#services.accounts.finishOnboarding(this.#me.id);
  }

  listModels(): Model[] {
    const { preferredModel } = this.#me;
    const models = this.#services.ai.modelsOf(this.#me.id);
    // Moves the preferred model to the front and keeps the order of the others: with models a, b,
    // c and b preferred, the result is b, a, c. If none is preferred, or the preferred one is no
    // longer offered, the order stays as it was. Transcription relies on this, as it takes the
    // first entry.
    return [...models.filter(({ id }) => id === preferredModel), ...models.filter(({ id }) => id !== preferredModel)];
  }
  setPreferredModel(modelId: string | null) {
    this.#services.accounts.preferModel(this.#me.id, modelId);
  }
  getAiConfig() {
    const { aiGateway, aiProviders, billingEnabled } = this.#services.settings();
    // Models count as hosted only if the gateway and billing are both on. With the gateway off,
    // the list of providers is still returned, but addModel doesn't apply it.
    return { enabled: aiGateway, hosted: aiGateway && billingEnabled, enabledProviders: aiProviders };
  }
  getQuickModel() {
    return this.#services.ownModels.quick(this.#me.id);
  }
  setQuickModel(modelId: string | null) {
    this.#services.ownModels.setQuick(this.#me.id, modelId);
  }
  addModel(model: Model, config: OwnModelConfig) {
    const { enabled, hosted, enabledProviders } = this.getAiConfig();
    // A hosted server refuses every model. With the gateway on but no billing, the provider must
    // be in the enabled list, and a missing config fails here because undefined isn't in it. With
    // the gateway off, neither condition holds and any provider passes.
    if (hosted || (enabled && !enabledProviders.includes(config?.provider)))
      throw new PublicError("This server offers no further models of this provider.");
    // Ids of built-in models are reserved. An id that one of the account's own models uses isn't
    // stopped here but goes on to the service.
    if (this.listModels().some(({ id, builtIn }) => builtIn && id === model?.id))
      throw new PublicError("This model is there already.");
    this.#services.ownModels.add(this.#worker.id, model, config);
  }
  deleteModel(modelId: string) {
    this.#services.ownModels.remove(this.#me.id, modelId);
  }

  listOrgs() {
    return this.#services.teams.list(this.#me.id);
  }
  createOrg(name: string) {
    return this.#services.teams.create(this.#worker.id, name);
  }
  getOrg(orgId: string) {
    return this.#services.teams.detail(this.#me.id, orgId);
  }
  deleteOrg(orgId: string) {
    this.#services.teams.remove(this.#me.id, orgId);
  }
  createOrgCheckoutSession(orgId: string, seats: number) {
    return this.#services.teams.buySeats(this.#worker, orgId, seats);
  }
  keepOrgSeats(orgId: string, seats: number) {
    this.#services.teams.keepSeats(this.#me.id, orgId, seats);
  }
  createOrgBillingPortalSession(orgId: string) {
    return this.#services.teams.billingPage(this.#me.id, orgId);
  }
  removeOrgMember(orgId: string, username: string) {
    this.#services.teams.removeMember(this.#me.id, orgId, username);
  }
  revokeOrgInvite(orgId: string, tokenHash: string) {
    this.#services.teams.revoke(this.#me.id, orgId, tokenHash);
  }
  setActiveOrg(orgId: string | null) {
    this.#services.teams.activate(this.#me.id, orgId);
  }
  inviteToOrg(orgId: string, email: string, role: OrgRole) {
    return this.#services.teams.invite(this.#worker.id, orgId, email, role);
  }
  describeOrgInvite(token: string) {
    return this.#services.teams.describeInvitationTo(this.#me, token);
  }
  acceptOrgInvite(token: string) {
    return this.#services.teams.accept(this.#me, token);
  }

  listAgentRuns() {
    return this.#services.runs.list(this.#me.id);
  }
  listAgents() {
    return this.#services.agents.list(this.#me.id);
  }
  createAgent(agent: { name: string }) {
    return this.#services.agents.create(this.#worker.id, agent);
  }
  suggestPrompts(text: string) {
    // Types aren't checked at run time for values from a page, so the text is converted to a
    // string first. Each prompt is wrapped in an object for the answer.
    return this.#services.chats.earlierPrompts(this.#me.id, String(text)).map((prompt) => ({ prompt }));
  }
  async transcribeSpeech(wav: Uint8Array) {
    const { id } = this.#worker;
    // Uses the first model of the list, thus the preferred one if it is offered, or undefined if
    // there are no models. The session's signal goes along, so that the work can stop when the
    // session ends.
    return transcribe(this.#services.ai, id, this.listModels()[0]?.id, wav, this.#session.signal);
  }

  listBrimlos() {
    const { workspaces, chats } = this.#services;
    // Whether a chat is at work isn't part of the stored list, so it is asked for each workspace
    // at the time of the call.
    return workspaces.list(this.#me.id).map((workspace) => ({ ...workspace, working: chats.isAtWork(workspace.id) }));
  }
  async newBrimlo(key?: string | null): Promise<WorkspaceTarget> {
    const { id: me } = this.#worker;
    const { runOnce, workspaces } = this.#services;
    // A key that was used before can bring back the id made then, so a repeated request doesn't
    // create a second workspace. If that workspace is gone, its id serves as the next key: key k
    // leads to w1, and w1 leads to w2. A later repeat with k follows the same chain and ends at w2
    // instead of creating a third.
    const id = await runOnce(me, key, async () => workspaces.create(me));
    // The workspace may have been deleted since, for example because it was unused for a day.
    if (!workspaces.admits(me, id)) return this.newBrimlo(id);
    return new WorkspaceTarget(this.#services, this.#session, id);
  }
  async openBrimlo(workspaceId: string, shareKey?: string | null, configurator?: RpcStub<ObserverConfigurator> | null) {
    const { id: me } = this.#worker;
    // From here on, use the id that this returns and not the one the page sent.
    const id = this.#services.workspaces.open(me, workspaceId, shareKey);
    // Awaited before the workspace object exists, so if admission fails, the call fails and the
    // page gets no object.
    if (configurator) await this.#services.observers.admit(me, id, configurator);
    return new WorkspaceTarget(this.#services, this.#session, id);
  }
  dismissSharedBrimlo(workspaceId: string) {
    this.#services.workspaces.dismiss(this.#me.id, workspaceId);
  }
  listOutputs() {
    const { brimlos, formats, observers, sites, workspaces } = this.#services;
    const { id: me } = this.#me;
    const website = formats.website();
    const all = workspaces.list(me);
    // Each call starts again from the first workspace and reaches 200 further, so its answer
    // replaces the earlier one and isn't an addition to it. With 450 workspaces, the first call
    // covers 200, the second 400 and the third all of them. The count belongs to this object, so a
    // new one begins at 200 again.
    this.#gathered += GATHERED_AT_ONCE;
    const outputs = all
      .slice(0, this.#gathered)
      .flatMap(({ id: workspaceId, title: workspaceTitle, lastActive, owner, role }) => {
        // Until a collaborator has passed the access check of the workspace's connections, they see only its title.
        if (owner && !observers.admitted(me, workspaceId, "use")) return [];
        // The role alone isn't enough: a collaborator with the build role who has passed the check
        // for use but not for building is treated, and shown, as a user.
        const builds = role === "build" && observers.admitted(me, workspaceId, "build");
        // Undefined for the account's own workspaces. Spreading it below then adds neither an
        // owner nor a role to the entry.
        const shared = owner && { owner, role: builds ? ("build" as const) : ("use" as const) };
        // An entry with a chatId is a draft. Drafts are listed in the account's own workspaces and
        // for collaborators who may build; others see the rest.
        const known = brimlos.list(workspaceId).filter(({ chatId }) => chatId === undefined || !owner || builds);
        // An entry without a format of its own counts as a website if a site exists for it, and
        // otherwise keeps an undefined output.
        return known.map(({ id, title, chatId, output = sites.has(id) ? website : undefined }): OutputEntry => {
          const address = sites.liveAddress(id);
          return {
            workspaceId,
            workpieceId: id,
            title,
            workspaceTitle,
            lastActive,
            ...shared,
            output,
            ...(address && { address }),
            ...(chatId !== undefined && { draft: true }),
          };
        });
      });
    // Tells the page to call again. With exactly 200 workspaces the first call is already
    // complete, since 200 is not less than 200.
    return { outputs, catchingUp: this.#gathered < all.length };
  }
  listOutputFormats() {
    return this.#services.formats.list();
  }

  newBrimloFromBlueprint(id: string, assignments: Record<string, BindingAssignment> = {}) {
    const workspaceId = this.#services.blueprints.start(this.#worker.id, id, assignments);
    return new WorkspaceTarget(this.#services, this.#session, workspaceId);
  }
  listFeaturedBlueprints() {
    return this.#me && this.#services.blueprints.listFeatured();
  }
  getOwnBlueprint(id: string) {
    return this.#services.blueprints.originOf(this.#me.id, id);
  }
  deleteOrphanedBlueprint(id: string) {
    this.#services.blueprints.removeOwn(this.#me.id, id);
  }
  listOwnBlueprints() {
    return this.#services.blueprints.listOwn(this.#me.id);
  }
  listLibraryBlueprints() {
    return this.#services.blueprints.library.list(this.#me.id);
  }
  isBlueprintInLibrary(id: string) {
    return this.#services.blueprints.library.has(this.#me.id, id);
  }
  addBlueprintToLibrary(id: string) {
    this.#services.blueprints.library.add(this.#worker.id, id);
  }
  removeBlueprintFromLibrary(id: string) {
    this.#services.blueprints.library.remove(this.#me.id, id);
  }
  isBlueprintPinned(id: string) {
    return this.#services.blueprints.library.isPinned(this.#me.id, id);
  }
  setBlueprintPinned(id: string, pinned: boolean) {
    // Just the value true pins. Anything else a page may send, such as 1 or "true", unpins.
    this.#services.blueprints.library.pin(this.#worker.id, id, pinned === true);
  }
  async importBlueprint(file: ReadableStream<Uint8Array>) {
    await this.#services.blueprints.upload(this.#worker.id, file);
  }

  getDomainShop() {
    return this.#services.domainShop.stateOf(this.#me.id);
  }
  searchDomains(text: string) {
    return this.#me && this.#services.domainShop.search(text);
  }
  setRegistrant(details: Registrant) {
    return this.#services.domainShop.setRegistrant(this.#me.id, details);
  }

  getBillingStatus() {
    return this.#services.billing.statusOf(this.#me.id);
  }
  getCloudflareUsage() {
    return this.#services.teams.usageOf(this.#me.id);
  }
  getBillingCatalog() {
    return this.#me && this.#services.billing.catalog();
  }
  cancelPlan() {
    return this.#services.billing.cancel(this.#me.id);
  }
  listCloudflareAccounts() {
    return this.#me && this.#services.settings().cloudflareAccounts;
  }
  selectCloudflareAccount(accountId: string) {
    this.#services.billing.choosePayer(this.#me.id, accountId);
  }

  startCheckout(purchase: Purchase) {
    const { domainShop, billing } = this.#services;
    // Domains go to their own shop and everything else to billing, including an unknown kind or a
    // missing purchase.
    return purchase?.kind === "domain"
      ? domainShop.startCheckout(this.#worker, purchase)
      : billing.startCheckout(this.#worker, purchase);
  }
  confirmCheckout(proof: PaymentProof) {
    const { id } = this.#me;
    // The order matters: the payment is confirmed first and the billing status read afterwards, so
    // the answer shows the state after the payment. Being last, this status also replaces a field
    // of that name in the confirmation.
    return { ...this.#services.till.confirm(id, proof), status: this.#services.billing.statusOf(id) };
  }
  endCheckout(orderId: string) {
    const { id } = this.#me;
    // As with a confirmation, the status is read after the order has ended.
    return { ...this.#services.till.end(id, orderId), status: this.#services.billing.statusOf(id) };
  }
  createTopUpSession() {
    return { url: this.#services.billing.startCheckout(this.#worker, { kind: "topup" }).url };
  }
  createCheckoutSession(plan: string) {
    return { url: this.#services.billing.startCheckout(this.#worker, { kind: "plan", plan }).url };
  }

  listApiKeys() {
    return this.#services.apiKeys.list(this.#me.id);
  }
  createApiKey(name: string) {
    return this.#services.apiKeys.create(this.#worker.id, name);
  }
  revokeApiKey(id: string) {
    // Revoking needs just a valid session, whereas creating a key needs an account that may work.
    // Someone whose address is still unverified can thus withdraw keys.
    this.#services.apiKeys.revoke(this.#me.id, id);
  }
  hasApiKeys() {
    return this.#services.apiKeys.hasAny(this.#me.id);
  }
  revokeAllApiKeys() {
    this.#services.apiKeys.revokeAll(this.#me.id);
  }

  getStartupRegistration() {
    return this.#services.startups.of(this.#me.id);
  }
  submitStartupRegistration(application: StartupApplication) {
    // Reviewers trust that the e-mail address belongs to the founder, so it must be verified.
    this.#services.startups.submit(this.#worker.id, application);
  }
  getStartupApiAccess() {
    return this.#services.startupApi.accessOf(this.#me.id);
  }
  generateStartupApiKey() {
    return this.#services.startupApi.makeKey(this.#worker.id);
  }

  listGatekeeperApps() {
    return this.#services.scheduler.apps(this.#me.id);
  }
  getGatekeeperApp(appId: string) {
    return this.#services.scheduler.app(this.#session, appId);
  }
  listGatekeeperVendors() {
    return this.#services.connections.vendors();
  }
  listAddableGatekeepers() {
    return this.#services.connections.addable(this.#me.id);
  }
  provisionAmbientAccount(vendorId: string) {
    this.#services.connections.provision(this.#worker.id, vendorId);
  }
  startResourceConfigurator(accountId: string, urlPattern: string) {
    return this.#services.connections.configure(this.#worker.id, accountId, urlPattern);
  }
  subscribeConnectedAccounts(listener: RpcStub<ConnectedAccountsListener>) {
    // The sign-in check runs before the listener is registered. The service gets the session and
    // not just an account id.
    return this.#me && this.#services.connections.subscribe(this.#session, listener);
  }
  connectAccount(vendorId: string, urlPatterns?: string[]) {
    return this.#services.connections.connect(this.#worker.id, vendorId, urlPatterns);
  }
  ensureAccountResources(accountId: string, urlPatterns: string[]) {
    return this.#services.connections.widen(this.#worker.id, accountId, urlPatterns);
  }
  reconnectAccount(accountId: string) {
    return this.#services.connections.reconnect(this.#worker.id, accountId);
  }
  disconnectAccount(accountId: string) {
    const { connections, observers } = this.#services;
    // Must come before the review below, which would otherwise still find the account connected.
    connections.disconnect(this.#me.id, accountId);
    // Other people's workspaces may have relied on this account for their access check.
    observers.review();
  }
}

/** Whether an account may use models and workspaces. */
export function mayWork(account: Account, { settings }: Pick<Services, "settings">): boolean {
  // An unverified account passes as long as the server doesn't demand verification. The setting is
  // read at each call, so switching it on blocks such accounts from their next call, without a new
  // sign-in.
  return account.verified || !settings().emailVerificationRequired;
}
