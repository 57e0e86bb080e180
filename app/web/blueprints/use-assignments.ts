import { useEffect, useMemo, useState } from "react";
import type { BindingAssignment, Blueprint } from "../../../server-api/index.ts";
import { useConnectedAccounts } from "../connections/connected-accounts.ts";
import { connectionTypes } from "../connections/connection-types.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { modelList } from "../foundation/selected-model.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { type Assignments, completeAssignments, type Means } from "./assignments.ts";

const NONE: never[] = [];

/** What the new app is connected to so far, and what there is to connect it with. */
export function useAssignments(api: AccountStub, { metadata: { bindings } }: Blueprint) {
  const siteName = useSiteName();
  const vendors = useGatekeeperVendors(api);
  const known = useQuery(modelList, api);
  const { accounts, ready, failed } = useConnectedAccounts(api);
  const means = useMemo<Means>(
    () => ({ types: connectionTypes(vendors.value ?? NONE, siteName), accounts, models: known.value ?? NONE }),
    [vendors.value, siteName, accounts, known.value],
  );
  // Nothing is let go of because it wasn't told yet.
  const isKnown = Boolean(vendors.value && known.value && ready);
  const [assignments, setAssignments] = useState<Assignments>({});
  useEffect(() => {
    if (isKnown) setAssignments((before) => completeAssignments(bindings, before, means));
  }, [bindings, means, isKnown]);
  return {
    means,
    assignments,
    /** Nothing more comes by itself. */
    settled: isKnown || vendors.failed || known.failed || failed,
    assign: (name: string, chosen: BindingAssignment) => setAssignments((before) => ({ ...before, [name]: chosen })),
  };
}
