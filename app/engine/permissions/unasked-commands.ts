/**
 * Decides which command lines run without the person's permission: those that only read inside the task's folder, or create something new there.
 * The agent's text itself never runs then, but a line made of the words that were checked. So no shell or program can understand it
 * differently: there is nothing left to expand, and "--" separates options from all other words.
 */
import { existsSync, lstatSync, readdirSync } from "node:fs";
import { basename, isAbsolute, resolve } from "node:path";
import { matchesPattern } from "../../common/command-pattern.ts";
import { isFolder } from "../../common/file-stats.ts";
import { VERSIONS } from "./command-rules.ts";
import { createGitCheck, GIT_FOLDER } from "./git-rules.ts";
import { followPath, type Places } from "./path-access.ts";
import { readShellLine, type ShellCommand, type Word } from "./shell-parser.ts";

/** What runs in place of the agent's text, and all paths that it creates, including everything below them. */
export type CheckedLine = { line: string; writes: string[] };

/** What a program does with its operands. `none`: it may have none, because it would write to one of them. */
type Use = "reads" | "searches" | "lists" | "creates" | "copies" | "moves" | "text" | "none";
/** `run`: the words to run. `paths`: the operands that are paths. */
export type KnownCommand = { run: string[]; use: Use; paths: string[] };
/** For each program, also the letters of its allowed options, and of those with a value. */
const PROGRAMS = new Map<string, readonly [use: Use, flags?: string, valued?: string]>([
  ["ls", ["lists", "1aAdFghlopRrSt"]],
  ["cat", ["reads", "AbEensTtv"]],
  ["head", ["reads", "0-9qv", "cn"]],
  ["tail", ["reads", "0-9qv", "cn"]],
  ["wc", ["reads", "clLmw"]],
  ["grep", ["searches", "0-9abcEFGHhIiLlnoPqsvwx", "ABCem"]],
  ["sed", ["searches", "n"]],
  ["sort", ["reads", "bcdfghMnRruV", "kt"]],
  ["uniq", ["none", "cdiu"]],
  ["cut", ["reads", "s", "bcdf"]],
  ["mkdir", ["creates", "p"]],
  ["cp", ["copies"]],
  ["mv", ["moves"]],
  ["which", ["text", "a"]],
  ["pwd", ["none"]],
  ["date", ["none"]],
  ["true", ["none"]],
]);
/** A `sed` script that only prints lines by number. */
const LINES = /^(?:\d+(?:,(?:\d+|\$))?p;?)+$/;
/** Conditions of a `find` that only lists names, with and without a value. */
const FINDS = /^-(?:i?name|i?path|type|maxdepth|mindepth|size|mtime|mmin)$/;
const FINDS_ALONE = /^(?:-(?:not|o|a|prune|empty|print)|[!()])$/;
/** Runs a program outside the project, whose settings could name what it starts or where it writes. */
const FROM_ROOT = ["sh", "-c", 'cd / && exec "$@"', "sh"];
/** Linux limits the length of a single argument, and the shell gets the whole line as one. */
const MAX_BYTES = 100_000;

