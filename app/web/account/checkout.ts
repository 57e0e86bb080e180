import { useCallback, useRef, useState } from "react";
import type { CheckoutResult, Purchase, StartedCheckout } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { connection } from "../foundation/session/connection.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { getSessionToken } from "../foundation/session/token-store.ts";
import { addToast, type Toast } from "../ui/index.ts";
import { allowProviderInput, isCheckoutOpen, loadRazorpayCheckout, payInWindow, retryUntilAnswered } from "./payment-window.ts";

type Options = {
  /** Asks the person to accept the server's note about the purchase. */
  confirm?: (note: string, purchase: Purchase) => boolean | Promise<boolean>;
  /** Called if a purchase succeeds after `buy` has reported a failure. */
  onLate?: (result: CheckoutResult) => void;
};

const askInBrowser = (note: string) => window.confirm(`${note}\n\nContinue?`);

/** Shows the result of a purchase as a toast. A cancelled purchase shows none. */
export function notifyPurchase({ state, message }: CheckoutResult, action?: Toast["action"]) {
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
  const { confirm = askInBrowser, onLate = (result) => notifyPurchase(result) } = options;
  const started = await api.startCheckout(purchase);
  if (started.note && !(await confirm(started.note, purchase))) return { state: "cancelled" };
  const Provider = started.mode === "redirect" || !started.keyId ? null : await loadRazorpayCheckout().catch(() => null);
  if (!Provider) return redirectToCheckout(api, purchase, started);
  const focused = document.activeElement;
  const end = allowProviderInput();
  const token = getSessionToken() ?? "";
  try {
    // Authenticate again for each call: the original connection may be lost, and the page that started the purchase may be closed.
    const account = () => connection.get().stub.authenticate(token);
    const result = await payInWindow({
      Provider,
      started,
      confirm: (proof) => account().confirmCheckout(proof),
      isShown: isCheckoutOpen,
      onLate,
    });
    if (result.state !== "cancelled" && result.state !== "failed") return result;
    // The window may have been closed while the bank was processing the payment, so ask the server for the result.
    const ended = await retryUntilAnswered(() => account().endCheckout(started.orderId ?? started.subscriptionId ?? ""));
    if (!ended) return { state: "failed", message: "Check whether the purchase went through before you try again." };
    return ended.state === "cancelled" ? result : ended;
  } finally {
    end();
    if (focused instanceof HTMLElement) focused.focus();
  }
}

/** Starts purchases. `busy` is the key of the running purchase, which identifies the clicked button. `buy` never rejects. */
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
