/** What happened in a folder in which tasks work, and whose work it was. */
import { sameFolder } from "../../common/folders.ts";
import { contentsIn, movedPath } from "./change.ts";
import type { createActivityWatch } from "./command-activity.ts";
import { compareSnapshots, type Step } from "./compare.ts";
import type { createGuesses } from "./guesses.ts";
import { addHappenings, type Claimed, type Happening } from "./happenings.ts";
import type { Journal } from "./journal.ts";
import { type FolderSnapshot, identityOf, isKnown } from "./snapshot.ts";
import { followFiles, followFolder, isMade, knownFolders, noteFiles, type TaskChanges, takeUpFolder } from "./task-changes.ts";
import type { createTaskRecords } from "./task-records.ts";
import { authorOf, type Writing } from "./writing.ts";

/** The engine's word that a tool works reaches us a moment after it began: so long it may still come. */
const LATE_NEWS_MS = 2_000;
/** A drive's own trash, where a task works in the whole drive: what lies there was deleted, not renamed. */
const IN_TRASH = /^(?:\.Trash|\$RECYCLE\.BIN)/i;

/** A folder in which tasks work, as it was when it was last looked at. */
export type Watch = {
  dir: string;
  seen: FolderSnapshot | null;
  tasks: Set<string>;
  /** Paths that tools named: they are looked at first. */
  named: Set<string>;
  /** What nobody is known to have done yet, oldest first. */
  open: Happening[];
  guesses: ReturnType<typeof createGuesses>;
  /** A look that was asked for and has not begun: it will see everything that happens until then. */
  waiting: Promise<boolean> | null;
  again: NodeJS.Timeout | undefined;
  journal: Journal;
};

type Collaborators = {
  records: ReturnType<typeof createTaskRecords>;
  activity: ReturnType<typeof createActivityWatch>;
  keep: (task: string, changes: TaskChanges, options: { soon: boolean }) => Promise<void>;
};

export function createAttribution({ records, activity, keep }: Collaborators) {
  /** The folder is like this now: what differs from before is to be settled. */
  function note(watch: Watch, now: FolderSnapshot) {
    const { dir, seen } = watch;
    if (!seen) watch.seen = now;
    else if (!now.unknown.has("")) {
      const { moved, steps, folders, differences } = compareSnapshots(seen, now, knownFolders(records.changesIn(dir)));
      for (const step of steps) follow(watch, step);
      const looks = { unseenAt: seen.at, seenBy: Date.now() };
      const nothing = { before: null, after: null };
      for (const { to, mark, ...move } of moved) {
        watch.open.push({ kind: "moved", path: to, before: null, after: mark, ...looks, ...move });
      }
      for (const folder of folders) {
        watch.open.push({ kind: "folder", isNewFolder: isMade(folder), ...looks, ...nothing, ...folder });
      }
      for (const difference of differences) watch.open.push({ kind: "file", ...looks, ...difference });
      // What can't be seen for now is taken to be as it was.
      for (const [path, item] of seen.items) if (!isKnown(now, path)) now.items.set(path, item);
      watch.seen = now;
    }
  }

  function follow(watch: Watch, move: Step) {
    for (const changes of records.changesIn(watch.dir)) {
      takeUpFolder(changes, move);
      followFolder(changes, move);
    }
    watch.named = new Set([...watch.named].map((path) => movedPath(path, move)));
    watch.open = watch.open.map((change) => ({
      ...change,
      path: movedPath(change.path, move),
      ...(change.from !== undefined && { from: movedPath(change.from, move) }),
    }));
  }

  function followAll({ dir, seen, open, tasks }: Watch) {
    const { items } = seen!;
    let places: Map<string | null, string> | undefined;
    const placeOf = (file: string) => {
      places ??= new Map([...items].flatMap(([path, item]) => (IN_TRASH.test(path) ? [] : [[identityOf(item), path]])));
      return places.get(file);
    };
    const undecided = new Set(open.map(({ path }) => path));
    for (const { task, changes } of records.inFolder(dir)) {
      followFiles(changes, (path, file) => {
        const mayBeOwn = tasks.has(task) && undecided.has(path);
        return file && !items.has(path) && !mayBeOwn ? placeOf(file) : undefined;
      });
      noteFiles(changes, seen!);
    }
  }

  /** Gives each change to the tasks whose tools were at work. What nobody claims is the person's. */
  async function settle(watch: Watch, writings: readonly Writing[], lookedAt: number): Promise<boolean> {
    const { dir, seen } = watch;
    const claimed = new Map<string, Claimed[]>();
    const isLate = (at: number) => Date.now() - at > LATE_NEWS_MS;
    // Whoever gave a file its new name took the old one away.
    const moves = new Map(watch.open.flatMap((change) => (change.from === undefined ? [] : [[change.from, change]])));
    const didNotWrite = await watch.guesses.whoDidNot(watch.open, writings);
    watch.open = watch.open.filter((change) => {
      const { path, at } = change;
      const move = change.after === null ? moves.get(path) : undefined;
      const happened = move?.at === at ? move : change;
      const author = authorOf(dir, happened, writings, activity.wasIdle, (session) => didNotWrite(change, session));
      if (!author) return !isLate(at) && watch.tasks.size > 0;
      const { writers, sure } = author;
      const tasks = new Set(writers.map(({ task }) => task));
      for (const task of tasks) {
        const writing = writers.find((writer) => writer.task === task)!;
        if (task === null || !sameFolder(writing.dir, dir)) continue;
        claimed.set(task, [...(claimed.get(task) ?? []), { ...change, shared: tasks.size > 1 }]);
        if (tasks.size === 1 && change.kind !== "folder") watch.guesses.add(writing, change, sure);
      }
      return false;
    });
    for (const task of new Set([...watch.tasks, ...claimed.keys()])) {
      const changes = await records.of(task, dir);
      const own = claimed.get(task) ?? [];
      const copies = records.copiesOf(task, dir);
      for (const change of own) {
        const entry = changes.entries.get(change.path);
        if (entry) change.before = await copies.recognise(change.before, contentsIn(entry));
      }
      const wasTruncated = changes.truncated;
      changes.truncated ||= seen!.truncated;
      addHappenings(changes, own, seen!);
      noteFiles(changes, seen!);
      const stray = await watch.guesses.markStray(task, changes, lookedAt);
      if (own.length > 0 || stray || changes.truncated !== wasTruncated)
        await keep(task, await watch.guesses.ifCutOff(task, changes), { soon: true });
      await tellOthers(task, dir, own);
    }
    followAll(watch);
    return claimed.size > 0;
  }

  /** What one task wrote over another's work is not the person's. */
  async function tellOthers(by: string, dir: string, happenings: readonly Claimed[]) {
    const written = happenings.filter(({ shared }) => !shared).map(({ path }) => path);
    for (const { task, changes } of records.inFolder(dir)) {
      if (task === by) continue;
      const theirs = written.filter((path) => changes.entries.has(path));
      for (const path of theirs) changes.entries.set(path, { ...changes.entries.get(path)!, by });
      if (theirs.length > 0) await keep(task, changes, { soon: true });
    }
  }

  return { note, settle };
}
