import { formatRupees } from "../../app/common/amounts.ts";
import { pluralize } from "../../app/common/pluralize.ts";
import type {
  AdminUser,
  AiTokenUsage,
  BillingCatalog,
  BillingSettings,
  BillingStatus,
  CancelledPlan,
  CheckoutResult,
  PlanOffer,
  PlanRenewal,
  Purchase,
} from "../../server-api/index.ts";
import type { createPaymentProvider, Goods, PaidOrder } from "../payment-provider.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import type { createSettings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { Account } from "./accounts.ts";

type BillingRecord = {
  account_id: string;
  /** The paid plan, valid until `paid_until`. Null without one. */
  plan: string | null;
  renews: number;
  paid_until: number;
  topup: number;
  /** The date ("2027-01-31") that `day_used` and `month_used` refer to. */
  day: string;
  day_used: number;
  month_used: number;
  /** The Cloudflare account charged for tokens beyond the free ones. */
  payer: string | null;
  /** The order id that started the paid plan. */
  subscription: string | null;
  /**
   * A plan that overrides the paid one until `held_until`; null means without an end. An administrator granted it, or the person bought it
   * without renewal.
   */
  held: string | null;
  held_until: number | null;
  held_as: "manual" | "one_time" | null;
  /** Message about a refunded payment, and the time of the refund. */
  refund: string | null;
  refunded_at: number;
  /** When the subscription was last cancelled. A payment that was pending at that time doesn't renew the plan. */
  cancelled_at: number;
};
/** The account's last order, one for recurring and one for one-time purchases. */
type Checkout = {
  account_id: string;
  recurring: number;
  id: string;
  plan: string | null;
  at: number;
  state: "not_paid" | "paid" | "refunded";
};
type Collaborators = {
  store: Store;
  settings: ReturnType<typeof createSettings>;
  till: ReturnType<typeof createPaymentProvider>;
};

const DAY = 24 * 60 * 60_000;
/** Duration in ms of a plan that doesn't renew. */
const BOUGHT_FOR = 30 * DAY;
/** How long in ms people see a refund message. They may have been away when it happened. */
const REFUND_TOLD_FOR = 7 * DAY;
/** Maximum duration in ms of a granted plan: the three years that the studio offers, plus two days for time zones. */
const LONGEST_HELD = (3 * 366 + 2) * DAY;

export const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);
/** Midnight UTC of the next day, or of the first day of the next month. */
export function nextStart(of: "day" | "month", now = new Date()): string {
  const [year, month, day] = [now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate()];
  return new Date(of === "day" ? Date.UTC(year, month, day + 1) : Date.UTC(year, month + 1, 1)).toISOString();
}
/** The same day of the next month, or that month's last day if it is shorter. */
export function monthAfter(time: number): number {
  const date = new Date(time);
  const day = date.getUTCDate();
  date.setUTCMonth(date.getUTCMonth() + 1);
  if (date.getUTCDate() !== day) date.setUTCDate(0);
  return date.getTime();
}

export const dateInWords = (time: number) => new Date(time).toLocaleDateString("en", { dateStyle: "long", timeZone: "UTC" });

