/**
 * Assigns keys that were saved from chat messages to servers, by server address. So a server that was renamed or added again finds its key,
 * and no key is offered to another server.
 */

import { statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, resolve } from "node:path";
import { namesIn } from "../../common/file-stats.ts";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import type { ServerRecord } from "../server-profile.ts";
import { type ConfigBlock, readSshConfig, resolveSshConfig } from "../ssh/ssh-config.ts";
import { sshDir } from "../ssh/ssh-home.ts";

type Place = { username?: unknown; host?: unknown; port?: unknown };
type KeyNote = { address: string; at: string };
export type KeyNotes = Record<string, KeyNote>;
export type KeyOwner = { keyPath: string; address: string };

/** Normalises a server address for comparison. */
export function addressOf({ username, host, port }: Place): string {
  const plain = (value: unknown) =>
    String(value ?? "")
      .trim()
      .toLowerCase()
      .replace(/\.$/, "");
  return `${plain(username)}@${plain(host)}:${Number(port) || 22}`;
}

/** Whether a file name is that of a key saved by Velmo. */
export const isSavedKeyName = (name: string) => /^velmo_/i.test(name) && !/\.(?:pub|json|old|bak|tmp|log)$/i.test(name);

/** Returns the paths of all saved keys, oldest first. */
export function savedKeyFiles(home = homedir()): string[] {
  const files = namesIn(sshDir(home))
    .filter(isSavedKeyName)
    .flatMap((name) => {
      const path = resolve(sshDir(home), name);
      const file = statSync(path, { throwIfNoEntry: false });
      return file?.isFile() && file.size >= 80 && file.size <= 20_000 ? [{ path, changed: file.mtimeMs }] : [];
    });
  return files.sort((a, b) => a.changed - b.changed).map(({ path }) => path);
}

/** Returns the saved keys that the person's SSH config assigns to a host. */
export function configKeyOwners(home = homedir(), blocks: ConfigBlock[] = readSshConfig({ home })): KeyOwner[] {
  const names = new Set(blocks.flatMap(({ patterns }) => patterns).filter((pattern) => !/[*?!]/.test(pattern)));
  return [...names].flatMap((name) => {
    const { user, hostName, port, identityFiles, jump } = resolveSshConfig(blocks, name, { home });
    if (!user || jump) return [];
    const address = addressOf({ username: user, host: hostName ?? name, port });
    return identityFiles.filter((path) => isSavedKeyName(basename(path))).map((keyPath) => ({ keyPath, address }));
  });
}

type Known = {
  files: string[];
  hosts: ServerRecord[];
  bindings: KeyNotes;
  configOwners: KeyOwner[];
  platform?: NodeJS.Platform;
};

/** Returns the saved keys of this server (`matched`), and those of no server (`unclaimed`). Keys of other servers are in neither list. */
export function savedKeysFor(server: Place, { files, hosts, bindings, configOwners, platform = process.platform }: Known) {
  const sameFile = (path: string) => (platform === "win32" ? resolve(path).toLowerCase() : resolve(path));
  const owners = new Map<string, Set<string>>();
  const claim = (path: string, address: string) => {
    const file = sameFile(path);
    owners.set(file, (owners.get(file) ?? new Set()).add(address));
  };
  for (const host of hosts)
    if (host.auth && "keyPath" in host.auth && host.auth.keyPath) claim(host.auth.keyPath, addressOf(host));
  for (const [path, { address }] of Object.entries(bindings)) claim(path, address);
  for (const { keyPath, address } of configOwners) claim(keyPath, address);
  const address = addressOf(server);
  return {
    matched: files.filter((file) => owners.get(sameFile(file))?.has(address)),
    unclaimed: files.filter((file) => !owners.has(sameFile(file))),
  };
}

/** Stores the server address of each saved key. The file contains paths and addresses, never keys. */
export class KeyBindings {
  #file: JsonFile<{ keys: KeyNotes }>;

  constructor(file: string) {
    this.#file = new JsonFile(file, {
      what: "the list of saved keys",
      understand: (stored) => (isRecord(stored) && isRecord(stored.keys) ? { keys: stored.keys as KeyNotes } : null),
    });
  }

  list(): KeyNotes {
    const notes = Object.entries(this.#file.load()?.keys ?? {});
    return Object.fromEntries(notes.filter(([, note]) => isRecord(note) && typeof note.address === "string"));
  }

  /** Write errors are ignored: the server list also names the key. */
  record(keyPath: string, server: Place) {
    if (!isSavedKeyName(basename(keyPath))) return;
    const keys = this.list();
    const address = addressOf(server);
    if (keys[keyPath]?.address === address) return;
    keys[keyPath] = { address, at: new Date().toISOString() };
    this.#file.save({ keys });
  }
}
