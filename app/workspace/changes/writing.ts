/** Who was writing when something changed. Only a running tool changes files for a task; the rest is the person's. */
import { dirname, isAbsolute, relative, sep } from "node:path";
import { folderKey } from "../../common/folders.ts";
import type { Activity } from "./command-activity.ts";

/** The disk's clock ticks a little behind the computer's, and a command's last words may reach the disk after its end. */
const SLACK_MS = 30;
/** How long a program takes to begin or end its work: what changes then, in a command's time, is the command's. */
const MARGIN_MS = 700;
/** Changes this close to each other may be of one hand, and are so if it was soon over. */
const BURST_MS = 300;
const BRIEF_MS = 1_500;
/** So many files that are alike are no person's work within one command. */
const MANY = 3;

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
  /** It is a process of the engine's, whose rests are known where the system tells of them. */
  isProcess: boolean;
  /** It waited for the person's word, as far as we heard: until the end of that it changed nothing. */
  waited?: { from: number; to: number };
};

/** Something that happened between two times, as far as the disk tells, and between two looks at the folder. */
type Happened = { path: string; from?: string; since: number; at: number; unseenAt: number; seenBy: number };
/** `writers` are several when nobody can tell which of them it was. `sure`: it was no other program; that a command was busy tells nothing. */
export type Author = { writers: Writing[]; sure: boolean };

const outside = (way: string) => way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way);
const nested = (a: string, b: string) => !outside(relative(a, b)) || !outside(relative(b, a));
const covers = ({ start, end }: Writing, { since, at, unseenAt, seenBy }: Happened) =>
  start - SLACK_MS <= at && start < seenBy && since <= end + SLACK_MS && unseenAt <= end;
function owns({ paths }: Writing, file: string): boolean {
  for (let path = file; paths && path !== dirname(path); path = dirname(path)) if (paths.has(path)) return true;
  return false;
}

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
): Author | null {
  const near = writings.filter((writing) => covers(writing, change) && nested(writing.dir, dir));
  const paths = change.from === undefined ? [change.path] : [change.path, change.from];
  const files = paths.map((path) => folderKey(`${dir}/${path}`));
  const owner = near.find((writing) => files.some((file) => owns(writing, file)));
  if (owner) return { writers: [owner], sure: true };
  const idle = wasIdle(change);
  const commands = near.filter(
    (writing) => writing.paths === null && !(writing.isProcess && idle) && !wasWaiting(writing, change),
  );
  const naming = commands.filter(({ command }) => paths.some((path) => isNamed(path, command)));
  if (naming.length > 0) return { writers: naming, sure: true };
  return commands.length > 0 ? { writers: commands, sure: false } : null;
}

/** Whether a command speaks of a file: by its name, by a folder that it lies in, or by its kind. */
export function isNamed(path: string, command: string): boolean {
  const segments = path.split("/");
  const extension = /\.\w+$/.exec(path)?.[0];
  return (
    segments.some((name) => name.length > 1 && holdsWord(command, name)) ||
    (extension !== undefined && command.includes(`*${extension}`))
  );
}
function holdsWord(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1)) {
    if (!/[\w-]/.test(text[at - 1] ?? " ") && !/[\w-]/.test(text[at + word.length] ?? " ")) return true;
  }
  return false;
}

/** Something that changed while a command ran, and that may be its work. */
export type Guess = {
  path: string;
  at: number;
  /** The command names it. */
  sure: boolean;
  deed: "made" | "changed" | "removed";
};

/** What one program does again and again: the same to files of one folder, or to files whose names differ only by their number. */
function seriesOf({ path, deed }: Guess): string {
  const end = path.indexOf("/");
  return `${deed} ${end < 0 ? path.replace(/\d+/g, "#") : path.slice(0, end + 1)}`;
}
/** Tells whether many files have that in common with a change which the key says. */
function manyAlike(changes: readonly Guess[], keyOf: (change: Guess) => string) {
  const paths = new Map<string, Set<string>>();
  for (const change of changes) paths.set(keyOf(change), (paths.get(keyOf(change)) ?? new Set()).add(change.path));
  return (change: Guess) => paths.get(keyOf(change))!.size >= MANY;
}

/**
 * Of what changed while a command ran, what may well be another program's: what the command does not name, far from its beginning
 * and end, and unlike everything else that it did.
 */
export function strayChanges<T extends Guess>({ start, end }: Writing, changes: readonly T[]): T[] {
  const bursts: T[][] = [];
  for (const change of [...changes].sort((a, b) => a.at - b.at)) {
    const burst = bursts.at(-1);
    if (burst && change.at - burst.at(-1)!.at <= BURST_MS) burst.push(change);
    else bursts.push([change]);
  }
  const isAtEdge = ({ at }: T) => at - start <= MARGIN_MS || end - at <= MARGIN_MS;
  const isInSeries = manyAlike(changes, seriesOf);
  const own = new Set<string>();
  for (const burst of bursts) {
    // In a long one there is time for somebody else's work.
    const isBrief = burst.at(-1)!.at - burst[0]!.at <= BRIEF_MS;
    const isOneOfMany = manyAlike(burst, ({ deed }) => deed);
    for (const change of burst) {
      const isInBurst = isBrief && (burst.some(isAtEdge) || isOneOfMany(change));
      if (change.sure || isAtEdge(change) || isInBurst || isInSeries(change)) own.add(change.path);
    }
  }
  return changes.filter(({ path }) => !own.has(path));
}
