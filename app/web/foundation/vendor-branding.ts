import { askedOnce } from "./asked-once.ts";

export type VendorBranding = ReadonlyMap<string, { logoUrl?: string; color?: string }>;

/** How each outside service looks, by its id; only services with a logo or a colour are there. */
export const useVendorBranding = askedOnce<VendorBranding>(
  async (api) => {
    const vendors = await api.listGatekeeperVendors();
    return new Map(
      vendors
        .filter(({ description: { logo, color } }) => logo?.url || color)
        .map(({ id, description: { logo, color } }) => [id, { logoUrl: logo?.url, color }]),
    );
  },
  new Map(),
  "Failed to load vendor branding:",
);
