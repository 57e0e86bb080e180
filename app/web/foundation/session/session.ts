import { createListeners } from "../../../common/listeners.ts";
import { isConnectionError, isInvalidSessionError } from "../errors.ts";
import { clearQueries } from "../query-cache.ts";
import type { AccountStub, RootStub } from "./rpc-session.ts";

export type SessionState = {
  readonly token: string | null;
  /** The signed-in object; present exactly while somebody is signed in. */
  readonly authenticatedApi: AccountStub | null;
  /** A saved token is being tried and nothing is known yet. */
  readonly isLoading: boolean;
  /** Why the token could not be tried; it is kept. */
  readonly error: string | null;
};
const SIGNED_OUT: SessionState = { token: null, authenticatedApi: null, isLoading: false, error: null };
export const SERVER_AWAY = "Can't reach the server.";
const TRIES = 3;
/** A dead connection must not keep anybody signed in. */
const LOGOUT_PATIENCE = 3_000;

type Collaborators = {
  getToken: () => string | null;
  clearToken: () => void;
  /** The saved token, read anew: other windows share it. */
  rereadToken: () => Promise<string | null>;
  /** Called when this window signed in or out, so that the others look. */
  tellOthers?: () => void;
};
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const release = (stub: AccountStub | null) => {
  try {
    stub?.[Symbol.dispose]();
  } catch {
    // It went with its connection.
  }
};

/**
 * Who is signed in. It tries the saved token at the start and again on every new connection; meanwhile the old screens
 * stay. The newest sign-in or sign-out wins: an older attempt that ends late changes nothing.
 */
export function createSession({ getToken, clearToken, rereadToken, tellOthers = () => {} }: Collaborators) {
  const { subscribe, tell } = createListeners();
  let state: SessionState = getToken() ? { ...SIGNED_OUT, isLoading: true } : SIGNED_OUT;
  let root: RootStub | null = null;
  let held: { api: AccountStub; token: string } | null = null;
  let generation = 0;
  /** Tokens that are signed out here, and perhaps not yet on the server. */
  const toEnd = new Set<string>();

  function change(next: SessionState) {
    if (next === SIGNED_OUT) clearQueries();
    state = next;
    tell();
  }

  async function restore(token: string) {
    const mine = ++generation;
    // Somebody who is signed in, or was only kept out by a server that is away, sees nothing of the attempt.
    const refresh = held?.token === token || (state.error !== null && state.token === token);
    if (!refresh) {
      clearQueries();
      release(held?.api ?? null);
      held = null;
      change({ ...state, authenticatedApi: null, isLoading: true, error: null });
    }
    for (let attempt = 1; mine === generation && root; attempt++) {
      try {
        const api = (await root.authenticate(token)) as unknown as AccountStub;
        if (mine !== generation) return release(api);
        if (held && held.api !== api) release(held.api);
        held = { api, token };
        return change({ token, authenticatedApi: api, isLoading: false, error: null });
      } catch (error) {
        if (mine !== generation) return;
        if (isInvalidSessionError(error)) {
          const saved = await rereadToken();
          if (mine !== generation) return;
          // Another window signed in meanwhile, maybe as somebody else.
          if (saved && saved !== token) return restore(saved);
          clearToken();
          held = null;
          return change(SIGNED_OUT);
        }
        if (!refresh && attempt === TRIES) {
          const sentence = (!isConnectionError(error) && error instanceof Error && error.message) || SERVER_AWAY;
          return change({ token, authenticatedApi: null, isLoading: false, error: sentence });
        }
        await pause(Math.min(400 * attempt, 10_000));
      }
    }
  }

  async function endOnServer(token: string) {
    toEnd.add(token);
    try {
      const api = (await root?.authenticate(token)) as unknown as AccountStub | undefined;
      await api?.logout();
      release(api ?? null);
      if (api) toEnd.delete(token);
    } catch (error) {
      if (isInvalidSessionError(error)) toEnd.delete(token);
    }
  }

  return {
    get: () => state,
    subscribe,

    /** A new connection: what was obtained over the old one is gone. */
    connect(stub: RootStub) {
      root = stub;
      release(held?.api ?? null);
      for (const token of toEnd) void endOnServer(token);
      const token = getToken();
      if (token) return restore(token);
      generation++;
      held = null;
      change(SIGNED_OUT);
    },

    /** Starts using a token that the caller has saved. */
    async login(token: string) {
      tellOthers();
      await restore(token);
    },

    /** Another window signed in or out: this one follows. */
    async follow() {
      const token = await rereadToken();
      if (token === (held?.token ?? state.token)) return;
      if (token) return restore(token);
      generation++;
      release(held?.api ?? null);
      held = null;
      change(SIGNED_OUT);
    },

    /** Forgets the token at once; the screens change when the server has ended the session, or doesn't answer. */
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
      const isOver = await Promise.race([ended, pause(api ? LOGOUT_PATIENCE : 0).then(() => false)]);
      release(api);
      // The next connection sees to it.
      if (!isOver && token) toEnd.add(token);
      if (mine === generation) change(SIGNED_OUT);
    },
  };
}
