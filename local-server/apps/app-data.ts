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
import { join } from "node:path";
import Database from "libsql";
import type { DataIdentity } from "../../server-api/index.ts";
import { type Rows, readRows, rowsBeyond, rowsIn, textOfRows } from "./rows.ts";

const SUBFOLDER = "app";
/** Beside the copy: the rows that were copied. */
const COPIED = "copied.json";
/** Beside all data: the rows that nobody entered, neither people nor agents, and those that no person did. */
const NOBODYS = "nobodys.json";
const NO_PERSONS = "no-persons.json";
/** Beside data that becomes the accepted app's with the chat's code: the server may end between the two. */
const ACCEPTING = "accepting";
/** Beside all data: which it is. */
const IDENTITY = "identity.json";

const TRIAL = "trial-";

const MOST_FOUND = 100;

type Known = typeof NOBODYS | typeof NO_PERSONS;

/** Who has an app store something: a person, an agent on request, or the app by itself, as it starts or is opened. */
export type Doer = "person" | "agent" | "app";
const OTHERS: Record<Doer, Known[]> = { person: [], agent: [NO_PERSONS], app: [NOBODYS, NO_PERSONS] };

/** The data's own name, which goes with it wherever it is moved. */
function identify(path: string, copyOf?: string): DataIdentity {
  const file = join(path, IDENTITY);
  if (existsSync(file)) return JSON.parse(readFileSync(file, "utf8"));
  const identity = { id: randomUUID(), ...(copyOf && { copyOf }) };
  mkdirSync(path, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(identity));
  return identity;
}

/** A database as it is at this moment, also while an app works on it. */
function copyDatabase(from: string, to: string) {
  const database = new Database(from, { readonly: true });
  try {
    database.prepare("vacuum into ?").run(to);
  } finally {
    database.close();
  }
}

/** Copies what an app has stored. The app may go on working. */
function copyData(from: string, to: string) {
  rmSync(to, { recursive: true, force: true });
  mkdirSync(join(to, SUBFOLDER), { recursive: true, mode: 0o700 });
  const source = join(from, SUBFOLDER);
  for (const name of existsSync(source) ? readdirSync(source) : []) {
    const copy = join(to, SUBFOLDER, name);
    if (name.endsWith(".sqlite")) copyDatabase(join(source, name), copy);
    // A journal belongs to its database alone, whose copy is whole.
    else if (!/\.sqlite-/.test(name)) copyFileSync(join(source, name), copy);
  }
}

/** What was found in each place last, and how its files looked then. */
const found = new Map<string, { state: string; rows: Rows }>();
/** What is stored in a place at this moment. */
function storedIn(path: string): Rows {
  const folder = join(path, SUBFOLDER);
  const files = existsSync(folder) ? readdirSync(folder).sort() : [];
  // The index of a journal changes with reading.
  const written = files.filter((name) => !name.endsWith("-shm"));
  const states = written.map((name) => {
    const { size, mtimeNs, ino } = statSync(join(folder, name), { bigint: true, throwIfNoEntry: false }) ?? {};
    return `${name} ${ino} ${size} ${mtimeNs}`;
  });
  const state = states.join();
  const last = found.get(path);
  found.delete(path);
  const rows = last?.state === state ? last.rows : rowsIn(folder);
  if (files.length) found.set(path, { state, rows });
  if (found.size > MOST_FOUND) found.delete(found.keys().next().value!);
  return rows;
}
/** Of the rows in a place, those that count as nobody's, or no person's. */
function knownIn(path: string, file: Known): Rows {
  return readRows(join(path, existsSync(join(path, file)) ? file : COPIED));
}

/** Remembers the rows that came since as no person's, or nobody's. */
function noteNew(path: string, before: Rows, doer: Doer) {
  const after = storedIn(path);
  if (!rowsBeyond(after, before).size) return;
  for (const file of OTHERS[doer]) {
    const entered = rowsBeyond(before, knownIn(path, file));
    // Where entries were changed, what came of them is still an entry.
    if (!rowsBeyond(entered, after).size) writeFileSync(join(path, file), textOfRows(rowsBeyond(after, entered)));
  }
}

