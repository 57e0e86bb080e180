import { formatList } from "../../app/common/format-list.ts";
import type { Bindings } from "../apps/bindings.ts";
import type { createPaymentProvider } from "../payment-provider.ts";
import { PublicError } from "../public-error.ts";
import type { Sites } from "../sites/sites.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Account, Accounts } from "./accounts.ts";
import type { createBilling } from "./billing.ts";
import type { createTeams } from "./teams.ts";

type Collaborators = {
  store: Pick<Store, "together">;
  accounts: Pick<Accounts, "remove">;
  billing: Pick<ReturnType<typeof createBilling>, "cancel">;
  teams: Pick<ReturnType<typeof createTeams>, "leaveAll" | "inheritanceOf">;
  till: Pick<ReturnType<typeof createPaymentProvider>, "forget">;
  workspaces: Pick<Workspaces, "list" | "ownedBy" | "remove" | "sharing">;
  bindings: Pick<Bindings, "appsThrough">;
  sites: Pick<Sites, "namesIn">;
  observers: { review: () => void };
  /** Removes the files of deleted workspaces. */
  removeFiles: () => Promise<void>;
  /** Stops agents that work on behalf of the account, and all agents in the workspaces that it owns. */
  endWork: (accountId: string, owned: string[]) => Promise<void>;
};

const quoted = (title: string) => `“${title || "Untitled workspace"}”`;

/** Deletes accounts permanently. */
export function createAccountRemoval(collaborators: Collaborators) {
  const { store, accounts, billing, teams, till, workspaces, bindings, sites, observers, removeFiles, endWork } = collaborators;
  return {
    /** Sentences about the effects on other people, to show before the deletion. */
    concerns(accountId: string): string[] {
      const listed = workspaces.list(accountId);
      const names = workspaces.ownedBy(accountId).flatMap(sites.namesIn);
      return [
        ...listed.flatMap(({ id, title, owner }) => {
          const people = owner ? [] : workspaces.sharing.people(id).map(({ profile }) => profile.name);
          return people.length ? [`${formatList(people)} can’t open ${quoted(title)} any more, either.`] : [];
        }),
        ...(names.length ? [`Nobody can open ${formatList(names)} any more.`] : []),
        ...teams.inheritanceOf(accountId).flatMap(({ name, heir }) => {
          return heir ? [`${heir.username} becomes the owner of the team ${quoted(name)}.`] : [];
        }),
        ...listed.flatMap(({ id, title, owner }) => {
          const apps = owner ? bindings.appsThrough(id, accountId).map(quoted) : [];
          return apps.length ? [`In ${quoted(title)}, ${formatList(apps)} can’t use what you connected any more.`] : [];
        }),
      ];
    },
    /** Deletes the account, if `typed` is its name. */
    async remove({ id, username, email, name }: Account, typed: unknown) {
      const own = username ?? email ?? name;
      if (String(typed).trim().toLowerCase() !== own.toLowerCase()) throw new PublicError(`Type ${own} to confirm.`);
      await endWork(id, workspaces.ownedBy(id));
      // In one transaction: if the server is killed, either nothing or everything is deleted.
      store.together(() => {
        // Stop recurring payments first: later, no owner could cancel them.
        billing.cancel(id);
        teams.leaveAll(id);
        for (const workspace of workspaces.ownedBy(id)) workspaces.remove(workspace);
        accounts.remove(id);
      });
      till.forget(id);
      // Don't wait: the page is disconnected soon, and many files take longer.
      void removeFiles();
      workspaces.sharing.standInForTheGone();
      // Other people's workspaces may have relied on this account's connections for their access check.
      observers.review();
    },
  };
}
