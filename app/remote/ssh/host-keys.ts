/** What a server's public key says about itself, in the forms that OpenSSH prints. */
import { createHash } from "node:crypto";

const TYPE_NAME = /^[a-z0-9@.-]+$/;

/** Whether a value has the form of a key type's name, such as "ssh-ed25519". */
export const isKeyType = (value: unknown): value is string => typeof value === "string" && TYPE_NAME.test(value);

/** The type name that a key begins with, or null when it has none. */
export function hostKeyType(blob: Uint8Array): string | null {
  const bytes = Buffer.from(blob.buffer, blob.byteOffset, blob.byteLength);
  if (bytes.length < 5) return null;
  const length = bytes.readUInt32BE(0);
  if (length < 1 || length > 63 || bytes.length < 4 + length) return null;
  const name = bytes.toString("latin1", 4, 4 + length);
  return isKeyType(name) ? name : null;
}

/** The fingerprint of a key, as `ssh-keygen -l` prints it. */
export const hostKeyFingerprint = (blob: Uint8Array): string =>
  `SHA256:${createHash("sha256").update(blob).digest("base64").replace(/=+$/, "")}`;

/** The kinds of key to ask a server for, so that it shows the one that can be compared with a known one. */
export function hostKeyAlgorithms(type: unknown): string[] {
  if (type === "ssh-rsa") return ["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"];
  return isKeyType(type) ? [type] : [];
}
