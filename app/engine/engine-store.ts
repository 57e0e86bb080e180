/** Each account has tasks of its own on this computer: another one that signs in sees none of them. */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { sha256 } from "../common/sha256.ts";

/**
 * Where the engine keeps the tasks of a token's account. The first account has the folder that earlier versions used for
 * everybody; the others have one beside it.
 */
export function engineStore(dataFolder: string, token: string): string {
  const account = sha256(token.split(":", 1)[0] ?? "").slice(0, 24);
  const first = join(dataFolder, "agent-store");
  const owner = join(first, "account");
  if (!existsSync(owner)) {
    mkdirSync(first, { recursive: true });
    writeFileSync(owner, account, { mode: 0o600 });
  }
  return readFileSync(owner, "utf8").trim() === account ? first : join(dataFolder, "agent-stores", account);
}

/** Whether the engine ended because it can't read its tasks any more. */
export const isStoreDamaged = (error: unknown) =>
  /file is not a database|disk image is malformed|SQLITE_(?:CORRUPT|NOTADB)/.test((error as Error).message);

/** The engine makes a new store when it finds none. The old one stays beside it. */
export function setStoreAside(store: string) {
  const folder = join(store, "opencode");
  const files = readdirSync(folder).filter((name) => /\.db(?:-\w+)?$/.test(name));
  // Each window that waited for the engine hears of the failure.
  if (!files.length) return;
  const aside = `damaged-${Date.now()}`;
  mkdirSync(join(folder, aside));
  for (const name of files) renameSync(join(folder, name), join(folder, aside, name));
  console.warn(`[velmo] the tasks could not be read; they are kept in ${join(folder, aside)}`);
}

/** Where the engine puts outputs that are too long for the conversation, for the agent to read there. */
export const longOutputFolders = (dataFolder: string, token: string) => [
  join(engineStore(dataFolder, token), "opencode", "tool-output"),
];
