/*
 * Gives accepted startups an API key and answers their model calls within limits of their own.
 * makeKey issues the key to an approved account; answer then hands each request to the model API,
 * along with admit for the open switch and the call rate, and allowance for the monthly tokens.
 * Token use is kept in the database, while call times are held only in memory. The limits are read
 * through settings() at each use, not stored here.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { StartupApiAccess } from "../../server-api/index.ts";
import { ApiFailure } from "../api/api-failure.ts";
import type { ApiKeys } from "../api/api-keys.ts";
import type { createModelApi } from "../api/model-api.ts";
import type { Allowance } from "../models/ai.ts";
import { PublicError, UsageLimit } from "../public-error.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { createStartups } from "./startups.ts";

type Use = { month: string; tokens: number };
type Collaborators = {
  store: Store;
  settings: () => Settings;
  startups: Pick<ReturnType<typeof createStartups>, "isAccepted">;
  keys: ApiKeys;
  modelApi: ReturnType<typeof createModelApi>;
  ownUrl: string;
};

const MINUTE = 60_000;
const thisMonth = () => new Date().toISOString().slice(0, 7);

/** The API for approved startups. Each has one key and a monthly token limit of its own. */
export function createStartupApi({ store, settings, startups, keys, modelApi, ownUrl }: Collaborators) {
  store.define(`create table if not exists startup_use (
    account_id text primary key references accounts(id) on delete cascade,
    month text not null,
    tokens integer not null
  )`);
  // A row of an earlier month doesn't match, so each month starts at 0 without a reset.
  const usedIn = (accountId: string, month: string) =>
    store.get<Use>("select * from startup_use where account_id = ? and month = ?", accountId, month)?.tokens ?? 0;

  /** Charges calls to the startup's tokens, not to the account's. */
  const allowance: Allowance = {
    purseOf: (accountId) => `startup ${accountId}`,
    /** Throws if the startup's monthly quota of AI tokens is used up. */
    mayAsk(accountId, setAside) {
      // Reaching the limit already counts as used up: with a limit of 1000 and 900 used, setting
      // aside 99 passes and 100 is refused.
      if (usedIn(accountId, thisMonth()) + setAside >= settings().startupPlan.monthlyTokens)
        throw new UsageLimit("This month’s tokens are used up. The next ones come on the first day of the month (UTC).");
    },
    spend(accountId, tokens) {
      const month = thisMonth();
      // The account is the primary key, so the first use in a month overwrites the old count: 500
      // tokens last month, then 20 now, leave one row with this month and 20.
      store.replace("startup_use", { account_id: accountId, month, tokens: usedIn(accountId, month) + tokens });
    },
  };

  /** Times of each account's calls in the last minute, for the rate limit. */
  const calls = new Map<string, number[]>();
  function isTooFast(accountId: string): boolean {
    const now = Date.now();
    const recent = (calls.get(accountId) ?? []).filter((time) => time > now - MINUTE);
    calls.set(accountId, recent);
    if (recent.length >= settings().startupPlan.requestsPerMinute) return true;
    // The array is already in the map, so this records the call. Refused calls aren't recorded, so
    // trying again doesn't prolong the wait.
    recent.push(now);
    return false;
  }

  function admit(accountId: string) {
    // Comes before the rate check, so that calls to a closed API aren't counted.
    if (!settings().startupApiOpen) throw new ApiFailure(403, "The Velmo API isn’t open to startup keys yet.");
    if (isTooFast(accountId)) throw new ApiFailure(429, "Too many requests. Wait a minute and try again.");
  }

  function accessOf(accountId: string): StartupApiAccess {
    if (!startups.isAccepted(accountId)) throw new PublicError("The API is for startups that were accepted.");
    const key = keys.only(accountId, "startup");
    const { name: planName, requestsPerMinute, monthlyTokens } = settings().startupPlan;
    return {
      apiLive: settings().startupApiOpen,
      key: key
        ? {
            maskedKey: `${"•".repeat(12)}${key.ending}`,
            createdAt: key.created,
            ...(key.last_used !== null && { lastUsedAt: key.last_used }),
          }
        : null,
      baseUrl: `${ownUrl}/v1`,
      planName,
      requestsPerMinute,
      monthlyTokens,
      docsUrl: "/startups/api-docs",
    };
  }

  return {
    accessOf,
    /** Creates a new key, which is returned only once. Revokes the previous key. */
    makeKey(accountId: string): { secret: string; access: StartupApiAccess } {
      // Called only for its check: an account that isn't accepted must fail before a key is made.
      accessOf(accountId);
      const secret = keys.replace(accountId, "startup");
      // Read again, so that the masked key shows the ending of the new one.
      return { secret, access: accessOf(accountId) };
    },

    answer(request: IncomingMessage, response: ServerResponse, path: string) {
      return modelApi({ kind: "startup", admit, pays: allowance, alias: "velmo" }, path, request, response);
    },
  };
}
