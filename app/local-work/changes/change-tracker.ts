import { existsSync } from "node:fs";
import { join } from "node:path";
import type { FileChange, RejectedChange, TaskChangesList } from "../../bridge/records.ts";
import { folderKey, sameFolder } from "../../common/folders.ts";
import type { Intent } from "../../engine/permissions/permission-requests.ts";
import { comparePaths, mayHoldWork } from "../files/walk.ts";
import { createAttribution, programText, type Watch } from "./attribution.ts";
import { isNamed, type WritePeriod } from "./attribution-rules.ts";
import { hasContent, isCopied, isFolderMark, type Mark, sameContent, sizeIn } from "./change.ts";
import { type FolderRename, withMovedFolder } from "./compare.ts";
import type { Endangered, Sealing } from "./file-backups.ts";
import { addSavedText, areAllThere, contentOf, isKnown, type Limits, statesAt } from "./folder-snapshot.ts";
import { branchOf, isReplacingFiles } from "./git-branch.ts";
import { removeGitChanges } from "./git-changes.ts";
import { readGitStates } from "./git-history.ts";
import { presentOf, reactivateUndone } from "./inactive-changes.ts";
import { createJournals } from "./journal.ts";
import { describeChanges, describeFolder } from "./patch.ts";
import { restoreChanges, type Trash } from "./restore-changes.ts";
import { changedBy } from "./restore-file.ts";
import { accept, attributeLaterEdits, decisionsOf, takeBack, withoutLoss } from "./review-decisions.ts";
import { takeStableSnapshot } from "./stable-snapshot.ts";
import { isFolderRow, isTemporaryName, lastUndone, listedPaths, lostFiles, type TaskChanges } from "./task-changes.ts";
import { createTaskRecords } from "./task-records.ts";
import { unstageUndone } from "./unstage-undone.ts";
import { isMeant, pathIn, pathsNamedBy, withoutCopy } from "./write-targets.ts";

/** How long, in ms, finished tool calls are remembered. They are needed only until the next scan of the folder. */
const WRITINGS_KEPT_MS = 10 * 60_000;
/**
 * Scan interval in ms while a command is running. It is at least `LOOK_SHARE` times the duration of a scan, so large folders are scanned
 * less often.
 */
const LOOK_AGAIN_MS = 1_000;
const LOOK_SHARE = 10;
/** Scan interval in ms for background processes that still run after their turn. */
const LOOK_AFTER_MS = 10_000;
const LONGEST_WAIT_FOR_OPENING = 8_000;
/**
 * Size in bytes above which a file that the task changed isn't backed up before its next command, to save disk space. The person may have
 * saved the file in between.
 */
const LARGE_BYTES = 16 * 1024 * 1024;

/** A running tool call. Only the files in `paths` are attributed to it. Null means that it may write anything, like a command. */
export type ToolCall = {
  id: string;
  task: string;
  dir: string;
  start: number;
  paths: string[] | null;
  command: string;
  /** The command has ended, but a process that it started is still running. */
  inBackground?: boolean;
};

/**
 * Work of the person in a folder. It calls `leave` for paths that it didn't change, and `save` with the new content of a text: a running
 * command may overwrite the file before the next scan.
 */
export type PersonsWork<T> = (leave: (path: string) => void, save: (path: string, content: Buffer) => void) => Promise<T>;

export type TrackerOptions = {
  trash: Trash;
  /** Encrypts backups of secrets. */
  sealing: Sealing;
  /** Returns the title of a task. */
  titleOf: (task: string) => Promise<string | null>;
  /** Limits of a folder scan. */
  limits?: Partial<Limits>;
};

/**
 * Stores every file that a task changed, as it was before and as the task left it, until the person accepts or rejects the change. Only
 * changes made while a tool call was running are attributed to its task. Operations run in one queue.
 */
export class ChangeTracker {
  /** Increases whenever a task's list of changes may be different. */
  revision = 0;
  /** Called when a task's list of changes is different. */
  onChange = () => {};
  readonly #trash;
  readonly #titleOf;
  readonly #limits;
  readonly #records;
  readonly #attribution;
  readonly #backups;
  readonly #journals;
  /** By folder key. Of the folders in which no task works, only the latest stays cached. */
  readonly #watches = new Map<string, Watch>();
  readonly #turns = new Map<string, Watch>();
  readonly #calls = new Map<string, WritePeriod>();
  #writings: WritePeriod[] = [];
  /** By folder key: time of the last scan before a task's latest work there. */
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

