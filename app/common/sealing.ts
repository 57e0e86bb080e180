/** Encrypts large data for the current user. */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { safeStorage } from "electron";

const HEAD = Buffer.from("velmo-sealed-1\n");
const CIPHER = "aes-256-gcm";
const PIECE = 1_048_576;

/**
 * Envelope encryption: the system's secret store encrypts only a random key, and that key encrypts the data in pieces. The secret store
 * itself would block the event loop for megabytes of data.
 */
export function createSealing(store: Pick<typeof safeStorage, "encryptString" | "decryptString">) {
  return {
    async seal(bytes: Buffer): Promise<Buffer> {
      const [key, nonce] = [randomBytes(32), randomBytes(12)];
      const sealedKey = store.encryptString(key.toString("base64"));
      const length = Buffer.alloc(4);
      length.writeUInt32BE(sealedKey.length);
      const cipher = createCipheriv(CIPHER, key, nonce);
      const pieces: Buffer[] = [];
      for (let at = 0; at < bytes.length; at += PIECE) {
        pieces.push(cipher.update(bytes.subarray(at, at + PIECE)));
        await new Promise((resolve) => setImmediate(resolve));
      }
      pieces.push(cipher.final());
      return Buffer.concat([HEAD, length, sealedKey, nonce, cipher.getAuthTag(), ...pieces]);
    },

    unseal(sealed: Buffer): Buffer {
      // Format of earlier versions: the secret store encrypted all of the data.
      if (!sealed.subarray(0, HEAD.length).equals(HEAD)) return Buffer.from(store.decryptString(sealed), "base64");
      const keyEnd = HEAD.length + 4 + sealed.readUInt32BE(HEAD.length);
      const key = Buffer.from(store.decryptString(sealed.subarray(HEAD.length + 4, keyEnd)), "base64");
      const decipher = createDecipheriv(CIPHER, key, sealed.subarray(keyEnd, keyEnd + 12));
      decipher.setAuthTag(sealed.subarray(keyEnd + 12, keyEnd + 28));
      return Buffer.concat([decipher.update(sealed.subarray(keyEnd + 28)), decipher.final()]);
    },
  };
}
