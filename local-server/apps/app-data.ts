import { randomUUID } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { createKeyedQueue } from "../../app/common/keyed-queue.ts";
import type { DataIdentity } from "../../server-api/index.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import { addedSince, copyStored, fitsBeside } from "./copy-databases.ts";

/** One version of an app: as a chat would change it, or the accepted one if `chatId` is null. */
export type Branch = { workspaceId: string; brimloId: number; chatId: number | null };
type App = Pick<Branch, "workspaceId" | "brimloId">;

const SUBFOLDER = "app";
/**
 * The ids of the last entry by anybody and by a person, and the state (`stateOf`) of the data when they were stored. A copy keeps the ids.
 * This file and the ones below are next to the folder with the app's databases.
 */
const ENTRIES = "entries.json";
type EntryId = "last" | "persons";
type Entries = Record<EntryId | "state", string>;
/** For a chat's data: the same of the accepted data that it was copied from. */
const COPIED = "copied.json";
/** Migration: older versions stored here in which state nobody, or no person, had entered anything. */
const OLD_MARKS: Record<EntryId, string> = { last: "nobodys", persons: "no-persons" };
/**
 * The id of the last entry in the data that this data is compared with: for a chat's data the accepted data, for a backup the data that
 * replaced it. Without this file, it is the id of the last entry here.
 */
const OTHER = "other";
/** In a backup: a copy of the data that replaced it. */
const THEN = "then";
/** The data's id. */
const IDENTITY = "identity.json";
/** The digest of the code that last used the data. Other code may misread or delete it. */
const PROGRAM = "program";
/** In a backup: its time and author. */
const ABOUT = "about.json";
type About = { time: number; by: string };
/** Marks a backup that was deleted because it held nothing entered by people that the accepted data lacked. */
const CLEARED = "cleared";
/** Marks a backup that held something that the accepted data lacked when they were compared. It is never deleted automatically. */
const ONLY = "only";
/** In a backup made before a possible change: the name of the data that it was copied from. */
const SOURCE = "source";
/** Marks a backup made before a person's change if the next backup contains all of its texts, and as many rows. */
const WORDS_STAYED = "words-stayed";
/** In a backup made before an agent's answer: the chat that must still report what the answer changed. */
const UNTOLD = "untold.json";
type Untold = { chat: number; own: number | null };
/** In the app's folder: pending renames of data folders. They apply once the code has this version. */
const MOVES = "moves.json";
type Moves = { version: number; moves: [from: string, to: string][] } & About;

const TRIAL = "trial-";
const GONE = "gone-";
/** Prefix of backups. Followed by a code version, or by a negative time in ms for a backup made before a person's change. */
const KEPT = "kept-";
const NEXT = "next-";
const LOOK = "look";
const STEP = "step-";
/**
 * Number of backups above which old ones are deleted if the accepted data contains everything in them. Large backups are deleted earlier.
 */
const MAX_KEPT = 12;
/** The same limit for backups whose texts are all in the next one: some apps store something on every visit. */
const MAX_WORDS_STAYED = 4;
const MAX_KEPT_BYTES = 300 * 1024 * 1024;

/** Who causes an app to store data: a person, an agent, or the app itself, for example when it starts. */
export type Doer = "person" | "agent" | "app";
/** `entries` is missing for a person's call, because what changes during it counts as an entry without being stored. */
type RunningCall = { own: string; doer: Doer; isBesidePerson: boolean; entries?: Entries | undefined };

