import { randomBytes, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { formatRupees, formatTokenCount } from "../../app/common/amounts.ts";
import { pluralize } from "../../app/common/pluralize.ts";
import { sha256 } from "../../app/common/sha256.ts";
import type { AiTokenUsage, JoinedOrg, OrgDetail, OrgInvitation, OrgList, OrgRole, OrgSummary } from "../../server-api/index.ts";
import type { Allowance } from "../models/ai.ts";
import { cameFrom, linkBack, sendPage } from "../pages.ts";
import type { createTill } from "../payment-provider.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import { type Account, isEmailAddress } from "./accounts.ts";
import { dateInWords, dayOf, monthAfter, nextStart } from "./billing.ts";

type Team = {
  id: string;
  name: string;
  created: number;
  /** What is paid for until `paid_until`, or for as long as it renews. */
  seats: number;
  renews: number;
  paid_until: number;
  /** A lower number of seats that counts from `next_from` on, which is 0 where none is planned. */
  next_seats: number;
  next_from: number;
  /** The account that pays each month. */
  payer: string | null;
  day: string;
  day_used: number;
};
type Collaborators = {
  store: Store;
  settings: () => Settings;
  ownUrl: string;
  till: Pick<ReturnType<typeof createTill>, "start">;
  /** What people have of their own. */
  allowance: Allowance & { usageOf: (accountId: string) => AiTokenUsage; hasTokens: (accountId: string) => boolean };
  tellRefund: (accountId: string, sentence: string) => void;
};

const described = ({ name, email, invitedBy }: OrgInvitation): OrgInvitation => ({ name, email, invitedBy });
const INVITATION_LIFETIME = 14 * 24 * 60 * 60_000;
const BILLING_PAGE_LIFETIME = 30 * 60_000;
/** How long people are told that they are back on their own tokens. */
const END_TOLD_FOR = 30 * 24 * 60 * 60_000;
const MAX_SEATS = 500;
/** The team's owner has one. */
const FREE_SEATS = 1;
/** What people go by in a team: no two are the same. */
const HANDLE = "coalesce(accounts.username, accounts.email, accounts.outside_id)";

const isPaid = ({ renews, paid_until }: Team) => renews === 1 || paid_until > Date.now();
const seatsOf = (team: Team) =>
  isPaid(team) ? (team.next_from && team.next_from <= Date.now() ? team.next_seats : team.seats) : FREE_SEATS;
/** The seats that the team will go down to, and when, unless it ends before. */
const nextOf = ({ next_seats, next_from, renews, paid_until }: Team) =>
  next_from > Date.now() && (renews || next_from < paid_until)
    ? { seats: next_seats, from: new Date(next_from).toISOString() }
    : undefined;
const planOf = (team: Team) => (isPaid(team) ? "team" : "free");
const howManySeats = (seats: number) => pluralize(seats, "seat");

/** How many months there are between the two, of which the first may have begun. */
function monthsBetween(from: number, end: number): number {
  let [months, start] = [0, from];
  for (; monthAfter(start) <= end; start = monthAfter(start)) months++;
  return months + Math.max(0, end - start) / (monthAfter(start) - start);
}

/** Teams with their people, seats and invitations. An invitation is for one e-mail address, takes a seat and works once. */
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
  // Where nobody was noted down, the owner pays.
  store.run(`update teams set payer = (select account_id from team_members where team_id = id and role = 'owner')
    where payer is null and renews = 1`);
  /** The pages on which teams are paid for: whose it is, until when it opens, and where the person came from. */
  const billingPages = new Map<string, { teamId: string; accountId: string; expires: number; back?: string }>();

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
  /** The team, for somebody who may decide about it. */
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
  /** The member who pays each month, unless that is the account itself. */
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
  /** Whoever is invited to be an admin of the team that they are in has their seat. */
  const takenSeats = (teamId: string) =>
    membersOf(teamId).length + invitationsOf(teamId).filter(({ email }) => !hasMember(teamId, email)).length;
  const endRenewal = (teamId: string) => {
    const team = find(teamId);
    if (!team.renews) return;
    store.run("update teams set renews = 0, paid_until = ? where id = ?", paidUntil(team), teamId);
  };
  /** The teams that the account owns, each with who has it next; nobody where there are no others in it. */
  const inheritanceOf = (accountId: string) =>
    store
      .all<Team>("select teams.* from teams join team_members on team_id = id where account_id = ? and role = 'owner'", accountId)
      .map(({ id, name }) => {
        const others = membersOf(id).filter((member) => member.id !== accountId);
        return { id, name, heir: others.find(({ role }) => role === "admin") ?? others[0] };
      });
  /** The end of the month that is paid for now. */
  function paidUntil({ renews, paid_until }: Team): number {
    let until = paid_until;
    while (renews && until <= Date.now()) until = monthAfter(until);
    return until;
  }
  /** Until when all of the present seats are paid for, and how many are from then on: fewer where the team was renewed with fewer. */
  function paidAhead(team: Team) {
    const until = paidUntil(team);
    const isFewer = team.next_from > Date.now() && team.next_from < until;
    return isFewer ? { turn: team.next_from, until, lowest: team.next_seats } : { turn: until, until, lowest: seatsOf(team) };
  }

  /**
   * What so many seats cost now, and the sentence that says so. Those that are added are paid until the others end; a month of all of
   * them is paid at once only where nothing renews yet.
   */
  function priceOf(team: Team, seats: number, accountId: string) {
    const { pricePaise, dailyCredits } = settings().teamSeat;
    const { turn, until: end, lowest } = paidAhead(team);
    const until = dateInWords(end);
    const added = isPaid(team) ? Math.max(0, seats - seatsOf(team)) : 0;
    const addedLater = turn < end ? Math.max(0, seats - lowest) : 0;
    // In whole rupees, as all prices are.
    const priceFor = (many: number, months: number) => Math.ceil((many * months * pricePaise) / 100) * 100;
    const now = priceFor(added, monthsBetween(Date.now(), turn));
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

  /** The team, and how many seats somebody wants for it. */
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

  const invitationOf = (token: unknown) =>
    store.get<OrgInvitation & { orgId: string; role: string }>(
      `select team_id as orgId, teams.name, invited.email, invited.role, accounts.name as invitedBy
       from team_invitations as invited join teams on teams.id = team_id left join accounts on accounts.id = invited_by
       where key = ? and expires > ?`,
      sha256(String(token)),
      Date.now(),
    );
  /** The team that the account is invited to with this token. */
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

  /** What a paid team has for today, and what is used of it. */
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
  /** The paid team whose allowance the account uses. */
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
      const orgId = randomUUID();
      store.together(() => {
        store.run("insert into teams (id, name, created) values (?, ?, ?)", orgId, called, Date.now());
        store.run("insert into team_members (team_id, account_id, role) values (?, ?, 'owner')", orgId, accountId);
      });
      return { orgId };
    },
    /** Null for the person's own allowance. */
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
      // First what would go on costing money: nobody is left to end it afterwards.
      endRenewal(String(orgId));
      store.run("delete from teams where id = ?", String(orgId));
    },
    /** For an account that is going. What it pays for stops renewing, and its teams belong to whoever else is in them. */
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
        // Whoever is invited once more has the newer link in place of the old one.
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
      // The seats may have run out since.
      if (!roleOf(account.id, orgId) && membersOf(orgId).length >= seatsOf(find(orgId)))
        throw new PublicError(`${name} has no open seat any more. Ask its admins.`);
      store.together(() => {
        // Who is in the team already may become an admin by it, and loses nothing.
        store.run(
          `insert into team_members (team_id, account_id, role) values (?, ?, ?)
           on conflict do update set role = excluded.role where role = 'member'`,
          orgId,
          account.id,
          role,
        );
        // It is over, and whoever opens it again reads why.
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
      // Nobody goes on paying for a team that they are no longer in.
      if (member.id === payer) endRenewal(id);
      store.run("delete from team_members where team_id = ? and account_id = ?", id, member.id);
    },

    /** The payment page for so many seats, each month. What is paid or renews anyway isn't paid twice. */
    buySeats(account: Account, orgId: unknown, wanted: unknown) {
      const { team: ordered, seats } = wantedSeats(account.id, orgId, wanted);
      const { id, name } = ordered;
      const present = seatsOf(ordered);
      const { turn, until: paid, lowest } = paidAhead(ordered);
      if (ordered.renews && seats <= lowest)
        throw new PublicError(`${name} has ${howManySeats(lowest)} already. They renew by themselves.`);
      const { url, note } = till.start(account.id, account.email, {
        ...priceOf(ordered, seats, account.id),
        description: `${howManySeats(seats)} for ${name}${ordered.renews ? ` in place of ${lowest}` : ""}, each month`,
        recurring: true,
        // Until then the others are paid for. Afterwards, a whole month of the new ones is to be paid.
        ...(ordered.renews && { until: paid }),
        deliver() {
          const team = store.get<Team>("select * from teams where id = ?", id);
          // The month may have turned since. Only what people do changes these.
          const isAsOrdered = (["seats", "renews", "paid_until", "next_seats", "next_from"] as const).every(
            (column) => team?.[column] === ordered[column],
          );
          const problem = !team
            ? `${name} was deleted meanwhile.`
            : !decides(account.id, id)
              ? `You no longer decide about ${name}.`
              : seats < takenSeats(id)
                ? `${name} has more people than that by now.`
                : !isAsOrdered
                  ? `The seats of ${name} have changed meanwhile.`
                  : "";
          if (!team || problem) {
            const message = `${problem} Your payment for seats was refunded.`;
            tellRefund(account.id, message);
            return { state: "failed", message };
          }
          // Fewer seats than there are now count once those are no longer paid for.
          const isFewer = seats < present;
          store.run(
            "update teams set seats = ?, next_seats = ?, next_from = ?, renews = ?, paid_until = ?, payer = ? where id = ?",
            isFewer ? present : seats,
            seats,
            isFewer ? turn : 0,
            1,
            ordered.renews ? paid : monthAfter(Math.max(Date.now(), paid)),
            account.id,
            id,
          );
          return { state: "applied", message: `${name} ${isFewer ? "renews with" : "now has"} ${howManySeats(seats)}.` };
        },
      });
      return { url, note };
    },
    /** Fewer seats from the next renewal on, or after all as many as now. Nothing is paid today. */
    keepSeats(accountId: string, orgId: unknown, wanted: unknown) {
      const { team, seats } = wantedSeats(accountId, orgId, wanted);
      const present = seatsOf(team);
      const { turn, lowest } = paidAhead(team);
      if (!team.renews || seats > lowest) throw new PublicError("These seats have to be paid first.");
      const from = seats < present ? turn : 0;
      store.run("update teams set seats = ?, next_seats = ?, next_from = ? where id = ?", present, seats, from, team.id);
    },
    /** The provider's page on which the team's plan can be ended. */
    billingPage(accountId: string, orgId: unknown) {
      const { id } = managed(accountId, orgId, "Only a team’s admins can stop its plan.");
      const key = randomBytes(24).toString("base64url");
      billingPages.set(key, { teamId: id, accountId, expires: Date.now() + BILLING_PAGE_LIFETIME });
      return { url: `${ownUrl}/gatekeeper/team-billing/${key}` };
    },
    answerBillingPage(request: IncomingMessage, response: ServerResponse, key: string) {
      for (const [old, { expires }] of billingPages) if (expires <= Date.now()) billingPages.delete(old);
      const open = billingPages.get(key);
      const team = open && store.get<Team>("select * from teams where id = ?", open.teamId);
      if (!team || !decides(open.accountId, team.id))
        return sendPage(response, { title: "This page is closed", body: "<p>Open it again in Velmo.</p>" });
      open.back = cameFrom(request, ownUrl) ?? open.back;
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

    /** What models cost is paid by the team whose allowance somebody uses, else by their own. */
    allowance: {
      purseOf: (accountId: string) => payingTeam(accountId)?.id ?? allowance.purseOf(accountId),
      mayAsk(accountId: string, setAside: number) {
        const team = payingTeam(accountId);
        if (!team) return allowance.mayAsk(accountId, setAside);
        if (!hasTokens(team, setAside)) throw new UsageLimit(`${team.name} has used today’s AI tokens.`);
      },
      spend(accountId: string, tokens: number) {
        const team = payingTeam(accountId);
        if (!team) return allowance.spend(accountId, tokens);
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
