/**
 * Rules that decide who changed a file: a task's tool call or the person. They use only paths and times, so they work the same on every
 * system.
 */
import { dirname, extname, posix } from "node:path";
import { matchesPattern } from "../../common/command-pattern.ts";
import { folderKey } from "../../common/folders.ts";
import { areNested, contains } from "../files/resolve-path.ts";

/**
 * Tolerance in ms between file times and `Date.now()`: file system clocks lag a little, and a command's last output may be written after
 * its end.
 */
const SLACK_MS = 30;
/**
 * A change belongs to a command if it happens within this many ms after the command's start, before its end, or after its last change of
 * the same kind.
 */
const NEXT_STEP_MS = 700;
/** Burst window in ms: changes closer together than this get the same author. */
const BURST_MS = 150;
/** Duration in ms above which a series of changes may contain a save by the person. */
const BRIEF_MS = 1_500;
/** Minimum number of files in a row that can't be the person's own saves. */
const MANY = 10;

/** A period in which a tool call or the person may have written files. */
export type WritePeriod = {
  /** Id of the task, or null for the person. */
  task: string | null;
  dir: string;
  start: number;
  /** Infinity while the call is running. */
  end: number;
  /** Folder keys of all paths that the call writes. Null for commands, which may write anything. */
  paths: ReadonlySet<string> | null;
  command: string;
  /** When the call waited for the person's permission, according to the engine's events. It changed nothing in this time. */
  waited?: { from: number; to: number };
  /** A background process of a command. It gets only changes that no other tool call can have made. */
  inBackground?: boolean;
  /** A background process that still runs after the turn. Its changes may also be the person's. */
  isLeft?: boolean;
};

/** A change between two scans of the folder (`unseenAt`, `seenBy`). According to file times, it happened between `since` and `at`. */
type Happened = {
  path: string;
  from?: string;
  /** Whether the path is a new folder. */
  isNewFolder?: boolean;
  since: number;
  at: number;
  unseenAt: number;
  seenBy: number;
};

const covers = ({ start, end }: WritePeriod, { since, at, unseenAt, seenBy }: Happened) =>
  start - SLACK_MS <= at && start <= seenBy && since <= end + SLACK_MS && unseenAt <= end;
function owns({ paths }: WritePeriod, file: string): boolean {
  for (let path = file; paths && path !== dirname(path); path = dirname(path)) if (paths.has(path)) return true;
  return false;
}
/** Whether the call writes a file below this folder, and may have created the folder for it. */
const leadsTo = ({ paths }: WritePeriod, folder: string) => [...(paths ?? [])].some((path) => contains(folder, path));

/** Maximum delay in ms of the engine's event that a tool call continues. Busy computers delay it by seconds. */
const LATE_NEWS_MS = 10_000;
const wasWaiting = ({ waited }: WritePeriod, { at }: Happened) =>
  waited !== undefined && waited.from <= at && at < waited.to - LATE_NEWS_MS;

/**
 * Returns the calls that may have made a change: the one that names the path, otherwise all commands that were running. If there are none,
 * the person made the change.
 */
export function possibleAuthors(dir: string, change: Happened, writings: readonly WritePeriod[]): WritePeriod[] {
  const near = writings.filter((writing) => covers(writing, change) && areNested(writing.dir, dir));
  const paths = change.from === undefined ? [change.path] : [change.path, change.from];
  const files = paths.map((path) => folderKey(`${dir}/${path}`));
  const owner = near.find((writing) =>
    files.some((file) => owns(writing, file) || (change.isNewFolder && leadsTo(writing, file))),
  );
  const commands = near.filter((writing) => writing.paths === null && !wasWaiting(writing, change));
  const inFront = commands.filter(({ inBackground }) => !inBackground);
  return owner ? [owner] : inFront.length > 0 ? inFront : commands;
}

/** A change that happened while a command was running. */
export type TimedChange = {
  path: string;
  since: number;
  at: number;
  how: "made" | "changed" | "removed";
  /** Editors save texts repeatedly while the person types. Other files that are written repeatedly are written by a program. */
  isText: boolean;
};

