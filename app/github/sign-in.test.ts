/*
 * Tests the GitHub sign-in with its real modules against a local server and a `gh` command that is
 * put on the PATH. Both are new for each test. A test sets the server's replies in
 * `github.answers` and changes how `gh` behaves with `set` and `unset`. `start` then creates a
 * sign-in that records its states, status changes and opened pages for the test to compare. The
 * last three tests call the parsers, the token polling and the client ID lookup directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeGh, startCodePages, TOKEN } from "../../tests/github-sign-in.ts";
import type { GitHubSignInState, GithubStatus } from "../bridge/records.ts";
import { createGithubOAuth, type Device, readClientId } from "./device-flow.ts";
import { runCommand } from "./gh.ts";
import { parseAuthJson, parseAuthText } from "./gh-account.ts";
import { createGithubAuth } from "./sign-in.ts";

let github: Awaited<ReturnType<typeof startCodePages>>;
let gh: ReturnType<typeof makeGh>;
beforeEach(async () => {
  github = await startCodePages();
  gh = makeGh();
  // `runCommand` gets no path to `gh`, so the PATH decides which one runs.
  vi.stubEnv("PATH", gh.path);
});
afterEach(() => vi.unstubAllEnvs());

/** Creates a sign-in with the real modules, but without delays. */
function start({ clientId = "client-1234" as string | null, kept = new Map<string, string>() } = {}) {
  const told: GitHubSignInState[] = [];
  const changes: GithubStatus[] = [];
  const opened: string[] = [];
  // Waits 5 ms whatever the interval is. The rejection on abort matters for `cancel`: it ends the
  // wait, and the sign-in then reports `cancelled`.
  const sleep = (_ms: number, signal?: AbortSignal) =>
    new Promise((resolve, reject) => {
      setTimeout(resolve, 5);
      signal?.addEventListener("abort", reject);
    });
  const auth = createGithubAuth({
    run: runCommand,
    oauth: createGithubOAuth({ baseUrl: github.base, sleep }),
    clientId: () => clientId,
    vault: {
      get: (id) => kept.get(id) ?? null,
      // `Map.set` returns the map, which is truthy, so this reports success.
      set: (id, secret) => Boolean(kept.set(id, String(secret))),
      delete: (id) => kept.delete(id),
    },
    openUrl: (url) => void opened.push(url),
    isReachable: () =>
      fetch(github.base).then(
        () => true,
        () => false,
      ),
    onChange: (status) => void changes.push(status),
    onSignIn: (state) => void told.push(state),
  });
  const phases = () => told.map(({ phase }) => phase);
  // Waits until the last state is neither `starting` nor `code`. `signIn` reports `starting`
  // before it resolves, so after a started sign-in this can't return the end of the one before.
  const ended = async () => {
    await expect.poll(() => phases().at(-1)).not.toMatch(/starting|code/);
    return told.at(-1)!;
  };
  return { auth, told, changes, opened, phases, ended, kept };
}

test("an approved code signs gh in, also after network errors, and the token goes nowhere else", async () => {
  const { auth, told, changes, opened, phases, ended, kept } = start();
  // Only the last answer carries the token. The pending one, the two failures and `slow_down` must
  // each lead to another poll instead of ending the sign-in.
  github.answers = [{ error: "authorization_pending" }, "lost", 502, { error: "slow_down" }, { access_token: TOKEN }];
  // `ensure` doesn't wait for the approval, so its state is still `starting`. The `signIn` below
  // then finds the same sign-in running, which is why only one code is requested.
  expect(await auth.ensure()).toMatchObject({ ready: false, state: { phase: "starting" } });
  expect(await auth.signIn()).toEqual({ ok: true, already: true });
  expect(await ended()).toMatchObject({ phase: "done", status: { signedIn: true, user: "ada" } });
  expect(phases()).toEqual(["starting", "code", "done"]);
  expect(told[1]).toEqual({ phase: "code", code: "TEAP-0T42", url: `${github.base}/login/device` });
  expect(opened).toEqual([`${github.base}/login/device`]);
  expect(github.asked.filter(({ path }) => path.endsWith("/code"))).toHaveLength(1);
  expect(gh.read("token")).toBe(`${TOKEN}\n`);
  expect([...kept.values()]).toEqual([TOKEN]);
  // The token reaches `gh` through standard input, so it must not show up in the recorded calls,
  // nor in anything that the windows are told.
  expect(JSON.stringify([told, changes]) + gh.read("calls")).not.toContain(TOKEN);
  expect(await auth.ensure()).toMatchObject({ ready: true });

  expect(await auth.signOut()).toMatchObject({ installed: true, signedIn: false });
  // A token left in the vault could sign `gh` in again after a restart.
  expect(kept.size).toBe(0);
});