/** Plans and AI tokens: balances, usage and purchases of each account. */
export function createBilling({ store, settings, till }: Collaborators) {
  store.define(`create table if not exists billing (
    account_id text primary key references accounts(id) on delete cascade,
    plan text,
    renews integer not null default 0,
    paid_until integer not null default 0,
    topup integer not null default 0,
    day text not null default '',
    day_used integer not null default 0,
    month_used integer not null default 0,
    payer text
  );
  create table if not exists checkouts (
    account_id text not null references accounts(id) on delete cascade,
    recurring integer not null,
    id text not null,
    plan text,
    at integer not null,
    state text not null,
    primary key (account_id, recurring)
  )`);
  const added = { subscription: "text", held: "text", held_until: "integer", held_as: "text", refund: "text" };
  for (const [name, type] of Object.entries(added)) store.addColumn("billing", name, type);
  for (const name of ["refunded_at", "cancelled_at"]) store.addColumn("billing", name, "integer not null default 0");
  const save = (book: BillingRecord) => store.replace("billing", book);

  const billingRecord = (accountId: string) =>
    withDueChanges(accountId, store.get<BillingRecord>("select * from billing where account_id = ?", accountId));
  /** Applies everything that is due since the record was last read: renewals, expired plans, and daily and monthly resets. */
  function withDueChanges(accountId: string, kept: BillingRecord | undefined): BillingRecord {
    const now = Date.now();
    const today = dayOf(now);
    const none = { plan: null, renews: 0, paid_until: 0, topup: 0, day: today, day_used: 0, month_used: 0, payer: null };
    const nothingHeld = {
      subscription: null,
      held: null,
      held_until: null,
      held_as: null,
      refund: null,
      refunded_at: 0,
      cancelled_at: 0,
    };
    const book: BillingRecord = kept ?? { account_id: accountId, ...none, ...nothingHeld };
    while (book.plan && book.renews && book.paid_until <= now) book.paid_until = monthAfter(book.paid_until);
    if (book.paid_until <= now) Object.assign(book, { plan: null, renews: 0 });
    if (book.held_until !== null && book.held_until <= now) overridePlan(book, null);
    if (book.refunded_at + REFUND_TOLD_FOR <= now) book.refund = null;
    if (book.day.slice(0, 7) !== today.slice(0, 7)) book.month_used = 0;
    if (book.day !== today) book.day_used = 0;
    book.day = today;
    return book;
  }
  function overridePlan(
    book: BillingRecord,
    held: string | null,
    until: number | null = null,
    as: BillingRecord["held_as"] = null,
  ) {
    Object.assign(book, { held, held_until: until, held_as: as });
  }
  const offer = (id: unknown) => settings().plans.find((plan) => plan.id === id);
  const planOf = ({ held, plan }: BillingRecord) =>
    offer(held) ??
    offer(plan) ??
    offer(settings().plan) ?? { id: settings().plan, label: "Free", monthlyCredits: 0, dailyCredits: 0 };

  /** Tokens left of the plan, for the month and for today. */
  function grantLeft(book: BillingRecord) {
    const { monthlyCredits, dailyCredits } = planOf(book);
    const month = Math.max(0, monthlyCredits - book.month_used);
    return { month, today: dailyCredits ? Math.min(month, Math.max(0, dailyCredits - book.day_used)) : month };
  }
  const hasTokens = (book: BillingRecord, setAside = 0) =>
    !settings().hostedAiLimitsEnabled || grantLeft(book).today + book.topup > setAside;
  function subscribed({ renews, paid_until }: BillingRecord): PlanRenewal {
    const until = new Date(paid_until).toISOString();
    return {
      kind: "subscription",
      ...(renews ? { state: "renewing", renewsAt: until } : { state: "cancelling", endsAt: until }),
    };
  }
  const isGiven = ({ held, held_as }: BillingRecord) => held_as !== null && Boolean(offer(held)?.pricePaise);
  function renewalOf(book: BillingRecord): PlanRenewal | undefined {
    const { plan, held, held_until, held_as } = book;
    if (held_as && isGiven(book))
      return { kind: held_as, ...(held_until !== null && { endsAt: new Date(held_until).toISOString() }) };
    if (plan) return subscribed(book);
    return !held && offer(settings().plan)?.pricePaise ? { kind: "manual" } : undefined;
  }
  function statusOf(accountId: string): BillingStatus {
    const book = billingRecord(accountId);
    const { id: plan, monthlyCredits, dailyCredits } = planOf(book);
    const renewal = renewalOf(book);
    return {
      enabled: settings().billingEnabled,
      plan,
      monthlyCreditGrant: monthlyCredits,
      topupCredits: book.topup,
      creditsRemaining: grantLeft(book).month + book.topup,
      dailyBurstCredits: dailyCredits,
      monthlyAiLimit: monthlyCredits,
      dailyAiLimit: dailyCredits,
      autoRenew: settings().autoRenewPlans,
      pendingCheckout: till.isAwaited(accountId),
      ...(book.refund && { refund: book.refund }),
      ...(renewal && { renewal }),
      ...(book.plan && isGiven(book) && { beside: { plan: book.plan, renewal: subscribed(book) } }),
    };
  }
  /** Stores the refund message: the person may have closed the page after reading that the payment was pending. */
  function tellRefund(accountId: string, refund: string) {
    save({ ...billingRecord(accountId), refund, refunded_at: Date.now() });
  }
  /** Applies a paid order to the account's record, or refunds it. Stores its state for administrators. */
  function deliver(
    { id, accountId, recurring, newer }: PaidOrder,
    label: string,
    change: (book: BillingRecord) => CheckoutResult,
  ) {
    const book = billingRecord(accountId);
    const result: CheckoutResult = newer
      ? {
          state: "failed",
          message: `Your payment for ${label} was refunded, because you ordered ${offer(newer.plan)?.label} after it.`,
        }
      : change(book);
    const isPaid = result.state === "applied";
    if (isPaid && recurring) book.subscription = id;
    save(book);
    if (result.state === "failed") tellRefund(accountId, result.message ?? "");
    store.run("update checkouts set state = ? where id = ?", isPaid ? "paid" : "refunded", id);
    return result;
  }
  type Plan = { id: string; label: string };
  till.sell<{ credits: number; description: string }>("tokens", ({ credits, description }, order) =>
    deliver(order, description, (book) => {
      book.topup += credits;
      return { state: "applied", message: `${description} are yours.` };
    }),
  );
  till.sell<Plan>("plan", ({ id, label }, order) =>
    deliver(order, label, (book) => {
      const until = hasUntil(book, id) + BOUGHT_FOR;
      Object.assign(book, { plan: null, renews: 0, paid_until: 0 });
      overridePlan(book, id, until, "one_time");
      book.day_used = 0;
      return { state: "applied", message: `You’re on ${label} now.` };
    }),
  );
  till.sell<Plan>("subscription", ({ id, label }, order) =>
    deliver(order, label, (book) => {
      const isSame = book.plan === id;
      if (isSame && book.renews)
        return { state: "failed", message: `You have ${label} already. Your second payment for it was refunded.` };
      const renews = order.paidAt > book.cancelled_at ? 1 : 0;
      // Reset the day's usage: people buy a plan when they have run out of tokens.
      Object.assign(book, { plan: id, renews, paid_until: monthAfter(hasUntil(book, id)), day_used: 0 });
      // A paid plan replaces a granted one.
      overridePlan(book, null);
      return { state: "applied", message: `You’re on ${label} now.` };
    }),
  );
  /** Starts a purchase and stores its state for administrators. */
  function begin({ id: accountId, email }: Account, plan: string | null, goods: Goods) {
    const checkout = { account_id: accountId, recurring: goods.recurring ? 1 : 0, plan, at: Date.now() };
    const started = till.start(accountId, email, { ...goods, ...(plan && { plan }) });
    store.replace("checkouts", { ...checkout, id: started.orderId ?? started.subscriptionId ?? "", state: "not_paid" });
    return started;
  }
  /** The time until which the account already has the plan. A new purchase is added after it. */
  const hasUntil = (book: BillingRecord, id: string) =>
    Math.max(
      Date.now(),
      book.plan === id ? book.paid_until : 0,
      book.held === id && book.held_as === "one_time" ? (book.held_until ?? 0) : 0,
    );

  /** Warns a person who is out of tokens if this plan adds none at once. */
  function purchaseWarning(book: BillingRecord, { id, label, monthlyCredits }: PlanOffer): string {
    const until = hasUntil(book, id);
    const later = until > Date.now() ? ` You have ${label} until ${dateInWords(until)}: what you pay for now begins then.` : "";
    const left = Math.max(0, monthlyCredits - book.month_used);
    if (!settings().hostedAiLimitsEnabled || left > grantLeft(book).month) return later;
    return `${later} It adds no AI tokens this month. The next ones come on ${dateInWords(Date.parse(nextStart("month")))}.`;
  }

  /** Names the plans that a new plan replaces at once, and how many of their days are lost. */
  function replacedPlansText(book: BillingRecord, id: string): string {
    const given = isGiven(book) ? [{ plan: offer(book.held), until: book.held_until }] : [];
    return [...given, { plan: offer(book.plan), until: book.paid_until }]
      .filter(({ plan }) => plan && plan.id !== id)
      .map(({ plan, until }) => {
        const days = until && pluralize(Math.ceil((until - Date.now()) / DAY), "day");
        return `It replaces ${plan!.label} today${days ? `, and you lose the ${days} left of it` : ", which has no end"}. `;
      })
      .join("");
  }

  function subscriptionOf({ plan, renews, paid_until, subscription }: BillingRecord, last?: Checkout): AdminUser["subscription"] {
    if (plan) {
      const state = renews ? { state: "renewing", renewsAt: paid_until } : { state: "cancelling", endsAt: paid_until };
      return { id: subscription ?? "", plan: offer(plan)?.label ?? plan, ...state };
    }
    if (!last) return undefined;
    const state = last.state === "not_paid" ? "checkout_started" : "ended";
    return { id: last.id, plan: offer(last.plan)?.label ?? "", state };
  }

  return {
    statusOf,
    tellRefund,
    usageOf(accountId: string): AiTokenUsage {
      const { hostedAiLimitsEnabled, cloudflareLimitsEnabled, cloudflareAccounts } = settings();
      const book = billingRecord(accountId);
      const needsAccountSelection = cloudflareAccounts.length > 1 && !book.payer;
      const payer = cloudflareLimitsEnabled ? { connected: cloudflareAccounts.length > 0, needsAccountSelection } : {};
      if (!hostedAiLimitsEnabled) return { unlimited: true, hostedAiLimits: false, ...payer };
      const { monthlyCredits, dailyCredits } = planOf(book);
      const window = dailyCredits && grantLeft(book).month > 0 ? "day" : "month";
      return {
        unlimited: false,
        hostedAiLimits: true,
        windowKind: window === "day" ? "daily" : "monthly",
        resetAt: nextStart(window),
        burstLimit: dailyCredits,
        burstUsed: book.day_used,
        monthlyLimit: monthlyCredits,
        monthlyUsed: book.month_used,
        topupRemaining: book.topup,
        ...payer,
      };
    },
    catalog(): BillingCatalog {
      const { plans, topUp } = settings();
      const shown = plans.map(({ id, label, pricePaise, monthlyCredits }) => ({ id, label, pricePaise, monthlyCredits }));
      return { plans: shown, topUp };
    },

    hasTokens: (accountId: string) => hasTokens(billingRecord(accountId)),
    purseOf: (accountId: string) => accountId,
    /** Throws if the account's quota of AI tokens is used up. */
    mayAsk(accountId: string, setAside: number) {
      const book = billingRecord(accountId);
      if (hasTokens(book, setAside)) return;
      // All collaborators of a shared chat see this message, so it names no account.
      throw new UsageLimit(grantLeft(book).month ? "Today’s AI tokens are used up." : "The AI tokens have run out.");
    },
    /** Deducts tokens from the plan first, then from bought ones. A response may use more than was left. */
    spend(accountId: string, tokens: number) {
      const book = billingRecord(accountId);
      const fromTopup = Math.min(book.topup, Math.max(0, tokens - grantLeft(book).today));
      book.topup -= fromTopup;
      book.day_used += tokens - fromTopup;
      book.month_used += tokens - fromTopup;
      save(book);
    },

    startCheckout(account: Account, purchase: Exclude<Purchase, { kind: "domain" }>) {
      const { id: accountId } = account;
      const { billingEnabled, topUp, autoRenewPlans } = settings();
      if (billingEnabled && purchase?.kind === "topup") {
        const description = `${topUp.credits.toLocaleString("en")} AI tokens`;
        const data = { credits: topUp.credits, description };
        return begin(account, null, { amountPaise: topUp.pricePaise, description, kind: "tokens", data });
      }
      const plan = billingEnabled && purchase?.kind === "plan" ? offer(purchase.plan) : undefined;
      if (!plan?.pricePaise) throw new PublicError("This server doesn’t sell that.");
      const { id, label, pricePaise } = plan;
      const present = billingRecord(accountId);
      if (present.plan === id && present.renews) throw new PublicError(`You have ${label} already. It renews by itself.`);
      if (present.held === id && present.held_until === null)
        throw new PublicError(`You have ${label} already, and it doesn’t end.`);
      const replaced = replacedPlansText(present, id);
      const gain = purchaseWarning(present, plan);
      if (!autoRenewPlans) {
        return begin(account, id, {
          amountPaise: pricePaise,
          description: `${label} for 30 days`,
          note: `${replaced}${label} costs ${formatRupees(pricePaise)}, paid once, for 30 days.${gain}`,
          kind: "plan",
          data: { id, label },
        });
      }
      return begin(account, id, {
        amountPaise: pricePaise,
        description: `${label}, each month`,
        note: `${replaced}${label} costs ${formatRupees(pricePaise)}, paid now, and again each month until you cancel.${gain}`,
        recurring: true,
        kind: "subscription",
        data: { id, label },
      });
    },
    cancel(accountId: string): CancelledPlan {
      const book = billingRecord(accountId);
      const wasRenewing = book.renews === 1;
      book.renews = 0;
      book.cancelled_at = Date.now();
      save(book);
      const status = statusOf(accountId);
      return wasRenewing
        ? { state: "cancelled", message: "Your plan won’t renew.", status }
        : { state: "unchanged", message: "Your plan doesn’t renew, so nothing changed.", status };
    },

    /** The billing settings that administrators can change. */
    ownSettings(): BillingSettings {
      const { billingEnabled, autoRenewPlans } = settings();
      // The simulated payment provider has no list of plans.
      return { available: billingEnabled, autoRenew: autoRenewPlans, plans: [] };
    },
    renewByThemselves(on: unknown) {
      if (!settings().billingEnabled) throw new PublicError("Nothing can be bought on this server.");
      settings.change({ autoRenewPlans: on === true });
    },
    /** Grants a plan as an administrator. The account's subscription continues in parallel. */
    give(accountId: string, wanted: unknown, as: unknown, endsAt: unknown) {
      const plan = offer(wanted);
      if (!plan) throw new PublicError("This server has no such plan.");
      const book = billingRecord(accountId);
      const isPayment = as === "payment";
      const until = endsAt === null || endsAt === undefined ? null : Number(endsAt);
      if (plan.pricePaise === 0) {
        // The free plan applies until the subscription's next payment.
        overridePlan(book, plan.id, book.plan ? book.paid_until : null, "manual");
      } else {
        if (isPayment && until === null) throw new PublicError("A recorded payment needs an end date, as a bought plan has.");
        if (until !== null && !(until > Date.now())) throw new PublicError("The end date has to be in the future.");
        if (until !== null && until > Date.now() + LONGEST_HELD)
          throw new PublicError("The end date can be at most three years away.");
        overridePlan(book, plan.id, until, isPayment ? "one_time" : "manual");
      }
      save(book);
      const { held, held_until } = book;
      return { plan: held!, ...(plan.pricePaise > 0 && held_until !== null && { endsAt: held_until }) };
    },
    /** Reads the billing data of all accounts in a few queries. Returns a lookup by account id. */
    overview(): (
      accountId: string,
    ) => Pick<
      AdminUser,
      "plan" | "payment" | "subscription" | "renewal" | "lastCheckoutAt" | "dailyAiRequests" | "dailyAiLimit"
    > {
      const books = new Map(store.all<BillingRecord>("select * from billing").map((book) => [book.account_id, book]));
      const started = new Map<string, Checkout>();
      for (const checkout of store.all<Checkout>("select * from checkouts"))
        started.set(`${checkout.account_id} ${checkout.recurring}`, checkout);
      const { hostedAiLimitsEnabled } = settings();
      return (accountId) => {
        const book = withDueChanges(accountId, books.get(accountId));
        const { label, monthlyCredits } = planOf(book);
        const payment = started.get(`${accountId} 0`);
        const order = started.get(`${accountId} 1`);
        const renewal = renewalOf(book);
        const subscription = subscriptionOf(book, order);
        return {
          plan: label,
          ...(payment && { payment: { state: payment.state, linkId: payment.id } }),
          ...(subscription && { subscription }),
          ...(renewal && { renewal: { kind: renewal.kind, ...(renewal.endsAt && { endsAt: Date.parse(renewal.endsAt) }) } }),
          ...((payment || order) && { lastCheckoutAt: Math.max(payment?.at ?? 0, order?.at ?? 0) }),
          dailyAiRequests: book.month_used,
          dailyAiLimit: hostedAiLimitsEnabled ? monthlyCredits : 0,
        };
      };
    },

    choosePayer(accountId: string, payer: unknown) {
      const account = settings().cloudflareAccounts.find((item) => item.accountId === payer);
      if (!account) throw new PublicError("Your connection doesn’t reach this account. Choose another one.");
      save({ ...billingRecord(accountId), payer: account.accountId });
    },
  };
}
