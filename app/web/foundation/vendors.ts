import type { AddableGatekeeper, GatekeeperVendor } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";

const gatekeeperVendors = defineQuery((api: AccountStub) => api.listGatekeeperVendors(), {
  what: "available services",
  freshFor: 10_000,
});
/** Returns the external services that can be connected, including those that are currently unavailable. */
export const useGatekeeperVendors = (api: AccountStub | null | undefined) => useQuery(gatekeeperVendors, api);

/** Services that can be added without signing in to them. */
export const addableGatekeepers = defineQuery(
  async (api: AccountStub): Promise<AddableGatekeeper[]> => api.listAddableGatekeepers(),
  { what: "addable gatekeepers", freshFor: 0 },
);

export type VendorBranding = ReadonlyMap<string, { logoUrl?: string; color?: string }>;
const NONE: VendorBranding = new Map();
/** Cache by vendor list, shared by all messages that mention a service. */
const brandings = new WeakMap<readonly GatekeeperVendor[], VendorBranding>();

function brandingOf(vendors: readonly GatekeeperVendor[]): VendorBranding {
  const known = brandings.get(vendors);
  if (known) return known;
  const made = new Map(
    vendors
      .filter(({ description: { logo, color } }) => logo?.url || color)
      .map(({ id, description: { logo, color } }) => [id, { logoUrl: logo?.url, color }]),
  );
  brandings.set(vendors, made);
  return made;
}

/** Returns the logo and colour of external services by id. Services without either are left out. */
export function useVendorBranding(api: AccountStub | null | undefined): VendorBranding {
  const { value } = useGatekeeperVendors(api);
  return value ? brandingOf(value) : NONE;
}
