/** What a command line does to files, as far as its own words tell: only then it may run unasked. */
import { readdirSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { matchesRule } from "../../common/command-pattern.ts";
import { isFolder } from "../../common/file-stats.ts";
import { filesUsedBy, isWriting, namesSearched, type Used } from "./command-rules.ts";
import { gitOnlyLooks } from "./git-rules.ts";
import { exists, type Places } from "./path-access.ts";
import { readShellLine, type ShellCommand, type Word } from "./shell-parser.ts";

type Refused = { is: "refused"; reason: string };
/** What the line has done so far. */
type Done = {
  replaced: Set<string>;
  written: Set<string>;
  /** Folders were moved or copied, and with them the links in them: a path that is new then can't be judged yet. */
  moved: boolean;
  /** A folder that was moved takes the shell in it along, and may have made room for a link. */
  shifted: boolean;
};

const UPWARD = /(?:^|\/)\.\.(?:\/|$)/;

export const searchRefusal = (secret: string) =>
  `This search would also show ${secret}. Leave it out: name the folder or the kind of file to search, such as include "*.ts".`;

/** Null when it may do more than can be told from it. */
export async function checkFileAccess(
  line: string,
  cwd: string,
  places: Places,
): Promise<{ is: "allowed"; replaces?: string[]; writes: string[] } | Refused | null> {
  const commands = readShellLine(line);
  if (!commands || places.placeOf(cwd, cwd) !== "open") return null;
  const done: Done = { replaced: new Set(), written: new Set(), moved: false, shifted: false };
  /** Every folder in which the shell may be: a `cd` before may not have taken place. */
  let folders = new Set([cwd]);
  /** Where it still is when a chain of `&&` ended before its `cd`. */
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
      // What stands beside it in a pipe runs at the same time.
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

/** The command's words in a folder; null when only the shell could tell them. */
function namesIn({ words, reads, writes }: ShellCommand, at: string): string[] | null {
  if ([...reads, ...writes, ...words.slice(0, 1)].some(({ pattern }) => pattern)) return null;
  const names = words.map((word) => (word.pattern ? expand(word, at) : [word.text]));
  return names.includes(null) ? null : (names as string[][]).flat();
}

/** What the shell itself opens for a command. */
const opened = ({ reads, writes }: ShellCommand): Used[] => [
  ...reads.map(({ text }): Used => ({ use: "read", path: text })),
  ...writes.filter(({ text }) => text !== "/dev/null").map(({ text }): Used => ({ use: "write", path: text })),
];

/** Where a `cd` leads; null when that isn't sure. */
function folderEntered(command: ShellCommand, names: string[], at: string, { shifted }: Done, places: Places): string | null {
  const [, to, ...more] = names;
  // In a pipe, or as one of two ways, it may not hold for what follows; nor when a file can't be opened for it.
  if (command.joint?.startsWith("|") || opened(command).length) return null;
  if (!to || to.startsWith("-") || more.length || places.placeOf(to, at) !== "open") return null;
  const target = resolve(at, to);
  // A folder that isn't there, or can't be entered, leaves the shell where it was.
  return shifted || !isFolder(`${target}/.`) || UPWARD.test(to) ? null : target;
}

async function usesOf(command: ShellCommand, names: string[], at: string, places: Places): Promise<Used[] | null> {
  if (names[0] === "git") return (await gitOnlyLooks(names, at, places)) ? opened(command) : null;
  const own = filesUsedBy(names);
  return own && [...opened(command), ...own];
}

/** Notes what a command does with one path; null when that is not to be done unasked. */
function take({ use, path, names }: Used, at: string, done: Done, places: Places): "fine" | Refused | null {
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
  // What is put into a folder is named on its own.
  if (use === "touch" || (write && !isFolder(file))) for (const changed of places.changedAt(path, at)) done.written.add(changed);
  const secret = !write && isFolder(file) && places.secretBelow(file, namesSearched(names));
  return secret ? { is: "refused", reason: searchRefusal(secret) } : "fine";
}

/** The names that a word with `*` or `?` stands for; null when only the shell could tell. */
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
