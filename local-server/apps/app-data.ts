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
import { basename, dirname, join } from "node:path";
import type { DataIdentity } from "../../server-api/index.ts";
import { addedSince, copyStored, fitsBeside, lookAtStored } from "./copy-databases.ts";

/** One app as a chat would change it, or, without a chat, as it was accepted. */
export type Branch = { workspaceId: string; brimloId: number; chatId: number | null };
type App = Pick<Branch, "workspaceId" | "brimloId">;

const SUBFOLDER = "app";
/** Of a chat's data: the accepted data that it was copied from. This file and those below lie next to what the app stored. */
const COPIED = "copied.json";
type Copied = { digest: string; state: string };
/** How the files looked when nobody had entered anything yet, neither people nor agents; and when no person had. */
const NOBODYS = "nobodys";
const NO_PERSONS = "no-persons";
const MARKS = [NOBODYS, NO_PERSONS] as const;
type Mark = (typeof MARKS)[number];
/**
 * How the data looked that this is compared with, such as the accepted data for a chat's. It follows what the app stores there by
 * itself, so that only what was entered makes a difference.
 */
const OTHER = "other";
/** Of data that was set aside: a copy of what took its place then. */
const THEN = "then";
/** The data's id. */
const IDENTITY = "identity.json";
/** The program that worked on the data last. Another one may misread the data, or delete it. */
const PROGRAM = "program";
/** Of data that was set aside: when, and by whom. */
const ABOUT = "about.json";
type About = { time: number; by: string };
/** Left where data was set aside and then deleted, because nothing that people entered was there alone. */
const CLEARED = "cleared";
/** Of data that was set aside: it holds something that the accepted data lacked when they were compared, so it is kept. */
const ONLY = "only";
/** Of data that was copied before something might change it: the name of the data that the copy was made of. */
const SOURCE = "source";
/** Of a copy from before a person's changes: the next such copy has all the words in it, and as many numbers. */
const WORDS_STAYED = "words-stayed";
/** Of data that was set aside before an agent's answer: the chat that is still to say what the answer changed. */
const UNTOLD = "untold.json";
type Untold = { chat: number; own: number | null };
/** In the app's folder: which data takes which place as soon as the code has that version. */
const MOVES = "moves.json";
type Moves = { version: number; moves: [from: string, to: string][] } & About;

const TRIAL = "trial-";
const GONE = "gone-";
/** Followed by a version of the code, or, for a copy from before a person's changes, by its time as a negative number. */
const KEPT = "kept-";
const NEXT = "next-";
const LOOK = "look";
const STEP = "step-";
/** Older copies than so many are deleted if the accepted data holds all that is in them; sooner where they are large. */
const MAX_KEPT = 12;
/** The same for copies whose words all stayed: some apps store something whenever somebody looks at them. */
const MAX_WORDS_STAYED = 4;
const MAX_KEPT_BYTES = 300 * 1024 * 1024;

/** Who makes an app store something: a person, an agent on request, or the app itself, as when it starts or is opened. */
export type Doer = "person" | "agent" | "app";
/** The marks, and the files to compare with, that knew the data as it was before this doer made the app store something. */
type Fitting = { doer: Doer; marks: Mark[]; files: string[] };
const OTHERS: Record<Doer, Mark[]> = { person: [], agent: [NO_PERSONS], app: [NOBODYS, NO_PERSONS] };

