import { randomUUID } from "node:crypto";
import { createKeyedQueue } from "../../app/common/keyed-queue.ts";
import type { HookRecord } from "../../server-api/index.ts";
import { connectionsIn } from "../apps/app-connections.ts";
import type { Branch } from "../apps/app-data.ts";
import type { Apps } from "../apps/apps.ts";
import type { Brimlos } from "../apps/brimlos.ts";
import { serverModules } from "../apps/server-modules.ts";
import { PublicError } from "../public-error.ts";
import type { Caller, Happening, Input } from "../simulated-services/service.ts";
import type { Store } from "../store.ts";
import type { Actions } from "./actions.ts";
import type { Gatekeepers } from "./gatekeepers.ts";

type Row = {
  id: string;
  workspace_id: string;
  brimlo_id: number;
  gatekeeper_id: string;
  /** The chat in which the hook was bound. Until its changes are accepted, the method may exist only there. */
  chat_id: number;
  event: string;
  input: string;
  method: string;
  title: string;
  description: string;
  enabled: number;
  /** Time in ms of the last event, or of enabling the hook. */
  last: number;
  problem: string | null;
};
type Wish = { brimloId: number; bindingName: string; event: string; method: string; input: Input };
type Collaborators = {
  store: Store;
  actions: Actions;
  apps: Apps;
  brimlos: Brimlos;
  gatekeepers: Gatekeepers;
  /** Called before an app gets data from a connection. `chatId` is the chat that can show the data, or null for an accepted app. */
  used: (connection: { workspaceId: string; gatekeeperId: string }, chatId: number | null) => void;
};
export type Hooks = ReturnType<typeof createHooks>;

/** Maximum length of a chain of apps that trigger each other. Above it, the hook is disabled. */
const MAX_ROUNDS = 5;
/** Timeout in ms of a callback. Longer than the timeout of an approval that the callback may wait for. */
const PATIENCE = 15 * 60_000;

const unheard = (method: string) => `The app no longer has this connection, or no method ${method}.`;

/**
 * Hooks: methods of apps that are called when an event happens at an external service. Each event is delivered at most once, also if the
 * call fails.
 */
