/** Who was writing when something changed. Only a running tool changes files for a task; the rest is the person's. */
import { dirname, posix } from "node:path";
import { matchesPattern } from "../../common/command-pattern.ts";
import { folderKey } from "../../common/folders.ts";
import { areNested, contains } from "../files/place.ts";
import type { Activity } from "./command-activity.ts";

/** The disk's clock ticks a little behind the computer's, and a command's last words may reach the disk after its end. */
const SLACK_MS = 30;

/** The time in which somebody may have changed something. */
export type Writing = {
  /** Null for the person. */
  task: string | null;
  dir: string;
  start: number;
  /** Infinity while it goes on. */
  end: number;
  /** All that it writes, as folder keys. Null for a command, which may write anything. */
  paths: ReadonlySet<string> | null;
  command: string;
  /** The engine's session whose processes do it, where it is done by processes: of these the system may tell more. */
  session?: string;
  /** It waited for the person's word, as far as we heard: until the end of that it changed nothing. */
  waited?: { from: number; to: number };
};

/** Something that happened between two times, as far as the disk tells, and between two looks at the folder. */
type Happened = {
  path: string;
  from?: string;
  /** A folder that was not there before. */
  isNewFolder?: boolean;
  since: number;
  at: number;
  unseenAt: number;
  seenBy: number;
};
/** `writers` are several when nobody can tell which of them it was. `sure`: it was no other program either. */
export type Author = { writers: Writing[]; sure: boolean };

const covers = ({ start, end }: Writing, { since, at, unseenAt, seenBy }: Happened) =>
  start - SLACK_MS <= at && start < seenBy && since <= end + SLACK_MS && unseenAt <= end;
function owns({ paths }: Writing, file: string): boolean {
  for (let path = file; paths && path !== dirname(path); path = dirname(path)) if (paths.has(path)) return true;
  return false;
}
/** Whoever writes into a new folder has to make it first. */
const leadsTo = ({ paths }: Writing, folder: string) => [...(paths ?? [])].some((path) => contains(folder, path));

/** On a busy computer the engine's word that a tool goes on comes seconds after that. */
const LATE_NEWS_MS = 10_000;
const wasWaiting = ({ waited }: Writing, { at }: Happened) =>
  waited !== undefined && waited.from <= at && at < waited.to - LATE_NEWS_MS;

/** Null when nobody was writing that is known here. */
export function authorOf(
  dir: string,
  change: Happened,
  writings: readonly Writing[],
  wasIdle: Activity["wasIdle"],
  didNotWrite: (session: string) => boolean = () => false,
): Author | null {
  const near = writings.filter((writing) => covers(writing, change) && areNested(writing.dir, dir));
  const paths = change.from === undefined ? [change.path] : [change.path, change.from];
  const files = paths.map((path) => folderKey(`${dir}/${path}`));
  const owner = near.find((writing) =>
    files.some((file) => owns(writing, file) || (change.isNewFolder && leadsTo(writing, file))),
  );
  if (owner) return { writers: [owner], sure: true };
  const idle = wasIdle(change);
  const commands = near.filter((writing) => writing.paths === null && !(writing.session && idle) && !wasWaiting(writing, change));
  if (commands.length === 0) return null;
  const writing = commands.filter(({ session }) => session === undefined || !didNotWrite(session));
  const writers = writing.length > 0 ? writing : commands;
  // Of two at work, one may speak of a file that the other one writes.
  const isAlone = new Set(writers.map(({ task }) => task)).size === 1;
  return {
    writers,
    sure: isAlone && writers.some(({ command }) => isNamed(change.path, command) || isManifest(change.path, command)),
  };
}

/** Whether a command speaks of this very file or folder. That it names a folder says nothing of who writes in there. */
export function isNamed(path: string, command: string): boolean {
  const name = posix.basename(path);
  return name.length > 1 && [command, command.replace(/\\(.)/g, "$1")].some((text) => holdsWord(text, name));
}

