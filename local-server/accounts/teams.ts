import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { sha256 } from "../../app/common/sha256.ts";
import type { AiTokenUsage, JoinedOrg, OrgDetail, OrgList, OrgRole, OrgSummary } from "../../server-api/index.ts";
import type { Allowance } from "../models/ai.ts";
import { escapeHtml, sendPage } from "../pages.ts";
import { Refusal, UsageLimit } from "../refusal.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { createTill } from "../till.ts";
import type { Account } from "./accounts.ts";
import { dayOf, monthAfter, nextStart } from "./billing.ts";

type Team = {
  id: string;
  name: string;
  created: number;
  /** What is paid for until `paid_until`, or for as long as it renews. */
  seats: number;
  renews: number;
  paid_until: number;
  day: string;
  day_used: number;
};
type Collaborators = {
  store: Store;
  settings: () => Settings;
  ownUrl: string;
  till: Pick<ReturnType<typeof createTill>, "start">;
  /** What people have of their own. */
  allowance: Allowance & { usageOf: (accountId: string) => AiTokenUsage };
};

const INVITATION_LIFETIME = 14 * 24 * 60 * 60_000;
const BILLING_PAGE_LIFETIME = 30 * 60_000;
const MOST_SEATS = 500;
/** The team's owner has one. */
const FREE_SEATS = 1;
/** What people go by in a team: no two are the same. */
const HANDLE = "coalesce(accounts.username, accounts.email, accounts.outside_id)";

const isPaid = ({ renews, paid_until }: Team) => renews === 1 || paid_until > Date.now();
const seatsOf = (team: Team) => (isPaid(team) ? team.seats : FREE_SEATS);
const planOf = (team: Team) => (isPaid(team) ? "team" : "free");
const howManySeats = (seats: number) => `${seats} ${seats === 1 ? "seat" : "seats"}`;

