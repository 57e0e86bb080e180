import { useCallback, useState } from "react";
import type { CheckoutResult, PaymentProof, Purchase, StartedCheckout } from "../../../server-api/index.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import "./checkout.css";

type Payment = { razorpay_payment_id?: string; razorpay_signature?: string; razorpay_order_id?: string };
type ProviderWindow = {
  on(event: "payment.failed", listener: (failure: { error?: { description?: string } }) => void): void;
  open(): void;
};
/** What the payment provider's script leaves on the page. */
export type ProviderWindowClass = new (options: Record<string, unknown>) => ProviderWindow;
declare global {
  interface Window {
    Razorpay?: ProviderWindowClass;
  }
}

/** The built-in server plays the provider too. */
const checkoutScriptUrl =
  import.meta.env?.VITE_FLAVOR === "test" ? "/gatekeeper/checkout.js" : "https://checkout.razorpay.com/v1/checkout.js";
const CHECKOUT_LOAD_TIMEOUT_MS = 15_000;
const CHECKOUT_OPEN_TIMEOUT_MS = 20_000;
const CHECKOUT_POLL_MS = 1_000;
const PROVIDER_ELEMENTS = ".razorpay-container, .razorpay-checkout-frame";

let loading: Promise<ProviderWindowClass> | null = null;
/** Loads the provider's script once; after a failure the next call tries again. */
function loadRazorpayCheckout(): Promise<ProviderWindowClass> {
  if (window.Razorpay) return Promise.resolve(window.Razorpay);
  loading ??= new Promise<ProviderWindowClass>((resolve, reject) => {
    const script = Object.assign(document.createElement("script"), { async: true, src: checkoutScriptUrl });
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

type InWindow = {
  Provider: ProviderWindowClass;
  started: StartedCheckout;
  confirm: (proof: PaymentProof) => PromiseLike<CheckoutResult>;
  /** Whether the provider's window is on the page. */
  isShown: () => boolean;
};
/** Opens the provider's window, and says how the purchase ended. */
export function payInWindow({ Provider, started, confirm, isShown }: InWindow): Promise<CheckoutResult> {
  const { keyId, orderId, amountPaise, prefillEmail, currency = "INR", name = "Velmo", description = "" } = started;
  return new Promise((resolve) => {
    const begun = Date.now();
    let failure: string | null = null;
    let seen = false;
    let paid = false;
    const settle = (result: CheckoutResult) => {
      clearInterval(watch);
      resolve(result);
    };
    // Once it is paid, only the server says what came of it.
    const dismiss = () => !paid && settle(failure ? { state: "failed", message: failure } : { state: "cancelled" });
    const watch = setInterval(() => {
      if (isShown()) seen = true;
      else if (seen) dismiss();
      else if (!paid && Date.now() - begun > CHECKOUT_OPEN_TIMEOUT_MS)
        settle({ state: "failed", message: "Razorpay checkout did not open. Please try again." });
    }, CHECKOUT_POLL_MS);

    async function finish(payment: Payment) {
      paid = true;
      const { razorpay_payment_id = "", razorpay_signature = "", razorpay_order_id } = payment;
      const order = razorpay_order_id ? { razorpayOrderId: razorpay_order_id } : {};
      try {
        settle(await confirm({ razorpayPaymentId: razorpay_payment_id, razorpaySignature: razorpay_signature, ...order }));
      } catch (error) {
        // The money was taken, so this is no failure, and nobody may be told to try again.
        const received = "Payment received. Your account updates in a few minutes.";
        settle({ state: "processing", message: isConnectionError(error) ? received : errorMessageOr(error, received) });
      }
    }
    try {
      const provider = new Provider({
        key: keyId,
        ...(orderId && { order_id: orderId }),
        ...(amountPaise !== undefined && { amount: amountPaise }),
        currency,
        name,
        description,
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

/** A dialog of the studio that lies beneath would otherwise take the focus back, and a click for one beside itself. */
function leaveToProvider(): () => void {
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

function redirectToCheckout({ url }: StartedCheckout): CheckoutResult {
  if (!url) return { state: "failed", message: "Domain checkout could not open. Try again in a moment." };
  window.location.assign(url);
  return { state: "processing", message: "Opening the payment page…" };
}

async function purchaseOf(api: AccountStub, purchase: Purchase): Promise<CheckoutResult> {
  const started = await api.startCheckout(purchase);
  if (started.note && !window.confirm(`${started.note}\n\nContinue?`)) return { state: "cancelled" };
  const Provider = started.mode === "redirect" || !started.keyId ? null : await loadRazorpayCheckout().catch(() => null);
  if (!Provider) return redirectToCheckout(started);
  const focused = document.activeElement;
  const end = leaveToProvider();
  try {
    return await payInWindow({
      Provider,
      started,
      confirm: (proof) => api.confirmCheckout(proof),
      isShown: () => document.querySelector(PROVIDER_ELEMENTS) !== null,
    });
  } finally {
    end();
    if (focused instanceof HTMLElement) focused.focus();
  }
}

/**
 * The one way to buy something. `busy` is the key of the purchase that is going on, for the button that started it; `buy` never
 * rejects.
 */
export function useCheckout(api: AccountStub | null) {
  const [busy, setBusy] = useState<string | null>(null);
  const buy = useCallback(
    async (key: string, purchase: Purchase): Promise<CheckoutResult> => {
      if (!api) return { state: "failed", message: "Sign in to buy." };
      setBusy(key);
      try {
        return await purchaseOf(api, purchase);
      } catch (error) {
        return { state: "failed", message: errorMessageOr(error, "Could not start checkout") };
      } finally {
        setBusy(null);
      }
    },
    [api],
  );
  return { busy, buy };
}
