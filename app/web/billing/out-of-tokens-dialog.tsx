/*
 * Shown when the agent stops for lack of tokens: it explains which allowance is used up and offers
 * ways to continue. Usage and teams are reloaded first, and everything offered is derived from
 * that result: switching to another payer that has tokens, adding team seats, or buying. Switching
 * and buying lead to another reload, after which the dialog either says that tokens are available
 * or still shows what is missing. Retrying the turn is left to the person.
 */
import { Link } from "@tanstack/react-router";
import { type ReactNode, useCallback, useEffect, useState } from "react";
import type { AiTokenUsage, BillingCatalog, BillingStatus, Purchase } from "../../../server-api/index.ts";
import { formatRupees, formatTokenCount } from "../../common/amounts.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { activateTeam, teams, useTeams } from "../foundation/teams.ts";
import { addToast, Button, Dialog, Spinner, TriangleAlert, Zap } from "../ui/index.ts";
import { useBillingData } from "./billing-data.ts";
import { planName } from "./plan.ts";
import { ResetCountdown } from "./reset-countdown.tsx";
import { hasTokens, isTeamPaying } from "./usage-windows.ts";
import { usePurchases } from "./use-purchases.ts";

type Props = { onClose: () => void; onRetry: () => void };

/** Explains that no tokens are left, offers purchases, and retries the agent's turn afterwards. */
export function OutOfTokensDialog({ open, ...props }: Props & { open: boolean }) {
  // Mounts the content only while open, so each opening starts with `fresh` false and reloads the
  // figures.
  return open && <OutOfTokens {...props} />;
}

function OutOfTokens({ onClose, onRetry }: Props) {
  const figures = useBillingData({ offers: true });
  const { isLimited, usage, status, catalog, reload } = figures;
  /** Cached usage may be older than the agent's failure: reload it before offering anything. */
  const [fresh, setFresh] = useState(false);
  const { authenticatedApi: api } = useAuthenticatedApi();
  /** Also reloads the teams: a pending payment may change which of them can pay. */
  const reloadPayers = useCallback(async () => void (await Promise.all([reload(), teams.load(api, [])])), [api, reload]);
  // Offers wait until both loads are done. `fresh` then stays true, so later reloads do not bring
  // the spinner back.
  useEffect(() => void reloadPayers().then(() => setFresh(true)), [reloadPayers]);
  function retryTurn() {
    onClose();
    onRetry();
  }
  const { busy, buy } = usePurchases({ reload: reloadPayers }, { label: "Go on", onClick: onRetry });
  // In `withTokens` and `activeOrgId`, null stands for the personal account and a string for a
  // team.
  const { orgs, activeOrgId, withTokens } = useTeams(api);
  // Holds the label of the button at work, not its `orgId`, because null is the id of the personal
  // account and here means that no switch is running.
  const [switching, setSwitching] = useState<string | null>(null);
  /** The dialog then shows what is left in the chosen allowance. */
  async function switchTo({ orgId, label }: { orgId: string | null; label: string }) {
    setSwitching(label);
    try {
      // The switch has to come before the reload, as the usage belongs to whoever pays at that
      // time. An error ends in a toast, so the buttons are released in either case.
      await activateTeam(api, orgId);
      await reload();
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Could not switch team"), variant: "error" });
    }
    setSwitching(null);
  }
  // Without limits in this deployment, the model's provider has refused: no usage to show and nothing to sell.
  const isKnown = fresh && isLimited && usage !== undefined;
  // True when the fresh figures contradict the agent's failure, for example because the window has
  // reset or another device bought tokens meanwhile.
  const isOver = isKnown && (usage.unlimited || hasTokens(usage, status));
  const isTeamOut = isKnown && !isOver && isTeamPaying(usage);
  /** Other accounts (personal or team) with tokens left. */
  const others = withTokens
    .filter((orgId) => orgId !== activeOrgId)
    .map((orgId) => {
      // The personal account's null matches no team, which selects the "Use personal AI" label.
      const team = orgs.find((org) => org.orgId === orgId);
      return { orgId, label: team ? `Use ${team.name}’s AI` : "Use personal AI" };
    });
  const offered = isKnown && !isOver ? others : [];
  // Any role in the active team other than `member` gets the link for adding seats.
  const mayAddSeats = isTeamOut && orgs.some(({ orgId, role }) => orgId === activeOrgId && role !== "member");
  // Nothing is sold when a team is out but the personal account still has tokens: switching to it
  // costs nothing.
  const isSold = isKnown && !isOver && !(isTeamOut && withTokens.includes(null));
  // Needs the catalogue and the status, so no purchase shows until both are loaded. While a team
  // pays, only a personal top-up is offered, labelled for instance "Top up personal AI by 2.5M",
  // because a purchase does not raise the team's allowance.
  const sold =
    isSold && catalog && status ? (isTeamOut ? [topUpOf(catalog, " personal AI by")] : offers(catalog, status, usage)) : [];
  async function take({ key, purchase }: Offer) {
    // In any state other than `applied` the dialog stays open and the payer stays the same.
    if ((await buy(key, purchase)).state !== "applied") return;
    // Purchases go to the personal account, which isn't used while a team pays: switch to it.
    if (isTeamOut) await switchTo({ orgId: null, label: key });
    onClose();
  }
  return (
    <Dialog
      open
      interrupts
      onOpenChange={onClose}
      size="small"
      icon={<TriangleAlert className="text-warn" />}
      title={isOver ? "The AI tokens had run out" : "You've run out of AI tokens"}
      description={
        isKnown && !isOver ? (
          <Reason usage={usage} sells={sold.length > 0 && !isTeamOut} onElapsed={reload} />
        ) : isLimited && !fresh ? (
          <Spinner label="Loading" />
        ) : (
          `What was said and made stays. ${isOver ? "The agent can go on now." : "Once there are tokens again, have the agent go on."}`
        )
      }
      footer={
        <>
          <Button onClick={onClose}>Got it</Button>
          <Button variant={sold.length || offered.length ? "secondary" : "primary"} onClick={retryTurn}>
            Go on
          </Button>
        </>
      }
    >
      {(offered.length > 0 || sold.length > 0 || mayAddSeats) && (
        <div className="grid gap-2">
          {offered.map((other, index) => (
            <Button
              key={other.orgId}
              variant={index === 0 ? "primary" : "secondary"}
              busy={switching === other.label}
              disabled={switching !== null && switching !== other.label}
              onClick={() => void switchTo(other)}
            >
              {other.label}
            </Button>
          ))}
          {mayAddSeats && (
            <Link to="/profile" hash="billing" className="justify-self-center text-link hover:underline" onClick={onClose}>
              Add seats for a larger team allowance
            </Link>
          )}
          {sold.map((offer, index) => (
            <Button
              key={offer.key}
              variant={index === 0 && !offered.length ? "primary" : "secondary"}
              busy={busy === offer.key}
              disabled={busy !== null && busy !== offer.key}
              onClick={() => void take(offer)}
            >
              {offer.label}
            </Button>
          ))}
        </div>
      )}
    </Dialog>
  );
}

