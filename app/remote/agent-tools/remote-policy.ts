/**
 * Decides about a command on a server that asks first: it runs, the person is asked, or it is refused. Only what is understood
 * whole and known to look runs unasked; every doubt is a question.
 */
import { join } from "node:path/posix";
import { matchesRule } from "../../common/command-pattern.ts";
import { type CommandRule, filesUsedBy, isWriting, type Used } from "../../engine/permissions/command-rules.ts";
import { lookedAtByGit } from "../../engine/permissions/git-rules.ts";
import { readShellLine, type ShellCommand } from "../../engine/permissions/shell-parser.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { ASKED, DENIED } from "./command-lists.ts";
import { plainPath } from "./remote-files.ts";

/** A path that the server has to follow before the command runs: links may lead anywhere. */
export type PathToCheck = Pick<Used, "path" | "names" | "rg"> & {
  use: "read" | "compare" | "search" | "list";
  /** Where the command runs. */
  cwd: string;
};
/** A Git command, and where it runs: only the server can tell which files it shows. */
export type GitLook = { words: string[]; cwd: string };
export type Decision =
  { action: "allow"; reason: string; check: PathToCheck[]; looks: GitLook[] } | { action: "ask" | "deny"; reason: string };

/** More than a question shows whole. */
const MAX_COMMAND = 6_000;
const EXPANDS = "It uses a $variable or a command substitution: Velmo cannot tell from the text what it will expand to.";
/** The letter among options without a dash, before any that takes a value. */
const ENVIRONMENT = /^[A-Za-z]*e[A-Za-z]*?(?:$|[\dOUkopqt])/;
/** Letters that `ps` takes for such options when they name no user or group. */
const JOINED = /^-(?=\w*e)\w*[gu]\w/;
const ENVIRONMENTS = "ps with the e option shows every process’s environment, where secrets live.";

/** Of the words that are no value of an option with a dash; one that ends in "o" has the columns after it. */
const showsEnvironment = (words: readonly string[]) =>
  words.some((word, at) => ENVIRONMENT.test(word) && !/^[aflruwx]*o$/.test(words[at - 1] ?? ""));

const none = () => [];
/** What else only looks on a server. */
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

/** Whether the shell would put something else in the text's place. */
function hasExpansion(command: string): boolean {
  const outside = command.replace(/\\.|'[^']*'|"(?:\\.|[^"\\])*"/gs, (piece) =>
    piece.startsWith('"') ? piece.replace(/\\./gs, "") : "",
  );
  return /[$`]/.test(outside);
}

/** What may stand before a command, variables that are set for it among them. */
const BEFORE_COMMAND = /^(?:(?:[!{]|if|then|else|elif|do|while|until|time|exec|command|builtin|nohup|env|\w+=\S*)\s+)+/;

/**
 * The single commands in a text, unquoted, with what stands before each, also where the whole can't be followed. A blank in quotes ends
 * no word, and so is written "_".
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
/** The same by their own names: what is never run is found in them, and a word in quotes doesn't count as one. */
export const commandParts = (command: string): string[] =>
  wholeParts(command)
    .map((part) => part.replace(BEFORE_COMMAND, ""))
    .filter(Boolean);

const ask = (reason: string): Decision => ({ action: "ask", reason });
const outside = (path: string) => ask(`It refers to ${path}, outside the approved folder (or in a way Velmo cannot follow).`);
const unlisted = (part: string) => ask(`“${part.slice(0, 80)}” is not on the list of commands that run without asking.`);
const textOf = ({ words }: ShellCommand) => words.map(({ text }) => text).join(" ");

/** The files that one command uses; null when it has to be asked about. */
function usedBy(words: string[]): Used[] | null {
  // On a live site these change what people see, and keep no copy of it.
  if (words[0] === "cp" || words[0] === "mv") return null;
  if (words[0] !== "git") return filesUsedBy(words, SERVER_LOOKS);
  // `HEAD:path` names a file of the past.
  const paths = lookedAtByGit(words)?.map((word) => word.replace(/^[^:]*:/, ""));
  return paths?.filter(Boolean).map((path) => ({ use: "read", path })) ?? null;
}

/** What a command that was read whole may do; "allow" when nothing speaks against it. */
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
    const part = textOf(command);
    const redirected = [...reads, ...writes].filter(({ text }) => text !== "/dev/null");
    if (redirected.length) return ask(`It reads or writes a file through a redirect (${part}).`);
    if (words[0]?.pattern) return unlisted(part);
    // A folder that can't be entered leaves the shell where it was: what follows must then not run.
    if (moves && command !== last && joint !== "&&" && joint !== "|") return unlisted(part);
    const globs = words.filter(({ pattern }) => pattern);
    // The names that it stands for may be made by the same line.
    const odd = globs.find(({ text }) => /(?:^|\/)\.[*?]/.test(text) || (creates && /^[*?]/.test(text)));
    if (odd) return outside(odd.text);

    const enters = name === "cd" && rest.length === 1 && joint === "&&" && !piped && !globs.length;
    piped = joint === "|";
    const used: Used[] | null = enters ? [{ use: "list", path: rest[0]! }] : usedBy(plain);
    if (name === "ps" && (rest.some((word) => JOINED.test(word)) || (!used && showsEnvironment(rest)))) return ask(ENVIRONMENTS);
    // A path that is never opened, such as one after an unknown option, still says where the command would go.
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
      // As it was written: only the server knows what lies above a folder that may be a link.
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

/** `workspace` is the approved folder, `cwd` the one in it that the command runs in. */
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
