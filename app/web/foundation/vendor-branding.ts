import { defineAnswer, useAnswer } from "./answers.ts";
import type { AccountStub } from "./rpc-session.ts";

export type VendorBranding = ReadonlyMap<string, { logoUrl?: string; color?: string }>;

const vendorBranding = defineAnswer(
  async (api: AccountStub): Promise<VendorBranding> => {
    const vendors = await api.listGatekeeperVendors();
    return new Map(
      vendors
        .filter(({ description: { logo, color } }) => logo?.url || color)
        .map(({ id, description: { logo, color } }) => [id, { logoUrl: logo?.url, color }]),
    );
  },
  { what: "vendor branding" },
);
const NONE: VendorBranding = new Map();

/** How each outside service looks, by its id; only services with a logo or a colour are there. */
export const useVendorBranding = (api: AccountStub | null | undefined) => useAnswer(vendorBranding, api).value ?? NONE;
