/** What changed while a command ran, and whether the command did it or another program. */
import { dirname, extname } from "node:path";
import { countsWrites, type createActivityWatch } from "./command-activity.ts";
import type { Happening } from "./happenings.ts";
import { isMade, type TaskChanges, targetsIn, withPartners } from "./task-changes.ts";
import type { Writer, Written } from "./who-wrote.ts";
import { isNamed, isToChange, mayMake, mayRemove, printsInto, type Writing } from "./writing.ts";

/** How long a program takes to begin or end its work: what changes then, in a command's time, is the command's. */
const MARGIN_MS = 700;
/** Where the system tells when programs end, what they did last was done this long before. */
const LAST_WORK_MS = 100;
/** Changes this close to each other may be of one hand, and are so if it was soon over. */
const BURST_MS = 150;
const BRIEF_MS = 1_500;
/** Two changes of a folder this close may have left it the same time. */
const TOGETHER_MS = 50;
/** What one program does again and again follows this soon. */
const AGAIN_MS = 1_000;

/** Something that changed while a command ran, and that may be its work. */
export type Guess = {
  path: string;
  at: number;
  /** The command names it. */
  sure: boolean;
  /** What the command's programs print goes there. */
  isOutput?: boolean;
  deed: "made" | "changed" | "removed";
  /** Who did it, as far as the system tells. */
  by: Writer | null;
};

/** What one program does again and again: it changes files of one kind, or makes or removes them in one folder. */
const seriesOf = ({ path, deed }: Guess) => `${deed} ${deed === "changed" ? "" : dirname(path)} ${extname(path)}`;

/**
 * Of what changed while a command ran, what may well be another program's: all that nobody tells to be the command's, that the command
 * doesn't name, and that is no part of one quick burst with its work, nor the next of its kind. Many files at once prove nothing: a
 * person moves a folder's worth of them.
 */
export function strayChanges<T extends Guess>(changes: readonly T[]): T[] {
  const inOrder = [...changes].sort((a, b) => a.at - b.at);
  const own = new Set<Guess>(inOrder.filter(({ by }) => by === "command"));
  addBursts(own, inOrder);
  const last = new Map<string, T>();
  for (const change of inOrder) {
    // What changes later in a file that the command names may be somebody's who mends it.
    if (change.sure && change.by !== "other" && (change.isOutput || !last.has(change.path))) own.add(change);
    last.set(change.path, change);
  }
  addSeries(own, inOrder);
  addSeries(own, inOrder.reverse());
  const others = new Set(changes.flatMap(({ by, path }) => (by === "other" ? [path] : [])));
  return changes.filter(({ path }) => others.has(path) || !own.has(last.get(path)!));
}

function addBursts(own: Set<Guess>, inOrder: readonly Guess[]) {
  const bursts: Guess[][] = [];
  for (const change of inOrder) {
    const burst = bursts.at(-1);
    if (burst && change.at - burst.at(-1)!.at <= BURST_MS) burst.push(change);
    else bursts.push([change]);
  }
  for (const burst of bursts) {
    // In a long one there is time for somebody else's work.
    const isBrief = burst.at(-1)!.at - burst[0]!.at <= BRIEF_MS;
    if (isBrief && burst.some((change) => own.has(change))) for (const change of burst) if (change.by === null) own.add(change);
  }
}

function addSeries(own: Set<Guess>, inOrder: readonly Guess[]) {
  const latest = new Map<string, Guess>();
  for (const change of inOrder) {
    const before = latest.get(seriesOf(change));
    if (before && change.by === null && Math.abs(change.at - before.at) <= AGAIN_MS) own.add(change);
    if (own.has(change)) latest.set(seriesOf(change), change);
  }
}

type Change = Omit<Guess, "by"> & { since: number; from?: string; written?: Written };
type Activity = Pick<ReturnType<typeof createActivityWatch>, "knows" | "writersOf" | "wasProgramsEnd">;

