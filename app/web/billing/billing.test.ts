/*
 * Pins down how AI usage, reset times, token counts and plan renewals are turned into windows and
 * words. The cases are tables of input and expected text, run against a fixed moment and one base
 * usage record that each case alters. They cover who is paying, the borders between time units,
 * and input such as negative durations and NaN.
 */
import { expect, test } from "vitest";
import type { AiTokenUsage, BillingStatus, PlanRenewal } from "../../../server-api/index.ts";
import { formatTokenCount } from "../../common/amounts.ts";
import { longDate } from "../foundation/dates.ts";
import { renewalSentence } from "./renewal.ts";
import { formatCountdown, formatResetTime, hasTokens, usagePercent, usageWindows } from "./usage-windows.ts";

const SECOND = 1_000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * The month is overdrawn on purpose, 250 of 200, to show that the percentage stops at 100 while
 * the raw figures stay visible.
 */
const USAGE: AiTokenUsage = {
  unlimited: false,
  hostedAiLimits: true,
  burstLimit: 10,
  burstUsed: 9,
  monthlyLimit: 200,
  monthlyUsed: 250,
};
/**
 * Three hours before midnight UTC on the last day of a year, so the daily and the monthly window
 * both reset on 2027-01-01.
 */
const NOW = new Date("2026-12-31T21:00:00Z");

// The third column is the billing status. A plan's figures replace those of the usage record: a
// daily allowance of 0 removes the daily window, and a grant of 1,000 makes the same 250 tokens
// 25% instead of 100%. A team without a monthly limit gets a daily window that ends at `resetAt`.
test.each<[string, Partial<AiTokenUsage>, Partial<BillingStatus> | null, string[]]>([
  ["a person's", {}, null, ["Today 9/10 90%, 2027-01-01", "Monthly · all models 250/200 100%, 2027-01-01"]],
  ["a plan's", {}, { dailyBurstCredits: 0, monthlyCreditGrant: 1_000 }, ["Monthly · all models 250/1000 25%, 2027-01-01"]],
  [
    "a team's",
    { monthlyLimit: undefined, dailyLimit: 50, dailyUsed: 5, resetAt: "2027-01-02" },
    null,
    ["Team · today 5/50 10%, 2027-01-02"],
  ],
  ["a team's without an allowance", { monthlyLimit: undefined, dailyLimit: 0 }, null, []],
  ["nobody's", { unlimited: true }, null, []],
  ["another service's", { hostedAiLimits: false }, null, []],
])("the windows are %s", (_whose, usage, status, windows) => {
  // The status is cast because a case gives only the fields that matter to it. Dates are compared
  // in UTC, whatever the machine's time zone.
  const shown = usageWindows({ ...USAGE, ...usage }, status as BillingStatus | null, NOW).map(
    (window) =>
      `${window.label} ${window.used}/${window.limit} ${usagePercent(window)}%, ${window.resetsAt.toISOString().slice(0, 10)}`,
  );
  expect(shown).toEqual(windows);
});

test("tokens are left if every window is below its limit, or if top-up tokens remain", () => {
  expect(hasTokens({ ...USAGE, monthlyUsed: 1 }, null)).toBe(true);
  // The burst window still has 1 of 10 left, but the overdrawn month alone is enough to block. In
  // the next line a single top-up token lifts that block.
  expect(hasTokens(USAGE, null)).toBe(false);
  expect(hasTokens({ ...USAGE, topupRemaining: 1 }, null)).toBe(true);
});

// Smaller units are cut off, not rounded up: 59,999 ms is "59s", and a day and 30 minutes is "1
// day". Exactly one minute still reads "under a minute", and so does a reset time already past.
test.each([
  [formatResetTime, MINUTE, "Resets in under a minute"],
  [formatResetTime, -DAY, "Resets in under a minute"],
  [formatResetTime, 61 * SECOND, "Resets in 1 min"],
  [formatResetTime, DAY - MINUTE, "Resets in 23 hr 59 min"],
  [formatResetTime, DAY, /^Resets \S+ \d/],
  [formatResetTime, 7 * DAY, /^Resets .*\d, \d/],
  [formatCountdown, -5, "0s"],
  [formatCountdown, 59_999, "59s"],
  [formatCountdown, HOUR + 5 * SECOND, "1h 0m"],
  [formatCountdown, DAY + 30 * MINUTE, "1 day"],
  [formatCountdown, DAY + 5 * HOUR, "1 day 5h"],
  [formatCountdown, 2 * DAY, "2 days"],
  [formatTokenCount, 999.4, "999"],
  [formatTokenCount, 41_300, "41.3k"],
  [formatTokenCount, 999_999, "1M"],
  [formatTokenCount, 2_500_000, "2.5M"],
  [formatTokenCount, Number.NaN, "0"],
])("%o of %d is %s", (format, amount, text) => {
  // `formatResetTime` takes a date, so its amount is added to `NOW`; the other two take the number
  // itself.
  const shown =
    format === formatResetTime ? format(new Date(NOW.getTime() + amount), NOW) : (format as typeof formatCountdown)(amount);
  expect(shown).toMatch(text);
});

const DATE = "2027-01-12T12:00:00Z";
// The word DATE stands for the formatted day. It goes through `longDate` here too, so the
// expectation follows that function's format. An unknown subscription state yields null, not a
// guessed sentence.
test.each<[PlanRenewal, string | null]>([
  [{ kind: "manual", endsAt: DATE }, "Given by an admin — no payment. Ends on DATE."],
  [{ kind: "app_store", state: "renewing", endsAt: DATE }, "Through the App Store, until DATE. Manage it in iPhone Settings."],
  [{ kind: "one_time" }, "Ends when the paid time runs out. It does not renew by itself — buy it again to keep it."],
  [{ kind: "subscription", state: "renewing", renewsAt: DATE }, "Renews automatically on DATE."],
  [
    { kind: "subscription", state: "payment_failed", endsAt: DATE },
    "The renewal payment did not go through. Razorpay is retrying; you keep the plan until DATE.",
  ],
  [{ kind: "subscription", state: "something new" }, null],
])("%o is told in a sentence", (renewal, sentence) =>
  expect(renewalSentence(renewal, true)).toBe(sentence?.replace("DATE", longDate(DATE)) ?? null),
);
