/** Each account has tasks of its own on this computer: another one that signs in sees none of them. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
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

/** Where the engine puts outputs that are too long for the conversation, for the agent to read there. */
export const longOutputFolders = (dataFolder: string, token: string) => [
  join(engineStore(dataFolder, token), "opencode", "tool-output"),
];