export function createHooks({ store, actions, apps, brimlos, gatekeepers, used }: Collaborators) {
  store.define(`create table if not exists hooks (
    id text primary key,
    workspace_id text not null references workspaces(id) on delete cascade,
    brimlo_id integer not null,
    gatekeeper_id text not null,
    chat_id integer not null,
    event text not null,
    input text not null,
    method text not null,
    title text not null,
    description text not null,
    enabled integer not null default 1,
    last integer not null,
    problem text,
    hearing integer not null default 0
  )`);
  store.addColumn("hooks", "hearing", "integer not null default 0");
  // Don't repeat calls that were interrupted by the server's end: the app may have completed half of the work.
  const cutOff = "Velmo’s server stopped before the app had finished.";
  store.run("update hooks set hearing = 0, problem = ? where hearing > 0", cutOff);
  /** Queues the events of each hook. */
  const inQueue = createKeyedQueue();
  /** The hooks that are running, with the number of apps that triggered each other before them. */
  const runningHooks = new Map<string, { brimloId: number; round: number }>();

  const find = (id: string) => store.get<Row>("select * from hooks where id = ?", id);
  function own(workspaceId: string, id: unknown): Row {
    const row = find(String(id));
    if (row?.workspace_id === workspaceId) return row;
    actions.changeHook(workspaceId, String(id), { hookId: undefined });
    throw new PublicError("This hook doesn’t exist any more.");
  }
  function enable({ id, workspace_id }: Row, enabled: boolean) {
    store.run("update hooks set enabled = ?, last = ?, problem = null where id = ?", enabled ? 1 : 0, Date.now(), id);
    actions.changeHook(workspace_id, id, { enabled });
  }
  function remove({ id, workspace_id }: Row) {
    store.run("delete from hooks where id = ?", id);
    actions.changeHook(workspace_id, id, { hookId: undefined });
  }

  const isConnected = (branch: Branch, gatekeeperId: string) =>
    Object.values(connectionsIn(apps.filesOfBranch(branch))).includes(gatekeeperId);
  /** Whether this version of the app has the connection and the method. */
  const canHear = (branch: Branch, gatekeeperId: string, method: string) =>
    isConnected(branch, gatekeeperId) &&
    Object.values(serverModules(apps.filesOfBranch(branch))).some((text) => new RegExp(`\\b${method}\\b`).test(text));
  /** The accepted app, then the version in the chat that bound the hook. */
  const versionsOf = ({ workspace_id: workspaceId, brimlo_id: brimloId, chat_id }: Row): Branch[] => [
    { workspaceId, brimloId, chatId: null },
    apps.branchOf(workspaceId, brimloId, chat_id),
  ];
  const listener = (row: Row) => versionsOf(row).find((version) => canHear(version, row.gatekeeper_id, row.method));

  async function wake(id: string, data: unknown, round: number) {
    const row = find(id);
    // The hook may have been disabled or deleted while the event was queued.
    if (!row?.enabled) return;
    const branch = listener(row);
    let problem: string | null = null;
    let timer: NodeJS.Timeout | undefined;
    try {
      runningHooks.set(id, { brimloId: row.brimlo_id, round });
      if (!branch) throw new PublicError(unheard(row.method));
      used({ workspaceId: row.workspace_id, gatekeeperId: row.gatekeeper_id }, branch.chatId);
      await apps.running.refresh(branch);
      const late = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(new PublicError("The app didn’t finish within a quarter of an hour.")), PATIENCE);
      });
      await Promise.race([apps.use(branch, "agent", (process) => process.call(row.method, [data])), late]);
    } catch (error) {
      if (!(error instanceof PublicError)) console.error("an app could not be woken:", error);
      problem = error instanceof PublicError ? error.message : "The app could not be woken.";
    } finally {
      clearTimeout(timer);
      runningHooks.delete(id);
    }
    store.run("update hooks set problem = ? where id = ? and enabled = 1", problem, id);
  }
  async function tell(id: string, data: unknown, round: number) {
    // `hearing` counts queued events too.
    store.run("update hooks set hearing = hearing + 1 where id = ?", id);
    await inQueue(id, () => wake(id, data, round));
    store.run("update hooks set hearing = hearing - 1 where id = ?", id);
  }

  return {
    /** Binds a method of an app to an event, after approval. */
    async bind(caller: Caller, { brimloId, bindingName, event, method, input }: Wish): Promise<string> {
      const { workspaceId, chatId } = caller;
      const { title: app } = brimlos.get(workspaceId, brimloId);
      const version = apps.branchOf(workspaceId, brimloId, chatId);
      const connections = connectionsIn(apps.filesOfBranch(version));
      const gatekeeperId = Object.hasOwn(connections, bindingName) ? connections[bindingName]! : "";
      const connection = gatekeepers.find(workspaceId, gatekeeperId);
      if (!connection) throw new PublicError(`“${app}” has no connection ${bindingName}. Give it one with setBrimloBinding.`);
      const known = Object.hasOwn(connection.events, event) ? connection.events[event] : undefined;
      if (!known) {
        const names = Object.keys(connection.events).join(", ") || "none";
        throw new PublicError(`“${connection.title}” has no event “${event}”. Its events: ${names}.`);
      }
      if (!canHear(version, gatekeeperId, method))
        throw new PublicError(`“${app}” has no method ${method} in its server.js. Write it first.`);
      const title = known.title(input);
      const bound = store.get<Row>(
        "select * from hooks where workspace_id = ? and brimlo_id = ? and gatekeeper_id = ? and event = ? and method = ? and input = ?",
        workspaceId,
        brimloId,
        gatekeeperId,
        event,
        method,
        JSON.stringify(input),
      );
      if (bound) {
        if (bound.enabled) return "It was bound already.";
        throw new PublicError("It was bound already, and the person switched it off. They can switch it on under Connections.");
      }
      const id = randomUUID();
      const description = `“${app}” hears of it each time, also while nobody has it open.`;
      await actions.ask({
        caller,
        gatekeeper: { id: gatekeeperId, title: connection.title, url: connection.url },
        description: { title, description, awaitDecision: true },
        hookId: id,
        run() {
          // The connection or the method may have been removed while the approval was pending.
          if (
            !gatekeepers.has(workspaceId, gatekeeperId) ||
            !canHear(apps.branchOf(workspaceId, brimloId, chatId), gatekeeperId, method)
          )
            throw new PublicError(unheard(method));
          store.insert("hooks", {
            id,
            workspace_id: workspaceId,
            brimlo_id: brimloId,
            gatekeeper_id: gatekeeperId,
            chat_id: chatId,
            event,
            input: JSON.stringify(input),
            method,
            title,
            description,
            last: Date.now(),
          });
        },
      });
      return `From now on, ${method} is called for each “${event}”.`;
    },

    list: (workspaceId: string): HookRecord[] =>
      store.all<Row>("select * from hooks where workspace_id = ? order by rowid", workspaceId).map((row) => {
        const connection = gatekeepers.find(workspaceId, row.gatekeeper_id);
        const resourceTitle = connection?.title;
        const obstacle = connection?.problem() ?? (listener(row) ? null : unheard(row.method));
        return {
          id: row.id,
          brimloId: row.brimlo_id,
          gatekeeperId: row.gatekeeper_id,
          enabled: row.enabled === 1,
          description: { title: row.title, description: row.description },
          ...(resourceTitle && { resourceTitle }),
          ...(row.problem && { problem: row.problem }),
          ...(obstacle && { obstacle }),
        };
      }),
    setEnabled: (workspaceId: string, id: unknown, enabled: boolean) => enable(own(workspaceId, id), enabled),
    remove: (workspaceId: string, id: unknown) => remove(own(workspaceId, id)),
    /** Deletes the hooks of a removed connection. */
    removeOf(gatekeeperId: string) {
      for (const row of store.all<Row>("select * from hooks where gatekeeper_id = ?", gatekeeperId)) remove(row);
    },
    /**
     * Deletes hooks whose connection is in no version of the app any more. Hooks bound in the `discarded` chat are also deleted if their
     * method is gone.
     */
    removeUnheard(workspaceId: string, discarded: number | null = null) {
      for (const row of store.all<Row>("select * from hooks where workspace_id = ?", workspaceId)) {
        const isHeard =
          row.chat_id === discarded
            ? listener(row)
            : apps.versions(workspaceId, row.brimlo_id).some((app) => isConnected(app, row.gatekeeper_id));
        if (!isHeard) remove(row);
      }
    },

    /** Delivers an event to all hooks for it whose connected account has access. */
    happened({ vendorId, connectionId, event, author, concerns, data }: Happening) {
      const app = author?.type === "brimlo" ? Number(author.id) : null;
      const before = [...runningHooks.values()].filter(({ brimloId }) => brimloId === app).map(({ round }) => round + 1);
      const round = Math.max(0, ...before);
      for (const row of store.all<Row>("select * from hooks where event = ? and enabled = 1", event)) {
        const connection = gatekeepers.find(row.workspace_id, row.gatekeeper_id);
        if (connection?.vendorId !== vendorId) continue;
        const account = connection.reachedThrough();
        if (connectionId && account !== connectionId) continue;
        if (!concerns(connection.url, { input: JSON.parse(row.input), last: row.last })) continue;
        // Skip the app that caused the event, to prevent an endless loop.
        if (app === row.brimlo_id) continue;

        store.run("update hooks set last = ? where id = ?", Date.now(), row.id);
        // Events aren't delivered later if the account is disconnected now.
        if (account === null) continue;
        if (round > MAX_ROUNDS) {
          enable(row, false);
          const problem = "It was switched off: apps woke each other again and again.";
          store.run("update hooks set problem = ? where id = ?", problem, row.id);
          continue;
        }
        tell(row.id, data, round).catch((error) => console.error("an app could not be woken:", error));
      }
    },
  };
}
