/*
 * Tests billing from outside: each test starts a server, signs people up, and orders, pays and
 * reads balances through the RPC API and the payment page. A payment made as "transfer" stays
 * pending until the server stops, so tests restart the server to make it arrive and then log in
 * again. The expected numbers follow from the prices and token amounts in the shared settings.
 */
import { once } from "node:events";
import { renameSync, rmSync } from "node:fs";
import { request } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import Database from "libsql";
import { expect, test, vi } from "vitest";
import type { StartedCheckout } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { serve } from "../testing.ts";

/**
 * A daily amount of 0 means no daily limit. Free has 200 tokens a month, of which at most 100 can
 * be used on one day; the sums in the first test depend on this.
 */
const SETTINGS = {
  billingEnabled: true,
  hostedAiLimitsEnabled: true,
  plans: [
    { id: "free", label: "Free", pricePaise: 0, monthlyCredits: 200, dailyCredits: 100 },
    { id: "starter", label: "Starter", pricePaise: 59_900, monthlyCredits: 5_000, dailyCredits: 0 },
    { id: "pro", label: "Pro", pricePaise: 209_900, monthlyCredits: 9_000, dailyCredits: 0 },
  ],
  topUp: { credits: 300, pricePaise: 29_900 },
};

/** Submits the provider's payment page. Returns the proof that the page posts to the studio. */
async function pay({ url }: Pick<StartedCheckout, "url">, choice = "pay") {
  const page = await (await fetch(url!, { method: "POST", body: new URLSearchParams({ choice }) })).text();
  // The match runs from the first brace after postMessage to the first double brace, which closes
  // the nested proof. It throws if the page posts no proof, so this helper only suits payments
  // that are accepted.
  const { proof } = JSON.parse(/postMessage\((\{.*?\}\})/.exec(page)![1]!);
  const { razorpay_payment_id, razorpay_signature, razorpay_order_id, razorpay_subscription_id } = proof;
  // Renames the provider's fields to those that confirmCheckout takes. A one-time payment has an
  // order id and a recurring one a subscription id, so absent ids are left out.
  return {
    page,
    proof: {
      razorpayPaymentId: razorpay_payment_id,
      razorpaySignature: razorpay_signature,
      ...(razorpay_order_id && { razorpayOrderId: razorpay_order_id }),
      ...(razorpay_subscription_id && { razorpaySubscriptionId: razorpay_subscription_id }),
    },
  };
}

test("model calls use the day's tokens, then bought ones, and fail without tokens", async () => {
  const model = await startModel();
  const server = await serve(SETTINGS);
  const { api, token } = await server.signUp();
  const ask = async (stream: boolean) => {
    // The reply's text imitates a usage report. If it were counted, the balances below would be
    // far from 120 per call.
    model.say({ text: 'It says "total_tokens": 9999.' });
    const body = JSON.stringify({ model: "velmo/pro", stream, messages: [{ role: "user", content: "Hi" }] });
    const headers = { authorization: `Bearer ${token}` };
    const answer = await fetch(`${server.url}/api/code/v1/chat/completions`, { method: "POST", headers, body });
    return [answer.status, await answer.text()];
  };
  // Each call takes 120 tokens. Of parallel calls, only one may use the day's last 100.
  const [first, second] = await Promise.all([ask(true), ask(true)]);
  // Either call may win, hence the sorting.
  expect([first![0], second![0]].sort()).toEqual([200, 402]);
  // The day's limit is 100, but an answer that has begun may use more than was left. With nothing
  // bought, all 120 count against the day and the month.
  expect(await api.getCloudflareUsage()).toMatchObject({
    windowKind: "daily",
    burstUsed: 120,
    monthlyUsed: 120,
    topupRemaining: 0,
  });
  // The month still has 200 - 120 = 80 tokens, so the message blames the day and not the whole
  // balance.
  expect(await ask(true)).toEqual([402, expect.stringContaining("Today’s AI tokens")]);

  await pay(await api.createTopUpSession());
  expect((await ask(false))[0]).toBe(200);
  // Nothing was left for today, so the whole call came out of the purchase: 300 - 120 = 180. The
  // month's 80 are untouched and count as remaining, though they can't be used today.
  expect(await api.getBillingStatus()).toMatchObject({ plan: "free", topupCredits: 180, creditsRemaining: 80 + 180 });
  // The other 180 tokens are enough for two calls, also if all calls begin at once.
  const rest = await Promise.all([ask(true), ask(true), ask(true)]);
  // The first call leaves 180 - 120 = 60, which still admits a second one. That takes the last 60,
  // and the third finds nothing.
  expect(rest.map(([status]) => status).sort()).toEqual([200, 200, 402]);

  // While a running call may need all tokens that are left, the next call waits, but no longer than until more are bought.
  await pay(await api.createTopUpSession());
  model.reset();
  // The promise below runs its function at once, so finish already holds the real resolver when
  // the call starts.
  let finish = () => {};
  model.say({ until: new Promise<void>((resolve) => (finish = resolve)) });
  const running = ask(true);
  // The second call may only start once the first has reached the model; otherwise it isn't
  // certain which of them waits.
  await vi.waitFor(() => expect(model.requests).toHaveLength(1), 10_000);
  const waiting = ask(true);
  server.set({ ...SETTINGS, topUp: { credits: 100_000, pricePaise: 29_900 } });
  await pay(await api.createTopUpSession());
  // The first call is still held open here, so it was the purchase that let the waiting call
  // through.
  expect((await waiting)[0]).toBe(200);
  finish();
  expect((await running)[0]).toBe(200);

  server.set({ ...SETTINGS, hostedAiLimitsEnabled: false });
  expect(await api.getCloudflareUsage()).toMatchObject({ unlimited: true });
});

