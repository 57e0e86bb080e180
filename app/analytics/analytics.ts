/** What the shell reports of itself, for people who allow it: through a build's own project key, and never without one. */
import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { trimAddress } from "../flavor.ts";

export const CONFIG_FILE = "analytics-config.json";
const DEFAULT_POSTHOG_HOST = "https://us.i.posthog.com";
/** Events of a start wait until the studio has said whether the person allows them. */
const MAX_HELD = 100;

type Properties = Record<string, unknown>;
export type Analytics = {
  capture: (event: string, properties?: Properties) => void;
  /** From now on speaks as this account. Signing out changes nothing. */
  identify: (account: string | null) => void;
  /** Whether the person who is signed in allows it. Until somebody does, nothing leaves this computer. */
  allow: (allowed: boolean) => void;
  /** Sends what is left; never fails. */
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
    // The environment alone decides.
  }
  const text = (value: unknown) => (typeof value === "string" ? value.trim() : "");
  return {
    key: text(env.VELMO_POSTHOG_KEY) || text(file.posthogKey) || null,
    host: trimAddress(text(env.VELMO_POSTHOG_HOST) || text(file.posthogHost) || DEFAULT_POSTHOG_HOST),
  };
}

/** The anonymous name of this installation. One that can't be kept holds for this run. */
export function installId(userDataDir: string): string {
  const file = join(userDataDir, "analytics-id");
  try {
    const known = readFileSync(file, "utf8").trim();
    if (/^[0-9a-f-]{36}$/.test(known)) return known;
  } catch {
    // A first run.
  }
  const id = randomUUID();
  try {
    mkdirSync(userDataDir, { recursive: true });
    writeFileSync(file, `${id}\n`);
  } catch (error) {
    console.warn("[velmo] the installation's id could not be kept:", (error as Error).message);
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
  /** One after the other: an account has to be known before what it does. */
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
    // The service is not to look up where the person lives.
    const properties = { ...own, $geoip_disable: true };
    send({ event, distinct_id: distinctId, properties, timestamp: new Date().toISOString() });
  }

  return {
    capture(event, own) {
      const properties: Properties = { platform: "desktop", app_version: version, os: process.platform, arch: process.arch };
      Object.assign(properties, own);
      // An installation without an account gets no profile of a person.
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
