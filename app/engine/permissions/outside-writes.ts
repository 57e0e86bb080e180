/** What a command may replace outside the task's folder, where nobody keeps copies. */
import { resolve } from "node:path";
import { statOrNull } from "../../common/file-stats.ts";
import { filesUsedBy, isWriting } from "./command-rules.ts";
import type { Places } from "./path-access.ts";
import { readShellLine } from "./shell-parser.ts";

const HOME = /(?<=^|[\s=:"<>])(?:~|\$HOME|\$\{HOME\})(?=[/\s";&|)]|$)/g;
/** They take whole folders away, or put something else in their place. */
const TAKES_FOLDERS = /^(?:rm|rmdir|mv|shred|trash|unlink|rsync)$/;

/** With what the line itself puts into its variables in their place. */
function withValues(line: string): string {
  const values = line.matchAll(/(?:^|[\s;&|])(\w+)=("[^"$`]*"|'[^']*'|[^\s"'`$;&|<>()]+)/g);
  const known = new Map([...values].map(([, name, value]) => [name!, value!.replace(/^["']|["']$/g, "")]));
  return line.replace(/\$(?:(\w+)|\{(\w+)\})/g, (whole, name, braced) => known.get(name ?? braced) ?? whole);
}

/** The files and folders there that the command names, unless it is known to only read them. */
export function endangeredOutside(line: string, cwd: string, places: Places, home: string): string[] {
  const text = withValues(line.replace(HOME, home));
  const found = new Set<string>();
  let from = cwd;
  function add(word: string, { evenFolder }: { evenFolder: boolean }) {
    const path = resolve(from, word);
    const item = statOrNull(path);
    if (!item || places.placeOf(path, cwd) !== "outside") return;
    // A program is there to be run.
    const isEndangered = item.isDirectory() ? evenFolder : item.isFile() && (evenFolder || (item.mode & 0o111) === 0);
    if (isEndangered) found.add(path);
  }
  const commands = readShellLine(text);
  for (const { words, writes } of commands ?? []) {
    const names = words.map((word) => word.text);
    const name = names.find((word) => !/^(?:sudo|env|command|-.*|\w+=.*)$/.test(word)) ?? "";
    if (name === "cd") from = resolve(from, names[names.indexOf(name) + 1] ?? home);
    // It does that to whatever it finds there.
    const isSweep = name === "find" && names.some((word) => /^-(?:delete|exec|execdir|ok|okdir)$/.test(word));
    const used = isSweep ? null : filesUsedBy(names);
    for (const { text: path } of writes) add(path, { evenFolder: false });
    for (const { use, path } of used ?? []) if (isWriting(use)) add(path, { evenFolder: name === "mv" && use === "touch" });
    if (!used && name !== "cd") for (const word of names.slice(1)) add(word, { evenFolder: isSweep || TAKES_FOLDERS.test(name) });
  }
  // What only the shell can read may do anything with what it names.
  const taken = /(?:^|[\s;&|(])(?:rm|rmdir|mv|shred|rsync)\s|\s-(?:delete|exec)\s/.test(`${text} `);
  const folders = commands
    ? []
    : [cwd, ...[...text.matchAll(/(?:^|[\s;&|(])cd\s+["']?([^\s"'`;|&<>()]+)/g)].map(([, to]) => resolve(cwd, to!))];
  for (from of folders) for (const word of text.match(/[^\s"'`=;|&<>()]+/g) ?? []) add(word, { evenFolder: taken });
  return [...found];
}
