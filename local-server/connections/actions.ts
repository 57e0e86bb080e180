import type { RpcStub } from "capnweb";
import type { ActionRecord, ActionsListener } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import type { Chats } from "../chats/chats.ts";
import { readAction } from "../chats/entries.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError } from "../public-error.ts";
import type { Caller } from "../simulated-services/service.ts";
import type { Store } from "../store.ts";

type Row = { id: number; chat_id: number; sequence: number; changed: number; body: string };
/** An action that waits for approval, with the callbacks to the agent's call. */
type Waiting = {
  workspaceId: string;
  record: ActionRecord;
  run: Wish["run"];
  hookId?: string;
  signal: AbortSignal;
  settle: (result: unknown) => void;
  refuse: (reason: PublicError) => void;
};
type Wish = {
  caller: Caller;
  gatekeeper: { id: string; title: string; url: string };
  description: ActionRecord["description"];
  /** `approvedBy` is the account of the person who approved this action. */
  run: (approvedBy?: string) => unknown;
  /** Whether an auto-approval rule counts only if the caller made it. Otherwise a collaborator could have tasks run in another person's name. */
  needsOwnRule?: boolean;
  /** Id of the hook that the action creates, if it binds one. */
  hookId?: string;
};
/** The person who approves or rejects an action. */
type Person = { id: string; name: string };
export type Actions = ReturnType<typeof createActions>;

/**
 * The actions of agents and apps through connections. Reads run at once and are logged. Changes to an external service wait for approval.
 */
