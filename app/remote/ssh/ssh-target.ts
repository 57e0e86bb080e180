/** Finds the server in a person's message: an ssh command, an address, or an alias from their SSH config. */
import { validateProfile } from "../server-profile.ts";
import type { ResolvedConfig } from "./ssh-config.ts";

export type SshTarget = {
  username: string;
  host: string;
  port: number;
  /** Path as written. A leading `~` isn't expanded. */
  keyPath?: string;
  /** Jump host or proxy command of the connection. */
  jump?: string;
  /** The alias that was typed, if the SSH config resolves it to another host. */
  alias?: string;
};
type Options = {
  /** Resolves a name with the person's SSH config. */
  resolve?: (name: string) => ResolvedConfig | null;
  fileExists?: (path: string) => boolean;
  /** Returns the port for a server whose port isn't in the text or the SSH config. The default is 22. */
  findPort?: (username: string, host: string) => number | undefined;
};
type Named = { username?: string; port?: number; keyPath?: string; jump?: string };
/** Login details that are listed in a paragraph, one per line. `isDoubtful`: they may be those of another service, such as a database. */
type Details = { host?: string; username?: string; port?: number; isDoubtful?: boolean; saysSsh?: boolean };

const MAX_LINES = 40;
/**
 * Maximum number of "ssh" occurrences to parse, and characters per command. Without them, parsing a long line would take quadratic time.
 */
