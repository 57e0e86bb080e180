/*
 * Keeps the choices that bind a new app to accounts and models, and fills them in as far as the
 * available connections allow. Vendors, models and accounts load separately and are combined into
 * `means`; once all three are there, an effect completes the assignments against them, and again
 * when they or the bindings change.
 */
import { useEffect, useMemo, useState } from "react";
import type { BindingAssignment, Blueprint } from "../../../server-api/index.ts";
import { useConnectedAccounts } from "../connections/connected-accounts.ts";
import { connectionTypes } from "../connections/connection-types.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { modelList } from "../foundation/selected-model.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { type Assignments, type AvailableConnections, completeAssignments } from "./assignments.ts";

const NONE: never[] = [];

/** The assignments of the new app so far, and the accounts and models to choose from. */
export function useAssignments(api: AccountStub, { metadata: { bindings } }: Blueprint) {
  const siteName = useSiteName();
  const vendors = useGatekeeperVendors(api);
  const known = useQuery(modelList, api);
  const { accounts, ready, failed } = useConnectedAccounts(api);
  // The effect below depends on this object. Built anew on each render, it would rerun the effect
  // each time, and the state set there could cause another render.
  const means = useMemo<AvailableConnections>(
    () => ({ types: connectionTypes(vendors.value ?? NONE, siteName), accounts, models: known.value ?? NONE }),
    [vendors.value, siteName, accounts, known.value],
  );
  // Wait until everything has loaded: with partial lists, valid assignments would be removed.
  const isKnown = Boolean(vendors.value && known.value && ready);
  const [assignments, setAssignments] = useState<Assignments>({});
  useEffect(() => {
    if (isKnown) setAssignments((before) => completeAssignments(bindings, before, means));
  }, [bindings, means, isKnown]);
  return {
    means,
    assignments,
    /** No further automatic assignments will follow. */
    settled: isKnown || vendors.failed || known.failed || failed,
    // Builds on the latest state, so two choices made before the next render are both kept. A
    // second choice for the same name replaces the first.
    assign: (name: string, chosen: BindingAssignment) => setAssignments((before) => ({ ...before, [name]: chosen })),
  };
}
