/** What changed while a command ran, and whether the command did it or another program. */
import { dirname, extname } from "node:path";
import { countsWrites, type createActivityWatch } from "./command-activity.ts";
import type { Happening } from "./happenings.ts";
import { isMade, type TaskChanges, withPartners } from "./task-changes.ts";
import type { Writer, Written } from "./who-wrote.ts";
import { isNamed, type Writing } from "./writing.ts";

/** How long a program takes to begin or end its work: what changes then, in a command's time, is the command's. */
const MARGIN_MS = 700;
/** Changes this close to each other may be of one hand, and are so if it was soon over. */
const BURST_MS = 300;
const BRIEF_MS = 1_500;

/** Something that changed while a command ran, and that may be its work. */
export type Guess = {
  path: string;
  /** When it happened at the earliest: nothing tells when exactly a file was removed. */
  since?: number;
  at: number;
  /** The command names it. */
  sure: boolean;
  deed: "made" | "changed" | "removed";
  written?: Written;
  /** Who did it, where the system tells. */
  by?: Writer | null;
};

/** What one program does again and again: it changes files of one kind, or makes or removes them in one folder. */
const seriesOf = ({ path, deed }: Guess) => `${deed} ${deed === "changed" ? "" : dirname(path)} ${extname(path)}`;

/**
 * Of what changed while a command ran, what may well be another program's: what the command can't have written, and what it doesn't
 * name and did far from its beginning and end, as no part of what it began or ended with. Many files at once prove nothing: a
 * person moves a folder's worth of them.
 */
export function strayChanges<T extends Guess>({ start, end }: Pick<Writing, "start" | "end">, changes: readonly T[]): T[] {
  const bursts: T[][] = [];
  for (const change of [...changes].sort((a, b) => a.at - b.at)) {
    const burst = bursts.at(-1);
    if (burst && change.at - burst.at(-1)!.at <= BURST_MS) burst.push(change);
    else bursts.push([change]);
  }
  const isAtEdge = ({ at, by }: T) => by !== "other" && (at - start <= MARGIN_MS || end - at <= MARGIN_MS);
  const series = new Set(changes.filter((change) => change.by === "command" || isAtEdge(change)).map(seriesOf));
  const own = new Set<string>();
  for (const burst of bursts) {
    // In a long one there is time for somebody else's work.
    const isBrief = burst.at(-1)!.at - burst[0]!.at <= BRIEF_MS;
    const isOwn = isBrief && burst.some(isAtEdge);
    for (const change of burst) {
      const isLikely = isOwn || isAtEdge(change) || series.has(seriesOf(change));
      if (change.by !== "other" && (change.sure || isLikely)) own.add(change.path);
    }
  }
  return changes.filter(({ path }) => !own.has(path));
}

type Activity = Pick<ReturnType<typeof createActivityWatch>, "writersOf" | "wasProgramsEnd">;

/** What each command did in a folder that nothing but the time ascribes to it. */
export function createGuesses(dir: string, activity: Activity) {
  const guessed = new Map<Writing, Guess[]>();
  const isCounted = countsWrites(dir);

  /** Adds who did it, where the system tells what each program does. */
  async function withWriters({ isProcess }: Writing, guesses: readonly Guess[]): Promise<readonly Guess[]> {
    if (!isProcess || !(await isCounted)) return guesses;
    const files = guesses.flatMap((guess) => (guess.written ? [{ ...guess.written, guess }] : []));
    const writers = new Map(activity.writersOf(files).map((writer, at) => [files[at]!.guess, writer]));
    const writerOf = (guess: Guess) =>
      writers.get(guess) ?? (activity.wasProgramsEnd({ since: guess.at, ...guess }) ? "command" : null);
    return guesses.map((guess) => ({ ...guess, by: writerOf(guess) }));
  }

  /** What is likely another program's work. */
  async function strayOf(writing: Writing, guesses: readonly Guess[], { entries, folders }: TaskChanges): Promise<string[]> {
    // What lies in a folder that the command itself made, and speaks of, is its own.
    const created = [...folders.keys()].filter((path) => isMade(folders.get(path)) && isNamed(path, writing.command));
    const stray = new Set(strayChanges(writing, await withWriters(writing, guesses)).map(({ path }) => path));
    const own = guesses.filter(({ path }) => !stray.has(path) || created.some((folder) => path.startsWith(`${folder}/`)));
    // One end of a move says whose the other one is.
    const surelyOwn = withPartners(
      entries,
      own.map(({ path }) => path),
    );
    return [...withPartners(entries, stray)].filter((path) => !entries.get(path)!.shared && !surelyOwn.has(path));
  }

  return {
    add(writing: Writing, { path, since, at, before, after, written }: Happening, sure: boolean) {
      const deed = before === null ? "made" : after === null ? "removed" : "changed";
      const guesses = guessed.get(writing) ?? [];
      guesses.push({ path, since, at, sure, deed, ...(written && { written }) });
      guessed.set(writing, guesses);
    },

    /** Marks what is in doubt of the commands that were over when the folder was looked at. */
    async markStray(task: string, changes: TaskChanges, lookedAt: number): Promise<boolean> {
      let any = false;
      for (const [writing, guesses] of guessed) {
        if (writing.task !== task || writing.end > lookedAt) continue;
        guessed.delete(writing);
        for (const path of await strayOf(writing, guesses, changes)) {
          changes.entries.set(path, { ...changes.entries.get(path)!, shared: true });
          any = true;
        }
      }
      return any;
    },

    /** As changes are kept while commands run, which may be cut off at any moment: what is in doubt by now is marked. */
    async ifCutOff(task: string, changes: TaskChanges): Promise<TaskChanges> {
      const entries = new Map(changes.entries);
      for (const [writing, guesses] of guessed) {
        if (writing.task !== task) continue;
        for (const path of await strayOf(writing, guesses, changes)) entries.set(path, { ...entries.get(path)!, shared: true });
      }
      return { ...changes, entries };
    },
  };
}
