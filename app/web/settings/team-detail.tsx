/*
 * Shows one team's seats, members and pending invitations, and lets those entitled to it change
 * them. The team data comes in as a prop and isn't copied into state: a change goes to the server
 * through the shared request runner, and `reload` then brings the new numbers. Buying seats is
 * different, because it sends the window to a payment page. Local state holds only what the person
 * is typing, the dialog that is open and the last invitation link. The seat arithmetic at the top
 * decides whether the invitation form is open, full or closed.
 */
import { type ReactNode, type SyntheticEvent, useState } from "react";
import type { OrgDetail, OrgRenewal, OrgRole } from "../../../server-api/index.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { longDate } from "../foundation/dates.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { whereLinkOpens } from "../foundation/links-for-others.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Building2, Button, ConfirmDialog, IconButton, Link, Notice, Select, TextInput, X } from "../ui/index.ts";
import { SettingsRow } from "./panel.tsx";
import { planLabel, type Requests } from "./team-requests.ts";

/**
 * Upper limit of the seats field; the lower limit is the current number of members.
 */
const MAX_SEATS = 500;
/**
 * The roles an invitation can give. Owner is left out, so the form can't offer it.
 */
const ROLES: readonly { value: OrgRole; label: string }[] = [
  { value: "member", label: "Member" },
  { value: "admin", label: "Admin" },
];
/**
 * Adds a plain "s" for every number except 1: `count(1, "seat")` gives "1 seat" and `count(0,
 * "seat")` gives "0 seats". Words with another plural don't fit.
 */
const count = (many: number, what: string) => `${many} ${what}${many === 1 ? "" : "s"}`;

/**
 * `requests` is shared with the rest of the panel, so a request started elsewhere also disables
 * the buttons here. `reload` must fetch the team again, since nothing here changes `team` itself.
 */
type Props = { team: OrgDetail; requests: Requests; reload: () => Promise<void> };

