/*
 * Works out which billing rows a person sees in settings: remaining tokens, the present plan with
 * its cancel button, a retry row, and plans or top-ups for sale. `useBillingData` supplies the
 * usage, catalog and status behind the token figures and the offers, while the `billingStatus`
 * query supplies the plan row and tells whether loading it failed. The section picks the rows, and
 * the components below it turn the figures into text and bars. A cancellation writes the server's
 * answer into the `billingStatus` cache and then asks for a reload. Purchases go through
 * `usePurchases`, whose one busy key is shared by the buy buttons.
 */
import { useState } from "react";
import type { AiTokenUsage, BillingCatalog, BillingStatus, PlanOffer } from "../../../server-api/index.ts";
import { formatRupees, formatTokenCount } from "../../common/amounts.ts";
import { type BillingData, billingStatus, useBillingData } from "../billing/billing-data.ts";
import { planName } from "../billing/plan.ts";
import { findCancellablePlan, isOngoing, renewalSentence } from "../billing/renewal.ts";
import { ResetCountdown } from "../billing/reset-countdown.tsx";
import { endedTeamNotice, isTeamPaying, usagePercent, usageTone } from "../billing/usage-windows.ts";
import { usePurchases } from "../billing/use-purchases.ts";
import { longDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast, Button, ConfirmDialog, Progress, Spinner, Zap } from "../ui/index.ts";
import { SettingsPanel, SettingsRow } from "./panel.tsx";

/** Token usage, plan and purchases. Renders nothing if the person has neither limits nor a plan. */
export function UsageBillingSection() {
  const figures = useBillingData({ offers: true });
  const { isLimited, sells, usage, status, catalog, reload } = figures;
  // While usage is still loading, `usage?.unlimited` is undefined, so a limited person already
  // counts and gets the spinner. If the usage then turns out to be unlimited, the token row and
  // the offers go away.
  const counts = isLimited && !usage?.unlimited;
  const { authenticatedApi } = useAuthenticatedApi();
  // `plan` is a whole billing status here, not a plan id. It comes from another hook than `status`
  // above, so the two are checked separately below.
  const { value: plan, failed, loading } = useQuery(billingStatus, authenticatedApi);
  // Subscribers can always cancel, even if the deployment no longer sells plans.
  const hasPlan = plan !== undefined && (sells || plan.renewal?.kind === "subscription" || plan.beside !== undefined);
  /** True after a retry. Nothing is offered for sale until the present plan is known. */
  const [wasLost, setWasLost] = useState(false);
  // The second half keeps the row and its busy button on screen while a retry runs, even if
  // `failed` is cleared by then. During the very first load `wasLost` is false, so no error row
  // flashes up.
  const isLost = plan === undefined && (failed || (wasLost && loading));
  // Stays below the hooks, because React needs the same hooks in the same order on each render.
  if (!counts && !hasPlan && !isLost) return null;
  return (
    <SettingsPanel title="Usage & billing">
      {counts &&
        (usage ? (
          <Tokens usage={usage} status={status} onElapsed={reload} />
        ) : (
          <p role="status" className="flex items-center gap-2 px-5 py-4 text-ink-soft">
            <Spinner />
            Loading usage…
          </p>
        ))}
      {hasPlan && <Plan status={plan} onChanged={reload} />}
      {isLost && (
        <SettingsRow label="Your plan could not be loaded.">
          <Button
            className="ml-auto"
            busy={loading}
            onClick={() => {
              setWasLost(true);
              // The outcome is read through `useQuery` above, not from this promise.
              void billingStatus.load(authenticatedApi, []);
            }}
          >
            Try again
          </Button>
        </SettingsRow>
      )}
      {counts && sells && catalog && status && <Offers figures={figures} catalog={catalog} status={status} />}
      {counts && !sells && <p className="px-5 py-3.5 text-ink-soft">Paid plans with higher limits are coming soon.</p>}
    </SettingsPanel>
  );
}

