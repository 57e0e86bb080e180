/** Saves a private key from a chat message as a file in `~/.ssh`, and sets it as the sign-in method of its server. */

import { chmodSync, closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { refuse } from "../../common/refuse.ts";
import type { AuditLog } from "../audit-log.ts";
import type { HostStore } from "../hosts.ts";
import { freeName, validateProfile, withKey } from "../server-profile.ts";
import type { ResolvedConfig } from "../ssh/ssh-config.ts";
import { sshDir } from "../ssh/ssh-home.ts";
import { inspectKey, normalizeKeyText } from "./inspect-key.ts";
import { type KeyTarget, serverOfKey } from "./match-key-server.ts";
import { restrictToCurrentUser } from "./restrict-file.ts";
import { addressOf, type KeyBindings } from "./saved-keys.ts";

export const MAX_KEY_CHARS = 20_000;
const MAX_FILES = 50;

/** The server that a key is for, as typed by the person. */
export type ServerDetails = { name: string; host: string; port: string; username: string };
/** `needsDetails`: the server is unknown, so the person must be asked. `error`: why their last answer was invalid. */
export type KeyStoreResult =
  | { ok: true; alias: string; hostId: string; locked: boolean }
  | { ok: false; error: string; needsDetails?: false }
  | { ok: false; error: string; needsDetails: true; hint: Partial<ServerDetails> };

type Request = {
  key: unknown;
  /** The rest of the message. If it had several keys, placeholders mark their positions. */
  message: unknown;
  details?: ServerDetails | null;
  store: HostStore;
  audit: Pick<AuditLog, "write">;
  bindings?: KeyBindings | null;
  /** Returns a function that resolves names with the person's SSH config, or null without a config. */
  sshConfig?: (() => ((name: string) => ResolvedConfig) | null) | null;
  fileExists?: (path: string) => boolean;
  home?: string;
  platform?: NodeJS.Platform;
  restrict?: (file: string) => Promise<void>;
};

/** Converts a server name to a safe part of a file name. */
export function safeKeyName(name: string): string {
  const safe = name.replace(/[^A-Za-z0-9._-]+/g, "-").replace(/^[-.]+|[-.]+$/g, "");
  return safe.slice(0, 40) || "server";
}

function fromDetails(details: ServerDetails): KeyTarget | KeyStoreResult {
  const { name, host, port, username } = details;
  const alias = name.trim();
  const checked = validateProfile({ name: alias || host, host, port: port.trim(), username, role: "dev" });
  if (!checked.ok) return { ok: false, needsDetails: true, error: checked.error, hint: details };
  const { profile } = checked;
  return { host: profile.host, port: profile.port, username: profile.username, ...(alias && { alias }) };
}

/** Returns the text to save: unchanged if its line breaks are intact, otherwise reformatted. */
function fileText(key: string): string {
  const text = `${key.replace(/\r\n?/g, "\n").trim()}\n`;
  const lines = text.trimEnd().split("\n");
  const sound =
    lines.length >= 3 &&
    lines[0]?.startsWith("-----BEGIN ") &&
    lines.at(-1)?.startsWith("-----END ") &&
    lines.every((line) => line.length <= 100);
  return sound ? text : normalizeKeyText(key);
}

function holds(file: string, text: string): boolean {
  try {
    return readFileSync(file, "utf8") === text;
  } catch {
    return false;
  }
}

/** Creates a file that only the person may read. An incomplete file is deleted. */
function createFile(file: string, text: string) {
  const handle = openSync(file, "wx", 0o600);
  try {
    writeFileSync(handle, text);
    fsyncSync(handle);
  } catch (error) {
    rmSync(file, { force: true });
    throw error;
  } finally {
    closeSync(handle);
  }
}

type KeyFile = { ok: true; file: string; created: boolean } | { ok: false; error: string };

/** Saves the key under the first free file name, or returns the file that already contains it. */
function placeKey(folder: string, name: string, text: string): KeyFile {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    for (let number = 1; number <= MAX_FILES; number++) {
      const file = join(folder, `velmo_${safeKeyName(name)}${number > 1 ? `_${number}` : ""}`);
      try {
        createFile(file, text);
        return { ok: true, file, created: true };
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
        if (holds(file, text)) return { ok: true, file, created: false };
      }
    }
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? "write failed";
    return refuse(`The key could not be saved: ${code}. Nothing was sent.`);
  }
  return refuse("Too many saved keys with that name. Nothing was sent.");
}

/**
 * Saves a pasted key and adds or updates its server. If a later step fails, the new file is deleted. Results never contain key text. Never
 * rejects.
 */
export async function saveKeyFromMessage(request: Request): Promise<KeyStoreResult> {
  const { key, message, details, store, audit, bindings, sshConfig, fileExists = existsSync } = request;
  const { home = homedir(), platform = process.platform, restrict = restrictToCurrentUser } = request;
  if (typeof key !== "string" || !key.trim() || key.length > MAX_KEY_CHARS) {
    return refuse("That does not look like an SSH private key.");
  }
  const inspection = inspectKey(key);
  if (inspection.state === "invalid") return refuse(`${inspection.reason} Nothing was sent.`);

  const servers = store.list();
  const text = typeof message === "string" ? message : "";
  const resolve = sshConfig?.() ?? undefined;
  const target = details ? fromDetails(details) : serverOfKey(text, { servers, resolve, fileExists });
  if (!target) return { ok: false, needsDetails: true, error: "", hint: {} };
  if ("ok" in target) return target;

  const same = servers.find((server) => addressOf(server) === addressOf(target));
  const wanted = same?.name ?? target.alias ?? target.host;
  const placed = placeKey(sshDir(home), wanted, fileText(key));
  if (!placed.ok) return placed;
  const { file, created } = placed;
  const fail = (error: string) => {
    if (created) rmSync(file, { force: true });
    return refuse(error);
  };
  try {
    if (platform === "win32") await restrict(file);
    else chmodSync(file, 0o600);
  } catch {
    return fail("The key could not be locked to your account, so it was not kept. Nothing was sent.");
  }

  const { host, port, username } = target;
  const saved = same
    ? store.upsert(same.id, { ...same, auth: withKey(same, file) })
    : store.upsert(null, {
        name: freeName(wanted, store.list()),
        host,
        port,
        username,
        role: "production",
        roleUnsaid: true,
        auth: { type: "auto", keyPath: file },
      });
  if (!saved.ok) return fail(`The server could not be saved: ${saved.error} Nothing was sent.`);
  bindings?.record(file, saved.host);
  audit.write({ kind: "key-saved", host: saved.host, decision: "allowed", decidedBy: "user" });
  return { ok: true, alias: saved.host.name, hostId: saved.host.id, locked: inspection.state === "locked" };
}
