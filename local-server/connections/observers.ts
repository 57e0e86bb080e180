import type { RpcStub } from "capnweb";
import type { ObserverConfigurator, ObserverNeed, WorkspaceRole } from "../../server-api/index.ts";
import { areConnectedTo } from "../apps/app-connections.ts";
import type { CodeStore } from "../apps/code-store.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Connections } from "./connections.ts";
import type { Gatekeepers } from "./gatekeepers.ts";

type Collaborators = {
  store: Store;
  codeStore: CodeStore;
  connections: Connections;
  gatekeepers: Gatekeepers;
  workspaces: Workspaces;
};

/**
 * People who join somebody else's workspace prove, with accounts of their own, that they may see what it reads from outside
 * services: everything that accepted apps are connected to and, if they are to build there, also what was read in a chat. A
 * connection that nothing has used yet needs no proof.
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
  // An earlier server kept them only among the actions.
  if (isNew)
    store.define(`insert or ignore into chat_readings
      select chats.workspace_id, chats.id, gatekeepers.id, 1 from actions
      join chats on chats.workspace_id = actions.workspace_id and chats.id = actions.chat_id
      join gatekeepers on gatekeepers.id = json_extract(body, '$.gatekeeperId')`);
  /** A function for each person who is being asked: it checks whether the question is still needed. */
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
  /** What this person has to prove for a role. The owner proves nothing, and nobody proves what they connected themselves. */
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
  /** What the person still has to prove. Earlier proofs count as long as the person has the account. */
  const openNeeds = (accountId: string, workspaceId: string, role: WorkspaceRole) =>
    needsOf(accountId, workspaceId, role).filter((need) => !connections.has(accountId, provenBy(accountId, need)));
  const admitted = (accountId: string, workspaceId: string, role: WorkspaceRole) =>
    openNeeds(accountId, workspaceId, role).length === 0;

  /** Keeps the proof if this account can open the resource; otherwise answers the need, with what is wrong. */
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
  /** The person's choices; none once something asked for is no longer needed. */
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
  /** Asks the person for accounts until they reach everything that the role shows. */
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
      // Other windows of theirs may wait for the same.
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
    /** Refuses whoever has yet to prove something. */
    check(accountId: string, workspaceId: string) {
      if (!admitted(accountId, workspaceId, "use"))
        throw new PublicError("Open this workspace first, and connect an account for every service that it reads.");
    },
    /**
     * Asks for proof of what the apps read, and then, if the person was invited to build, of the rest. Without the rest they can
     * only use the apps.
     */
    async admit(accountId: string, workspaceId: string, configurator: RpcStub<ObserverConfigurator>) {
      await proveAll(accountId, workspaceId, "use", configurator).catch((error: Error) => {
        throw new PublicError(error.message);
      });
      const sql = "select 1 from members where workspace_id = ? and account_id = ? and role = 'build'";
      if (store.get(sql, workspaceId, accountId)) await proveAll(accountId, workspaceId, "build", configurator).catch(() => {});
    },
    /** Called before something is read through a connection: people who haven't proved that they may see it lose access first. */
    used({ workspaceId, gatekeeperId }: { workspaceId: string; gatekeeperId: string }, chatId: number | null, byAgent = false) {
      const sql = "insert or ignore into chat_readings (workspace_id, chat_id, gatekeeper_id, by_agent) values (?, ?, ?, ?)";
      if (chatId !== null && store.run(sql, workspaceId, chatId, gatekeeperId, byAgent ? 1 : 0)) review();
    },
    /**
     * Called when changes were accepted or discarded. What a chat's versions of apps had read went with them, but what its agent
     * read still stands in the chat.
     */
    settled(workspaceId: string) {
      const sql = "select distinct chat_id from chat_readings where workspace_id = ? and by_agent = 0";
      for (const { chat_id } of store.all<{ chat_id: number }>(sql, workspaceId)) {
        if (codeStore.proposedApps(workspaceId, chat_id) || codeStore.drafts(workspaceId, chat_id).length) continue;
        store.run("delete from chat_readings where workspace_id = ? and chat_id = ? and by_agent = 0", workspaceId, chat_id);
      }
      review();
    },
    /** Called when the workspace may read something else, or people may reach other things: checks everybody's access again. */
    review,
  };
}
