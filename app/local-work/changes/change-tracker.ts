import { existsSync } from "node:fs";
import type { FileChange, RejectedChange, TaskChangesList } from "../../bridge/records.ts";
import { folderKey, sameFolder } from "../../common/folders.ts";
import type { Intent } from "../../engine/permissions/permission-requests.ts";
import { comparePaths, mayHoldWork } from "../files/walk.ts";
import { createAttribution, programOf, type Watch } from "./attribution.ts";
import { isNamed, type Writing } from "./attribution-rules.ts";
import { holds, isCopied, isFolderMark, sameContent, sizeIn } from "./change.ts";
import { type Step, withMovedFolder } from "./compare.ts";
import type { Endangered, Sealing } from "./file-backups.ts";
import { areAllThere, contentOf, isKnown, type Limits, statesAt } from "./folder-snapshot.ts";
import { branchOf } from "./git-branch.ts";
import { leaveBrought } from "./git-changes.ts";
import { standsIn } from "./git-history.ts";
import { presentOf, takeUp } from "./inactive-changes.ts";
import { createJournals } from "./journal.ts";
import { describeChanges, describeFolder } from "./patch.ts";
import { restoreChanges, type Trash } from "./restore-changes.ts";
import { changedBy } from "./restore-file.ts";
import { accept, decisionsOf, takeAsSaved, takeBack, withoutLoss } from "./review-decisions.ts";
import { takeStableSnapshot } from "./stable-snapshot.ts";
import { isAside, isFolderRow, lastUndone, lostFiles, rowsOf, type TaskChanges } from "./task-changes.ts";
import { createTaskRecords } from "./task-records.ts";
import { unstageUndone } from "./unstage-undone.ts";
import { isMeant, pathIn, pathsNamedBy, withoutCopy } from "./write-targets.ts";

/** Writings are of no use once the folder was looked at after them. */
const WRITINGS_KEPT_MS = 10 * 60_000;
/** While a command runs, its changes are looked for again and again, and more rarely in a folder that takes long to look at. */
const LOOK_AGAIN_MS = 1_000;
const LOOK_SHARE = 10;
/** The same for what a command left running after its turn. */
const LOOK_AFTER_MS = 10_000;
const LONGEST_WAIT_FOR_OPENING = 8_000;
/** Of larger files a task's own work is not copied between its commands, though the person may have saved it: that would fill the disk. */
const LARGE_BYTES = 16 * 1024 * 1024;

/** A tool at work. Only paths that it names are its own; without any it may write everywhere, as commands do. */
export type ToolCall = {
  id: string;
  task: string;
  dir: string;
  start: number;
  paths: string[] | null;
  command: string;
  /** The command itself is over, and something that it started works on. */
  inBackground?: boolean;
};

export type TrackerOptions = {
  trash: Trash;
  /** Seals copies of secrets. */
  sealing: Sealing;
  /** What the person calls a task. */
  titleOf: (task: string) => Promise<string | null>;
  /** How much of a folder is looked at. */
  limits?: Partial<Limits>;
};

/**
 * Keeps, for each task, every file that it changed as it was before and as the task left it, until the person accepts or rejects
 * the change. Only what happens while one of its tools works is a task's. One piece of work runs at a time.
 */
export class ChangeTracker {
  /** Grows whenever a task's list may have changed. */
  revision = 0;
  /** Some task's list changed. */
  onChange = () => {};
  readonly #trash;
  readonly #titleOf;
  readonly #limits;
  readonly #records;
  readonly #attribution;
  readonly #backups;
  readonly #journals;
  /** By folder. Those without a task at work rest, and only the latest of them is kept. */
  readonly #watches = new Map<string, Watch>();
  readonly #turns = new Map<string, Watch>();
  readonly #calls = new Map<string, Writing>();
  #writings: Writing[] = [];
  /** By folder: the last moment before a task's latest work there. */
  readonly #workedAfter = new Map<string, number>();
  #ending = false;
  #queue: Promise<unknown>;

