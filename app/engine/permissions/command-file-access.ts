/**
 * Determines which files a command line reads and writes. Only a line whose effects are fully known may run without the person's
 * permission.
 */
import { readdirSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { matchesRule } from "../../common/command-pattern.ts";
import { isFolder } from "../../common/file-stats.ts";
import { filesUsedBy, isChosenByWildcard, isWriting, namesSearched, type Used } from "./command-rules.ts";
import { isReadOnlyGit } from "./git-rules.ts";
import { exists, type Places } from "./path-access.ts";
import { readShellLine, type ShellCommand, type Word } from "./shell-parser.ts";

type Refused = { is: "refused"; reason: string };
/** What the earlier commands of the line have done. */
type Done = {
  replaced: Set<string>;
  written: Set<string>;
  /** An `mv` or `cp` ran. It may have created links, so a path that doesn't exist yet can't be checked. */
  moved: boolean;
  /** An `mv` ran. It may have moved the shell's working folder, and a link may have taken the place of what was moved. */
  shifted: boolean;
};

const UPWARD = /(?:^|\/)\.\.(?:\/|$)/;

export const searchRefusal = (secret: string) =>
  `This search would also show ${secret}. Leave it out: name the folder or the kind of file to search, such as include "*.ts".`;

/** Returns null if the line's effects can't be determined. */
export async function checkFileAccess(
  line: string,
  cwd: string,
  places: Places,
): Promise<{ is: "allowed"; replaces?: string[]; writes: string[] } | Refused | null> {
  const commands = readShellLine(line);
  if (!commands || places.placeOf(cwd, cwd) !== "open") return null;
  const done: Done = { replaced: new Set(), written: new Set(), moved: false, shifted: false };
  /** All folders in which the shell may be at this point, because an earlier `cd` may not have run. */
  let folders = new Set([cwd]);
  /** Folders in which the shell still is if a chain of `&&` failed before its `cd`. */
  const left = new Set<string>();
  for (const [index, command] of commands.entries()) {
    const before = commands[index - 1]?.joint ?? ";";
    if (before !== "&&") {
      for (const folder of left) folders.add(folder);
      left.clear();
    }
    const name = command.words[0]?.text;
    const next = new Set<string>();
    for (const at of folders) {
      const names = namesIn(command, at);
      if (!names) return null;
      if (name === "cd") {
        const target = folderEntered(command, names, at, done, places);
        if (!target) return null;
        next.add(target);
        if (before === "&&") left.add(at);
        else if (before !== ";") next.add(at);
        continue;
      }
      // The other commands of a pipe run at the same time.
      if (name === "mv" && (before === "|" || command.joint === "|")) return null;
      const used = await usesOf(command, names, at, places);
      if (!used) return null;
      if (done.shifted && (names.some((word) => UPWARD.test(word)) || used.some(({ use }) => use !== "list"))) return null;
      for (const one of used) {
        const verdict = take(one, at, done, places);
        if (verdict !== "fine") return verdict;
      }
      next.add(at);
    }
    folders = next;
    done.shifted ||= name === "mv";
    done.moved ||= name === "mv" || name === "cp";
  }
  const writes = [...done.written];
  return done.replaced.size > 0 ? { is: "allowed", replaces: [...done.replaced], writes } : { is: "allowed", writes };
}

/** Returns the command's words with wildcards expanded, or null if only the shell can expand them. */
function namesIn({ words, reads, writes }: ShellCommand, at: string): string[] | null {
  if (isChosenByWildcard(words) || [...reads, ...writes].some(({ pattern }) => pattern)) return null;
  const names = words.map((word) => (word.pattern ? expand(word, at) : [word.text]));
  return names.includes(null) ? null : (names as string[][]).flat();
}

/** Returns the files that the shell itself opens for redirections. */
const opened = ({ reads, writes }: ShellCommand): Used[] => [
  ...reads.map(({ text }): Used => ({ use: "read", path: text })),
  ...writes.filter(({ text }) => text !== "/dev/null").map(({ text }): Used => ({ use: "write", path: text })),
];

/** Returns the folder that a `cd` enters, or null if that is uncertain. */
function folderEntered(command: ShellCommand, names: string[], at: string, { shifted }: Done, places: Places): string | null {
  const [, to, ...more] = names;
  // In a pipe or before `||`, the `cd` may not apply to later commands. If a redirection fails, it doesn't run.
  if (command.joint?.startsWith("|") || opened(command).length) return null;
  if (!to || to.startsWith("-") || more.length || places.placeOf(to, at) !== "open") return null;
  const target = resolve(at, to);
  // If the folder is missing or can't be entered, the shell stays where it is.
  return shifted || !isFolder(`${target}/.`) || UPWARD.test(to) ? null : target;
}

async function usesOf(command: ShellCommand, names: string[], at: string, places: Places): Promise<Used[] | null> {
  if (names[0] === "git") return (await isReadOnlyGit(names, at, places)) ? opened(command) : null;
  const own = filesUsedBy(names);
  return own && [...opened(command), ...own];
}

/** Records how a command uses one path. Returns null if this needs the person's permission. */
function take({ use, path, names, skipsGit }: Used, at: string, done: Done, places: Places): "fine" | Refused | null {
  const write = isWriting(use);
  const place = places.placeOf(path, at, { write });
  if (place === "outside" || place === "guarded") return null;
  if (use === "list") return "fine";
  const file = resolve(at, path);
  if (use === "compare" && isFolder(file)) return null;
  if (done.moved && !exists(file)) return null;
  if (place === "secret" && !(write && !exists(file))) return null;
  if (use === "new" && exists(file)) return null;
  if (use === "write" && exists(file) && !isFolder(file)) done.replaced.add(file);
  // Files that are copied into a folder are separate entries.
  if (use === "touch" || (write && !isFolder(file))) for (const changed of places.changedAt(path, at)) done.written.add(changed);
  const git = use === "search" && !skipsGit;
  const secret = !write && isFolder(file) && places.secretBelow(file, namesSearched(names), { git });
  return secret ? { is: "refused", reason: searchRefusal(secret) } : "fine";
}

/** Returns the names that a word with `*` or `?` matches, or null if only the shell can expand it. */
function expand({ text }: Word, from: string): string[] | null {
  const folder = dirname(text);
  const last = text.slice(text.lastIndexOf("/") + 1);
  if (/[*?]/.test(folder) || !last) return null;
  const hidden = last.startsWith(".");
  try {
    const entries = [...readdirSync(resolve(from, folder)), ...(hidden ? [".", ".."] : [])];
    const found = entries.filter((entry) => matchesRule(entry, last) && (hidden || !entry.startsWith(".")));
    const prefix = text.slice(0, text.length - last.length);
    return found.length ? found.map((entry) => prefix + entry) : [text];
  } catch {
    return [text];
  }
}
