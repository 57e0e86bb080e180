import { getDesktopBridge } from "../desktop.ts";
import { localStore, type SafeStorage } from "../storage.ts";

export type ShellStore = { get: () => Promise<string | null>; set: (token: string) => void; clear: () => void };
const KEY = "authToken";

/** The shell's sealed store, when this shell has a whole one. */
export function getBridgeAuthStore(): ShellStore | null {
  const auth = getDesktopBridge()?.auth as Partial<ShellStore> | undefined;
  const whole = [auth?.get, auth?.set, auth?.clear].every((operation) => typeof operation === "function");
  return whole ? (auth as ShellStore) : null;
}

/**
 * Where the session token is kept: sealed by the shell in the desktop application, in the browser's storage on the web.
 * Once the shell's store is there, the page keeps no readable copy.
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

  /** The token as it is now: another window of the application may have signed in or out. */
  async function rereadSessionToken(): Promise<string | null> {
    const shell = shellStore();
    if (!shell) return storage.get(KEY) || null;
    const saved = await shell.get().catch(() => cached);
    loaded = true;
    cached = saved || null;
    return cached;
  }

  /** Reads the shell's token once and moves one that an older version left in the browser's storage. */
  async function migrateSessionToken() {
    const shell = shellStore();
    if (!shell || loaded) return;
    const saved = await shell.get().catch(() => null);
    // Signed in or out while waiting: that is newer.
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

/** The account that the session is of; null for nobody. */
export const signedInAccount = (): string | null => getSessionToken()?.split(":", 1)[0] || null;