/**
 * `status` may be undefined while `usage` is already known; the figures then come from `usage`
 * alone.
 */
type TokensProps = { usage: AiTokenUsage; status: BillingStatus | undefined; onElapsed: () => void };

/**
 * Has two layouts: a team's daily allowance, or the personal monthly grant with top-up and daily
 * pace. Both show the number left as the row's label and the details beside it.
 */
function Tokens({ usage, status, onElapsed }: TokensProps) {
  const { resetAt, windowKind, monthlyLimit, dailyLimit, dailyUsed = 0 } = usage;
  // Here and below, a figure from `status` wins, `usage` fills in for it, and 0 stands for
  // "unknown". A grant or pace of 0 hides its block further down, so no bar is drawn against a
  // limit of 0.
  const grant = status?.monthlyCreditGrant ?? usage.monthlyLimit ?? 0;
  const used = usage.monthlyUsed ?? 0;
  // Clamped for use above the grant: with a grant of 1,000 and 1,200 used, `left` is 0 and not
  // -200. If the top-up is 300 and `status` is absent, `remaining` becomes 0 + 300 = 300.
  const left = Math.max(0, grant - used);
  const topup = status?.topupCredits ?? usage.topupRemaining ?? 0;
  const remaining = status?.creditsRemaining ?? left + topup;
  const pace = status?.dailyBurstCredits ?? usage.burstLimit ?? 0;
  const usedToday = usage.burstUsed ?? usage.dailyUsed ?? 0;
  // One element serves whichever window ends at `resetAt`. The personal layout checks `windowKind`
  // before using it, so that the time doesn't appear beside the wrong window. Without a `resetAt`
  // it is falsy, and the phrases around it are left out.
  const countdown = resetAt && <ResetCountdown resetAt={resetAt} onElapsed={onElapsed} />;
  // While a team pays, the personal allowance isn't used.
  if (monthlyLimit === undefined && dailyLimit) {
    // A team's allowance is recognized by a daily limit without a monthly one; a daily limit of 0
    // falls through to the personal layout. With a limit of 50,000 and 62,000 used, this gives 0.
    const leftToday = Math.max(0, dailyLimit - dailyUsed);
    return (
      <SettingsRow className="items-start py-4" label={<Remaining tokens={leftToday} />}>
        <div className="grid min-w-0 flex-1 gap-2 text-small text-ink-soft">
          <p>
            Your team’s allowance: {leftToday.toLocaleString()} of {formatTokenCount(dailyLimit)} tokens left today
            {countdown && <> (resets in {countdown})</>}.
          </p>
          <UsedBar label="Team allowance used" used={dailyUsed} limit={dailyLimit} />
        </div>
      </SettingsRow>
    );
  }
  return (
    <SettingsRow className="items-start py-4" label={<Remaining tokens={remaining} />}>
      <div className="grid min-w-0 flex-1 gap-3.5 text-small text-ink-soft">
        {usage.endedTeam && <p className="text-warn">{endedTeamNotice(usage)}</p>}
        {grant > 0 && (
          <div className="grid gap-2">
            <p>
              ({left.toLocaleString()} of {formatTokenCount(grant)} monthly
              {topup > 0 && ` + ${formatTokenCount(topup)} top-up`})
            </p>
            <UsedBar label="Monthly grant used" used={used} limit={grant} />
          </div>
        )}
        {pace > 0 && (
          <div className="grid gap-2">
            <p>
              Daily pace: {Math.max(0, pace - usedToday).toLocaleString()} of {formatTokenCount(pace)} tokens left today
              {countdown && windowKind === "daily" && <> (resets in {countdown})</>}.
            </p>
            <UsedBar label="Daily pace used" used={usedToday} limit={pace} />
          </div>
        )}
        {countdown && windowKind === "monthly" && <p>Monthly grant resets at the start of next month UTC, in {countdown}.</p>}
      </div>
    </SettingsRow>
  );
}

