import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { formatRupees, formatTokenCount } from "../../app/common/amounts.ts";
import { pluralize } from "../../app/common/pluralize.ts";
import { sha256 } from "../../app/common/sha256.ts";
import type { AiTokenUsage, JoinedOrg, OrgDetail, OrgInvitation, OrgList, OrgRole, OrgSummary } from "../../server-api/index.ts";
import type { Allowance } from "../models/ai.ts";
import { linkBack, refererUrl, sendPage } from "../pages.ts";
import type { createPaymentProvider } from "../payment-provider.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import { type Account, isEmailAddress } from "./accounts.ts";
import { dateInWords, dayOf, monthAfter, nextStart } from "./billing.ts";

type Team = {
  id: string;
  name: string;
  created: number;
  /** Number of paid seats, until `paid_until` or as long as the plan renews. */
  seats: number;
  renews: number;
  paid_until: number;
  /** A lower number of seats that applies from `next_from`. `next_from` is 0 if no change is planned. */
  next_seats: number;
  next_from: number;
  /** The id of the account that pays each month. */
  payer: string | null;
  day: string;
  day_used: number;
};
type Collaborators = {
  store: Store;
  settings: () => Settings;
  ownUrl: string;
  till: Pick<ReturnType<typeof createPaymentProvider>, "start" | "sell">;
  /** The personal allowance of accounts. */
  allowance: Allowance & { usageOf: (accountId: string) => AiTokenUsage; hasTokens: (accountId: string) => boolean };
  tellRefund: (accountId: string, sentence: string) => void;
};

const described = ({ name, email, invitedBy }: OrgInvitation): OrgInvitation => ({ name, email, invitedBy });
const DAY = 24 * 60 * 60_000;
const INVITATION_LIFETIME = 14 * DAY;
const BILLING_PAGE_LIFETIME = 30 * 60_000;
/** How long in ms people are told that their team's plan ended and they use their own tokens again. */
const END_TOLD_FOR = 30 * DAY;
const MAX_SEATS = 500;
/** Maximum number of teams that an account owns, so that nobody fills the disk with teams. Above it, creating a team fails. */
const MAX_OWNED_TEAMS = 100;
/** Number of seats of a team without a plan: its owner's. */
const FREE_SEATS = 1;
/** SQL for a member's unique name in a team. */
const HANDLE = "coalesce(accounts.username, accounts.email, accounts.outside_id)";

const isPaid = ({ renews, paid_until }: Team) => renews === 1 || paid_until > Date.now();
const seatsOf = (team: Team) =>
  isPaid(team) ? (team.next_from && team.next_from <= Date.now() ? team.next_seats : team.seats) : FREE_SEATS;
/** The planned lower number of seats and its start. Undefined if none is planned or the plan ends before. */
const nextOf = ({ next_seats, next_from, renews, paid_until }: Team) =>
  next_from > Date.now() && (renews || next_from < paid_until)
    ? { seats: next_seats, from: new Date(next_from).toISOString() }
    : undefined;
const planOf = (team: Team) => (isPaid(team) ? "team" : "free");
const howManySeats = (seats: number) => pluralize(seats, "seat");

/** Number of months between two times, including the fraction of the last one. */
function monthsBetween(from: number, end: number): number {
  let [months, start] = [0, from];
  for (; monthAfter(start) <= end; start = monthAfter(start)) months++;
  return months + Math.max(0, end - start) / (monthAfter(start) - start);
}

