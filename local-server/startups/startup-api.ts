import { randomInt } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { sendJson } from "../../app/common/loopback-server.ts";
import { sha256 } from "../../app/common/sha256.ts";
import { STARTUP_KEY_PREFIX } from "../../app/common/startup-registration.ts";
import type { StartupApiAccess } from "../../server-api/index.ts";
import type { Ai, Allowance } from "../models/ai.ts";
import { answerModelCall } from "../models/model-proxy.ts";
import { Refusal, UsageLimit } from "../refusal.ts";
import type { Settings } from "../settings.ts";
import type { Store } from "../store.ts";
import type { createStartups } from "./startups.ts";

type Key = {
  account_id: string;
  hash: string;
  ending: string;
  created: number;
  last_used: number | null;
  month: string;
  tokens: number;
};
type Collaborators = {
  store: Store;
  settings: () => Settings;
  startups: Pick<ReturnType<typeof createStartups>, "isAccepted">;
  ai: Ai;
  ownUrl: string;
};

const LETTERS = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";
const MINUTE = 60_000;
const thisMonth = () => new Date().toISOString().slice(0, 7);

/** The API that accepted startups call from their own products, each with one key. Only the key's hash is kept. */
export function createStartupApi({ store, settings, startups, ai, ownUrl }: Collaborators) {
  store.define(`create table if not exists startup_keys (
    account_id text primary key references accounts(id) on delete cascade,
    hash text not null unique,
    ending text not null,
    created integer not null,
    last_used integer,
    month text not null default '',
    tokens integer not null default 0
  )`);
  const keyOf = (accountId: string) => store.get<Key>("select * from startup_keys where account_id = ?", accountId);

  /** What the key's own calls cost; the account's tokens for its work in Velmo stay as they are. */
  const allowance: Allowance = {
    mayAsk(accountId) {
      const { month, tokens } = keyOf(accountId)!;
      if (month === thisMonth() && tokens >= settings().startupPlan.monthlyTokens)
        throw new UsageLimit("This month’s tokens are used up. The next ones come on the first day of the month (UTC).");
    },
    spend(accountId, tokens) {
      const month = thisMonth();
      store.run(
        "update startup_keys set tokens = ? + case when month = ? then tokens else 0 end, month = ? where account_id = ?",
        tokens,
        month,
        month,
        accountId,
      );
    },
  };
  const ownAi: Ai = { ...ai, complete: (accountId, body, signal) => ai.complete(accountId, body, signal, allowance) };

  /** When each account's latest calls came. */
  const calls = new Map<string, number[]>();
  function isTooFast(accountId: string): boolean {
    const now = Date.now();
    const recent = (calls.get(accountId) ?? []).filter((time) => time > now - MINUTE);
    calls.set(accountId, recent);
    if (recent.length >= settings().startupPlan.requestsPerMinute) return true;
    recent.push(now);
    return false;
  }

  function accessOf(accountId: string): StartupApiAccess {
    if (!startups.isAccepted(accountId)) throw new Refusal("The API is for startups that were accepted.");
    const key = keyOf(accountId);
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
    /** A new key, told this once. The one before ends. */
    makeKey(accountId: string): { secret: string; access: StartupApiAccess } {
      accessOf(accountId);
      const secret = STARTUP_KEY_PREFIX + Array.from({ length: 32 }, () => LETTERS[randomInt(LETTERS.length)]).join("");
      const { month = "", tokens = 0 } = keyOf(accountId) ?? {};
      store.replace("startup_keys", {
        account_id: accountId,
        hash: sha256(secret),
        ending: secret.slice(-4),
        created: Date.now(),
        month,
        tokens,
      });
      return { secret, access: accessOf(accountId) };
    },

    async answer(request: IncomingMessage, response: ServerResponse, path: string) {
      const refuse = (status: number, message: string) => sendJson(response, status, { error: { message } });
      const given = /^bearer\s+(\S+)$/i.exec(request.headers.authorization ?? "")?.[1] ?? "";
      const accountId = store.get<Key>("select * from startup_keys where hash = ?", sha256(given))?.account_id;
      if (!accountId) return refuse(401, "Invalid API key.");
      if (!settings().startupApiOpen) return refuse(403, "The Velmo API isn’t open to startup keys yet.");
      if (isTooFast(accountId)) return refuse(429, "Too many requests. Wait a minute and try again.");
      store.run("update startup_keys set last_used = ? where account_id = ?", Date.now(), accountId);
      await answerModelCall(ownAi, accountId, path, request, response);
    },
  };
}
