/** Whose work it is when something changed in a folder. Paths and times tell it, so it is the same on every system. */
import { dirname, extname, posix } from "node:path";
import { folderKey } from "../../common/folders.ts";
import { areNested, contains } from "../files/resolve-path.ts";

/** The disk's clock ticks a little behind the computer's, and a command's last words may reach the disk after its end. */
const SLACK_MS = 30;
/** What changes this soon after a command's beginning, before its end, or after its last work of that kind, is its work. */
const NEXT_STEP_MS = 700;
/** Changes that follow each other this closely are one program's or person's work, whatever their kind. */
const BURST_MS = 150;
/** A series that lasts longer than this leaves time for somebody else to save in the middle of it. */
const BRIEF_MS = 1_500;
/** Nobody saves so many files in a row by themselves. */
const MANY = 10;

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
  /** It waited for the person's word, as far as we heard: until the end of that it changed nothing. */
  waited?: { from: number; to: number };
  /** What a command left running: only what no other tool did at that time may be its work. */
  inBackground?: boolean;
  /** The same, once the turn is over: what changes now may as well be the person's. */
  isLeft?: boolean;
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

/** Who was at work when it changed: whoever named the path, or else every command. Nobody's work is the person's. */
export function writersOf(dir: string, change: Happened, writings: readonly Writing[]): Writing[] {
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

/** Something that changed while a command was at work. */
export type TimedChange = {
  path: string;
  since: number;
  at: number;
  how: "made" | "changed" | "removed";
  /** Editors save texts again and again while somebody types; whatever else is written again is a program's. */
  isText: boolean;
};

/** Stands for a step of Git: it writes there whenever it brings the files of another branch or commit. */
export const GIT_STEP = ".git";

/** What one program does again and again: it changes files of one kind, or makes or removes them in one folder. */
const kindOf = ({ path, how, isText }: TimedChange) =>
  how === "changed" ? (isText ? extname(path) : path) : `${how} ${dirname(path)} ${extname(path)}`;

/** Groups what follows each other this closely; `inOrder` of time. */
function handsOf(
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

type Times = Pick<Writing, "start" | "end" | "inBackground">;
/** What runs in the background has no last step: its end is that of the turn. */
const isNear = ({ since, at }: TimedChange, { start, end, inBackground }: Times) =>
  !inBackground && (since - start <= NEXT_STEP_MS || end - at <= NEXT_STEP_MS);

/**
 * Of what changed while a command was at work, the paths of what somebody else saved: alone, in the middle of it, and unlike
 * anything else that it did. `program`: the text of what the command ran.
 */
export function loneSaves(changes: readonly TimedChange[], writing: Times & Pick<Writing, "command">, program = ""): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  // A program also speaks of what it only reads, and somebody may be editing that. Tables are left alone while a script cleans them.
  const isOutput = ({ path, how, isText }: TimedChange) =>
    (how === "made" || !isText || /\.[ct]sv$/i.test(path)) &&
    [path, path.slice(0, -extname(path).length)].some((name) => speaksOf(program, name));
  const own = new Set(changes.filter(({ path }) => path === GIT_STEP));
  // People copy pictures by the dozen, so many new files that hold no text don't point to the command.
  const areCopies = changes.every(({ how, isText }) => how === "made" && !isText);
  const take = (hand: readonly TimedChange[]) => {
    if ((hand.length >= MANY && !areCopies) || hand.some((change) => own.has(change) || isNear(change, writing)))
      for (const change of hand) own.add(change);
  };
  const series = handsOf(inOrder, NEXT_STEP_MS, kindOf);
  series.forEach(take);
  const isLong = (hand: readonly TimedChange[]) => hand.at(-1)!.at - hand[0]!.at > BRIEF_MS;
  const long = new Set(series.filter(isLong).flat());
  const rest = inOrder.filter((change) => !long.has(change));
  handsOf(rest, BURST_MS)
    .filter((hand) => !isLong(hand))
    .forEach(take);
  const last = new Map<string, TimedChange>();
  for (const change of inOrder) {
    const isAgain = last.has(change.path);
    // If the command names a text, the first change of it is the command's. The next may be somebody who corrects that.
    if (isAgain ? !change.isText : isToChange(change.path, writing.command)) own.add(change);
    if (printsInto(change.path, writing.command)) own.add(change);
    last.set(change.path, change);
  }
  // What changes close to such a file may still be somebody's.
  return new Set([...last].flatMap(([path, change]) => (own.has(change) || isOutput(change) ? [] : [path])));
}

/** What somebody may have saved all the same: whatever isn't one of many. */
export function maybeSaved(changes: readonly TimedChange[]): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const few = handsOf(inOrder, NEXT_STEP_MS, kindOf).filter((hand) => hand.length < MANY);
  return new Set(few.flat().map(({ path }) => path));
}

