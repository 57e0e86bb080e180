/**
 * Copies of the files that a task may be about to replace and whose text is not kept: pictures, archives, long texts. A secret is
 * never copied.
 */
import { createHash } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, open, readdir, readFile, rename, rm, stat, utimes } from "node:fs/promises";
import { join } from "node:path";
import { looksSecret } from "../../common/looks-secret.ts";
import { LOOKED_AT_FOR_NUL } from "../files/content.ts";
import type { Endangered } from "./before-writing.ts";
import { type Content, isCopied } from "./change.ts";
import type { TaskChanges } from "./task-changes.ts";

/** More takes too long for a tool that waits for it. */
const MOST_COPIED_BYTES = 256 * 1024 * 1024;
/** A longer text is not searched for secrets, and so not copied. */
const LONGEST_TEXT = 16 * 1024 * 1024;
const UNFINISHED = ".part";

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

  /** Whether there is a copy now of what a file holds. */
  async function keep(content: Content, file: string): Promise<boolean> {
    const copy = join(folder, nameOf(content));
    if (await find(content)) return true;
    try {
      if (!(await mayCopy(file))) return false;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await copyFile(file, copy + UNFINISHED, constants.COPYFILE_FICLONE);
      // It can be told by its time that it is what the file was.
      const { atime, mtimeMs } = await stat(file);
      await utimes(copy + UNFINISHED, atime, mtimeMs / 1_000);
      await rename(copy + UNFINISHED, copy);
      return true;
    } catch (error) {
      console.warn("[velmo] no copy of a file that may be replaced:", (error as Error).message);
      await rm(copy + UNFINISHED, { force: true }).catch(() => {});
      return false;
    }
  }

  return {
    find,
    keep,

    /** Gives the paths of those that have no copy after it. */
    async keepAll(files: readonly Endangered[]): Promise<string[]> {
      const lost: string[] = [];
      let room = MOST_COPIED_BYTES;
      for (const { path, file, content } of files) {
        const { size } = await stat(file).catch(() => ({ size: 0 }));
        if (size > room || !(await keep(content, file))) lost.push(path);
        else room -= size;
      }
      return lost;
    },

    /** Tells of many contents whether there is a copy now. */
    async all(): Promise<HasCopy> {
      const present = await names();
      return (content) => present.has(nameOf(content));
    },

    /** Drops what no change needs any more. */
    async tidy({ entries, undone }: TaskChanges) {
      const present = await names();
      if (present.size === 0) return;
      const changes = [...entries.values(), ...undone.values()];
      const needed = new Set(changes.flatMap(({ before, after }) => [before, after].filter(isCopied).map(nameOf)));
      for (const name of present) if (!needed.has(name)) await rm(join(folder, name), { force: true });
    },
  };
}

export type Copies = ReturnType<typeof createCopies>;
export type HasCopy = (content: Content | null) => boolean;

async function mayCopy(file: string): Promise<boolean> {
  const { size } = await stat(file);
  if (looksSecret(file) || size > MOST_COPIED_BYTES) return false;
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(LOOKED_AT_FOR_NUL), 0, LOOKED_AT_FOR_NUL, 0);
    if (buffer.subarray(0, bytesRead).includes(0)) return true;
  } finally {
    await handle.close();
  }
  return size <= LONGEST_TEXT && !looksSecret("", (await readFile(file)).toString("latin1"));
}