/** Members, invitations and seats of one team. All requests name this team, since another may be selected before they end. */
export function TeamDetail({ team, requests, reload }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { orgId, name, seatLimit, takenSeats: used, myRole, members, invites } = team;
  // True for admins and owners. Seats aren't covered by this: they depend on
  // `team.canManageBilling`.
  const decides = myRole !== "member";
  // `takenSeats` counts pending invitations as well as members, so the difference is the number of
  // invitations: 5 taken with 3 members means 2 are pending.
  const invited = used - members.length;
  const next = team.renewal?.next;
  // The smaller of today's and the next period's seats counts, so nobody is invited into a seat
  // that is about to go. With 10 seats now, 6 from the next period and 5 taken, 1 is open. With 4
  // from the next period it is -1, so callers compare with 0 by order and not by equality.
  const open = Math.min(seatLimit, next?.seats ?? seatLimit) - used;
  // Kept here and not in the form, because `invite` also runs from the "New link" buttons in the
  // list of invitations.
  const [lastInvite, setLastInvite] = useState<{ email: string; link: string } | null>(null);
  // After the invitation was revoked or accepted, its link no longer works.
  const lastLink = invites.some(({ email }) => email === lastInvite?.email) ? lastInvite?.link : undefined;
  /** Creates an invitation, or a new link for a pending one. Returns whether that succeeded. */
  const invite = (email: string, role: OrgRole) =>
    requests.run("invite", "Invite failed", async () => {
      // The request names the address as typed, while the comparisons below use lower case, which
      // relies on `invites` holding lower-case addresses.
      const { inviteUrl } = await api.inviteToOrg(orgId, email, role);
      setLastInvite({ email: email.toLowerCase(), link: inviteUrl });
      // `invites` is still the list from before this request, as callers reload only after
      // `invite` has ended. So a match means that the address already had an invitation.
      const isPending = invites.some((known) => known.email === email.toLowerCase());
      // `isPending && …` leaves `false` in the array for a new invitation; the filter below drops
      // it before the sentences are joined.
      const description = [
        `Copy the link and send it to ${email}.`,
        isPending && "The earlier link no longer works.",
        whereLinkOpens(inviteUrl),
      ];
      addToast({
        title: isPending ? "New invite link" : "Invite created",
        description: description.filter(Boolean).join(" "),
        variant: "success",
        // Each invitation has its own link, so each toast offers to copy one.
        action: { label: "Copy link", onClick: () => void copyInvite(inviteUrl) },
      });
    });
  // Builds the click handler for removing a member or revoking an invitation. After a failure
  // there is no reload, since `run` has already shown the error.
  const takeAway = (failed: string, work: () => Promise<unknown>) => async () => {
    if (await requests.run("remove", failed, work)) await reload();
  };
  return (
    <>
      <div className="flex gap-2.5 px-5 pt-1 pb-2">
        <Building2 className="mt-0.5 text-ink-soft" />
        <div className="min-w-0">
          <h3 className="font-normal wrap-anywhere text-ink-soft">
            <strong className="font-semibold text-ink">{name}</strong> · {planLabel(team)} · {members.length}/{seatLimit} seats ·
            you are {myRole}
          </h3>
          <p className="text-small text-ink-soft">
            {used} of {count(seatLimit, "seat")} used
            {invited > 0 && ` (${count(members.length, "member")}, ${count(invited, "pending invite")})`} ·{" "}
            {open > 0 ? `${open} open` : "no open seats"}
            {next && next.seats < seatLimit && `, because the team has ${count(next.seats, "seat")} from ${longDate(next.from)}`}.
          </p>
        </div>
      </div>
      {team.canManageBilling && <Seats team={team} requests={requests} reload={reload} />}
      {decides && <Invite team={team} open={open} busy={requests.busy} invite={invite} lastLink={lastLink} reload={reload} />}
      <People title="Members">
        {members.map(({ username, role }) => (
          <Person key={username} name={username} role={role}>
            {decides && role !== "owner" && (
              <IconButton
                label="Remove"
                aria-label={`Remove ${username}`}
                size="small"
                className="-mr-1.5"
                danger
                onClick={takeAway("Remove failed", async () => await api.removeOrgMember(orgId, username))}
              >
                <X />
              </IconButton>
            )}
          </Person>
        ))}
      </People>
      {invites.length > 0 && (
        <People title="Pending invites">
          {invites.map(({ email, role, tokenHash }) => (
            <Person key={tokenHash} name={email} role={role}>
              {decides && (
                <>
                  <Button
                    variant="quiet"
                    size="small"
                    title="Makes a new link to send. The earlier link stops working."
                    aria-label={`New link for ${email}`}
                    disabled={requests.busy !== null}
                    onClick={async () => {
                      // Keeps the invitation's role. The reload matters because Revoke sends the
                      // `tokenHash` from the list, which should be the one that belongs to the new
                      // link.
                      if (await invite(email, role)) await reload();
                    }}
                  >
                    <Link />
                    New link
                  </Button>
                  <IconButton
                    label="Revoke"
                    aria-label={`Revoke the invite of ${email}`}
                    size="small"
                    className="-mr-1.5"
                    danger
                    onClick={takeAway("Revoke failed", async () => await api.revokeOrgInvite(orgId, tokenHash))}
                  >
                    <X />
                  </IconButton>
                </>
              )}
            </Person>
          ))}
        </People>
      )}
    </>
  );
}

/**
 * The children go straight into a `ul`, so they must be list items, as `Person` renders.
 */
function People({ title, children }: { title: string; children: ReactNode }) {
  return (
    <SettingsRow className="items-start" label={<h4 className="pt-1.5 font-medium">{title}</h4>}>
      <ul aria-label={title} className="min-w-0 flex-1">
        {children}
      </ul>
    </SettingsRow>
  );
}

/**
 * The role takes the remaining width, which pushes the buttons passed as children to the right
 * edge.
 */
function Person({ name, role, children }: { name: string; role: string; children: ReactNode }) {
  return (
    <li className="flex min-h-8 items-center gap-1.5">
      <span className="truncate">{name}</span>
      <span className="flex-1 text-small text-ink-soft">({role})</span>
      {children}
    </li>
  );
}

/** How the seats renew, for owners and admins. */
function renewalText({ renews, until, next, payerLeft, payer }: OrgRenewal): string {
  // Starts with a space, as `then` does below, so that each can be appended or left empty without
  // spoiling the sentence. The text for seats that don't renew leaves it out.
  const pays = payer ? ` The seats are paid by ${payer}. If you add some, you pay for all of them from then on.` : "";
  // When the new number starts on the renewal date itself, one sentence covers both. Otherwise the
  // date and number of the next period follow as a sentence of their own.
  if (renews && next?.from === until)
    return `Renews automatically on ${longDate(until)}, with ${count(next.seats, "seat")}.${pays}`;
  const then = next ? ` ${count(next.seats, "seat")} from ${longDate(next.from)}.` : "";
  if (renews) return `Renews automatically on ${longDate(until)}.${then}${pays}`;
  const why = payerLeft ? "Whoever paid for these seats has left, so they don’t renew." : "These seats don’t renew.";
  return `${why} The team keeps them until ${longDate(until)}.${then}`;
}

