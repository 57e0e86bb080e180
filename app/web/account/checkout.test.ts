/*
 * Checks how `payInWindow` turns the events of a payment window into one purchase result. A fake
 * provider class stands in for the payment script, and fake timers let the waiting pass at once.
 * Each table row gives what the person does, optionally what the server answers, and the expected
 * result.
 */
import { expect, test, vi } from "vitest";
import type { CheckoutResult } from "../../../server-api/index.ts";
import { payInWindow } from "./checkout.ts";

type Options = { handler: (payment: object) => void; modal: { ondismiss: () => void } };
type Provider = Options & { fail: (failure: object) => void; show: (shown: boolean) => void };

/** Lets the person do something in the provider's window, and gives how the purchase ended. */
async function pay(act: (provider: Provider) => void, confirm = async (): Promise<CheckoutResult> => ({ state: "applied" })) {
  // Must come before `payInWindow`, so that the timers it starts are fake ones too.
  vi.useFakeTimers();
  let shown = false;
  class Window {
    fail: (failure: object) => void = () => {};
    options: Options;
    constructor(options: Options) {
      this.options = options;
    }
    on(_event: string, listener: (failure: object) => void) {
      this.fail = listener;
    }
    open() {
      const show = (now: boolean) => (shown = now);
      // The delay lets the caller finish its setup first. `this.fail` is read when the timer
      // fires, so a listener added after `open` still counts if it comes within 10 ms.
      setTimeout(() => act({ ...this.options, fail: this.fail, show }), 10);
    }
  }
  const result = payInWindow({ Provider: Window as never, started: { keyId: "key" }, confirm, isShown: () => shown });
  // The async variant also lets promise callbacks run between timers, which the rejected
  // confirmations below need.
  await vi.advanceTimersByTimeAsync(25_000);
  vi.useRealTimers();
  return result;
}
const PROBLEM = { error: { description: "The bank said no." } };

test.each<[string, Parameters<typeof pay>, CheckoutResult]>([
  ["closed", [({ modal }) => modal.ondismiss()], { state: "cancelled" }],
  [
    "closed after a failed payment",
    [
      ({ fail, modal }) => {
        fail(PROBLEM);
        modal.ondismiss();
      },
    ],
    { state: "failed", message: "The bank said no." },
  ],
  [
    "paid after a failed payment",
    [
      ({ fail, handler, modal }) => {
        fail(PROBLEM);
        // A payment that succeeds on a second try outweighs both the earlier failure and the
        // closing that follows.
        handler({});
        modal.ondismiss();
      },
    ],
    { state: "applied" },
  ],
  [
    "gone without a word",
    [
      ({ show }) => {
        // The window shows at 10 ms and is gone at 3,010 ms, with neither `handler` nor
        // `ondismiss` called.
        show(true);
        setTimeout(() => show(false), 3_000);
      },
    ],
    { state: "cancelled" },
  ],
  ["never there", [() => {}], { state: "failed", message: "Razorpay checkout did not open. Please try again." }],
  [
    "paid, and the server can't say what came of it",
    [({ handler }) => handler({}), () => Promise.reject(new Error("Ask again later."))],
    { state: "processing", message: "Ask again later." },
  ],
  [
    "paid while the connection is lost",
    [({ handler }) => handler({}), () => Promise.reject(new Error("RPC session was shut down"))],
    { state: "processing", message: "Payment received. Your account updates in a few minutes." },
  ],
])("a payment window that is %s", async (_what, given, result) => expect(await pay(...given)).toEqual(result));
