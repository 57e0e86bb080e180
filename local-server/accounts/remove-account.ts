import { formatList } from "../../app/common/format-list.ts";
import type { Bindings } from "../apps/bindings.ts";
import type { createPaymentProvider } from "../payment-provider.ts";
import { PublicError } from "../public-error.ts";
import type { Sites } from "../sites/sites.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Account, Accounts } from "./accounts.ts";
import type { createBilling } from "./billing.ts";
import type { createTeams } from "./teams.ts";

type Collaborators = {
  accounts: Pick<Accounts, "remove">;
  billing: Pick<ReturnType<typeof createBilling>, "cancel">;
  teams: Pick<ReturnType<typeof createTeams>, "leaveAll" | "inheritanceOf">;
  till: Pick<ReturnType<typeof createPaymentProvider>, "forget">;
  workspaces: Pick<Workspaces, "list" | "ownedBy" | "sharing">;
  bindings: Pick<Bindings, "appsThrough">;
  sites: Pick<Sites, "namesIn">;
  observers: { review: () => void };
  removeWorkspace: (id: string) => Promise<void>;
  /** Stops agents that work on behalf of the account. */
  endWork: (accountId: string) => void;
};

const quoted = (title: string) => `“${title || "Untitled workspace"}”`;

/** Deletes accounts permanently. */
export function createAccountRemoval(collaborators: Collaborators) {
  const { accounts, billing, teams, till, workspaces, bindings, sites, observers, removeWorkspace, endWork } = collaborators;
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
      // Stop recurring payments first: later, no owner could cancel them. If this fails, nothing has been deleted yet.
      billing.cancel(id);
      teams.leaveAll(id);
      till.forget(id);
      endWork(id);
      for (const workspace of workspaces.ownedBy(id)) await removeWorkspace(workspace);
      accounts.remove(id);
      workspaces.sharing.standInForTheGone();
      // Other people's workspaces may have relied on this account's connections for their access check.
      observers.review();
    },
  };
}
