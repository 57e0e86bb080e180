import type { BillingStatus, OrgSummary, StartupApiAccess, StartupRegistration } from "../../../server-api/index.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { defineQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { tabStore } from "../foundation/storage.ts";

export type StartupDashboardData = {
  /** Null before the founder has applied. */
  registration: StartupRegistration | null;
  billing: BillingStatus | null;
  /** Null for a personal account. */
  activeOrg: OrgSummary | null;
  /** Null unless the startup was accepted. */
  access: StartupApiAccess | null;
};

/** Resolves with null if an optional request fails: the dashboard then omits that part. */
const orNull = <T>(answer: PromiseLike<T>): Promise<T | null> =>
  Promise.resolve(answer).catch((error) => {
    // The next session retries the request.
    if (isConnectionError(error)) throw error;
    console.warn("The startup dashboard shows less:", error);
    return null;
  });

/** Data of all tabs, loaded each time the dashboard opens. */
export const dashboardData = defineQuery(
  async (api: AccountStub): Promise<StartupDashboardData> => {
    const [registration, billing, teams] = await Promise.all([
      api.getStartupRegistration() as PromiseLike<StartupRegistration | null>,
      orNull<BillingStatus>(api.getBillingStatus()),
      orNull(api.listOrgs()),
    ]);
    const access = registration?.status === "approved" ? await orNull<StartupApiAccess>(api.getStartupApiAccess()) : null;
    return { registration, billing, activeOrg: teams?.orgs.find(({ orgId }) => orgId === teams.activeOrgId) ?? null, access };
  },
  { what: "the startup dashboard", freshFor: 0 },
);

const FLASH = "velmo.startupsFlash";
type Flash = "submitted" | "saved";
/** A message that the application form leaves for the dashboard, which shows it once. */
export const setStartupsFlash = (flash: Flash) => tabStore.set(FLASH, flash);
export const takeStartupsFlash = (): Flash | null => {
  const flash = tabStore.get(FLASH);
  return flash === "submitted" || flash === "saved" ? flash : null;
};
export const clearStartupsFlash = () => tabStore.remove(FLASH);
