/** Reads the type and fingerprint of a server's public key, in the formats of OpenSSH. */
import { createHash } from "node:crypto";

const TYPE_NAME = /^[a-z0-9@.-]+$/;

/** Whether a value is a valid key type name, such as "ssh-ed25519". */
export const isKeyType = (value: unknown): value is string => typeof value === "string" && TYPE_NAME.test(value);

/** Returns the type name at the start of a key blob, or null if it has none. */
export function hostKeyType(blob: Uint8Array): string | null {
  const bytes = Buffer.from(blob.buffer, blob.byteOffset, blob.byteLength);
  if (bytes.length < 5) return null;
  const length = bytes.readUInt32BE(0);
  if (length < 1 || length > 63 || bytes.length < 4 + length) return null;
  const name = bytes.toString("latin1", 4, 4 + length);
  return isKeyType(name) ? name : null;
}

/** Returns the fingerprint in the format of `ssh-keygen -l`. */
export const hostKeyFingerprint = (blob: Uint8Array): string =>
  `SHA256:${createHash("sha256").update(blob).digest("base64").replace(/=+$/, "")}`;

/** Host key algorithms to request, so that the server presents the key type that is already known. */
export function hostKeyAlgorithms(type: unknown): string[] {
  if (type === "ssh-rsa") return ["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"];
  return isKeyType(type) ? [type] : [];
}
