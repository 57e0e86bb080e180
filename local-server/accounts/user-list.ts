/*
 * Joins rows of the accounts table with billing data for administrators, and changes one account's
 * plan. `list` merges what billing knows into each row, while `changePlan` first settles which row
 * and which plan are meant and only then calls `billing.give`. Both read the store anew on each
 * call, and both derive the displayed name and the sign-in method with the same helpers.
 */
import type { AdminUser, PlanChange, PlanChangeResult, PlanId, UserList } from "../../server-api/index.ts";
import type { Ai } from "../models/ai.ts";
import { PublicError } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import { type Store, selectColumns } from "../store.ts";
import type { createBilling } from "./billing.ts";

type Row = { id: string; username: string | null; email: string | null; outside_id: string | null; verified: number };
type Collaborators = {
  store: Store;
  settings: () => Settings;
  billing: ReturnType<typeof createBilling>;
  ai: Pick<Ai, "incidents">;
};

/**
 * Typed by the keys of `Row`, so a field added there doesn't compile until it has an entry here.
 */
const FIELDS: Record<keyof Row, string> = {
  id: "id",
  username: "username",
  email: "email",
  outside_id: "outside_id",
  verified: "verified",
};
const COLUMNS = selectColumns(FIELDS);
const PLANS: readonly PlanId[] = ["free", "starter", "pro", "studio"];

/** The displayed name. OAuth accounts have the name of their identity at the provider. */
const nameOf = ({ username, outside_id, id }: Row) => username ?? outside_id?.slice(outside_id.indexOf(":") + 1) ?? id;
const methodOf = ({ outside_id }: Row): AdminUser["signInMethod"] => (outside_id ? "oauth" : "password");

/** All accounts with their plans, for administrators. */
export function createUserList({ store, settings, billing, ai }: Collaborators) {
  return {
    list(): UserList {
      // `email_key is null` is 0 or 1 in SQL, so accounts without that key come last.
      const rows = store.all<Row>(`select ${COLUMNS} from accounts order by email_key is null, email_key, login_id, outside_id`);
      // Called once for the whole list. The function it returns is then called per account.
      const billed = billing.overview();
      const users = rows.map((row): AdminUser => {
        return {
          id: row.id,
          username: nameOf(row),
          email: row.email ?? "",
          signInMethod: methodOf(row),
          emailVerified: row.verified === 1,
          ...billed(row.id),
        };
      });
      const { hostedAiLimitsEnabled, plans } = settings();
      return {
        users,
        totalUsers: users.length,
        paidUsers: users.filter(({ plan }) => plan !== "Free").length,
        ...(hostedAiLimitsEnabled && { dailyAiLimitPerUser: plans.find(({ id }) => id === "free")?.monthlyCredits ?? 0 }),
        providerIncidents: [...ai.incidents],
      };
    },
    /** Changes one account's plan. `change.id` identifies the account: e-mail addresses can be shared or missing. */
    changePlan(email: unknown, wanted: unknown, username: unknown, change: PlanChange | undefined): PlanChangeResult {
      // Can find two rows: one by id and another by login. Without a `change`, the id is the text
      // "undefined".
      const named = store.all<Row>(
        `select ${COLUMNS} from accounts where id = ? or login_id = ?`,
        String(change?.id),
        String(username).toLowerCase(),
      );
      // With an id, a row that matched only by login is ignored. Without one, the e-mail must
      // match too, and a missing e-mail counts as "", just as `list` reports it.
      const row = change?.id ? named.find(({ id }) => id === change.id) : named.find((found) => (found.email ?? "") === email);
      if (!row) throw new PublicError("This account doesn’t exist any more.");
      const plan = PLANS.find((id) => id === wanted);
      if (!plan) throw new PublicError("There is no such plan.");
      // Anything other than "payment" counts as a grant, including a missing `change`.
      const kind = change?.kind === "payment" ? "payment" : "grant";
      const { endsAt } = billing.give(row.id, plan, kind, change?.endsAt);
      return {
        email: row.email ?? "",
        plan,
        accounts: [{ username: nameOf(row), signInMethod: methodOf(row) }],
        ...(endsAt && { endsAt }),
        kind,
      };
    },
  };
}