  constructor(stateDir: string, { trash, sealing, titleOf, limits }: TrackerOptions) {
    this.#trash = trash;
    this.#titleOf = titleOf;
    this.#limits = limits;
    this.#records = createTaskRecords({ stateDir, trash, sealing, isEnding: () => this.#ending });
    this.#backups = this.#records.backups;
    const keep = this.#keep.bind(this);
    this.#attribution = createAttribution({ records: this.#records, keep });
    this.#journals = createJournals(stateDir);
    this.#queue = this.#recover();
  }

  /** Resolves when the folder's present state is kept, so that nothing that a task changes now can be lost. */
  async ready(dir: string): Promise<void> {
    const patience = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_FOR_OPENING).unref());
    await Promise.race([this.#lookSoon(this.#watchOf(dir)), patience]);
  }

  /** Starts watching a task's turn. Resolves when the folder's state before the turn is kept. */
  async begin(task: string, dir: unknown): Promise<void> {
    if (this.#turns.has(task) || typeof dir !== "string") return;
    const watch = this.#watchOf(dir);
    this.#turns.set(task, watch);
    watch.tasks.add(task);
    await this.#lookSoon(watch);
  }

  /**
   * Before a tool may work: sees to it that what it replaces can be put back, with a copy where no text is kept. A command may
   * replace everything. Gives the paths of what can't be put back, those that the call speaks of in front.
   */
  async keepFirst(task: string, intent: Intent): Promise<string[]> {
    const watch = this.#turns.get(task);
    if (!watch) return [];
    const { paths, command = "" } = intent;
    const replaced = paths && (await pathsNamedBy(watch.dir, { paths }));
    for (const path of replaced ?? []) watch.named.add(path);
    const { seen } = watch;
    const unread = seen?.truncated === false ? [] : [...(await pathsNamedBy(watch.dir, intent))];
    const unseen = unread.filter((path) => !seen || !isKnown(seen, path));
    for (const path of unseen) watch.named.add(path);
    if (replaced?.size === 0 && unseen.length === 0) return [];
    await this.#lookSoon(watch);
    const gone = replaced || !watch.seen ? [] : await withoutCopy(watch.seen, watch.dir, intent);
    return this.#queued(async () => {
      const { entries } = await this.#records.of(task, watch.dir);
      const endangered = [...(watch.seen?.items ?? [])].flatMap(([path, item]): Endangered[] => {
        const content = item.bytes ? null : contentOf(item);
        if (!isCopied(content) || replaced?.has(path) === false) return [];
        const entry = entries.get(path);
        const isOwn = entry && !entry.shared && entry.from === undefined && sameContent(entry.after, content);
        // What the task itself made is nobody's loss.
        const isMade = entry?.before === null && !entry.doubtful;
        if (isOwn && (isMade || (sizeIn(content) > LARGE_BYTES && !sameContent(entry.before, content)))) return [];
        return [{ path, file: `${watch.dir}/${path}`, content, isNamed: Boolean(replaced) || isMeant(path, command) }];
      });
      const lost = await this.#records.copiesOf(task, watch.dir).keepAll(endangered);
      // What a build made is not kept, but people have such folders too.
      const passedOver = replaced ? [] : [...(watch.seen?.unknown ?? [])];
      return [...passedOver.filter((path) => mayHoldWork(path) && isNamed(path, command)), ...gone, ...lost];
    });
  }

  /** A tool of a task begins to work. */
  toolBegan({ id, task, paths, ...call }: ToolCall) {
    // The turn may be over by the time that a program is known to have outlived its command.
    const isLeft = call.inBackground === true && !this.#turns.has(task);
    const watch = isLeft ? this.#watchOf(call.dir) : this.#turns.get(task);
    if (!watch || this.#calls.has(id)) return;
    const own = paths && new Set(paths.map(folderKey));
    const writing = this.#write({ ...call, task, paths: own, end: Number.POSITIVE_INFINITY, isLeft });
    this.#calls.set(id, writing);
    if (!own && watch.seen) programOf(writing, watch.seen);
    void this.#lookSoon(watch);
  }

  /** Whether this call goes on: until the end of its task's turn, or of what it left in the background. */
  isAtWork = (id: string) => this.#calls.has(id);

  isInTurn = (task: string) => this.#turns.has(task);

  /** A tool waits for the person's word: until it has that, it changes nothing. */
  toolWaits(id: string) {
    const writing = this.#calls.get(id);
    if (writing && writing.waited?.to !== Number.POSITIVE_INFINITY) {
      writing.waited = { from: Date.now(), to: Number.POSITIVE_INFINITY };
    }
  }
  toolGoesOn(id: string) {
    const writing = this.#calls.get(id);
    if (writing?.waited) writing.waited.to = Date.now();
  }

  /** `created`: a file that was not there before. */
  async toolEnded(id: string, end: number, created?: string): Promise<boolean> {
    const writing = this.#calls.get(id);
    const watch = writing?.isLeft ? this.#watches.get(folderKey(writing.dir)) : writing?.task && this.#turns.get(writing.task);
    if (!writing || !watch) return false;
    this.#calls.delete(id);
    const made = created && pathIn(watch.dir, created);
    if (made && watch.seen && !isKnown(watch.seen, made)) {
      watch.seen.missing.add(made);
      watch.named.add(made);
    }
    writing.end = end;
    // The end of its waiting was never heard of.
    if (writing.waited?.to === Number.POSITIVE_INFINITY) delete writing.waited;
    return this.#lookSoon(watch);
  }

  /** The person's own work on these paths: no task's, whatever runs meanwhile. The work may tell of some that it left as they were. */
  async byPerson<T>(dir: string, paths: Iterable<string>, work: (leave: (path: string) => void) => Promise<T>): Promise<T> {
    const own = new Set([...paths].map((path) => folderKey(`${dir}/${path}`)));
    const times = { start: Date.now(), end: Number.POSITIVE_INFINITY };
    const writing = this.#write({ task: null, dir, paths: own, command: "", ...times });
    try {
      return await work((path) => void own.delete(folderKey(`${dir}/${path}`)));
    } finally {
      writing.end = Date.now();
      this.#changed();
      const watch = this.#watches.get(folderKey(dir));
      if (watch?.tasks.size) void this.#lookSoon(watch);
    }
  }

  /** Looks at what the task changed by now. Resolves whether its list changed. */
  async refresh(task: string): Promise<boolean> {
    const watch = this.#turns.get(task);
    return watch !== undefined && this.#lookSoon(watch);
  }

  /** Looks at every folder with a task at work that is the same as this one, for an edit that names no task. */
  async refreshFolder(dir: string): Promise<boolean> {
    const watches = new Set([...this.#turns.values()].filter((watch) => sameFolder(watch.dir, dir)));
    return (await Promise.all([...watches].map((watch) => this.#lookSoon(watch)))).includes(true);
  }

  /** The latest work of tasks in a folder was done after this moment; 0 when this run has seen none. */
  workedAfter(dir: string): Promise<number> {
    return this.#queued(async () => this.#workedAfter.get(folderKey(dir)) ?? 0);
  }

  /** Ends a task's turn, with a last look at what it changed. */
  async finish(task: string): Promise<boolean> {
    const watch = this.#turns.get(task);
    if (!watch) return false;
    this.#turns.delete(task);
    const now = Date.now();
    for (const [id, writing] of [...this.#calls]) {
      if (writing.task !== task) continue;
      writing.end = Math.min(writing.end, now);
      this.#calls.delete(id);
      if (writing.inBackground) {
        this.#calls.set(id, this.#write({ ...writing, start: now, end: Number.POSITIVE_INFINITY, isLeft: true }));
      }
    }
    return this.#queued(async () => {
      const changed = await this.#look(watch);
      watch.tasks.delete(task);
      const changes = await this.#records.of(task, watch.dir);
      // A file that a command made and removed again is in no list of changes.
      const isGone = (path: string) => !changes.entries.has(path) && !watch.seen?.items.has(path);
      await this.#records.trashSaved(task, changes, isGone);
      await this.#tidy(task, changes);
      await this.#backups.write(task, changes);
      if (watch.tasks.size === 0) await this.#rest(watch);
      return changed;
    });
  }

  /** Resolves when all that was asked for is done and kept on disk. Whoever ends the application waits for it. */
  async settled(): Promise<void> {
    this.#ending = true;
    await this.#queue;
    for (const watch of this.#watches.values()) {
      clearTimeout(watch.again);
      if (watch.tasks.size === 0) await watch.journal.remove();
    }
  }

  /** What a task changed in a folder and nobody has decided on yet. */
  async list(task: string, dir: string): Promise<TaskChangesList> {
    const listed = await this.#queued(async () => {
      const changes = await this.#presentChangesOf(task, dir);
      const copies = this.#records.copiesOf(task, dir);
      await this.#backups.retry(task, changes);
      const { truncated, entries, undone, states: now } = await presentOf(changes, copies, this.#backups.undoneIn);
      const ofFolders = new Map([...changes.folders].filter(([path, change]) => isFolderRow(change) && !entries.has(path)));
      const modes = await statesAt(dir, ofFolders.keys());
      const folders = [...ofFolders].filter(([path, { newMode }]) => modes.get(path)!.mode === newMode);
      const unsaved = entries.size > 0 && this.#backups.isBehind(task, dir);
      const hasCopy = await copies.all();
      const decisions = decisionsOf({ ...changes, undone });
      const git = await branchOf(dir);
      const branch = git?.name === changes.branch?.to ? changes.branch : undefined;
      const committed = changes.commit !== undefined && git?.commit === changes.commit;
      return {
        truncated,
        decisions,
        ...(branch && { branch }),
        ...(committed && { committed }),
        unsaved,
        entries,
        folders,
        now,
        hasCopy,
      };
    });
    const { entries, folders, now, hasCopy, ...more } = listed;
    const lost = lostFiles(entries, hasCopy);
    const rows = rowsOf(entries).filter((path) => !lost.has(path));
    // Outside the queue: comparing texts takes time that the next task's start should not wait for.
    const asked = rows.map((path) => {
      const change = entries.get(path)!;
      // Of what was moved, only what was also written into it is told.
      const origin = change.from === undefined ? undefined : entries.get(change.from);
      return { change, before: isFolderMark(change.after) ? change.after : (origin ?? change).before };
    });
    const described = await describeChanges(asked);
    const names = await this.#namesOf(entries);
    const changes = rows.map((path, at): FileChange => {
      const { before, after, from, shared, by, kept, whileRunning, brought } = entries.get(path)!;
      const isOnlyRenamed = from !== undefined && sameContent(entries.get(from)?.before ?? null, after);
      const edited = !isFolderMark(after) && !isOnlyRenamed && !holds(now.get(path)?.content ?? null, after, before);
      const editedBy = (edited || shared) && names.get(by);
      const row: FileChange = { path, ...described[at]!, edited };
      if (editedBy) row.editedBy = editedBy;
      if (from !== undefined) row.from = from;
      if (shared) row.shared = true;
      if (whileRunning) row.whileRunning = true;
      if (brought && (edited || shared)) row.brought = true;
      if (kept && (edited || shared)) row.kept = true;
      return row;
    });
    for (const [path, change] of folders) changes.push({ path, ...describeFolder(change), edited: false });
    changes.sort((a, b) => comparePaths(a.path, b.path));
    return { ...more, lost: [...lost].sort(comparePaths), changes };
  }

  /** Keeps these files as the task left them (null: all). What they were is known until the task is deleted. */
  accept(task: string, dir: string, paths: string[] | null): Promise<{ ok: true }> {
    return this.#decide(task, dir, async (changes) => {
      await leaveBrought(changes);
      await takeUp(changes, this.#records.copiesOf(task, changes.dir), this.#backups.undoneIn);
      accept(changes, paths);
    });
  }

  /** What was accepted last is to be decided again. */
  takeBack(task: string, dir: string): Promise<{ ok: true }> {
    return this.#decide(task, dir, takeBack);
  }

  #decide(task: string, dir: string, decide: (changes: TaskChanges) => void | Promise<void>): Promise<{ ok: true }> {
    return this.#queued(async () => {
      const changes = await this.#records.of(task, dir);
      await withoutLoss(changes, () => decide(changes));
      await this.#tidy(task, changes);
      await this.#keep(task, changes);
      return { ok: true };
    });
  }

  /**
   * Puts these files back as they were before the task (null: all that are its own). What it overwrites goes to the trash. What
   * somebody saved since stays, unless `evenSaved`.
   */
  reject(task: string, dir: string, paths: string[] | null, evenSaved = false): Promise<RejectedChange[]> {
    return this.#restoreChanges(task, dir, "entries", paths, evenSaved);
  }

  /** Files that were put back are again as the task had left them (null: all of the last time). */
  restore(task: string, dir: string, paths: string[] | null = null): Promise<RejectedChange[]> {
    return this.#restoreChanges(task, dir, "undone", paths);
  }

  /** The person said where a task's folder is now that it isn't `from` any more: what the task changed there goes along. */
  moveTask(task: string, from: string, to: string): Promise<void> {
    return this.#queued(async () => {
      const [changes, there] = [await this.#records.of(task, from), await this.#records.of(task, to)];
      if (changes === there || existsSync(from) || there.entries.size + there.undone.size > 0) return;
      await this.#records.move(task, changes, to);
      this.#changed();
    });
  }

  /** The task was deleted. Its work stays in the folder. */
  async forget(task: string): Promise<void> {
    await this.finish(task);
    for (const [id, { task: owner }] of this.#calls) if (owner === task) await this.toolEnded(id, 0);
    await this.#queued(async () => {
      await this.#records.forget(task);
      await this.#journals.forgetTask(task);
    }).catch((error) => console.warn("[velmo] changes of a deleted task:", (error as Error).message));
  }

  async #restoreChanges(
    task: string,
    dir: string,
    from: "entries" | "undone",
    paths: string[] | null,
    evenSaved = false,
  ): Promise<RejectedChange[]> {
    const { results, left } = await this.#queued(async () => {
      const changes = await this.#presentChangesOf(task, dir);
      const resting = await takeUp(changes, this.#records.copiesOf(task, changes.dir), this.#backups.undoneIn);
      const watch = this.#watchOf(dir);
      const options = {
        trash: this.#trash,
        copies: this.#records.copiesOf(task, dir),
        isEnding: () => this.#ending,
        inFolder: () => this.#records.changesIn(dir),
        // The next look finds nothing new in it.
        onMove: (step: Step) => {
          if (watch.seen) watch.seen = withMovedFolder(watch.seen, step);
        },
      };
      const touched = [...changes[from]]
        .flatMap(([path, change]) => [path, change.from ?? path])
        .concat(...changes.folders.keys());
      if (touched.length > 0) await this.#backups.write(task, { ...changes, undoing: true });
      const undone = new Map([...changes.undone].filter(([path]) => !resting.has(path)));
      const last = lastUndone(undone);
      const asked = from === "undone" && !paths && last.size < undone.size ? [...last.keys()] : paths;
      const results = await this.byPerson(dir, touched, (leave) =>
        withoutLoss(changes, async () => {
          if (evenSaved && paths) await takeAsSaved(changes, paths);
          const results = await restoreChanges(changes, from, asked, options);
          for (const { path, conflict, shared } of results) if (conflict || shared) leave(path);
          return results;
        }),
      );
      // An undone change is turned round.
      const again = [...changes.undone].flatMap(([path, change]) =>
        from === "undone" || undone.get(path) === change ? [] : [[path, change] as const],
      );
      await unstageUndone(dir, new Map(again));
      const undoneAt = Date.now();
      for (const [path, change] of changes.undone) changes.undone.set(path, { undoneAt, ...change });
      for (const result of from === "entries" ? results : []) {
        const change = changes.entries.get(result.path);
        if (!change || !(result.shared || result.error === changedBy("You"))) continue;
        changes.entries.set(result.path, { ...change, kept: true });
        result.kept = true;
      }
      // With all of the task's work there again, what was kept is to be decided like the rest.
      if (from === "undone" && !paths) {
        for (const [path, { kept, ...change }] of changes.entries) if (kept) changes.entries.set(path, change);
      }
      const isMeant = (path: string) => !asked || asked.includes(path);
      for (const path of from === "entries" ? await this.#records.trashSaved(task, changes, isMeant) : []) {
        const list = changes.undone.has(path) ? changes.undone : changes.entries;
        if (list.has(path)) list.set(path, { ...list.get(path)!, moreInTrash: true });
      }
      changes.undoing = this.#ending;
      await this.#backups.write(task, changes);
      return { results, left: new Map(changes[from]) };
    });
    const names = await this.#namesOf(left);
    return results.map((result) => {
      const who = names.get(left.get(result.path)?.by);
      return who && result.error === changedBy("You") ? { ...result, error: changedBy(who) } : result;
    });
  }

  /** The other tasks that wrote some of these files later, as a sentence begins with them. */
  async #namesOf(changes: TaskChanges["entries"]): Promise<Map<string | undefined, string>> {
    const tasks = new Set([...changes.values()].flatMap(({ by }) => by ?? []));
    const names = [...tasks].map(async (task) => {
      const title = await this.#titleOf(task).catch(() => null);
      return [task, title ? `The task “${title}”` : "Another task"] as const;
    });
    return new Map(await Promise.all(names));
  }

  #queued<T>(work: () => Promise<T>): Promise<T> {
    const done = this.#queue.then(work);
    this.#queue = done.catch(() => {});
    return done;
  }

  #write(writing: Writing): Writing {
    const old = Date.now() - WRITINGS_KEPT_MS;
    this.#writings = [...this.#writings.filter(({ end }) => end > old), writing];
    for (const watch of new Set(this.#turns.values())) watch.journal.note([...watch.tasks], this.#writings);
    return writing;
  }

  #watchOf(dir: string): Watch {
    const key = folderKey(dir);
    const watch = this.#watches.get(key) ?? this.#newWatch(dir);
    this.#watches.set(key, watch);
    return watch;
  }
  #newWatch(dir: string): Watch {
    const nothing = { seen: null, branch: undefined, open: [], waiting: null, again: undefined };
    const journal = this.#journals.of(dir);
    return { dir, tasks: new Set(), named: new Set(), changedDuring: new Map(), journal, ...nothing };
  }

  /** The next turn in a folder begins sooner when its last state is known, which is worth the room for one folder. */
  async #rest(resting: Watch) {
    if (!this.#hasLeft(resting)) clearTimeout(resting.again);
    for (const [key, watch] of this.#watches) {
      if (watch === resting || watch.tasks.size > 0 || watch.waiting || this.#hasLeft(watch)) continue;
      this.#watches.delete(key);
      await watch.journal.remove();
    }
    resting.journal.note([], []);
  }

  /** Somebody may have renamed folders and files since the folder was last looked at. */
  async #followRenamed(changes: TaskChanges) {
    const watch = this.#watchOf(changes.dir);
    const isAtRest = watch.seen && watch.tasks.size === 0;
    const left = [...changes.entries, ...changes.undone].filter(([path, { after }]) => after !== null && !isAside(path));
    const paths = left.map(([path]) => path);
    if (!isAtRest && (await areAllThere(changes.dir, paths))) return;
    const before = this.#records.inFolder(watch.dir).map((record) => ({ ...record, ...record.changes }));
    await this.#look(watch);
    for (const { task, changes: now, entries, undone } of before) {
      if (now.entries !== entries || now.undone !== undone) await this.#backups.write(task, now);
    }
  }

  #lookSoon(watch: Watch): Promise<boolean> {
    watch.waiting ??= this.#queued(async () => {
      watch.waiting = null;
      await this.#recover(watch.dir);
      return this.#look(watch);
    });
    return watch.waiting;
  }

  async #look(watch: Watch): Promise<boolean> {
    clearTimeout(watch.again);
    const { dir, seen } = watch;
    const began = Date.now();
    const options = { first: watch.named, limits: this.#limits, isAtWork: this.#hasCommands(watch) };
    // From before a command until its end: what Git brings meanwhile is known as such, whenever somebody looks.
    const stands = seen && (await standsIn(dir, seen.items.keys()));
    const { now, unsettled } = await takeStableSnapshot(dir, seen, options);
    const isMidway = unsettled || this.#hasCommands(watch, { inFront: true });
    const git = seen && isMidway ? seen.git : (stands ?? (await standsIn(dir, now.items.keys())));
    await this.#attribution.note(watch, { ...now, git });
    await this.#attribution.noteBranch(watch, this.#writings, seen?.at ?? began);
    const changed = await this.#attribution.settle(watch, this.#writings, began);
    if (changed && watch.tasks.size > 0) this.#workedAfter.set(folderKey(dir), seen?.at ?? began);
    // Last: a run that is cut off before it finds the same again, where one that is cut off in between would lose it.
    await watch.journal.follow(watch.seen!, [...watch.tasks], this.#writings);
    this.#lookAgain(watch, unsettled, Date.now() - began);
    return changed;
  }

  #hasCommands = ({ tasks }: Watch, { inFront = false } = {}) =>
    [...this.#calls.values()].some(
      ({ task, paths, isLeft, inBackground }) => paths === null && !isLeft && !(inFront && inBackground) && tasks.has(task!),
    );

  /** Whether something works there that a task's turn left running. */
  #hasLeft = (watch: Watch) => [...this.#calls.values()].some(({ isLeft, dir }) => isLeft && sameFolder(dir, watch.dir));

  /** A command's changes are kept early, so that a crash costs little; what nobody seems to have done may still be claimed. */
  #lookAgain(watch: Watch, unsettled: boolean, took: number) {
    const isSoon = this.#hasCommands(watch) || unsettled || watch.open.length > 0;
    if (this.#ending || !(isSoon || this.#hasLeft(watch))) return;
    const wait = Math.max(isSoon ? LOOK_AGAIN_MS : LOOK_AFTER_MS, took * LOOK_SHARE);
    watch.again = setTimeout(() => void this.#lookSoon(watch), wait).unref();
  }

  /** With what somebody did in the folder since it was last looked at. */
  async #presentChangesOf(task: string, dir: string): Promise<TaskChanges> {
    await this.#recover(dir);
    const changes = await this.#records.of(task, dir);
    await this.#followRenamed(changes);
    await leaveBrought(changes);
    return changes;
  }

  /** A tool at work may still need the copies that were made for it. */
  async #tidy(task: string, changes: TaskChanges) {
    if (!this.#turns.has(task)) await this.#records.tidy(task, changes);
  }

  async #keep(task: string, changes: TaskChanges, options?: { soon: boolean }) {
    await this.#backups.write(task, changes, options);
    this.#changed();
  }
  #changed() {
    this.revision++;
    this.onChange();
  }

  /**
   * A run that was cut off left notes of what it watched: what its tools did until then is found now, or as soon as the folder is
   * there.
   */
  async #recover(asked?: string): Promise<void> {
    try {
      for (const { file, dir, seen, tasks, writings } of await this.#journals.left(asked)) {
        const watch = { ...this.#newWatch(dir), seen, tasks: new Set(tasks) };
        this.#writings.push(...writings);
        await this.#look(watch);
        await this.#attribution.settle(watch, this.#writings, Number.POSITIVE_INFINITY);
        clearTimeout(watch.again);
        // Nothing of all this goes on.
        this.#writings = this.#writings.filter((writing) => !writings.includes(writing));
        for (const task of tasks) await this.#backups.write(task, await this.#records.of(task, dir));
        await watch.journal.remove();
        // Where the folder went away again, the next start goes through them.
        if (watch.seen !== seen) await this.#journals.forget(file);
      }
    } catch (error) {
      console.warn("[velmo] changes of the last run:", (error as Error).message);
    }
  }
}
