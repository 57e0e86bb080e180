import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../app/common/atomic-write.ts";
import { PLANS, TEAM_SEAT_PAISE, TOP_UP } from "../app/common/plans.ts";
import type { AmbientMode, AuthVendor, BannerTone, CloudflareAccount, OutputName, PlanOffer } from "../server-api/index.ts";
import { PublicError } from "./public-error.ts";

/**
 * What `settings.json` in the server's data folder may say. It is read again whenever it changes, so a running server
 * follows it; a field that is missing has the value of `DEFAULTS`. Administrators change some of it in the studio. An example:
 *
 *     { "signupsEnabled": false, "emailVerificationRequired": true, "banner": "Closed on **Friday**" }
 *
 * Beside it, `site-logo.png` replaces the product's logo and `downloads/` holds what `/downloads/…` offers.
 */
export type Settings = typeof SHOWN & typeof KEPT;

/** What the studio is told. */
const SHOWN = {
  siteName: null as string | null,
  accentColor: null as string | null,
  banner: null as string | null,
  bannerColor: null as BannerTone | null,
  announcement: null as string | null,
  coworkersEnabled: false,
  authVendors: [{ vendorId: "sample", displayName: "Sample ID" }] as AuthVendor[],
  passwordAuthEnabled: true,
  signupsEnabled: true,
  emailVerificationRequired: false,
  passwordResetEnabled: true,
  billingEnabled: false,
  cloudflareLimitsEnabled: false,
  hostedAiLimitsEnabled: false,
};
const KEPT = {
  /** The address in e-mailed links, when people reach this server by another name than 127.0.0.1. */
  publicUrl: null as string | null,
  featureFlags: {} as Record<string, boolean>,
  /** The plan of everybody who bought none. */
  plan: "free",
  /** What `billingEnabled` offers, cheapest first. `hostedAiLimitsEnabled` holds people to it; `dailyCredits` 0 is no limit for a day. */
  plans: PLANS.map((plan): PlanOffer & { dailyCredits: number } => ({ ...plan, dailyCredits: 0 })),
  topUp: TOP_UP,
  /** What a seat of a team costs each month, and what it adds to the tokens that the team has for a day. */
  teamSeat: { pricePaise: TEAM_SEAT_PAISE, dailyCredits: 1_500_000 },
  /** What the API gives to each startup that was accepted, and whether it takes their keys yet. */
  startupPlan: { name: "Startup", requestsPerMinute: 60, monthlyTokens: 10_000_000 },
  startupApiOpen: true,
  /** The accounts that everybody's Cloudflare connection reaches, when `cloudflareLimitsEnabled` has it pay. */
  cloudflareAccounts: [
    { accountId: "personal", accountName: "Personal" },
    { accountId: "studio", accountName: "Harbour Studio" },
  ] as CloudflareAccount[],
  /** Off, this server has no models: people add their own, each with a token of theirs. */
  aiGateway: true,
  /** Of whom people can add further models, which this server pays for. */
  aiProviders: ["anthropic", "openai", "google"] as string[],
  /** The provider's name for each of the server's models. */
  modelNames: {} as Record<string, string>,
  /** Patterns of addresses whose data only its reader may see: a workspace that connects to one can't be shared. */
  privateAddresses: [] as string[],
  /** Where people's own domains must point to show their sites; null when none can lead to this server. */
  siteDomainTarget: { cname: "localhost", ip: "127.0.0.1" } as { cname: string; ip?: string } | null,
  /**
   * What a year of a domain costs, in hundredths of a rupee, by what follows the chosen name; none are sold without one. Browsers
   * look for names under "localhost" on this computer, so what is bought opens there. A hyphen makes it one part with the name:
   * under "shop.localhost", sites could set cookies for each other.
   */
  domainPrices: { "-shop.localhost": 99_900, "-site.localhost": 49_900, "-in.localhost": 59_900 } as Record<string, number>,
  /** Addresses of sites that aren't served, each with the reason. Another address doesn't help the site. */
  suspendedSites: {} as Record<string, string>,
  /** No site is served, and none can be published. */
  sitesDisabled: false,
  /** Every agent reads it before it begins. */
  instanceInstructions: "",
  /** Plans that are bought renew each month; else they are for 30 days. */
  autoRenewPlans: true,
  /** Who has which outside service, by its id; a missing one can be connected by whoever wants it. */
  connectorModes: {} as Record<string, AmbientMode>,
  /** Patterns of addresses that nobody may newly connect, by the service's id. */
  resourcesOff: {} as Record<string, string[]>,
  /** The templates that are offered by name, in their order. */
  formats: [] as KeptFormat[],
  /** Commands offered after "/" besides the built-in ones. */
  slashCommands: [] as { id: string; name: string; description: string; providerLabel: string; prompt: string }[],
};
export type KeptFormat = { blueprintId: string; enabled?: boolean; overrides?: Partial<OutputName>; agentHint?: string };
const DEFAULTS: Settings = { ...SHOWN, ...KEPT };

/** The part of the settings that pages may read. */
export function shownSettings(settings: Settings): typeof SHOWN {
  return Object.fromEntries(Object.keys(SHOWN).map((name) => [name, settings[name as keyof Settings]])) as typeof SHOWN;
}

/** Gives the settings as they are now, and changes some of them. A file that can't be read as JSON changes nothing. */
export function createSettings(dataDir: string): (() => Settings) & { change: (changes: Partial<Settings>) => void } {
  const file = join(dataDir, "settings.json");
  let seen = "";
  let settings = DEFAULTS;
  function read(): Settings {
    const stat = statSync(file, { throwIfNoEntry: false });
    const version = stat ? `${stat.mtimeMs} ${stat.size} ${stat.ino}` : "";
    if (version === seen) return settings;
    try {
      settings = stat ? { ...DEFAULTS, ...JSON.parse(readFileSync(file, "utf8")) } : DEFAULTS;
      seen = version;
    } catch (error) {
      console.error("settings.json was not understood, so nothing changed:", (error as Error).message);
    }
    return settings;
  }
  function change(changes: Partial<Settings>) {
    let kept: object;
    try {
      kept = statSync(file, { throwIfNoEntry: false }) ? JSON.parse(readFileSync(file, "utf8")) : {};
    } catch (error) {
      console.error("settings.json was not understood:", (error as Error).message);
      throw new PublicError("The server’s settings.json has a mistake, so nothing was changed. Mend it, then try again.");
    }
    writeFileAtomic(file, `${JSON.stringify({ ...kept, ...changes }, null, 2)}\n`);
  }
  return Object.assign(read, { change });
}