const MAX_COMMANDS = 200;
const LONGEST_COMMAND = 4_000;
const COMMAND = /(?<=^|[\s"'`(])(?:ssh(?:\.exe)?|sftp)(?=\s+\S)/gi;
const SPOKEN = /(?<=^|[\s"'`(])ssh(?:\.exe)?(?=\s+[^\s-])/i;
const ADDRESS =
  /(?:^|[\s"'`(])([A-Za-z_][A-Za-z0-9_.-]{0,31})@(\[[^\]\s]{1,50}\]|[A-Za-z0-9.-]+)(?::(\d{1,5}))?(?=\.?(?:$|[\s"'`),]))/;
/** A port in words after an address: "files@example.com, port 2222". */
const PORT_IN_WORDS = /^[\s,;.(]*(?:(?:on|at|with)\s+)?(?:(?:ssh|sftp)[\s,-]+)?port[\s:]+(\d{1,5})\b/i;
/** One of several login details, such as "Host: example.com". */
const DETAIL = /^[\s*-]*(?:(?:ssh|sftp)[\s-]+)?(host|server|user|login)(?:\s?name)?[\s*]*:[\s*]*(\S+)\s*$/i;
/** A line with only a port, such as "SSH-Port: 222" or "port 222". */
const PORT_LINE = /^[\s*(-]*(?:(?:ssh|sftp)[\s-]+)?port[\s*:]+(\d{1,5})[\s).]*$/i;
/** A line with another detail, such as "Password: example". */
const FIELD = /:[\s*]*[^\s*]/;
const OTHER_SERVICE = /\b(?:database|db\b|mysql|mariadb|postgres|smtp|imap)/i;
/** Default ports of databases and mail servers. */
const OTHER_PORTS = [3306, 5432, 25, 465, 587, 993];
/** A line above a paragraph that belongs to it, such as "Database:", "## SSH" or "MySQL login". */
const HEADING = new RegExp(`^\\s*#|:[\\s*]*$|^\\W*${OTHER_SERVICE.source}\\w*(?:[\\s(]+\\w+)?\\W*$`, "i");
const SFTP_URL = /\bsftp:\/\/([^\s/]+)[^\s"'`),]*/i;
const TAKES_VALUE = new Set([..."plioFJbcmLRDESwBeIOQW"].map((letter) => `-${letter}`));
/** Punctuation after a command, such as the end of a sentence. */
const CLOSING = /(?<![.,:!?)])[.,:!?)]+$/;
const UNSAFE_TARGET = /[`$;&|<>"'\\*?\n]/;
const UNSAFE_PATH = /[`$;&|<>*?\n]/;

const pathOrNone = (value: string) => (UNSAFE_PATH.test(value) ? undefined : value);

/** Splits a command line into arguments, and removes quotes. */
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

function portInWords(text: string): number | undefined {
  const port = PORT_IN_WORDS.exec(text)?.[1];
  return port ? Number(port) : undefined;
}

/** Returns the details of each line's paragraph. An empty line after a heading doesn't end the paragraph. */
function readDetails(lines: readonly string[]): Details[] {
  let details: Details = {};
  let previous = "";
  return lines.map((line) => {
    if (!line.trim()) {
      if (!HEADING.test(previous)) details = {};
      return details;
    }
    previous = line;
    const [, label = "", value = ""] = DETAIL.exec(line) ?? [];
    const port = PORT_LINE.exec(line)?.[1];
    if (port) details.port ??= Number(port);
    else if (/^(?:host|server)/i.test(label)) details.host ??= value;
    else if (label) details.username ??= value;
    else if (!details.host && !details.username && !FIELD.test(line)) details.isDoubtful = true;
    details.isDoubtful ||= FIELD.test(line) && OTHER_SERVICE.test(line);
    details.saysSsh ||= /\b(?:ssh|sftp)\b/i.test(line);
    return details;
  });
}

/** Returns null if the server list wouldn't accept the values. */
function check(found: Named & { host: string; alias?: string }, { findPort }: Options): SshTarget | null {
  const { username, host, keyPath, jump, alias } = found;
  if (!username || !host) return null;
  const port = found.port ?? findPort?.(username, host.toLowerCase()) ?? 22;
  if (!Number.isInteger(port) || port < 1) return null;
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

function fromWords(line: string[], details: Details, options: Options): SshTarget | null {
  const { resolve, fileExists = () => true } = options;
  const named: Named = {};
  let at = 0;
  /** Reads an option, with its value if it has one. */
  const option = (take: (flag: string, value: string) => void) => {
    const word = line[at++] as string;
    // `sftp` names the port with -P.
    const flag = word.slice(0, 2).replace("P", "p");
    if (TAKES_VALUE.has(flag)) take(flag, word.length > 2 ? word.slice(2) : (line[at++] ?? ""));
  };
  while (line[at]?.startsWith("-")) {
    if (line[at] === "-" || line[at] === "--") return null;
    option((flag, value) => readOption(flag, value, named));
  }
  const written = line[at++];
  const target = written?.replace(CLOSING, "");
  if (!target || UNSAFE_TARGET.test(target)) return null;
  // Options may follow the host. After the next argument, they belong to the remote command.
  while (target === written && line[at]?.startsWith("-") && line[at] !== "--") {
    option((flag, value) => {
      const port = value.replace(CLOSING, "");
      if (flag === "-p" && /^\d{1,5}$/.test(port)) named.port = Number(port);
    });
  }
  named.port ??= portInWords(line.slice(at).join(" ")) ?? details.port;
  const sign = target.lastIndexOf("@");
  if (sign >= 0) named.username = target.slice(0, sign);
  // An IPv6 address contains colons, so a port is recognised only after brackets.
  const [, address, port] = /^(\[[^\]]*\]|[^:]*):(\d{1,5})$/.exec(target.slice(sign + 1)) ?? [];
  if (port) named.port = Number(port);
  const typed = (address ?? target.slice(sign + 1)).replace(/^\[/, "").replace(/\]$/, "");
  const config = resolve?.(typed);
  if (!config) return check({ ...named, host: typed }, options);
  // In "my ssh key", "key" isn't a server, even if the config sets a user for all hosts.
  if (!named.username && !config.named && !/[.:]/.test(typed)) return null;
  const found = {
    host: config.hostName ?? typed,
    username: named.username ?? config.user ?? undefined,
    port: named.port ?? config.port ?? undefined,
    jump: named.jump ?? config.jump ?? undefined,
    keyPath: named.keyPath ?? config.identityFiles.find(fileExists),
    alias: config.hostName && config.hostName !== typed ? typed : undefined,
  };
  return check(found, options);
}

function fromAddress(line: string, details: Details, options: Options): SshTarget | null {
  const text = line.replace(SFTP_URL, "$1");
  const found = ADDRESS.exec(text);
  if (!found) return null;
  const [whole, username, written = "", typed] = found;
  const host = written.replace(/^\[|\]$|\.+$/g, "");
  // The details may be those of another host.
  const listed = !details.host || details.host.endsWith(host) ? details.port : undefined;
  const port = typed ? Number(typed) : (portInWords(text.slice(found.index + whole.length)) ?? listed);
  // A name without a dot is too likely to be something else.
  return /[.:]/.test(host) ? check({ username, host, port }, options) : null;
}

/** Returns the server that a text names, or null. Ignores passwords and remote commands. Keys are returned as paths only. */
export function parseSshTarget(text: unknown, options: Options = {}): SshTarget | null {
  if (typeof text !== "string") return null;
  const lines = text.split("\n", MAX_LINES).map((line) => line.replace(/\r$/, ""));
  const details = readDetails(lines);
  let commands = 0;
  let hasSsh = false;
  for (const [number, line] of lines.entries()) {
    for (const { index, 0: command } of line.matchAll(COMMAND)) {
      if (++commands > MAX_COMMANDS) break;
      hasSsh ||= /^ssh/i.test(command);
      const start = index + command.length;
      const rest = line.slice(start, start + LONGEST_COMMAND);
      // A quoted command ends at the closing quote.
      const quote = /["'`]/.exec(line[index - 1] ?? "")?.[0];
      const target = fromWords(words(quote ? (rest.split(quote, 1)[0] ?? "") : rest), details[number]!, options);
      if (target) return target;
    }
  }
  const fromDetails = (isMeant: (one: Details, target: SshTarget) => boolean) => {
    for (const one of new Set(details)) {
      const { host, username, port } = one;
      const target = host && username ? fromAddress(`${username}@${host}`, { port }, options) : null;
      if (target && isMeant(one, target)) return target;
    }
    return null;
  };
  const listed =
    fromDetails(({ saysSsh }) => saysSsh === true) ??
    fromDetails(({ isDoubtful }, { port }) => !isDoubtful && !OTHER_PORTS.includes(port));
  if (listed) return listed;
  for (const [number, line] of lines.entries()) {
    const start = hasSsh ? line.search(SPOKEN) : 0;
    const target = start < 0 ? null : fromAddress(line.slice(start), details[number]!, options);
    if (target) return target;
  }
  // Doubtful details are used only if the text names no other server.
  return fromDetails(() => true);
}