test("a failed sign-in returns the reason, and the next one can start", async () => {
  const { auth, ended, phases } = start();
  // The third case has an error code without a message of its own: it is quoted, cut from 99 to 60
  // characters.
  const outcomes = [
    [{ error: "access_denied" }, "You declined the sign-in on GitHub."],
    [{ error: "expired_token" }, "The code expired before it was approved. Start again."],
    [{ error: "x".repeat(99) }, `GitHub ended the sign-in (${"x".repeat(60)}).`],
  ] as const;
  // One `auth` serves all rounds, so each round also shows that a failed sign-in doesn't block the
  // next.
  for (const [answer, message] of outcomes) {
    github.answers = [answer];
    await auth.signIn();
    expect(await ended()).toEqual({ phase: "error", message });
  }
  github.answers = [{ error: "authorization_pending" }];
  await auth.signIn();
  // Cancels only once the code is out, so that the abort comes after `startDevice` has finished.
  await expect.poll(() => phases().at(-1)).toBe("code");
  auth.cancel();
  expect(await ended()).toEqual({ phase: "cancelled" });

  // From here the server approves, so the flow gets as far as `gh auth login`, which fails.
  // Without a text from `gh`, the general message appears. With the text below, the name of the
  // variable is taken from it.
  gh.set("refuses");
  github.approve();
  await auth.signIn();
  expect(await ended()).toMatchObject({ phase: "error", message: expect.stringContaining("would not accept it") });
  gh.set("refuses", "The value of the GITHUB_TOKEN environment variable is being used for authentication.");
  await auth.signIn();
  expect(await ended()).toMatchObject({ phase: "error", message: expect.stringContaining("the variable GITHUB_TOKEN") });
  // `gh` is still installed, so the sign-in starts and then fails at its first request, the one
  // for a code.
  github.stop();
  await auth.signIn();
  expect(await ended()).toEqual({
    phase: "error",
    message: "Could not reach GitHub: ECONNREFUSED. Check your internet connection and try again.",
  });
});

test("without gh or a client ID, the sign-in reports what is missing", async () => {
  // The client ID is checked before `signIn` looks for `gh`, so this state is `unconfigured` and
  // not `missing`.
  expect(await start({ clientId: null }).auth.ensure()).toMatchObject({ ready: false, state: { phase: "unconfigured" } });
  vi.stubEnv("PATH", "/nowhere");
  const installUrl = "https://cli.github.com/";
  const { auth, phases } = start();
  expect(await auth.get()).toMatchObject({ installed: false, signedIn: false, installUrl });
  expect(await auth.signIn()).toEqual({ ok: false, missing: true, installUrl });
  // `starting` is reported only after `gh` was found, so `missing` is the single state.
  expect(phases()).toEqual(["missing"]);
});

test("a gh without a token gets the stored one, once GitHub is reachable, and only once", async () => {
  const { auth } = start({ kept: new Map([["github.com", TOKEN]]) });
  // With GitHub unreachable, a refused token isn't given up: the status gets `checkedAt: 0`, and
  // the vault keeps its token.
  github.stop();
  gh.set("refuses");
  expect(await auth.get()).toMatchObject({ installed: true, signedIn: false });
  gh.unset("refuses");
  // No `force` is needed: with `checkedAt: 0`, the last status has already expired, so this call
  // reads again and passes the token on.
  expect(await auth.get()).toMatchObject({ signedIn: true, user: "ada" });
  gh.unset("account");
  expect(await auth.get({ force: true })).toMatchObject({ signedIn: false });
  // The two logins are the refused one and the accepted one. The last read found no account
  // either, but by then the stored token counted as synced.
  expect(gh.read("calls").match(/auth login/g)).toHaveLength(2);
});

