/**
 * Copies of the files that a task may be about to replace and whose text is not kept: pictures, archives, long texts. A secret is
 * never copied.
 */
import { createHash } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, open, readdir, readFile, rename, rm, stat, statfs, utimes } from "node:fs/promises";
import { dirname, join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { LOOKED_AT_FOR_NUL } from "../files/content.ts";
import { type Content, isCopied, type Mark, sizeIn } from "./change.ts";
import type { TaskChanges } from "./task-changes.ts";

/** More takes too long for a tool that waits for it. */
const MOST_COPIED_BYTES = 256 * 1024 * 1024;
/** A longer text is not searched for secrets, and so not copied. */
const LONGEST_TEXT = 16 * 1024 * 1024;
/** So much of the disk stays free for everything else. */
const LEFT_FREE_BYTES = 1024 * 1024 * 1024;
const COPIES_AT_ONCE = 16;
const UNFINISHED = ".part";

/** A file that a call may replace, and of which no text is kept. `isNamed`: the call speaks of it. */
export type Endangered = { path: string; file: string; content: Mark; isNamed: boolean };

const hash = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 32);

/** `folder` is for one task alone. */
export function createCopies(folder: string) {
  const nameOf = (content: Content | null) => (isCopied(content) ? hash(content.mark) : "");
  const names = async () => new Set(await readdir(folder).catch(() => []));

  async function find(content: Content | null): Promise<string | null> {
    if (!isCopied(content)) return null;
    const copy = join(folder, nameOf(content));
    return stat(copy).then(
      () => copy,
      () => null,
    );
  }

  /** Makes sure that there is a copy of what a file holds. */
  async function keep(content: Content, file: string): Promise<"kept" | "secret" | "failed"> {
    const copy = join(folder, nameOf(content));
    if (await find(content)) return "kept";
    try {
      const kind = await kindOf(file);
      if (kind !== "open") return kind === "secret" ? kind : "failed";
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await copyFile(file, copy + UNFINISHED, constants.COPYFILE_FICLONE);
      // It can be told by its time that it is what the file was.
      const { atime, mtimeMs } = await stat(file);
      await utimes(copy + UNFINISHED, atime, mtimeMs / 1_000);
      await rename(copy + UNFINISHED, copy);
      return "kept";
    } catch (error) {
      console.warn("[velmo] no copy of a file that may be replaced:", (error as Error).message);
      await rm(copy + UNFINISHED, { force: true }).catch(() => {});
      return "failed";
    }
  }

  return {
    find,
    keep,

    /**
     * Gives the paths of those that have no copy after it, as many as there is room for: what is named goes first, then the small
     * ones. A secret that nobody speaks of is left out: every folder has some, and few commands touch them.
     */
    async keepAll(files: readonly Endangered[]): Promise<string[]> {
      if (files.length === 0) return [];
      const present = await names();
      const size = ({ content }: Endangered) => sizeIn(content);
      const ordered = [...files].sort((a, b) => Number(b.isNamed) - Number(a.isNamed) || size(a) - size(b));
      let free = await freeBytes(folder);
      let room = MOST_COPIED_BYTES;
      const lost = new Set<Endangered>();
      const wanted: Endangered[] = [];
      for (const file of ordered) {
        const isThere = present.has(nameOf(file.content));
        const isSecret = looksSecret(file.path) !== null;
        if (!isThere && (isSecret || size(file) > room || size(file) > free)) {
          if (file.isNamed || !isSecret) lost.add(file);
          continue;
        }
        room -= size(file);
        if (isThere) continue;
        free -= size(file);
        wanted.push(file);
        // Two names of one file need one copy.
        present.add(nameOf(file.content));
      }
      for (let at = 0; at < wanted.length; at += COPIES_AT_ONCE) {
        const batch = wanted.slice(at, at + COPIES_AT_ONCE);
        const kept = await Promise.all(batch.map(({ content, file }) => keep(content, file)));
        for (const [index, file] of batch.entries()) {
          if (kept[index] === "failed" || (kept[index] === "secret" && file.isNamed)) lost.add(file);
        }
      }
      return ordered.filter((file) => lost.has(file)).map(({ path }) => path);
    },

    /** Tells of many contents whether there is a copy now. */
    async all(): Promise<HasCopy> {
      const present = await names();
      return (content) => present.has(nameOf(content));
    },

    removeAll: () => rm(folder, { recursive: true, force: true }),

    /** Drops what no change needs any more. */
    async tidy({ entries, undone }: TaskChanges) {
      const present = await names();
      if (present.size === 0) return;
      const changes = [entries, undone].flatMap((list) => [...list.values()]);
      const needed = new Set(changes.flatMap(({ before, after }) => [before, after].filter(isCopied).map(nameOf)));
      for (const name of present) if (!needed.has(name)) await rm(join(folder, name), { force: true });
    },
  };
}

export type Copies = ReturnType<typeof createCopies>;
export type HasCopy = (content: Content | null) => boolean;

async function freeBytes(folder: string): Promise<number> {
  const { bavail, bsize } = await statfs(dirname(dirname(folder))).catch(() => ({ bavail: Number.POSITIVE_INFINITY, bsize: 1 }));
  return bavail * bsize - LEFT_FREE_BYTES;
}

async function kindOf(file: string): Promise<"open" | "secret" | "large"> {
  if (looksSecret(file)) return "secret";
  const { size } = await stat(file);
  if (size > MOST_COPIED_BYTES) return "large";
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(LOOKED_AT_FOR_NUL), 0, LOOKED_AT_FOR_NUL, 0);
    if (buffer.subarray(0, bytesRead).includes(0)) return "open";
  } finally {
    await handle.close();
  }
  if (size > LONGEST_TEXT) return "large";
  return looksSecret("", (await readFile(file)).toString("latin1")) ? "secret" : "open";
}
