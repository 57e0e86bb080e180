/*
 * Checks the admin user page's logic without rendering it: searching, filtering and sorting users,
 * preparing and judging a plan change, and wording payment, renewal, incident and webhook lines.
 * Nearly all cases draw on one small group of made-up users whose figures sit on either side of
 * the limits under test. Times are offsets from a single moment read at load, so the cases hold on
 * whatever day they run.
 */
import { expect, test } from "vitest";
import type { AdminUser } from "../../../server-api/index.ts";
import { incidentLine, paymentLines, renewalLine, webhookLine } from "./format-billing.ts";
import { dateText, decide, lastDate, type PlanChoice, planChangeMessage, presentChoice } from "./plan-change.ts";
import { needsAttention, userList } from "./user-list.ts";

const DAY = 24 * 60 * 60_000;
const NOW = Date.now();
/**
 * Builds a Free user with a verified email and no requests used. `more` is spread last, so a
 * fixture names just the fields in which it differs.
 */
const user = (username: string, more: Partial<AdminUser> = {}): AdminUser => ({
  username,
  email: `${username}@example.com`,
  plan: "Free",
  signInMethod: "password",
  emailVerified: true,
  dailyAiRequests: 0,
  dailyAiLimit: 100,
  ...more,
});
/**
 * The id is the same for each caller, which is why a search for `sub_9` finds both ada and farah.
 */
const subscription = (state: string) => ({ id: "sub_9", state, plan: "Pro" });
/**
 * Values straddle thresholds: ada's 80 of 100 requests count as near the limit and caleb's 79 do
 * not; dhruv's checkout 6 days ago is recent and bea's 8 days ago is not. With a limit of 0,
 * elif's 999 requests are not near a limit, yet sort first by usage. The users are in email order,
 * and the expected results rely on that.
 */
const people = [
  user("ada", { plan: "Pro", subscription: subscription("renewing"), renewal: { kind: "subscription" }, dailyAiRequests: 80 }),
  user("bea", { payment: { state: "paid_not_granted", linkId: "plink_77" }, lastCheckoutAt: NOW - 8 * DAY }),
  user("caleb", { plan: "Studio", renewal: { kind: "manual" }, dailyAiRequests: 79, emailVerified: false }),
  user("dhruv", { payment: { state: "not_paid", linkId: "plink_1" }, lastCheckoutAt: NOW - 6 * DAY, signInMethod: "oauth" }),
  user("elif", { plan: "Pro", renewal: { kind: "one_time" }, dailyAiLimit: 0, dailyAiRequests: 999 }),
  user("farah", { plan: "Starter", subscription: { ...subscription("ended"), cancelError: "timeout" } }),
];

// Words in a search must all match the same user, in any letter case and with any spacing: `BEA
// plink_7` finds bea by name and payment link, while `ada plink` finds nobody.
test.each([
  ["  BEA   plink_7 ", {}, "bea"],
  ["ada plink", {}, ""],
  ["sub_9", {}, "ada farah"],
  ["", { plan: "paid" }, "ada caleb elif farah"],
  ["", { plan: "starter" }, "farah"],
  ["", { billing: "attention" }, "bea farah"],
  ["", { billing: "subscription" }, "ada"],
  ["", { billing: "grant" }, "caleb"],
  ["", { billing: "purchase" }, "elif"],
  ["", { billing: "recent_checkout" }, "dhruv"],
  ["", { billing: "unpaid_checkout" }, "dhruv"],
  ["", { usage: "near_limit" }, "ada"],
  ["", { usage: "unused", verified: "verified", signIn: "password" }, "bea farah"],
])("“%s” with %o finds “%s”", (search, chosen, found) => {
  // Splitting an empty string gives one empty entry, which `filter(Boolean)` drops so that it
  // stands for no results.
  expect(userList.find(people, search, chosen).map(({ username }) => username)).toEqual(found.split(" ").filter(Boolean));
});

