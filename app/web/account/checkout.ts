import { useCallback, useRef, useState } from "react";
import type { CheckoutResult, Purchase, StartedCheckout } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { connection } from "../foundation/session/connection.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { getSessionToken } from "../foundation/session/token-store.ts";
import { addToast, type Toast } from "../ui/index.ts";
import { insist, isPaymentShown, leaveToProvider, loadRazorpayCheckout, payInWindow } from "./payment-window.ts";

type Options = {
  /** Whether the person accepts the server's sentence about what they buy. */
  confirm?: (note: string, purchase: Purchase) => boolean | Promise<boolean>;
  /** The purchase was told to have failed, and was paid after all. */
  onLate?: (result: CheckoutResult) => void;
};

const askInBrowser = (note: string) => window.confirm(`${note}\n\nContinue?`);

/** What came of a payment, as words for the person; one that they gave up has none. */
export function tellPurchase({ state, message }: CheckoutResult, action?: Toast["action"]) {
  if (state === "cancelled" || !message) return;
  const variant = state === "applied" ? "success" : state === "failed" ? "error" : "info";
  addToast({ title: message, variant, ...(action && { action }) });
}

async function redirectToCheckout(api: AccountStub, purchase: Purchase, { url }: StartedCheckout): Promise<CheckoutResult> {
  if (!url && purchase.kind === "domain")
    return { state: "failed", message: "Domain checkout could not open. Try again in a moment." };
  const session = purchase.kind === "plan" ? () => api.createCheckoutSession(purchase.plan) : () => api.createTopUpSession();
  window.location.assign(url ?? (await session()).url);
  return { state: "processing", message: "Opening the payment page…" };
}

async function purchaseOf(api: AccountStub, purchase: Purchase, options: Options): Promise<CheckoutResult> {
  const { confirm = askInBrowser, onLate = (result) => tellPurchase(result) } = options;
  const started = await api.startCheckout(purchase);
  if (started.note && !(await confirm(started.note, purchase))) return { state: "cancelled" };
  const Provider = started.mode === "redirect" || !started.keyId ? null : await loadRazorpayCheckout().catch(() => null);
  if (!Provider) return redirectToCheckout(api, purchase, started);
  const focused = document.activeElement;
  const end = leaveToProvider();
  const token = getSessionToken() ?? "";
  try {
    // The connection on which the purchase began may be gone, and the page that began it as well.
    const account = () => connection.get().stub.authenticate(token);
    const result = await payInWindow({
      Provider,
      started,
      confirm: (proof) => account().confirmCheckout(proof),
      isShown: isPaymentShown,
      onLate,
    });
    if (result.state !== "cancelled" && result.state !== "failed") return result;
    // The window may have been closed while the bank was at work.
    const ended = await insist(() => account().endCheckout(started.orderId ?? started.subscriptionId ?? ""));
    if (!ended) return { state: "failed", message: "Check whether the purchase went through before you try again." };
    return ended.state === "cancelled" ? result : ended;
  } finally {
    end();
    if (focused instanceof HTMLElement) focused.focus();
  }
}

/**
 * The one way to buy something. `busy` is the key of the purchase that is going on, for the button that started it; `buy` never
 * rejects.
 */
export function useCheckout(api: AccountStub | null, options: Options = {}) {
  const [busy, setBusy] = useState<string | null>(null);
  const now = useRef(options);
  now.current = options;
  const buy = useCallback(
    async (key: string, purchase: Purchase): Promise<CheckoutResult> => {
      if (!api) return { state: "failed", message: "Sign in to buy." };
      setBusy(key);
      try {
        return await purchaseOf(api, purchase, now.current);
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
