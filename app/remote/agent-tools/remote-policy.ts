/**
 * Decides whether a command is allowed, denied or needs a prompt, on servers with "ask before changes" on. Without a prompt, the agent's text
 * itself never runs, but a line made of the words that were checked (`engine/permissions/unasked-commands.ts`).
 */
import { join } from "node:path/posix";
import { matchesRule } from "../../common/command-pattern.ts";
import { type CommandRule, filesUsedBy, VERSIONS } from "../../engine/permissions/command-rules.ts";
import { readOnlyGit } from "../../engine/permissions/git-rules.ts";
import { readShellLine, type ShellCommand } from "../../engine/permissions/shell-parser.ts";
import {
  enterFolder,
  entersFolder,
  folderNamed,
  isFolderSearch,
  knownCommand,
  lineOf,
  writesNoFile,
} from "../../engine/permissions/unasked-commands.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { ASKED, DENIED } from "./command-lists.ts";
import { plainPath } from "./remote-files.ts";

/** A path that must be resolved on the server before the command runs, because of symbolic links. */
export type PathToCheck = { path: string; use: "read" | "list" };
/** A Git command with its working directory. Which files it shows can be checked only on the server. */
export type GitLook = { words: string[]; cwd: string };
export type Decision =
  /** `line`: what runs in place of the agent's text. */
  | { action: "allow"; reason: string; line: string; check: PathToCheck[]; looks: GitLook[] }
  | { action: "ask"; reason: string }
  /** `instead`: what the agent can do. */
  | { action: "deny"; reason: string; instead?: string };

/** Maximum length in characters. Longer commands wouldn't fit into a prompt. */
const MAX_COMMAND = 6_000;
const EXPANDS = "It uses a $variable or a command substitution: Velmo cannot tell from the text what it will expand to.";
/** Matches the `e` option of `ps` (show the environment) among options without a dash, before any option that takes a value. */
const ENVIRONMENT = /^[A-Za-z]*e[A-Za-z]*?(?:$|[\dOUkopqt])/;
/** Matches arguments such as `-aux…`, which `ps` may read as options without a dash if they name no user or group. */
const JOINED = /^-(?=\w*e)\w*[gu]\w/;
const ENVIRONMENTS = "ps with the e option shows every process’s environment, where secrets live.";

/** Whether `ps` would show environment variables. A word that ends in "o" is followed by column names, which are skipped. */
const showsEnvironment = (words: readonly string[]) =>
  words.some((word, at) => ENVIRONMENT.test(word) && !/^[aflruwx]*o$/.test(words[at - 1] ?? ""));

const none = () => [];
/** Further read-only commands that are allowed on servers. */
export const SERVER_LOOKS: ReadonlyMap<string, CommandRule> = new Map<string, CommandRule>([
  ["whoami", { files: none }],
  ...["groups", "nproc", "w", "lscpu"].map((name): [string, CommandRule] => [name, { files: none }]),
  ["uptime", { flags: "ps", files: none }],
  ["id", { flags: "Ggnru", files: none }],
  ["uname", { flags: "amnoprsv", files: none }],
  ["hostname", { flags: "fiIs", files: (operands) => (operands.length ? null : []) }],
  ["date", { flags: "uR", takes: "d", files: (operands) => (operands.every((word) => word.startsWith("+")) ? [] : null) }],
  ["sleep", { files: none }],
  ["df", { flags: "ahHikTP", files: (operands) => operands.map((path) => ({ use: "list", path })) }],
  ["free", { flags: "bkmght", files: none }],
  [
    "ps",
    {
      flags: "AaefFlLwTHjMNx",
      takes: "oOuUpCgt",
      long: "sort= no-headers",
      files: (words) => (showsEnvironment(words) ? null : []),
    },
  ],
  [
    "systemctl",
    {
      flags: "l",
      takes: "n",
      long: "user no-pager full lines= type= state= no-legend",
      files: ([verb]) => (/^(?:status|is-active|is-enabled|list-units|list-timers)$/.test(verb ?? "") ? [] : null),
    },
  ],
  [
    "journalctl",
    {
      flags: "xerkq",
      takes: "unptoSU",
      long: "user no-pager reverse since= until= unit= lines= output= priority= grep=",
      files: (operands) => (operands.length ? null : []),
    },
  ],
  ...["ss", "netstat"].map((name): [string, CommandRule] => [
    name,
    { flags: "tulnapH46s", files: (operands) => (operands.length ? null : []) },
  ]),
]);