/** Teams with members, seats and invitations. An invitation is valid for one e-mail address, takes a seat and works once. */
export function createTeams({ store, settings, ownUrl, till, allowance, tellRefund }: Collaborators) {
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
  for (const name of ["seats", "renews", "paid_until", "day_used", "next_seats", "next_from"])
    store.addColumn("teams", name, "integer not null default 0");
  store.addColumn("teams", "day", "text not null default ''");
  store.addColumn("teams", "payer", "text");
  store.addColumn("team_invitations", "invited_by", "text");
  store.addColumn("team_invitations", "accepted_by", "text");
  // Rows of older versions have no payer: the owner pays.
  store.run(`update teams set payer = (select account_id from team_members where team_id = id and role = 'owner')
    where payer is null and renews = 1`);
  /** The last billing page of each account, with the studio page to return to. */
  const billingPages = new Map<string, { key: string; teamId: string; expires: number; back?: string }>();

  const roleOf = (accountId: string, teamId: unknown) =>
    store.get<{ role: OrgSummary["role"] }>(
      "select role from team_members where team_id = ? and account_id = ?",
      String(teamId),
      accountId,
    )?.role;
  function find(teamId: unknown): Team {
    const team = store.get<Team>("select * from teams where id = ?", String(teamId));
    if (!team) throw new PublicError("This team doesn’t exist any more.");
    return team;
  }
  const decides = (accountId: string, teamId: unknown) => ["owner", "admin"].includes(roleOf(accountId, teamId) ?? "");
  /** Returns the team if the account is its owner or an admin. Otherwise throws `refusal`. */
  function managed(accountId: string, teamId: unknown, refusal: string): Team {
    if (!decides(accountId, teamId)) throw new PublicError(refusal);
    return find(teamId);
  }
  const membersOf = (teamId: string) =>
    store.all<{ id: string; username: string; role: OrgSummary["role"] }>(
      `select accounts.id, ${HANDLE} as username, role from team_members join accounts on accounts.id = account_id
       where team_id = ? order by role <> 'owner', team_members.rowid`,
      teamId,
    );
  /** The name of the member who pays each month. Undefined if that is the account itself. */
  const otherPayer = ({ id, renews, payer }: Team, accountId: string) =>
    renews && payer !== accountId ? membersOf(id).find((member) => member.id === payer)?.username : undefined;
  const invitationsOf = (teamId: string) =>
    store.all<{ email: string; role: OrgRole; tokenHash: string }>(
      "select email, role, key as tokenHash from team_invitations where team_id = ? and expires > ? order by rowid",
      teamId,
      Date.now(),
    );
  const hasMember = (teamId: string, email: string) =>
    store.get(
      "select 1 from team_members join accounts on id = account_id where team_id = ? and email_key = ?",
      teamId,
      email,
    ) !== undefined;
  /** Number of taken seats. Inviting a member again, for example as an admin, takes no further seat. */
  const takenSeats = (teamId: string) =>
    membersOf(teamId).length + invitationsOf(teamId).filter(({ email }) => !hasMember(teamId, email)).length;
  const endRenewal = (teamId: string) => {
    const team = find(teamId);
    if (!team.renews) return;
    store.run("update teams set renews = 0, paid_until = ? where id = ?", paidUntil(team), teamId);
  };
  /** The teams that the account owns, each with the member who becomes its next owner, if any. */
  const inheritanceOf = (accountId: string) =>
    store
      .all<Team>("select teams.* from teams join team_members on team_id = id where account_id = ? and role = 'owner'", accountId)
      .map(({ id, name }) => {
        const others = membersOf(id).filter((member) => member.id !== accountId);
        return { id, name, heir: others.find(({ role }) => role === "admin") ?? others[0] };
      });
  /** The end of the current paid month. */
  function paidUntil({ renews, paid_until }: Team): number {
    let until = paid_until;
    while (renews && until <= Date.now()) until = monthAfter(until);
    return until;
  }
  /** `turn`: until when all present seats are paid. `until`: end of the paid time. `lowest`: lowest number of seats paid in it. */
  function paidAhead(team: Team) {
    const until = paidUntil(team);
    const isFewer = team.next_from > Date.now() && team.next_from < until;
    return isFewer ? { turn: team.next_from, until, lowest: team.next_seats } : { turn: until, until, lowest: seatsOf(team) };
  }

  /**
   * The price of `seats` seats, and a sentence that explains it. Added seats are prorated until the others end. A full month is charged now
   * only if the plan doesn't renew yet.
   */
  function priceOf(team: Team, seats: number, accountId: string) {
    const { pricePaise, dailyCredits } = settings().teamSeat;
    const { turn, until: end, lowest } = paidAhead(team);
    const until = dateInWords(end);
    const added = isPaid(team) ? Math.max(0, seats - seatsOf(team)) : 0;
    const addedLater = turn < end ? Math.max(0, seats - lowest) : 0;
    // Round up to whole rupees.
    const priceFor = (many: number, months: number) => Math.ceil((many * months * pricePaise) / 100) * 100;
    // At least one day, because a new seat adds a whole day's tokens at once.
    const now = priceFor(added, monthsBetween(Date.now(), Math.max(turn, Date.now() + DAY)));
    const later = priceFor(addedLater, monthsBetween(turn, end));
    const rest = now + later;
    const monthly = seats * pricePaise;
    const before = otherPayer(team, accountId);
    const words = [
      added && `You pay ${formatRupees(now)} for ${pluralize(added, "more seat")} until ${dateInWords(turn)}.`,
      addedLater &&
        `You pay ${formatRupees(later)} for ${pluralize(addedLater, "more seat")} from ${dateInWords(turn)} until ${until}.`,
      team.renews
        ? `From then on you pay ${formatRupees(monthly)} each month for ${before ? `all ${howManySeats(seats)}, in place of ${before}` : howManySeats(seats)}.`
        : `You pay ${formatRupees(monthly)} for ${howManySeats(seats)}${isPaid(team) ? ` for the month from ${until} on` : ""}, and again each month until you stop renewing.`,
      settings().hostedAiLimitsEnabled && `Each seat adds ${formatTokenCount(dailyCredits)} AI tokens a day for the team.`,
    ];
    return { amountPaise: team.renews ? rest : rest + monthly, note: words.filter(Boolean).join(" ") };
  }

  /** Validates a requested number of seats. Returns it with the team. */
  function wantedSeats(accountId: string, orgId: unknown, wanted: unknown) {
    const team = managed(accountId, orgId, "Only a team’s admins can buy seats.");
    const seats = Number(wanted);
    const taken = takenSeats(team.id);
    if (!Number.isInteger(seats) || seats < 1 || seats > MAX_SEATS) throw new PublicError(`Choose 1 to ${MAX_SEATS} seats.`);
    if (seats < taken) throw new PublicError(`${howManySeats(taken)} of this team are taken. Choose at least as many.`);
    const { turn, until, lowest } = paidAhead(team);
    if (turn < until && seats < lowest)
      throw new PublicError(`${howManySeats(lowest)} are paid for until ${dateInWords(until)}. Choose at least as many.`);
    return { team, seats };
  }

  type Seats = { ordered: Team; seats: number; present: number; turn: number; paid: number };
  till.sell<Seats>("seats", ({ ordered, seats, present, turn, paid }, { accountId }) => {
    const { id, name } = ordered;
    const team = store.get<Team>("select * from teams where id = ?", id);
    // Refund the payment if the team changed since the order. A renewal alone doesn't change these columns.
    const isAsOrdered = (["seats", "renews", "paid_until", "next_seats", "next_from"] as const).every(
      (column) => team?.[column] === ordered[column],
    );
    // Seats added to a renewing plan are paid only until its next renewal. After it, this price would buy a whole month.
    const isLate = ordered.renews && paid <= Date.now();
    const problem = !team
      ? `${name} was deleted meanwhile.`
      : !decides(accountId, id)
        ? `You no longer decide about ${name}.`
        : seats < takenSeats(id)
          ? `${name} has more people than that by now.`
          : !isAsOrdered
            ? `The seats of ${name} have changed meanwhile.`
            : isLate
              ? `${name} renewed before your payment arrived.`
              : "";
    if (!team || problem) {
      const message = `${problem} Your payment for seats was refunded.`;
      tellRefund(accountId, message);
      return { state: "failed", message };
    }
    // A lower number of seats applies when the paid time of the present ones ends.
    const isFewer = seats < present;
    store.run(
      "update teams set seats = ?, next_seats = ?, next_from = ?, renews = ?, paid_until = ?, payer = ? where id = ?",
      isFewer ? present : seats,
      seats,
      isFewer ? turn : 0,
      1,
      ordered.renews ? paid : monthAfter(Math.max(Date.now(), paid)),
      accountId,
      id,
    );
    return { state: "applied", message: `${name} ${isFewer ? "renews with" : "now has"} ${howManySeats(seats)}.` };
  });

  const invitationOf = (token: unknown) =>
    store.get<OrgInvitation & { orgId: string; role: string }>(
      `select team_id as orgId, teams.name, invited.email, invited.role, accounts.name as invitedBy
       from team_invitations as invited join teams on teams.id = team_id left join accounts on accounts.id = invited_by
       where key = ? and expires > ?`,
      sha256(String(token)),
      Date.now(),
    );
  /** The invitation of this token. Throws if it isn't valid for the account. */
  function invitation({ id, email, verified }: Account, token: unknown) {
    const found = invitationOf(token);
    if (!found) {
      const joined = store.get<{ name: string }>(
        `select name from team_invitations as invited join teams on teams.id = invited.team_id
         join team_members as member on member.team_id = teams.id and account_id = accepted_by where key = ? and accepted_by = ?`,
        sha256(String(token)),
        id,
      );
      throw new PublicError(
        joined ? `You are in the team ${joined.name} already.` : "This invitation is no longer valid. Ask for a new one.",
      );
    }
    if (found.email !== email?.toLowerCase())
      throw new PublicError(
        `This invitation is for ${found.email}. Sign out, then sign in with the account that has this address.`,
      );
    if (settings().emailVerificationRequired && !verified) throw new PublicError("Verify your email to go on.");
    return found;
  }

  /** The team's token limit for today, and the tokens used. */
  const todayOf = (team: Team) => ({
    limit: seatsOf(team) * settings().teamSeat.dailyCredits,
    used: team.day === dayOf(Date.now()) ? team.day_used : 0,
  });
  const hasTokens = (team: Team, setAside = 0) => {
    const { limit, used } = todayOf(team);
    return !settings().hostedAiLimitsEnabled || used + setAside < limit;
  };
  const chosenTeam = (accountId: string) =>
    store.get<Team>("select teams.* from teams join team_members on team_id = id where account_id = ? and active = 1", accountId);
  /** The team whose tokens the account uses. Null if none, or if its plan has ended. */
  function payingTeam(accountId: string) {
    const team = chosenTeam(accountId);
    return team && isPaid(team) ? team : null;
  }

  return {
    inheritanceOf,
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
          ...(isPaid(team) && { paidUntil: new Date(paidUntil(team)).toISOString() }),
        })),
        activeOrgId: rows.find((team) => team.active && isPaid(team))?.id ?? null,
        withTokens: [
          ...(allowance.hasTokens(accountId) ? [null] : []),
          ...rows.filter((team) => isPaid(team) && hasTokens(team)).map(({ id }) => id),
        ],
      };
    },
    detail(accountId: string, orgId: unknown): OrgDetail {
      const myRole = roleOf(accountId, orgId);
      if (!myRole) throw new PublicError("You are no longer in this team.");
      const team = find(orgId);
      const next = nextOf(team);
      const payer = otherPayer(team, accountId);
      const renewal = {
        renews: team.renews === 1,
        until: new Date(paidUntil(team)).toISOString(),
        ...(next && { next }),
        payerLeft: team.payer !== null && !roleOf(team.payer, team.id),
        ...(payer && { payer }),
      };
      return {
        ...(isPaid(team) && { renewal }),
        orgId: team.id,
        name: team.name,
        plan: planOf(team),
        seatLimit: seatsOf(team),
        takenSeats: takenSeats(team.id),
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
      if (!called) throw new PublicError("Team name is required.");
      const owned = "select count(*) as count from team_members where account_id = ? and role = 'owner'";
      if (store.get<{ count: number }>(owned, accountId)!.count >= MAX_OWNED_TEAMS)
        throw new PublicError(`You own ${MAX_OWNED_TEAMS} teams already. Delete one first.`);
      const orgId = randomUUID();
      store.together(() => {
        store.run("insert into teams (id, name, created) values (?, ?, ?)", orgId, called, Date.now());
        store.run("insert into team_members (team_id, account_id, role) values (?, ?, 'owner')", orgId, accountId);
      });
      return { orgId };
    },
    /** Chooses the team whose tokens the account uses. Null selects the personal allowance. */
    activate(accountId: string, orgId: unknown) {
      if (orgId !== null) {
        if (!roleOf(accountId, orgId)) throw new PublicError("You are no longer in this team.");
        const team = find(orgId);
        if (!isPaid(team)) throw new PublicError(`${team.name} has no AI allowance. It comes with paid seats.`);
      }
      store.run(
        "update team_members set active = (team_id is ?) where account_id = ?",
        orgId === null ? null : String(orgId),
        accountId,
      );
    },
    remove(accountId: string, orgId: unknown) {
      if (roleOf(accountId, orgId) !== "owner") throw new PublicError("Only a team’s owner can delete it.");
      // Stop recurring payments first: nobody could cancel them after the deletion.
      endRenewal(String(orgId));
      store.run("delete from teams where id = ?", String(orgId));
    },
    /** Prepares the deletion of an account. Its subscriptions stop renewing, and another member becomes the owner of each of its teams. */
    leaveAll(accountId: string) {
      for (const { id } of store.all<Team>("select * from teams where payer = ?", accountId)) endRenewal(id);
      for (const { id, heir } of inheritanceOf(accountId)) {
        if (heir) store.run("update team_members set role = 'owner' where team_id = ? and account_id = ?", id, heir.id);
        else {
          endRenewal(id);
          store.run("delete from teams where id = ?", id);
        }
      }
    },

    invite(accountId: string, orgId: unknown, email: unknown, role: unknown) {
      const team = managed(accountId, orgId, "Only a team’s admins can invite people.");
      const address = String(email).trim().toLowerCase();
      if (!isEmailAddress(address)) throw new PublicError("Invalid email address.");
      const token = randomBytes(24).toString("base64url");
      store.together(() => {
        // A new invitation to the same address replaces the old one.
        store.run("delete from team_invitations where team_id = ? and email = ?", team.id, address);
        const seats = Math.min(seatsOf(team), nextOf(team)?.seats ?? MAX_SEATS);
        if (!hasMember(team.id, address) && takenSeats(team.id) >= seats)
          throw new PublicError("All seats of this team are taken.");
        store.insert("team_invitations", {
          key: sha256(token),
          team_id: team.id,
          email: address,
          role: role === "admin" ? "admin" : "member",
          invited_by: accountId,
          expires: Date.now() + INVITATION_LIFETIME,
        });
      });
      return { inviteUrl: new URL(`/invite/${token}`, settings().publicUrl ?? ownUrl).href };
    },
    revoke(accountId: string, orgId: unknown, tokenHash: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can revoke invitations.");
      store.run("delete from team_invitations where team_id = ? and key = ?", id, String(tokenHash));
    },
    describeInvitation(token: unknown): OrgInvitation | null {
      const found = invitationOf(token);
      return found ? described(found) : null;
    },
    describeInvitationTo: (account: Account, token: unknown): OrgInvitation => described(invitation(account, token)),
    accept(account: Account, token: unknown): JoinedOrg {
      const { orgId, name, role } = invitation(account, token);
      // The team may have lost seats since the invitation.
      if (!roleOf(account.id, orgId) && membersOf(orgId).length >= seatsOf(find(orgId)))
        throw new PublicError(`${name} has no open seat any more. Ask its admins.`);
      store.together(() => {
        // An existing member can become an admin by accepting, never the reverse.
        store.run(
          `insert into team_members (team_id, account_id, role) values (?, ?, ?)
           on conflict do update set role = excluded.role where role = 'member'`,
          orgId,
          account.id,
          role,
        );
        // Keep the person's last accepted invitation, so that opening the link again explains that the invitation was used.
        store.run("delete from team_invitations where team_id = ? and accepted_by = ?", orgId, account.id);
        const over = "update team_invitations set expires = 0, email = '', accepted_by = ? where key = ?";
        store.run(over, account.id, sha256(String(token)));
      });
      return { orgId, name };
    },
    removeMember(accountId: string, orgId: unknown, username: unknown) {
      const { id, payer } = managed(accountId, orgId, "Only a team’s admins can remove people.");
      const member = membersOf(id).find((other) => other.username === username);
      if (member?.role === "owner") throw new PublicError("A team’s owner can’t be removed.");
      if (!member) return;
      store.together(() => {
        // A person who leaves the team stops paying for it.
        if (member.id === payer) endRenewal(id);
        store.run("delete from team_members where team_id = ? and account_id = ?", id, member.id);
        // Delete pending invitations for and by this person. With their links, a removed admin could return.
        store.run(
          `delete from team_invitations where team_id = ?1 and accepted_by is null
           and (invited_by = ?2 or email = (select email_key from accounts where id = ?2))`,
          id,
          member.id,
        );
      });
    },

    /** Creates the payment page for `seats` seats per month. Seats that are already paid or renew aren't charged again. */
    buySeats(account: Account, orgId: unknown, wanted: unknown) {
      const { team: ordered, seats } = wantedSeats(account.id, orgId, wanted);
      const { name } = ordered;
      const present = seatsOf(ordered);
      const { turn, until: paid, lowest } = paidAhead(ordered);
      if (ordered.renews && seats <= lowest)
        throw new PublicError(`${name} has ${howManySeats(lowest)} already. They renew by themselves.`);
      const { url, note } = till.start(account.id, account.email, {
        ...priceOf(ordered, seats, account.id),
        description: `${howManySeats(seats)} for ${name}${ordered.renews ? ` in place of ${lowest}` : ""}, each month`,
        recurring: true,
        // The prorated price is valid until the next renewal. After that, added seats cost a whole month.
        ...(ordered.renews && { until: paid }),
        kind: "seats",
        data: { ordered, seats, present, turn, paid },
      });
      return { url, note };
    },
    /** Reduces the seats from the next renewal on. The member who pays can also cancel a planned reduction. Charges nothing. */
    keepSeats(accountId: string, orgId: unknown, wanted: unknown) {
      const { team, seats } = wantedSeats(accountId, orgId, wanted);
      const present = seatsOf(team);
      const { turn, lowest } = paidAhead(team);
      if (!team.renews || seats > lowest) throw new PublicError("These seats have to be paid first.");
      const renewing = nextOf(team)?.seats ?? present;
      const payer = otherPayer(team, accountId);
      if (payer && seats > renewing)
        throw new PublicError(`${payer} pays for these seats. Ask ${payer} to keep more than ${renewing}.`);
      const from = seats < present ? turn : 0;
      store.run("update teams set seats = ?, next_seats = ?, next_from = ? where id = ?", present, seats, from, team.id);
    },
    /** Creates the provider's page where the team's plan can be cancelled. Closes the account's earlier one. */
    billingPage(accountId: string, orgId: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can stop its plan.");
      const key = randomBytes(24).toString("base64url");
      billingPages.set(accountId, { key, teamId: id, expires: Date.now() + BILLING_PAGE_LIFETIME });
      return { url: `${ownUrl}/gatekeeper/team-billing/${key}` };
    },
    answerBillingPage(request: IncomingMessage, response: ServerResponse, key: string) {
      const [accountId = "", open] = [...billingPages].find(([, page]) => page.key === key && page.expires > Date.now()) ?? [];
      const team = open && store.get<Team>("select * from teams where id = ?", open.teamId);
      if (!team || !decides(accountId, team.id))
        return sendPage(response, { title: "This page is closed", body: "<p>Open it again in Velmo.</p>" });
      open.back = refererUrl(request, ownUrl) ?? open.back;
      if (request.method === "POST") endRenewal(team.id);
      const now = find(team.id);
      const { name, renews } = now;
      const seats = howManySeats(seatsOf(now));
      const next = nextOf(now);
      const until = dateInWords(paidUntil(now));
      sendPage(response, {
        title: name,
        body: renews
          ? `<p>${seats} now. Renews on ${until} with ${next ? howManySeats(next.seats) : seats}.</p><form method="post"><button>Stop renewing</button></form>${linkBack(open.back)}`
          : `<p>This plan doesn’t renew. ${isPaid(team) ? `The team keeps its ${seats} until ${until}.` : ""} You can close this page and go back to Velmo.</p>${linkBack(open.back)}`,
      });
    },

    /** Charges model calls to the account's active team, otherwise to the account itself. */
    allowance: {
      purseOf: (accountId: string) => payingTeam(accountId)?.id ?? allowance.purseOf(accountId),
      /** Throws if the quota of AI tokens is used up. */
      mayAsk(accountId: string, setAside: number) {
        const team = payingTeam(accountId);
        if (!team) return allowance.mayAsk(accountId, setAside);
        if (!hasTokens(team, setAside)) throw new UsageLimit(`${team.name} has used today’s AI tokens.`);
      },
      spend(accountId: string, tokens: number, purse: string) {
        const team = store.get<Team>("select * from teams where id = ?", purse);
        if (!team) return allowance.spend(accountId, tokens, purse);
        const used = todayOf(team).used + tokens;
        store.run("update teams set day = ?, day_used = ? where id = ?", dayOf(Date.now()), used, team.id);
      },
    } satisfies Allowance,
    usageOf(accountId: string): AiTokenUsage {
      const team = chosenTeam(accountId);
      if (!team || !isPaid(team) || !settings().hostedAiLimitsEnabled) {
        const hasJustEnded = team && !isPaid(team) && team.paid_until + END_TOLD_FOR > Date.now();
        return { ...allowance.usageOf(accountId), ...(hasJustEnded && { endedTeam: team.name }) };
      }
      const { limit: dailyLimit, used: dailyUsed } = todayOf(team);
      return { unlimited: false, hostedAiLimits: true, windowKind: "daily", resetAt: nextStart("day"), dailyLimit, dailyUsed };
    },
  };
}
