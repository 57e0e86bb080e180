import { useEffect, useRef, useState } from "react";
import type { CheckoutResult, Purchase } from "../../../server-api/index.ts";
import { tellPurchase, useCheckout } from "../account/checkout.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import type { Toast } from "../ui/index.ts";
import { type BillingData, billingStatus } from "./billing-data.ts";

const REREADS = 7;
const REREAD_EVERY = 5_000;
/**
 * Buys plans and tokens, and has the figures follow, also while a payment is on its way. `afterwards` is offered with the news that
 * something was bought.
 */
export function usePurchases({ reload }: Pick<BillingData, "reload">, afterwards?: Toast["action"]) {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi ?? null;
  const [rereads, setRereads] = useState(0);
  // The session may be another one by the time that somebody has paid.
  const look = useRef(reload);
  look.current = reload;
  useEffect(() => {
    if (!rereads) return;
    const timer = setTimeout(async () => {
      await look.current();
      setRereads((left) => Math.max(0, left - 1));
    }, REREAD_EVERY);
    return () => clearTimeout(timer);
  }, [rereads]);

  function take(result: CheckoutResult): CheckoutResult {
    const { state, status: fresh } = result;
    if (state === "cancelled") return result;
    if (fresh) billingStatus.update([], () => fresh);
    tellPurchase(result, state === "applied" ? afterwards : undefined);
    void look.current();
    if (state === "processing") setRereads(REREADS);
    return result;
  }
  const { busy, buy } = useCheckout(api, {
    confirm: (message, { kind }) =>
      askToConfirm({ title: kind === "plan" ? "Buy this plan?" : "Buy this?", message, confirmLabel: "Continue", pays: true }),
    onLate: take,
  });
  return { busy, buy: async (key: string, purchase: Purchase) => take(await buy(key, purchase)) };
}
