/** Reads host keys from the person's `known_hosts` files. */
import { createHmac } from "node:crypto";
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { hostKeyFingerprint, hostKeyType } from "./host-keys.ts";
import { sshDir } from "./ssh-home.ts";

export type KnownHostKey = { type: string; fingerprint: string };

/** Whether the host field of a line matches a name. Wildcards aren't supported and never match. */
export function fieldMatches(field: string, name: string): boolean {
  if (field.startsWith("|")) {
    const [, version, salt, hash] = field.split("|");
    if (version !== "1" || !salt || !hash) return false;
    return createHmac("sha1", Buffer.from(salt, "base64")).update(name).digest("base64") === hash;
  }
  const names = field.toLowerCase().split(",");
  return names.includes(name.toLowerCase()) && !names.includes(`!${name.toLowerCase()}`);
}

function readKey(line: string, name: string): KnownHostKey | null {
  // Skip comments, and `@cert-authority` and `@revoked` lines.
  if (/^[#@]/.test(line)) return null;
  const [field, type, encoded] = line.split(/\s+/);
  if (!field || !type || !encoded || !fieldMatches(field, name)) return null;
  const key = Buffer.from(encoded, "base64");
  const sound = key.length > 8 && key.readUInt32BE(0) === type.length && key.toString("latin1", 4, 4 + type.length) === type;
  return sound ? { type: hostKeyType(key) ?? type, fingerprint: hostKeyFingerprint(key) } : null;
}

/** Returns the known keys of a server, in file order. Damaged lines are skipped. */
export function knownHostKeys(host: string, port: number, home = homedir()): KnownHostKey[] {
  const name = port === 22 ? host.toLowerCase() : `[${host.toLowerCase()}]:${port}`;
  return ["known_hosts", "known_hosts2"].flatMap((file) => {
    let text: string;
    try {
      text = readFileSync(join(sshDir(home), file), "utf8");
    } catch {
      return [];
    }
    return text.split("\n").flatMap((line) => readKey(line.trim(), name) ?? []);
  });
}
