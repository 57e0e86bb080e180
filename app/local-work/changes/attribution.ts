/** Finds out what changed in a folder in which tasks work, and attributes each change to a task or to the person. */
import { sameFolder } from "../../common/folders.ts";
import {
  containsName,
  findPossibleSaves,
  findSingleSaves,
  findStraySaves,
  GIT_STEP,
  likelyAuthors,
  possibleAuthors,
  type TimedChange,
  type WritePeriod,
  withoutEscapes,
} from "./attribution-rules.ts";
import { type Content, knownContents, movedPath, sameContent } from "./change.ts";
import { compareSnapshots, type FolderRename } from "./compare.ts";
import { applyFolderEvents, type FolderEvent, type TaskEvent } from "./folder-events.ts";
import { contentOf, type FolderSnapshot, identityOf, isKnown } from "./folder-snapshot.ts";
import { type Branch, branchOf } from "./git-branch.ts";
import { gitChangesBetween, removeGitChanges } from "./git-changes.ts";
import type { Journal } from "./journal.ts";
import { keepReplaced, withoutLoss } from "./review-decisions.ts";
import {
  foldersAbove,
  followFiles,
  followFolder,
  isMade,
  knownFolders,
  noteFiles,
  reactivateFolderRename,
  type TaskChanges,
  withRenamedPaths,
} from "./task-changes.ts";
import type { createTaskRecords } from "./task-records.ts";

/** How long, in ms, a change without author stays open: the engine's event that a tool call has started may arrive late. */
const LATE_NEWS_MS = 2_000;
/** Trash folders of a drive, for tasks that work in a whole drive. Files in them were deleted, not renamed. */
const IN_TRASH = /^(?:\.Trash|\$RECYCLE\.BIN)/i;

/** A folder in which tasks work, with its latest snapshot. */
export type Watch = {
  dir: string;
  seen: FolderSnapshot | null;
  tasks: Set<string>;
  /** Paths that tool calls named. They are scanned first. */
  named: Set<string>;
  /**
   * Texts that the person has saved in Velmo since the last scan. `leave` ends the attribution of the path's changes to the person's save.
   */
  saved: Map<string, { content: Buffer; leave: () => void }>;
  /** Git branch at the last scan. Null if the folder is on no branch, undefined before the first scan. */
  branch: Branch | null | undefined;
  /** Changes whose author isn't known yet, oldest first. */
  open: FolderEvent[];
  /** Changes that are attributed to a command, by command. */
  changedDuring: Map<WritePeriod, TimedChange[]>;
  /** A queued scan that hasn't started. New requests share it, since it covers everything that happens before its start. */
  waiting: Promise<boolean> | null;
  again: NodeJS.Timeout | undefined;
  journal: Journal;
};

type Collaborators = {
  records: ReturnType<typeof createTaskRecords>;
  keep: (task: string, changes: TaskChanges, options: { soon: boolean }) => Promise<void>;
};

const timed = ({ path, since, at, before, after }: FolderEvent): TimedChange => ({
  path,
  since,
  at,
  how: before === null ? "made" : after === null ? "removed" : "changed",
  isText: typeof (after ?? before) === "string",
});
function addChange({ changedDuring }: Watch, writing: WritePeriod, change: FolderEvent) {
  if (writing.paths === null && change.kind !== "folder")
    changedDuring.set(writing, [...(changedDuring.get(writing) ?? []), timed(change)]);
}

/**
 * Marks changes that the person may have saved while a command of the task was running. Must run at once: the command may overwrite them
 * next.
 */
function markDoubtful({ changedDuring }: Watch, task: string, { entries }: TaskChanges) {
  for (const [writing, done] of changedDuring) {
    for (const path of writing.task === task ? findPossibleSaves(done) : []) {
      const change = entries.get(path);
      if (change && !change.doubtful) entries.set(path, { ...change, doubtful: true });
    }
  }
}