export function createActions(store: Store, chats: Chats) {
  store.define(`
    create table if not exists actions (
      workspace_id text not null references workspaces(id) on delete cascade,
      id integer not null,
      chat_id integer not null,
      sequence integer not null,
      changed integer not null,
      body text not null,
      primary key (workspace_id, id)
    );
    create table if not exists approved_kinds (
      workspace_id text not null references workspaces(id) on delete cascade,
      gatekeeper_id text not null,
      tag text not null,
      made_by text,
      primary key (workspace_id, gatekeeper_id, tag)
    )`);
  store.addColumn("approved_kinds", "made_by", "text");
  const audiences = new ListenersByTopic<RpcStub<ActionsListener>>();
  const waiting = new Map<string, Waiting>();
  const keyOf = (workspaceId: string, id: unknown) => `${workspaceId}/${Number(id)}`;

  const tell = (workspaceId: string, record: ActionRecord) =>
    audiences.of(workspaceId).tell((listener) => releaseCall(listener.entry(record)));

  function begin(
    { caller, gatekeeper, description }: Wish,
    type: ActionRecord["type"],
    state: ActionRecord["state"],
    resolvedBy?: ActionRecord["resolvedBy"],
  ) {
    const { workspaceId, chatId, author } = caller;
    const { next } = store.get<{ next: number }>(
      "select coalesce(max(id) + 1, 1) as next from actions where workspace_id = ?",
      workspaceId,
    )!;
    const now = new Date();
    const record: ActionRecord = {
      id: next,
      type,
      state,
      description,
      gatekeeperId: gatekeeper.id,
      resourceTitle: gatekeeper.title,
      ...(gatekeeper.url && { resourceUrl: gatekeeper.url }),
      createdAt: now,
      ...(state === "approved" && { appliedAt: now }),
      ...(resolvedBy && { resolvedBy }),
    };
    chats.append(workspaceId, chatId, author, { type: "action", actionId: next, actionLog: record }, (sequence) =>
      store.insert("actions", {
        workspace_id: workspaceId,
        id: next,
        chat_id: chatId,
        sequence,
        changed: now.getTime(),
        body: JSON.stringify(record),
      }),
    );
    tell(workspaceId, record);
    return record;
  }
  function change(workspaceId: string, before: ActionRecord, changes: Partial<ActionRecord>) {
    const row = store.get<Row>("select * from actions where workspace_id = ? and id = ?", workspaceId, before.id);
    // The workspace may have been deleted since.
    if (!row) return;
    const record = { ...before, ...changes };
    store.run(
      "update actions set body = ?, changed = ? where workspace_id = ? and id = ?",
      JSON.stringify(record),
      Date.now(),
      workspaceId,
      record.id,
    );
    chats.amend(workspaceId, row.chat_id, row.sequence, { type: "action", actionId: record.id, actionLog: record });
    tell(workspaceId, record);
  }

  /** Runs the action. Removes it from the waiting list first, so that two approvals run it only once. */
  async function approve(workspaceId: string, id: unknown, { id: personId, name }: Person) {
    const key = keyOf(workspaceId, id);
    const wish = waiting.get(key);
    if (!wish) throw new PublicError("This was decided already.");
    waiting.delete(key);
    try {
      const result = await wish.run(personId);
      const hook = wish.hookId && { hookId: wish.hookId, enabled: true };
      change(workspaceId, wish.record, {
        state: "approved",
        appliedAt: new Date(),
        resolvedBy: { id: personId, name },
        ...hook,
      });
      wish.settle(result);
    } catch (error) {
      // The action failed, so it can be approved again or rejected.
      waiting.set(key, wish);
      if (wish.signal.aborted) takeBack(wish);
      throw error;
    }
  }
  function reject(workspaceId: string, id: unknown, reason: string, how: Partial<ActionRecord> = {}) {
    const key = keyOf(workspaceId, id);
    const wish = waiting.get(key);
    if (!wish) return false;
    waiting.delete(key);
    change(workspaceId, wish.record, { state: "rejected", ...how });
    wish.refuse(new PublicError(reason));
    return true;
  }
  /** Rejects a waiting action whose turn has ended. */
  const takeBack = ({ workspaceId, record }: Pick<Waiting, "workspaceId" | "record">) =>
    void reject(workspaceId, record.id, "Stopped.", { interrupted: true });

  return {
    /** Logs a read. */
    noteReading: (wish: Wish) => void begin(wish, "observation", "approved"),

    /** Runs the action after a person has approved it, and resolves with its result. Rejects if the turn ends before. */
    async ask(wish: Wish): Promise<unknown> {
      const { caller, gatekeeper, description, run, hookId, needsOwnRule } = wish;
      const { workspaceId, signal } = caller;
      const rule = store.get<{ made_by: string | null }>(
        "select made_by from approved_kinds where workspace_id = ? and gatekeeper_id = ? and tag = ?",
        workspaceId,
        gatekeeper.id,
        description.actionKind?.tag ?? "",
      );
      const ruleAuthor: Person | undefined = rule?.made_by ? JSON.parse(rule.made_by) : undefined;
      if (rule && (!needsOwnRule || ruleAuthor?.id === caller.accountId)) {
        const result = await run();
        begin(wish, "action", "approved", ruleAuthor && { ...ruleAuthor, autoApproved: true });
        return result;
      }
      if (signal.aborted) throw new PublicError("Stopped.");
      const record = begin(wish, hookId ? "bindHook" : "action", "pending");
      const stop = () => takeBack({ workspaceId, record });
      signal.addEventListener("abort", stop, { once: true });
      try {
        return await new Promise((settle, refuse) => {
          waiting.set(keyOf(workspaceId, record.id), { workspaceId, record, run, hookId, signal, settle, refuse });
        });
      } finally {
        signal.removeEventListener("abort", stop);
      }
    },

    approve,
    reject(workspaceId: string, id: unknown, { id: personId, name }: Person) {
      const said = "The person turned this down. Don’t try it another way; ask what they would like instead.";
      if (!reject(workspaceId, id, said, { resolvedBy: { id: personId, name } }))
        throw new PublicError("This was decided already.");
    },
    /** Updates the action record of a hook: enabled, disabled, or deleted if `hookId` is undefined. */
    changeHook(workspaceId: string, hookId: string, changes: Pick<ActionRecord, "hookId" | "enabled">) {
      const sql = "select * from actions where workspace_id = ? and json_extract(body, '$.hookId') = ?";
      for (const { body } of store.all<Row>(sql, workspaceId, hookId)) change(workspaceId, readAction(JSON.parse(body)), changes);
    },
    approvedKinds: (workspaceId: string) =>
      store
        .all<{ gatekeeper_id: string; tag: string; made_by: string | null }>(
          "select gatekeeper_id, tag, made_by from approved_kinds where workspace_id = ? order by gatekeeper_id, tag",
          workspaceId,
        )
        .map(({ gatekeeper_id, tag, made_by }) => {
          const { name } = JSON.parse(made_by ?? "{}") as Partial<Person>;
          return { gatekeeperId: gatekeeper_id, tag, by: name };
        }),
    /** Deletes the auto-approval rules of people who may no longer build in the workspace. */
    reviewKinds(mayBuild: (accountId: string, workspaceId: string) => boolean) {
      type Rule = { rowid: number; workspace_id: string; made_by: string };
      for (const rule of store.all<Rule>("select rowid, workspace_id, made_by from approved_kinds where made_by is not null"))
        if (!mayBuild(JSON.parse(rule.made_by).id, rule.workspace_id))
          store.run("delete from approved_kinds where rowid = ?", rule.rowid);
    },
    askAboutKind(workspaceId: string, gatekeeperId: unknown, tag: unknown) {
      const sql = "delete from approved_kinds where workspace_id = ? and gatekeeper_id = ? and tag = ?";
      store.run(sql, workspaceId, String(gatekeeperId), String(tag));
    },
    /**
     * Adds an auto-approval rule for a kind of action, and approves the action from which the person added it. Other waiting actions of
     * this kind still need a decision.
     */
    async approveKind(workspaceId: string, gatekeeperId: string, tag: string, person: Person, actionId?: unknown) {
      const meant = [...waiting.values()].filter(
        ({ workspaceId: place, record }) =>
          place === workspaceId && record.gatekeeperId === gatekeeperId && record.description.actionKind?.tag === tag,
      );
      const decided =
        actionId === undefined && meant.length === 1 ? meant[0] : meant.find(({ record }) => record.id === actionId);
      // If the action fails, no rule is added.
      if (decided) await approve(workspaceId, decided.record.id, person);
      store.run(
        "insert or replace into approved_kinds (workspace_id, gatekeeper_id, tag, made_by) values (?, ?, ?, ?)",
        workspaceId,
        gatekeeperId,
        tag,
        JSON.stringify({ id: person.id, name: person.name }),
      );
    },

    subscribe({ signal }: Session, workspaceId: string, listener: RpcStub<ActionsListener>, since: Date | number) {
      return audiences.of(workspaceId).add(listener, signal, (newcomer) => {
        const rows = store.all<Row>(
          "select * from actions where workspace_id = ? and changed >= ? order by id",
          workspaceId,
          Number(since) || 0,
        );
        for (const { body } of rows) releaseCall(newcomer.entry(readAction(JSON.parse(body))));
        releaseCall(newcomer.ready());
      });
    },
    /** Rejects all waiting actions after a restart: the agents that waited for them are gone. */
    forgetWaiting() {
      for (const row of store.all<Row & { workspace_id: string }>(
        "select * from actions where json_extract(body, '$.state') = 'pending'",
      )) {
        change(row.workspace_id, readAction(JSON.parse(row.body)), { state: "rejected", interrupted: true });
      }
    },
  };
}