/**
 * Only exactly 1 takes the singular, so an empty balance reads "0 tokens remaining".
 */
function Remaining({ tokens }: { tokens: number }) {
  return (
    <>
      <h3 className="font-medium">AI tokens</h3>
      <p className="mt-1 flex flex-wrap items-baseline gap-x-1.5">
        <strong className="text-[28px] leading-9 font-semibold tabular-nums">{tokens.toLocaleString()}</strong>{" "}
        {tokens === 1 ? "token" : "tokens"} remaining
      </p>
    </>
  );
}

/**
 * The rest pattern gathers `used` and `limit` into the one object that `usagePercent` takes.
 * `Progress` gets a fraction, so 40 percent is passed as 0.4, while the tone is chosen from the
 * percentage itself. Callers draw the bar only for a limit other than 0.
 */
function UsedBar({ label, ...window }: { label: string; used: number; limit: number }) {
  const percent = usagePercent(window);
  return <Progress label={label} value={percent / 100} tone={usageTone(percent)} />;
}

/**
 * The label shows `status.plan`, but the cancel button and its dialog go by what
 * `findCancellablePlan` returns. Without such a plan there is no button, so the dialog can't be
 * opened from here.
 */
function Plan({ status, onChanged }: { status: BillingStatus; onChanged: () => void }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [asking, setAsking] = useState(false);
  const { plan, monthlyCreditGrant, renewal, autoRenew, pendingCheckout, refund, beside } = status;
  const paid = findCancellablePlan(status);
  const renewsAt = paid?.renewal?.renewsAt;
  // Both variants end in "and" because the dialog's sentence goes on with "will not be charged
  // again". Keep that ending when changing the words.
  const until = renewsAt ? `until ${longDate(renewsAt)} and` : "until the end of the period you have paid for, and";
  async function cancel() {
    try {
      const cancelled = await authenticatedApi.cancelPlan();
      // The returned status goes into the cache first, so this row can show the new state without
      // waiting for the reload that `onChanged` starts.
      billingStatus.update([], () => cancelled.status);
      // The call can succeed with a `state` other than "cancelled"; the server's message is then
      // shown as information, not as a success.
      addToast({ title: cancelled.message, variant: cancelled.state === "cancelled" ? "success" : "info" });
      onChanged();
    } catch (error) {
      addToast({ title: errorMessageOr(error, "Could not cancel the plan"), variant: "error" });
      // Thrown again so that the dialog's `onConfirm` ends in a rejected promise; swallowing the
      // error here would look like a completed cancellation.
      throw error;
    }
  }
  return (
    <SettingsRow
      label={
        <>
          Plan: <strong className="font-semibold">{planName(plan)}</strong>
          {monthlyCreditGrant > 0 && ` · ${formatTokenCount(monthlyCreditGrant)}/month`}
        </>
      }
    >
      <div className="min-w-0 flex-1 text-ink-soft">
        <p>{renewalSentence(renewal, autoRenew)}</p>
        {beside && (
          <p>
            You also pay for {planName(beside.plan)}. {renewalSentence(beside.renewal, autoRenew)}
          </p>
        )}
        {refund && <p>{refund}</p>}
        {pendingCheckout && <p className="text-warn">Checking for a payment you have just made…</p>}
      </div>
      {paid && (
        <Button variant="quiet" className="-mr-3" onClick={() => setAsking(true)}>
          Cancel plan
        </Button>
      )}
      <ConfirmDialog
        open={asking}
        onOpenChange={setAsking}
        title="Cancel your plan?"
        description={`You keep ${planName(paid?.plan ?? plan)} ${until} will not be charged again.${renewsAt ? " Nothing is taken away today." : ""}`}
        cancelLabel="Keep my plan"
        confirmLabel="Stop renewing"
        danger
        onConfirm={cancel}
      />
    </SettingsRow>
  );
}

type OffersProps = { figures: BillingData; catalog: BillingCatalog; status: BillingStatus };