  /**
   * Resolves when the current state of the folder is stored, so that changes of a task can be undone. Gives up waiting after
   * `LONGEST_WAIT_FOR_OPENING`.
   */
  async ready(dir: string): Promise<void> {
    const patience = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_FOR_OPENING).unref());
    await Promise.race([this.#lookSoon(this.#watchOf(dir)), patience]);
  }

  /** Starts tracking a task's turn. Resolves when the folder's state before the turn is stored. */
  async begin(task: string, dir: unknown): Promise<void> {
    if (this.#turns.has(task) || typeof dir !== "string") return;
    const watch = this.#watchOf(dir);
    this.#turns.set(task, watch);
    watch.tasks.add(task);
    await this.#lookSoon(watch);
  }

  /**
   * Called before a tool call runs. Backs up files that the call may replace and whose text isn't in the snapshot; a command may replace
   * any file. Returns the paths that can't be restored, those that the call names first.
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
        // Files that the task itself created need no backup.
        const isMade = entry?.before === null && !entry.doubtful;
        if (isOwn && (isMade || (sizeIn(content) > LARGE_BYTES && !sameContent(entry.before, content)))) return [];
        return [{ path, file: `${watch.dir}/${path}`, content, isNamed: Boolean(replaced) || isMeant(path, command) }];
      });
      const lost = await this.#records.copiesOf(task, watch.dir).keepAll(endangered);
      // Build output isn't backed up, but folders with such names may contain the person's work.
      const passedOver = replaced ? [] : [...(watch.seen?.unknown ?? [])];
      return [...passedOver.filter((path) => mayHoldWork(path) && isNamed(path, command)), ...gone, ...lost];
    });
  }

  /** Records that a tool call has started. */
  toolBegan({ id, task, paths, ...call }: ToolCall) {
    // A background process may be detected only after the turn has ended.
    const isLeft = call.inBackground === true && !this.#turns.has(task);
    const watch = isLeft ? this.#watchOf(call.dir) : this.#turns.get(task);
    if (!watch || this.#calls.has(id)) return;
    const own = paths && new Set(paths.map(folderKey));
    const writing = this.#write({ ...call, task, paths: own, end: Number.POSITIVE_INFINITY, isLeft });
    this.#calls.set(id, writing);
    if (!own && watch.seen) programText(writing, watch.seen);
    void this.#lookSoon(watch);
  }

  /** Whether a call is still running. Ends with its task's turn, or with its background process. */
  isAtWork = (id: string) => this.#calls.has(id);

  isInTurn = (task: string) => this.#turns.has(task);

  /** Records that a call waits for the person's permission. Until then, it changes nothing. */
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

  /** Records that a tool call has ended. `created`: path of a new file. */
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
    // The event that the call continues was missed.
    if (writing.waited?.to === Number.POSITIVE_INFINITY) delete writing.waited;
    return this.#lookSoon(watch);
  }

  /**
   * Runs `work`, and attributes its changes of these paths to the person, whichever tasks are running.
   */
  async byPerson<T>(dir: string, paths: Iterable<string>, work: PersonsWork<T>): Promise<T> {
    const own = new Set([...paths].map((path) => folderKey(`${dir}/${path}`)));
    const leave = (path: string) => void own.delete(folderKey(`${dir}/${path}`));
    const save = (path: string, content: Buffer) => {
      const [watch, inside] = [this.#watches.get(folderKey(dir)), pathIn(dir, join(dir, path))];
      const isWatched = watch && (watch.tasks.size > 0 || this.#hasLeft(watch));
      if (isWatched && inside) watch.saved.set(inside, { content, leave: () => leave(path) });
    };
    const times = { start: Date.now(), end: Number.POSITIVE_INFINITY };
    const writing = this.#write({ task: null, dir, paths: own, command: "", ...times });
    try {
      return await work(leave, save);
    } finally {
      writing.end = Date.now();
      this.#changed();
      const watch = this.#watches.get(folderKey(dir));
      if (watch?.tasks.size) void this.#lookSoon(watch);
    }
  }

  /** Scans the task's folder. Resolves with whether the task's list changed. */
  async refresh(task: string): Promise<boolean> {
    const watch = this.#turns.get(task);
    return watch !== undefined && this.#lookSoon(watch);
  }

  /** Scans this folder for all tasks that work in it. For edits whose event names no task. */
  async refreshFolder(dir: string): Promise<boolean> {
    const watches = new Set([...this.#turns.values()].filter((watch) => sameFolder(watch.dir, dir)));
    return (await Promise.all([...watches].map((watch) => this.#lookSoon(watch)))).includes(true);
  }

  /** Returns a time before the latest work of tasks in a folder, or 0 if no task has worked there in this run. */
  workedAfter(dir: string): Promise<number> {
    return this.#queued(async () => this.#workedAfter.get(folderKey(dir)) ?? 0);
  }

  /** Whether a task has changed files in a folder, in this run or an earlier one. */
  hasWorkedIn(task: string, dir: string): Promise<boolean> {
    return this.#queued(async () => {
      const { entries, accepted } = await this.#records.of(task, dir);
      return entries.size + accepted.length > 0;
    });
  }

  /** Ends a task's turn, after a last scan of its folder. */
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
      const changed = await this.#look(watch, { isLast: true });
      watch.tasks.delete(task);
      const changes = await this.#records.of(task, watch.dir);
      // A file that a command created and removed again is in no list of changes.
      const isGone = (path: string) => !changes.entries.has(path) && !watch.seen?.items.has(path);
      await this.#records.trashSaved(task, changes, isGone);
      await this.#tidy(task, changes);
      await this.#backups.write(task, changes);
      if (watch.tasks.size === 0) await this.#rest(watch);
      return changed;
    });
  }

  /** Resolves when all queued work is done and stored. Called before the application quits. */
  async settled(): Promise<void> {
    this.#ending = true;
    await this.#queue;
    for (const watch of this.#watches.values()) {
      clearTimeout(watch.again);
      if (watch.tasks.size === 0) await watch.journal.remove();
    }
  }

  /** Returns the changes of a task in a folder that are still to be reviewed. */
  async list(task: string, dir: string): Promise<TaskChangesList> {
    const copies = this.#records.copiesOf(task, dir);
    const listed = await this.#queued(async () => {
      const changes = await this.#presentChangesOf(task, dir);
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
    const rows = listedPaths(entries).filter((path) => !lost.has(path));
    // Outside the queue: comparing texts takes time, and the next task's start shouldn't wait for it.
    const asked = rows.map((path) => {
      const change = entries.get(path)!;
      // For a moved file, show only what changed in its content.
      const origin = change.from === undefined ? undefined : entries.get(change.from);
      const isThere = sameContent(now.get(path)?.content ?? null, change.after);
      return {
        change,
        before: isFolderMark(change.after) ? change.after : (origin ?? change).before,
        textOf: (content: Mark) =>
          copies.textOf(content, isThere && sameContent(content, change.after) ? join(dir, path) : undefined),
      };
    });
    const described = await describeChanges(asked);
    const names = await this.#namesOf(entries);
    const changes = rows.map((path, at): FileChange => {
      const { before, after, from, shared, by, kept, whileRunning, brought } = entries.get(path)!;
      const isOnlyRenamed = from !== undefined && sameContent(entries.get(from)?.before ?? null, after);
      const edited = !isFolderMark(after) && !isOnlyRenamed && !hasContent(now.get(path)?.content ?? null, after, before);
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

  /** Accepts changes (`paths` null: all). The original contents stay stored until the task is deleted. */
  accept(task: string, dir: string, paths: string[] | null): Promise<{ ok: true }> {
    return this.#decide(task, dir, async (changes) => {
      await removeGitChanges(changes);
      await reactivateUndone(changes, this.#records.copiesOf(task, changes.dir), this.#backups.undoneIn);
      accept(changes, paths);
    });
  }

  /** Reverts the last acceptance: its changes are to be reviewed again. */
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
   * Undoes changes (`paths` null: all that are certainly the task's). Replaced files go to the trash. Files that were saved since are
   * preserved, unless `evenSaved` is set.
   */
  reject(task: string, dir: string, paths: string[] | null, evenSaved = false): Promise<RejectedChange[]> {
    return this.#restoreChanges(task, dir, "entries", paths, evenSaved);
  }

  /** Redoes undone changes (`paths` null: all of the last undo). */
  restore(task: string, dir: string, paths: string[] | null = null): Promise<RejectedChange[]> {
    return this.#restoreChanges(task, dir, "undone", paths);
  }

  /** Called when the person has said where a task's folder was moved. The task's changes move with it, unless `from` still exists. */
  moveTask(task: string, from: string, to: string): Promise<void> {
    return this.#queued(async () => {
      const [changes, there] = [await this.#records.of(task, from), await this.#records.of(task, to)];
      if (changes === there || existsSync(from) || there.entries.size + there.undone.size > 0) return;
      await this.#records.move(task, changes, to);
      this.#changed();
    });
  }

  /** Called when a task was deleted. Deletes its records; its work stays in the folder. */
  async forget(task: string): Promise<void> {
    await this.finish(task);
    for (const [id, { task: owner }] of this.#calls) if (owner === task) await this.toolEnded(id, 0);
    await this.#queued(async () => {
      await this.#records.forget(task);
      await this.#journals.forgetTask(task);
    }).catch((error) => console.warn("[velmo] could not delete the changes of a deleted task:", (error as Error).message));
  }

  async #restoreChanges(
    task: string,
    dir: string,
    from: "entries" | "undone",
    paths: string[] | null,
    evenSaved = false,
  ): Promise<RejectedChange[]> {
    const { results, left } = await this.#queued(async () => {
      // What changed since the last scan is undone, too.
      const changes = await this.#presentChangesOf(task, dir, { scan: true });
      const resting = await reactivateUndone(changes, this.#records.copiesOf(task, changes.dir), this.#backups.undoneIn);
      const watch = this.#watchOf(dir);
      const options = {
        trash: this.#trash,
        copies: this.#records.copiesOf(task, dir),
        isEnding: () => this.#ending,
        inFolder: () => this.#records.changesIn(dir),
        // Rename the folder in the snapshot, too, so that the next scan finds no difference.
        onMove: (step: FolderRename) => {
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
          if (evenSaved && paths) await attributeLaterEdits(changes, paths);
          const results = await restoreChanges(changes, from, asked, options);
          for (const { path, conflict, shared } of results) if (conflict || shared) leave(path);
          return results;
        }),
      );
      // The changes that were undone just now. They are stored in reverse.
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
      // After a full redo, preserved files are reviewed like all others.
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

  /** Returns names of the other tasks that wrote some of these files later, worded as the start of a sentence. */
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

  #write(writing: WritePeriod): WritePeriod {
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
    return { dir, tasks: new Set(), named: new Set(), saved: new Map(), changedDuring: new Map(), journal, ...nothing };
  }

  /** Caches the snapshot of this folder, so that its next turn starts faster, and drops those of other inactive folders to save memory. */
  async #rest(resting: Watch) {
    if (!this.#hasLeft(resting)) clearTimeout(resting.again);
    for (const [key, watch] of this.#watches) {
      if (watch === resting || watch.tasks.size > 0 || watch.waiting || this.#hasLeft(watch)) continue;
      this.#watches.delete(key);
      await watch.journal.remove();
    }
    resting.journal.note([], []);
  }

  /** Scans the folder if `scan` is set, or if files or folders may have been renamed since the last scan. */
  async #scanIfNeeded(changes: TaskChanges, scan: boolean) {
    const watch = this.#watchOf(changes.dir);
    const isAtRest = watch.seen && watch.tasks.size === 0;
    const left = [...changes.entries, ...changes.undone].filter(([path, { after }]) => after !== null && !isTemporaryName(path));
    const paths = left.map(([path]) => path);
    if (!scan && !isAtRest && (await areAllThere(changes.dir, paths))) return;
    const before = this.#records.inFolder(watch.dir).map((record) => ({ ...record, ...record.changes }));
    await this.#look(watch, { isLast: scan });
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

  /**
   * Scans the folder and attributes what has changed. `isLast`: this is the last scan before the end of a turn or an undo, so an empty file
   * counts as empty, even if a command is running that may be about to rewrite it.
   */
  async #look(watch: Watch, { isLast = false } = {}): Promise<boolean> {
    clearTimeout(watch.again);
    const { dir, seen } = watch;
    const began = Date.now();
    await this.#addSaved(watch);
    const options = { first: watch.named, limits: this.#limits, isAtWork: !isLast && this.#hasCommands(watch) };
    // While a command is running, keep the Git state from before it. Files that Git brings until the command ends are then recognised,
    // whenever scans happen.
    const stands = seen && (await readGitStates(dir, seen.items.keys()));
    const { now, unsettled } = await takeStableSnapshot(dir, seen, options);
    const isInCommand = this.#hasCommands(watch, { inFront: true });
    // Git replaces files one by one and writes its log last. A scan in between would attribute others' work to the task, or lose the
    // task's own.
    if (seen && isInCommand && (await isReplacingFiles(dir))) {
      this.#lookAgain(watch, unsettled, Date.now() - began);
      return false;
    }
    const isMidway = unsettled || isInCommand;
    const git = seen && isMidway ? seen.git : (stands ?? (await readGitStates(dir, now.items.keys())));
    await this.#attribution.note(watch, { ...now, git });
    await this.#attribution.noteBranch(watch, this.#writings, seen?.at ?? began);
    const changed = await this.#attribution.settle(watch, this.#writings, began);
    if (changed && watch.tasks.size > 0) this.#workedAfter.set(folderKey(dir), seen?.at ?? began);
    // Must be last. After a crash before this line, the next start finds the same changes again; if the journal were written earlier, they
    // would be lost.
    await watch.journal.follow(watch.seen!, [...watch.tasks], this.#writings);
    this.#lookAgain(watch, unsettled, Date.now() - began);
    return changed;
  }

  /** Adds the texts that the person has saved since the last scan to its snapshot. What changes them from now on isn't the person's save. */
  async #addSaved({ dir, seen, saved, named }: Watch) {
    const texts = [...saved];
    saved.clear();
    for (const [path, { content, leave }] of texts) {
      if (!seen || !(await addSavedText(seen, dir, path, content))) continue;
      named.add(path);
      leave();
    }
  }

  #hasCommands = ({ tasks }: Watch, { inFront = false } = {}) =>
    [...this.#calls.values()].some(
      ({ task, paths, isLeft, inBackground }) => paths === null && !isLeft && !(inFront && inBackground) && tasks.has(task!),
    );

  /** Whether a background process of an ended turn is still running in this folder. */
  #hasLeft = (watch: Watch) => [...this.#calls.values()].some(({ isLeft, dir }) => isLeft && sameFolder(dir, watch.dir));

  /**
   * Schedules the next scan. Changes of a running command are stored early, so that a crash loses little, and changes without author may
   * still be claimed.
   */
  #lookAgain(watch: Watch, unsettled: boolean, took: number) {
    const isSoon = this.#hasCommands(watch) || unsettled || watch.open.length > 0;
    if (this.#ending || !(isSoon || this.#hasLeft(watch))) return;
    const wait = Math.max(isSoon ? LOOK_AGAIN_MS : LOOK_AFTER_MS, took * LOOK_SHARE);
    watch.again = setTimeout(() => void this.#lookSoon(watch), wait).unref();
  }

  /** Returns the task's changes, updated with what has happened in the folder since the last scan. */
  async #presentChangesOf(task: string, dir: string, { scan = false } = {}): Promise<TaskChanges> {
    await this.#recover(dir);
    const changes = await this.#records.of(task, dir);
    await this.#scanIfNeeded(changes, scan);
    await removeGitChanges(changes);
    return changes;
  }

  /** Skipped while the task works: a running tool call may still need its backups. */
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
   * Crash recovery: reads the journals of the last run, and finds what its tool calls changed until the crash. If a folder is missing, this
   * happens once the folder is back.
   */
  async #recover(asked?: string): Promise<void> {
    try {
      for (const { file, dir, seen, tasks, writings } of await this.#journals.left(asked)) {
        const watch = { ...this.#newWatch(dir), seen, tasks: new Set(tasks) };
        this.#writings.push(...writings);
        await this.#look(watch);
        await this.#attribution.settle(watch, this.#writings, Number.POSITIVE_INFINITY);
        clearTimeout(watch.again);
        // The recovered tool calls aren't running any more.
        this.#writings = this.#writings.filter((writing) => !writings.includes(writing));
        for (const task of tasks) await this.#backups.write(task, await this.#records.of(task, dir));
        await watch.journal.remove();
        // If the folder disappeared again, keep the journal for the next start.
        if (watch.seen !== seen) await this.#journals.forget(file);
      }
    } catch (error) {
      console.warn("[velmo] could not recover changes of the last run:", (error as Error).message);
    }
  }
}