/** Teams with their people, seats and invitations. An invitation is for one e-mail address, takes a seat and works once. */
export function createTeams({ store, settings, ownUrl, till, allowance }: Collaborators) {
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
  for (const name of ["seats", "renews", "paid_until", "day_used"]) store.addColumn("teams", name, "integer not null default 0");
  store.addColumn("teams", "day", "text not null default ''");
  /** The pages on which teams are paid for: whose it is, and until when it opens. */
  const billingPages = new Map<string, { teamId: string; accountId: string; expires: number }>();

  const roleOf = (accountId: string, teamId: unknown) =>
    store.get<{ role: OrgSummary["role"] }>(
      "select role from team_members where team_id = ? and account_id = ?",
      String(teamId),
      accountId,
    )?.role;
  function find(teamId: unknown): Team {
    const team = store.get<Team>("select * from teams where id = ?", String(teamId));
    if (!team) throw new Refusal("This team doesn’t exist any more.");
    return team;
  }
  /** The team, for somebody who may decide about it. */
  function managed(accountId: string, teamId: unknown, refusal: string): Team {
    if (!["owner", "admin"].includes(roleOf(accountId, teamId) ?? "")) throw new Refusal(refusal);
    return find(teamId);
  }
  const membersOf = (teamId: string) =>
    store.all<{ id: string; username: string; role: OrgSummary["role"] }>(
      `select accounts.id, ${HANDLE} as username, role from team_members join accounts on accounts.id = account_id
       where team_id = ? order by role <> 'owner', team_members.rowid`,
      teamId,
    );
  const invitationsOf = (teamId: string) =>
    store.all<{ email: string; role: OrgRole; tokenHash: string }>(
      "select email, role, key as tokenHash from team_invitations where team_id = ? and expires > ? order by rowid",
      teamId,
      Date.now(),
    );
  const takenSeats = (teamId: string) => membersOf(teamId).length + invitationsOf(teamId).length;
  const endRenewal = (teamId: string) => {
    const team = find(teamId);
    if (!team.renews) return;
    store.run("update teams set renews = 0, paid_until = ? where id = ?", paidUntil(team), teamId);
  };
  /** The end of the month that is paid for now. */
  function paidUntil({ renews, paid_until }: Team): number {
    let until = paid_until;
    while (renews && until <= Date.now()) until = monthAfter(until);
    return until;
  }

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

  /** The paid team whose allowance the account uses, with what is left of it today. */
  function payingTeam(accountId: string) {
    const team = store.get<Team>(
      "select teams.* from teams join team_members on team_id = id where account_id = ? and active = 1",
      accountId,
    );
    if (!team || !isPaid(team)) return null;
    const limit = seatsOf(team) * settings().teamSeat.dailyCredits;
    return { team, limit, used: team.day === dayOf(Date.now()) ? team.day_used : 0 };
  }

  return {
    list(accountId: string): OrgList {
      const rows = store.all<Team & { active: number; role: OrgSummary["role"]; members: number }>(
        `select teams.*, active, role, (select count(*) from team_members where team_id = id) as members
         from teams join team_members on team_id = id where account_id = ? order by created`,
        accountId,
      );
      return {
        orgs: rows.map((team) => ({
          orgId: team.id,
          name: team.name,
          plan: planOf(team),
          memberCount: team.members,
          seatLimit: seatsOf(team),
          role: team.role,
        })),
        activeOrgId: rows.find(({ active }) => active)?.id ?? null,
      };
    },
    detail(accountId: string, orgId: unknown): OrgDetail {
      const myRole = roleOf(accountId, orgId);
      if (!myRole) throw new Refusal("You are no longer in this team.");
      const team = find(orgId);
      return {
        orgId: team.id,
        name: team.name,
        plan: planOf(team),
        seatLimit: seatsOf(team),
        myRole,
        canManageBilling: myRole !== "member",
        members: membersOf(team.id).map(({ username, role }) => ({ username, role })),
        invites: invitationsOf(team.id),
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
    remove(accountId: string, orgId: unknown) {
      if (roleOf(accountId, orgId) !== "owner") throw new Refusal("Only a team’s owner can delete it.");
      // First what would go on costing money: nobody is left to end it afterwards.
      endRenewal(String(orgId));
      store.run("delete from teams where id = ?", String(orgId));
    },
    /** For an account that is going. Its teams stop renewing, and belong to whoever else is in them. */
    leaveAll(accountId: string) {
      const owned = store.all<{ id: string }>(
        "select team_id as id from team_members where account_id = ? and role = 'owner'",
        accountId,
      );
      for (const { id } of owned) {
        endRenewal(id);
        const others = membersOf(id).filter((member) => member.id !== accountId);
        const heir = others.find(({ role }) => role === "admin") ?? others[0];
        if (heir) store.run("update team_members set role = 'owner' where team_id = ? and account_id = ?", id, heir.id);
        else store.run("delete from teams where id = ?", id);
      }
    },

    invite(accountId: string, orgId: unknown, email: unknown, role: unknown) {
      const team = managed(accountId, orgId, "Only a team’s admins can invite people.");
      const address = String(email).trim().toLowerCase();
      if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new Refusal("Invalid email address.");
      const token = randomBytes(24).toString("base64url");
      store.together(() => {
        // Whoever is invited once more has the newer link in place of the old one.
        store.run("delete from team_invitations where team_id = ? and email = ?", team.id, address);
        if (takenSeats(team.id) >= seatsOf(team)) throw new Refusal("All seats of this team are taken.");
        store.insert("team_invitations", {
          key: sha256(token),
          team_id: team.id,
          email: address,
          role: role === "admin" ? "admin" : "member",
          expires: Date.now() + INVITATION_LIFETIME,
        });
      });
      return { inviteUrl: new URL(`/invite/${token}`, settings().publicUrl ?? ownUrl).href };
    },
    revoke(accountId: string, orgId: unknown, tokenHash: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can revoke invitations.");
      store.run("delete from team_invitations where team_id = ? and key = ?", id, String(tokenHash));
    },
    describeInvitation: (account: Account, token: unknown) => ({ name: invitation(account, token).name }),
    accept(account: Account, token: unknown): JoinedOrg {
      const { orgId, name, role } = invitation(account, token);
      // The seats may have run out since.
      if (!roleOf(account.id, orgId) && membersOf(orgId).length >= seatsOf(find(orgId)))
        throw new Refusal(`${name} has no open seat any more. Ask its admins.`);
      store.together(() => {
        store.run("insert or ignore into team_members (team_id, account_id, role) values (?, ?, ?)", orgId, account.id, role);
        store.run("delete from team_invitations where key = ?", sha256(String(token)));
      });
      return { orgId, name };
    },
    removeMember(accountId: string, orgId: unknown, username: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can remove people.");
      const member = membersOf(id).find((other) => other.username === username);
      if (member?.role === "owner") throw new Refusal("A team’s owner can’t be removed.");
      if (member) store.run("delete from team_members where team_id = ? and account_id = ?", id, member.id);
    },

    /** The payment page for so many seats, each month. */
    buySeats(account: Account, orgId: unknown, wanted: unknown) {
      const { id, name } = managed(account.id, orgId, "Only a team’s admins can buy seats.");
      const seats = Number(wanted);
      const taken = takenSeats(id);
      if (!Number.isInteger(seats) || seats < 1 || seats > MOST_SEATS) throw new Refusal(`Choose 1 to ${MOST_SEATS} seats.`);
      if (seats < taken) throw new Refusal(`${howManySeats(taken)} of this team are taken. Choose at least as many.`);
      const { url } = till.start(account.id, account.email, {
        amountPaise: seats * settings().teamSeat.pricePaise,
        description: `${howManySeats(seats)} for ${name}, each month`,
        recurring: true,
        deliver() {
          const team = store.get<Team>("select * from teams where id = ?", id);
          if (!team) return { state: "failed", message: `${name} was deleted meanwhile. Your payment was refunded.` };
          const until = monthAfter(Math.max(Date.now(), paidUntil(team)));
          store.run("update teams set seats = ?, renews = 1, paid_until = ? where id = ?", seats, until, id);
          return { state: "applied", message: `${name} has ${howManySeats(seats)} now.` };
        },
      });
      return { url };
    },
    /** The provider's page on which the team's plan can be ended. */
    billingPage(accountId: string, orgId: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can stop its plan.");
      const key = randomBytes(24).toString("base64url");
      billingPages.set(key, { teamId: id, accountId, expires: Date.now() + BILLING_PAGE_LIFETIME });
      return { url: `${ownUrl}/gatekeeper/team-billing/${key}` };
    },
    answerBillingPage({ method }: IncomingMessage, response: ServerResponse, key: string) {
      for (const [old, { expires }] of billingPages) if (expires <= Date.now()) billingPages.delete(old);
      const open = billingPages.get(key);
      const team = open && store.get<Team>("select * from teams where id = ?", open.teamId);
      if (!team || !["owner", "admin"].includes(roleOf(open.accountId, team.id) ?? ""))
        return sendPage(response, { title: "This page is closed", body: "<p>Open it again in Velmo.</p>" });
      if (method === "POST") endRenewal(team.id);
      const { name, seats, renews } = find(team.id);
      const until = new Date(paidUntil(find(team.id))).toLocaleDateString("en", { dateStyle: "long" });
      sendPage(response, {
        title: name,
        body: renews
          ? `<p>${howManySeats(seats)}, renewed on ${escapeHtml(until)}.</p><form method="post"><button>Stop renewing</button></form>`
          : `<p>This plan doesn’t renew. ${isPaid(team) ? `The team keeps its ${howManySeats(seats)} until ${escapeHtml(until)}.` : ""} You can close this page and go back to Velmo.</p>`,
      });
    },

    /** What models cost is paid by the team whose allowance somebody uses, else by their own. */
    allowance: {
      mayAsk(accountId: string) {
        const paying = payingTeam(accountId);
        if (!paying) return allowance.mayAsk(accountId);
        if (settings().hostedAiLimitsEnabled && paying.used >= paying.limit)
          throw new UsageLimit(`${paying.team.name} has used today’s AI tokens.`);
      },
      spend(accountId: string, tokens: number) {
        const paying = payingTeam(accountId);
        if (!paying) return allowance.spend(accountId, tokens);
        const { team, used } = paying;
        store.run("update teams set day = ?, day_used = ? where id = ?", dayOf(Date.now()), used + tokens, team.id);
      },
    } satisfies Allowance,
    usageOf(accountId: string): AiTokenUsage {
      const paying = payingTeam(accountId);
      if (!paying || !settings().hostedAiLimitsEnabled) return allowance.usageOf(accountId);
      const { limit: dailyLimit, used: dailyUsed } = paying;
      return { unlimited: false, hostedAiLimits: true, windowKind: "daily", resetAt: nextStart("day"), dailyLimit, dailyUsed };
    },
  };
}