test.each([
  ["email", "ada bea caleb dhruv elif farah"],
  ["recent_checkout", "dhruv bea ada caleb elif farah"],
  ["usage", "elif ada caleb bea dhruv farah"],
  ["plan", "caleb ada elif farah bea dhruv"],
] as const)("sorted by %s", (order, sorted) => {
  // `toSorted` returns a copy, so `people` keeps its order for the other cases. Ties are expected
  // in email order: bea, dhruv and farah have all used 0 requests.
  expect(people.toSorted(userList.orders[order]).map(({ username }) => username)).toEqual(sorted.split(" "));
});

test("a plan change starts with the present plan", () => {
  const begin = (more: Partial<AdminUser>) => presentChoice(user("ada", { plan: "Pro", ...more }), NOW);
  // A manual renewal without `endsAt` begins as a grant with no end, whereas the one-time purchase
  // below carries its end date over as a payment.
  expect(begin({ renewal: { kind: "manual" } })).toMatchObject({ plan: "pro", kind: "grant", end: "none" });
  const endsAt = NOW + 5 * DAY;
  expect(begin({ renewal: { kind: "one_time", endsAt } })).toMatchObject({
    kind: "payment",
    end: "date",
    date: dateText(endsAt),
  });
  expect(begin({ renewal: { kind: "subscription" } })).toMatchObject({ kind: "grant", end: "period" });
});

// Each case overrides part of a valid choice. The date limits are tried from both sides: yesterday
// is refused and today accepted, 1,100 days is too far and `lastDate(NOW)` still allowed.
test.each<[Partial<PlanChoice>, string | RegExp]>([
  [{ kind: "payment", end: "none" }, "A recorded payment needs an end date, as a bought plan has."],
  [{ end: "date", date: "" }, "Pick an end date."],
  [{ end: "date", date: dateText(NOW - DAY) }, "The end date has to be in the future."],
  [{ end: "date", date: dateText(NOW + 1_100 * DAY) }, "The end date can be at most three years away."],
  [{ end: "date", date: lastDate(NOW) }, /^ada gets Pro until .*, as a complimentary grant\.$/],
  [{ end: "date", date: dateText(NOW) }, /^ada gets Pro until/],
  [{ end: "none" }, "ada gets Pro with no end date, as a complimentary grant."],
  [{ plan: "free" }, "ada is already on Free."],
])("%o is answered before it is sent", (choice, said) => {
  const decision = decide(user("ada"), { plan: "pro", kind: "grant", end: "period", date: "", ...choice }, NOW);
  expect(decision.ok ? decision.summary : decision.problem).toMatch(said);
  // Whether the choice should be accepted is read from the expected text: a regular expression, or
  // a string starting with `ada gets`, marks a summary, and other strings mark a problem.
  expect(decision.ok).toBe(said instanceof RegExp || said.startsWith("ada gets"));
});

test("payments and subscriptions are described in words", () => {
  // The two are bea, paid but not granted, and farah, whose cancellation fails; the `attention`
  // filter above finds the same pair.
  expect(people.filter(needsAttention)).toHaveLength(2);
  expect(renewalLine(people[2]!)).toBe("Complimentary · no end date");
  expect(paymentLines(people[5]!).map(({ text }) => text)).toEqual(["Ended", "Cancellation at Razorpay keeps failing"]);
  const refusal = (hours: number) => ({ at: NOW - hours * 3_600_000, kind: "rate_limited", source: "chat", upstreamStatus: 429 });
  // The refusal from 30 hours ago is not counted with the one from an hour ago, so no plural count
  // appears. Two refusals within two hours are counted and turn the tone bad.
  expect(incidentLine([refusal(30), refusal(1)], NOW)?.text).not.toContain("refusals in");
  expect(incidentLine([refusal(2), refusal(1)], NOW)).toMatchObject({
    text: expect.stringContaining(" 2 refusals in"),
    tone: "bad",
  });
  expect(incidentLine([refusal(30)], NOW)?.tone).toBe("soft");
  expect(webhookLine([{ at: NOW, event: "", outcome: "not_yet_known" }], "")?.text).toMatch(/unverified → not yet known$/);
  const accounts = [{ username: "ada", signInMethod: "oauth" as const }];
  const change = { email: "", plan: "pro" as const, accounts, kind: "grant" as const };
  expect(planChangeMessage(change)).toBe("ada is now Pro with no end date, complimentary, on ada (Google / OAuth).");
});