test("an invalid account in gh counts as signed out only while GitHub is reachable", async () => {
  gh.set("account", "ada");
  const { auth, changes } = start();
  expect(await auth.get()).toMatchObject({ signedIn: true, user: "ada" });
  gh.set("broken");
  expect(await auth.get({ force: true })).toMatchObject({ signedIn: false });
  gh.unset("broken");
  await auth.get({ force: true });
  gh.set("broken");
  github.stop();
  // Offline, the last status is returned as it is. That is no change, so the list below has three
  // entries for four forced or first reads that differ and this one.
  expect(await auth.get({ force: true })).toMatchObject({ signedIn: true, user: "ada" });
  expect(changes.map(({ signedIn }) => signedIn)).toEqual([true, false, true]);
  // This new sign-in has no last status. Offline, it assumes that the account is valid instead of
  // asking for a sign-in.
  expect(await start().auth.ensure()).toMatchObject({ ready: true });
});

test("signing out removes one of several accounts in gh", async () => {
  gh.set("account", "ada\ngrace\n");
  const { auth } = start();
  // Has to come first: `signOut` names the user of the last status to `gh`, here ada. The status
  // it returns names grace, whom the second call signs out.
  expect(await auth.get()).toMatchObject({ user: "ada" });
  expect(await auth.signOut()).toMatchObject({ signedIn: true, user: "grace" });
  expect(await auth.signOut()).toMatchObject({ signedIn: false });
});

test("the JSON and the text output of gh are parsed", () => {
  const ada = { state: "success", login: "ada" };
  const grace = { state: "success", login: "grace", active: true };
  const hosts = (...accounts: object[]) => parseAuthJson(JSON.stringify({ hosts: { "github.com": accounts } }));
  // The `active` flag decides, not the order: grace comes second.
  expect(hosts(ada, grace)).toMatchObject({ signedIn: true, user: "grace" });
  // A timeout says nothing about the token, so the result is `unsure`, and the caller then checks
  // whether GitHub is reachable.
  expect(hosts({ ...ada, state: "timeout" })).toMatchObject({ signedIn: false, unsure: true });
  expect(parseAuthJson('{"hosts":{}}')).toMatchObject({ signedIn: false, unsure: false });
  // Null means that the output wasn't understood, unlike the result above for a `gh` without
  // accounts.
  expect(parseAuthJson("[]")).toBeNull();
  expect(parseAuthText("✓ Logged in to github.com account (ada) (keyring)")).toMatchObject({ signedIn: true, user: "ada" });
  expect(parseAuthText("You are not logged into any GitHub hosts.")).toMatchObject({ signedIn: false, unsure: false });
});

test("polling respects GitHub's interval and the code's expiry", async () => {
  // This clock moves only while `sleep` runs, so the test takes no real time and the waits are
  // exact.
  let time = 0;
  const waits: number[] = [];
  const sleep = async (ms: number) => {
    waits.push(ms / 1_000);
    time += ms;
  };
  const oauth = createGithubOAuth({ baseUrl: github.base, sleep, now: () => time });
  // Both values are too low and get raised: the interval from 0 to 5 seconds, the expiry from 10
  // to 30.
  Object.assign(github.device, { interval: 0, expires_in: 10 });
  const device: Device = await oauth.startDevice("client-1234");
  expect(device).toMatchObject({ interval: 5, expiresIn: 30 });
  github.answers = [{ error: "slow_down" }, { error: "slow_down" }, { error: "authorization_pending" }];
  await expect(oauth.pollToken("client-1234", device)).rejects.toMatchObject({ code: "expired" });
  // Each `slow_down` adds 5 seconds. The polls come at 5 and 15 seconds. The third wait ends at
  // 30, when the code has expired, so no third request is sent and the last answer stays unused.
  expect(waits).toEqual([5, 10, 15]);
  expect(github.asked.filter(({ path }) => path.endsWith("/access_token"))).toHaveLength(2);
});

// The environment comes first, then the config file, then the build's own ID. Spaces around a
// value are removed, and a value that doesn't look like a client ID is skipped.
test.each([
  [{ VELMO_GITHUB_CLIENT_ID: " Iv1.abcdef " }, { githubClientId: "from-the-file" }, "Iv1.abcdef"],
  [{ VELMO_GITHUB_CLIENT_ID: "short" }, { githubClientId: "from-the-file" }, "from-the-file"],
  [{}, undefined, "of-the-build"],
])("the client id of %o and %o is %s", (env, config, id) => {
  expect(readClientId({ env, readConfig: () => config, fallback: "of-the-build" })).toBe(id);
});