/** Stands for a Git operation: `.git` changes whenever Git checks out another branch or commit. */
export const GIT_STEP = ".git";

/** Returns a key for changes that one program repeats: edits of one file type, or files created or removed in one folder. */
const changeKind = ({ path, how, isText }: TimedChange) =>
  how === "changed" ? (isText ? extname(path) : path) : `${how} ${dirname(path)} ${extname(path)}`;

/** Groups changes with the same key that follow each other within `within` ms. `inOrder` is sorted by time. */
function groupByTime(
  inOrder: readonly TimedChange[],
  within: number,
  keyOf: (change: TimedChange) => string = () => "",
): TimedChange[][] {
  const hands: TimedChange[][] = [];
  const latest = new Map<string, TimedChange[]>();
  for (const change of inOrder) {
    const hand = latest.get(keyOf(change));
    if (hand && change.at - hand.at(-1)!.at <= within) {
      hand.push(change);
      continue;
    }
    hands.push([change]);
    latest.set(keyOf(change), hands.at(-1)!);
  }
  return hands;
}

/** Lock files of package managers. Only installs write them, also those that Velmo starts to run a project. */
const LOCK_FILE = /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|yarn\.lock|bun\.lockb?)$/;

type Times = Pick<WritePeriod, "start" | "end" | "inBackground">;
/**
 * Whether a change is close to the start or end of a command. Never true for background processes, whose recorded end is that of the turn.
 */
const isNear = ({ since, at }: TimedChange, { start, end, inBackground }: Times) =>
  !inBackground && (since - start <= NEXT_STEP_MS || end - at <= NEXT_STEP_MS);

/**
 * Returns the paths that the person probably saved while a command was running: single changes in the middle of the command, unlike its
 * other changes. `program`: text of the command and its scripts.
 */
export function findSingleSaves(
  changes: readonly TimedChange[],
  writing: Times & Pick<WritePeriod, "command">,
  program = "",
): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const written = filesWrittenBy(writing.command);
  // Files that a program names may only be its input, which the person may be editing. Changed CSV and TSV files count as output: nobody
  // edits a table while a script processes it.
  const isOutput = ({ path, how, isText }: TimedChange) =>
    LOCK_FILE.test(path) ||
    ((how === "made" || !isText || /\.[ct]sv$/i.test(path)) &&
      [path, path.slice(0, -extname(path).length)].some((name) => containsName(program, name)));
  const own = new Set(changes.filter(({ path }) => path === GIT_STEP));
  // Many new binary files don't prove that the command made them: the person may be copying images.
  const areCopies = changes.every(({ how, isText }) => how === "made" && !isText);
  const take = (hand: readonly TimedChange[]) => {
    if ((hand.length >= MANY && !areCopies) || hand.some((change) => own.has(change) || isNear(change, writing)))
      for (const change of hand) own.add(change);
  };
  const series = groupByTime(inOrder, NEXT_STEP_MS, changeKind);
  series.forEach(take);
  const isLong = (hand: readonly TimedChange[]) => hand.at(-1)!.at - hand[0]!.at > BRIEF_MS;
  const long = new Set(series.filter(isLong).flat());
  const rest = inOrder.filter((change) => !long.has(change));
  groupByTime(rest, BURST_MS)
    .filter((hand) => !isLong(hand))
    .forEach(take);
  const last = new Map<string, TimedChange>();
  for (const change of inOrder) {
    const isAgain = last.has(change.path);
    // If the command writes a file that it names, the first change of the file is the command's. A later change of a text may be the
    // person's correction.
    if (isAgain ? !change.isText : written.changes(change.path)) own.add(change);
    if (written.redirectsTo(change.path)) own.add(change);
    last.set(change.path, change);
  }
  // Output files are excluded only here, not added to `own`: changes close to them may still be the person's.
  return new Set([...last].flatMap(([path, change]) => (own.has(change) || isOutput(change) ? [] : [path])));
}

