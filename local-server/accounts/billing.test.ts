import { expect, test } from "vitest";
import type { StartedCheckout } from "../../server-api/index.ts";
import { startModel } from "../../tests/model-server.ts";
import { serve } from "../testing.ts";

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

/** Presses a button of the provider's page, and gives the proof that the page hands to the studio. */
async function pay({ url }: Pick<StartedCheckout, "url">, choice = "pay") {
  const page = await (await fetch(url!, { method: "POST", body: new URLSearchParams({ choice }) })).text();
  const { proof } = JSON.parse(/postMessage\((\{.*?\}\})/.exec(page)![1]!);
  const { razorpay_payment_id, razorpay_signature, razorpay_order_id, razorpay_subscription_id } = proof;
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

test("models are paid with the day's tokens, then with bought ones, and refuse whoever has none", async () => {
  const model = await startModel();
  const server = await serve(SETTINGS);
  const { api, token } = await server.signUp();
  const ask = async (stream: boolean) => {
    model.say({ text: 'It says "total_tokens": 9999.' });
    const body = JSON.stringify({ model: "velmo/pro", stream, messages: [{ role: "user", content: "Hi ".repeat(200) }] });
    const headers = { authorization: `Bearer ${token}` };
    const answer = await fetch(`${server.url}/api/code/v1/chat/completions`, { method: "POST", headers, body });
    return [answer.status, await answer.text()];
  };
  // Each answer takes 120. Two questions at once can't both have the day's last 100.
  const [first, second] = await Promise.all([ask(true), ask(true)]);
  expect([first![0], second![0]].sort()).toEqual([200, 402]);
  expect(await api.getCloudflareUsage()).toMatchObject({
    windowKind: "daily",
    burstUsed: 120,
    monthlyUsed: 120,
    topupRemaining: 0,
  });
  expect(await ask(true)).toEqual([402, expect.stringContaining("today’s AI tokens")]);

  await pay(await api.createTopUpSession());
  expect((await ask(false))[0]).toBe(200);
  expect(await api.getBillingStatus()).toMatchObject({ plan: "free", topupCredits: 180, creditsRemaining: 80 + 180 });
  server.set({ ...SETTINGS, hostedAiLimitsEnabled: false });
  expect(await api.getCloudflareUsage()).toMatchObject({ unlimited: true });
});

test("a plan is paid once, renews until it is cancelled, and is replaced by another one", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const starter = { kind: "plan", plan: "starter" } as const;
  await expect(api.startCheckout({ kind: "plan", plan: "free" })).rejects.toThrow("doesn’t sell");

  // Two windows, and a hurried person.
  const [first, second] = [await api.startCheckout(starter), await api.startCheckout(starter)];
  const { proof } = await pay(first);
  expect(proof.razorpaySubscriptionId).toBe(first.subscriptionId);
  expect((await pay(second)).page).toContain("refunded");
  const status = { plan: "starter", monthlyCreditGrant: 5_000, renewal: { kind: "subscription", state: "renewing" } };
  expect(await api.confirmCheckout(proof)).toMatchObject({ state: "applied", status });
  await expect(api.startCheckout(starter)).rejects.toThrow("have Starter already");

  expect(await api.cancelPlan()).toMatchObject({
    state: "cancelled",
    status: { plan: "starter", renewal: { state: "cancelling" } },
  });
  expect(await api.cancelPlan()).toMatchObject({ state: "unchanged" });
  const more = await api.startCheckout({ kind: "plan", plan: "pro" });
  expect(more.note).toContain("replaces Starter today");

  // A transfer is on its way, and here at the latest when the server ends.
  expect(await api.confirmCheckout((await pay(more, "transfer")).proof)).toMatchObject({
    state: "processing",
    status: { plan: "starter", pendingCheckout: true },
  });
  await server.restart();
  const root = server.connect();
  const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
  expect(await again.getBillingStatus()).toMatchObject({ plan: "pro", pendingCheckout: false, renewal: { state: "renewing" } });
});

test("a closed payment window either was paid in or never will be", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const other = await server.signUp("Bob");
  const [paid, unpaid] = [await api.startCheckout({ kind: "topup" }), await api.startCheckout({ kind: "topup" })];
  await pay(paid);
  expect(await other.api.endCheckout(unpaid.orderId!)).toMatchObject({ state: "cancelled" });
  expect(await api.endCheckout(paid.orderId!)).toMatchObject({ state: "applied", status: { topupCredits: 300 } });
  const waiting = await api.startCheckout({ kind: "topup" });
  expect(await api.endCheckout(waiting.orderId!)).toMatchObject({ state: "cancelled" });
  const late = await fetch(waiting.url!, { method: "POST", body: new URLSearchParams({ choice: "pay" }) });
  expect(await late.text()).toContain("This order is closed.");
  await pay(unpaid);
  expect(await api.getBillingStatus()).toMatchObject({ topupCredits: 600 });
});

test("whoever cancels pays no more, whatever is on its way or was given to them", async () => {
  const server = await serve(SETTINGS);
  const { api } = await server.signUp();
  const admin = await (await server.signUp("testadmin")).api.getAdminApi();
  await pay(await api.startCheckout({ kind: "plan", plan: "starter" }));
  await admin!.setUserBillingPlan("ann@example.com", "pro", "ann", { id: (await api.whoami()).id, kind: "grant", endsAt: null });
  const subscription = (state: string) => ({ plan: "starter", renewal: { kind: "subscription", state } });
  expect(await api.getBillingStatus()).toMatchObject({ plan: "pro", beside: subscription("renewing") });
  expect(await api.cancelPlan()).toMatchObject({ state: "cancelled", status: { beside: subscription("cancelling") } });

  const more = await api.startCheckout({ kind: "plan", plan: "starter" });
  await pay(more, "transfer");
  expect((await api.startCheckout({ kind: "topup" })).note).toContain("still on its way");
  await api.cancelPlan();
  await server.restart();
  const root = server.connect();
  const again = await root.authenticate((await root.login("ann", new Uint8Array(Buffer.alloc(32, "secret"))))!);
  expect(await again.getBillingStatus()).toMatchObject({ plan: "starter", renewal: { state: "cancelling" } });
});
