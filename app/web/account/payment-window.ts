import type { CheckoutResult, PaymentProof, StartedCheckout } from "../../../server-api/index.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import "./payment-window.css";

type Payment = {
  razorpay_payment_id?: string;
  razorpay_signature?: string;
  razorpay_order_id?: string;
  razorpay_subscription_id?: string;
};
type ProviderWindow = {
  on(event: "payment.failed", listener: (failure: { error?: { description?: string } }) => void): void;
  open(): void;
};
/** Global class of the payment provider's script. */
type ProviderWindowClass = new (options: Record<string, unknown>) => ProviderWindow;
declare global {
  interface Window {
    Razorpay?: ProviderWindowClass;
  }
}

const CHECKOUT_LOAD_TIMEOUT_MS = 15_000;
const CHECKOUT_OPEN_TIMEOUT_MS = 20_000;
const CHECKOUT_POLL_MS = 1_000;
/** Timeout in ms for retrying a payment status request after a lost connection. */
const CONFIRM_TIMEOUT_MS = 60_000;
const PROVIDER_ELEMENTS = ".razorpay-container, .razorpay-checkout-frame";

/** The URL is in a `<meta>` tag of the page, which the content security policy uses, too. */
const checkoutScriptUrl = () => document.querySelector<HTMLMetaElement>('meta[name="checkout-script"]')?.content ?? "";

let loading: Promise<ProviderWindowClass> | null = null;
/** Loads the provider's script once. After a failure, the next call retries. */
export function loadRazorpayCheckout(): Promise<ProviderWindowClass> {
  if (window.Razorpay) return Promise.resolve(window.Razorpay);
  loading ??= new Promise<ProviderWindowClass>((resolve, reject) => {
    const script = Object.assign(document.createElement("script"), { async: true, src: checkoutScriptUrl() });
    const fail = (message: string) => {
      clearTimeout(timer);
      loading = null;
      script.remove();
      reject(new Error(message));
    };
    const timer = setTimeout(() => fail("Razorpay checkout took too long to load."), CHECKOUT_LOAD_TIMEOUT_MS);
    script.onerror = () => fail("Razorpay checkout could not be loaded.");
    script.onload = () => {
      if (!window.Razorpay) return fail("Razorpay checkout did not load.");
      clearTimeout(timer);
      resolve(window.Razorpay);
    };
    document.head.append(script);
  });
  return loading;
}

/** Requests the result of a payment and retries after lost connections. Returns null after the timeout or another error. */
export async function retryUntilAnswered(ask: () => PromiseLike<CheckoutResult>): Promise<CheckoutResult | null> {
  const patience = Date.now() + CONFIRM_TIMEOUT_MS;
  for (;;) {
    try {
      return await ask();
    } catch (error) {
      console.warn("Failed to load the payment result:", error);
      if (!isConnectionError(error) || Date.now() > patience) return null;
      await new Promise((again) => setTimeout(again, 1_000));
    }
  }
}

type InWindow = {
  Provider: ProviderWindowClass;
  started: StartedCheckout;
  /** Called again after each lost connection. */
  confirm: (proof: PaymentProof) => PromiseLike<CheckoutResult>;
  /** Returns whether the provider's window is on the page. */
  isShown: () => boolean;
  /** Called if the person pays after the purchase was reported as ended. */
  onLate: (result: CheckoutResult) => void;
};
/** Opens the provider's window and resolves with the result of the purchase. */
export function payInWindow({ Provider, started, confirm, isShown, onLate }: InWindow): Promise<CheckoutResult> {
  const { keyId, orderId, subscriptionId, amountPaise, prefillEmail, currency = "INR", name = "Velmo" } = started;
  return new Promise((resolve) => {
    const begun = Date.now();
    let failure: string | null = null;
    let seen = false;
    let paid = false;
    let settled = false;
    const settle = (result: CheckoutResult) => {
      clearInterval(watch);
      if (settled) return onLate(result);
      settled = true;
      resolve(result);
    };
    // After the payment, closing the window doesn't cancel the purchase: the server decides the result.
    const dismiss = () => {
      if (!paid && !settled) settle(failure ? { state: "failed", message: failure } : { state: "cancelled" });
    };
    const watch = setInterval(() => {
      if (isShown()) seen = true;
      else if (seen) dismiss();
      else if (!paid && Date.now() - begun > CHECKOUT_OPEN_TIMEOUT_MS)
        settle({ state: "failed", message: "Razorpay checkout did not open. Please try again." });
    }, CHECKOUT_POLL_MS);

    async function finish(payment: Payment) {
      paid = true;
      const { razorpay_payment_id = "", razorpay_signature = "", razorpay_order_id, razorpay_subscription_id } = payment;
      const proof: PaymentProof = {
        razorpayPaymentId: razorpay_payment_id,
        razorpaySignature: razorpay_signature,
        ...(razorpay_order_id && { razorpayOrderId: razorpay_order_id }),
        ...(razorpay_subscription_id && { razorpaySubscriptionId: razorpay_subscription_id }),
      };
      // The payment was made. Without an answer from the server, don't report a failure, or the person might pay twice.
      const received = { state: "processing", message: "Payment received. Your account updates in a few minutes." } as const;
      settle((await retryUntilAnswered(() => confirm(proof))) ?? received);
    }
    try {
      const provider = new Provider({
        key: keyId,
        ...(orderId && { order_id: orderId }),
        ...(subscriptionId && { subscription_id: subscriptionId }),
        ...(amountPaise !== undefined && { amount: amountPaise }),
        currency,
        name,
        description: started.description ?? "",
        ...(prefillEmail && { prefill: { email: prefillEmail } }),
        retry: { enabled: true },
        modal: { confirm_close: true, ondismiss: dismiss },
        handler: (payment: Payment) => void finish(payment),
      });
      provider.on("payment.failed", ({ error }) => {
        failure = error?.description || "That payment did not go through.";
      });
      provider.open();
    } catch (error) {
      settle({ state: "failed", message: errorMessageOr(error, "Could not start checkout") });
    }
  });
}

export const isCheckoutOpen = () => document.querySelector(PROVIDER_ELEMENTS) !== null;

/**
 * Lets the provider's window have the focus and clicks. An open dialog of the studio would otherwise take back the focus and treat clicks
 * as outside clicks. Returns a function that restores the normal behaviour.
 */
export function allowProviderInput(): () => void {
  const events = ["focusin", "focusout", "pointerdown"] as const;
  const isProviders = (place: EventTarget | null) => place instanceof Element && place.closest(PROVIDER_ELEMENTS) !== null;
  const keep = (event: Event) => {
    const next = event instanceof FocusEvent && event.type === "focusout" ? event.relatedTarget : event.target;
    if (isProviders(next)) event.stopPropagation();
  };
  for (const event of events) window.addEventListener(event, keep, true);
  return () => {
    for (const event of events) window.removeEventListener(event, keep, true);
  };
}
