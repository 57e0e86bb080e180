/*
 * Builds the server's services on one data folder and connects them to each other. Each is made by
 * a function that receives the services it needs, and where two need each other, the earlier one
 * gets a callback that looks up the later one when called. Between these steps, leftovers of an
 * earlier run are cleaned up in the store. Payments and scheduled tasks start only after the
 * services that they may call exist. The result is one object that the routes and sessions share,
 * and its `close` ends the work in a fixed order.
 */
import { join } from "node:path";
import { formatList } from "../app/common/format-list.ts";
import { testModelUrl } from "../app/common/test-model.ts";
import { createAccounts } from "./accounts/accounts.ts";
import { createBilling } from "./accounts/billing.ts";
import { createOutsideLogin } from "./accounts/oauth-login.ts";
import { createAccountRemoval } from "./accounts/remove-account.ts";
import { createTeams } from "./accounts/teams.ts";
import { createUserList } from "./accounts/user-list.ts";
import { createApiKeys } from "./api/api-keys.ts";
import { createModelApi } from "./api/model-api.ts";
import { createAppChecks } from "./apps/app-checks.ts";
import { createAppData } from "./apps/app-data.ts";
import { createApps } from "./apps/apps.ts";
import { createBindings } from "./apps/bindings.ts";
import { createBrimlos } from "./apps/brimlos.ts";
import { createCode } from "./apps/code.ts";
import { createCodeStore } from "./apps/code-store.ts";
import { createDataVersions } from "./apps/data-versions.ts";
import { createIdempotencyCache } from "./apps/idempotency-cache.ts";
import { createAppProcesses } from "./apps/process.ts";
import { createProposedChanges } from "./apps/proposed-changes.ts";
import { createAppRemoval } from "./apps/remove-app.ts";
import { type AppTools, createAppTools } from "./apps/tools.ts";
import { updateStarterApps } from "./apps/update-starter-apps.ts";
import { createAgentRuns } from "./chats/agent-runs.ts";
import { createAgents } from "./chats/agents.ts";
import { createAttachments } from "./chats/attachments.ts";
import { createChatAgent } from "./chats/chat-agent.ts";
import { createChats, titleOf } from "./chats/chats.ts";
import { createSharedChats } from "./chats/shared-chats.ts";
import { createActions } from "./connections/actions.ts";
import { createConnectionRequests } from "./connections/connection-requests.ts";
import { createConnectionTools, describeConnection, findConnection } from "./connections/connection-tools.ts";
import { createConnections } from "./connections/connections.ts";
import { createGatekeepers } from "./connections/gatekeepers.ts";
import { createHookTools } from "./connections/hook-tools.ts";
import { createHooks } from "./connections/hooks.ts";
import { createObservers } from "./connections/observers.ts";
import { queueExports } from "./exports/export-queue.ts";
import { createExports } from "./exports/exports.ts";
import { createAi } from "./models/ai.ts";
import { createOwnModels } from "./models/custom-models.ts";
import { createPaymentProvider } from "./payment-provider.ts";
import { PublicError } from "./public-error.ts";
import { createSettings } from "./settings.ts";
import { createDrive } from "./simulated-services/drive.ts";
import { createScheduler } from "./simulated-services/scheduler.ts";
import type { Happening } from "./simulated-services/service.ts";
import { createTracker } from "./simulated-services/tracker.ts";
import { webPages } from "./simulated-services/web-page.ts";
import { createSiteLogo } from "./site-logo.ts";
import { createDomainShop } from "./sites/domain-shop.ts";
import { createSites } from "./sites/sites.ts";
import { createStartupApi } from "./startups/startup-api.ts";
import { createStartups } from "./startups/startups.ts";
import { createStorageQuota } from "./storage-quota.ts";
import { openStore } from "./store.ts";
import { createBlueprints } from "./workspaces/blueprints.ts";
import { createFormats } from "./workspaces/output-formats.ts";
import { createWorkspaces } from "./workspaces/workspaces.ts";

