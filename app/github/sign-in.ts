/** GitHub sign-in without a terminal. `gh` is the source of truth: it stores the token, and Git gets the token from `gh`. */
import type { GitHubSignInState, GithubStatus } from "../bridge/records.ts";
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
/** With a token in an environment variable, `gh` uses only this token, even if it has expired. */
const otherTokenMessage = (variable: string) =>
  `GitHub approved the sign-in, but the variable ${variable} on this computer holds another one. Remove it, then start Velmo again.`;

type Given = {
  run: RunCommand;
  oauth: GithubOAuth;
  /** Returns the OAuth client ID. */
  clientId: () => string | null;
  vault: Pick<ReturnType<typeof createPasswordVault>, "get" | "set" | "delete">;
  /** Opens GitHub's page for the code in the system browser. */
  openUrl: (url: string) => void;
  /** Returns whether GitHub responds to a request. */
  isReachable: () => Promise<boolean>;
  onChange: (status: GithubStatus) => void;
  onSignIn: (state: GitHubSignInState) => void;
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
  let lastState: GitHubSignInState | null = null;
  /** Whether the stored token needs no sync to `gh` any more: synced or rejected in this run, or the person has signed in or out since. */
  let resynced = false;

  /** Passes the token to `gh`. Returns an error message, or null on success. */
  async function syncToGh(token: string): Promise<string | null> {
    const options = { input: `${token}\n`, timeoutMs: 30_000 };
    const { code, stderr } = await run("gh", ["auth", "login", "--hostname", GITHUB, "--with-token"], options);
    const [, variable] = /value of the (\w+) environment variable/.exec(stderr) ?? [];
    if (code !== 0) return variable ? otherTokenMessage(variable) : NOT_ACCEPTED;
    await run("gh", ["auth", "setup-git", "--hostname", GITHUB]);
    return null;
  }

  async function check(): Promise<GithubStatus> {
    const status = (signedIn: boolean, user: string | null) => ({ signedIn, user, host: GITHUB, checkedAt: now() });
    let account = await readGhAccount(run);
    if (!account) return { ...status(false, null), installed: false, installUrl: INSTALL_URL };
    if (account.unsure && !(await isReachable())) {
      // Offline: `gh` couldn't check the token. Return the last status, which expires as before. Without one, assume that the account is
      // valid, and check again at the next call.
      if (known?.installed) return known;
      return { ...status(true, null), installed: true, checkedAt: 0 };
    }
    const token = account.signedIn || resynced || login ? null : vault.get(GITHUB);
    if (token) {
      // `gh` has lost its token, for example because it was reinstalled or the keychain was cleared.
      if ((await syncToGh(token)) === null) {
        resynced = true;
        account = (await readGhAccount(run)) ?? account;
      } else if (await isReachable()) resynced = true;
      // Offline: the next call tries again.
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

  /** Waits for a read that is already running, then reads again: the running one may have started before the change. */
  async function refreshAfterChange(): Promise<GithubStatus> {
    await reading;
    return refresh();
  }

  const get = async ({ force = false } = {}): Promise<GithubStatus> =>
    known && !force && now() - known.checkedAt < ttlMs ? known : refresh();

  function tell(state: GitHubSignInState) {
    lastState = state;
    onSignIn(state);
  }

  async function runDeviceFlow(id: string, signal: AbortSignal): Promise<GitHubSignInState> {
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
      return { phase: "done", status: await refreshAfterChange() };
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
    // Set before the first `await`, so that a second call finds this sign-in.
    const current = new AbortController();
    login = current;
    const { installed } = await refresh();
    if (!installed) {
      login = null;
      tell({ phase: "missing", installUrl: INSTALL_URL });
      return { ok: false, missing: true, installUrl: INSTALL_URL };
    }
    tell({ phase: "starting" });
    void runDeviceFlow(id, current.signal).then((end) => {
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

    /** Signs out the account of the last status. Returns the new status: `gh` may still be signed in, with this or another account. */
    async signOut(): Promise<GithubStatus> {
      vault.delete(GITHUB);
      resynced = true;
      const logout = ["auth", "logout", "--hostname", GITHUB];
      // With several accounts, `gh` needs `--user`. Versions of `gh` with only one account reject it.
      const user = known?.user ? ["--user", known.user] : [];
      const { stderr } = await run("gh", [...logout, ...user], { timeoutMs: 20_000 });
      if (/unknown flag: --user/.test(stderr)) await run("gh", logout, { timeoutMs: 20_000 });
      return refreshAfterChange();
    },

    /** Returns whether GitHub is ready to use. If not, starts a sign-in and returns its progress in `state`. */
    async ensure(): Promise<{ ready: boolean; status: GithubStatus; state?: GitHubSignInState }> {
      const status = await get();
      if (status.installed && status.signedIn) return { ready: true, status };
      await signIn();
      return { ready: false, status, ...(lastState && { state: lastState }) };
    },
  };
}

export type GithubAuth = ReturnType<typeof createGithubAuth>;
