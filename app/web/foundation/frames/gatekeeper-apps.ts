import type { GatekeeperApp } from "../../../../server-api/index.ts";
import { defineQuery, useQuery } from "../query-cache.ts";
import type { AccountStub } from "../session/rpc-session.ts";
import { useMaybeAuthenticatedApi } from "../session/session-context.tsx";

const gatekeeperApps = defineQuery((api: AccountStub) => api.listGatekeeperApps(), { what: "connector apps" });
const NONE: GatekeeperApp[] = [];

/** The person's connector apps, asked for once however many screens show them; none while signed out. */
export function useGatekeeperApps(): GatekeeperApp[] {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const { value = NONE } = useQuery(gatekeeperApps, api);
  return api ? value : NONE;
}

/** Has every list of connector apps read again, after one was added or removed. */
export const invalidateGatekeeperApps = (api: AccountStub) => void gatekeeperApps.load(api, []);
