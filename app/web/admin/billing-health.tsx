/*
 * Shows an admin the totals over the accounts and whether payments, webhooks and the AI provider
 * work. The figures come from the user list in the props. The billing settings arrive separately
 * and drive the renewal switch, or an alert takes its place when they couldn't be read. Three
 * formatters each turn one part of the list into a sentence with a tone, and the tone picks the
 * icon and the colour. The state held here is the switch position while a change is being saved;
 * the saving itself is left to the parent's callback.
 */
import { type ReactNode, useState } from "react";
import type { BillingSettings, UserList } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { getSiteOrigin } from "../foundation/downloads.ts";
import { Check, CircleAlert, Switch, TriangleAlert } from "../ui/index.ts";
import { backfillLine, incidentLine, webhookLine } from "./format-billing.ts";

type Props = {
  list: UserList;
  billing: BillingSettings | undefined;
  /**
   * Shown while `billing` is undefined. Settings that did load take precedence over an error, and
   * with neither of them the card simply ends after the totals.
   */
  billingError: string | null;
  /**
   * The switch stays locked until this promise resolves.
   */
  onRenewal: (on: boolean) => Promise<void>;
};

/** Totals over all accounts, and whether payments, webhooks and the AI provider work. */
export function BillingHealth({ list, billing, billingError, onRenewal }: Props) {
  // A missing free allowance counts as 0, which drops the "Free …/user" part from the hint.
  const { users, totalUsers, paidUsers, dailyAiLimitPerUser: free = 0 } = list;
  // A limit of 0 means the account has none to run down. If no account has a limit, the total
  // reads "No limit" instead of 0.
  const limited = users.filter(({ dailyAiLimit }) => dailyAiLimit > 0);
  // Clamped per account, so that one account's overuse doesn't eat into what others have left:
  // limits of 100 and 50 with 130 and 20 used leave 0 + 30 = 30, while the plain difference of the
  // sums would be 0.
  const left = limited.reduce((sum, user) => sum + Math.max(0, user.dailyAiLimit - user.dailyAiRequests), 0);
  // Counts accounts without a limit too, so this figure and the tokens left don't add up to the
  // sum of the limits.
  const used = `${formatTokenCount(users.reduce((sum, user) => sum + user.dailyAiRequests, 0))} used this month`;
  // A formatter returns null when it has nothing to report, and the filter drops that line. The
  // rest keep this order.
  const lines = [
    incidentLine(list.providerIncidents),
    webhookLine(list.razorpayWebhooks, getSiteOrigin()),
    backfillLine(list.paymentBackfill),
  ].filter((line) => line !== null);
  return (
    <>
      <p className="text-small text-ink-soft">
        <strong className="mr-2 text-ink">Users</strong>
        Accounts on this deployment (password and Google/OAuth sign-in). Token remaining is each user's unused monthly grant. Plan
        is an admin override or a paid checkout. Payment is each account's latest Razorpay checkout and subscription; a paid one
        that never reached its account is applied when this list loads.
      </p>
      <div className="ui-card mt-3 grid @min-[900px]:flex">
        <div className="flex flex-none divide-x divide-line">
          <Total label="Users" value={totalUsers.toLocaleString()} />
          <Total
            label="AI tokens left"
            value={limited.length ? formatTokenCount(left) : "No limit"}
            hint={free > 0 ? `${used} · Free ${formatTokenCount(free)}/user` : used}
          />
          <Total label="Paid plans" value={paidUsers.toLocaleString()} hint="Starter, Pro, and Studio" />
        </div>
        {billing ? (
          <Renewal billing={billing} onRenewal={onRenewal} />
        ) : (
          billingError && (
            <p
              role="alert"
              className="border-line border-t p-3.5 text-small text-warn @min-[900px]:border-t-0 @min-[900px]:border-l"
            >
              Couldn't read whether plans renew automatically ({billingError}).
            </p>
          )
        )}
      </div>
      {lines.map(({ text, tone }) => {
        // "good" and "soft" share the check mark and differ in colour alone. A new tone needs an
        // entry in both tables.
        const Sign = { bad: CircleAlert, warn: TriangleAlert, good: Check, soft: Check }[tone];
        const color = { bad: "text-bad", warn: "text-warn", good: "text-good", soft: "text-ink-soft" }[tone];
        return (
          <p key={text} className={`mt-2 flex gap-2 text-small ${color}`}>
            <Sign className="mt-0.5 size-3.5 flex-none" />
            {text}
          </p>
        );
      })}
    </>
  );
}

function Total({ label, value, hint }: { label: string; value: ReactNode; hint?: string }) {
  return (
    <div className="max-w-44 px-3.5 py-2.5">
      <p className="text-small text-ink-soft">{label}</p>
      <p className="text-[20px] leading-7 font-semibold tabular-nums">{value}</p>
      {hint && <p className="text-small leading-4 text-ink-soft">{hint}</p>}
    </div>
  );
}

function Renewal({
  billing: { available, autoRenew, plans },
  onRenewal,
}: Pick<Props, "onRenewal"> & { billing: BillingSettings }) {
  // Null while no change is under way; otherwise the requested position, where false is a real
  // value. Hence the `??` and the comparison with null below.
  const [turning, setTurning] = useState<boolean | null>(null);
  async function turn(on: boolean) {
    setTurning(on);
    // The parent should have refreshed `billing` by the time this resolves: clearing `turning`
    // makes the switch fall back to `autoRenew`, which would still be the old position otherwise.
    await onRenewal(on);
    setTurning(null);
  }
  const explained = available
    ? "On: buying a plan sets up a Razorpay subscription, and customers are charged every month by UPI AutoPay or card until they cancel. Off: a plan is a single 30-day purchase that has to be bought again. Subscriptions already running keep renewing either way."
    : "Razorpay is not configured on this server, so nothing can be bought yet.";
  return (
    <div className="flex-1 border-line border-t px-3.5 py-2.5 @min-[900px]:border-t-0 @min-[900px]:border-l">
      <div className="flex items-center justify-between gap-3 pb-1">
        <h3 className="font-semibold">Plans renew automatically</h3>
        <Switch
          aria-label="Plans renew automatically"
          checked={turning ?? autoRenew}
          disabled={!available || turning !== null}
          onCheckedChange={turn}
        />
      </div>
      <p className="text-small leading-4 text-ink-soft">{explained}</p>
      {autoRenew && plans.length > 0 && (
        <p className="text-small leading-4 text-ink-soft">
          Razorpay plans: {plans.map(({ plan, planId }) => `${plan} ${planId}`).join(" · ")}
        </p>
      )}
      {available && !autoRenew && (
        <p className="mt-1 text-small leading-4 text-ink-soft">
          Before turning this on, make sure Subscriptions and UPI AutoPay are active on the Razorpay account, and that the webhook
          sends subscription.activated, subscription.charged, subscription.halted, subscription.cancelled and order.paid.
        </p>
      )}
    </div>
  );
}
