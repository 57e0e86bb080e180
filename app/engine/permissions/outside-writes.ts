/** Finds the files outside the task's folder that a command may replace. They have no backups. */
import { resolve } from "node:path";
import { statOrNull } from "../../common/file-stats.ts";
import { filesUsedBy, isWriting } from "./command-rules.ts";
import type { Places } from "./path-access.ts";
import { readShellLine } from "./shell-parser.ts";

const HOME = /(?<=^|[\s=:"<>])(?:~|\$HOME|\$\{HOME\})(?=[/\s";&|)]|$)/g;
/** Commands that delete or replace whole folders. */
const TAKES_FOLDERS = /^(?:rm|rmdir|mv|shred|trash|unlink|rsync)$/;

/** Replaces variables with the values that the line itself assigns to them. */
function withValues(line: string): string {
  const values = line.matchAll(/(?:^|[\s;&|])(\w+)=("[^"$`]*"|'[^']*'|[^\s"'`$;&|<>()]+)/g);
  const known = new Map([...values].map(([, name, value]) => [name!, value!.replace(/^["']|["']$/g, "")]));
  return line.replace(/\$(?:(\w+)|\{(\w+)\})/g, (whole, name, braced) => known.get(name ?? braced) ?? whole);
}

/** Returns the existing files and folders outside the task's folder that a command names, unless it is known to only read them. */
export function findOutsideWrites(line: string, cwd: string, places: Places, home: string): string[] {
  const text = withValues(line.replace(HOME, home));
  const found = new Set<string>();
  let from = cwd;
  function add(word: string, { evenFolder }: { evenFolder: boolean }) {
    const path = resolve(from, word);
    const item = statOrNull(path);
    if (!item || places.placeOf(path, cwd) !== "outside") return;
    // An executable file is named in order to run it.
    const isEndangered = item.isDirectory() ? evenFolder : item.isFile() && (evenFolder || (item.mode & 0o111) === 0);
    if (isEndangered) found.add(path);
  }
  const commands = readShellLine(text);
  for (const { words, writes } of commands ?? []) {
    const names = words.map((word) => word.text);
    const name = names.find((word) => !/^(?:sudo|env|command|-.*|\w+=.*)$/.test(word)) ?? "";
    if (name === "cd") from = resolve(from, names[names.indexOf(name) + 1] ?? home);
    // `find` with one of these actions may delete or change everything that it finds.
    const isSweep = name === "find" && names.some((word) => /^-(?:delete|exec|execdir|ok|okdir)$/.test(word));
    const used = isSweep ? null : filesUsedBy(names);
    for (const { text: path } of writes) add(path, { evenFolder: false });
    for (const { use, path } of used ?? []) if (isWriting(use)) add(path, { evenFolder: name === "mv" && use === "touch" });
    if (!used && name !== "cd") for (const word of names.slice(1)) add(word, { evenFolder: isSweep || TAKES_FOLDERS.test(name) });
  }
  // A line that can't be parsed may do anything with the paths in it.
  const taken = /(?:^|[\s;&|(])(?:rm|rmdir|mv|shred|rsync)\s|\s-(?:delete|exec)\s/.test(`${text} `);
  const folders = commands
    ? []
    : [cwd, ...[...text.matchAll(/(?:^|[\s;&|(])cd\s+["']?([^\s"'`;|&<>()]+)/g)].map(([, to]) => resolve(cwd, to!))];
  for (from of folders) for (const word of text.match(/[^\s"'`=;|&<>()]+/g) ?? []) add(word, { evenFolder: taken });
  return [...found];
}
