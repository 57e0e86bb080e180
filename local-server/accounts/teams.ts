import { randomBytes, randomUUID } from "node:crypto";
import { sha256 } from "../../app/common/sha256.ts";
import type { OrgList, OrgSummary } from "../../server-api/index.ts";
import { Refusal } from "../refusal.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { Account } from "./accounts.ts";

const INVITATION_LIFETIME = 14 * 24 * 60 * 60_000;

/** Teams with their people and invitations. An invitation is for one e-mail address and works once. */
export function createTeams(store: Store, settings: () => Settings, ownUrl: string) {
  store.define(`
    create table if not exists teams (id text primary key, name text not null, created integer not null);
    create table if not exists team_members (
      team_id text not null references teams(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      role text not null,
      active integer not null default 0,
      primary key (team_id, account_id)
    );
    create table if not exists team_invitations (
      key text primary key,
      team_id text not null references teams(id) on delete cascade,
      email text not null,
      role text not null,
      expires integer not null
    )`);

  const roleOf = (accountId: string, teamId: unknown) =>
    store.get<{ role: string }>("select role from team_members where team_id = ? and account_id = ?", String(teamId), accountId)
      ?.role;

  /** The team that the account is invited to with this token. */
  function invitation({ email, verified }: Account, token: unknown) {
    const found = store.get<{ orgId: string; name: string; email: string; role: string }>(
      `select team_id as orgId, name, email, role from team_invitations join teams on teams.id = team_id
       where key = ? and expires > ?`,
      sha256(String(token)),
      Date.now(),
    );
    if (!found) throw new Refusal("This invitation is no longer valid. Ask for a new one.");
    if (found.email !== email?.toLowerCase())
      throw new Refusal("This invitation is for another email address. Sign in with the account that has it.");
    if (settings().emailVerificationRequired && !verified) throw new Refusal("Verify your email to go on.");
    return found;
  }

  return {
    list(accountId: string): OrgList {
      const rows = store.all<OrgSummary & { active: number }>(
        `select id as orgId, name, active from teams join team_members on team_id = id where account_id = ? order by created`,
        accountId,
      );
      return {
        orgs: rows.map(({ orgId, name }) => ({ orgId, name })),
        activeOrgId: rows.find(({ active }) => active)?.orgId ?? null,
      };
    },
    create(accountId: string, name: unknown) {
      const called = String(name ?? "")
        .trim()
        .slice(0, 100);
      if (!called) throw new Refusal("Team name is required.");
      const orgId = randomUUID();
      store.together(() => {
        store.run("insert into teams (id, name, created) values (?, ?, ?)", orgId, called, Date.now());
        store.run("insert into team_members (team_id, account_id, role) values (?, ?, 'owner')", orgId, accountId);
      });
      return { orgId };
    },
    /** Null for the person's own allowance. */
    activate(accountId: string, orgId: unknown) {
      if (orgId !== null && !roleOf(accountId, orgId)) throw new Refusal("You are no longer in this team.");
      store.run(
        "update team_members set active = (team_id is ?) where account_id = ?",
        orgId === null ? null : String(orgId),
        accountId,
      );
    },
    invite(accountId: string, orgId: unknown, email: unknown, role: unknown) {
      if (!["owner", "admin"].includes(roleOf(accountId, orgId) ?? ""))
        throw new Refusal("Only a team’s admins can invite people.");
      const address = String(email).trim().toLowerCase();
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new Refusal("Invalid email address.");
      const token = randomBytes(24).toString("base64url");
      store.insert("team_invitations", {
        key: sha256(String(token)),
        team_id: String(orgId),
        email: address,
        role: role === "admin" ? "admin" : "member",
        expires: Date.now() + INVITATION_LIFETIME,
      });
      return { inviteUrl: new URL(`/invite/${token}`, settings().publicUrl ?? ownUrl).href };
    },
    describeInvitation: (account: Account, token: unknown) => ({ name: invitation(account, token).name }),
    accept(account: Account, token: unknown): OrgSummary {
      const { orgId, name, role } = invitation(account, token);
      store.together(() => {
        store.run("insert or ignore into team_members (team_id, account_id, role) values (?, ?, ?)", orgId, account.id, role);
        store.run("delete from team_invitations where key = ?", sha256(String(token)));
      });
      return { orgId, name };
    },
  };
}
