/*
 * Shares one request for connector apps per API stub among the components that use the hook. Each
 * mounted component registers its loader in `listeners`, so an invalidation can drop the stored
 * promise and make them all load again.
 */
import { useEffect, useState } from "react";
import type { GatekeeperApp } from "../../../server-api/index.ts";
import type { AccountStub } from "./rpc-session.ts";
import { useMaybeAuthenticatedApi } from "./session-context.tsx";

const lists = new WeakMap<AccountStub, Promise<GatekeeperApp[]>>();
const listeners = new Set<() => void>();

function listOf(api: AccountStub): Promise<GatekeeperApp[]> {
  const known = lists.get(api);
  if (known) return known;
  const list = Promise.resolve(api.listGatekeeperApps());
  lists.set(api, list);
  // A failed request is forgotten, so the next load asks again instead of receiving the same
  // rejection.
  list.catch(() => lists.delete(api));
  return list;
}

/** The person's connector apps, asked for once however many screens show them; none while signed out. */
export function useGatekeeperApps(): GatekeeperApp[] {
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const [apps, setApps] = useState<GatekeeperApp[]>([]);
  useEffect(() => {
    // Cleared on cleanup, so an answer that arrives after unmounting or a change of `api` is
    // ignored.
    let current = true;
    const load = () => {
      if (!api) return setApps([]);
      listOf(api).then(
        (list) => current && setApps(list),
        () => {},
      );
    };
    load();
    listeners.add(load);
    return () => {
      current = false;
      listeners.delete(load);
    };
  }, [api]);
  return apps;
}

/** The person's connectors changed: every screen asks again. */
export function invalidateGatekeeperApps(api: AccountStub): void {
  // Must come before the loop: the first listener then starts a new request, and the later ones
  // share it.
  lists.delete(api);
  for (const listener of listeners) listener();
}
