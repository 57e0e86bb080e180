/** Formats plans, payments and provider incidents of the user list as text. */
import type { AdminUser, ProviderIncident, UserList } from "../../../server-api/index.ts";
import { shortDate } from "../foundation/dates.ts";

/**
 * A refusal by the AI provider counts as recent for this many milliseconds.
 */
const DAY = 24 * 60 * 60_000;
/**
 * With no locale given, the runtime's own locale and time zone apply, so the text differs between
 * readers. The formatter is built once because constructing one costs far more than using it.
 */
const whole = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

/**
 * Takes milliseconds since the epoch. `format` throws a RangeError on NaN, so the time has to be a
 * real number.
 */
export const dateAndTime = (time: number) => whole.format(time);

/**
 * The billing summary looks up an icon and a colour by these names, so a new tone has to be added
 * there as well.
 */
export type Tone = "good" | "warn" | "bad" | "soft";
/**
 * `title` carries the detail behind the short text: the id of a payment link or subscription, or
 * the error message.
 */
type Line = { text: string; tone: Tone; title?: string };

/**
 * Any method other than "password" gets the second label, including ones added later.
 */
export const methodLabel = (method: string) => (method === "password" ? "password" : "Google / OAuth");

/** How the account got its plan and when the plan ends; null if neither is worth mentioning. */
export function renewalLine({ plan, renewal }: AdminUser): string | null {
  // Compares with the capitalised plan name, unlike the lower-case "free" of the plan ids in the
  // plan dialog.
  if (!renewal || plan === "Free") return null;
  const { kind, endsAt } = renewal;
  // Empty when there is no end date to format; each branch below has a wording for that case.
  const until = shortDate(endsAt);
  if (kind === "manual") return `Complimentary · ${until ? `until ${until}` : "no end date"}`;
  if (kind === "one_time") return until ? `Bought · ends ${until}` : "Bought";
  // Reached by the kinds not handled above. Those other than "app_store" are all called a
  // subscription.
  const name = kind === "app_store" ? "App Store" : "Subscription";
  return until ? `${name} · until ${until}` : name;
}

/**
 * The filter drops the null of a plan without a renewal. A complimentary Pro plan without an end
 * gives "Pro · Complimentary · no end date".
 */
export const planSummary = (user: AdminUser) => [user.plan, renewalLine(user)].filter(Boolean).join(" · ");

/**
 * Payment states that have a text of their own. Any other state is shown as "Checkout started" by
 * `paymentLines`.
 */
const PAYMENTS: Record<string, Omit<Line, "title">> = {
  paid: { text: "Paid", tone: "good" },
  paid_not_granted: { text: "Paid, nothing granted", tone: "warn" },
  refunded: { text: "Refunded", tone: "soft" },
  not_paid: { text: "Checkout not paid", tone: "soft" },
  check_failed: { text: "Couldn't check Razorpay", tone: "warn" },
};

/**
 * Dates may be missing, so each state that mentions one has a substitute: "renewing" without a
 * date becomes "Renews monthly". A state not named here ends in the last line, as a checkout that
 * has merely started.
 */
function subscriptionLine({ state, renewsAt, endsAt }: NonNullable<AdminUser["subscription"]>): Omit<Line, "title"> {
  if (state === "renewing") return { text: `Renews ${renewsAt ? shortDate(renewsAt) : "monthly"}`, tone: "good" };
  if (state === "cancelling") return { text: `Cancelled, ends ${endsAt ? shortDate(endsAt) : "at the cycle end"}`, tone: "soft" };
  if (state === "payment_failed") return { text: "Renewal payment failed", tone: "warn" };
  if (state === "ended") return { text: endsAt ? `Ended ${shortDate(endsAt)}` : "Ended", tone: "soft" };
  return { text: "Subscription checkout started", tone: "soft" };
}

/** In this order: newest payment, subscription, problems with the subscription. */
export function paymentLines({ payment, subscription }: AdminUser): Line[] {
  const lines: Line[] = [];
  // The spread copies the entry, so adding the link id doesn't alter the shared table.
  if (payment) lines.push({ ...(PAYMENTS[payment.state] ?? { text: "Checkout started", tone: "soft" }), title: payment.linkId });
  if (!subscription) return lines;
  const { id, plan, strayChargeAt, cancelError } = subscription;
  lines.push({ ...subscriptionLine(subscription), title: `${plan} · ${id}` });
  // The two problems are independent of each other and of the state above, so an account can get
  // up to four lines: payment, subscription, stray charge and failed cancellation.
  if (strayChargeAt) lines.push({ text: "Charged after being replaced — refund it in Razorpay", tone: "bad", title: id });
  if (cancelError) lines.push({ text: "Cancellation at Razorpay keeps failing", tone: "warn", title: cancelError });
  return lines;
}