/** Whether the command contains a variable or command substitution. */
function hasExpansion(command: string): boolean {
  const outside = command.replace(/\\.|'[^']*'|"(?:\\.|[^"\\])*"/gs, (piece) =>
    piece.startsWith('"') ? piece.replace(/\\./gs, "") : "",
  );
  return /[$`]/.test(outside);
}

/** Matches keywords, wrappers and variable assignments before a command name. */
const BEFORE_COMMAND = /^(?:(?:[!{]|if|then|else|elif|do|while|until|time|exec|command|builtin|nohup|env|\w+=\S*)\s+)+/;

/**
 * Splits a shell text into its commands, with quotes removed, even if it can't be fully parsed. Spaces inside quotes become "_", so that
 * they don't separate words.
 */
function wholeParts(command: string): string[] {
  const parts = [""];
  const quotes: string[] = [];
  for (let at = 0; at < command.length; at++) {
    const char = command[at]!;
    const quote = quotes.at(-1);
    if (quote === "'") {
      if (char === "'") quotes.pop();
      else parts[parts.length - 1] += char.replace(/\s/, "_");
    } else if (char === "\\") parts[parts.length - 1] += command[++at]?.replace(/\s/, "_") ?? "";
    else if (char === quote) {
      quotes.pop();
      if (char !== '"') parts.push("");
    } else if (char === "`" || (char === "$" && command[at + 1] === "(")) {
      quotes.push(char === "`" ? char : ")");
      if (char === "$") at++;
      parts.push("");
    } else if (char === '"' || (char === "'" && quote !== '"')) quotes.push(char);
    else if (quote !== '"' && /[\n;&|()]/.test(char)) parts.push("");
    else parts[parts.length - 1] += quote === '"' ? char.replace(/\s/, "_") : char;
  }
  return parts.map((part) => part.trim());
}
/** Like `wholeParts`, without keywords and assignments before the command name. Used to match the deny and ask lists. */
export const commandParts = (command: string): string[] =>
  wholeParts(command)
    .map((part) => part.replace(BEFORE_COMMAND, ""))
    .filter(Boolean);

const ask = (reason: string): Decision => ({ action: "ask", reason });
const outside = (path: string) => ask(`It refers to ${path}, outside the approved folder (or in a way Velmo cannot follow).`);
const unlisted = (part: string) => ask(`“${part.slice(0, 80)}” is not on the list of commands that run without asking.`);

/** Returns the words to run and the paths that they use, or null if the person must be asked. */
function usedBy(words: string[]): { run: readonly string[]; used: Pick<PathToCheck, "use" | "path">[] } | null {
  const [name = ""] = words;
  if (name === "git") {
    // `HEAD:path` names a committed version of a file.
    const look = readOnlyGit(words);
    const paths = look?.operands.map((word) => word.replace(/^[^:]*:/, "")).filter(Boolean);
    return look && paths ? { run: look.run, used: paths.map((path) => ({ use: "read", path })) } : null;
  }
  if (SERVER_LOOKS.has(name)) {
    const used = filesUsedBy(words, SERVER_LOOKS);
    return used && { run: words, used: used.map(({ path }) => ({ use: "list", path })) };
  }
  const known = knownCommand(words);
  // On a live site, `cp` and `mv` change what visitors see, without a backup.
  if (!known || known.use === "copies" || known.use === "moves") return null;
  const use = known.use === "lists" || known.use === "creates" ? "list" : "read";
  return { run: known.run, used: known.paths.map((path) => ({ use, path })) };
}