/** Whether a path changed more than once while a command was running. */
const isChangedAgain = ({ changedDuring }: Watch, path: string) =>
  [...changedDuring.values()].some((done) => done.filter((change) => change.path === path).length > 1);

const programs = new WeakMap<WritePeriod, string>();
/** Files that define what `npm run report` or `make report` runs. */
const RECIPES = { "package.json": /\b(?:npm|pnpm|yarn|bun)\b/, Makefile: /\bmake\b/ };
/**
 * Returns the text of a command and of the scripts in the folder that it names. Call this when the command starts: it may delete its
 * scripts, so their texts are cached.
 */
export function programText(writing: WritePeriod, { items }: FolderSnapshot): string {
  let program = programs.get(writing);
  if (program === undefined) {
    const textsIn = (words: string) =>
      [...items].flatMap(([path, { bytes }]) => (bytes && containsName(words, path) ? [bytes.toString("utf8")] : []));
    const words = withoutEscapes(writing.command);
    const recipes = Object.entries(RECIPES).flatMap(([file, runner]) => (runner.test(words) ? textsIn(file) : []));
    const said = [words, ...recipes].join("\n");
    program = [said, ...textsIn(said)].join("\n");
    programs.set(writing, program);
  }
  return program;
}

/**
 * Scores how much of a file's path a command names: the file, and folders created since the command started. Deeper folders score higher.
 */
function pathMentionScore(path: string, writing: WritePeriod, seen: FolderSnapshot): number {
  const isNew = (folder: string) => (seen.items.get(folder)?.birthtimeMs ?? 0) >= writing.start;
  const names = [path, ...[...foldersAbove([path])].filter(isNew)];
  const spoken = names.filter((name) => containsName(programText(writing, seen), name));
  return spoken.reduce((sum, name) => sum + name.split("/").length, 0);
}

/**
 * Marks changes that the person probably saved while commands of a task were running. `isMeant` selects the commands. Returns whether any
 * mark is new.
 */
function markSaves(
  { changedDuring, seen }: Watch,
  task: string,
  { entries, folders }: TaskChanges,
  isMeant: (writing: WritePeriod) => boolean,
): boolean {
  const saves = [...changedDuring].flatMap(([writing, done]) => {
    if (writing.task !== task || !isMeant(writing)) return [];
    const program = programText(writing, seen!);
    // Files in a folder that the command created and names are the command's.
    const isOwn = (folder: string) => isMade(folders.get(folder)) && containsName(program, folder);
    return [...findSingleSaves(done, writing, program), ...findStraySaves(done, writing)].filter(
      (path) => ![...foldersAbove([path])].some(isOwn),
    );
  });
  const isSave = new Set(saves);
  // A renamed file is one change with two paths: it counts as a save only if both do.
  const marked = saves.filter((path) => [...withRenamedPaths(entries, [path])].every((other) => isSave.has(other)));
  const fresh = marked.filter((path) => entries.get(path)?.shared === undefined && entries.has(path));
  for (const path of fresh) entries.set(path, { ...entries.get(path)!, shared: true });
  return fresh.length > 0;
}

const isLate = (at: number) => Date.now() - at > LATE_NEWS_MS;
const isAlone = (writers: readonly WritePeriod[]) => new Set(writers.map(({ task }) => task)).size === 1;

