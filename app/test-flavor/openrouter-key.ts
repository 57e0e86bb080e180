/*
 * Checks the form of an OpenRouter key and keeps one key in a single file, encrypted by the given
 * store. The form is checked before writing and again after reading, so a file that decrypts to
 * something else counts as no key.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { writeFileAtomic } from "../common/atomic-write.ts";

export const KEY_PREFIX = "sk-or-";

export function looksLikeOpenRouterKey(text: unknown): text is string {
  return typeof text === "string" && /^sk-or-[A-Za-z0-9_-]{20,200}$/.test(text.trim());
}

export type SecretStore = {
  isEncryptionAvailable: () => boolean;
  encryptString: (text: string) => Buffer;
  decryptString: (bytes: Buffer) => string;
};

/** Stores the API key for the test flavour's AI chat, encrypted for this user. */
export function createOpenRouterKeyStore(file: string, secrets: SecretStore) {
  return {
    // Tells only that the file exists. If it cannot be decrypted, this is still true while `get`
    // returns null.
    has: () => existsSync(file),
    get(): string | null {
      try {
        const key = secrets.decryptString(readFileSync(file)).trim();
        return looksLikeOpenRouterKey(key) ? key : null;
      } catch {
        return null;
      }
    },
    set(text: string) {
      if (!looksLikeOpenRouterKey(text)) {
        throw new Error(`That is not an OpenRouter API key (it should start with ${KEY_PREFIX}).`);
      }
      if (!secrets.isEncryptionAvailable()) {
        throw new Error("This computer cannot encrypt the key for your user, so it was not saved.");
      }
      writeFileAtomic(file, secrets.encryptString(text.trim()));
    },
    clear: () => rmSync(file, { force: true }),
  };
}
