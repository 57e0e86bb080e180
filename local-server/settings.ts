import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../app/common/atomic-write.ts";
import { PLANS, TEAM_SEAT_PAISE, TOP_UP } from "../app/common/plans.ts";
import type { AmbientMode, AuthVendor, BannerTone, CloudflareAccount, OutputName, PlanOffer } from "../server-api/index.ts";
import { PublicError } from "./public-error.ts";

/**
 * The fields of `settings.json` in the server's data folder. The file is read again whenever it changes, also while the server runs.
 * Missing fields have their value in `DEFAULTS`. Administrators change some of them in the studio. An example:
 *
 * { "signupsEnabled": false, "emailVerificationRequired": true, "banner": "Closed on **Friday**" }
 *
 * In the same folder, `site-logo.png` replaces the product's logo and `downloads/` holds the files of `/downloads/…`.
 */
export type Settings = typeof SHOWN & typeof KEPT;

/** Settings that pages may read. */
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
  /** Base URL of links for other people, if the server has another host name than 127.0.0.1. */
  publicUrl: null as string | null,
};
const KEPT = {
  featureFlags: {} as Record<string, boolean>,
  /** Id of the default plan. */
  plan: "free",
  /**
   * Plans for sale if `billingEnabled` is on, cheapest first. `hostedAiLimitsEnabled` enforces their limits. `dailyCredits: 0` means no
   * daily limit.
   */
  plans: PLANS.map((plan): PlanOffer & { dailyCredits: number } => ({ ...plan, dailyCredits: 0 })),
  topUp: TOP_UP,
  /** Price of a team seat per month, and the tokens per day that each seat adds to the team. */
  teamSeat: { pricePaise: TEAM_SEAT_PAISE, dailyCredits: 1_500_000 },
  /** API limits of an approved startup. `startupApiOpen`: whether the API accepts startup keys yet. */
  startupPlan: { name: "Startup", requestsPerMinute: 60, monthlyTokens: 10_000_000 },
  startupApiOpen: true,
  /** Accounts offered by every Cloudflare connection, if `cloudflareLimitsEnabled` charges them for tokens. */
  cloudflareAccounts: [
    { accountId: "personal", accountName: "Personal" },
    { accountId: "studio", accountName: "Harbour Studio" },
  ] as CloudflareAccount[],
  /** If false, the server provides no models: each person adds models with an API key. */
  aiGateway: true,
  /**
   * Base URLs of models in the server's own network that people can add, such as "http://10.0.0.5:11434". Only needed if `publicUrl` is set:
   * then all other models must have a public address, so that no account can read the server's network.
   */
  privateModelUrls: [] as string[],
  /** Providers whose other models people can add at the server's cost. */
  aiProviders: ["anthropic", "openai", "google"] as string[],
  /** The provider's model name, by the id of the server's model. */
  modelNames: {} as Record<string, string>,
  /** URL patterns with private data: a workspace that connects to a matching URL can't be shared. */
  privateAddresses: [] as string[],
  /** DNS targets for custom domains of sites. Null if no domain can lead to this server. */
  siteDomainTarget: { cname: "localhost", ip: "127.0.0.1" } as { cname: string; ip?: string } | null,
  /**
   * Price of a domain per year in paise, by domain ending. Empty: no domains are sold. Browsers resolve names under "localhost" to this
   * computer, so a bought domain opens here. The endings begin with a hyphen, not a dot: under a common parent such as "shop.localhost",
   * sites could set cookies for each other.
   */
  domainPrices: { "-shop.localhost": 99_900, "-site.localhost": 49_900, "-in.localhost": 59_900 } as Record<string, number>,
  /** Reasons by site address. A suspended site isn't served, also not under another address. */
  suspendedSites: {} as Record<string, string>,
  /**
   * Maximum size of an app's data, and of everything that an account stores: app data, attached files, code and templates. If an account
   * stores more than three times as much, for example after this value was lowered, its apps don't start.
   */
  appStorageMB: 1_024,
  accountStorageMB: 10_240,
  /** Maximum number of apps that run at the same time. Each needs about 130 MB of memory. */
  maxRunningApps: 24,
  /** Stops serving and publishing all sites. */
  sitesDisabled: false,
  /** Instructions added to the prompt of every agent. */
  instanceInstructions: "",
  /** Whether plans renew each month. If false, they last 30 days. */
  autoRenewPlans: true,
  /** Availability of each external service, by its id. Without an entry, people may connect the service themselves. */
  connectorModes: {} as Record<string, AmbientMode>,
  /** URL patterns that can't be newly connected, by the service's id. */
  resourcesOff: {} as Record<string, string[]>,
  /** Blueprints offered as output formats, in this order. */
  formats: [] as KeptFormat[],
  /** Slash commands offered in addition to the built-in ones. */
  slashCommands: [] as { id: string; name: string; description: string; providerLabel: string; prompt: string }[],
};
export type KeptFormat = { blueprintId: string; enabled?: boolean; overrides?: Partial<OutputName>; agentHint?: string };
const DEFAULTS: Settings = { ...SHOWN, ...KEPT };

/** The settings that pages may read. */
export function shownSettings(settings: Settings): typeof SHOWN {
  return Object.fromEntries(Object.keys(SHOWN).map((name) => [name, settings[name as keyof Settings]])) as typeof SHOWN;
}

/** Returns a function that reads the current settings, with `change` to write some of them. Ignores a file that isn't valid JSON. */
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
      throw new PublicError("The server’s settings.json has a mistake, so nothing was changed. Correct it, then try again.");
    }
    writeFileAtomic(file, `${JSON.stringify({ ...kept, ...changes }, null, 2)}\n`);
  }
  return Object.assign(read, { change });
}