/**
 * The seats form. Depending on the number and the renewal, submitting it leads to a payment page
 * or changes the seats directly.
 */
function Seats({ team, requests: { busy, run }, reload }: Props) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { orgId, seatLimit, members, renewal } = team;
  /** Null while the number is unchanged. */
  const [typed, setTyped] = useState<string | null>(null);
  // Only opens the dialog; the request for the payment portal starts when the person confirms.
  const [asking, setAsking] = useState(false);
  // The number in the field before anyone types. A number already set for the next period wins.
  // Otherwise it is the larger of members and seats, but at least 2 without a renewal: a free team
  // with one member and one seat is offered 2.
  const present = renewal?.next?.seats ?? Math.max(members.length, seatLimit, renewal ? 1 : 2);
  // `typed` stays text so that the field can be emptied while editing. Text that gives 0 or no
  // number counts as the number of members: "8" gives 8, "0" in a team of three gives 3.
  const seats = typed === null ? present : Number(typed) || members.length;
  const renews = renewal?.renews === true;
  /** Seats above this number cost extra. A team that renewed with fewer seats has paid only for those in the next period. */
  const paidSeats = renewal?.next && renewal.next.from < renewal.until ? renewal.next.seats : seatLimit;

  /** The payment page opens in this window, or in a browser beside the desktop application. The person then returns to this page. */
  const leaveTo = (key: string, failed: string, page: () => PromiseLike<{ url: string; note?: string }>) =>
    run(key, failed, async () => {
      const { url, note } = await page();
      // The question is asked while the request still counts as running, so other requests stay
      // blocked. Declining ends `work` normally: no error appears and the typed number stays.
      const isMeant = !note || (await askToConfirm({ title: "Buy this?", message: note, confirmLabel: "Continue", pays: true }));
      if (!isMeant) return;
      window.location.assign(url);
      setTyped(null);
      addToast({ title: "Opening the payment page…", variant: "info" });
    });
  function buy(event: SyntheticEvent) {
    event.preventDefault();
    // The button's `disabled` leaves out the case where its own request runs, so this stops a
    // second submit.
    if (busy) return;
    // Seats beyond those paid for, or any seats without a renewal, need a checkout. With 10 seats
    // and 6 from the renewal date, 8 is still covered and 12 is not. If the 6 start before
    // `until`, only 6 are paid for and 8 needs a checkout too.
    if (!renews || seats > paidSeats)
      return void leaveTo("seats", "Checkout failed", () => api.createOrgCheckoutSession(orgId, seats));
    void run("seats", "Could not update the seats", async () => {
      await api.keepOrgSeats(orgId, seats);
      await reload();
      // Comes after the reload, so the field goes from the typed number to the new one without
      // showing the old number in between.
      setTyped(null);
      addToast({ title: "Seats updated. There is nothing to pay today.", variant: "success" });
    });
  }
  return (
    <SettingsRow
      className="items-start"
      label={
        <label htmlFor="settings-seats" className="block pt-1.5 font-medium">
          Seats
        </label>
      }
    >
      <form onSubmit={buy} className="flex min-w-0 flex-1 flex-wrap gap-2">
        <TextInput
          id="settings-seats"
          type="number"
          className="h-8 w-20"
          min={members.length}
          max={MAX_SEATS}
          value={typed ?? present}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button
          type="submit"
          variant={typed === null ? "secondary" : "primary"}
          busy={busy === "seats"}
          disabled={(busy !== null && busy !== "seats") || (renews && seats === present)}
        >
          {renews ? "Update seats" : renewal ? "Renew seats" : "Buy Team seats"}
        </Button>
        {renews && (
          <Button
            className="ml-auto"
            busy={busy === "renew"}
            disabled={busy !== null && busy !== "renew"}
            onClick={() => setAsking(true)}
          >
            Stop renewing
          </Button>
        )}
        {renewal && (
          <p className={`w-full text-small ${renewal.payerLeft ? "text-warn" : "text-ink-soft"}`}>{renewalText(renewal)}</p>
        )}
      </form>
      <ConfirmDialog
        open={asking}
        onOpenChange={setAsking}
        title="Stop the Team plan renewing?"
        description="You keep the seats until the end of the period you have paid for. You stop the renewal on the page that opens next."
        confirmLabel="Continue"
        onConfirm={() => leaveTo("renew", "Portal failed", () => api.createOrgBillingPortalSession(orgId))}
      />
    </SettingsRow>
  );
}

