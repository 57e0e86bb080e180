import { isConnectionError } from "../foundation/errors.ts";

export const SIGN_IN_CANCELLED_MESSAGE = "Sign-in was cancelled.";
export const SIGN_IN_TOO_LONG_MESSAGE = "Sign-in took too long. Try again.";
export const SIGN_IN_CONNECTION_LOST_MESSAGE = "Connection lost. Wait a moment and try again.";
export const SIGN_IN_DEADLINE_MS = 600_000;
export const SIGN_IN_RETRY_WINDOW_MS = 20_000;
export const SYSTEM_BROWSER_CLAIM_MS = 2_000;
const POPUP_CLAIM_MS = 1_000;
const RECONNECT_MS = 1_000;

type Options = {
  popup: { readonly closed: boolean };
  /** Resolves with the token when the server reports the end of the sign-in. */
  wait: () => PromiseLike<string>;
  /** Redeemable for the token after the connection or the popup was lost. */
  claim?: string;
  redeem: (claim: string) => PromiseLike<string | null>;
  /** Called once when the sign-in has ended, successfully or not. */
  done?: () => void;
  /** The sign-in continues in the system browser, so a closed popup doesn't mean that it was cancelled. */
  inSystemBrowser?: boolean;
  pollMs?: number;
  retryMs?: number;
  sleep?: (ms: number) => Promise<unknown>;
  now?: () => number;
};

const asError = (error: unknown) => (error instanceof Error ? error : new Error("Could not sign in"));

/** Waits for the end of an OAuth sign-in. If the popup was closed or the connection lost, polls the server with `claim`. */
export function waitForOAuthLogin({
  popup,
  wait,
  claim,
  redeem,
  done,
  inSystemBrowser = false,
  pollMs = 500,
  retryMs = SIGN_IN_RETRY_WINDOW_MS,
  sleep = (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  now = Date.now,
}: Options): { promise: Promise<string>; cancel: () => void } {
  const deadline = now() + SIGN_IN_DEADLINE_MS;
  let state: "waiting" | "claiming" | "ended" = "waiting";
  let settle: { resolve: (token: string) => void; reject: (error: Error) => void };
  const promise = new Promise<string>((resolve, reject) => {
    settle = { resolve, reject };
  });

  function end(outcome: string | Error) {
    if (state === "ended") return;
    state = "ended";
    done?.();
    if (typeof outcome === "string") settle.resolve(outcome);
    else settle.reject(outcome);
  }
  const ended = () => state === "ended";

  function isClosed() {
    try {
      return popup.closed;
    } catch {
      return false;
    }
  }

  async function startClaiming(reason: Error) {
    if (state !== "waiting") return;
    if (!claim) return end(reason);
    state = "claiming";
    let retryUntil = now() + retryMs;
    while (!ended()) {
      try {
        const token = await redeem(claim);
        if (token) return end(token);
        if (!inSystemBrowser && isClosed()) return end(new Error(SIGN_IN_CANCELLED_MESSAGE));
        if (now() >= deadline) return end(new Error(SIGN_IN_TOO_LONG_MESSAGE));
        retryUntil = now() + retryMs;
        await sleep(inSystemBrowser ? SYSTEM_BROWSER_CLAIM_MS : POPUP_CLAIM_MS);
      } catch (error) {
        if (!isConnectionError(error)) return end(asError(error));
        if (now() >= retryUntil) return end(new Error(SIGN_IN_CONNECTION_LOST_MESSAGE));
        await sleep(RECONNECT_MS);
      }
    }
  }

  async function watchPopup() {
    while (state === "waiting") {
      await sleep(pollMs);
      if (isClosed()) void startClaiming(new Error(SIGN_IN_CANCELLED_MESSAGE));
    }
  }

  async function listen() {
    try {
      end(await wait());
    } catch (error) {
      if (isConnectionError(error)) void startClaiming(asError(error));
      else end(asError(error));
    }
  }

  void watchPopup();
  void listen();
  return { promise, cancel: () => end(new Error(SIGN_IN_CANCELLED_MESSAGE)) };
}
