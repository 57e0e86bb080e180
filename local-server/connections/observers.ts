import type { RpcStub } from "capnweb";
import type { ObserverConfigurator, ObserverNeed, WorkspaceRole } from "../../server-api/index.ts";
import { areConnectedTo } from "../apps/app-connections.ts";
import type { CodeStore } from "../apps/code-store.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Connections } from "./connections.ts";
import type { Gatekeepers } from "./gatekeepers.ts";

export type Observers = ReturnType<typeof createObservers>;
type Collaborators = {
  store: Store;
  codeStore: CodeStore;
  connections: Connections;
  gatekeepers: Gatekeepers;
  workspaces: Workspaces;
};

/**
 * Access checks for collaborators. Before people see data from external services in another person's workspace, they prove with an account
 * of their own that they may see it. All collaborators need this for the connections of accepted apps; builders also for everything that
 * was read in a chat. Unused connections need no proof.
 */
export function createObservers({ store, codeStore, connections, gatekeepers, workspaces }: Collaborators) {
  const isNew = !store.get("select 1 from sqlite_master where name = 'chat_readings'");
  store.define(`
    create table if not exists observers (
      gatekeeper_id text not null references gatekeepers(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      connection_id text not null,
      primary key (gatekeeper_id, account_id)
    );
    create table if not exists chat_readings (
      workspace_id text not null,
      chat_id integer not null,
      gatekeeper_id text not null references gatekeepers(id) on delete cascade,
      by_agent integer not null,
      primary key (workspace_id, chat_id, gatekeeper_id, by_agent),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    )`);
  // Migration: older versions recorded the connections that agents used only in `actions`.
  if (isNew)
    store.define(`insert or ignore into chat_readings
      select chats.workspace_id, chats.id, gatekeepers.id, 1 from actions
      join chats on chats.workspace_id = actions.workspace_id and chats.id = actions.chat_id
      join gatekeepers on gatekeepers.id = json_extract(body, '$.gatekeeperId')`);
  /** Callbacks, one per open question, that check whether the question is still needed. */
  const waiting = new Set<() => void>();

  function required(workspaceId: string, role: WorkspaceRole) {
    const observed = gatekeepers.observed(workspaceId);
    if (!observed.length) return [];
    const { files } = codeStore.accepted(workspaceId);
    const sql = "select gatekeeper_id from chat_readings where workspace_id = ?";
    const read = role === "build" ? store.all<{ gatekeeper_id: string }>(sql, workspaceId) : [];
    return observed.filter(
      ({ gatekeeperId: id }) => areConnectedTo(id, files) || read.some(({ gatekeeper_id }) => gatekeeper_id === id),
    );
  }
  /**
   * The connections that this person must prove access to, for a role. Excludes their own connections. The workspace's owner needs no
   * proof.
   */
  function needsOf(accountId: string, workspaceId: string, role: WorkspaceRole): ObserverNeed[] {
    const owns = store.get("select 1 from workspaces where id = ? and account_id = ?", workspaceId, accountId);
    if (owns) return [];
    return required(workspaceId, role).flatMap(({ lender, ...need }) => (lender === accountId ? [] : [need]));
  }
  const provenBy = (accountId: string, { gatekeeperId }: ObserverNeed) =>
    store.get<{ connection_id: string }>(
      "select connection_id from observers where gatekeeper_id = ? and account_id = ?",
      gatekeeperId,
      accountId,
    )?.connection_id;
  /** The connections for which proof is missing. A proof is valid as long as its account is connected. */
  const openNeeds = (accountId: string, workspaceId: string, role: WorkspaceRole) =>
    needsOf(accountId, workspaceId, role).filter((need) => !connections.has(accountId, provenBy(accountId, need)));
  const admitted = (accountId: string, workspaceId: string, role: WorkspaceRole) =>
    openNeeds(accountId, workspaceId, role).length === 0;

  /** Stores the proof if this account can open the resource. Otherwise returns the need again, with the reason. */
  function prove(accountId: string, need: ObserverNeed, connectionId: string | undefined): ObserverNeed[] {
    const { gatekeeperId, vendorId, resourceTitle, resourceUrl = "" } = need;
    store.run("delete from observers where gatekeeper_id = ? and account_id = ?", gatekeeperId, accountId);
    if (!connectionId) return [need];
    const reached = connections.reach(accountId, connectionId, resourceUrl)?.vendor.id === vendorId;
    if (!reached || connections.serviceOf(vendorId)?.holds?.(connectionId, resourceUrl) === false)
      return [{ ...need, failure: { accountId: connectionId, reason: `This account can’t open “${resourceTitle}”.` } }];
    const sql = "insert into observers (gatekeeper_id, account_id, connection_id) values (?, ?, ?)";
    store.run(sql, gatekeeperId, accountId, connectionId);
    return [];
  }

  function review() {
    workspaces.review();
    for (const look of waiting) look();
  }
  /** Asks the person to choose accounts. Resolves with an empty list as soon as one of the needs no longer applies. */
  async function ask(configurator: RpcStub<ObserverConfigurator>, asked: ObserverNeed[], stillOpen: () => ObserverNeed[]) {
    const { promise: outdated, resolve } = Promise.withResolvers<[]>();
    const look = () => {
      const open = stillOpen();
      if (!asked.every((need) => open.some(({ gatekeeperId }) => gatekeeperId === need.gatekeeperId))) resolve([]);
    };
    waiting.add(look);
    try {
      return await Promise.race([configurator.configure(asked), outdated]);
    } finally {
      waiting.delete(look);
    }
  }
  /** Asks the person for accounts until access to everything that the role shows is proved. */
  async function proveAll(
    accountId: string,
    workspaceId: string,
    role: WorkspaceRole,
    configurator: RpcStub<ObserverConfigurator>,
  ) {
    const chosen = new Map<string, string>();
    for (;;) {
      const asked = needsOf(accountId, workspaceId, role).flatMap((need) =>
        prove(accountId, need, chosen.get(need.gatekeeperId) ?? provenBy(accountId, need)),
      );
      // Update questions in the person's other windows.
      if (chosen.size) review();
      if (!asked.length) return;
      const needs = role === "build" ? asked.map((need) => ({ ...need, toBuild: true as const })) : asked;
      const choices = await ask(configurator, needs, () => openNeeds(accountId, workspaceId, role));
      for (const choice of choices) chosen.set(choice.gatekeeperId, String(choice.accountId));
    }
  }

  return {
    admitted,
    required,
    /** Titles of the connections from which the chat may contain data. Excludes resources that are readable without an account. */
    sourcesOf(workspaceId: string, chatId: number): string[] {
      const sql = "select 1 from chat_readings where workspace_id = ? and chat_id = ? and gatekeeper_id = ?";
      const read = gatekeepers
        .observed(workspaceId)
        .filter(({ gatekeeperId }) => store.get(sql, workspaceId, chatId, gatekeeperId));
      return [...new Set(read.map(({ resourceTitle }) => resourceTitle))];
    },
    /** Throws if the person must still prove access. */
    check(accountId: string, workspaceId: string) {
      if (!admitted(accountId, workspaceId, "use"))
        throw new PublicError("Open this workspace first, and connect an account for every service that it reads.");
    },
    /**
     * Asks for proof for the apps' connections and then, for people invited to build, for the connections read in chats. Without the second
     * proof, they can only use the apps.
     */
    async admit(accountId: string, workspaceId: string, configurator: RpcStub<ObserverConfigurator>) {
      await proveAll(accountId, workspaceId, "use", configurator).catch((error: Error) => {
        throw new PublicError(error.message);
      });
      const sql = "select 1 from members where workspace_id = ? and account_id = ? and role = 'build'";
      if (store.get(sql, workspaceId, accountId)) await proveAll(accountId, workspaceId, "build", configurator).catch(() => {});
    },
    /** Called before data is read through a connection. People without proof for it lose access first. */
    used({ workspaceId, gatekeeperId }: { workspaceId: string; gatekeeperId: string }, chatId: number | null, byAgent = false) {
      const sql = "insert or ignore into chat_readings (workspace_id, chat_id, gatekeeper_id, by_agent) values (?, ?, ?, ?)";
      if (chatId !== null && store.run(sql, workspaceId, chatId, gatekeeperId, byAgent ? 1 : 0)) review();
    },
    /**
     * Called after changes were accepted or discarded. Data read by a chat's proposed apps is gone with them, so it needs no more proof.
     * Data read by the chat's agent is still visible in the chat.
     */
    settled(workspaceId: string) {
      const sql = "select distinct chat_id from chat_readings where workspace_id = ? and by_agent = 0";
      for (const { chat_id } of store.all<{ chat_id: number }>(sql, workspaceId)) {
        if (codeStore.proposedApps(workspaceId, chat_id) || codeStore.drafts(workspaceId, chat_id).length) continue;
        store.run("delete from chat_readings where workspace_id = ? and chat_id = ? and by_agent = 0", workspaceId, chat_id);
      }
      review();
    },
    /** Checks everyone's access again. Called after the workspace's connections or a person's accounts changed. */
    review,
  };
}
