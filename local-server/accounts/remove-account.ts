import { Refusal } from "../refusal.ts";
import type { createTill } from "../till.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Account, Accounts } from "./accounts.ts";
import type { createBilling } from "./billing.ts";
import type { createTeams } from "./teams.ts";

type Collaborators = {
  accounts: Pick<Accounts, "remove">;
  billing: Pick<ReturnType<typeof createBilling>, "cancel">;
  teams: Pick<ReturnType<typeof createTeams>, "leaveAll">;
  till: Pick<ReturnType<typeof createTill>, "forget">;
  workspaces: Pick<Workspaces, "ownedBy">;
  observers: { review: () => void };
  removeWorkspace: (id: string) => Promise<void>;
  /** Ends what agents do in the person's name. */
  endWork: (accountId: string) => void;
};

/** Deletes an account for good, once its owner has typed what it goes by. */
export function createAccountRemoval(collaborators: Collaborators) {
  const { accounts, billing, teams, till, workspaces, observers, removeWorkspace, endWork } = collaborators;
  return async ({ id, username, email, name }: Account, typed: unknown) => {
    const own = username ?? email ?? name;
    if (String(typed).trim().toLowerCase() !== own.toLowerCase()) throw new Refusal(`Type ${own} to confirm.`);
    // First what would go on costing money: nobody is left to end it afterwards. A failure here leaves everything as it is.
    billing.cancel(id);
    teams.leaveAll(id);
    till.forget(id);
    endWork(id);
    for (const workspace of workspaces.ownedBy(id)) await removeWorkspace(workspace);
    accounts.remove(id);
    // What the person proved to other people’s workspaces ended with the account.
    observers.review();
  };
}