test("a plan is charged once, renews until it is cancelled, and is replaced by another plan", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const starter = { kind: "plan", plan: "starter" } as const;
  // A plan with a price of 0 counts as not for sale.
  await expect(api.startCheckout({ kind: "plan", plan: "free" })).rejects.toThrow("doesn’t sell");

  const first = await api.startCheckout(starter);
  const { proof } = await pay(first);
  expect(proof.razorpaySubscriptionId).toBe(first.subscriptionId);
  const status = { plan: "starter", monthlyCreditGrant: 5_000, renewal: { kind: "subscription", state: "renewing" } };
  expect(await api.confirmCheckout(proof)).toMatchObject({ state: "applied", status });
  await expect(api.startCheckout(starter)).rejects.toThrow("have Starter already");

  expect(await api.cancelPlan()).toMatchObject({
    state: "cancelled",
    status: { plan: "starter", renewal: { state: "cancelling" } },
  });
  // The first cancellation already ended the renewal, and the plan itself stays until the paid
  // month is over.
  expect(await api.cancelPlan()).toMatchObject({ state: "unchanged" });
  // A cancelled plan can be bought again, and its new month begins after the present one. Unused
  // Starter has 5,000 tokens left, and buying it again offers no more than 5,000, hence the
  // warning.
  expect((await api.startCheckout(starter)).note).toMatch(/You have Starter until .+ It adds no AI tokens this month\./);
  const more = await api.startCheckout({ kind: "plan", plan: "pro" });
  // The paid month ends on the same day of the next month, so the number of days depends on when
  // the test runs. The pattern ends right after "cancel." because Pro's 9,000 tokens exceed
  // Starter's 5,000 and no warning may follow.
  expect(more.note).toMatch(/replaces Starter today, and you lose the (2[89]|3[012]) days left of it\..+until you cancel\.$/);

  // A pending bank transfer is completed when the server stops.
  expect(await api.confirmCheckout((await pay(more, "transfer")).proof)).toMatchObject({
    state: "processing",
    status: { plan: "starter", pendingCheckout: true },
  });
  await server.restart();
  const root = server.connect();
  const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
  // Pro renews despite the earlier cancelPlan, because it was paid after that cancellation.
  expect(await again.getBillingStatus()).toMatchObject({ plan: "pro", pendingCheckout: false, renewal: { state: "renewing" } });
});

test("an order whose payment window was closed is either paid or can't be paid any more", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const other = await server.signUp("Bob");
  const order = () => api.startCheckout({ kind: "topup" });
  // Returns the bare page, since a refused payment has no proof for pay to read.
  const payLate = async ({ url }: StartedCheckout) =>
    (await fetch(url!, { method: "POST", body: new URLSearchParams({ choice: "pay" }) })).text();
  const paid = await order();
  // Bob is told the same as for a closed order, but Ann's order has to stay open: the payment
  // after this must succeed.
  expect(await other.api.endCheckout(paid.orderId!)).toMatchObject({ state: "cancelled" });
  await pay(paid);
  expect(await api.endCheckout(paid.orderId!)).toMatchObject({ state: "applied", status: { topupCredits: 300 } });
  const closed = await order();
  expect(await api.endCheckout(closed.orderId!)).toMatchObject({ state: "cancelled" });
  expect(await payLate(closed)).toContain("This order is closed.");

  // The order is closed while the body of the payment request is still on its way.
  const slow = await order();
  // With this header the request waits for the server's go-ahead before sending its body, which
  // leaves a gap in which to close the order.
  const payment = request(slow.url!, { method: "POST", headers: { expect: "100-continue" } });
  await once(payment, "continue");
  expect(await api.endCheckout(slow.orderId!)).toMatchObject({ state: "cancelled" });
  payment.end("choice=pay");
  const [answer] = await once(payment, "response");
  expect(await text(answer)).toContain("This order is closed.");

  // The page that opened the checkout window was reloaded, once before and once after the payment succeeded.
  const left = await order();
  const next = await order();
  // Starting this order closed the unpaid one before it. No money had moved, so there is nothing
  // to tell.
  expect(next.note).toBeUndefined();
  expect(await payLate(left)).toContain("This order is closed.");
  await pay(next);
  expect((await order()).note).toContain("went through");
  // Two orders were paid, 300 tokens each. The closed ones add nothing.
  expect(await api.getBillingStatus()).toMatchObject({ topupCredits: 600 });
});

