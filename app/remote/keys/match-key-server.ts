/** Finds out which server a pasted key is for, from what the person wrote with it. */
import { ANOTHER_KEY, THIS_KEY } from "../../bridge/private-key-placeholders.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { ResolvedConfig } from "../ssh/ssh-config.ts";
import { parseSshTarget } from "../ssh/ssh-target.ts";
import { addressOf } from "./saved-keys.ts";

export type KeyTarget = { host: string; port: number; username: string; alias?: string };
type Known = {
  servers: ServerRecord[];
  /** What the person's SSH config says about a name. */
  resolve?: (name: string) => ResolvedConfig | null;
  fileExists?: (path: string) => boolean;
};

const LONGEST_SIDE = 70;

/** The saved servers whose names stand in a text as words. */
function namedServers(text: string, servers: ServerRecord[]): KeyTarget[] {
  const named = servers.filter(({ name }) => {
    const word = name.replace(/[.()]/g, "\\$&");
    return name !== "" && new RegExp(`(?<![A-Za-z0-9_.-])${word}(?![A-Za-z0-9_.-])`, "iu").test(text);
  });
  return named.map(({ host, port, username, name }) => ({ host, port, username, alias: name }));
}

/** The one server that a key's own words name, by address or by name; several are as good as none. */
function onlyServer(words: string, known: Known): KeyTarget | null {
  const text = words.replace(/[:.]$/, "");
  const typed = parseSshTarget(text, known);
  const [found, ...others] = [...(typed ? [typed] : []), ...namedServers(text, known.servers)];
  if (!found || text.split("@").length > 2) return null;
  return others.every((other) => addressOf(other) === addressOf(found)) ? found : null;
}

/** The lines of a text that say something: a code fence around a key does not. */
const spokenLines = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => /[\p{L}\p{N}]/u.test(line) && !line.startsWith("```"));

/**
 * Each key's own words, given the texts before, between and after the keys: the line before each key, or the line after each.
 * Null when a text could belong to the key on either side of it.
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
 * The server that a key is for. Of several keys in one message, each belongs to the server that its own words name; unless they
 * name one for every key, and each time another, only the person can tell.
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

/** The words around a key that is one of several, so that a person who is asked about it knows which; empty for a single one. */
export function wordsAroundKey(message: string): string {
  const [before = "", after] = message.replace(/\s+/g, " ").split(THIS_KEY);
  if (after === undefined) return "";
  const start = before.length > LONGEST_SIDE ? `…${before.slice(-LONGEST_SIDE)}` : before;
  const end = after.length > LONGEST_SIDE ? `${after.slice(0, LONGEST_SIDE)}…` : after;
  return (start + THIS_KEY + end).trim();
}