/** Returns the paths that the person may have saved: all that aren't part of a long series. */
export function findPossibleSaves(changes: readonly TimedChange[]): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const few = groupByTime(inOrder, NEXT_STEP_MS, changeKind).filter((hand) => hand.length < MANY);
  return new Set(few.flat().map(({ path }) => path));
}

/** Maximum number of files in a folder that can interrupt a long series of a command in other folders. */
const FEW = 2;
/** Return the outermost and the innermost folder of a file, or "" for a file at the top level. */
const PLACES = [
  ({ path }: TimedChange) => path.slice(0, path.indexOf("/") + 1),
  ({ path }: TimedChange) => path.slice(0, path.lastIndexOf("/") + 1),
];

/**
 * Returns the files that the person probably saved while a command changed many similar files: single files elsewhere, in the middle of a
 * series within one folder. Programs finish a folder before they continue with the next.
 */
export function findStraySaves(changes: readonly TimedChange[], writing: Times): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const found = groupByTime(inOrder, NEXT_STEP_MS, changeKind).flatMap((hand) => {
    if (hand.length < MANY) return [];
    return PLACES.flatMap((placeOf) => {
      const places = hand.map(placeOf);
      const isAside = ({ path }: TimedChange, at: number) =>
        places[at - 1] && places[at - 1] === places[at + 1] && !path.startsWith(places[at - 1]!);
      const isFew = (place: string) => places.filter((other) => other === place).length <= FEW;
      return hand.filter((change, at) => isAside(change, at) && isFew(places[at]!) && !isNear(change, writing));
    });
  });
  return new Set(found.map(({ path }) => path));
}

/** Minimum number of similar changes that show what a command does. Only changes made while no other command was running count. */
const ENOUGH_ALIKE = 3;

/**
 * Chooses between commands of several tasks that ran at the same time: prefers those that made similar changes or name more of the path.
 * Returns several if nothing decides.
 */
export function likelyAuthors<T extends WritePeriod>(
  change: TimedChange,
  writers: readonly T[],
  doneAlone: (writer: T) => readonly TimedChange[],
  spokenOf: (writer: T) => number = () => 0,
): T[] {
  function weigh(writer: T): number {
    const alike = doneAlone(writer).filter((other) => changeKind(other) === changeKind(change));
    const isAlike = alike.length >= ENOUGH_ALIKE;
    const signs = [isNear(change, writer), spokenOf(writer), isAlike, isToChange(change.path, writer.command)];
    // Each criterion outweighs all before it.
    return signs.reduce<number>((sum, sign, at) => sum + Number(sign) * 100 ** at, 0);
  }
  const weights = writers.map(weigh);
  return writers.filter((_, at) => weights[at] === Math.max(...weights));
}

/** Whether a command names this file or folder. Naming a folder says nothing about who writes the files in it. */
export const isNamed = (path: string, command: string) => containsName(withoutEscapes(command), path);
/** Returns the command's text, and again without backslash escapes, as the shell reads names. */
export const withoutEscapes = (command: string) =>
  command.includes("\\") ? `${command}\n${command.replace(/\\(.)/g, "$1")}` : command;

const CHANGES_FILES =
  /\b(?:sed|perl)\b.*\s-\w*i|\s--(?:write|fix|in-place)\b|^\s*(?:tee|touch|truncate|patch|rm|mv|rmdir|unlink|chmod)\s|^\s*git\s(?:.*\s)?(?:am|apply|checkout|cherry-pick|clean|merge|mv|pull|rebase|reset|restore|revert|rm|stash|switch)\b/;