export type AppData = ReturnType<typeof createAppData>;

/** What apps store: a folder for the accepted app, and one for each chat that changes it. */
export function createAppData(folder: string) {
  const folderOf = (workspaceId: string, brimloId: number, chatId: number | null) =>
    join(folder, workspaceId, String(brimloId), chatId === null ? "accepted" : `chat-${chatId}`);
  /** All that has an app store something now, and whether a person did something in the same place meanwhile. */
  const doings = new Set<{ own: string; isPersons: boolean; isBesidePerson: boolean }>();
  /** What accepting would do with the chat's data: whether it can take the accepted app's place, and what would be lost if not. */
  function compare(own: string, accepted: string) {
    const [mine, theirs, copied] = [storedIn(own), storedIn(accepted), readRows(join(own, COPIED))];
    const isSame = !rowsBeyond(theirs, mine).size && !rowsBeyond(mine, theirs).size;
    // What was taken out there since must not come back.
    const isFree = isSame || (!rowsBeyond(theirs, copied, mine).size && !rowsBeyond(copied, theirs).size);
    return {
      isFree,
      isLost: !isFree && rowsBeyond(mine, theirs, knownIn(own, NOBODYS)).size > 0,
      isUnchanged: !rowsBeyond(mine, copied).size && !rowsBeyond(copied, mine).size,
    };
  }

  return {
    folderOf,
    /** A chat's app begins with a copy of the accepted app's data. */
    begin(workspaceId: string, brimloId: number, chatId: number | null): string {
      const own = folderOf(workspaceId, brimloId, chatId);
      const accepted = folderOf(workspaceId, brimloId, null);
      // The server ended while one was taking the other's place.
      if (!existsSync(accepted) && existsSync(`${accepted}.old`)) renameSync(`${accepted}.old`, accepted);
      if (chatId !== null && !existsSync(own) && existsSync(accepted)) {
        const copy = `${own}.new`;
        copyData(accepted, copy);
        writeFileSync(join(copy, COPIED), textOfRows(storedIn(copy)));
        identify(copy, identify(accepted).id);
        renameSync(copy, own);
      }
      return own;
    },
    identity(workspaceId: string, brimloId: number, chatId: number | null): DataIdentity {
      return identify(this.begin(workspaceId, brimloId, chatId));
    },
    /**
     * Does what has a chat's app store something, and remembers which of the rows that come by it no person entered, or nobody.
     * `doer` is asked again at the end. Who gives the app nothing, as a page that looks again and again, enters nothing beside others.
     */
    async storing<Result>(
      { workspaceId, brimloId, chatId }: { workspaceId: string; brimloId: number; chatId: number },
      doer: () => Doer,
      work: () => Promise<Result>,
      isGiven = true,
    ): Promise<Result> {
      const own = folderOf(workspaceId, brimloId, chatId);
      const isPersons = doer() === "person";
      if (isPersons && !isGiven) return work();
      const before = isPersons ? null : storedIn(own);
      const beside = [...doings].filter((other) => other.own === own);
      const doing = { own, isPersons, isBesidePerson: beside.some((other) => other.isPersons) };
      if (isPersons) for (const other of beside) other.isBesidePerson = true;
      doings.add(doing);
      try {
        return await work();
      } finally {
        doings.delete(doing);
        // What came while people did something may be theirs. The data may have gone meanwhile.
        if (before && !doing.isBesidePerson && existsSync(own)) noteNew(own, before, doer());
      }
    },
    /** Whether what people entered goes with the chat's data, or with all data of the app. */
    holdsEntries(workspaceId: string, brimloId: number, chatId: number, inAll: boolean): boolean {
      const [own, accepted] = [folderOf(workspaceId, brimloId, chatId), folderOf(workspaceId, brimloId, null)];
      const theirs = storedIn(accepted);
      if (inAll && rowsBeyond(theirs, knownIn(accepted, NO_PERSONS)).size) return true;
      return rowsBeyond(storedIn(own), theirs, knownIn(own, NO_PERSONS)).size > 0;
    },
    /** Whether `takeOver` would lose what was entered in the chat's app. */
    wouldLose: (workspaceId: string, brimloId: number, chatId: number): boolean =>
      compare(folderOf(workspaceId, brimloId, chatId), folderOf(workspaceId, brimloId, null)).isLost,
    /** The chat's code is about to be accepted, and `takeOver` follows. */
    beginTakeOver(workspaceId: string, brimloId: number, chatId: number) {
      const own = folderOf(workspaceId, brimloId, chatId);
      if (existsSync(own)) writeFileSync(join(own, ACCEPTING), "");
    },
    /** What the server's end cut off: trials are over, and `isAccepted` knows whether the code of a take-over came through. */
    tidyUp(isAccepted: (workspaceId: string, brimloId: number, chatId: number) => boolean) {
      const inside = (path: string) => (existsSync(path) ? readdirSync(path) : []);
      for (const workspaceId of inside(folder)) {
        for (const app of inside(join(folder, workspaceId))) {
          for (const name of inside(join(folder, workspaceId, app))) {
            const place = join(folder, workspaceId, app, name);
            if (name.startsWith(TRIAL)) rmSync(place, { recursive: true, force: true });
            const mark = join(place, ACCEPTING);
            if (!existsSync(mark)) continue;
            const [brimloId, chatId] = [Number(app), Number(name.replace("chat-", ""))];
            if (isAccepted(workspaceId, brimloId, chatId)) this.takeOver(workspaceId, brimloId, chatId);
            else rmSync(mark);
          }
        }
      }
    },
    /**
     * The chat's data becomes the accepted app's, unless that one was used since the copy: then it stays. Answers whether something
     * that was entered is lost. Neither app may be running.
     */
    takeOver(workspaceId: string, brimloId: number, chatId: number): boolean {
      const own = folderOf(workspaceId, brimloId, chatId);
      const accepted = folderOf(workspaceId, brimloId, null);
      if (!existsSync(own)) return false;
      const { isFree, isLost, isUnchanged } = compare(own, accepted);
      const isFirst = !existsSync(accepted);
      if (isFirst || (isFree && !isUnchanged)) {
        for (const name of [COPIED, ACCEPTING, NOBODYS]) rmSync(join(own, name), { force: true });
        // What came with the copy counted as nobody's there, and isn't here.
        if (!isFirst) rmSync(join(own, NO_PERSONS), { force: true });
        const old = `${accepted}.old`;
        rmSync(old, { recursive: true, force: true });
        if (!isFirst) renameSync(accepted, old);
        renameSync(own, accepted);
        rmSync(old, { recursive: true, force: true });
      } else {
        // Both hold the same, so pages go on with the accepted one.
        if (isFree) writeFileSync(join(accepted, IDENTITY), JSON.stringify(identify(own)));
        rmSync(own, { recursive: true, force: true });
      }
      return isLost;
    },
    /** A copy to try the app with. Whoever takes it removes it. */
    copyForTrial(workspaceId: string, brimloId: number, chatId: number | null): string {
      const copy = join(folder, workspaceId, String(brimloId), TRIAL + randomUUID());
      copyData(this.begin(workspaceId, brimloId, chatId), copy);
      return copy;
    },
    /** Forgets what the chat's app stored, or everything of the app, or of the workspace. */
    drop(workspaceId: string, brimloId?: number, chatId?: number) {
      const place =
        brimloId === undefined
          ? join(folder, workspaceId)
          : chatId === undefined
            ? join(folder, workspaceId, String(brimloId))
            : folderOf(workspaceId, brimloId, chatId);
      rmSync(place, { recursive: true, force: true });
    },
  };
}
