import type { AddableGatekeeper, GatekeeperVendor } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";

const gatekeeperVendors = defineQuery((api: AccountStub) => api.listGatekeeperVendors(), {
  what: "available services",
  freshFor: 10_000,
});
/** The outside services that can be connected, also those that can't be reached now. */
export const useGatekeeperVendors = (api: AccountStub | null | undefined) => useQuery(gatekeeperVendors, api);

/** Services that the person could add without a sign-in. */
export const addableGatekeepers = defineQuery(
  async (api: AccountStub): Promise<AddableGatekeeper[]> => api.listAddableGatekeepers(),
  { what: "addable gatekeepers", freshFor: 0 },
);

export type VendorBranding = ReadonlyMap<string, { logoUrl?: string; color?: string }>;
const NONE: VendorBranding = new Map();
/** Made once for each list, however many messages mention a service. */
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

/** How each outside service looks, by its id; only services with a logo or a colour are there. */
export function useVendorBranding(api: AccountStub | null | undefined): VendorBranding {
  const { value } = useGatekeeperVendors(api);
  return value ? brandingOf(value) : NONE;
}
