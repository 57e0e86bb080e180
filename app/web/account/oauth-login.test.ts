/*
 * Checks when and how `waitForOAuthLogin` ends a sign-in. Each row describes the behavior of the
 * server, the popup and the claim; `outcome` plays it through with fake timers and returns the
 * result together with the second at which it came. Every row also checks that `done` is called
 * exactly once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { waitForOAuthLogin } from "./oauth-login.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const never = () => new Promise<string>(() => {});
/**
 * The message has to be one that `isConnectionError` recognizes. Otherwise the sign-in would end
 * at once instead of redeeming the claim.
 */
const lost = () => Promise.reject(new Error("RPC session was closed"));

type Case = {
  wait?: () => Promise<string>;
  /** Result of `redeem` by the number of seconds since the start. */
  redeem?: (second: number) => Promise<string | null>;
  closedAfter?: number;
  inSystemBrowser?: boolean;
  claim?: string;
};
async function outcome({ wait = never, redeem = never, closedAfter = Infinity, inSystemBrowser, claim = "claim" }: Case) {
  const begin = Date.now();
  const second = () => (Date.now() - begin) / 1000;
  const done = vi.fn();
  const popup = {
    get closed() {
      return second() >= closedAfter;
    },
  };
  const login = waitForOAuthLogin({ popup, wait, claim, redeem: () => redeem(second()), done, inSystemBrowser });
  let result = "still waiting";
  login.promise.then(
    (token) => (result = `${token} after ${Math.round(second())} s`),
    (error) => (result = `${error.message} (${Math.round(second())} s)`),
  );
  // Goes past the 600-second deadline, so a case that should time out has done so before `cancel`
  // is called. Only a sign-in that is still waiting is ended by `cancel`, hence the 700 s in the
  // last row.
  await vi.advanceTimersByTimeAsync(700_000);
  login.cancel();
  // Lets the promise callbacks run, so that `result` is set before it is returned.
  await vi.advanceTimersByTimeAsync(0);
  expect(done).toHaveBeenCalledTimes(1);
  return result;
}

// In the row that ends after 15 s, redeeming fails once a second up to second 9, gives null from
// 10 to 14 and the token at 15. The connection is back within the 20-second retry window, so the
// sign-in survives.
test.each<[string, Case, string]>([
  ["the server reports the end of the sign-in", { wait: async () => "token" }, "token after 0 s"],
  ["closing the popup cancels the sign-in", { closedAfter: 3, redeem: async () => null }, "Sign-in was cancelled. (3 s)"],
  ["closing the popup after the sign-in doesn't cancel it", { closedAfter: 3, redeem: async () => "token" }, "token after 3 s"],
  [
    "after a lost connection, the claim is redeemed",
    { wait: lost, redeem: (second) => (second < 10 ? lost() : Promise.resolve(second < 15 ? null : "token")) },
    "token after 15 s",
  ],
  [
    "fails if the connection doesn't come back",
    { wait: lost, redeem: lost },
    "Connection lost. Wait a moment and try again. (20 s)",
  ],
  ["without a claim, a lost connection ends the sign-in", { wait: lost, claim: "" }, "RPC session was closed (0 s)"],
  [
    "in the system browser, only the timeout ends the sign-in",
    { wait: lost, closedAfter: 0, inSystemBrowser: true, redeem: async () => null },
    "Sign-in took too long. Try again. (600 s)",
  ],
  [
    "the server's error message is preserved",
    { wait: () => Promise.reject(new Error("No such provider.")) },
    "No such provider. (0 s)",
  ],
  ["cancelled with the button", {}, "Sign-in was cancelled. (700 s)"],
])("%s", async (_name, given, expected) => {
  expect(await outcome(given)).toBe(expected);
});
