import { createListeners } from "../../../common/listeners.ts";
import { isConnectionError, isInvalidSessionError } from "../errors.ts";
import { clearQueries } from "../query-cache.ts";
import { getBrowserKey } from "./browser-key.ts";
import type { AccountStub, RootStub } from "./rpc-session.ts";

export type SessionState = {
  readonly token: string | null;
  /** Stub of the signed-in account. Null while signed out. */
  readonly authenticatedApi: AccountStub | null;
  /** The stored token is being checked for the first time. */
  readonly isLoading: boolean;
  /** Why the token could not be checked. The token stays stored. */
  readonly error: string | null;
};
const SIGNED_OUT: SessionState = { token: null, authenticatedApi: null, isLoading: false, error: null };
export const SERVER_UNREACHABLE = "Can't reach the server.";
const TRIES = 3;
/** Timeout in ms for the server's answer when signing out. A dead connection must not keep the person signed in. */
const LOGOUT_TIMEOUT_MS = 3_000;

type Collaborators = {
  getToken: () => string | null;
  clearToken: () => void;
  /** Reads the stored token again, which another window may have changed. */
  rereadToken: () => Promise<string | null>;
  /** Called after this window signed in or out, to notify the other windows. */
  tellOthers?: () => void;
};
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const release = (stub: AccountStub | null) => {
  try {
    stub?.[Symbol.dispose]();
  } catch {
    // The stub was already disposed of with its connection.
  }
};

/**
 * Sign-in state. Checks the stored token at start and on every new connection, while the old state stays on screen. The newest sign-in or
 * sign-out wins: results of older attempts are ignored.
 */
export function createSession({ getToken, clearToken, rereadToken, tellOthers = () => {} }: Collaborators) {
  const { subscribe, tell } = createListeners();
  let state: SessionState = getToken() ? { ...SIGNED_OUT, isLoading: true } : SIGNED_OUT;
  let root: RootStub | null = null;
  let held: { api: AccountStub; token: string } | null = null;
  let generation = 0;
  /** Tokens that were signed out here, but perhaps not on the server. */
  const pendingLogouts = new Set<string>();

  function change(next: SessionState) {
    if (next === SIGNED_OUT) clearQueries();
    state = next;
    tell();
  }

  async function restore(token: string) {
    const mine = ++generation;
    // Check in the background if the person is signed in already, or if only an unavailable server prevented it.
    const refresh = held?.token === token || (state.error !== null && state.token === token);
    if (!refresh) {
      clearQueries();
      release(held?.api ?? null);
      held = null;
      change({ ...state, authenticatedApi: null, isLoading: true, error: null });
    }
    for (let attempt = 1; mine === generation && root; attempt++) {
      try {
        const api = (await root.authenticate(token, getBrowserKey())) as unknown as AccountStub;
        if (mine !== generation) return release(api);
        if (held && held.api !== api) release(held.api);
        held = { api, token };
        return change({ token, authenticatedApi: api, isLoading: false, error: null });
      } catch (error) {
        if (mine !== generation) return;
        if (isInvalidSessionError(error)) {
          const saved = await rereadToken();
          if (mine !== generation) return;
          // Another window has signed in, possibly with another account.
          if (saved && saved !== token) return restore(saved);
          clearToken();
          held = null;
          return change(SIGNED_OUT);
        }
        if (!refresh && attempt === TRIES) {
          const sentence = (!isConnectionError(error) && error instanceof Error && error.message) || SERVER_UNREACHABLE;
          return change({ token, authenticatedApi: null, isLoading: false, error: sentence });
        }
        await pause(Math.min(400 * attempt, 10_000));
      }
    }
  }

  async function endOnServer(token: string) {
    pendingLogouts.add(token);
    try {
      const api = (await root?.authenticate(token)) as unknown as AccountStub | undefined;
      await api?.logout();
      release(api ?? null);
      if (api) pendingLogouts.delete(token);
    } catch (error) {
      if (isInvalidSessionError(error)) pendingLogouts.delete(token);
    }
  }

  return {
    get: () => state,
    subscribe,

    /** Authenticates on a new connection. All stubs of the old connection are invalid. */
    connect(stub: RootStub) {
      root = stub;
      release(held?.api ?? null);
      for (const token of pendingLogouts) void endOnServer(token);
      const token = getToken();
      if (token) return restore(token);
      generation++;
      held = null;
      change(SIGNED_OUT);
    },

    /** Signs in with a token that the caller has stored. */
    async login(token: string) {
      tellOthers();
      await restore(token);
    },

    /** Call this after another window signed in or out. */
    async follow() {
      const token = await rereadToken();
      if (token === (held?.token ?? state.token)) return;
      if (token) return restore(token);
      generation++;
      release(held?.api ?? null);
      held = null;
      change(SIGNED_OUT);
    },

    /** Deletes the token immediately. The state changes after the server has ended the session, or after a timeout. */
    async logout() {
      const mine = ++generation;
      const api = held?.api ?? null;
      const token = held?.token ?? getToken();
      held = null;
      clearToken();
      tellOthers();
      const ended = Promise.resolve(api?.logout()).then(
        () => api !== null,
        () => false,
      );
      const isOver = await Promise.race([ended, pause(api ? LOGOUT_TIMEOUT_MS : 0).then(() => false)]);
      release(api);
      // The next connection ends the session on the server.
      if (!isOver && token) pendingLogouts.add(token);
      if (mine === generation) change(SIGNED_OUT);
    },
  };
}
