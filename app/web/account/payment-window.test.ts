/*
 * Runs `payInWindow` against a scripted provider window under fake timers and compares the outcome
 * with a table. Each row gives an action that `pay` performs in the window and, optionally, a
 * `confirm` that plays the server. `pay` then moves the clock past the timeouts for opening and
 * confirming and collects the result along with late ones. A late or repeated report therefore
 * changes the compared value and fails the row.
 */
import { expect, test, vi } from "vitest";
import type { CheckoutResult } from "../../../server-api/index.ts";
import { payInWindow } from "./payment-window.ts";

type Options = { handler: (payment: object) => void; modal: { ondismiss: () => void } };
type Provider = Options & { fail: (failure: object) => void; show: (shown: boolean) => void };

/** Simulates actions in the provider's window and returns the result of the purchase. */
async function pay(act: (provider: Provider) => void, confirm = async (): Promise<CheckoutResult> => ({ state: "applied" })) {
  // Must come before `payInWindow`, which reads `Date.now()` and starts its polling interval at
  // once.
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const onLate = vi.fn();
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
      // The delay lets `payInWindow` finish its setup first. `fail` is read when the timer fires,
      // so it is the listener registered through `on`.
      setTimeout(() => act({ ...this.options, fail: this.fail, show }), 10);
    }
  }
  const started = { keyId: "key", subscriptionId: "monthly" };
  const result = payInWindow({ Provider: Window as never, started, confirm, isShown: () => shown, onLate });
  // The async variant also runs promise callbacks between timers. The retry loop needs this,
  // because it sets its next timer only after `confirm` has rejected.
  await vi.advanceTimersByTimeAsync(90_000);
  vi.useRealTimers();
  const told = [await result, ...onLate.mock.calls.flat()];
  // A single result is returned bare, several as an array with the resolved one first.
  return told.length === 1 ? told[0] : told;
}
/** Rejects `count` times with a lost connection, then resolves. */
const afterLosses = (count: number) => async (): Promise<CheckoutResult> => {
  // `count` is shared by all calls of one returned function. The message has to count as a
  // connection error, otherwise the first rejection would end the retries.
  if (count-- > 0) throw new Error("Attempted to use RPC stub after it has been disposed.");
  return { state: "applied" };
};
const PROBLEM = { error: { description: "The bank said no." } };

const RECEIVED = "Payment received. Your account updates in a few minutes.";
const NOT_OPENED: CheckoutResult = { state: "failed", message: "Razorpay checkout did not open. Please try again." };

// With polls each second, the opening timeout fires at 21 s, the first poll beyond 20 s, so
// actions delayed by 30 s come late. Nine losses take about 9 s of the 60 s allowed for
// confirming.
test.each<[string, Parameters<typeof pay>, CheckoutResult | CheckoutResult[]]>([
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
        // Marks the purchase as paid before its first await, so the dismissal on the next line is
        // ignored.
        handler({});
        modal.ondismiss();
      },
    ],
    { state: "applied" },
  ],
  [
    "removed without an event",
    [
      ({ show }) => {
        show(true);
        // The polls at 1, 2 and 3 s see the window, and the one at 4 s finds it gone and cancels.
        setTimeout(() => show(false), 3_000);
      },
    ],
    { state: "cancelled" },
  ],
  ["never opened", [() => {}], NOT_OPENED],
  ["opened after the timeout, and paid", [({ handler }) => setTimeout(handler, 30_000, {})], [NOT_OPENED, { state: "applied" }]],
  ["opened after the timeout, and closed", [({ modal }) => setTimeout(modal.ondismiss, 30_000)], NOT_OPENED],
  [
    "paid, but the server returns an error",
    [({ handler }) => handler({}), () => Promise.reject(new Error("Ask again later."))],
    { state: "processing", message: RECEIVED },
  ],
  ["paid while the connection is lost", [({ handler }) => handler({}), afterLosses(9)], { state: "applied" }],
  [
    "paid before the connection is lost permanently",
    [({ handler }) => handler({}), afterLosses(Number.POSITIVE_INFINITY)],
    { state: "processing", message: RECEIVED },
  ],
])("a payment window that is %s", async (_what, given, result) => expect(await pay(...given)).toEqual(result));
