/*
 * Tells `defineList` how accounts are searched, filtered and sorted, and holds the labels of those
 * choices. A filter function returns one key or several for an account, and these keys must match
 * the `choices` in `FILTERS`. None of them returns `all`, which stands for no filtering.
 * `needsAttention` feeds the billing filter and can also be used alone to count accounts.
 */
import type { AdminUser } from "../../../server-api/index.ts";
import { defineList } from "../foundation/list.ts";

/**
 * The smallest size must stay first: the panel shows its footer only above `PAGE_SIZES[0]` rows.
 * So 60 accounts at 100 rows a page still offer the size choice.
 */
export const PAGE_SIZES = [25, 50, 100] as const;
const DAY = 24 * 60 * 60_000;
/**
 * Lowest to highest, as sorting by plan uses the index. A name not listed gets -1 and ranks below
 * Free.
 */
const RANKS = ["Free", "Starter", "Pro", "Studio"];
const UNPAID = ["not_paid", "not_checked"];
const SUBSCRIBED = ["renewing", "cancelling", "payment_failed"];
const KINDS = { manual: "grant", one_time: "purchase", app_store: "app_store" } as const;

/** A payment failed, or its state is unknown. */
export const needsAttention = ({ loadFailed, payment, subscription }: AdminUser): boolean =>
  loadFailed === true ||
  payment?.state === "paid_not_granted" ||
  payment?.state === "check_failed" ||
  subscription?.state === "payment_failed" ||
  subscription?.strayChargeAt !== undefined ||
  subscription?.cancelError !== undefined;

/**
 * One account can have several keys: a failed subscription payment gives both "subscription" and
 * "attention".
 */
function billingOf(user: AdminUser): string[] {
  const { payment, subscription, renewal, lastCheckoutAt } = user;
  // A missing state becomes "", which is in neither list, so it matches nothing.
  const found: (string | false | undefined)[] = [
    renewal && renewal.kind !== "subscription" && KINDS[renewal.kind],
    SUBSCRIBED.includes(subscription?.state ?? "") && "subscription",
    lastCheckoutAt !== undefined && lastCheckoutAt >= Date.now() - 7 * DAY && "recent_checkout",
    (UNPAID.includes(payment?.state ?? "") || subscription?.state === "checkout_started") && "unpaid_checkout",
    needsAttention(user) && "attention",
  ];
  return found.filter((choice) => typeof choice === "string");
}
/**
 * With a limit of 1000, 800 used gives "near_limit" as well as "active", while 799 gives "active"
 * alone. A limit of 0 never counts as near.
 */
function usageOf({ dailyAiRequests: used, dailyAiLimit: limit }: AdminUser): string[] {
  if (used <= 0) return ["unused"];
  return limit > 0 && used >= 0.8 * limit ? ["active", "near_limit"] : ["active"];
}

/** Search, filters and sort orders of the user table. The server returns accounts sorted by e-mail address. */
export const userList = defineList({
  words: ({ username, email, payment, subscription }: AdminUser) => [username, email, payment?.linkId, subscription?.id],
  filters: {
    // "Pro" becomes "paid" and "pro", so it is found under both choices.
    plan: ({ plan }) => (plan === "Free" ? "free" : ["paid", plan.toLowerCase()]),
    billing: billingOf,
    signIn: ({ signInMethod }) => signInMethod,
    verified: ({ emailVerified }) => (emailVerified ? "verified" : "unverified"),
    usage: usageOf,
  },
  orders: {
    // Calls all accounts equal, so a stable sort leaves the server's order as it is.
    email: () => 0,
    // Accounts without a purchase come last.
    recent_checkout: (a, b) => (b.lastCheckoutAt ?? 0) - (a.lastCheckoutAt ?? 0),
    usage: (a, b) => b.dailyAiRequests - a.dailyAiRequests,
    plan: (a, b) => RANKS.indexOf(b.plan) - RANKS.indexOf(a.plan),
  },
});
export type UserFilter = "plan" | "billing" | "signIn" | "verified" | "usage";

/** The choices of each filter; the first choice matches every account. */
export const FILTERS: Record<UserFilter, { label: string; choices: Record<string, string> }> = {
  plan: {
    label: "Plan",
    choices: { all: "All plans", free: "Free", paid: "Any paid plan", starter: "Starter", pro: "Pro", studio: "Studio" },
  },
  billing: {
    label: "Billing",
    choices: {
      all: "All billing",
      attention: "Needs attention",
      recent_checkout: "Checked out in the last 7 days",
      unpaid_checkout: "Checkout not paid",
      purchase: "Bought outright",
      subscription: "Subscription",
      grant: "Complimentary",
      app_store: "App Store",
    },
  },
  signIn: { label: "Sign-in", choices: { all: "Any sign-in", password: "Password", oauth: "Google / OAuth" } },
  verified: {
    label: "Email verified",
    choices: { all: "Verified or not", verified: "Verified", unverified: "Not verified" },
  },
  usage: {
    label: "AI usage",
    choices: {
      all: "Any AI usage",
      active: "Used AI this month",
      near_limit: "Near the monthly limit",
      unused: "No AI use this month",
    },
  },
};
export const ORDERS: Record<keyof typeof userList.orders, string> = {
  email: "Sort by email",
  recent_checkout: "Latest checkout first",
  usage: "Most tokens used",
  plan: "Highest plan first",
};
