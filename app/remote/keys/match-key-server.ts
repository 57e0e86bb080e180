/** Finds the server that a pasted key is for, from the text of the message. */
import { ANOTHER_KEY, THIS_KEY } from "../../bridge/private-key-placeholders.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { ResolvedConfig } from "../ssh/ssh-config.ts";
import { parseSshTarget } from "../ssh/ssh-target.ts";
import { addressOf } from "./saved-keys.ts";

export type KeyTarget = { host: string; port: number; username: string; alias?: string };
type Known = {
  servers: ServerRecord[];
  /** Resolves a name with the person's SSH config. */
  resolve?: (name: string) => ResolvedConfig | null;
  fileExists?: (path: string) => boolean;
};

const LONGEST_SIDE = 70;

/** Returns the saved servers whose names occur in a text as whole words. */
function namedServers(text: string, servers: ServerRecord[]): KeyTarget[] {
  const named = servers.filter(({ name }) => {
    const word = name.replace(/[.()]/g, "\\$&");
    return name !== "" && new RegExp(`(?<![A-Za-z0-9_.-])${word}(?![A-Za-z0-9_.-])`, "iu").test(text);
  });
  return named.map(({ host, port, username, name }) => ({ host, port, username, alias: name }));
}

/** Returns the server that a key's text names, by address or name. Null if it names several. */
function onlyServer(words: string, known: Known): KeyTarget | null {
  const text = words.replace(/[:.]$/, "");
  const typed = parseSshTarget(text, known);
  const [found, ...others] = [...(typed ? [typed] : []), ...namedServers(text, known.servers)];
  if (!found || text.split("@").length > 2) return null;
  return others.every((other) => addressOf(other) === addressOf(found)) ? found : null;
}

/** Returns the lines with text. Code fences around a key are skipped. */
const spokenLines = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => /[\p{L}\p{N}]/u.test(line) && !line.startsWith("```"));

/**
 * Returns the text that belongs to each key: the line before each key, or the line after each. `texts`: the text before, between and after
 * the keys. Null if a line could belong to either of two keys.
 */
function ownWords(texts: string[]): string[] | null {
  const lines = texts.map(spokenLines);
  const before = lines.slice(0, -1).map((spoken) => spoken.at(-1) ?? "");
  const after = lines.slice(1).map((spoken) => spoken[0] ?? "");
  if (!after.at(-1) || before.every((line) => line.endsWith(":"))) return before;
  const between = lines.slice(1, -1);
  return !before[0] && between.every((spoken) => spoken.length === 1 && !spoken[0]?.endsWith(":")) ? after : null;
}

/**
 * Returns the server that a key is for, or null. If a message has several keys, each must have text that names a different server;
 * otherwise the person must be asked.
 */
export function serverOfKey(message: string, known: Known): KeyTarget | null {
  const [left = [], right = []] = message.split(THIS_KEY).map((side) => side.split(ANOTHER_KEY));
  const texts = [...left, ...right];
  if (texts.length < 3) {
    const [named = null, ...others] = namedServers(message, known.servers);
    return parseSshTarget(message, known) ?? (others.length ? null : named);
  }
  const servers = (ownWords(texts) ?? []).map((words) => onlyServer(words, known));
  const addresses = new Set(servers.map((server) => server && addressOf(server)));
  const isClear = addresses.size === texts.length - 1 && !addresses.has(null);
  return isClear ? (servers[left.length - 1] ?? null) : null;
}

/** Returns the text around a key, so that the person knows which of several keys a prompt is about. Empty if there is only one. */
export function wordsAroundKey(message: string): string {
  const [before = "", after] = message.replace(/\s+/g, " ").split(THIS_KEY);
  if (after === undefined) return "";
  const start = before.length > LONGEST_SIDE ? `…${before.slice(-LONGEST_SIDE)}` : before;
  const end = after.length > LONGEST_SIDE ? `${after.slice(0, LONGEST_SIDE)}…` : after;
  return (start + THIS_KEY + end).trim();
}