/**
 * Explains a full team, and is used only when no seat is open. The first case that fits wins:
 * seats set for the next period, then the Team plan, then a free team.
 */
function noSeats({ plan, seatLimit, renewal, myRole }: OrgDetail): string {
  if (renewal?.next)
    return `The team has ${count(renewal.next.seats, "seat")} from ${longDate(renewal.next.from)}, all taken. Add seats above to invite someone else.`;
  if (plan === "team") return `All ${seatLimit} seats are taken. Add seats above to invite someone else.`;
  // With one seat, an owner reads "A free team has one seat, which is yours."
  const has =
    seatLimit === 1 ? `one seat, which is ${myRole === "owner" ? "yours" : "its owner’s"}` : `${seatLimit} seats, all taken`;
  return `A free team has ${has}. Buy Team seats above to invite people: every member and pending invite takes a seat.`;
}

/**
 * Reports both outcomes itself, so callers can ignore the promise.
 */
async function copyInvite(link: string) {
  const done = await copyToClipboard(link);
  addToast(done ? { title: "Invite link copied", variant: "success" } : { title: "Failed to copy", variant: "error" });
}

type InviteProps = Pick<Props, "team" | "reload"> & {
  /**
   * Can be negative when more seats are taken than the next period has.
   */
  open: number;
  busy: string | null;
  invite: (email: string, role: OrgRole) => Promise<boolean>;
  lastLink: string | undefined;
};
function Invite({ team, open, busy, invite, lastLink, reload }: InviteProps) {
  const [email, setEmail] = useState("");
  const [role, setRole] = useState<OrgRole>("member");
  // With no open seat and three members, the form shows the notice but still works. With one
  // member it is disabled.
  const isFull = open <= 0;
  // Without a free seat, the form remains usable for making members admins.
  const isClosed = isFull && team.members.length === 1;
  async function submit(event: SyntheticEvent) {
    event.preventDefault();
    // `invite` comes last, so it is reached only when the checks before it pass. If it fails, the
    // address stays in the field for another try.
    if (busy || isClosed || !email.trim() || !(await invite(email.trim(), role))) return;
    setEmail("");
    // Also makes the "Copy last invite link" button appear, since that link is shown only once its
    // address is in the reloaded list.
    await reload();
  }
  return (
    <SettingsRow className="items-start" label={<h4 className="pt-1.5 font-medium">Invite by email</h4>}>
      <div className="grid min-w-0 flex-1 gap-2">
        {isFull && (
          <Notice>
            {noSeats(team)}
            {!isClosed && " To make a member an admin, invite them as one."}
          </Notice>
        )}
        <form onSubmit={submit} className="flex flex-wrap gap-2">
          <TextInput
            type="email"
            aria-label="Email to invite"
            className="h-8 flex-1 basis-40"
            placeholder="name@company.com"
            disabled={isClosed}
            value={email}
            onChange={(event) => setEmail(event.target.value)}
          />
          <Select
            aria-label="Team role"
            className="h-8 w-28 flex-none"
            disabled={isClosed}
            value={role}
            options={ROLES}
            onChange={setRole}
          />
          <Button
            type="submit"
            busy={busy === "invite"}
            disabled={(busy !== null && busy !== "invite") || isClosed || !email.trim()}
          >
            Invite
          </Button>
        </form>
        <p className="text-small text-ink-soft">
          A member uses the team's seats and AI allowance; an admin also manages seats and invites. Editor and viewer access is
          set per workspace, with Share.
        </p>
        {lastLink && (
          <Button
            variant="quiet"
            size="small"
            className="-ml-2.5 justify-self-start text-link"
            onClick={() => void copyInvite(lastLink)}
          >
            <Link />
            Copy last invite link
          </Button>
        )}
      </div>
    </SettingsRow>
  );
}
