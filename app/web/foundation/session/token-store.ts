import { getDesktopBridge } from "../desktop.ts";
import { localStore, type SafeStorage } from "../storage.ts";

export type ShellStore = { get: () => Promise<string | null>; set: (token: string) => void; clear: () => void };
const KEY = "authToken";

/** Returns the shell's encrypted token store; null in a browser, or if the shell lacks one of its methods. */
export function getBridgeAuthStore(): ShellStore | null {
  const auth = getDesktopBridge()?.auth as Partial<ShellStore> | undefined;
  const whole = [auth?.get, auth?.set, auth?.clear].every((operation) => typeof operation === "function");
  return whole ? (auth as ShellStore) : null;
}

/**
 * Stores the session token: encrypted by the shell in the desktop application, in localStorage in a browser. With the shell's store, no
 * plain-text copy remains in localStorage.
 */
export function createTokenStore(shellStore: () => ShellStore | null, storage: Pick<SafeStorage, "get" | "set" | "remove">) {
  let loaded = false;
  let cached: string | null = null;

  function setSessionToken(token: string) {
    const shell = shellStore();
    if (!shell) return storage.set(KEY, token);
    loaded = true;
    cached = token;
    shell.set(token);
    storage.remove(KEY);
  }

  function clearSessionToken() {
    const shell = shellStore();
    if (shell) {
      loaded = true;
      cached = null;
      shell.clear();
    }
    storage.remove(KEY);
  }

  /** Reads the stored token again: another window may have signed in or out. */
  async function rereadSessionToken(): Promise<string | null> {
    const shell = shellStore();
    if (!shell) return storage.get(KEY) || null;
    const saved = await shell.get().catch(() => cached);
    loaded = true;
    cached = saved || null;
    return cached;
  }

  /** Reads the shell's token once, and moves a token that an older version stored in localStorage. */
  async function migrateSessionToken() {
    const shell = shellStore();
    if (!shell || loaded) return;
    const saved = await shell.get().catch(() => null);
    // The person signed in or out during the `await`, so the cached token is newer.
    if (loaded) return;
    loaded = true;
    cached = saved || null;
    const left = storage.get(KEY);
    if (left && !cached) {
      cached = left;
      shell.set(left);
    }
    storage.remove(KEY);
  }

  const getSessionToken = () => (shellStore() && loaded ? cached : storage.get(KEY) || null);
  return { migrateSessionToken, rereadSessionToken, getSessionToken, setSessionToken, clearSessionToken };
}

export const { migrateSessionToken, rereadSessionToken, getSessionToken, setSessionToken, clearSessionToken } = createTokenStore(
  getBridgeAuthStore,
  localStore,
);

/** Returns the id of the signed-in account, which is the first part of the token. Null while signed out. */
export const signedInAccount = (): string | null => getSessionToken()?.split(":", 1)[0] || null;
