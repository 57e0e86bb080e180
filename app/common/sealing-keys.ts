/** Encrypts the keys of stored backups: with the system's secret store, or with a key file of the application if there is none. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import type { safeStorage } from "electron";
import { writeFileAtomic } from "./atomic-write.ts";

const HEAD = Buffer.from("velmo-own-1\n");
const CIPHER = "aes-256-gcm";

/** `file` contains the application's own key and is readable only by this user. It's created at first use. */
export function createSealingKeys(store: Pick<typeof safeStorage, "encryptString" | "decryptString">, file: string) {
  function ownKey(): Buffer {
    try {
      return readFileSync(file);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      const made = randomBytes(32);
      writeFileAtomic(file, made);
      return made;
    }
  }
  return {
    encryptString(text: string): Buffer {
      try {
        return store.encryptString(text);
      } catch {
        // Fails always without a keyring, and sometimes with a locked one.
      }
      const nonce = randomBytes(12);
      const cipher = createCipheriv(CIPHER, ownKey(), nonce);
      const sealed = Buffer.concat([cipher.update(text), cipher.final()]);
      return Buffer.concat([HEAD, nonce, cipher.getAuthTag(), sealed]);
    },
    decryptString(sealed: Buffer): string {
      if (!sealed.subarray(0, HEAD.length).equals(HEAD)) return store.decryptString(sealed);
      const [nonce, tag, rest] = [sealed.subarray(12, 24), sealed.subarray(24, 40), sealed.subarray(40)];
      const decipher = createDecipheriv(CIPHER, readFileSync(file), nonce);
      decipher.setAuthTag(tag);
      return Buffer.concat([decipher.update(rest), decipher.final()]).toString();
    },
  };
}