function namesIn(path: string): string[] {
  try {
    return readdirSync(path).sort();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
const readJson = <Kept>(path: string): Partial<Kept> => (existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : {});

/** The data's own name, which goes with it wherever it is moved. */
function identify(path: string, copyOf?: string): DataIdentity {
  const file = join(path, IDENTITY);
  if (existsSync(file)) return JSON.parse(readFileSync(file, "utf8"));
  const identity = { id: randomUUID(), ...(copyOf && { copyOf }) };
  mkdirSync(path, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(identity));
  return identity;
}

/** Names, sizes and times of the files. They change whenever something is stored, and the content needn't be read. */
function stateOf(path: string): string {
  const folder = join(path, SUBFOLDER);
  const files = namesIn(folder).flatMap((name) => {
    // Reading begins a journal and changes its index.
    if (name.endsWith("-shm")) return [];
    const { size, mtimeNs, ino } = statSync(`${folder}/${name}`, { bigint: true, throwIfNoEntry: false }) ?? {};
    return size ? [`${name} ${ino} ${size} ${mtimeNs}`] : [];
  });
  return files.join();
}
const says = (file: string, state: string) => existsSync(file) && readFileSync(file, "utf8") === state;
const sizeOf = (path: string): number =>
  [SUBFOLDER, THEN]
    .flatMap((folder) => namesIn(join(path, folder)).map((name) => join(path, folder, name)))
    .reduce((bytes, file) => bytes + (statSync(file, { throwIfNoEntry: false })?.size ?? 0), 0);

/** Whether something was entered there: by anybody, or by a person, as the mark says. */
function isEntered(path: string, mark: Mark, state = stateOf(path)): boolean {
  return state !== "" && !says(join(path, mark), state);
}
const setMark = (path: string, mark: Mark) => writeFileSync(join(path, mark), stateOf(path));

export type AppData = ReturnType<typeof createAppData>;

/**
 * What apps store: a folder for the accepted app, one for each chat that changes it, and copies from before something took their
 * place. Data is only ever copied whole.
 */
export function createAppData(folder: string) {
  const rootOf = ({ workspaceId, brimloId }: App) => join(folder, workspaceId, String(brimloId));
  const nameOf = ({ chatId }: Pick<Branch, "chatId">) => (chatId === null ? "accepted" : `chat-${chatId}`);
  const folderOf = (branch: Branch) => join(rootOf(branch), nameOf(branch));
  const acceptedOf = (app: App) => folderOf({ ...app, chatId: null });
  /** Everything that may make an app store something right now, and whether a person used the same data meanwhile. */
  const doings = new Set<{ own: string; isPersons: boolean; isBesidePerson: boolean; fitting?: Fitting }>();

  /** The files that note this state as that of the data to compare with. */
  const knowing = (app: App, state: string) =>
    namesIn(rootOf(app)).flatMap((name) => {
      const file = join(rootOf(app), name, OTHER);
      return says(file, state) ? [file] : [];
    });
  /** For each folder, the last in the queue of those who read or open its databases. */
  const turns = new Map<string, Promise<void>>();
  /** A program fails to start if its databases are being read at that moment. Once it runs, reading them does no harm. */
  function inTurn<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
    const done = (turns.get(path) ?? Promise.resolve()).then(work);
    const free = () => void (turns.get(path) === over && turns.delete(path));
    const over: Promise<void> = done.then(free, free);
    turns.set(path, over);
    return done;
  }
  const copyFrom = (path: string, to: string) => inTurn(path, () => copyStored(join(path, SUBFOLDER), to));
  const digestOf = (path: string) => inTurn(path, () => lookAtStored(join(path, SUBFOLDER), join(dirname(path), LOOK)));
  /** A chat's data as a new copy of the accepted one. */
  async function copyAccepted(branch: Branch, own: string) {
    const accepted = acceptedOf(branch);
    const state = stateOf(accepted);
    const copy = `${own}.new`;
    const digest = await copyFrom(accepted, join(copy, SUBFOLDER));
    writeFileSync(join(copy, COPIED), JSON.stringify({ digest, state } satisfies Copied));
    writeFileSync(join(copy, OTHER), state);
    for (const mark of MARKS) setMark(copy, mark);
    // Pages that show the copy before this one go on with the new one, which has everything that they hold.
    if (existsSync(join(own, IDENTITY))) copyFileSync(join(own, IDENTITY), join(copy, IDENTITY));
    else identify(copy, identify(accepted).id);
    rmSync(own, { recursive: true, force: true });
    renameSync(copy, own);
  }
  /** Copies that are being made, by their place. */
  const copying = new Map<string, Promise<void>>();

  function finishMoves(app: App) {
    const root = rootOf(app);
    const { moves = [], time, by } = readJson<Moves>(join(root, MOVES));
    // The server may have ended between two of them, or after the last one.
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
  /** The versions whose copies are there, the newest first. */
  const keptOf = (app: App): number[] =>
    namesIn(rootOf(app))
      .flatMap((name) => (name.startsWith(KEPT) && has(app, name) ? [Number(name.slice(KEPT.length))] : []))
      .sort((one, other) => other - one);
  /** The copies from before people's changes, the newest first. */
  const visitsOf = (app: App) =>
    keptOf(app)
      .filter((version) => version < 0)
      .map((version) => ({ place: join(rootOf(app), `${KEPT}${version}`), age: Date.now() + version }))
      .sort((one, other) => one.age - other.age);
  /**
   * Deletes such copies, either those whose words all stayed or the others, where there are too many: the older they are, the further
   * apart are those that stay.
   */
  function thinOut(app: App, wordsStayed: boolean) {
    const most = wordsStayed ? MAX_WORDS_STAYED : MAX_KEPT;
    const left = visitsOf(app)
      .filter(({ place }) => existsSync(join(place, WORDS_STAYED)) === wordsStayed)
      .map((copy) => ({ ...copy, bytes: sizeOf(copy.place) }));
    const isTooMuch = () => left.length > most || left.reduce((sum, { bytes }) => sum + bytes, 0) > MAX_KEPT_BYTES;
    while (left.length > 1 && isTooMuch()) {
      // The newest always stays, and the oldest as long as there is one between them.
      const gaps = left.slice(1, -1).map(({ age }, index) => (left[index + 2]!.age - left[index]!.age) / (age + 1));
      const [gone] = left.splice(gaps.length ? gaps.indexOf(Math.min(...gaps)) + 1 : 1, 1);
      rmSync(gone!.place, { recursive: true, force: true });
    }
  }
  /** Those that hold more than the app began with. */
  const enteredOf = (app: App): number[] =>
    keptOf(app).filter((version) => {
      const place = join(rootOf(app), `${KEPT}${version}`);
      return isEntered(place, NOBODYS) || existsSync(join(place, COPIED));
    });
  /** What of a copy is missing in the version that it was made of, or, once that is gone, in this one. */
  const missingIn = (branch: Branch, name: string) => {
    const place = join(rootOf(branch), name);
    const source = existsSync(join(place, SOURCE)) ? readFileSync(join(place, SOURCE), "utf8") : "";
    const beside = source && has(branch, source) ? join(rootOf(branch), source) : folderOf(branch);
    return inTurn(beside, () => addedSince(join(place, SUBFOLDER), join(beside, SUBFOLDER)));
  };

  return {
    /** The names of places in `move`. */
    nameOf,
    /** Another text after whatever was stored there. */
    stateOf: (branch: Branch) => stateOf(folderOf(branch)),
    keptAs: (version: number) => `${KEPT}${version}`,
    gone: () => GONE + randomUUID(),
    /** A name for a copy that is about to replace other data. */
    next: () => NEXT + randomUUID(),
    has,
    /** Whether a program that knows the data in one place can work with that in the other. What was cleared away stood there, too. */
    async fits(app: App, name: string, other: string): Promise<boolean> {
      const [place, beside] = [name, other].map((each) => join(rootOf(app), each, SUBFOLDER)) as [string, string];
      if (existsSync(join(rootOf(app), name, CLEARED))) return true;
      return existsSync(place) && (await inTurn(dirname(beside), () => fitsBeside(place, beside)));
    },
    /** Whether something may have been set aside. Reads no entries: that would hold up whoever opens the app. */
    maySetAside: (app: App): boolean => enteredOf(app).length > 0,
    /** What was set aside of the app's entries and isn't in this version of it, the newest first. */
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
    /** Clears away old copies that hold nothing of a person's, or nothing that the accepted data lacks. */
    async clearOld(app: App) {
      let bytes = 0;
      const versions = keptOf(app).filter((version) => version > 0);
      for (const [index, version] of versions.entries()) {
        const name = `${KEPT}${version}`;
        const place = join(rootOf(app), name);
        bytes += sizeOf(place);
        // The last one is there whatever its size.
        if ((index < MAX_KEPT && (!index || bytes < MAX_KEPT_BYTES)) || existsSync(join(place, ONLY))) continue;
        const isOnly = isEntered(place, NO_PERSONS) && (await missingIn({ ...app, chatId: null }, name)).isMore;
        // It may have taken another place meanwhile.
        if (!existsSync(place)) continue;
        writeFileSync(join(place, isOnly ? ONLY : CLEARED), "");
        if (!isOnly) for (const folder of [SUBFOLDER, THEN]) rmSync(join(place, folder), { recursive: true, force: true });
      }
    },
    /** Whether the accepted data, which is in this state, holds more than the app began with. */
    holdsAnything: (app: App, state: string): boolean => isEntered(acceptedOf(app), NOBODYS, state),
    /** Copies the accepted data, and answers the copy's name. */
    async copyAside(app: App): Promise<string> {
      const name = this.next();
      await this.copy(app, nameOf({ chatId: null }), name);
      return name;
    },
    /** Lists such a copy among the earlier entries, since that person changed something then. */
    keepVisit(app: App, name: string, by: string) {
      const place = join(rootOf(app), name);
      // Somebody else who changed something then may have listed it, or the app was deleted.
      if (!existsSync(place)) return;
      let time = Date.now();
      while (existsSync(join(rootOf(app), `${KEPT}${-time}`))) time++;
      writeFileSync(join(place, ABOUT), JSON.stringify({ time, by } satisfies About));
      renameSync(place, join(rootOf(app), `${KEPT}${-time}`));
      thinOut(app, false);
    },
    /** Looks whether any words or entries went between the last two such copies. Those where none did leave the others their room. */
    async compareVisits(app: App) {
      const [next, last] = visitsOf(app);
      if (!next || !last) return;
      const { texts, isLarger } = await addedSince(join(last.place, SUBFOLDER), join(next.place, SUBFOLDER));
      if (texts.length || isLarger || !existsSync(last.place)) return;
      writeFileSync(join(last.place, WORDS_STAYED), "");
      thinOut(app, true);
    },
    /** The program that worked on this data last; null where none did. */
    programOf(app: App, name: string): string | null {
      const file = join(rootOf(app), name, PROGRAM);
      return existsSync(file) ? readFileSync(file, "utf8") : null;
    },
    /** Starts a program that works on the data of this version. */
    async startOn<Started>(branch: Branch, program: string, start: () => Promise<Started>): Promise<Started> {
      return inTurn(folderOf(branch), () => {
        // Noted first: a program that fails may have changed the data, too.
        mkdirSync(folderOf(branch), { recursive: true, mode: 0o700 });
        writeFileSync(join(folderOf(branch), PROGRAM), program);
        return start();
      });
    },

    /** A chat's app begins with a copy of the accepted app's data. */
    async begin(branch: Branch): Promise<string> {
      const own = folderOf(branch);
      if (branch.chatId === null || existsSync(own) || !existsSync(acceptedOf(branch))) return own;
      const begun = () => copyAccepted(branch, own);
      // Other data may just have taken the accepted data's place.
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
    /** Whether the chat's data is an outdated copy: the accepted app was used since, and nobody entered anything in the copy. */
    isBehind(branch: Branch): boolean {
      const [own, accepted] = [folderOf(branch), acceptedOf(branch)];
      if (branch.chatId === null || !existsSync(own) || !existsSync(accepted) || isEntered(own, NOBODYS)) return false;
      return readJson<Copied>(join(own, COPIED)).state !== stateOf(accepted);
    },
    /** Copies such data anew. The chat's app must not be running. */
    async renew(branch: Branch) {
      if (this.isBehind(branch)) await copyAccepted(branch, folderOf(branch));
    },
    /**
     * Does work that may make an app store something, and remembers whether a person, or anybody, entered it. `by` is asked at
     * the end who it was. A person's call that passes nothing to the app, as when a page keeps asking for news, counts as no
     * entry: `isGiven` is false.
     */
    async storing<Result>(
      branch: Branch,
      work: () => Promise<Result>,
      { doer, by = () => doer, isGiven = true }: { doer: Doer; by?: () => Doer; isGiven?: boolean },
    ): Promise<Result> {
      const own = folderOf(branch);
      const isPersons = doer === "person";
      if (isPersons && !isGiven) return work();
      const beside = [...doings].filter((other) => other.own === own);
      const fitting: Fitting = { doer, marks: [], files: [] };
      if (!isPersons) {
        const state = stateOf(own);
        // Two pages that open at once, or one that asks two things, meet each other's half-done work.
        const others = beside.flatMap((other) => (other.fitting?.doer === doer && !other.isBesidePerson ? [other.fitting] : []));
        const isFitting = (mark: Mark) =>
          !state || says(join(own, mark), state) || others.some(({ marks }) => marks.includes(mark));
        fitting.marks = MARKS.filter(isFitting);
        // Copies of a chat's steps are compared for what people entered, and nothing else.
        const known = knowing(branch, state).filter((file) => doer === "app" || basename(dirname(file)).startsWith(STEP));
        fitting.files = [...new Set([...known, ...others.flatMap(({ files }) => files)])];
      }
      const doing = { own, isPersons, isBesidePerson: beside.some((other) => other.isPersons), fitting };
      if (isPersons) for (const other of beside) other.isBesidePerson = true;
      doings.add(doing);
      try {
        return await work();
      } finally {
        doings.delete(doing);
        // What came while people did something may be theirs. The data may have gone meanwhile.
        if (!isPersons && !doing.isBesidePerson && existsSync(own)) {
          for (const mark of OTHERS[by()]) if (fitting.marks.includes(mark)) setMark(own, mark);
          for (const file of fitting.files) if (existsSync(file)) writeFileSync(file, stateOf(own));
        }
      }
    },
    /** Whether people would lose entries if the chat's data, or with `inAll` all data of the app, were deleted. */
    holdsEntries(branch: Branch, inAll = false): boolean {
      const others = inAll ? ["accepted", ...keptOf(branch).map((version) => `${KEPT}${version}`)] : [];
      return [nameOf(branch), ...others].some((name) => isEntered(join(rootOf(branch), name), NO_PERSONS));
    },

    /**
     * Whether something was entered in the chat's data, and in the accepted data, since the one was copied from the other. Both
     * apps must have ended.
     */
    async changedSides(branch: Branch): Promise<{ own: boolean; accepted: boolean }> {
      const [own, accepted] = [folderOf(branch), acceptedOf(branch)];
      const copied = readJson<Copied>(join(own, COPIED));
      if (!existsSync(own) || !isEntered(own, NOBODYS)) return { own: false, accepted: true };
      if (!stateOf(accepted) || says(join(own, OTHER), stateOf(accepted))) return { own: true, accepted: false };
      const [mine, theirs] = [await digestOf(own), await digestOf(accepted)];
      return { own: mine !== theirs && mine !== copied.digest, accepted: theirs !== copied.digest };
    },
    /** A digest of everything that is stored there. */
    digestOf: (app: App, name: string): Promise<string> => digestOf(join(rootOf(app), name)),
    /** Copies data to another place, even while its app works, and answers its digest. */
    async copy(app: App, source: string, name: string): Promise<string> {
      const [from, to] = [join(rootOf(app), source), join(rootOf(app), name)];
      const unmarked = MARKS.filter((mark) => !isEntered(from, mark));
      const digest = await copyFrom(from, join(to, SUBFOLDER));
      for (const mark of unmarked) setMark(to, mark);
      for (const file of [COPIED, PROGRAM]) if (existsSync(join(from, file))) copyFileSync(join(from, file), join(to, file));
      return digest;
    },
    /** Whether anybody entered something in the other place since `rememberOther`, or since `keepStep` copied it here. */
    async isOtherUsed(app: App, name: string, other: string): Promise<boolean> {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      if (says(join(place, OTHER), stateOf(beside))) return false;
      // The same content may have come back as a copy.
      const then = join(place, existsSync(join(place, THEN)) ? THEN : SUBFOLDER);
      return (await digestOf(beside)) !== (await lookAtStored(then, join(rootOf(app), LOOK)));
    },
    /** Keeps a copy of what is in the other place now, unless `isRight` denies it at the end, and answers its digest. */
    async rememberOther(app: App, name: string, other: string, isRight = () => true): Promise<string> {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      const state = stateOf(beside);
      const copy = join(rootOf(app), LOOK + randomUUID());
      const digest = await copyFrom(beside, copy);
      // What lay there may have taken another place meanwhile.
      const isKept = isRight() && existsSync(place);
      rmSync(isKept ? join(place, THEN) : copy, { recursive: true, force: true });
      if (!isKept) return digest;
      renameSync(copy, join(place, THEN));
      writeFileSync(join(place, OTHER), state);
      return digest;
    },
    /** What was written in the other place since. */
    async addedToOther(app: App, name: string, other: string): Promise<string[]> {
      const [place, beside] = [join(rootOf(app), name), join(rootOf(app), other)];
      const then = join(place, existsSync(join(place, THEN)) ? THEN : SUBFOLDER);
      return (await inTurn(beside, () => addedSince(join(beside, SUBFOLDER), then))).texts;
    },
    /** Does the work, which may ask whether people did something in that version of the app since it began. */
    async besidePeople<Result>(branch: Branch, work: (isBesidePerson: () => boolean) => Promise<Result>): Promise<Result> {
      const own = folderOf(branch);
      const isBesidePerson = [...doings].some((other) => other.own === own && other.isPersons);
      const doing = { own, isPersons: false, isBesidePerson };
      doings.add(doing);
      try {
        return await work(() => doing.isBesidePerson);
      } finally {
        doings.delete(doing);
      }
    },
    /** A copy of the chat's data from before an answer touches its version of the app: it belongs to that place in the chat. */
    async keepStep(branch: Branch & { chatId: number }, sequence: number) {
      const name = `${STEP}${branch.chatId}-${sequence}`;
      const state = stateOf(folderOf(branch));
      await this.copy(branch, nameOf(branch), name);
      writeFileSync(join(rootOf(branch), name, OTHER), state);
    },
    /** Where such copies begin, the earliest first. */
    steps(branch: Branch & { chatId: number }): { name: string; sequence: number }[] {
      const prefix = `${STEP}${branch.chatId}-`;
      const names = namesIn(rootOf(branch)).filter((name) => name.startsWith(prefix));
      const steps = names.map((name) => ({ name, sequence: Number(name.slice(prefix.length)) }));
      return steps.sort((one, other) => one.sequence - other.sequence);
    },
    /** Prepares the data at this place to become a chat's, as if it had been copied from that accepted data. */
    async standsOn(app: App, name: string, accepted: string) {
      const [place, base] = [join(rootOf(app), name), join(rootOf(app), accepted)];
      const copied: Copied = { digest: await digestOf(base), state: stateOf(base) };
      writeFileSync(join(place, COPIED), JSON.stringify(copied));
      writeFileSync(join(place, OTHER), copied.state);
    },
    /** Pages that show the chat's data go on with the accepted data, which holds all of it. */
    passIdentity(branch: Branch) {
      const own = join(folderOf(branch), IDENTITY);
      if (existsSync(own)) copyFileSync(own, join(acceptedOf(branch), IDENTITY));
    },
    remove: (app: App, name: string) => rmSync(join(rootOf(app), name), { recursive: true, force: true }),

    /**
     * Notes which data takes which place with that version of the code. Call it while the version is being written, then
     * `finishMoves`, or `forgetMoves` if writing failed: so code and data stay together even if the server ends in between. Each
     * place must be free when its turn comes.
     */
    move(app: App, version: number, by: string, moves: Moves["moves"]) {
      const file = join(rootOf(app), MOVES);
      mkdirSync(rootOf(app), { recursive: true, mode: 0o700 });
      // They may be made twice, after a crash: a place that is empty now, and filled by a later move, must not be moved then.
      const there = moves.filter(([from]) => existsSync(join(rootOf(app), from)));
      writeFileSync(`${file}.new`, JSON.stringify({ version, moves: there, by, time: Date.now() } satisfies Moves));
      renameSync(`${file}.new`, file);
    },
    finishMoves,
    forgetMoves: (app: App) => rmSync(join(rootOf(app), MOVES), { force: true }),

    /** A copy to try the app with. Whoever takes it removes it. */
    async copyForTrial(branch: Branch): Promise<string> {
      const copy = join(rootOf(branch), TRIAL + randomUUID());
      await copyFrom(await this.begin(branch), join(copy, SUBFOLDER));
      return copy;
    },
    /** Notes that the copy was made of this version's data, which may still hold everything in it. */
    isFrom: (branch: Branch, version: number) => writeFileSync(join(rootOf(branch), `${KEPT}${version}`, SOURCE), nameOf(branch)),
    /** Notes that the chat is to say what its agent changes since that copy was kept; `untold` finds it if the server ends first. */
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
          return keptOf(app).flatMap((version) => {
            const { chat, own = null } = readJson<Untold>(join(rootOf(app), `${KEPT}${version}`, UNTOLD));
            return chat === undefined ? [] : [{ branch: { ...app, chatId: own }, chat, version }];
          });
        }),
      );
    },
    /**
     * Cleans up after the server ended in the middle of something: removes trials and unfinished copies, and finishes each move
     * whose code was written, as `versionOf` tells.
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
          // An earlier server moved the accepted data aside first.
          if (!existsSync(acceptedOf(app)) && existsSync(`${acceptedOf(app)}.old`))
            renameSync(`${acceptedOf(app)}.old`, acceptedOf(app));
        }
      }
    },
    /** Forgets what the chat's app stored, or everything of the app, or of the workspace. */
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