/** Attributes open changes to tasks. A change without author stays open while an event may still arrive; after that, it is the person's. */
function attributeChanges(watch: Watch, writings: readonly WritePeriod[]): Map<string, TaskEvent[]> {
  const { dir, open, tasks: present } = watch;
  // A renamed file causes two changes, one for each name. Both get the same author.
  const moves = new Map(open.flatMap((change) => (change.from === undefined ? [] : [[change.from, change]])));
  const found = open.map((change) => {
    const { path, at } = change;
    const move = change.after === null ? moves.get(path) : undefined;
    return { change, writers: possibleAuthors(dir, move?.at === at ? move : change, writings) };
  });
  for (const { change, writers } of found) if (isAlone(writers) && !writers[0]!.isLeft) addChange(watch, writers[0]!, change);
  watch.open = [];
  const claimed = new Map<string, TaskEvent[]>();
  const give = (task: string, change: TaskEvent) => void claimed.set(task, [...(claimed.get(task) ?? []), change]);
  for (const { change, writers } of found) {
    // The event of the tool call that made this change may still arrive.
    const isUnsure = writers.every(({ isLeft }) => isLeft) && !isLate(change.at) && present.size > 0;
    if (isUnsure) watch.open.push(change);
    if (isUnsure || writers.length === 0) continue;
    const authors = isAlone(writers)
      ? writers
      : likelyAuthors(
          timed(change),
          writers,
          (writing) => watch.changedDuring.get(writing) ?? [],
          (writing) => pathMentionScore(change.path, writing, watch.seen!),
        );
    const tasks = new Set(authors.map(({ task }) => task));
    for (const task of tasks) {
      const writing = authors.find((author) => author.task === task)!;
      if (task === null || !sameFolder(writing.dir, dir)) continue;
      const [by] = [...tasks].filter((one) => one !== task && one !== null);
      if (!writing.isLeft) give(task, { ...change, shared: tasks.size > 1 || change.shared === true, ...(by && { by }) });
      // A file that was only renamed has not changed, unless it replaced another one.
      const { from, ...inPlace } = change;
      const isRenamed = change.after === null ? moves.has(change.path) : from !== undefined && change.before === null;
      if (writing.isLeft && change.kind === "file" && !isRenamed) give(task, { ...inPlace, shared: true, whileRunning: true });
    }
  }
  return claimed;
}

