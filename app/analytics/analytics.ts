/** Usage analytics of the desktop application, only for people who allow it, and only in builds with a project key. */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { trimAddress } from "../flavor.ts";

export const CONFIG_FILE = "analytics-config.json";
const DEFAULT_POSTHOG_HOST = "https://us.i.posthog.com";
/**
 * Maximum number of queued events. They are queued until the studio reports whether the person allows analytics; further ones are dropped.
 */
const MAX_HELD = 100;

type Properties = Record<string, unknown>;
export type Analytics = {
  capture: (event: string, properties?: Properties) => void;
  /** Uses this account for all later events. A sign-out changes nothing. */
  identify: (account: string | null) => void;
  /** Sets whether the person who is signed in allows analytics. Nothing is sent before that. */
  allow: (allowed: boolean) => void;
  /** Waits up to 3 seconds for events that are being sent. Never rejects. */
  shutdown: () => Promise<void>;
};

export const NOOP_ANALYTICS: Analytics = Object.freeze({
  capture: () => {},
  identify: () => {},
  allow: () => {},
  shutdown: async () => {},
});

export function readAnalyticsConfig(appDir: string, env: NodeJS.ProcessEnv): { key: string | null; host: string } {
  let file: { posthogKey?: unknown; posthogHost?: unknown } = {};
  try {
    file = JSON.parse(readFileSync(join(appDir, CONFIG_FILE), "utf8")) ?? {};
  } catch {
    // Without a configuration file, the environment decides.
  }
  const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  return {
    key: text(env.VELMO_POSTHOG_KEY) || text(file.posthogKey) || null,
    host: trimAddress(text(env.VELMO_POSTHOG_HOST) || text(file.posthogHost) || DEFAULT_POSTHOG_HOST),
  };
}

/** Returns the anonymous id of this installation. If it can't be stored, it is valid for this run only. */
export function installId(userDataDir: string): string {
  const file = join(userDataDir, "analytics-id");
  try {
    const known = readFileSync(file, "utf8").trim();
    if (/^[0-9a-f-]{36}$/.test(known)) return known;
  } catch {
    // The first run has no id yet.
  }
  const id = randomUUID();
  try {
    mkdirSync(userDataDir, { recursive: true });
    writeFileSync(file, `${id}\n`);
  } catch (error) {
    console.warn("[velmo] could not store the installation's id:", (error as Error).message);
  }
  return id;
}

type Given = { appDir: string; userDataDir: string; version: string; env?: NodeJS.ProcessEnv };

export function createAnalytics({ appDir, userDataDir, version, env = process.env }: Given): Analytics {
  const { key, host } = readAnalyticsConfig(appDir, env);
  if (!key) return NOOP_ANALYTICS;

  const anonymousId = installId(userDataDir);
  let distinctId = anonymousId;
  let allowed: boolean | null = null;
  let held: object[] = [];
  /** Queue of requests: an account must be linked before its first event arrives. */
  let sending = Promise.resolve();

  async function post(message: object) {
    if (!allowed) return;
    const answer = await fetch(`${host}/i/v0/e/`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({ api_key: key, ...message }),
      signal: AbortSignal.timeout(10_000),
    });
    await answer.arrayBuffer();
    if (!answer.ok) throw new Error(`the service answered ${answer.status}`);
  }
  function send(message: object) {
    if (allowed) {
      sending = sending.then(() => post(message)).catch((error) => console.warn("[velmo] analytics:", error.message));
    } else if (allowed === null && held.length < MAX_HELD) held.push(message);
  }
  function record(event: string, own: Properties) {
    // Prevents the service from deriving the person's location from the IP address.
    const properties = { ...own, $geoip_disable: true };
    send({ event, distinct_id: distinctId, properties, timestamp: new Date().toISOString() });
  }

  return {
    capture(event, own) {
      const properties: Properties = { platform: "desktop", app_version: version, os: process.platform, arch: process.arch };
      Object.assign(properties, own);
      // Creates no person profile for an installation without an account.
      if (distinctId === anonymousId) properties.$process_person_profile = false;
      record(event, properties);
    },
    identify(account) {
      if (!account || account === distinctId) return;
      distinctId = account;
      record("$create_alias", { distinct_id: account, alias: anonymousId });
    },
    allow(answer) {
      allowed = answer;
      const waiting = held;
      held = [];
      if (answer) waiting.forEach(send);
    },
    shutdown: () => Promise.race([sending, setTimeout(3_000, undefined, { ref: false })]),
  };
}