const quoted = (words: readonly string[]) => words.map((word) => `'${word.replaceAll("'", `'\\''`)}'`).join(" ");

/** Whether a line runs in a folder that it enters first. */
export const entersFolder = ([first]: readonly ShellCommand[]) =>
  first?.words[0]?.text === "cd" && /^(?:&&|;)$/.test(first.joint ?? ";");
/** Returns the folder that the command `cd` names, or null if that is uncertain. */
export function folderNamed({ words, redirections }: ShellCommand): string | null {
  const [, to, ...more] = words;
  return to?.text && !to.pattern && !to.text.startsWith("-") && !more.length && !redirections.length ? to.text : null;
}
export const enterFolder = (path: string) => `cd -- ${quoted([path])} || exit\n`;

/** Whether a command has no redirections, or only such that write no file. */
export const writesNoFile = ({ redirections }: ShellCommand) =>
  redirections.every((one) => /^(?:2>&1|2?>\/dev\/null)$/.test(one));
/** Returns the line that runs these words, with the redirections and the operator of the agent's command. */
export const lineOf = (run: readonly string[], { redirections, joint = ";" }: ShellCommand) =>
  `${[quoted(run), ...redirections].join(" ")} ${joint}\n`;

/** Matches a search in folders, which the agent's own tool does without permission, and without showing secrets. */
const SEARCHES_FOLDERS = /^(?:rg|grep(?= (?:.* )?-\w*[rR]))\s[^;&|<>`$]*(?:\|\s*head[^;&|<>`$]*)?$/;
export const isFolderSearch = (line: string) => SEARCHES_FOLDERS.test(line.replace(/'[^']*'|"[^"$`]*"/g, "_"));

/** Returns null if the line needs the person's permission. */
export async function checkLine(text: string, cwd: string, places: Places): Promise<CheckedLine | null> {
  const commands = readShellLine(text);
  if (!commands || places.placeOf(cwd, cwd) !== "open") return null;
  const enters = entersFolder(commands);
  const at = enters ? folderEntered(commands[0]!, cwd, places) : cwd;
  if (at === null) return null;
  const checkGit = createGitCheck(at, places);
  const checked: CheckedLine = { line: enters ? enterFolder(at) : "", writes: [] };
  for (const command of enters ? commands.slice(1) : commands) {
    const names = command.words.map((word) => namesOf(word, at, places));
    // What the line itself creates is missing from the names.
    if (checked.writes.length && command.words.some(({ pattern }) => pattern)) return null;
    if (names.includes(null) || !writesNoFile(command)) return null;
    const words = (names as string[][]).flat();
    const isGit = words[0] === "git" && words[1] !== "--version";
    const run = isGit ? await checkGit(words) : checkCommand(words, at, places, checked.writes);
    if (!run) return null;
    checked.line += lineOf(run, command);
  }
  return Buffer.byteLength(checked.line) < MAX_BYTES ? checked : null;
}

function folderEntered(command: ShellCommand, cwd: string, places: Places): string | null {
  const to = folderNamed(command);
  // Like the shell's `cd`, which takes `link/..` for the folder of the link.
  const target = to === null ? null : resolve(cwd, to);
  return target !== null && places.placeOf(target) === "open" && isFolder(target) ? target : null;
}

/** Returns the names that a word stands for, or null if that is uncertain. */
function namesOf({ text, pattern }: Word, at: string, places: Places): string[] | null {
  if (!pattern) return [text];
  const start = text.lastIndexOf("/") + 1;
  const [folder, last] = [text.slice(0, start), text.slice(start)];
  if (/[*?]|\.\./.test(folder) || places.placeOf(folder || ".", at) !== "open") return null;
  try {
    const entries = readdirSync(resolve(at, folder));
    // Node.js replaces what isn't UTF-8, so such a name would be another file's.
    if (entries.some((name) => name.includes("\uFFFD"))) return null;
    const found = entries.filter((name) => name.startsWith(".") === last.startsWith(".") && matchesPattern(name, last));
    // Git has no "--" before its commits.
    return found.length ? found.sort().map((name) => `${folder || (name.startsWith("-") ? "./" : "")}${name}`) : [text];
  } catch {
    return null;
  }
}

/** Returns null if a command isn't in the table, or has an option that isn't. */
export function knownCommand(words: readonly string[]): KnownCommand | null {
  const [name = "", ...rest] = words;
  const asWritten = (use: Use, paths: string[] = []): KnownCommand => ({ run: [...words], use, paths });
  if (name === "echo") return asWritten("text");
  if (VERSIONS.test(words.join(" ")))
    return { run: name === "command" ? [...words] : [...FROM_ROOT, ...words], use: "text", paths: [] };
  if (name === "test") return rest.length === 2 && /^-[defrs]$/.test(rest[0]!) ? asWritten("lists", rest.slice(1)) : null;
  if (name === "find") {
    const paths: string[] = [];
    while (/^[^-!(]/.test(rest[0] ?? "")) paths.push(rest.shift()!);
    for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
      if (FINDS.test(word)) rest.shift();
      else if (!FINDS_ALONE.test(word)) return null;
    }
    return asWritten("lists", paths);
  }
  const [use, flags = "", valued = ""] = PROGRAMS.get(name) ?? [];
  if (!use) return null;
  const known = new RegExp(`^-[${flags}]*(?:[${flags}]|[${valued}](.*))$`, "s");
  // A move never replaces what another program has created since the check.
  const options = use === "moves" ? ["-n"] : [];
  const operands: string[] = [];
  let letters = "";
  for (let next = rest.shift(); next !== undefined; next = rest.shift()) {
    if (next === "--") operands.push(...rest.splice(0));
    else if (!/^-./.test(next)) operands.push(next);
    else {
      const [option, value] = known.exec(next) ?? [];
      if (option === undefined || (value === "" && !rest[0])) return null;
      // Joined: `head -9c .env` would take the next word for a file, because `c` has no value after a number.
      options.push(value === "" ? option + rest.shift() : option);
      letters += option.slice(1, option.length - (value?.length ?? 0));
    }
  }
  if ((use === "none" && operands.length) || (name === "sed" && !LINES.test(operands[0] ?? ""))) return null;
  const paths = use === "text" ? [] : use === "searches" && !letters.includes("e") ? operands.slice(1) : operands;
  return { run: [name, ...options, "--", ...operands], use, paths };
}

/** Returns the words to run, or null if the command needs permission. Adds the paths that it creates to `writes`. */
function checkCommand(words: string[], at: string, places: Places, writes: string[]): string[] | null {
  const known = knownCommand(words);
  if (!known) return null;
  const { run, use, paths } = known;
  const mayUse = (path: string) => {
    const place = places.placeOf(path, at);
    if (use === "lists") return place === "open" || place === "secret";
    return place === "open" && !GIT_FOLDER.test(followPath(path, at)!);
  };
  const mayWrite = (path: string) => places.placeOf(path, at, { write: true }) === "open";
  const moved = use === "moves" ? paths.slice(0, -1) : [];
  const created = use === "creates" ? paths : use === "copies" || use === "moves" ? copiesOf(paths, at) : [];
  if (!paths.every(mayUse) || !moved.every((path) => isPlainFile(path, at) && mayWrite(path))) return null;
  if (!created?.every(mayWrite)) return null;
  const isMissing = (path: string) => !existsSync(followPath(path, at)!);
  writes.push(...[...moved, ...created.filter(isMissing)].flatMap((path) => places.changedAt(path, at)));
  return run;
}

/** Whether a path is a file, and not a link, which could lead elsewhere from another folder. */
function isPlainFile(path: string, at: string): boolean {
  // `resolve` would take `link/..` for the folder of the link.
  const file = isAbsolute(path) ? path : `${at}/${path}`;
  return !file.endsWith("/") && existsSync(file) && lstatSync(file).isFile();
}

/** Returns the new files that `cp` or `mv` makes, or null if it would replace a file or copy a folder, which may contain links. */
function copiesOf(operands: string[], at: string): string[] | null {
  const [target = "", ...from] = operands.toReversed();
  // The line itself may create the target as a folder first.
  const inFolder = from.map((path) => `${target}/${basename(path)}`);
  const isNew = (path: string) => !existsSync(followPath(path, at) ?? "/");
  const isDir = (path: string) => isFolder(followPath(path, at) ?? "/");
  if (!from.length || from.some(isDir) || !inFolder.every(isNew)) return null;
  return isDir(target) ? inFolder : isNew(target) ? [target, ...inFolder] : null;
}
