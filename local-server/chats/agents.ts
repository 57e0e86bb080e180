/*
 * Stores the named agents of each account and tells listeners when one is created. Creation cleans
 * the name, inserts the row and then emits the account's id, while the lookups read the table
 * afresh on each call, so there is no cache to keep in step.
 */
import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import type { Agent } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

export type Agents = ReturnType<typeof createAgents>;

/** The named assistants (coworkers) of each account. `changed` emits the account's id. */
export function createAgents(store: Store) {
  store.define(`create table if not exists agents (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    name text not null,
    created integer not null
  )`);
  const changed = new EventEmitter<{ changed: [accountId: string] }>().setMaxListeners(0);
  return {
    changed,
    list: (accountId: string): Agent[] =>
      store
        .all<Agent>("select id, name from agents where account_id = ? order by created desc", accountId)
        .map(({ id, name }) => ({ id, name })),
    /** Returns the id. Throws if the account has no such agent. */
    check(accountId: string, id: string): string {
      // Goes through `this.list`, so `check` must be called on the returned object; taken off it
      // as a bare function, it would lose `this`.
      if (!this.list(accountId).some((agent) => agent.id === id)) throw new PublicError("This agent doesn’t exist.");
      return id;
    },
    nameOf: (id: string): string | null => store.get<Agent>("select name from agents where id = ?", id)?.name ?? null,
    create(accountId: string, agent: { name?: unknown }): Agent {
      const name = typeof agent?.name === "string" ? agent.name.trim().slice(0, 100) : "";
      if (!name) throw new PublicError("Give the agent a name.");
      const id = randomUUID();
      store.insert("agents", { id, account_id: accountId, name, created: Date.now() });
      // Emitted after the insert, so that a listener that calls `list` at once finds the new
      // agent.
      changed.emit("changed", accountId);
      return { id, name };
    },
  };
}