type Options = { dataDir: string; ownUrl: string; admins: string[]; openrouterKey: string | null };
/**
 * Derived from the returned object, so a service added there is available to users of this type at
 * once.
 */
export type Services = ReturnType<typeof createServices>;

/** Creates all services of the server on one data folder. */
export function createServices({ dataDir, ownUrl, admins, openrouterKey }: Options) {
  const settings = createSettings(dataDir);
  const store = openStore(dataDir);
  const accounts = createAccounts(store, settings, ownUrl);
  // One payment provider serves billing, teams, the domain shop and account removal. It is resumed
  // near the end of this function and closed in `close`.
  const till = createPaymentProvider({ store, ownUrl });
  const billing = createBilling({ store, settings, till });
  const teams = createTeams({ store, settings, ownUrl, till, allowance: billing, tellRefund: billing.tellRefund });
  const appsFolder = join(dataDir, "apps");
  const quota = createStorageQuota({ store, settings, appsFolder });
  const ownModels = createOwnModels(store, dataDir, quota.reserve);
  const ai = createAi({
    own: ownModels,
    openrouterKey,
    testUrl: testModelUrl(),
    settings,
    allowance: teams.allowance,
  });
  // Both callbacks use constants that are declared further down. Calling them before this function
  // has reached those declarations would throw a ReferenceError, so creating the workspaces must
  // not trigger them.
  const workspaces = createWorkspaces(
    store,
    (concerns) => {
      // `concerns` is a test that picks the agent's answers to stop. `endWork` below passes such a
      // test too, with the workspace and the person as its parameters.
      agent.stopFor(concerns);
      scheduler.review(workspaces.invitesToBuild);
      actions.reviewKinds(workspaces.invitesToBuild);
    },
    (accountId, id, role) => observers.admitted(accountId, id, role),
  );
  const attachments = createAttachments(store, dataDir, quota.reserveIn);
  const brimlos = createBrimlos(store);
  const codeStore = createCodeStore(store);
  const chats = createChats(store, attachments, codeStore);
  const code = createCode(store, codeStore, brimlos, chats, quota.reserveIn);
  const processes = createAppProcesses(join(dataDir, "app-host"), quota);
  const data = createAppData(appsFolder, quota.reserveIn);
  const apps = createApps({
    processes,
    data,
    codeStore,
    code,
    brimlos,
    chats,
    // A function instead of a number, so that a changed setting counts without a restart.
    maxRunning: () => settings().maxRunningApps,
    ownerOf: workspaces.sharing.ownerOf,
    worked: (workspaceId) => workspaces.worked(workspaceId),
    // `gatekeepers` and, on the next line, `entries` don't exist yet. Passing their methods
    // directly would throw here, while these functions look them up at the time of the call.
    callConnection: (app, id, method, input) => gatekeepers.callForApp(app, id, method, input),
    keepEntries: (branch, program) => entries.keepFrom(branch, program),
    once: createIdempotencyCache(store, "app"),
  });
  /** Cleans up after an app's connections may have changed. `discarded` is the chat whose changes were discarded. */
  function reconnected(workspaceId: string, discarded?: number) {
    // `hooks` and `observers` are created later, so this function may be handed to other services
    // right away, but must not run before both exist.
    hooks.removeUnheard(workspaceId, discarded);
    observers.settled(workspaceId);
  }
  const entries = createDataVersions({ store, apps, data, code, codeStore, brimlos, chats });
  const proposedChanges = createProposedChanges({
    entries,
    apps,
    data,
    code,
    codeStore,
    brimlos,
    chats,
    settled: reconnected,
  });
  // No client can be using this data yet: this function runs without a pause, and the server sets
  // its request handler only after it returns.
  workspaces.dropUnused();
  attachments.dropUnsent();
  updateStarterApps({ store, apps, brimlos, code });
  entries.tellCutOff();
  const runs = createAgentRuns(store);
  const appChecks = createAppChecks(chats);

  /** Starts a chat on behalf of an account, such as for an agent run or an event. */
  async function startChat(
    { accountId, workspaceId }: { accountId: string; workspaceId: string },
    message: string,
    modelId: string | null,
    spawnerName: string | null = null,
    prepare = (_chatId: number) => {},
  ): Promise<number> {
    // Scheduled work stops when its author loses access to the workspace.
    if (workspaces.describe(accountId, workspaceId).role === "use")
      throw new PublicError("You can only use this workspace’s apps.");
    // Both checks come before the chat is created, so a refused start leaves no empty chat behind.
    observers.check(accountId, workspaceId);
    // The account must exist. Otherwise this line throws, also before there is a chat.
    const { id, name } = accounts.get(accountId)!;
    const title = titleOf(message);
    const chatId = chats.create(workspaceId, title, null, null, spawnerName);
    // The caller learns the chat's number before the first message is added and before the agent
    // answers, so it can record the number in time for both.
    prepare(chatId);
    chats.append(workspaceId, chatId, { type: "user", id, name }, { type: "message", message });
    workspaces.touch(workspaceId, Date.now(), title);
    // Without a model, the chat only holds the message. With one, the returned promise waits for
    // `agent.answer`, so callers that don't want to wait must not await it.
    if (modelId) await agent.answer(accountId, workspaceId, chatId, modelId);
    return chatId;
  }
  // The sample drive and the scheduler report events here. `hooks` is created after them, hence
  // the function around it.
  const happened = (event: Happening) => hooks.happened(event);
  const tellEnd: Parameters<typeof createScheduler>[0]["tellEnd"] = ({ accountId, workspaceId }, title, task) => {
    const message = `This scheduled task ended, because ${accounts.get(accountId)?.name} no longer works on this workspace. Ask for it again if it should go on.\n\n${task}`;
    const author = { type: "brimlo" as const, id: "scheduler", name: "Scheduled Tasks" };
    // Each ended task gets a new chat of its own. The message repeats the task's text, so that a
    // person can ask for it again from there.
    chats.append(workspaceId, chats.create(workspaceId, title, null), author, { type: "message", message });
  };
  // The scheduler stays idle until `start` is called at the end, because `startChat` needs the
  // observers and the agent, which don't exist yet.
  const scheduler = createScheduler({ store, startChat, tellEnd, happened });
  const connections = createConnections(store, settings, ownUrl, {
    "sample-drive": createDrive(store, happened),
    "sample-tracker": createTracker(store),
    "sample-web": webPages,
    scheduler: scheduler.service,
  });
  const actions = createActions(store, chats);
  const connectionRequests = createConnectionRequests(chats);
  // No agent has run since the start, so waiting actions and open turns in the store can only come
  // from an earlier run. This has to happen before the scheduler starts, or it could hit new work.
  actions.forgetWaiting();
  chats.closeTurns();
  const gatekeepers = createGatekeepers({
    store,
    workspaces,
    connections,
    actions,
    ai,
    // Observers are built from the gatekeepers, and the gatekeepers report to the observers. This
    // function breaks the circle. The hooks, created after both, get `observers.used` directly.
    used: (...use) => observers.used(...use),
    reserve: quota.reserveIn,
    connectionAuthor: code.connectionAuthor,
    // Takes the first chat in the workspace's list. Only a workspace without chats gets a new one,
    // titled for example from "Approvals for Budget" if the title is "Budget".
    chatFor: ({ workspaceId, title }) =>
      chats.list(workspaceId)[0]?.id ?? chats.create(workspaceId, titleOf(`Approvals for ${title}`), null),
    startChat,
  });
  const observers = createObservers({ store, codeStore, connections, gatekeepers, workspaces });
  const hooks = createHooks({
    store,
    actions,
    apps,
    brimlos,
    gatekeepers,
    used: observers.used,
  });
  // `blueprints` is created much later, so formats can only be asked for a template after that.
  const formats = createFormats({ settings, templateOf: (id) => blueprints.asFormat(id) });
  // The type is written out because the hook tools below refer to `tools` itself, and TypeScript
  // can't infer a type from an initializer that uses its own constant.
  const tools: AppTools = createAppTools({
    attachments,
    apps,
    appChecks,
    brimlos,
    code,
    entries,
    formats,
    allowedApps: gatekeepers.appsFor,
    made: workspaces.nameAfter,
    connectionOf: (turn, named) => findConnection(gatekeepers, turn, named).id,
    others: {
      ...createConnectionTools({ gatekeepers, requests: connectionRequests, vendors: connections.vendors }),
      ...createHookTools({ hooks, appFor: (turn, named) => tools.appFor(turn, named) }),
    },
  });
  const agents = createAgents(store);
  const agent = createChatAgent({
    ai,
    quickModel: ownModels.quick,
    chats,
    codeStore,
    attachments,
    runs,
    tools,
    // One line per connection that is usable in this turn, and an empty text if there is none.
    connectionsOf: (turn) => gatekeepers.usable(turn).map(describeConnection).join("\n"),
    // Lists who else can see the workspace, from the asking person's view. Say Ann owns it, Bob is
    // invited and there is one share link: for Ann the list has Bob and the link, for Bob it has
    // the owner and the link.
    othersIn({ accountId, workspaceId }) {
      const { ownerOf, people, links } = workspaces.sharing;
      const invited = people(workspaceId).filter(({ profile }) => profile.id !== accountId);
      return formatList([
        ...(ownerOf(workspaceId) === accountId ? [] : ["its owner"]),
        ...invited.map(({ profile }) => profile.name),
        ...(links(workspaceId).length ? ["whoever gets a share link to it"] : []),
      ]);
    },
    liveAddress: (brimloId) => sites.liveAddress(brimloId),
    websitesElsewhere({ accountId, workspaceId: here }) {
      // Collaborators read the agent's answers, so the agent must not know the person's other workspaces.
      if (workspaces.sharing.isShared(here)) return [];
      // Sites of the current workspace are left out, and each other one is returned together with
      // the record of its app.
      return sites
        .changedBy(accountId)
        .filter(({ workspaceId }) => workspaceId !== here)
        .map((site) => ({ ...site, app: brimlos.get(site.workspaceId, site.brimloId) }));
    },
    agentIn({ workspaceId, chatId }) {
      // A chat without an agent returns its empty id as it is, so `nameOf` is only asked about a
      // real one.
      const id = chats.agentOf(workspaceId, chatId);
      return id && agents.nameOf(id);
    },
    houseRules: () => settings().instanceInstructions,
    saveDraft: code.finalizeDraft,
    tellWritten: entries.tellWritten,
    addCost: workspaces.addCost,
  });
  const sites = createSites({
    store,
    settings,
    sharing: workspaces.sharing,
    ownUrl,
    available: !processes.missing,
    // Sites and the domain shop need each other. The shop is created below with `sites`, so here
    // it is looked up on each call.
    buyerOf: (hostname) => domainShop.ownerOf(hostname),
    paidUntil: (hostname) => domainShop.paidUntil(hostname),
  });
  // A change that names no app is skipped. Otherwise the app's record is announced again.
  sites.follow((brimloId) => brimloId !== undefined && brimlos.tellAgain({ brimloId }));
  const bindings = createBindings({
    store,
    apps,
    brimlos,
    chats,
    code,
    codeStore,
    gatekeepers,
    reconnected,
    reserve: quota.reserveIn,
  });
  const blueprints = createBlueprints({ store, apps, bindings, brimlos, code, gatekeepers, workspaces, reserve: quota.reserve });
  const domainShop = createDomainShop({ store, settings, till, sites, workspaces });
  const startups = createStartups(store);
  const apiKeys = createApiKeys(store);
  const modelApi = createModelApi({ ai, keys: apiKeys });
  // These two come last because resumed payments and due tasks may call the services above, some
  // of which are reached through callbacks to later constants.
  till.resume();
  scheduler.start();
  /** Removes the files of deleted workspaces. If that fails, the next start tries again. */
  async function removeFiles() {
    for (const id of workspaces.withFiles()) {
      // The `try` is inside the loop, so one workspace whose files can't be removed doesn't hold
      // up the others.
      try {
        await apps.removeAll(id);
        await attachments.discardAll(id);
        // Marked only after both removals succeeded. After a failure, the workspace stays in
        // `withFiles`, which is what makes another attempt possible.
        workspaces.filesRemoved(id);
      } catch (error) {
        console.error("the files of a deleted workspace could not be removed:", error);
      }
    }
  }
  // Not awaited, so that slow deletions don't delay the start. Failed removals are caught and
  // logged inside.
  void removeFiles();
  /** Deletes a workspace with its chats, attachments and apps. */
  async function removeWorkspace(id: string) {
    // Agents stop first, so that none still writes to the workspace while it is removed.
    // `removeFiles` then handles every deleted workspace that still has files, not just this one.
    // As it only logs failed removals, they don't make this call fail.
    await agent.stopAll(id);
    workspaces.remove(id);
    await removeFiles();
  }
  const requests = createIdempotencyCache(store, "account");
  /** Runs a person's request once per idempotency key. Older pages send no key: then it always runs. */
  async function runOnce<Result>(accountId: string, key: unknown, work: () => Promise<Result>): Promise<Result> {
    if (typeof key !== "string" || !key) return work();
    // Keys count per account, so two people may use the same one. Only the first 200 characters
    // matter: longer keys that differ after that are the same key.
    const once = requests(accountId)(key.slice(0, 200), async (over) => {
      try {
        return await work();
      } finally {
        // In `finally`, so that the end is reported to the cache for failed work too.
        over(true);
      }
    });
    return once as Promise<Result>;
  }
  return {
    dataDir,
    runOnce,
    siteLogo: createSiteLogo(join(dataDir, "site-logo.png")),
    ownUrl,
    /** User names of the administrators, in lower case. */
    admins: new Set(admins.map((name) => name.toLowerCase())),
    settings,
    store,
    accounts,
    outsideLogin: createOutsideLogin(accounts, settings, ownUrl),
    ai,
    ownModels,
    agents,
    connections,
    scheduler,
    gatekeepers,
    observers,
    actions,
    connectionRequests,
    teams,
    workspaces,
    removeWorkspace,
    accountRemoval: createAccountRemoval({
      store,
      accounts,
      billing,
      teams,
      till,
      workspaces,
      bindings,
      sites,
      observers,
      removeFiles,
      async endWork(accountId, owned) {
        // The test ignores the workspace, so this person's answers stop everywhere, also in
        // workspaces of others.
        agent.stopFor((_workspace, person) => person === accountId);
        // In the person's own workspaces, the agent stops for everyone, since these go away with
        // the account.
        for (const id of owned) await agent.stopAll(id);
      },
    }),
    attachments,
    reserveStorage: quota.reserveIn,
    chats,
    brimlos,
    code,
    apps,
    exports: queueExports(createExports({ apps, brimlos })),
    entries,
    proposedChanges,
    removeApp: createAppRemoval({ store, apps, brimlos, code, codeStore, data, sites, reconnected }),
    reconnected,
    appChecks,
    hooks,
    bindings,
    blueprints,
    formats,
    sites,
    till,
    billing,
    userList: createUserList({ store, settings, billing, ai }),
    domainShop,
    startups,
    startupApi: createStartupApi({ store, settings, startups, keys: apiKeys, modelApi, ownUrl }),
    apiKeys,
    modelApi,
    sharedChats: createSharedChats({ store, sharing: workspaces.sharing, observers, reserve: quota.reserveIn }),
    runs,
    agent,
    /** Stops running agents and apps, then closes the database. */
    async close() {
      // The order matters. First the scheduler and payments stop, so that no new work begins. Then
      // the agents end, which use apps, and then the apps. The store closes last, because the
      // others may still write to it until they have ended.
      scheduler.stop();
      till.close();
      await agent.stopAll();
      await apps.running.endAll();
      store.close();
    },
  };
}
