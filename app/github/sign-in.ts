/**
 * Knows who is signed in to GitHub, and signs the person in without a terminal. What `gh` says counts: it has the token in the end,
 * and Git gets it from there.
 */
import type { GithubSignIn, GithubStatus } from "../bridge/records.ts";
import type { createPasswordVault } from "../common/password-vault.ts";
import { type GithubOAuth, GithubOAuthError } from "./device-flow.ts";
import type { RunCommand } from "./gh.ts";
import { readGhAccount } from "./gh-account.ts";
import { GITHUB } from "./links.ts";

export const INSTALL_URL = "https://cli.github.com/";
const CACHE_MS = 300_000;
const UNCONFIGURED =
  "GitHub sign-in is not set up in this build of Velmo. Set VELMO_GITHUB_CLIENT_ID to the client ID of Velmo’s GitHub OAuth app (with Device Flow enabled).";
const NOT_ACCEPTED = "GitHub approved the sign-in, but the GitHub CLI would not accept it. Try again.";
/** `gh` heeds a token in such a variable alone, also one that is long over. */
const heldBy = (variable: string) =>
  `GitHub approved the sign-in, but the variable ${variable} on this computer holds another one. Remove it, then start Velmo again.`;

type Given = {
  run: RunCommand;
  oauth: GithubOAuth;
  /** By what GitHub knows this application. */
  clientId: () => string | null;
  vault: Pick<ReturnType<typeof createPasswordVault>, "get" | "set" | "delete">;
  /** Opens GitHub's page for the code in the person's browser. */
  openUrl: (url: string) => void;
  /** Whether GitHub answers at all. */
  isReachable: () => Promise<boolean>;
  onChange: (status: GithubStatus) => void;
  onSignIn: (state: GithubSignIn) => void;
  now?: () => number;
  ttlMs?: number;
};

type SignInAnswer =
  { ok: true; already?: true } | { ok: false; unconfigured: true } | { ok: false; missing: true; installUrl: string };

export function createGithubAuth(given: Given) {
  const { run, oauth, clientId, vault, openUrl, isReachable, onChange, onSignIn, now = Date.now, ttlMs = CACHE_MS } = given;
  let known: GithubStatus | null = null;
  let reading: Promise<GithubStatus> | null = null;
  let login: AbortController | null = null;
  let lastState: GithubSignIn | null = null;
  /** In this run `gh` has got the kept token already, or the person has decided anew. */
  let resynced = false;

  /** Answers why `gh` doesn't take the token; null when it did. */
  async function syncToGh(token: string): Promise<string | null> {
    const options = { input: `${token}\n`, timeoutMs: 30_000 };
    const { code, stderr } = await run("gh", ["auth", "login", "--hostname", GITHUB, "--with-token"], options);
    const [, variable] = /value of the (\w+) environment variable/.exec(stderr) ?? [];
    if (code !== 0) return variable ? heldBy(variable) : NOT_ACCEPTED;
    await run("gh", ["auth", "setup-git", "--hostname", GITHUB]);
    return null;
  }

  async function check(): Promise<GithubStatus> {
    const status = (signedIn: boolean, user: string | null) => ({ signedIn, user, host: GITHUB, checkedAt: now() });
    let account = await readGhAccount(run);
    if (!account) return { ...status(false, null), installed: false, installUrl: INSTALL_URL };
    if (account.unsure && !(await isReachable())) {
      // Nobody was asked, so what was known still holds, no longer than before; an account that nothing speaks against is one.
      if (known?.installed) return known;
      return { ...status(true, null), installed: true, checkedAt: 0 };
    }
    const token = account.signedIn || resynced || login ? null : vault.get(GITHUB);
    if (token) {
      // A new installation, or an emptied keychain, has lost it.
      if ((await syncToGh(token)) === null) {
        resynced = true;
        account = (await readGhAccount(run)) ?? account;
      } else if (await isReachable()) resynced = true;
      // GitHub wasn't there to be asked: the next question tries again.
      else return { ...status(false, null), installed: true, checkedAt: 0 };
    }
    return { ...status(account.signedIn, account.user), installed: true };
  }

  function refresh(): Promise<GithubStatus> {
    reading ??= check()
      .then((status) => {
        const before = known;
        known = status;
        const { installed, signedIn, user } = status;
        if (before?.installed !== installed || before.signedIn !== signedIn || before.user !== user) onChange(status);
        return status;
      })
      .finally(() => {
        reading = null;
      });
    return reading;
  }

  /** What a step changed is read after it: a reading under way may have begun before. */
  async function readAnew(): Promise<GithubStatus> {
    await reading;
    return refresh();
  }

  const get = async ({ force = false } = {}): Promise<GithubStatus> =>
    known && !force && now() - known.checkedAt < ttlMs ? known : refresh();

  function tell(state: GithubSignIn) {
    lastState = state;
    onSignIn(state);
  }

  async function goThrough(id: string, signal: AbortSignal): Promise<GithubSignIn> {
    try {
      const device = await oauth.startDevice(id, signal);
      if (signal.aborted) return { phase: "cancelled" };
      tell({ phase: "code", code: device.userCode, url: device.verificationUri });
      openUrl(device.verificationUri);
      const token = await oauth.pollToken(id, device, { signal });
      vault.set(GITHUB, token);
      const problem = await syncToGh(token);
      if (problem) return { phase: "error", message: problem };
      resynced = true;
      return { phase: "done", status: await readAnew() };
    } catch (error) {
      if (signal.aborted) return { phase: "cancelled" };
      return { phase: "error", message: error instanceof GithubOAuthError ? error.message : "GitHub sign-in did not finish." };
    }
  }

  async function signIn(): Promise<SignInAnswer> {
    if (login) return { ok: true, already: true };
    const id = clientId();
    if (!id) {
      tell({ phase: "unconfigured", message: UNCONFIGURED });
      return { ok: false, unconfigured: true };
    }
    // From here on a second call finds this one.
    const current = new AbortController();
    login = current;
    const { installed } = await refresh();
    if (!installed) {
      login = null;
      tell({ phase: "missing", installUrl: INSTALL_URL });
      return { ok: false, missing: true, installUrl: INSTALL_URL };
    }
    tell({ phase: "starting" });
    void goThrough(id, current.signal).then((end) => {
      login = null;
      tell(end);
    });
    return { ok: true };
  }

  return {
    get,
    signIn,

    cancel() {
      login?.abort();
      return { ok: true };
    },

    async signOut(): Promise<GithubStatus> {
      vault.delete(GITHUB);
      resynced = true;
      await run("gh", ["auth", "logout", "--hostname", GITHUB], { timeoutMs: 20_000 });
      return readAnew();
    },

    /** Whether GitHub can be used now. Where it can't, a sign-in has begun, and `state` says how far it is. */
    async ensure(): Promise<{ ready: boolean; status: GithubStatus; state?: GithubSignIn }> {
      const status = await get();
      if (status.installed && status.signedIn) return { ready: true, status };
      await signIn();
      return { ready: false, status, ...(lastState && { state: lastState }) };
    },
  };
}

export type GithubAuth = ReturnType<typeof createGithubAuth>;
