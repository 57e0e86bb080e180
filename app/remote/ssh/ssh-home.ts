/** Finds the private keys in the person's `~/.ssh` folder. Never writes there. */
import { statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { namesIn, readStart } from "../../common/file-stats.ts";

export type KeyFile = { path: string };

/** File names that OpenSSH tries by default, in its order. */
export const DEFAULT_KEY_NAMES = ["id_ed25519", "id_ecdsa", "id_ecdsa_sk", "id_ed25519_sk", "id_rsa"];
/** Files to skip: those that aren't keys, and `velmo_*` keys, which are offered only to their own server. */
const NO_KEY = /^(?:\..*|velmo_.*|known_hosts2?|config|authorized_keys2?|environment|rc|.*\.(?:pub|ppk|old|bak|tmp|log))$/is;
const HEADER = /^-----BEGIN (?:[A-Z0-9 ]+ )?PRIVATE KEY-----/;
const HEADER_LENGTH = 80;
const LARGEST_KEY = 20_000;

/** The person's SSH folder. */
export const sshDir = (home = homedir()) => join(home, ".ssh");

/** Returns the existing default keys, in the order in which they are tried. */
export function defaultKeyFiles(home = homedir()): KeyFile[] {
  const files = DEFAULT_KEY_NAMES.map((name) => ({ path: join(sshDir(home), name) }));
  return files.filter(({ path }) => statSync(path, { throwIfNoEntry: false }));
}

const beginsLikeKey = (path: string) => HEADER.test(readStart(path, HEADER_LENGTH)?.toString("latin1") ?? "");

/** Returns up to `limit` private keys with other names, newest first. Limited, because each offered key counts as a sign-in attempt. */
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
