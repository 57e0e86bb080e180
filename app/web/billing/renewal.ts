/*
 * Reads a plan's renewal data to find the subscription that can be cancelled, tell whether the
 * plan continues by itself, and phrase its renewal or end. Where both can be cancelled, the active
 * plan wins over `beside`, as it comes first in the searched list.
 */
import type { BillingStatus, PlanRenewal } from "../../../server-api/index.ts";
import { longDate } from "../foundation/dates.ts";

/**
 * A failed payment still counts, since the charge is being retried; "cancelling" doesn't, as that
 * subscription has already been cancelled.
 */
const mayCancel = (renewal: PlanRenewal | undefined) =>
  renewal?.kind === "subscription" && (renewal.state === "renewing" || renewal.state === "payment_failed");
/** The subscription that the person can cancel. It may differ from the active plan (`beside`). */
export const findCancellablePlan = ({ plan, renewal, beside }: BillingStatus) =>
  [{ plan, renewal }, beside].find((paid) => mayCancel(paid?.renewal));

/** Whether the plan continues without another purchase. */
export const isOngoing = ({ kind, state, endsAt }: PlanRenewal) =>
  kind === "manual" ? !endsAt : kind === "subscription" && state === "renewing";

/** Says how the plan renews, or when it ends. */
export function renewalSentence(renewal: PlanRenewal | undefined, autoRenew = false): string | null {
  if (!renewal) return null;
  const { kind, state, endsAt, renewsAt } = renewal;
  // Falsy without an end date, so each sentence below has a wording that does without it.
  const ends = longDate(endsAt);
  if (kind === "manual")
    return ends ? `Given by an admin — no payment. Ends on ${ends}.` : "Given by an admin — no payment, no end date.";
  if (kind === "app_store") return `Through the App Store${ends ? `, until ${ends}` : ""}. Manage it in iPhone Settings.`;
  if (kind === "one_time") {
    const rest = autoRenew ? "It does not renew by itself — buy it again to keep it." : "It does not renew by itself.";
    return `${ends ? `Ends on ${ends}` : "Ends when the paid time runs out"}. ${rest}`;
  }
  // The kinds handled above have returned by now, so from here the state alone decides.
  if (state === "renewing") return renewsAt ? `Renews automatically on ${longDate(renewsAt)}.` : "Renews automatically.";
  if (state === "cancelling")
    return ends
      ? `Cancelled. You keep it until ${ends}, and will not be charged again.`
      : "Cancelled. You keep it until the end of the paid period.";
  if (state === "payment_failed")
    return `The renewal payment did not go through. Razorpay is retrying${ends ? `; you keep the plan until ${ends}` : ""}.`;
  // Any other state gets only its end date, or null if there is nothing to say.
  return ends ? `Ends on ${ends}.` : null;
}