/**
 * `key` identifies the button that shows as busy during a purchase. `take` also passes it on as
 * the label of a switch, which disables the "Use …" buttons without marking one of them as busy.
 */
type Offer = { key: string; purchase: Purchase; label: ReactNode };
const topUpOf = ({ topUp }: BillingCatalog, what = ""): Offer => ({
  key: "topup",
  purchase: { kind: "topup" },
  label: `Top up${what} ${formatTokenCount(topUp.credits)} (${formatRupees(topUp.pricePaise)})`,
});
/** More tokens, and the next two plans whose monthly credits exceed both the present plan's and this month's usage. */
function offers(catalog: BillingCatalog, status: BillingStatus, { monthlyUsed = 0 }: AiTokenUsage): Offer[] {
  const { plans } = catalog;
  // Falls back to 0 if the catalogue does not list the present plan or gives it no monthly
  // credits.
  const granted = plans.find(({ id }) => id === status.plan)?.monthlyCredits ?? 0;
  // The highest of the three is the bar to clear. With a grant of 1,000 and 2,500 used, a plan of
  // 2,000 would be exhausted at once; of plans with 2,000, 5,000, 10,000 and 20,000, those with
  // 5,000 and 10,000 are offered.
  const present = Math.max(status.monthlyCreditGrant, granted, monthlyUsed);
  // Keeps the catalogue's order, so the two taken below are the nearest steps up as long as the
  // catalogue lists plans by size.
  const larger = plans.filter(({ monthlyCredits, pricePaise }) => pricePaise > 0 && monthlyCredits > present);
  return [
    topUpOf(catalog),
    ...larger.slice(0, 2).map(({ id, label, pricePaise }): Offer => {
      const words = (
        <>
          <Zap />
          {label || planName(id)} {formatRupees(pricePaise)}
        </>
      );
      return { key: id, purchase: { kind: "plan", plan: id }, label: words };
    }),
  ];
}

/**
 * Picks the wording by the window that ran out. `onElapsed` is handed to the countdown so that the
 * figures can be reloaded at the reset.
 */
function Reason({ usage, sells, onElapsed }: { usage: AiTokenUsage; sells: boolean; onElapsed: () => void }) {
  const { windowKind, resetAt, burstLimit, dailyLimit, monthlyLimit } = usage;
  const countdown = resetAt && <ResetCountdown resetAt={resetAt} onElapsed={onElapsed} />;
  // A limit of 0 or undefined leaves out the brackets; 41,300 gives " (41.3k tokens)".
  const count = (limit: number | undefined, unit = " tokens") => (limit ? ` (${formatTokenCount(limit)}${unit})` : "");
  if (windowKind === "rolling") {
    return (
      <>
        You've used your free tokens for this session{count(burstLimit)}. Try again {countdown ? <>in {countdown}</> : "later"}
        {sells && ", or top up / upgrade"}.
      </>
    );
  }
  if (windowKind === "daily") {
    // `||` rather than `??`, so that a burst limit of 0 also gives way to the daily limit.
    return (
      <>
        You've hit today's token pace{count(burstLimit || dailyLimit)}.{countdown && <> Resets at midnight UTC in {countdown}.</>}
        {sells && " Buy a top-up or upgrade for more headroom."}
      </>
    );
  }
  // Reached for every other `windowKind`, including a missing one.
  return (
    <>
      You've used your monthly AI tokens{count(monthlyLimit || dailyLimit, "")}.
      {countdown && <> The grant resets next month UTC in {countdown}.</>}
    </>
  );
}
