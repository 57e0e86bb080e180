/** Storage of the engine's tasks. Each account has its own folder on this computer, so that another account sees none of them. */
import { execFile } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { sha256 } from "../common/sha256.ts";
import { hasMuchFreeSpace } from "../common/sqlite-free-space.ts";

/** Returns a file name for the account of a session token. It stays the same when the account signs in again. */
export const accountKey = (token: string) => sha256(token.split(":", 1)[0] ?? "").slice(0, 24);

/**
 * Returns the folder for the account's tasks. The first account uses the folder in which earlier versions stored all tasks; each other
 * account has its own folder in `agent-stores`.
 */
export function engineStore(dataFolder: string, token: string): string {
  const account = accountKey(token);
  const first = join(dataFolder, "agent-store");
  const owner = join(first, "account");
  if (!existsSync(owner)) {
    mkdirSync(first, { recursive: true });
    writeFileSync(owner, account, { mode: 0o600 });
  }
  return readFileSync(owner, "utf8").trim() === account ? first : join(dataFolder, "agent-stores", account);
}

/**
 * Deletes the copies of the person's folders that the engines of earlier versions made, for all accounts. They contain unencrypted secrets.
 */
export async function deleteFolderCopies(dataFolder: string) {
  const accounts = await readdir(join(dataFolder, "agent-stores")).catch(() => []);
  const stores = ["agent-store", ...accounts.map((account) => join("agent-stores", account))];
  await Promise.all(
    stores.map((store) => rm(join(dataFolder, store, "opencode/snapshot"), { recursive: true, force: true, maxRetries: 3 })),
  );
}

/** Size in bytes of the remaining tasks above which their database isn't compacted: the start would take minutes on a slow disk. */
const MAX_COMPACTED_BYTES = 1024 * 1024 * 1024;

/**
 * Returns the free space of the engine's database to the disk, after large deletions. Must be called before the engine starts. If that
 * fails, as on a full disk, the database stays as it is.
 */
export async function compactStore(store: string, program: string, env: NodeJS.ProcessEnv, signal: AbortSignal) {
  if (!hasMuchFreeSpace(join(store, "opencode", "opencode.db"), MAX_COMPACTED_BYTES)) return;
  await promisify(execFile)(program, ["db", "vacuum"], { env, signal, windowsHide: true }).catch((error) =>
    console.warn("[velmo] could not compact the tasks:", error.message),
  );
}

/** Whether the engine exited because its database is damaged. */
export const isStoreDamaged = (error: unknown) =>
  /file is not a database|disk image is malformed|SQLITE_(?:CORRUPT|NOTADB)/.test((error as Error).message);

/** Moves a damaged database into a backup folder. The engine then creates a new one. */
export function backUpDamagedStore(store: string) {
  const folder = join(store, "opencode");
  const files = readdirSync(folder).filter((name) => /\.db(?:-\w+)?$/.test(name));
  // Another window may have moved the files already: each window that waited for the engine gets the error.
  if (!files.length) return;
  const aside = `damaged-${Date.now()}`;
  mkdirSync(join(folder, aside));
  for (const name of files) renameSync(join(folder, name), join(folder, aside, name));
  console.warn(`[velmo] the tasks could not be read; they are kept in ${join(folder, aside)}`);
}

/** Folders in which the engine stores outputs that are too long for the conversation. The agent may read them. */
export const longOutputFolders = (dataFolder: string, token: string) => [
  join(engineStore(dataFolder, token), "opencode", "tool-output"),
];
