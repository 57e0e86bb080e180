/**
 * Reads private key files as keys to offer to servers. A locked key can be offered too: its public key is enough to ask whether the server
 * would accept it.
 */
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import ssh2, { type ParsedKey } from "ssh2";
import type { OfferedKey } from "../ssh/offered-key.ts";
import { inspectKey } from "./inspect-key.ts";

export type FileKey = Omit<OfferedKey, "publicKey"> & {
  path: string;
  /** Null if the key is locked and its public key is unknown. */
  publicKey: ParsedKey | null;
  /** The file's text, if the key is locked. */
  locked?: string;
};

/** `error`: a sentence that says why the file can't be used. */
type Unusable = { error: string; unread?: boolean };

function parse(text: string, passphrase?: string): ParsedKey | null {
  const parsed = ssh2.utils.parseKey(text, passphrase);
  const key = Array.isArray(parsed) ? parsed[0] : parsed;
  return key && !(key instanceof Error) ? key : null;
}

/** Returns the public key of a locked file: OpenSSH's format contains it unencrypted. For other formats, reads the `.pub` file. */
function publicHalf(path: string, text: string): ParsedKey | null {
  const body = /-----BEGIN OPENSSH PRIVATE KEY-----([^-]+)/.exec(text)?.[1];
  try {
    if (!body) return parse(readFileSync(`${path}.pub`, "utf8"));
    const bytes = Buffer.from(body, "base64");
    let at = "openssh-key-v1\0".length;
    const next = () => {
      const start = at + 4;
      at = start + bytes.readUInt32BE(at);
      return bytes.subarray(start, at);
    };
    for (const _part of ["cipher", "key derivation", "its options"]) next();
    at += 4;
    const key = next();
    return parse(`${key.toString("latin1", 4, 4 + key.readUInt32BE(0))} ${key.toString("base64")}`);
  } catch {
    return null;
  }
}

function usable(path: string, text: string, passphrase?: string): FileKey | null {
  const key = parse(text, passphrase);
  if (!key) return null;
  return {
    path,
    label: basename(path),
    publicKey: key,
    sign(data, hash, done) {
      const signature: Buffer | Error = key.sign(data, hash);
      if (signature instanceof Error) done(signature);
      else done(null, signature);
    },
  };
}

export function readKeyFile(path: string): FileKey | Unusable {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch {
    return { error: `The key file ${path} could not be read.`, unread: true };
  }
  const found = inspectKey(text);
  if (found.state === "locked") return { path, label: basename(path), publicKey: publicHalf(path, text), locked: text };
  const key = found.state === "ok" ? usable(path, found.privateKey) : null;
  const reason = found.state === "invalid" ? found.reason : "damaged";
  return key ?? { error: `The key file ${path} is not a private key SSH can use (${reason}).` };
}

/** Unlocks a key. Returns null if the passphrase is wrong. */
export function unlockKey({ path, locked = "" }: FileKey, passphrase: string): FileKey | null {
  const found = inspectKey(locked, passphrase);
  return found.state === "ok" ? usable(path, found.privateKey, found.passphrase) : null;
}