const COPIES = /^\s*(?:cp|ln|rsync)\s/;
/** Separates the steps of a command. `xargs` belongs to the step before it, which names its files. */
const BETWEEN_STEPS = /(?:[;&\n]|\|(?! *xargs\b))+(?:[ \t]*(?:do|then|else)\b)?/;
const REDIRECTION = /(?:>|\btee(?: +-a)?) *["']?([^\s"'|;&<>]+)/g;

/** Returns functions that tell whether a command changes a file that it names, and whether it does so by redirecting output to the file. */
function filesWrittenBy(command: string) {
  const text = withoutVariables(command);
  const targets = [...text.matchAll(REDIRECTION)].map(([, target]) => target!);
  const steps = text.split(BETWEEN_STEPS);
  const copies = steps.filter((step) => COPIES.test(step)).map((step) => step.trim().split(/\s+/).at(-1)!);
  const changing = [...steps.filter((step) => CHANGES_FILES.test(step)), ...copies];
  const redirectsTo = (path: string) =>
    targets.some((target) => posix.basename(target) === posix.basename(path) || isInPattern(path, target));
  const changes = (path: string) => redirectsTo(path) || changing.some((step) => isNamed(path, step) || isInPattern(path, step));
  return { redirectsTo, changes };
}
/** Whether a command changes a file that it names, and doesn't only read or run it. */
export const isToChange = (path: string, command: string) => filesWrittenBy(command).changes(path);

/** A variable with other characters of a name before or after it. */
const VARIABLE_IN_NAME = /(?<=[\w./*-])\$(?:\w+|\{\w[^{}]*\})|\$(?:\w+(?=[./*-])|\{\w[^{}]*\}(?=[\w./*-]))/g;
/**
 * Returns a command with patterns in place of the variables of its `for` loops: `*` within a name such as `page$n.html`, and otherwise the words of the loop that
 * sets the variable, as in `{a.txt,b*.txt}`.
 */
function withoutVariables(command: string): string {
  const inLoops = new Set([...command.matchAll(/\bfor (\w+) in /g)].map(([, name]) => name!));
  if (!inLoops.size) return command;
  const text = command.replace(VARIABLE_IN_NAME, (variable) => (inLoops.has(/\w+/.exec(variable)![0]) ? "*" : variable));
  const loops = [...text.matchAll(/\bfor (\w+) in ([^;\n]+)/g)].map(([, name, list]) => {
    const words = list!.match(/"[^"]*"|'[^']*'|[^\s"'()|&]+/g) ?? [];
    const names = words.join(",").replace(/["']/g, "");
    return [name!, words.length > 1 ? `{${names}}` : names] as const;
  });
  const lists = new Map(loops);
  return text.replace(/\$(?:(\w+)|\{(\w+)\})/g, (variable, name, braced) => lists.get(name ?? braced) ?? variable);
}

const WILDCARD = /[*?{]/;
/** Whether a text contains a pattern that matches this path, such as `src/*.txt`. */
function isInPattern(path: string, text: string): boolean {
  if (!WILDCARD.test(text)) return false;
  return text.split(/[\s"'=]+/).some((word) => {
    if (!WILDCARD.test(word)) return false;
    const [, start, choices, end] = /^([^{]*)\{([^{}]*)\}(.*)$/.exec(word) ?? [];
    const patterns = choices === undefined ? [word] : choices.split(",").map((choice) => start + choice + end);
    return patterns.some((pattern) => matchesPath(path, pattern));
  });
}

/** Whether a pattern matches the end of a path. The command may run in another folder, so the start isn't compared. */
function matchesPath(path: string, pattern: string): boolean {
  // A `*` alone says nothing about who changed a file.
  if (!/\w/.test(pattern)) return false;
  const parts = pattern.split("/").filter((part) => !/^\.{0,2}$/.test(part));
  if (parts.includes("**")) return matchesPattern(`/${path}`, `*/${parts.join("/").replaceAll("**/", "*")}`);
  const names = path.split("/");
  // Only an absolute pattern contains folders above the task's folder.
  if (parts.length > names.length && !/^[/~]/.test(pattern)) return false;
  const compared = Math.min(parts.length, names.length);
  return names.slice(-compared).every((name, at) => matchesPattern(name, parts.at(at - compared)!));
}

/** Whether a text contains the name of a file or folder as a whole word. */
export function containsName(text: string, path: string): boolean {
  const word = posix.basename(path);
  if (word.length < 2) return false;
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!/[\w-]/.test(text[at - 1] ?? " ") && !/[\w-]/.test(text[at + word.length] ?? " ")) return true;
  }
  return false;
}