const REASONS: Record<string, string> = {
  out_of_credits:
    "the deployment's OpenRouter account is out of credits — every AI request fails until it is topped up at https://openrouter.ai",
  bad_key: "OpenRouter rejected the deployment's API key (OPENROUTER_API_KEY)",
  rate_limited: "OpenRouter rate-limited the deployment",
};
/** The newest error of the AI provider. */
export function incidentLine(incidents: readonly ProviderIncident[] = [], now = Date.now()): Line | null {
  // Relies on the list being ordered from oldest to newest.
  const last = incidents.at(-1);
  if (!last) return null;
  // Refusals 2, 23 and 25 hours old count as 2, and one exactly 24 hours old no longer counts. A
  // count of 0 softens the tone, 1 makes it "bad", and the number itself is mentioned from 2
  // upwards.
  const recent = incidents.filter(({ at }) => now - at < DAY).length;
  const reason = REASONS[last.kind] ?? "OpenRouter answered with a server error";
  const count = recent > 1 ? ` ${recent} refusals in the last 24 hours.` : "";
  return {
    text: `AI provider refused a request ${dateAndTime(last.at)} (${last.source}, HTTP ${last.upstreamStatus}): ${reason}.${count} Customers were told the service is temporarily unavailable and their tokens were not charged.`,
    tone: recent ? "bad" : "soft",
  };
}

/**
 * Text for each outcome code the server reports. Codes that aren't listed are still shown, in a
 * plainer form.
 */
const OUTCOMES: Record<string, string> = {
  applied: "plan or top-up applied",
  already_applied: "already applied",
  bad_signature: "rejected: signature doesn't match RAZORPAY_WEBHOOK_SECRET",
  ignored: "ignored (not an event Velmo acts on)",
  unresolved_user: "couldn't match an account",
  stale: "paid too long ago to grant anything",
  superseded: "account already on a higher plan",
  activated: "subscription paid — plan granted",
  renewed: "subscription renewed",
  updated: "subscription state recorded",
  ended: "subscription will not renew again",
  stray_charge: "a replaced subscription charged again — refund it in Razorpay",
  stale_subscription: "an older subscription ended; the team keeps its plan",
  not_applicable: "nothing for this account",
};
/** The newest webhook from the payment provider; null if the server receives none. */
export function webhookLine(webhooks: UserList["razorpayWebhooks"], publicAddress: string): Line | null {
  // A missing list and an empty one differ: without a list the line is left out, while an empty
  // list produces the warning below.
  if (!webhooks) return null;
  const last = webhooks.at(-1);
  if (!last)
    return {
      text: `No Razorpay webhook has reached this server since delivery logging started. Paid checkouts still update accounts on their own, because the server asks Razorpay itself within minutes, but check Settings → Webhooks in the Razorpay dashboard (Live mode): URL ${publicAddress}/api/razorpay-webhook, events payment_link.paid, order.paid and the subscription ones.`,
      tone: "warn",
    };
  // An unlisted code is made readable by replacing its underscores: "plan_changed" would become
  // "plan changed".
  const outcome = OUTCOMES[last.outcome] ?? last.outcome.replaceAll("_", " ");
  return {
    text: `Last Razorpay webhook: ${dateAndTime(last.at)} · ${last.event || "unverified"} → ${outcome}`,
    tone: last.outcome === "bad_signature" ? "warn" : "soft",
  };
}

export function backfillLine(backfill: UserList["paymentBackfill"]): Line | null {
  if (!backfill) return null;
  const { at, found, error } = backfill;
  // An error takes precedence: the count and the time of the check aren't shown with it.
  if (error)
    return {
      text: `Couldn't check Razorpay for payments that never reached an account (${error}). It tries again within the hour.`,
      tone: "warn",
    };
  // Used for both nouns in the sentence. Zero takes the plural too: "0 paid links or
  // subscriptions".
  const s = found === 1 ? "" : "s";
  return {
    text: `Checked Razorpay for payments that never reached an account: ${dateAndTime(at)} · ${found} paid link${s} or subscription${s} from the last 30 days`,
    tone: "soft",
  };
}