function namesIn(path: string): string[] {
  try {
    return readdirSync(path).sort();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
const readJson = <Kept>(path: string): Partial<Kept> => (existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : {});

/** Returns the data's id, which moves with it. Creates one if it has none. */
function identify(path: string, copyOf?: string): DataIdentity {
  const file = join(path, IDENTITY);
  if (existsSync(file)) return JSON.parse(readFileSync(file, "utf8"));
  const identity = { id: randomUUID(), ...(copyOf && { copyOf }) };
  mkdirSync(path, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(identity));
  return identity;
}

/** Names, sizes and times of the files. Changes whenever data is stored, without reading the content. */
function stateOf(path: string): string {
  const folder = join(path, SUBFOLDER);
  const files = namesIn(folder).flatMap((name) => {
    // Reading a database creates or changes this index of its write-ahead log.
    if (name.endsWith("-shm")) return [];
    const { size, mtimeNs, ino } = statSync(`${folder}/${name}`, { bigint: true, throwIfNoEntry: false }) ?? {};
    return size ? [`${name} ${ino} ${size} ${mtimeNs}`] : [];
  });
  return files.join();
}
/** Older versions stored only the state. It is also the id of the entry that led to this state. */
function readEntries(file: string): Entries {
  const { state = "", last = state, persons = state } = readJson<Entries>(file);
  return { state, last, persons };
}
/** The ids of the last entries. If the data has another state than stored, a person may have entered something since. */
function entriesIn(path: string, state = stateOf(path)): Entries {
  const known = readEntries(join(path, ENTRIES));
  return known.state === state ? known : { state, last: state, persons: state };
}
/**
 * Replaces the file atomically: an incomplete one would keep the app from starting. Unlike `writeFileAtomic`, it doesn't wait for the disk
 * (fsync), because it runs after each call that changes an app's data.
 */
function writeWhole(file: string, text: string) {
  writeFileSync(`${file}.new`, text);
  renameSync(`${file}.new`, file);
}
const setEntries = (path: string, entries: Entries) => writeWhole(join(path, ENTRIES), JSON.stringify(entries));
function setCopied(path: string, entries: Entries) {
  writeWhole(join(path, COPIED), JSON.stringify(entries));
  writeFileSync(join(path, OTHER), entries.last);
}
const sizeOf = (path: string): number =>
  [SUBFOLDER, THEN]
    .flatMap((folder) => namesIn(join(path, folder)).map((name) => join(path, folder, name)))
    .reduce((bytes, file) => bytes + (statSync(file, { throwIfNoEntry: false })?.size ?? 0), 0);

/** The id of the last entry when the data was created or copied. */
function firstEntry(path: string, by: EntryId): string {
  const old = join(path, OLD_MARKS[by]);
  return existsSync(old) ? readFileSync(old, "utf8") : readEntries(join(path, COPIED))[by];
}
/** Whether anything was entered in the data since then: by anybody, or by a person. */
const isEntered = (path: string, by: EntryId, state?: string) => entriesIn(path, state)[by] !== firstEntry(path, by);

export type AppData = ReturnType<typeof createAppData>;

/**
 * The stored data of apps: a folder for the accepted app, one for each chat that changes it, and backups. Data is only copied completely,
 * never in part. `reserve` throws if there is no storage left for a copy.
 */
export function createAppData(folder: string, reserve: ReserveStorage) {
  const rootOf = ({ workspaceId, brimloId }: App) => join(folder, workspaceId, String(brimloId));
  const nameOf = ({ chatId }: Pick<Branch, "chatId">) => (chatId === null ? "accepted" : `chat-${chatId}`);
  const folderOf = (branch: Branch) => join(rootOf(branch), nameOf(branch));
  const acceptedOf = (app: App) => folderOf({ ...app, chatId: null });
  /** Running calls that may store data, and whether a person used the same data at the same time. */
  const runningCalls = new Set<RunningCall>();
  const callsBeside = (own: string) => [...runningCalls].filter((other) => other.own === own);
  /** Stores the ids of the last entries after a call. `state` is the data's state before it, and `by` who caused the changes. */
  function noteEntry({ own, doer, isBesidePerson, entries }: RunningCall, state: string, by: Doer) {
    if (!entries || !existsSync(own)) return;
    const now = stateOf(own);
    const beside = callsBeside(own).filter((other) => other.entries);
    // Changes during a person's call may be theirs. Without a stored id, they count as an entry of a person.
    if (isBesidePerson && now !== state) for (const other of beside) other.isBesidePerson = true;
    // An agent's call that is still running stores the ids when it ends.
    if (isBesidePerson || (doer === "app" && beside.some((other) => other.doer === "agent"))) return;
    // Late changes of an earlier call belong to its entry, if there is one.
    const isNew = (id: EntryId) => now !== state && (doer === "agent" || entries[id] === firstEntry(own, id));
    if (by !== "app" && isNew("last")) entries.last = now;
    if (by === "person" && isNew("persons")) entries.persons = now;
    if (now !== entries.state) setEntries(own, Object.assign(entries, { state: now }));
  }

  /** Queues work by folder: an app fails to start while its databases are being read. Reading is safe once it is running. */
  const queueByFolder = createKeyedQueue();
  const copyFrom = (path: string, to: string) => queueByFolder(path, () => copyStored(join(path, SUBFOLDER), to));
  /** Creates a chat's data as a new copy of the accepted data. */
  async function copyAccepted(branch: Branch, own: string) {
    const accepted = acceptedOf(branch);
    const entries = entriesIn(accepted);
    const copy = `${own}.new`;
    await copyFrom(accepted, join(copy, SUBFOLDER));
    setCopied(copy, entries);
    setEntries(copy, { ...entries, state: stateOf(copy) });
    // Keep the id of the previous copy, so that open pages continue with the new one, which has all of their data.
    if (existsSync(join(own, IDENTITY))) copyFileSync(join(own, IDENTITY), join(copy, IDENTITY));
    else identify(copy, identify(accepted).id);
    rmSync(own, { recursive: true, force: true });
    renameSync(copy, own);
  }
  /** Copies in progress, by target folder. */
  const copying = new Map<string, Promise<void>>();

  function finishMoves(app: App) {
    const root = rootOf(app);
    const { moves = [], time, by } = readJson<Moves>(join(root, MOVES));
    // Idempotent, because the server may have stopped at any point between the renames.
    for (const [from, to] of moves) {
      if (existsSync(join(root, from)) && !existsSync(join(root, to))) renameSync(join(root, from), join(root, to));
      if (to.startsWith(KEPT) && existsSync(join(root, to))) {
        writeFileSync(join(root, to, ABOUT), JSON.stringify({ time, by }));
        for (const old of [ONLY, SOURCE, UNTOLD]) rmSync(join(root, to, old), { force: true });
      }
    }
    rmSync(join(root, MOVES), { force: true });
    for (const name of namesIn(root)) if (name.startsWith(GONE)) rmSync(join(root, name), { recursive: true, force: true });
  }
  const has = (app: App, name: string) => {
    const place = join(rootOf(app), name);
    return existsSync(place) && !existsSync(join(place, CLEARED));
  };
  /** The versions of all backups, newest first. */
  const backupVersions = (app: App): number[] =>
    namesIn(rootOf(app))
      .flatMap((name) => (name.startsWith(KEPT) && has(app, name) ? [Number(name.slice(KEPT.length))] : []))
      .sort((one, other) => other - one);
  /** The backups made before people's changes, newest first. */
  const changeBackups = (app: App) =>
    backupVersions(app)
      .filter((version) => version < 0)
      .map((version) => ({ place: join(rootOf(app), `${KEPT}${version}`), age: Date.now() + version }))
      .sort((one, other) => one.age - other.age);
  /**
   * Deletes such backups above the limits, either those marked with `WORDS_STAYED` or the others. The older the backups, the larger the
   * gaps between the remaining ones.
   */
  function pruneBackups(app: App, wordsStayed: boolean) {
    const most = wordsStayed ? MAX_WORDS_STAYED : MAX_KEPT;
    const left = changeBackups(app)
      .filter(({ place }) => existsSync(join(place, WORDS_STAYED)) === wordsStayed)
      .map((copy) => ({ ...copy, bytes: sizeOf(copy.place) }));
    const isTooMuch = () => left.length > most || left.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_KEPT_BYTES;
    while (left.length > 1 && isTooMuch()) {
      // Always keep the newest, and the oldest as long as there is another one between them.
      const gaps = left.slice(1, -1).map(({ age }, index) => (left[index + 2]!.age - left[index]!.age) / (age + 1));
      const [gone] = left.splice(gaps.length ? gaps.indexOf(Math.min(...gaps)) + 1 : 1, 1);
      rmSync(gone!.place, { recursive: true, force: true });
    }
  }
  /** The backups that contain more than the app's initial data. */
  const enteredOf = (app: App): number[] =>
    backupVersions(app).filter((version) => {
      const place = join(rootOf(app), `${KEPT}${version}`);
      return isEntered(place, "last") || existsSync(join(place, COPIED));
    });
  /** What a backup contains and the data that it was copied from lacks. If that data is gone, compares with this version's data. */
  const missingIn = (branch: Branch, name: string) => {
    const place = join(rootOf(branch), name);
    const source = existsSync(join(place, SOURCE)) ? readFileSync(join(place, SOURCE), "utf8") : "";
    const beside = source && has(branch, source) ? join(rootOf(branch), source) : folderOf(branch);
    return queueByFolder(beside, () => addedSince(join(place, SUBFOLDER), join(beside, SUBFOLDER)));
  };

  return {
    /** The folder name of a version's data, for `move`. */
    nameOf,
    /** A string that changes whenever the app stores data. */
    stateOf: (branch: Branch) => stateOf(folderOf(branch)),
    keptAs: (version: number) => `${KEPT}${version}`,
    gone: () => GONE + randomUUID(),
    /** A name for a copy that is about to replace other data. */
    next: () => NEXT + randomUUID(),
    has,
    /**
     * Whether code that knows the data in one folder can work with the data in the other: it has all tables and columns. True for cleared
     * backups.
     */
    async fits(app: App, name: string, other: string): Promise<boolean> {
      const [place, beside] = [name, other].map((each) => join(rootOf(app), each, SUBFOLDER)) as [string, string];
      if (existsSync(join(rootOf(app), name, CLEARED))) return true;
      return existsSync(place) && (await queueByFolder(dirname(beside), () => fitsBeside(place, beside)));
    },
    /** Whether there may be backups to list. Doesn't read the databases, because that would delay opening the app. */
    maySetAside: (app: App): boolean => enteredOf(app).length > 0,
    /** The backups with data that this version of the app lacks, newest first. */
    async setAside(app: Branch): Promise<({ version: number; texts: string[] } & About)[]> {
      const found = [];
      for (const version of enteredOf(app)) {
        const name = `${KEPT}${version}`;
        const { isMore, texts } = await missingIn(app, name);
        const { time = 0, by = "" } = readJson<About>(join(rootOf(app), name, ABOUT));
        if (isMore) found.push({ version, texts, time, by });
      }
      return found.sort((one, other) => other.time - one.time);
    },
    /** Deletes old backups that contain nothing entered by a person, or nothing that the accepted data lacks. */
    async clearOld(app: App) {
      let bytes = 0;
      const versions = backupVersions(app).filter((version) => version > 0);
      for (const [index, version] of versions.entries()) {
        const name = `${KEPT}${version}`;
        const place = join(rootOf(app), name);
        bytes += sizeOf(place);
        // The newest backup is kept whatever its size.
        if ((index < MAX_KEPT && (!index || bytes < MAX_KEPT_BYTES)) || existsSync(join(place, ONLY))) continue;
        const isOnly = isEntered(place, "persons") && (await missingIn({ ...app, chatId: null }, name)).isMore;
        // The backup may have been restored during the comparison.
        if (!existsSync(place)) continue;
        writeFileSync(join(place, isOnly ? ONLY : CLEARED), "");
        if (!isOnly) for (const folder of [SUBFOLDER, THEN]) rmSync(join(place, folder), { recursive: true, force: true });
      }
    },
    /** Whether the accepted data contains more than the app's initial data. `state` is its current state. */
    holdsAnything: (app: App, state: string): boolean => isEntered(acceptedOf(app), "last", state),
    /** Copies the accepted data. Returns the copy's name. */
    async copyAside(app: App): Promise<string> {
      const name = this.next();
      await this.copy(app, nameOf({ chatId: null }), name);
      return name;
    },
    /** Turns such a copy into a backup that the app lists, because this person changed the data. */
    keepVisit(app: App, name: string, by: string) {
      const place = join(rootOf(app), name);
      // Another person's change may have listed the copy already, or the app was deleted.
      if (!existsSync(place)) return;
      let time = Date.now();
      while (existsSync(join(rootOf(app), `${KEPT}${-time}`))) time++;
      writeFileSync(join(place, ABOUT), JSON.stringify({ time, by } satisfies About));
      renameSync(place, join(rootOf(app), `${KEPT}${-time}`));
      pruneBackups(app, false);
    },
    /**
     * Compares the two newest such backups. Marks the older one with `WORDS_STAYED` if no text or row was removed, so that it is deleted
     * earlier.
     */
    async compareVisits(app: App) {
      const [next, last] = changeBackups(app);
      if (!next || !last) return;
      const { texts, isLarger } = await addedSince(join(last.place, SUBFOLDER), join(next.place, SUBFOLDER));
      if (texts.length || isLarger || !existsSync(last.place)) return;
      writeFileSync(join(last.place, WORDS_STAYED), "");
      pruneBackups(app, true);
    },
    /** The digest of the code that last used this data. Null if none did. */
    programOf(app: App, name: string): string | null {
      const file = join(rootOf(app), name, PROGRAM);
      return existsSync(file) ? readFileSync(file, "utf8") : null;
    },
    /** Starts an app's process on the data of this version. */
    async startOn<Started>(branch: Branch, program: string, start: () => Promise<Started>): Promise<Started> {
      return queueByFolder(folderOf(branch), () => {
        // Store the digest before the start: code that fails may have changed the data too.
        mkdirSync(folderOf(branch), { recursive: true, mode: 0o700 });
        writeFileSync(join(folderOf(branch), PROGRAM), program);
        return start();
      });
    },

    /** Returns the folder of the version's data. A chat's version starts with a copy of the accepted data. */
    async begin(branch: Branch): Promise<string> {
      const own = folderOf(branch);
      if (branch.chatId === null || existsSync(own) || !existsSync(acceptedOf(branch))) return own;
      if (!copying.has(own)) reserve(branch.workspaceId, sizeOf(acceptedOf(branch)));
      const begun = () => copyAccepted(branch, own);
      // Retry once: the accepted data may have been replaced during the copy.
      const copy =
        copying.get(own) ??
        begun()
          .catch(begun)
          .finally(() => copying.delete(own));
      copying.set(own, copy);
      await copy;
      return own;
    },
    async identity(branch: Branch): Promise<DataIdentity> {
      return identify(await this.begin(branch));
    },
    /** Whether the chat's data and the accepted data were changed since the copy was made. */
    changedSides(branch: Branch): { own: boolean; accepted: boolean } {
      const [own, accepted] = [entriesIn(folderOf(branch)).last, entriesIn(acceptedOf(branch)).last];
      const copied = readEntries(join(folderOf(branch), COPIED)).last;
      return { own: own !== firstEntry(folderOf(branch), "last") && own !== accepted, accepted: accepted !== copied };
    },
    /** Whether the accepted data has entries that the chat's copy lacks. */
    lacksNewEntries(branch: Branch): boolean {
      if (branch.chatId === null || !existsSync(folderOf(branch)) || !existsSync(acceptedOf(branch))) return false;
      return this.changedSides(branch).accepted;
    },
    /** Whether the chat's data is an outdated copy: the accepted data has changed since, and nothing was entered in the copy. */
    isBehind(branch: Branch): boolean {
      return this.lacksNewEntries(branch) && !this.changedSides(branch).own;
    },
    /** Copies the accepted data again if the chat's copy is outdated. The chat's app must not be running. */
    async renew(branch: Branch) {
      if (this.isBehind(branch)) await copyAccepted(branch, folderOf(branch));
    },
    /**
     * Runs work that may store data, and updates the ids of the last entries. `by` is called afterwards and returns who it was.
     * `isGiven` is false for a person's call without arguments, such as polling: it doesn't count as an entry.
     */
    async storing<Result>(
      branch: Branch,
      work: () => Promise<Result>,
      { doer, by = () => doer, isGiven = true }: { doer: Doer; by?: () => Doer; isGiven?: boolean },
    ): Promise<Result> {
      const own = folderOf(branch);
      const isPersons = doer === "person";
      if (isPersons && !isGiven) return work();
      const beside = callsBeside(own);
      const state = isPersons ? "" : stateOf(own);
      // Parallel calls share the ids, because each sees the partial changes of the others.
      const shared = beside.find((other) => other.entries && !other.isBesidePerson)?.entries;
      const entries = isPersons ? undefined : (shared ?? entriesIn(own, state));
      const doing = { own, doer, isBesidePerson: beside.some((other) => other.doer === "person"), entries };
      if (isPersons) for (const other of beside) other.isBesidePerson = true;
      runningCalls.add(doing);
      try {
        return await work();
      } finally {
        runningCalls.delete(doing);
        noteEntry(doing, state, by());
      }
    },
    /** Whether data entered by people would be lost if the chat's data, or with `inAll` all data of the app, were deleted. */
    holdsEntries(branch: Branch, inAll = false): boolean {
      const others = inAll ? ["accepted", ...backupVersions(branch).map((version) => `${KEPT}${version}`)] : [];
      return [nameOf(branch), ...others].some((name) => isEntered(join(rootOf(branch), name), "persons"));
    },

    /** Whether the same was entered in both. */
    isSame: (app: App, name: string, other: string): boolean =>
      entriesIn(join(rootOf(app), name)).last === entriesIn(join(rootOf(app), other)).last,
    /** Copies data, even while its app is running. */
    async copy(app: App, source: string, name: string) {
      const [from, to] = [join(rootOf(app), source), join(rootOf(app), name)];
      const entries = entriesIn(from);
      await copyFrom(from, join(to, SUBFOLDER));
      setEntries(to, { ...entries, state: stateOf(to) });
      for (const file of [COPIED, PROGRAM, ...Object.values(OLD_MARKS)])
        if (existsSync(join(from, file))) copyFileSync(join(from, file), join(to, file));
    },
    /** Whether the other data was changed since `rememberOther`, or since it was copied here. For a chat's steps: by people. */
    isOtherUsed(app: App, name: string, other: string): boolean {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      const by = name.startsWith(STEP) ? "persons" : "last";
      const known = existsSync(join(place, OTHER)) ? readFileSync(join(place, OTHER), "utf8") : entriesIn(place)[by];
      return entriesIn(beside)[by] !== known;
    },
    /** Stores a copy of the other data for later comparison, unless `isRight` returns false after copying. */
    async rememberOther(app: App, name: string, other: string, isRight = () => true) {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      const { last } = entriesIn(beside);
      const copy = join(rootOf(app), LOOK + randomUUID());
      await copyFrom(beside, copy);
      // The folder may have been moved during the copy.
      const isKept = isRight() && existsSync(place);
      rmSync(isKept ? join(place, THEN) : copy, { recursive: true, force: true });
      if (!isKept) return;
      renameSync(copy, join(place, THEN));
      writeFileSync(join(place, OTHER), last);
    },
    /** The texts added to the other data since then. */
    async addedToOther(app: App, name: string, other: string): Promise<string[]> {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      const then = join(place, existsSync(join(place, THEN)) ? THEN : SUBFOLDER);
      return (await queueByFolder(beside, () => addedSince(join(beside, SUBFOLDER), then))).texts;
    },
    /** Runs work that can query whether a person has used this version's data since the work began. */
    async besidePeople<Result>(branch: Branch, work: (isBesidePerson: () => boolean) => Promise<Result>): Promise<Result> {
      const own = folderOf(branch);
      const isBesidePerson = callsBeside(own).some((other) => other.doer === "person");
      const doing = { own, doer: "agent" as const, isBesidePerson };
      runningCalls.add(doing);
      try {
        return await work(() => doing.isBesidePerson);
      } finally {
        runningCalls.delete(doing);
      }
    },
    /** Copies the chat's data before an answer first changes this version of the app. The copy belongs to that position in the chat. */
    async keepStep(branch: Branch & { chatId: number }, sequence: number) {
      const name = `${STEP}${branch.chatId}-${sequence}`;
      reserve(branch.workspaceId, sizeOf(folderOf(branch)));
      await this.copy(branch, nameOf(branch), name);
    },
    /** These copies with their positions in the chat, earliest first. */
    steps(branch: Branch & { chatId: number }): { name: string; sequence: number }[] {
      const prefix = `${STEP}${branch.chatId}-`;
      const names = namesIn(rootOf(branch)).filter((name) => name.startsWith(prefix));
      const steps = names.map((name) => ({ name, sequence: Number(name.slice(prefix.length)) }));
      return steps.sort((one, other) => one.sequence - other.sequence);
    },
    /** Prepares this data to become a chat's data, as if it had been copied from the given accepted data. */
    standsOn: (app: App, name: string, accepted: string) =>
      setCopied(join(rootOf(app), name), entriesIn(join(rootOf(app), accepted))),
    /**
     * Gives the accepted data the id of the chat's data, so that open pages of the chat's version continue with it. Only if it contains all
     * of that data.
     */
    passIdentity(branch: Branch) {
      const own = join(folderOf(branch), IDENTITY);
      if (existsSync(own)) copyFileSync(own, join(acceptedOf(branch), IDENTITY));
    },
    remove: (app: App, name: string) => rmSync(join(rootOf(app), name), { recursive: true, force: true }),

    /**
     * Stores which data folders to rename once the code has this version. Call it while the version is being written, then `finishMoves`,
     * or `forgetMoves` if writing failed. This keeps code and data consistent after a crash. The target of each rename must be free when
     * its turn comes.
     */
    move(app: App, version: number, by: string, moves: Moves["moves"]) {
      const file = join(rootOf(app), MOVES);
      mkdirSync(rootOf(app), { recursive: true, mode: 0o700 });
      // After a crash, the renames may run twice. Leave out those whose source is missing now: a later rename could fill it.
      const there = moves.filter(([from]) => existsSync(join(rootOf(app), from)));
      writeWhole(file, JSON.stringify({ version, moves: there, by, time: Date.now() } satisfies Moves));
    },
    finishMoves,
    forgetMoves: (app: App) => rmSync(join(rootOf(app), MOVES), { force: true }),

    /** Creates a copy for a trial run of the app. The caller must delete it. */
    async copyForTrial(branch: Branch): Promise<string> {
      const copy = join(rootOf(branch), TRIAL + randomUUID());
      const source = await this.begin(branch);
      reserve(branch.workspaceId, sizeOf(source), { mayExceed: true });
      await copyFrom(source, join(copy, SUBFOLDER));
      return copy;
    },
    /** Records that the backup was copied from this version's data, which may still contain all of it. */
    isFrom: (branch: Branch, version: number) => writeFileSync(join(rootOf(branch), `${KEPT}${version}`, SOURCE), nameOf(branch)),
    /**
     * Records that the chat must report the agent's changes since this backup. If the server stops before, `untold` returns it at the next
     * start.
     */
    willTell: (branch: Branch, version: number, chat: number) =>
      writeFileSync(
        join(rootOf(branch), `${KEPT}${version}`, UNTOLD),
        JSON.stringify({ chat, own: branch.chatId } satisfies Untold),
      ),
    wasTold: (app: App, version: number) => rmSync(join(rootOf(app), `${KEPT}${version}`, UNTOLD), { force: true }),
    untold(): { branch: Branch; chat: number; version: number }[] {
      return namesIn(folder).flatMap((workspaceId) =>
        namesIn(join(folder, workspaceId)).flatMap((name) => {
          const app = { workspaceId, brimloId: Number(name) };
          return backupVersions(app).flatMap((version) => {
            const { chat, own = null } = readJson<Untold>(join(rootOf(app), `${KEPT}${version}`, UNTOLD));
            return chat === undefined ? [] : [{ branch: { ...app, chatId: own }, chat, version }];
          });
        }),
      );
    },
    /**
     * Cleans up after a crash: deletes trial data and incomplete copies, and completes renames whose code version was written. `versionOf`
     * returns a workspace's code version.
     */
    tidyUp(versionOf: (workspaceId: string) => number) {
      for (const workspaceId of namesIn(folder)) {
        for (const name of namesIn(join(folder, workspaceId))) {
          const app = { workspaceId, brimloId: Number(name) };
          const root = rootOf(app);
          const { version = 0 } = readJson<Moves>(join(root, MOVES));
          if (version > versionOf(workspaceId)) this.forgetMoves(app);
          finishMoves(app);
          for (const left of namesIn(root)) {
            const isOrphan = left.startsWith(KEPT) && Number(left.slice(KEPT.length)) > versionOf(workspaceId);
            if (isOrphan || left.startsWith(TRIAL) || left.startsWith(NEXT) || left.startsWith(LOOK) || left.endsWith(".new"))
              rmSync(join(root, left), { recursive: true, force: true });
          }
          // Migration: older versions renamed the accepted data before replacing it.
          if (!existsSync(acceptedOf(app)) && existsSync(`${acceptedOf(app)}.old`))
            renameSync(`${acceptedOf(app)}.old`, acceptedOf(app));
        }
      }
    },
    /** Deletes the data of a chat's version, or all data of the app, or of the workspace. */
    drop(workspaceId: string, brimloId?: number, chatId?: number) {
      const place =
        brimloId === undefined
          ? join(folder, workspaceId)
          : chatId === undefined
            ? rootOf({ workspaceId, brimloId })
            : folderOf({ workspaceId, brimloId, chatId });
      rmSync(place, { recursive: true, force: true });
    },
  };
}
