import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { writeFileAtomic } from "../common/atomic-write.ts";

/** The operating system's encryption for secrets. */
export type SecretStore = {
  isAvailable: () => boolean;
  encrypt: (text: string) => Uint8Array;
  decrypt: (sealed: Buffer) => string;
};

/** Whether a value has the form of a token: printable ASCII without spaces. */
export function isTokenShaped(value: unknown): value is string {
  return typeof value === "string" && /^[!-~]{1,4096}$/.test(value);
}

/**
 * Stores the session token of the person who is signed in. On disk it is always encrypted by the operating system's secret store. Without
 * such a store, the person is signed in for this run only. The token is never logged.
 */
export function createSessionStore(file: string, secrets: SecretStore, log: (line: string) => void) {
  let token: string | null = null;
  let known = false;
  let isForeign = false;

  function canKeep(): boolean {
    try {
      return secrets.isAvailable();
    } catch {
      return false;
    }
  }

  function read(): string | null {
    if (!canKeep()) return null;
    try {
      const sealed = readFileSync(file);
      const text = sealed.length ? secrets.decrypt(sealed) : null;
      return isTokenShaped(text) ? text : null;
    } catch (error) {
      const { code, message, syscall } = error as NodeJS.ErrnoException;
      isForeign = syscall === undefined;
      if (code !== "ENOENT") log(`[velmo] the saved session could not be read: ${message}`);
      return null;
    }
  }

  /** Deletes the file, or empties it if that fails: the next start must not restore an earlier session. */
  function forgetFile() {
    try {
      rmSync(file, { force: true });
    } catch (error) {
      log(`[velmo] the saved session could not be removed: ${(error as Error).message}`);
      try {
        writeFileSync(file, "");
      } catch (again) {
        log(`[velmo] the saved session could not be emptied: ${(again as Error).message}`);
      }
    }
  }

  function get(): string | null {
    if (!known) {
      token = read();
      known = true;
    }
    return token;
  }

  return {
    /** Returns the token, or null when signed out. */
    get,
    /** Whether the saved token can't be decrypted, because another user or computer encrypted it. */
    isForeign: () => get() === null && isForeign,
    /** Stores the token. Returns false for an invalid one, and keeps the previous token. */
    set(value: unknown): boolean {
      if (!isTokenShaped(value)) return false;
      token = value;
      known = true;
      if (!canKeep()) {
        forgetFile();
        return true;
      }
      try {
        writeFileAtomic(file, secrets.encrypt(value));
      } catch (error) {
        log(`[velmo] the session could not be saved: ${(error as Error).message}`);
        forgetFile();
      }
      return true;
    },
    /** Signs out. */
    clear() {
      token = null;
      known = true;
      forgetFile();
    },
  };
}

export type SessionStore = ReturnType<typeof createSessionStore>;
