import type {
  AiTokenUsage,
  BillingCatalog,
  BillingStatus,
  CancelledPlan,
  CheckoutResult,
  PlanRenewal,
  Purchase,
} from "../../server-api/index.ts";
import { Refusal, UsageLimit } from "../refusal.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { createTill } from "../till.ts";
import type { Account } from "./accounts.ts";

type Book = {
  account_id: string;
  /** What the person pays for, until `paid_until`; null for none. */
  plan: string | null;
  renews: number;
  paid_until: number;
  topup: number;
  /** The day and the month, as in "2027-01-31", whose tokens are counted. */
  day: string;
  day_used: number;
  month_used: number;
  /** The Cloudflare account that pays beyond the free tokens. */
  payer: string | null;
};
type Collaborators = { store: Store; settings: () => Settings; till: ReturnType<typeof createTill> };

const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);
/** Midnight UTC of the next day, or of the first day of the next month. */
function nextStart(of: "day" | "month", now = new Date()): string {
  const [year, month, day] = [now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate()];
  return new Date(of === "day" ? Date.UTC(year, month, day + 1) : Date.UTC(year, month + 1, 1)).toISOString();
}
/** The same day of the next month, or its last one. */
function monthAfter(time: number): number {
  const date = new Date(time);
  const day = date.getUTCDate();
  date.setUTCMonth(date.getUTCMonth() + 1);
  if (date.getUTCDate() !== day) date.setUTCDate(0);
  return date.getTime();
}

/** Plans and AI tokens: what each account has, has used, and can buy. */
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
  )`);
  const save = (book: Book) => store.replace("billing", book);

  /** As it is today: what was due since the last look has happened. */
  function bookOf(accountId: string): Book {
    const now = Date.now();
    const today = dayOf(now);
    const kept = store.get<Book>("select * from billing where account_id = ?", accountId);
    const none = { plan: null, renews: 0, paid_until: 0, topup: 0, day: today, day_used: 0, month_used: 0, payer: null };
    const book: Book = kept ?? { account_id: accountId, ...none };
    while (book.plan && book.renews && book.paid_until <= now) book.paid_until = monthAfter(book.paid_until);
    if (book.paid_until <= now) Object.assign(book, { plan: null, renews: 0 });
    if (book.day.slice(0, 7) !== today.slice(0, 7)) book.month_used = 0;
    if (book.day !== today) book.day_used = 0;
    book.day = today;
    return book;
  }
  const offer = (id: unknown) => settings().plans.find((plan) => plan.id === id);
  const planOf = ({ plan }: Book) =>
    offer(plan) ?? offer(settings().plan) ?? { id: settings().plan, label: "Free", monthlyCredits: 0, dailyCredits: 0 };

  /** What is left of the grant, for the month and of it for today. */
  function grantLeft(book: Book) {
    const { monthlyCredits, dailyCredits } = planOf(book);
    const month = Math.max(0, monthlyCredits - book.month_used);
    return { month, today: dailyCredits ? Math.min(month, Math.max(0, dailyCredits - book.day_used)) : month };
  }
  function renewalOf({ plan, renews, paid_until }: Book): PlanRenewal | undefined {
    const until = new Date(paid_until).toISOString();
    if (plan)
      return {
        kind: "subscription",
        ...(renews ? { state: "renewing", renewsAt: until } : { state: "cancelling", endsAt: until }),
      };
    return offer(settings().plan)?.pricePaise ? { kind: "manual" } : undefined;
  }
  function statusOf(accountId: string): BillingStatus {
    const book = bookOf(accountId);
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
      autoRenew: true,
      pendingCheckout: till.isAwaited(accountId),
      ...(renewal && { renewal }),
    };
  }
  /** Counts from what the account is when the payment is here, which may be later than the order. */
  const delivery = (accountId: string, change: (book: Book) => CheckoutResult) => () => {
    const book = bookOf(accountId);
    const result = change(book);
    save(book);
    return result;
  };

  return {
    statusOf,
    usageOf(accountId: string): AiTokenUsage {
      const { hostedAiLimitsEnabled, cloudflareLimitsEnabled, cloudflareAccounts } = settings();
      const book = bookOf(accountId);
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

    mayAsk(accountId: string) {
      const book = bookOf(accountId);
      const { month, today } = grantLeft(book);
      if (!settings().hostedAiLimitsEnabled || today + book.topup > 0) return;
      throw new UsageLimit(month ? "You’ve used today’s AI tokens." : "You’ve run out of AI tokens.");
    },
    /** The grant pays first. An answer may take more than was left. */
    spend(accountId: string, tokens: number) {
      const book = bookOf(accountId);
      const fromTopup = Math.min(book.topup, Math.max(0, tokens - grantLeft(book).today));
      book.topup -= fromTopup;
      book.day_used += tokens - fromTopup;
      book.month_used += tokens - fromTopup;
      save(book);
    },

    startCheckout({ id: accountId, email }: Account, purchase: Exclude<Purchase, { kind: "domain" }>) {
      const { billingEnabled, topUp } = settings();
      if (billingEnabled && purchase?.kind === "topup") {
        const description = `${topUp.credits.toLocaleString("en")} AI tokens`;
        const deliver = delivery(accountId, (book) => {
          book.topup += topUp.credits;
          return { state: "applied", message: `${description} are yours.` };
        });
        return till.start(accountId, email, { amountPaise: topUp.pricePaise, description, deliver });
      }
      const plan = billingEnabled && purchase?.kind === "plan" ? offer(purchase.plan) : undefined;
      if (!plan?.pricePaise) throw new Refusal("This server doesn’t sell that.");
      const { id, label, pricePaise } = plan;
      const present = bookOf(accountId);
      if (present.plan === id && present.renews) throw new Refusal(`You have ${label} already. It renews by itself.`);
      const replaced = present.plan && present.plan !== id ? `It replaces ${planOf(present).label} today. ` : "";
      return till.start(accountId, email, {
        amountPaise: pricePaise,
        description: `${label}, each month`,
        note: `${replaced}${label} is paid now, and again each month until you cancel.`,
        recurring: true,
        deliver: delivery(accountId, (book) => {
          const isSame = book.plan === id;
          if (isSame && book.renews) return { state: "failed", message: `You have ${label} already. This payment was refunded.` };
          Object.assign(book, { plan: id, renews: 1, paid_until: monthAfter(isSame ? book.paid_until : Date.now()) });
          return { state: "applied", message: `You’re on ${label} now.` };
        }),
      });
    },
    cancel(accountId: string): CancelledPlan {
      const book = bookOf(accountId);
      const wasRenewing = book.renews === 1;
      book.renews = 0;
      save(book);
      const status = statusOf(accountId);
      return wasRenewing
        ? { state: "cancelled", message: "Your plan won’t renew.", status }
        : { state: "unchanged", message: "Your plan doesn’t renew, so nothing changed.", status };
    },

    choosePayer(accountId: string, payer: unknown) {
      const account = settings().cloudflareAccounts.find((item) => item.accountId === payer);
      if (!account) throw new Refusal("Your connection doesn’t reach this account. Choose another one.");
      save({ ...bookOf(accountId), payer: account.accountId });
    },
  };
}
