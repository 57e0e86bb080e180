import { createHash, randomUUID } from "node:crypto";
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

const SUBFOLDER = "app";
/** Beside the copy: what the data was when it was copied. */
const ORIGIN = "copied-from";
/** Beside data that becomes the accepted app's with the chat's code: the server may end between the two. */
const ACCEPTING = "accepting";
/** Beside the copy, once people entered something there. */
const ENTERED = "entered";
/** Beside all data: which it is. */
const IDENTITY = "identity.json";

/** Another text after each write. What an app plans to do later is no entry, and the index of a journal changes with reading. */
function stateOf(path: string): string {
  const folder = join(path, SUBFOLDER);
  const files = existsSync(folder) ? readdirSync(folder).sort() : [];
  return files
    .filter((name) => !name.startsWith("metadata.") && !name.endsWith("-shm"))
    .map((name) => {
      const { size, mtimeNs } = statSync(join(folder, name), { bigint: true, throwIfNoEntry: false }) ?? {};
      return `${name} ${size} ${mtimeNs}`;
    })
    .join();
}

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

/** Copies what an app has stored, and answers a mark of its content. The app may go on working. */
function copyData(from: string, to: string): string {
  rmSync(to, { recursive: true, force: true });
  mkdirSync(join(to, SUBFOLDER), { recursive: true, mode: 0o700 });
  const hash = createHash("sha256");
  const source = join(from, SUBFOLDER);
  for (const name of existsSync(source) ? readdirSync(source).sort() : []) {
    const copy = join(to, SUBFOLDER, name);
    if (name.endsWith(".sqlite")) copyDatabase(join(source, name), copy);
    // A journal belongs to its database alone, whose copy is whole.
    else if (/\.sqlite-/.test(name)) continue;
    else copyFileSync(join(source, name), copy);
    if (name !== "metadata.sqlite") hash.update(name).update(readFileSync(copy));
  }
  return hash.digest("hex");
}

export type AppData = ReturnType<typeof createAppData>;

/** What apps store: a folder for the accepted app, and one for each chat that changes it. */
export function createAppData(folder: string) {
  const folderOf = (workspaceId: string, brimloId: number, chatId: number | null) =>
    join(folder, workspaceId, String(brimloId), chatId === null ? "accepted" : `chat-${chatId}`);
  /** The mark of the data as it is now. */
  function markOf(path: string): string {
    const copy = `${path}.mark`;
    try {
      return copyData(path, copy);
    } finally {
      rmSync(copy, { recursive: true, force: true });
    }
  }
  /** Whether the chat's data is as it was copied, and whether the accepted app's still is. */
  function compare(own: string, accepted: string) {
    const origin = existsSync(join(own, ORIGIN)) ? readFileSync(join(own, ORIGIN), "utf8") : null;
    return {
      unchanged: origin !== null && markOf(own) === origin,
      free: !existsSync(accepted) || markOf(accepted) === origin,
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
        writeFileSync(join(copy, ORIGIN), copyData(accepted, copy));
        identify(copy, identify(accepted).id);
        renameSync(copy, own);
      }
      return own;
    },
    identity(workspaceId: string, brimloId: number, chatId: number | null): DataIdentity {
      return identify(this.begin(workspaceId, brimloId, chatId));
    },
    /** Somebody has a chat's app do something: what it stores by that was entered there. */
    async entering<Result>(workspaceId: string, brimloId: number, chatId: number, work: () => Promise<Result>): Promise<Result> {
      const own = folderOf(workspaceId, brimloId, chatId);
      const before = stateOf(own);
      try {
        return await work();
      } finally {
        // The data may have gone meanwhile.
        if (existsSync(own) && stateOf(own) !== before) writeFileSync(join(own, ENTERED), "");
      }
    },
    wasEntered: (workspaceId: string, brimloId: number, chatId: number) =>
      existsSync(join(folderOf(workspaceId, brimloId, chatId), ENTERED)),
    wasAccepted: (workspaceId: string, brimloId: number) => existsSync(folderOf(workspaceId, brimloId, null)),
    /** Whether `takeOver` would lose what people entered in the chat's app. */
    wouldLose(workspaceId: string, brimloId: number, chatId: number): boolean {
      if (!this.wasEntered(workspaceId, brimloId, chatId)) return false;
      const { unchanged, free } = compare(folderOf(workspaceId, brimloId, chatId), folderOf(workspaceId, brimloId, null));
      return !unchanged && !free;
    },
    /** The chat's code is about to be accepted, and `takeOver` follows. */
    beginTakeOver(workspaceId: string, brimloId: number, chatId: number) {
      const own = folderOf(workspaceId, brimloId, chatId);
      if (existsSync(own)) writeFileSync(join(own, ACCEPTING), "");
    },
    /** What the server's end cut off: `isAccepted` knows whether the code came through. */
    finishTakeOvers(isAccepted: (workspaceId: string, brimloId: number, chatId: number) => boolean) {
      const inside = (path: string) => (existsSync(path) ? readdirSync(path) : []);
      for (const workspaceId of inside(folder)) {
        for (const app of inside(join(folder, workspaceId))) {
          for (const name of inside(join(folder, workspaceId, app))) {
            const mark = join(folder, workspaceId, app, name, ACCEPTING);
            if (!existsSync(mark)) continue;
            const [brimloId, chatId] = [Number(app), Number(name.replace("chat-", ""))];
            if (isAccepted(workspaceId, brimloId, chatId)) this.takeOver(workspaceId, brimloId, chatId);
            else rmSync(mark);
          }
        }
      }
    },
    /**
     * The chat's data becomes the accepted app's, unless that one changed since the copy: then it stays, and the answer is false.
     * Neither app may be running.
     */
    takeOver(workspaceId: string, brimloId: number, chatId: number): boolean {
      const own = folderOf(workspaceId, brimloId, chatId);
      const accepted = folderOf(workspaceId, brimloId, null);
      if (!existsSync(own)) return true;
      const { unchanged, free } = compare(own, accepted);
      if (!unchanged && free) {
        for (const name of [ORIGIN, ACCEPTING, ENTERED]) rmSync(join(own, name), { force: true });
        const old = `${accepted}.old`;
        rmSync(old, { recursive: true, force: true });
        if (existsSync(accepted)) renameSync(accepted, old);
        renameSync(own, accepted);
        rmSync(old, { recursive: true, force: true });
      } else {
        // Both hold the same, so pages go on with the accepted one.
        if (free && existsSync(accepted)) writeFileSync(join(accepted, IDENTITY), JSON.stringify(identify(own)));
        rmSync(own, { recursive: true, force: true });
      }
      return unchanged || free;
    },
    /** A copy to try the app with. Whoever takes it removes it. */
    copyForTrial(workspaceId: string, brimloId: number, chatId: number | null): string {
      const copy = join(folder, workspaceId, String(brimloId), `trial-${randomUUID()}`);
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
