import type { RpcStub } from "capnweb";
import type { ObserverConfigurator, ObserverNeed } from "../../server-api/index.ts";
import { Refusal } from "../refusal.ts";
import type { Store } from "../store.ts";
import type { Connections } from "./connections.ts";
import type { Gatekeepers } from "./gatekeepers.ts";

type Collaborators = { store: Store; connections: Connections; gatekeepers: Gatekeepers };

/** Whoever comes into another person's workspace proves, with accounts of their own, that they may see what it reads outside. */
export function createObservers({ store, connections, gatekeepers }: Collaborators) {
  store.define(`create table if not exists observers (
    gatekeeper_id text not null references gatekeepers(id) on delete cascade,
    account_id text not null references accounts(id) on delete cascade,
    connection_id text not null,
    primary key (gatekeeper_id, account_id)
  )`);

  /** What this person has to prove; nothing to the owner, and nothing of what they lent themselves. */
  function needsOf(accountId: string, workspaceId: string): ObserverNeed[] {
    const owns = store.get("select 1 from workspaces where id = ? and account_id = ?", workspaceId, accountId);
    if (owns) return [];
    return gatekeepers.observed(workspaceId).flatMap(({ lender, ...need }) => (lender === accountId ? [] : [need]));
  }
  const provenBy = (accountId: string, { gatekeeperId }: ObserverNeed) =>
    store.get<{ connection_id: string }>(
      "select connection_id from observers where gatekeeper_id = ? and account_id = ?",
      gatekeeperId,
      accountId,
    )?.connection_id;
  /** Whether the person has proven everything, by what was found when they came in and with accounts that they still have. */
  const admitted = (accountId: string, workspaceId: string) =>
    needsOf(accountId, workspaceId).every((need) => connections.has(accountId, provenBy(accountId, need)));

  /** Keeps what this account of the person's proves now, or answers the need with what is wrong. */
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

  return {
    admitted,
    /** Refuses whoever has yet to prove something. */
    check(accountId: string, workspaceId: string) {
      if (!admitted(accountId, workspaceId))
        throw new Refusal("Open this workspace first, and connect an account for every service that it reads.");
    },
    /** Asks the person for accounts until they reach everything that the workspace reads. */
    async admit(accountId: string, workspaceId: string, configurator: RpcStub<ObserverConfigurator>) {
      const chosen = new Map<string, string>();
      for (;;) {
        const asked = needsOf(accountId, workspaceId).flatMap((need) =>
          prove(accountId, need, chosen.get(need.gatekeeperId) ?? provenBy(accountId, need)),
        );
        if (!asked.length) return;
        const choices = await Promise.resolve(configurator.configure(asked)).catch((error: Error) => {
          throw new Refusal(error.message);
        });
        for (const choice of choices) chosen.set(choice.gatekeeperId, String(choice.accountId));
      }
    },
  };
}
