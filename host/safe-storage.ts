import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { app } from "./app.ts";

/**
 * Encryption for development and tests on computers without a keyring. The key is random, created once per user, and stored outside the
 * data folders. It doesn't protect secrets from the user's own programs. `VELMO_HOST_SECRETS=off` simulates a computer without a secret
 * store.
 */
function key(): Buffer {
  const folder = join(app.getPath("appData"), "velmo-host");
  const file = join(folder, "test-only-secret-store.key");
  try {
    return readFileSync(file);
  } catch {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const made = randomBytes(32);
    writeFileSync(file, made, { mode: 0o600, flag: "wx" });
    return made;
  }
}

export const safeStorage = {
  isEncryptionAvailable: () => process.env.VELMO_HOST_SECRETS !== "off",
  encryptString(text: string): Buffer {
    if (!safeStorage.isEncryptionAvailable()) throw new Error("Encryption is not available.");
    const nonce = randomBytes(12);
    const cipher = createCipheriv("aes-256-gcm", key(), nonce);
    const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([Buffer.from("vh1"), nonce, cipher.getAuthTag(), sealed]);
  },
  decryptString(sealed: Buffer): string {
    if (!safeStorage.isEncryptionAvailable()) throw new Error("Encryption is not available.");
    if (sealed.subarray(0, 3).toString() !== "vh1")
      throw new Error("Error while decrypting the ciphertext provided to safeStorage.decryptString.");
    const decipher = createDecipheriv("aes-256-gcm", key(), sealed.subarray(3, 15));
    decipher.setAuthTag(sealed.subarray(15, 31));
    return Buffer.concat([decipher.update(sealed.subarray(31)), decipher.final()]).toString("utf8");
  },
};
