/** Reads which server a person means from their own words: an ssh command, an address, or a name from their SSH config. */
import { validateProfile } from "../server-profile.ts";
import type { ResolvedConfig } from "./ssh-config.ts";

export type SshTarget = {
  username: string;
  host: string;
  port: number;
  /** As written: a leading `~` stays. */
  keyPath?: string;
  /** The host or command that the connection would pass through. */
  jump?: string;
  /** The name that was typed, when the SSH config gives it another address. */
  alias?: string;
};
type Options = {
  /** What the person's SSH config says about a name. */
  resolve?: (name: string) => ResolvedConfig | null;
  fileExists?: (path: string) => boolean;
};
type Named = { username?: string; port?: number; keyPath?: string; jump?: string };

const MAX_LINES = 40;
/** Without an end to both, a long line that is full of the word would be read over and over. */
const MAX_COMMANDS = 200;
const LONGEST_COMMAND = 4_000;
const COMMAND = /(?<=^|[\s"'`(])ssh(?:\.exe)?(?=\s+\S)/gi;
const SPOKEN = /(?<=^|[\s"'`(])ssh(?:\.exe)?(?=\s+[^\s-])/i;
const ADDRESS =
  /(?:^|[\s"'`(])([A-Za-z_][A-Za-z0-9_.-]{0,31})@(\[[^\]\s]{1,50}\]|[A-Za-z0-9.-]+)(?::(\d{1,5}))?(?=\.?(?:$|[\s"'`),]))/;
const TAKES_VALUE = new Set([..."plioFJbcmLRDESwBeIOQW"].map((letter) => `-${letter}`));
/** What may end a sentence or a bracket right behind a command. */
const CLOSING = /(?<![.,:!?)])[.,:!?)]+$/;
const UNSAFE_TARGET = /[`$;&|<>"'\\*?\n]/;
const UNSAFE_PATH = /[`$;&|<>*?\n]/;

const pathOrNone = (value: string) => (UNSAFE_PATH.test(value) ? undefined : value);

/** The words of a command line; quotes keep white space together and are dropped. */
function words(line: string): string[] {
  const found = line.match(/(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])+/g) ?? [];
  return found.map((word) => word.replace(/"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g, (_all, double, single) => double ?? single ?? ""));
}

function readSetting(setting: string, named: Named) {
  const [keyword = "", ...rest] = setting.split(/[=\s]+/);
  const value = rest.join(" ");
  switch (keyword.toLowerCase()) {
    case "port":
      named.port = Number(value);
      break;
    case "user":
      named.username = value;
      break;
    case "identityfile":
      named.keyPath = pathOrNone(value) ?? named.keyPath;
      break;
    case "proxyjump":
    case "proxycommand":
      named.jump = value;
      break;
  }
}

function readOption(flag: string, value: string, named: Named) {
  if (flag === "-p") named.port = Number(value);
  if (flag === "-l") named.username = value;
  if (flag === "-i") named.keyPath = pathOrNone(value);
  if (flag === "-J") named.jump = value;
  if (flag === "-o") readSetting(value, named);
}

/** Only what the server list would take counts as a target. */
function check(found: Named & { host: string; alias?: string }): SshTarget | null {
  const { username, host, port = 22, keyPath, jump, alias } = found;
  if (!username || !host || !Number.isInteger(port) || port < 1) return null;
  const checked = validateProfile({ name: "server", host, port, username, role: "dev" });
  if (!checked.ok) return null;
  const { profile } = checked;
  return {
    username: profile.username,
    host: profile.host,
    port: profile.port,
    ...(keyPath && { keyPath }),
    ...(jump && { jump }),
    ...(alias && { alias }),
  };
}

function fromWords(line: string[], { resolve, fileExists = () => true }: Options): SshTarget | null {
  const named: Named = {};
  let at = 0;
  /** Steps over an option, and its value where it takes one. */
  const option = (take: (flag: string, value: string) => void) => {
    const word = line[at++] as string;
    const flag = word.slice(0, 2);
    if (TAKES_VALUE.has(flag)) take(flag, word.length > 2 ? word.slice(2) : (line[at++] ?? ""));
  };
  while (line[at]?.startsWith("-")) {
    if (line[at] === "-" || line[at] === "--") return null;
    option((flag, value) => readOption(flag, value, named));
  }
  const written = line[at++];
  const target = written?.replace(CLOSING, "");
  if (!target || UNSAFE_TARGET.test(target)) return null;
  // Options may follow the target; after the first other word they are those of a command on the server.
  while (target === written && line[at]?.startsWith("-") && line[at] !== "--") {
    option((flag, value) => {
      const port = value.replace(CLOSING, "");
      if (flag === "-p" && /^\d{1,5}$/.test(port)) named.port = Number(port);
    });
  }
  const sign = target.lastIndexOf("@");
  if (sign >= 0) named.username = target.slice(0, sign);
  // An IPv6 address has colons of its own, so its port counts only behind brackets.
  const [, address, port] = /^(\[[^\]]*\]|[^:]*):(\d{1,5})$/.exec(target.slice(sign + 1)) ?? [];
  if (port) named.port = Number(port);
  const typed = (address ?? target.slice(sign + 1)).replace(/^\[/, "").replace(/\]$/, "");
  const config = resolve?.(typed);
  if (!config) return check({ ...named, host: typed });
  // "My ssh key": a user that the config gives to every host makes no server of a word.
  if (!named.username && !config.named && !/[.:]/.test(typed)) return null;
  return check({
    host: config.hostName ?? typed,
    username: named.username ?? config.user ?? undefined,
    port: named.port ?? config.port ?? undefined,
    jump: named.jump ?? config.jump ?? undefined,
    keyPath: named.keyPath ?? config.identityFiles.find(fileExists),
    alias: config.hostName && config.hostName !== typed ? typed : undefined,
  });
}

function fromAddress(line: string): SshTarget | null {
  const [, username, written = "", port] = ADDRESS.exec(line) ?? [];
  const host = written.replace(/^\[|\]$|\.+$/g, "");
  // A word without a dot is too likely to be something else.
  return /[.:]/.test(host) ? check({ username, host, port: port ? Number(port) : undefined }) : null;
}

/**
 * The server that a text names, or null. Passwords, commands for the server and whatever else stands there are left alone,
 * and a key is given as a path only.
 */
export function parseSshTarget(text: unknown, options: Options = {}): SshTarget | null {
  if (typeof text !== "string") return null;
  const lines = text.split("\n", MAX_LINES).map((line) => line.replace(/\r$/, ""));
  let commands = 0;
  for (const line of lines) {
    for (const { index, 0: command } of line.matchAll(COMMAND)) {
      if (++commands > MAX_COMMANDS) break;
      const start = index + command.length;
      const rest = line.slice(start, start + LONGEST_COMMAND);
      // A command in quotes ends with them.
      const quote = /["'`]/.exec(line[index - 1] ?? "")?.[0];
      const target = fromWords(words(quote ? (rest.split(quote, 1)[0] ?? "") : rest), options);
      if (target) return target;
    }
  }
  for (const line of lines) {
    const start = commands ? line.search(SPOKEN) : 0;
    const target = start < 0 ? null : fromAddress(line.slice(start));
    if (target) return target;
  }
  return null;
}