export function createAttribution({ records, keep }: Collaborators) {
  /** Stores the new snapshot. The differences from the last one stay open until their author is known. */
  async function note(watch: Watch, now: FolderSnapshot) {
    const { dir, seen } = watch;
    if (!seen) watch.seen = now;
    else if (!now.unknown.has("")) {
      const found = compareSnapshots(seen, now, knownFolders(records.changesIn(dir)));
      const { moved, steps } = found;
      const { own, brought } = await gitChangesBetween(dir, found.differences, seen, now);
      // Ignore folders that Git created or removed together with files.
      const broughtFolders = foldersAbove(brought);
      const folders = found.folders.filter(({ path }) => !broughtFolders.has(path));
      for (const step of steps) follow(watch, step);
      const looks = { unseenAt: seen.at, seenBy: Date.now() };
      const nothing = { before: null, after: null };
      for (const { to, mark, ...move } of moved) {
        watch.open.push({ kind: "moved", path: to, before: null, after: mark, ...looks, ...move });
      }
      for (const folder of folders) {
        watch.open.push({ kind: "folder", isNewFolder: isMade(folder), ...looks, ...nothing, ...folder });
      }
      for (const difference of own) watch.open.push({ kind: "file", ...looks, ...difference });
      // Paths that this scan couldn't read count as unchanged.
      for (const [path, item] of seen.items) if (!isKnown(now, path)) now.items.set(path, item);
      watch.seen = now;
    }
  }

  function follow(watch: Watch, move: FolderRename) {
    for (const changes of records.changesIn(watch.dir)) {
      reactivateFolderRename(changes, move);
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

  /** Attributes open changes to the tasks whose tool calls were running. Changes that no task claims are the person's. */
  async function settle(watch: Watch, writings: readonly WritePeriod[], lookedAt: number): Promise<boolean> {
    const claimed = attributeChanges(watch, writings);
    for (const task of new Set([...watch.tasks, ...claimed.keys()])) await add(watch, task, claimed.get(task) ?? [], lookedAt);
    for (const writing of watch.changedDuring.keys()) if (writing.end <= lookedAt) watch.changedDuring.delete(writing);
    followAll(watch);
    return claimed.size > 0;
  }

  async function add(watch: Watch, task: string, claimed: readonly TaskEvent[], lookedAt: number) {
    const { dir, seen, tasks } = watch;
    const changes = await records.of(task, dir);
    const own: TaskEvent[] = [];
    for (const change of claimed) {
      const entry = changes.entries.get(change.path);
      if (change.whileRunning) keepReplaced(changes, change);
      // The task had changed this file before: preserve that change and only mark it.
      if (change.whileRunning && entry && !(entry.shared && entry.whileRunning))
        changes.entries.set(change.path, { ...entry, whileRunning: true });
      else own.push(change);
    }
    const copies = records.copiesOf(task, dir);
    for (const change of own) {
      const entry = changes.entries.get(change.path);
      if (entry) change.before = await copies.recognise(change.before, knownContents(entry));
    }
    const wasTruncated = changes.truncated;
    changes.truncated ||= seen!.truncated;
    const isThere = (path: string, content: Content) => {
      const item = seen!.items.get(path);
      return item !== undefined && sameContent(contentOf(item), content);
    };
    const isMeanwhile = (path: string) => isChangedAgain(watch, path);
    const wasLeft = await removeGitChanges(changes, true);
    if (own.length > 0) await withoutLoss(changes, () => applyFolderEvents(changes, own, seen!), { isThere, isMeanwhile });
    const isLeft = (await removeGitChanges(changes)) || wasLeft;
    const isGone = (path: string) => !changes.entries.has(path) && !seen!.items.has(path);
    if (!tasks.has(task) && claimed.some(({ whileRunning }) => whileRunning)) await records.trashSaved(task, changes, isGone);
    markDoubtful(watch, task, changes);
    noteFiles(changes, seen!);
    const hasSaves = markSaves(watch, task, changes, ({ end }) => end <= lookedAt);
    if (claimed.length > 0 || isLeft || hasSaves || changes.truncated !== wasTruncated) {
      // In case of a crash before the command ends: store what the person may have saved as marked.
      const known = { ...changes, entries: new Map(changes.entries) };
      markSaves(watch, task, known, () => true);
      await keep(task, known, { soon: true });
    }
    await markOverwritten(task, dir, own);
  }

  /** Records which task has switched the Git branch or committed since the last scan. */
  async function noteBranch(watch: Watch, writings: readonly WritePeriod[], unseenAt: number) {
    const now = await branchOf(watch.dir);
    const before = watch.branch;
    watch.branch = now;
    if (!now || !before) return;
    async function note(at: number, change: (changes: TaskChanges) => void) {
      const happened = { path: GIT_STEP, since: at, at, unseenAt, seenBy: Date.now() };
      for (const writing of possibleAuthors(watch.dir, happened, writings)) {
        const { task } = writing;
        if (task === null) continue;
        const step: TimedChange = { path: GIT_STEP, since: at, at, how: "changed", isText: false };
        watch.changedDuring.set(writing, [...(watch.changedDuring.get(writing) ?? []), step]);
        const changes = await records.of(task, watch.dir);
        change(changes);
        await keep(task, changes, { soon: false });
      }
    }
    if (before.name !== now.name) {
      await note(now.since, (changes) => {
        const { from } = changes.branch ?? { from: before.name };
        changes.branch = from === now.name ? undefined : { from, to: now.name };
      });
    }
    if (before.committedAt !== now.committedAt && before.commit !== now.commit) {
      await note(now.committedAt, (changes) => {
        changes.commit = now.commit;
      });
    }
  }

  /** Marks other tasks' changes that this task overwrote. Otherwise, the new content would count as the person's. */
  async function markOverwritten(by: string, dir: string, happenings: readonly TaskEvent[]) {
    const written = happenings.filter(({ shared }) => !shared).map(({ path }) => path);
    for (const { task, changes } of records.inFolder(dir)) {
      if (task === by) continue;
      const theirs = written.filter((path) => changes.entries.has(path));
      for (const path of theirs) changes.entries.set(path, { ...changes.entries.get(path)!, by });
      if (theirs.length > 0) await keep(task, changes, { soon: true });
    }
  }

  return { note, noteBranch, settle };
}
