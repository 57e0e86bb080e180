import { createHmac, randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { formatRupees } from "../app/common/amounts.ts";
import { readBody } from "../app/common/loopback-server.ts";
import type { CheckoutResult, PaymentProof, StartedCheckout } from "../server-api/index.ts";
import { escapeHtml, linkBack, refererUrl, sendPage } from "./pages.ts";
import { PublicError } from "./public-error.ts";
import CHECKOUT_WINDOW from "./sites/checkout-window.js?raw";
import type { Store } from "./store.ts";

export type Goods = {
  amountPaise: number;
  /** What the person pays for, in a few words. */
  description: string;
  /** Names the function that applies the purchase, see `sell`. */
  kind: string;
  /** What that function needs to know, as JSON: paid orders are stored until they are delivered. */
  data: object;
  /** A sentence that the person accepts before paying. */
  note?: string;
  /** Renews each month. */
  recurring?: boolean;
  /** Plan id, if the order is a plan. An account has one plan. */
  plan?: string;
  /** Time at which the price expires. The order can't be paid after it. */
  until?: number;
};
/** A paid order. If `newer` is given, that order replaces this one: refund it. */
export type PaidOrder = { id: string; accountId: string; recurring: boolean; paidAt: number; newer?: Goods };
type Deliver = (data: never, order: PaidOrder) => CheckoutResult;
type Order = Goods & {
  accountId: string;
  expires: number;
  /** URL of the studio page that the person came from. */
  back?: string;
  paid?: { paymentId: string; at: number; result: CheckoutResult };
  /** The studio has received the payment result. */
  heard?: boolean;
  /** Timer of a slow payment, such as a bank transfer, until it arrives. */
  arriving?: NodeJS.Timeout;
};

const LIFETIME = 30 * 60_000;
const TRANSFER_TAKES = 10_000;
const ON_ITS_WAY: CheckoutResult = {
  state: "processing",
  message: "Payment received. Your account updates in a few minutes.",
};
const STILL_WAITING = "Your last payment is still on its way.";
const WENT_THROUGH = "Your last payment for this went through.";
const ON_TOP = "What you buy now is paid on top of it.";
const ONE_PLAN = "You get the plan that you order last, and the other payment is refunded.";
const PAID_TITLES: Partial<Record<CheckoutResult["state"], string>> = { applied: "Paid", processing: "On its way" };
const FRAMED_BY = ["velmo://app", "http://velmo-app.localhost", "'self'"];

/** Whether the newer order replaces the older one: an account has one plan. Only one-time purchases of the same plan add up. */
const replacesOrder = (newer: Goods, older: Goods) =>
  newer.plan !== undefined && older.plan !== undefined && (newer.plan !== older.plan || newer.recurring === true);

/** The simulated payment provider. It has the provider's checkout window and payment page, and takes no money. */
export function createPaymentProvider({ store, ownUrl }: { store: Store; ownUrl: string }) {
  // Paid orders stay until no payment of their account is pending: a pending one may be replaced by a newer order.
  store.define(`create table if not exists paid_orders (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    goods text not null,
    payment_id text not null,
    paid_at integer not null,
    result text
  )`);
  const deliveries = new Map<string, Deliver>();
  const secret = randomBytes(32);
  const orders = new Map<string, Order>();
  const signatureOf = (orderId: string, paymentId: string) =>
    createHmac("sha256", secret).update(`${orderId}|${paymentId}`).digest("hex");

  function find(orderId: string): Order | undefined {
    for (const [old, { expires }] of orders) if (expires <= Date.now()) orders.delete(old);
    return orders.get(orderId);
  }
  const ordersOf = (accountId: string) => [...orders.values()].filter((order) => order.accountId === accountId);
  function completePayment(id: string, order: Order) {
    clearTimeout(order.arriving);
    delete order.arriving;
    const { accountId, recurring = false } = order;
    const all = ordersOf(accountId);
    const newer = all
      .slice(all.indexOf(order) + 1)
      .findLast((other) => other.paid && other.paid.result.state !== "failed" && replacesOrder(other, order));
    order.paid!.result = store.together(() => {
      const paid = { id, accountId, recurring, paidAt: order.paid!.at, ...(newer && { newer }) };
      const result = deliveries.get(order.kind)!(order.data as never, paid);
      store.run("update paid_orders set result = ? where id = ?", JSON.stringify(result), id);
      const isPending = "select 1 from paid_orders where account_id = ?1 and result is null";
      store.run(`delete from paid_orders where account_id = ?1 and not exists (${isPending})`, accountId);
      return result;
    });
  }
  /** Like `completePayment`, but logs errors. The next start delivers the order then. */
  function tryToComplete(id: string, order: Order) {
    try {
      completePayment(id, order);
    } catch (error) {
      console.error("a paid order could not be delivered:", error);
    }
  }
  function pay(orderId: string, order: Order, byTransfer: boolean) {
    if (!order.paid) {
      const paymentId = randomBytes(12).toString("hex");
      const paidAt = Date.now();
      const { amountPaise, description, kind, data, recurring, plan, accountId } = order;
      const goods: Goods = { amountPaise, description, kind, data, recurring, plan };
      store.insert("paid_orders", {
        id: orderId,
        account_id: accountId,
        goods: JSON.stringify(goods),
        payment_id: paymentId,
        paid_at: paidAt,
      });
      order.paid = { paymentId, at: paidAt, result: ON_ITS_WAY };
      order.expires = Date.now() + LIFETIME;
      if (byTransfer) order.arriving = setTimeout(tryToComplete, TRANSFER_TAKES, orderId, order);
      else completePayment(orderId, order);
    }
    const { paymentId, result } = order.paid;
    const proof = {
      razorpay_payment_id: paymentId,
      razorpay_signature: signatureOf(orderId, paymentId),
      [order.recurring ? "razorpay_subscription_id" : "razorpay_order_id"]: orderId,
    };
    return { proof, result };
  }

  /** Whether the account has a payment that hasn't arrived yet. */
  const isAwaited = (accountId: string) => ordersOf(accountId).some(({ arriving }) => arriving);

  /** Sentences about earlier payments, shown before the person makes another one. */
  function earlierPayments(accountId: string, goods: Goods): string[] {
    const earlier = ordersOf(accountId);
    const awaited = earlier.filter(({ arriving }) => arriving);
    if (awaited.some((order) => replacesOrder(goods, order))) return [STILL_WAITING, ONE_PLAN];
    // A recurring payment may still be refunded, for example if the team has these seats by then. So this doesn't say that both add up.
    if (awaited.length) return goods.recurring ? [STILL_WAITING] : [STILL_WAITING, ON_TOP];
    const unheard = earlier.filter(
      ({ heard, paid, description }) => !heard && paid?.result.state === "applied" && description === goods.description,
    );
    for (const order of unheard) order.heard = true;
    return unheard.length ? [WENT_THROUGH, ON_TOP] : [];
  }

  return {
    isAwaited,
    /**
     * Registers the function that applies purchases of this kind. It is called once per order, possibly long after the payment and a restart
     * of the server.
     */
    sell: <Data extends object>(kind: string, deliver: (data: Data, order: PaidOrder) => CheckoutResult) =>
      void deliveries.set(kind, deliver as Deliver),
    /** Delivers the paid orders that a killed server left behind. Call this after all kinds of purchases are registered. */
    resume() {
      type Row = { id: string; account_id: string; goods: string; payment_id: string; paid_at: number; result: string | null };
      const rows = store.all<Row>("select * from paid_orders order by rowid");
      for (const row of rows) {
        const result = row.result ? JSON.parse(row.result) : ON_ITS_WAY;
        const paid = { paymentId: row.payment_id, at: row.paid_at, result };
        orders.set(row.id, { ...JSON.parse(row.goods), accountId: row.account_id, expires: Date.now() + LIFETIME, paid });
      }
      for (const { id, result } of rows) if (!result) tryToComplete(id, orders.get(id)!);
    },
    /**
     * Creates an order. Deletes the account's earlier unpaid order, so a payment page that is still open can't be paid too. Warns about
     * payments that are pending or whose result the studio never received.
     */
    start(accountId: string, email: string | null, goods: Goods): StartedCheckout & { url: string } {
      for (const [old, order] of orders)
        if (order.expires <= Date.now() || (order.accountId === accountId && !order.paid)) orders.delete(old);
      const note = [...earlierPayments(accountId, goods), goods.note].filter(Boolean).join(" ");
      const orderId = randomBytes(24).toString("base64url");
      const expires = Math.min(Date.now() + LIFETIME, goods.until ?? Number.POSITIVE_INFINITY);
      orders.set(orderId, { ...goods, accountId, expires });
      const { amountPaise, description, recurring } = goods;
      return {
        ...(note && { note }),
        keyId: "built-in",
        ...(recurring ? { subscriptionId: orderId } : { orderId }),
        amountPaise,
        currency: "INR",
        description,
        ...(email && { prefillEmail: email }),
        url: `${ownUrl}/gatekeeper/checkout/${orderId}`,
      };
    },
    /** Returns a payment's result, if the proof's signature is valid. */
    confirm(accountId: string, proof: Partial<PaymentProof> | undefined): CheckoutResult {
      const orderId = String(proof?.razorpayOrderId ?? proof?.razorpaySubscriptionId);
      const order = find(orderId);
      const isProven =
        order?.paid &&
        order.accountId === accountId &&
        proof?.razorpayPaymentId === order.paid.paymentId &&
        proof.razorpaySignature === signatureOf(orderId, order.paid.paymentId);
      if (!isProven) throw new PublicError("This payment isn’t known here.");
      order.heard = true;
      return order.paid!.result;
    },
    /** Cancels an order. If it was paid, returns the result instead, also when the checkout window never received it. */
    end(accountId: string, orderId: unknown): CheckoutResult {
      const order = find(String(orderId));
      if (order?.accountId !== accountId) return { state: "cancelled" };
      if (order.paid) {
        order.heard = true;
        return order.paid.result;
      }
      orders.delete(String(orderId));
      return { state: "cancelled" };
    },
    /** Cancels the account's orders. Pending payments need no refund: the simulated provider takes no money. */
    forget(accountId: string) {
      for (const [orderId, order] of orders) {
        if (order.accountId !== accountId) continue;
        clearTimeout(order.arriving);
        orders.delete(orderId);
      }
    },
    /** Completes pending payments before the server stops, so no payment is lost. */
    close() {
      for (const [id, order] of orders) if (order.arriving) tryToComplete(id, order);
    },

    /** Sends the script that opens the provider's checkout window in the studio. */
    sendWindow(response: ServerResponse) {
      const script = CHECKOUT_WINDOW.replace('"CHECKOUT_PAGES"', () => JSON.stringify(`${ownUrl}/gatekeeper/checkout/`));
      response
        .writeHead(200, { "content-type": "text/javascript; charset=utf-8", "x-content-type-options": "nosniff" })
        .end(script);
    },
    /** Serves the payment page of an order, in the checkout window or in a tab of its own. */
    async answer(request: IncomingMessage, response: ServerResponse, orderId: string) {
      const form = request.method === "POST" ? await readBody(request, 10_000) : null;
      const choice = new URLSearchParams(form?.toString("utf8")).get("choice");
      // Look the order up after the body has arrived: the order may be closed meanwhile, and must not be paid then.
      const order = find(orderId);
      /** Shows the final page. In the checkout window it posts the result to the studio; in a tab it shows the sentence and a link back. */
      const finish = (title: string, sentence: string, event: object) =>
        sendPage(response, {
          title,
          body: `<p>${escapeHtml(sentence)}</p>${linkBack(order?.back)}`,
          // "*" is safe: only the studio can frame this page, and the proof is valid only for the account that ordered.
          script: `if (parent !== self) parent.postMessage(${JSON.stringify(event)}, "*");`,
          framedBy: FRAMED_BY,
        });
      if (!order) {
        const problem = "Nothing was paid, because this order was closed. Start it again.";
        return finish("Nothing to pay", "This order is closed. Start it again in Velmo.", { event: "closed", problem });
      }
      order.back = refererUrl(request, ownUrl) ?? order.back;

      if (choice === "cancel" && !order.paid) {
        orders.delete(orderId);
        return finish("Nothing was paid", "You can close this page and go back to Velmo.", { event: "closed" });
      }
      if (choice === "pay" || choice === "transfer") {
        const { proof, result } = pay(orderId, order, choice === "transfer");
        const sentence = `${result.message ?? ""} You can close this page and go back to Velmo.`;
        return finish(PAID_TITLES[result.state] ?? "Refunded", sentence, { event: "paid", proof });
      }
      if (order.paid) return finish("Already paid", "You can close this page and go back to Velmo.", { event: "closed" });
      const problem = choice === "decline" ? "The bank declined this payment." : "";
      sendPage(response, {
        title: `Pay ${formatRupees(order.amountPaise)}`,
        body: `<p><strong>${escapeHtml(order.description)}</strong></p>
          <p>The payment provider is played by this computer, for trying out Velmo: no money moves.</p>
          ${problem && `<p role="alert">${problem}</p>`}
          <form method="post"><button name="choice" value="pay">Pay</button>
          <button name="choice" value="transfer" class="quiet">Pay by bank transfer, which takes ${TRANSFER_TAKES / 1_000} seconds</button>
          <button name="choice" value="decline" class="quiet">Try a card that is declined</button>
          <button name="choice" value="cancel" class="quiet">Cancel</button></form>`,
        script: `if (parent !== self) {
          // Together with the frame's own load event: the person may click before the page has loaded.
          addEventListener("load", () => parent.postMessage(${JSON.stringify({ event: "open", problem })}, "*"));
          addEventListener("keydown", ({ key }) => key === "Escape" && parent.postMessage({ event: "closed" }, "*"));
        }`,
        framedBy: FRAMED_BY,
      });
    },
  };
}
