/** The keys that the person keeps in their own SSH folder. Only looked at: nothing here is created, changed or removed. */
import { closeSync, openSync, readSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { namesIn } from "../../common/file-stats.ts";

export type KeyFile = { path: string };

/** The names that the standard client tries by itself, in its order. */
export const DEFAULT_KEY_NAMES = ["id_ed25519", "id_ecdsa", "id_ecdsa_sk", "id_ed25519_sk", "id_rsa"];
/** Keys that the shell saved belong to one server each and are never offered to others. */
const NO_KEY = /^(?:\..*|velmo_.*|known_hosts2?|config|authorized_keys2?|environment|rc|.*\.(?:pub|ppk|old|bak|tmp|log))$/is;
const HEADER = /^-----BEGIN (?:[A-Z0-9 ]+ )?PRIVATE KEY-----/;
const HEADER_LENGTH = 80;
const LARGEST_KEY = 20_000;

/** The person's own SSH folder. */
export const sshDir = (home = homedir()) => join(home, ".ssh");

/** The default keys that are there, in the order in which they are tried. */
export function defaultKeyFiles(home = homedir()): KeyFile[] {
  const files = DEFAULT_KEY_NAMES.map((name) => ({ path: join(sshDir(home), name) }));
  return files.filter(({ path }) => statSync(path, { throwIfNoEntry: false }));
}

function beginsLikeKey(path: string): boolean {
  const handle = openSync(path, "r");
  try {
    const start = Buffer.alloc(HEADER_LENGTH);
    readSync(handle, start, 0, HEADER_LENGTH, 0);
    return HEADER.test(start.toString("latin1"));
  } finally {
    closeSync(handle);
  }
}

/** A few private keys under other names, newest first: each one offered costs a server an attempt. */
export function extraKeyFiles({ home = homedir(), limit = 3 } = {}): KeyFile[] {
  const found = namesIn(sshDir(home)).flatMap((name) => {
    if (DEFAULT_KEY_NAMES.includes(name) || NO_KEY.test(name)) return [];
    const path = join(sshDir(home), name);
    try {
      const file = statSync(path);
      const fits = file.isFile() && file.size >= HEADER_LENGTH && file.size <= LARGEST_KEY;
      return fits && beginsLikeKey(path) ? [{ path, changed: file.mtimeMs }] : [];
    } catch {
      return [];
    }
  });
  found.sort((a, b) => b.changed - a.changed);
  return found.slice(0, limit).map(({ path }) => ({ path }));
}