test("a paid order that a killed server hadn't delivered is delivered at the next start, once", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  await pay(await api.startCheckout({ kind: "plan", plan: "starter" }), "transfer");
  await pay(await api.startCheckout({ kind: "plan", plan: "pro" }));
  await pay(await api.startCheckout({ kind: "topup" }), "transfer");
  // What is on the disk now is what a killed server leaves behind.
  const [file, copy] = [join(server.dataDir, "server.db"), join(server.dataDir, "copy.db")];
  const database = new Database(file);
  // Copies the database into one complete file, including changes that are still in the
  // write-ahead log, while the server has it open.
  database.exec(`vacuum into '${copy}'`);
  database.close();
  const status = async () => {
    const root = server.connect();
    const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
    return again.getBillingStatus();
  };
  // Stopping the server completes the pending transfers in the real file. Putting the copy back
  // before the start undoes that, as if the server had been killed.
  await server.restart(() => {
    // These files belong to the replaced database. SQLite could otherwise apply the old log to the
    // copy.
    for (const journal of ["-wal", "-shm"]) rmSync(file + journal, { force: true });
    renameSync(copy, file);
  });
  const delivered = { plan: "pro", topupCredits: 300, refund: expect.stringContaining("you ordered Pro after it") };
  expect(await status()).toMatchObject(delivered);
  // A second delivery would show as 600 bought tokens.
  await server.restart();
  expect(await status()).toMatchObject(delivered);
});

test("the plan ordered last wins, also when an earlier order's payment arrives after it", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  await pay(await api.startCheckout({ kind: "plan", plan: "starter" }), "transfer");
  const larger = await api.startCheckout({ kind: "plan", plan: "pro" });
  // Starter's transfer is still pending, so the person learns before paying that only one of the
  // two plans will stay.
  expect(larger.note).toContain("the other payment is refunded");
  await pay(larger);
  await server.restart();
  const root = server.connect();
  const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
  expect(await again.getBillingStatus()).toMatchObject({
    plan: "pro",
    renewal: { state: "renewing" },
    refund: "Your payment for Starter was refunded, because you ordered Pro after it.",
  });
});

test("cancelling stops all payments, despite pending payments and granted plans", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const admin = await (await server.signUp("testadmin")).api.getAdminApi();
  await pay(await api.startCheckout({ kind: "plan", plan: "starter" }));
  // A grant without an end date overrides the paid plan but leaves its subscription running, which
  // the status then shows under "beside".
  await admin!.setUserBillingPlan("ann@example.com", "pro", "ann", { id: (await api.whoami()).id, kind: "grant", endsAt: null });
  const subscription = (state: string) => ({ plan: "starter", renewal: { kind: "subscription", state } });
  expect(await api.getBillingStatus()).toMatchObject({ plan: "pro", beside: subscription("renewing") });
  expect(await api.cancelPlan()).toMatchObject({ state: "cancelled", status: { beside: subscription("cancelling") } });

  const more = await api.startCheckout({ kind: "plan", plan: "starter" });
  await pay(more, "transfer");
  expect((await api.startCheckout({ kind: "topup" })).note).toContain("still on its way");
  // Starter no longer renews, so this changes no renewal, but it does store a new cancellation
  // time. The transfer was paid before that time.
  await api.cancelPlan();
  await server.restart();
  const root = server.connect();
  const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
  // The transfer arrived during the restart. It replaces the granted Pro with Starter and extends
  // the paid time, but doesn't switch the renewal back on.
  expect(await again.getBillingStatus()).toMatchObject({ plan: "starter", renewal: { state: "cancelling" } });
});
