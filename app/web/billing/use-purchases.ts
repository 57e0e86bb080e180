import { useEffect, useRef, useState } from "react";
import type { CheckoutResult, Purchase } from "../../../server-api/index.ts";
import { notifyPurchase, useCheckout } from "../account/checkout.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import type { Toast } from "../ui/index.ts";
import { type BillingData, billingStatus } from "./billing-data.ts";

const REREADS = 7;
const REREAD_EVERY = 5_000;
/**
 * Buys plans and tokens, and reloads the billing data, also later if the payment is still processing. `afterwards` is the action of the
 * toast that confirms the purchase.
 */
export function usePurchases({ reload }: Pick<BillingData, "reload">, afterwards?: Toast["action"]) {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi ?? null;
  const [rereads, setRereads] = useState(0);
  // A ref, since the session and with it `reload` may have been replaced by the time the payment is made.
  const latestReload = useRef(reload);
  latestReload.current = reload;
  useEffect(() => {
    if (!rereads) return;
    const timer = setTimeout(async () => {
      await latestReload.current();
      setRereads((left) => Math.max(0, left - 1));
    }, REREAD_EVERY);
    return () => clearTimeout(timer);
  }, [rereads]);

  function applyCheckoutResult(result: CheckoutResult): CheckoutResult {
    const { state, status: fresh } = result;
    if (state === "cancelled") return result;
    if (fresh) billingStatus.update([], () => fresh);
    notifyPurchase(result, state === "applied" ? afterwards : undefined);
    void latestReload.current();
    if (state === "processing") setRereads(REREADS);
    return result;
  }
  const { busy, buy } = useCheckout(api, {
    confirm: (message, { kind }) =>
      askToConfirm({ title: kind === "plan" ? "Buy this plan?" : "Buy this?", message, confirmLabel: "Continue", pays: true }),
    onLate: applyCheckoutResult,
  });
  return { busy, buy: async (key: string, purchase: Purchase) => applyCheckoutResult(await buy(key, purchase)) };
}
