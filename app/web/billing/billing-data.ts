import { useCallback, useEffect, useRef } from "react";
import type { AiTokenUsage, BillingCatalog, BillingStatus } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useServerConfig } from "../foundation/server-config.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { teams } from "../foundation/teams.ts";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";

export const billingStatus = defineQuery((api: AccountStub): PromiseLike<BillingStatus> => api.getBillingStatus(), {
  what: "the plan",
  freshFor: 0,
});
export const tokenUsage = defineQuery((api: AccountStub): PromiseLike<AiTokenUsage> => api.getCloudflareUsage(), {
  what: "the AI usage",
  freshFor: 0,
});
const billingCatalog = defineQuery((api: AccountStub): PromiseLike<BillingCatalog> => api.getBillingCatalog(), {
  what: "the plans on offer",
  freshFor: 0,
});

const REREAD_EVERY = 5_000;
/** Polls with `onPoll` while a payment is pending, and once more when it has arrived. The payment may have been made on another device. */
export function usePaymentPolling(api: AccountStub | null, onPoll: () => void) {
  const isAwaited = useQuery(billingStatus, null).value?.pendingCheckout === true;
  const wasAwaited = useRef(false);
  useEffect(() => {
    // The last poll may have run just before the payment was applied.
    if (wasAwaited.current && !isAwaited) onPoll();
    wasAwaited.current = isAwaited;
    if (!api || !isAwaited) return;
    const timer = setInterval(() => {
      onPoll();
      billingStatus.ensure(api, []);
    }, REREAD_EVERY);
    return () => clearInterval(timer);
  }, [api, isAwaited, onPoll]);
}

export type BillingData = ReturnType<typeof useBillingData>;
/**
 * Token usage, plan and prices, from caches shared by all components. A field is undefined while it loads, when signed out, and if the
 * deployment has no limits (`usage`) or sells nothing (`status`, `catalog`). Only `offers` loads `catalog`.
 */
export function useBillingData({ offers = false } = {}) {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi ?? null;
  const config = useServerConfig();
  const isLimited = config?.hostedAiLimitsEnabled === true;
  const sells = config?.billingEnabled ?? config?.stripeBillingEnabled ?? false;
  const usage = useQuery(tokenUsage, isLimited ? api : null);
  const status = useQuery(billingStatus, sells ? api : null);
  const catalog = useQuery(billingCatalog, sells && offers ? api : null);
  const reload = useCallback(async () => {
    if (!api) return;
    await Promise.all([
      isLimited && tokenUsage.load(api, []),
      sells && billingStatus.load(api, []),
      sells && offers && billingCatalog.load(api, []),
    ]);
  }, [api, isLimited, sells, offers]);
  useRefetchOnFocus(reload);
  usePaymentPolling(api, reload);
  // Reload after a change of the paying team: its allowance differs.
  const payer = useQuery(teams, api).value?.activeOrgId;
  const lastPayer = useRef(payer);
  useEffect(() => {
    if (lastPayer.current !== undefined && lastPayer.current !== payer) void reload();
    lastPayer.current = payer;
  }, [payer, reload]);
  return {
    isLimited,
    sells,
    usage: isLimited ? usage.value : undefined,
    status: sells ? status.value : undefined,
    catalog: sells ? catalog.value : undefined,
    reload,
  };
}