/** Decides about a fully parsed command: "allow" if no rule objects. */
function judge(commands: ShellCommand[], workspace: string, cwd: string): Decision {
  const check: PathToCheck[] = [{ path: cwd, use: "list" }];
  const looks: GitLook[] = [];
  const enters = entersFolder(commands);
  let at = cwd;
  let line = "";
  for (const [index, command] of commands.entries()) {
    const plain = command.words.map(({ text }) => text);
    const [name = "", ...rest] = plain;
    const part = plain.join(" ");
    if (!writesNoFile(command)) {
      return ask(`It reads or writes a file through a redirect (${[part, ...command.redirections].join(" ")}).`);
    }
    const pattern = command.words.find((word) => word.pattern);
    if (pattern) return ask(`Velmo cannot tell from the text which files “${pattern.text}” stands for.`);

    const folder = enters && index === 0 ? folderNamed(command) : null;
    const known = folder === null ? usedBy(plain) : { run: [], used: [{ use: "list" as const, path: folder }] };
    if (name === "ps" && (rest.some((word) => JOINED.test(word)) || (!known && showsEnvironment(rest)))) return ask(ENVIRONMENTS);
    // Paths in unsupported commands are checked too, to give a better reason.
    if (!known) return pathOutside(rest, at, workspace) ?? unlisted(part);
    if (name === "git") looks.push({ words: [...known.run], cwd: at });
    for (const { use, path } of known.used) {
      if (/(?:^|\/)\.git(?:\/|$)/.test(path)) {
        return ask(`It touches ${path}: .git holds git’s settings and the hooks it runs.`);
      }
      const written = path.startsWith("/") ? path : `${at}/${path}`;
      if (!isAllowed(plainPath(written), workspace)) return outside(path);
      // Check the path as written: with symbolic links, only the server can resolve "..".
      check.push({ path: written, use });
    }
    if (folder !== null) {
      at = plainPath(folder.startsWith("/") ? folder : join(at, folder));
      line = enterFolder(at);
    } else line += lineOf(known.run, command);
  }
  return { action: "allow", reason: "Every part is on the list of commands that run without asking.", line, check, looks };
}

const isAllowed = (file: string, workspace: string) =>
  isInsideRemoteDir(file, workspace) || file === "/dev/null" || isInsideRemoteDir(file, "/tmp");

function pathOutside(words: string[], at: string, workspace: string): Decision | null {
  const path = words.find(
    (word) =>
      /^(?:\/|~|\.\.?\/)[^\s,;{}]*$/.test(word) && !isAllowed(plainPath(join(word[0] === "/" ? "/" : at, word)), workspace),
  );
  return path === undefined ? null : outside(path);
}

/** `workspace`: the approved folder. `cwd`: the working directory inside it. */
export function decideRemoteCommand(command: string, { workspace, cwd }: { workspace: string; cwd: string }): Decision {
  const text = command.trim();
  if (!text) return { action: "deny", reason: "There is no command to run." };
  if (command.length > MAX_COMMAND || command.includes("\0")) {
    return { action: "deny", reason: "That command is too long or not plain text." };
  }
  const parts = commandParts(text);
  const listed = (list: typeof ASKED) =>
    list.find(({ pattern }) => parts.some((part) => matchesRule(part, pattern) && !VERSIONS.test(part)));
  const denied = listed(DENIED);
  if (denied) return { action: "deny", reason: `${denied.reason} (rule: ${denied.pattern})` };
  const asked = listed(ASKED);
  if (asked) return ask(`${asked.reason} (rule: ${asked.pattern})`);
  if (isFolderSearch(text)) {
    const instead = "Search with your search tool: it needs no permission.";
    return { action: "deny", reason: "It searches whole folders.", instead };
  }
  if (hasExpansion(text)) return ask(EXPANDS);
  const commands = readShellLine(text);
  return commands ? judge(commands, workspace, cwd) : unreadable(text);
}

const unreadable = (text: string): Decision =>
  /[<>]/.test(text)
    ? ask(`It reads or writes a file through a redirect (${text.slice(0, 80)}).`)
    : ask(`“${text.slice(0, 80)}” is written in a way that Velmo cannot follow.`);