/** So few files in a folder are no part of the long work that a command did in others. */
const FEW = 2;
/** The outermost folder of a file, and the one in which it lies; empty for what lies in none. */
const PLACES = [
  ({ path }: TimedChange) => path.slice(0, path.indexOf("/") + 1),
  ({ path }: TimedChange) => path.slice(0, path.lastIndexOf("/") + 1),
];

/**
 * What somebody saved while a command changed many files like it: whoever goes through folders leaves none half done for a file that
 * lies elsewhere.
 */
export function strays(changes: readonly TimedChange[], writing: Times): Set<string> {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const found = handsOf(inOrder, NEXT_STEP_MS, kindOf).flatMap((hand) => {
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

/** So many of a kind, done while nobody else was at work, are what a command does. */
const ENOUGH_ALIKE = 3;

/**
 * While commands of two tasks are at work: those whose other work this is like, or who speak of more of the way to it.
 * Several are left where nothing tells.
 */
export function likeliest<T extends Writing>(
  change: TimedChange,
  writers: readonly T[],
  doneAlone: (writer: T) => readonly TimedChange[],
  spokenOf: (writer: T) => number = () => 0,
): T[] {
  function weigh(writer: T): number {
    const alike = doneAlone(writer).filter((other) => kindOf(other) === kindOf(change));
    const isAlike = alike.length >= ENOUGH_ALIKE;
    const signs = [isNear(change, writer), spokenOf(writer), isAlike, isToChange(change.path, writer.command)];
    // Each says more than all before it.
    return signs.reduce<number>((sum, sign, at) => sum + Number(sign) * 100 ** at, 0);
  }
  const weights = writers.map(weigh);
  return writers.filter((_, at) => weights[at] === Math.max(...weights));
}

/** Whether a command speaks of this very file or folder. That it names a folder says nothing of who writes in there. */
export const isNamed = (path: string, command: string) => speaksOf(wordsOf(command), path);
/** A command as it is written, and as the shell reads its names. */
export const wordsOf = (command: string) => (command.includes("\\") ? `${command}\n${command.replace(/\\(.)/g, "$1")}` : command);

const CHANGES_FILES =
  /\b(?:sed|perl)\b.*\s-\w*i|\s--(?:write|fix|in-place)\b|^\s*(?:tee|touch|truncate|patch|rm|mv|rmdir|unlink|chmod|git)\s/;
const COPIES = /^\s*(?:cp|ln|rsync)\s/;
/** Whether a command itself changes a file that it names, and does not only read or run it. */
export const isToChange = (path: string, command: string) =>
  printsInto(path, command) ||
  command
    .split(/[;|&\n]+/)
    .some(
      (part) =>
        isNamed(path, part) &&
        (CHANGES_FILES.test(part) || (COPIES.test(part) && isNamed(path, part.trim().split(/\s+/).at(-1)!))),
    );

/** Whether a command sends what its programs print into this very file. */
function printsInto(path: string, command: string): boolean {
  const name = posix.basename(path);
  const targets = command.matchAll(/(?:>|\btee(?: +-a)?) *["']?([^\s"'|;&<>]+)/g);
  return [...targets].some(([, target]) => posix.basename(target!) === name);
}

/** Whether a text has the name of a file or folder in it. */
export function speaksOf(text: string, path: string): boolean {
  const word = posix.basename(path);
  if (word.length < 2) return false;
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!/[\w-]/.test(text[at - 1] ?? " ") && !/[\w-]/.test(text[at + word.length] ?? " ")) return true;
  }
  return false;
}