/** What each command did in a folder that nothing but the time ascribes to it. */
export function createGuesses(dir: string, activity: Activity) {
  const guessed = new Map<Writing, Change[]>();
  const isCounted = countsWrites(dir);
  /** Whether the system told all that a command's processes did. */
  const isFollowed = ({ session, start }: Writing) => session !== undefined && activity.knows(start);

  /** Where nobody tells who did it, what a command's beginning or end lies near is the command's. */
  async function withWriters(writing: Writing, changes: readonly Change[]): Promise<readonly Guess[]> {
    const { session = "", start, end } = writing;
    const isKnown = isFollowed(writing);
    const areWritersKnown = isKnown && (await isCounted);
    const files = areWritersKnown ? changes.flatMap((change) => (change.written ? [{ ...change.written, change }] : [])) : [];
    const writers = new Map(
      activity.writersOf(files, { session, dir, rivals: [] }).map((writer, at) => [files[at]!.change, writer]),
    );
    // Nothing tells when a file was removed but its folder, in which something else may have changed since.
    const times = new Set(changes.flatMap(({ deed, at }) => (deed === "removed" ? [] : [Math.round(at / TOGETHER_MS)])));
    const isExact = ({ deed, at }: Change) =>
      deed === "removed" && ![-1, 0, 1].some((step) => times.has(Math.round(at / TOGETHER_MS) + step));
    const isAtEdge = ({ at }: Change) => at - start <= MARGIN_MS || end - at <= MARGIN_MS;
    const isTold = ({ path, from, deed }: Change) => {
      if (deed !== "removed" && from === undefined) return mayMake(path, writing.command);
      return [path, from ?? path].some((name) => mayRemove(name, writing.command));
    };
    function writerOf(change: Change): Writer | null {
      if (areWritersKnown && change.written) return writers.get(change) ?? "command";
      if (!isKnown || change.written) return isAtEdge(change) ? "command" : null;
      const when = isExact(change) ? { since: change.at, at: change.at } : change;
      const isEnd = end - change.at <= LAST_WORK_MS || (isTold(change) && activity.wasProgramsEnd(when, LAST_WORK_MS));
      return isEnd ? "command" : "either";
    }
    return changes.map((change) => {
      const by = writerOf(change);
      return { ...change, by, sure: change.sure && (by !== "either" || isToChange(change.path, writing.command)) };
    });
  }

  /** What is likely another program's work. */
  async function strayOf(writing: Writing, guesses: readonly Change[], { entries, folders }: TaskChanges): Promise<string[]> {
    // Where nobody tells more, what lies in a folder that the command itself made, and speaks of, is its own.
    const made = isFollowed(writing)
      ? []
      : [...folders.keys()].filter((path) => isMade(folders.get(path)) && isNamed(path, writing.command));
    const isInMade = (path: string) => made.some((folder) => path.startsWith(`${folder}/`));
    const stray = new Set(
      strayChanges(await withWriters(writing, guesses)).flatMap(({ path }) => (isInMade(path) ? [] : [path])),
    );
    const last = new Map([...guesses].sort((a, b) => a.at - b.at).map(({ path, at }) => [path, at]));
    // One end of a move says whose the other one is, unless that was changed again since.
    const targets = targetsIn(entries);
    const isOwnMove = (path: string) =>
      [entries.get(path)?.from, targets.get(path)].some(
        (other) =>
          other !== undefined && !stray.has(other) && Math.abs((last.get(other) ?? Number.NaN) - last.get(path)!) <= TOGETHER_MS,
      );
    const others = withPartners(
      entries,
      [...stray].filter((path) => !isOwnMove(path)),
    );
    return [...others].filter((path) => !entries.get(path)!.shared);
  }

  return {
    /** Where several sessions' commands are at work: which of them surely did not write what changed. */
    async whoDidNot(changes: readonly Happening[], writings: readonly Writing[]) {
      const first = Math.min(...changes.map(({ at }) => at));
      const sessions = [...new Set(writings.flatMap(({ session, end }) => (session && end >= first ? [session] : [])))];
      const written = sessions.length > 1 && (await isCounted) ? changes.filter((change) => change.written) : [];
      const files = written.map((change) => change.written!);
      const rivalsOf = (session: string) => sessions.filter((other) => other !== session);
      const writers = sessions.map((session) => activity.writersOf(files, { session, dir, rivals: rivalsOf(session) }));
      const authors = new Map(written.map((change, at) => [change, writers.map((all) => all[at]!)]));
      return (change: Happening, session: string) => {
        const by = authors.get(change) ?? [];
        const own = by[sessions.indexOf(session)];
        return own === "other" || (own !== "command" && by.includes("command"));
      };
    },

    add(writing: Writing, { path, from, since, at, before, after, written }: Happening, sure: boolean) {
      const deed = before === null ? "made" : after === null ? "removed" : "changed";
      const guesses = guessed.get(writing) ?? [];
      guesses.push({
        path,
        since,
        at,
        sure,
        isOutput: printsInto(path, writing.command),
        deed,
        ...(from !== undefined && { from }),
        ...(written && { written }),
      });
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
