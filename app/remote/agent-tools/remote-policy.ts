/**
 * Decides whether a command is allowed, denied or needs a prompt, on servers with "ask before changes" on. Only commands that are fully
 * parsed and known to be read-only run without a prompt.
 */
import { join } from "node:path/posix";
import { matchesRule } from "../../common/command-pattern.ts";
import {
  type CommandRule,
  filesUsedBy,
  isChosenByWildcard,
  isWriting,
  type Used,
} from "../../engine/permissions/command-rules.ts";
import { readOnlyGitOperands } from "../../engine/permissions/git-rules.ts";
import { readShellLine, type ShellCommand } from "../../engine/permissions/shell-parser.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { ASKED, DENIED } from "./command-lists.ts";
import { plainPath } from "./remote-files.ts";

/** A path that must be resolved on the server before the command runs, because of symbolic links. */
export type PathToCheck = Pick<Used, "path" | "names" | "rg"> & {
  use: "read" | "compare" | "search" | "list";
  /** Working directory of the command. */
  cwd: string;
};
/** A Git command with its working directory. Which files it shows can be checked only on the server. */
export type GitLook = { words: string[]; cwd: string };
export type Decision =
  { action: "allow"; reason: string; check: PathToCheck[]; looks: GitLook[] } | { action: "ask" | "deny"; reason: string };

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
  ["command", { flags: "vV", files: (_names, options) => (options.size ? [] : null) }],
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
const commandText = ({ words }: ShellCommand) => words.map(({ text }) => text).join(" ");

/** Returns the files that a command uses, or null if the person must be asked. */
function usedBy(words: string[]): Used[] | null {
  // On a live site, `cp` and `mv` change what visitors see, without a backup.
  if (words[0] === "cp" || words[0] === "mv") return null;
  if (words[0] !== "git") return filesUsedBy(words, SERVER_LOOKS);
  // `HEAD:path` names a committed version of a file.
  const paths = readOnlyGitOperands(words)?.map((word) => word.replace(/^[^:]*:/, ""));
  return paths?.filter(Boolean).map((path) => ({ use: "read", path })) ?? null;
}

/** Decides about a fully parsed command: "allow" if no rule objects. */
function judge(commands: ShellCommand[], workspace: string, cwd: string): Decision {
  const check: PathToCheck[] = [{ path: cwd, use: "list", cwd }];
  const looks: GitLook[] = [];
  const moves = commands.some(({ words }) => words[0]?.text === "cd");
  const last = commands.at(-1);
  let at = cwd;
  let creates = false;
  let piped = false;
  for (const command of commands) {
    const { words, reads, writes, joint } = command;
    const plain = words.map(({ text }) => text);
    const [name = "", ...rest] = plain;
    const part = commandText(command);
    const redirected = [...reads, ...writes].filter(({ text }) => text !== "/dev/null");
    if (redirected.length) return ask(`It reads or writes a file through a redirect (${part}).`);
    if (isChosenByWildcard(words)) return unlisted(part);
    // If `cd` fails, the shell stays in the previous folder. So the next command must be joined with `&&`.
    if (moves && command !== last && joint !== "&&" && joint !== "|") return unlisted(part);
    const globs = words.filter(({ pattern }) => pattern);
    // Earlier commands on the same line may create files that a glob pattern matches later.
    const odd = globs.find(({ text }) => /(?:^|\/)\.[*?]/.test(text) || (creates && /^[*?]/.test(text)));
    if (odd) return outside(odd.text);

    const enters = name === "cd" && rest.length === 1 && joint === "&&" && !piped && !globs.length;
    piped = joint === "|";
    const used: Used[] | null = enters ? [{ use: "list", path: rest[0]! }] : usedBy(plain);
    if (name === "ps" && (rest.some((word) => JOINED.test(word)) || (!used && showsEnvironment(rest)))) return ask(ENVIRONMENTS);
    // Paths in unsupported commands are checked too, to give a better reason.
    if (!used) return pathOutside(rest, at, workspace) ?? unlisted(part);
    if (name === "git") looks.push({ words: plain, cwd: at });
    for (const { use, path, ...search } of used) {
      if (/(?:^|\/)\.git(?:\/|$)/.test(path)) {
        return ask(`It touches ${path}: .git holds git’s settings and the hooks it runs.`);
      }
      const written = path.startsWith("/") ? path : `${at}/${path}`;
      const file = plainPath(written);
      if (path.includes("\\") || !isAllowed(file, workspace)) return outside(path);
      creates ||= isWriting(use);
      // Check the path as written: with symbolic links, only the server can resolve "..".
      check.push({ path: written, use: isWriting(use) ? "list" : use, cwd: at, ...search });
    }
    if (name === "cd") at = plainPath(join(at, rest[0]!));
  }
  return { action: "allow", reason: "Every part is on the list of commands that run without asking.", check, looks };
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
    list.find(({ pattern }) => parts.some((part) => matchesRule(part, pattern) && !isVersionQuery(part)));
  const denied = listed(DENIED);
  if (denied) return { action: "deny", reason: `${denied.reason} (rule: ${denied.pattern})` };
  const asked = listed(ASKED);
  if (asked) return ask(`${asked.reason} (rule: ${asked.pattern})`);
  if (hasExpansion(text)) return ask(EXPANDS);
  const commands = readShellLine(text);
  return commands ? judge(commands, workspace, cwd) : unreadable(text);
}

const isVersionQuery = (text: string) => /^[\w.-]+ (?:--version|-v|-V)$/.test(text) && filesUsedBy(text.split(" ")) !== null;

const unreadable = (text: string): Decision =>
  /[<>]/.test(text)
    ? ask(`It reads or writes a file through a redirect (${text.slice(0, 80)}).`)
    : ask(`“${text.slice(0, 80)}” is written in a way that Velmo cannot follow.`);