/**
 * Mounted only once `catalog` and `status` are known, so it needs no loading state of its own.
 */
function Offers({ figures, catalog: { plans, topUp }, status }: OffersProps) {
  const { busy, buy } = usePurchases(figures);
  // Gives a button its state by comparing its key with the running purchase. While `busy` is
  // "topup", the top-up button is busy and the plan buttons are disabled; with null, all are free.
  // Each button must pass the same key to `waits` and `buy`, or the wrong one would show as busy.
  const waits = (key: string) => ({ busy: busy === key, disabled: busy !== null && busy !== key });
  return (
    <div className="p-5">
      <h3 className="font-medium">Plans</h3>
      {figures.usage && isTeamPaying(figures.usage) && (
        <p className="mt-1 text-ink-soft">For your personal AI: your team’s allowance doesn’t grow with them.</p>
      )}
      <ul className="-mx-2.5 mt-2.5 grid grid-cols-2 gap-x-2 gap-y-3 @[560px]:grid-cols-4">
        {plans.map((plan) => (
          <li
            key={plan.id}
            aria-current={plan.id === status.plan ? "true" : undefined}
            className="flex flex-col rounded-[10px] border-[1.5px] border-transparent p-2.5 aria-[current]:border-accent"
          >
            <h4 className="font-medium">{plan.label}</h4>
            <p className="mt-1 text-title font-semibold tabular-nums">
              {plan.pricePaise ? formatRupees(plan.pricePaise) : "Free"}
            </p>
            <p className="text-small text-ink-soft">{formatTokenCount(plan.monthlyCredits)} tokens a month</p>
            <div className="mt-auto flex h-11 items-end text-ink-soft leading-8">
              <PlanFoot
                plan={plan}
                status={status}
                {...waits(plan.id)}
                onBuy={() => void buy(plan.id, { kind: "plan", plan: plan.id })}
              />
            </div>
          </li>
        ))}
      </ul>
      <Button className="mt-4" {...waits("topup")} onClick={() => void buy("topup", { kind: "topup" })}>
        Buy {formatTokenCount(topUp.credits)} tokens ({formatRupees(topUp.pricePaise)})
      </Button>
      <p className="mt-4 text-small text-ink-soft">
        A typical chat turn uses about 4k–12k tokens. Site and design builds use more. Unused monthly tokens reset at the start of
        next month UTC.{status.autoRenew && " Plans renew each month until you cancel."}
      </p>
    </div>
  );
}

type FootProps = { plan: PlanOffer; status: BillingStatus; busy: boolean; disabled: boolean; onBuy: () => void };

/**
 * The order of the checks matters: an ongoing current plan and the free plan end in plain text,
 * and whatever is left gets a buy button.
 */
function PlanFoot({ plan, status, busy, disabled, onBuy }: FootProps) {
  const { renewal, autoRenew } = status;
  const isCurrent = plan.id === status.plan;
  // A current plan without a renewal, or with one that is no longer ongoing, goes on, so that it
  // can be bought again.
  if (isCurrent && renewal && isOngoing(renewal)) return "Current plan";
  // The free plan can't be bought: it is either the current plan or comes along with a paid one.
  if (plan.id === "free") return isCurrent ? "Current plan" : "Included";
  // Someone on "free" sees "Upgrade" on each paid card. Someone on a paid plan sees "Switch" on
  // the other paid cards, whether they cost more or less, and "Renew" or "Add 30 days" on their
  // own.
  const verb = isCurrent ? (autoRenew ? "Renew" : "Add 30 days") : status.plan === "free" ? "Upgrade" : "Switch";
  return (
    <Button
      variant={plan.id === "pro" ? "primary" : "secondary"}
      className="w-full"
      aria-label={`${verb}: ${plan.label}`}
      busy={busy}
      disabled={disabled}
      onClick={onBuy}
    >
      {!busy && <Zap />}
      {verb}
    </Button>
  );
}