/** What package managers write, who are only told what to install. */
const MANIFESTS: [command: RegExp, file: RegExp][] = [
  [
    /\b(?:npm|pnpm|yarn|bun) +(?:ci?|i|install|add|remove|rm|un|uninstall|up|update|upgrade|audit)\b/,
    /^(?:package(?:-lock)?\.json|yarn\.lock|pnpm-lock\.yaml|bun\.lockb?)$/,
  ],
  [/\bcargo +(?:add|remove|update|build|run|test)\b/, /^Cargo\.(?:toml|lock)$/],
  [/\bgo +(?:get|mod|install)\b/, /^go\.(?:mod|sum)$/],
  [/\b(?:poetry|uv|pipenv) +\w/, /^(?:pyproject\.toml|poetry\.lock|uv\.lock|Pipfile(?:\.lock)?)$/],
  [/\bcomposer +(?:require|remove|install|update)\b/, /^composer\.(?:json|lock)$/],
  [/\bbundle\b/, /^Gemfile\.lock$/],
];
function isManifest(path: string, command: string): boolean {
  const name = posix.basename(path);
  return MANIFESTS.some(([manager, file]) => file.test(name) && manager.test(command));
}

const GIT = "git +(?:-\\S+ +)*(?:mv|rm|checkout|switch|restore|stash|reset|clean|merge|rebase|pull|apply|am|revert|cherry-pick)";
const runs = (...programs: string[]) => new RegExp(`(?<![\\w./-])(?:${programs.join("|")})(?![\\w.-])`);
/** Programs that may be told only the folder of the files that they remove or rename, or that they make or give permissions. */
const REMOVERS = runs("rm|mv|rmdir|unlink|rename|trash|clean|find .*-delete", GIT);
const MAKERS = runs("cp|ln|chmod|tar|unzip|rsync", GIT);
/** Programs are told at least of a folder or a pattern. Only Git changes files all over, and is at work all the time if nothing else is. */
function speaksOf(path: string, command: string): boolean {
  const names = path.split("/");
  const words = command.split(/[\s"'`;|&()<>]+/).map((word) => word.replace(/^\.\/|\/$/g, ""));
  function isMeant(word: string): boolean {
    if (!/[*?]/.test(word)) return names.slice(0, -1).includes(posix.basename(word));
    const patterns = word.split("/");
    return patterns.length <= names.length && patterns.every((pattern, at) => matchesPattern(names[at]!, pattern));
  }
  return words.some(isMeant) || partsOf(command).every((part) => /^\s*(?:git|cd|echo)\b|^\s*$/.test(part));
}
/** The programs of a command, each with what it is told. */
const partsOf = (command: string) => command.split(/[;|&\n]+/);
export const mayRemove = (path: string, command: string) => REMOVERS.test(command) && speaksOf(path, command);
export const mayMake = (path: string, command: string) => MAKERS.test(command) && speaksOf(path, command);

const CHANGES_FILES = /\b(?:sed|perl)\b.*\s-\w*i|\s--(?:write|fix|in-place)\b|^\s*(?:tee|touch|truncate|patch)\s/;
/** Whether a command likely changes a file that it names, and does not only read or run it. */
export const isToChange = (path: string, command: string) =>
  printsInto(path, command) || partsOf(command).some((part) => isToChangeIn(path, part));
function isToChangeIn(path: string, part: string): boolean {
  if (isManifest(path, part)) return true;
  if (!isNamed(path, part)) return false;
  // Of a copy, only the last name is written.
  const target = part.trim().split(/\s+/).at(-1)!;
  return CHANGES_FILES.test(part) || REMOVERS.test(part) || (MAKERS.test(part) && isNamed(path, target));
}

/** Whether a command sends what its programs print into this very file. */
export function printsInto(path: string, command: string): boolean {
  const name = posix.basename(path);
  const targets = command.matchAll(/(?:>|\btee(?: +-a)?) *["']?([^\s"'|;&<>]+)/g);
  return [...targets].some(([, target]) => posix.basename(target!) === name);
}

function holdsWord(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!/[\w-]/.test(text[at - 1] ?? " ") && !/[\w-]/.test(text[at + word.length] ?? " ")) return true;
  }
  return false;
}
