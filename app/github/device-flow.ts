/**
 * OAuth device flow: the person types a short code on GitHub's page. The access token is returned to the caller only; it is never stored,
 * logged or part of an error here.
 */
import { setTimeout as pause } from "node:timers/promises";
import { isRecord } from "../common/is-record.ts";
import { GITHUB } from "./links.ts";

/** OAuth scopes that `gh` needs to push, open pull requests and run workflows. */
export const GITHUB_SCOPES = "repo read:org gist workflow";
const GRANT_TYPE = "urn:ietf:params:oauth:grant-type:device_code";
/**
 * Milliseconds for one request, including the reading of its body.
 */
const ANSWER_WITHIN = 30_000;

type Code = "network" | "http" | "disabled" | "client" | "start" | "cancelled" | "expired" | "denied" | "poll";

/** `message` is shown to the person. */
export class GithubOAuthError extends Error {
  override readonly name = "GithubOAuthError";
  readonly code: Code;
  constructor(code: Code, message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * `deviceCode` goes back to GitHub with each poll, while `userCode` is what the person types at
 * `verificationUri`.
 */
export type Device = {
  deviceCode: string;
  userCode: string;
  verificationUri: string;
  /** Polling interval in seconds. */
  interval: number;
  /** Lifetime of the code in seconds. */
  expiresIn: number;
};

type Given = {
  fetch?: typeof fetch;
  baseUrl?: string;
  /** Rejects when the signal aborts. */
  sleep?: (ms: number, signal?: AbortSignal) => Promise<unknown>;
  now?: () => number;
};

/**
 * Rejects as soon as the signal aborts, so a cancelled sign-in doesn't sit out the rest of the
 * interval.
 */
const sleepFor = (ms: number, signal?: AbortSignal) => pause(ms, undefined, { signal });
/**
 * Takes a positive number as given, otherwise `usual`, and raises the result to `least`. With
 * `(value, 900, 30)`, a missing value gives 900 and 10 gives 30.
 */
const seconds = (value: unknown, usual: number, least: number) =>
  Math.max(least, typeof value === "number" && value > 0 ? value : usual);
/**
 * Limits how much of the server's text can get into a message that is shown to the person.
 */
const inShort = (error: unknown) => String(error || "no answer").slice(0, 60);

export function createGithubOAuth({
  fetch = globalThis.fetch,
  baseUrl = `https://${GITHUB}`,
  sleep = sleepFor,
  now = Date.now,
}: Given = {}) {
  // Resolves with any JSON object whatever the HTTP status, because OAuth reports errors such as a
  // pending approval in the body. Callers must therefore look at `error` themselves. A body that
  // isn't JSON throws "http" outside 200 to 299 and otherwise counts as an empty object.
  async function post(path: string, body: Record<string, string>, signal?: AbortSignal): Promise<Record<string, unknown>> {
    // Started before the request and also in force during `answer.text()`, so a body that stalls
    // ends in a "network" error too.
    const late = AbortSignal.timeout(ANSWER_WITHIN);
    const headers = { accept: "application/json", "content-type": "application/json", "user-agent": "Velmo-Desktop" };
    let status: number;
    let text: string;
    try {
      const answer = await fetch(baseUrl + path, {
        method: "POST",
        headers,
        body: JSON.stringify(body),
        signal: signal ? AbortSignal.any([signal, late]) : late,
      });
      status = answer.status;
      text = await answer.text();
    } catch (error) {
      // Node's `fetch` rejects with a general TypeError and puts the useful code, such as
      // ECONNREFUSED, in `cause`. An abort or timeout carries a numeric `code`, which the string
      // test passes over in favour of "no connection".
      const { cause, code } = error as { cause?: { code?: unknown }; code?: unknown };
      const reason = [cause?.code, code].find((one) => typeof one === "string") ?? "no connection";
      throw new GithubOAuthError("network", `Could not reach GitHub: ${reason}. Check your internet connection and try again.`);
    }
    try {
      const said: unknown = JSON.parse(text);
      if (isRecord(said)) return said;
    } catch {
      if (status < 200 || status > 299) throw new GithubOAuthError("http", `GitHub answered ${status}.`);
    }
    return {};
  }

  return {
    // Named errors are checked before the fields, since an error answer has no codes and would
    // otherwise end in the less helpful message about an unexpected answer.
    async startDevice(clientId: string, signal?: AbortSignal): Promise<Device> {
      const said = await post("/login/device/code", { client_id: clientId, scope: GITHUB_SCOPES }, signal);
      const { error, device_code, user_code, verification_uri } = said;
      if (error === "device_flow_disabled") {
        const message =
          "Device Flow is not enabled for Velmo’s GitHub OAuth app. In the app’s GitHub settings, tick “Enable Device Flow”.";
        throw new GithubOAuthError("disabled", message);
      }
      if (error === "incorrect_client_credentials" || error === "unauthorized_client") {
        throw new GithubOAuthError("client", "GitHub does not know this client ID. Check VELMO_GITHUB_CLIENT_ID.");
      }
      if (error) throw new GithubOAuthError("start", `GitHub would not start the sign-in (${inShort(error)}).`);
      if (!device_code || !user_code || !verification_uri) {
        throw new GithubOAuthError("start", "GitHub’s answer was not what was expected.");
      }
      return {
        deviceCode: String(device_code),
        userCode: String(user_code),
        verificationUri: String(verification_uri),
        interval: seconds(said.interval, 5, 1),
        expiresIn: seconds(said.expires_in, 900, 30),
      };
    },

    /**
     * Polls until the person has approved, then returns the access token. Network errors don't end the polling; only the code's expiry, a
     * refusal or `signal` does.
     */
    async pollToken(clientId: string, device: Device, { signal }: { signal?: AbortSignal } = {}): Promise<string> {
      // Counted from this call and not from `startDevice`, so polling should begin as soon as the
      // code has been received.
      const deadline = now() + device.expiresIn * 1_000;
      const question = { client_id: clientId, device_code: device.deviceCode, grant_type: GRANT_TYPE };
      // Called after each wait and each request, the two places where an abort can arrive
      // unnoticed.
      const checkCancelled = () => {
        if (signal?.aborted) throw new GithubOAuthError("cancelled", "Sign-in cancelled.");
      };
      const expired = () => new GithubOAuthError("expired", "The code expired before it was approved. Start again.");
      // The loop has its own copy of `interval`, so slowing down leaves `device` unchanged. It has
      // no end condition: it is left by returning the token or by throwing.
      for (let { interval } = device; ; ) {
        // The wait comes before the first request too, as nobody can have approved yet. A
        // rejection is dropped here because the next line reports the abort as "cancelled".
        await sleep(interval * 1_000, signal).catch(() => {});
        checkCancelled();
        // With a lifetime of 900 and an interval of 5, and answers that take no time, the wait
        // that ends at 900 seconds throws instead of polling again.
        if (now() >= deadline) throw expired();
        // The error becomes a value so that the abort can be checked first: an aborted request
        // also arrives as "network" and would otherwise be treated as a failure worth retrying.
        const said = await post("/login/oauth/access_token", question, signal).catch((error: GithubOAuthError) => error);
        checkCancelled();
        if (said instanceof GithubOAuthError) continue;
        const { access_token: token, error } = said;
        if (typeof token === "string" && token) return token;
        // The slower pace stays for the rest of the loop. From 5 seconds it becomes 10, or 15 if
        // GitHub names 15.
        if (error === "slow_down") interval = Math.max(interval + 5, seconds(said.interval, 0, 0));
        else if (error === "expired_token") throw expired();
        else if (error === "access_denied") throw new GithubOAuthError("denied", "You declined the sign-in on GitHub.");
        else if (error !== "authorization_pending") {
          // An answer with neither token nor error also ends here, with "no answer" as the reason.
          throw new GithubOAuthError("poll", `GitHub ended the sign-in (${inShort(error)}).`);
        }
      }
    },
  };
}

export type GithubOAuth = ReturnType<typeof createGithubOAuth>;

type ClientIdSources = {
  env: NodeJS.ProcessEnv;
  /** Reads the settings file again on each call. */
  readConfig: () => unknown;
  /** Client ID that was set at build time. */
  fallback?: string | undefined;
};

/** Returns the OAuth client ID of Velmo, or null if none is configured. */
export function readClientId({ env, readConfig, fallback }: ClientIdSources): string | null {
  // The order is the precedence: environment, settings file, then build. A value that is missing
  // or malformed doesn't stop the search, so an ID of three characters in the environment gives
  // way to the one in the settings.
  const config = readConfig();
  const candidates = [env.VELMO_GITHUB_CLIENT_ID, isRecord(config) ? config.githubClientId : null, fallback];
  for (const candidate of candidates) {
    const id = typeof candidate === "string" ? candidate.trim() : "";
    if (/^[\w.-]{8,80}$/.test(id)) return id;
  }
  return null;
}
