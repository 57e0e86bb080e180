import type { GatekeeperApp } from "../../../../server-api/index.ts";
import { defineQuery, useQuery } from "../query-cache.ts";
import type { AccountStub } from "../session/rpc-session.ts";
import { useMaybeAuthenticatedApi } from "../session/session-context.tsx";

const gatekeeperApps = defineQuery((api: AccountStub) => api.listGatekeeperApps(), { what: "connector apps" });
const NONE: GatekeeperApp[] = [];

/** Returns the person's connector apps; an empty list while signed out or loading. All components share one request. */
export function useGatekeeperApps(): GatekeeperApp[] {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const { value = NONE } = useQuery(gatekeeperApps, api);
  return api ? value : NONE;
}

/** Reloads the list of connector apps after one was added or removed. */
export const invalidateGatekeeperApps = (api: AccountStub) => void gatekeeperApps.load(api, []);
