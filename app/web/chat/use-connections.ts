/*
 * Combines the service list with the account list, and shows a toast when services are unavailable
 * or can't be loaded. Unavailable services are left out of `vendors`.
 */
import { useEffect, useMemo } from "react";
import { useConnectedAccounts } from "../connections/connected-accounts.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useGatekeeperVendors } from "../foundation/vendors.ts";
import { addToast } from "../ui/index.ts";

/** Available services and the person's accounts, kept up to date while the component is mounted. */
export function useConnections(api: AccountStub) {
  const { accounts, ready, failed } = useConnectedAccounts(api);
  const { value, failed: vendorsFailed } = useGatekeeperVendors(api);
  // `value` is undefined until the services have loaded, which gives an empty list. Check `ready`
  // to tell this from having no services.
  const vendors = useMemo(() => (value ?? []).filter(({ unavailable }) => !unavailable), [value]);
  useEffect(() => {
    const away = (value ?? []).filter(({ unavailable }) => unavailable).map(({ id }) => id);
    if (away.length) addToast({ title: `Some services are temporarily unavailable: ${away.join(", ")}`, variant: "warning" });
  }, [value]);
  useEffect(() => {
    if (vendorsFailed) addToast({ title: "Failed to load available services", variant: "error" });
  }, [vendorsFailed]);
  // A failed request also counts as finished, so a caller that waits for `ready` doesn't wait
  // forever.
  return { vendors, accounts, ready: (value !== undefined || vendorsFailed) && (ready || failed) };
}
