/** Validates an administrator's change of one account's plan, and describes its effect. */
import type { AdminUser, PlanChange, PlanChangeResult, PlanId } from "../../../server-api/index.ts";
import { planName } from "../billing/plan.ts";
import { mediumDate, shortDate } from "../foundation/dates.ts";
import { methodLabel } from "./format-billing.ts";

const DAY = 24 * 60 * 60_000;
const PERIOD = 30 * DAY;
const LONGEST = 3 * 366 * DAY;

export const PLAN_IDS: readonly PlanId[] = ["free", "starter", "pro", "studio"];
export type PlanChoice = {
  plan: PlanId;
  kind: "grant" | "payment";
  end: "period" | "date" | "none";
  /** As `YYYY-MM-DD`, the value of a date input. */
  date: string;
};

const two = (value: number) => String(value).padStart(2, "0");
export function dateText(time: number): string {
  const date = new Date(time);
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
/** 23:59:59.999 of that day in local time; null for an incomplete date. */
function endOfDay(text: string): number | null {
  const [, year, month, day] = (/^(\d{4})-(\d\d)-(\d\d)$/.exec(text) ?? []).map(Number);
  return year ? new Date(year, month! - 1, day, 23, 59, 59, 999).getTime() : null;
}
export const firstDate = (now: number) => dateText(now + DAY);
export const lastDate = (now: number) => dateText(now + LONGEST);

/** Starts with the present end date and kind, so that choosing another plan changes only the plan. */
export function presentChoice({ plan, renewal }: AdminUser, now: number): PlanChoice {
  const named = PLAN_IDS.find((id) => planName(id) === plan) ?? "free";
  const isOwn = renewal?.kind === "manual" || renewal?.kind === "one_time";
  const endsAt = isOwn && renewal.endsAt && renewal.endsAt > now ? renewal.endsAt : null;
  return {
    plan: named,
    kind: renewal?.kind === "one_time" ? "payment" : "grant",
    end: endsAt ? "date" : renewal?.kind === "manual" ? "none" : "period",
    date: dateText(endsAt ?? now + PERIOD),
  };
}

/** When the plan ends: null for never, undefined if the date is missing. */
function endOf({ end, date }: PlanChoice, now: number): number | null | undefined {
  if (end === "none") return null;
  return end === "period" ? now + PERIOD : (endOfDay(date) ?? undefined);
}

type Decision =
  { ok: true; summary: string; change: Pick<PlanChange, "kind" | "endsAt"> } | { ok: false; problem: string; harmless?: true };

/** Returns a sentence about what the change would do now, or why it can't be made. */
export function decide({ username, plan }: AdminUser, choice: PlanChoice, now: number): Decision {
  if (choice.plan === "free") {
    if (plan === "Free") return { ok: false, problem: `${username} is already on Free.`, harmless: true };
    return { ok: true, summary: `${username} moves to Free now.`, change: {} };
  }
  const endsAt = endOf(choice, now);
  const invalid = (problem: string): Decision => ({ ok: false, problem });
  if (endsAt === null && choice.kind === "payment") return invalid("A recorded payment needs an end date, as a bought plan has.");
  if (endsAt === undefined) return invalid("Pick an end date.");
  if (endsAt !== null && endsAt <= now) return invalid("The end date has to be in the future.");
  // The last selectable day is valid until its end.
  if (endsAt !== null && endsAt > endOfDay(lastDate(now))!) return invalid("The end date can be at most three years away.");
  const until = endsAt === null ? "with no end date" : `until ${mediumDate(endsAt)}`;
  const as = choice.kind === "payment" ? "a payment received" : "a complimentary grant";
  return {
    ok: true,
    summary: `${username} gets ${planName(choice.plan)} ${until}, as ${as}.`,
    change: { kind: choice.kind, endsAt },
  };
}

export function planChangeMessage({ email, plan, accounts, endsAt, kind }: PlanChangeResult): string {
  const names = accounts.map(({ username, signInMethod }) => `${username} (${methodLabel(signInMethod)})`).join(" and ");
  const who = email || accounts[0]?.username;
  if (plan === "free") return `${who} is now Free on ${names}.`;
  const until = endsAt ? `until ${shortDate(endsAt)}` : "with no end date";
  return `${who} is now ${planName(plan)} ${until}, ${kind === "payment" ? "as a payment received" : "complimentary"}, on ${names}.`;
}
