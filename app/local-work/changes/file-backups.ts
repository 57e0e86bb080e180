/**
 * Backups of files that a task may replace and whose text isn't in the snapshots: images, archives, long texts, and secrets, which are
 * encrypted.
 */
import { createHash } from "node:crypto";
import { constants, createReadStream, existsSync } from "node:fs";
import { copyFile, link, mkdir, open, readdir, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { NUL_CHECK_BYTES } from "../../common/decode-text.ts";
import { freeBytesAt, LOW_DISK_BYTES } from "../../common/disk-full.ts";
import { looksSecret } from "../../common/looks-secret.ts";
import { renameWhenFree } from "../../common/retry-busy.ts";
import { isText } from "../files/content.ts";
import { type Change, type Content, isCopied, isSameOrCopy, knownContents, type Mark, sameContent, sizeIn } from "./change.ts";
import { contentsAt, type State } from "./folder-snapshot.ts";
import { type ChangesByPath, contentsOf, type TaskChanges } from "./task-changes.ts";

/** Maximum size in bytes of the backups for one tool call, which waits for them. */
const MAX_COPIED_BYTES = 1024 * 1024 * 1024;
/** Maximum size in bytes of an encrypted backup: encryption holds the file in memory more than once. */
const MAX_SEALED_BYTES = MAX_COPIED_BYTES / 4;
/** Number of bytes that are searched for secrets. In a table of data, a secret appears long before. */
const SEARCHED_BYTES = 16 * 1024 * 1024;
/** Share of the free disk space that the backups for one tool call may use if the disk is nearly full: enough for small files. */
const LOW_DISK_SHARE = 0.1;
/** Maximum size in bytes of a text that is read to show its changes. Comparing two of them takes up to a second. */
const MAX_COMPARED_BYTES = 8 * 1024 * 1024;
const COPIES_AT_ONCE = 16;
/** Chunk size in bytes. Node's default splits large files into thousands of chunks, each of which waits for the event loop. */
const PIECE_BYTES = 1024 * 1024;
const UNFINISHED = ".part";
const SUM = ".sum";
const SEALED = ".sealed";

/** A file that a tool call may replace and whose text isn't in the snapshot. `isNamed`: the call names the file. */
export type Endangered = { path: string; file: string; content: Mark; isNamed: boolean };

const piecesOf = (file: string) => createReadStream(file, { highWaterMark: PIECE_BYTES });
const hash = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 32);

/** Encryption that only the current user of this computer can reverse. */
export type Sealing = { seal: (bytes: Buffer) => Promise<Buffer>; unseal: (sealed: Buffer) => Buffer };
/** Content of a backup, with the times of the original file. */
type Copy = { open: () => Promise<Readable>; atime: Date; mtimeMs: number };

/** `folder` contains the backups of a single task. */
export function createFileBackups(folder: string, sealing: Sealing) {
  const nameOf = (content: Content | null) => (isCopied(content) ? hash(content.mark) : "");
  const names = async () => new Set((await readdir(folder).catch(() => [])).map((name) => name.replace(SEALED, "")));

  async function find(content: Content | null): Promise<string | null> {
    if (!isCopied(content)) return null;
    const copy = join(folder, nameOf(content));
    return [copy, copy + SEALED].find((file) => existsSync(file)) ?? null;
  }

  async function read(content: Content | null): Promise<Copy | null> {
    const copy = await find(content);
    if (!copy) return null;
    const { atime, mtimeMs } = await stat(copy);
    const isSealed = copy.endsWith(SEALED);
    const open = async () => (isSealed ? Readable.from([sealing.unseal(await readFile(copy))]) : piecesOf(copy));
    return { open, atime, mtimeMs };
  }

  /** Creates a backup of a file, unless there is one. Returns false if the file is too large or can't be copied. */
  async function keep(content: Content, file: string): Promise<boolean> {
    const copy = join(folder, nameOf(content));
    if (await find(content)) return true;
    try {
      const { atime, mtimeMs, size } = await stat(file);
      if (size > MAX_COPIED_BYTES) return false;
      const isSecret = await mayBeSecret(file, size);
      if (isSecret && size > MAX_SEALED_BYTES) return false;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      if (isSecret) await writeFile(copy + UNFINISHED, await sealing.seal(await readFile(file)), { mode: 0o600 });
      else await copyFile(file, copy + UNFINISHED, constants.COPYFILE_FICLONE);
      // The backup gets the file's own time, which tells later which version it contains.
      await utimes(copy + UNFINISHED, atime, mtimeMs / 1_000);
      await renameWhenFree(copy + UNFINISHED, isSecret ? copy + SEALED : copy);
      return true;
    } catch (error) {
      console.warn("[velmo] could not back up a file that may be replaced:", (error as Error).message);
      await rm(copy + UNFINISHED, { force: true }).catch(() => {});
      return false;
    }
  }

  /**
   * Returns the SHA-256 hash of a file's content. The hash is stored, so it is available after the file and its backup are gone. Null for
   * possible secrets.
   */
  async function sumOf(content: Mark, file?: string): Promise<string | null> {
    const noted = join(folder, nameOf(content) + SUM);
    const known = await readFile(noted, "utf8").catch(() => null);
    if (known) return known;
    const source = (await find(content)) ?? file;
    if (!source || source.endsWith(SEALED) || (await mayBeSecret(source, sizeIn(content)).catch(() => true))) return null;
    const sum = createHash("sha256");
    await pipeline(piecesOf(source), sum);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeFile(noted, sum.digest("hex"));
    return readFile(noted, "utf8");
  }

  /**
   * Returns which of the `known` contents equals `found`, or `found` if none does. Git restores an image as a new file on disk, so it is
   * identified by its hash.
   */
  async function recognise(found: Content | null, known: readonly (Content | null)[], file?: string): Promise<Content | null> {
    if (!isCopied(found)) return found;
    const alike = known.filter(isCopied).filter((content) => sizeIn(content) === sizeIn(found));
    if (alike.length === 0 || alike.some((content) => isSameOrCopy(content, found))) return found;
    const sum = await sumOf(found, file).catch(() => null);
    for (const content of alike) if (sum !== null && (await sumOf(content).catch(() => null)) === sum) return content;
    return found;
  }

  return {
    read,
    keep,
    recognise,

    /**
     * Returns the text of a file that is too large for the snapshots. `file` is a path that has this content now. Null for secrets, for other
     * kinds of files, and if the content isn't stored.
     */
    async textOf(content: Mark, file?: string): Promise<string | null> {
      const source = (await find(content)) ?? file;
      if (!source || source.endsWith(SEALED) || sizeIn(content) > MAX_COMPARED_BYTES) return null;
      const bytes = await readFile(source).catch(() => null);
      return bytes && isText(bytes) && !looksSecret(source, bytes.toString("latin1")) ? bytes.toString("utf8") : null;
    },

    /** Called after a backup was restored: links the backup to the new file, too. Returns the content of that file. */
    async follow(content: Content, dir: string, path: string): Promise<Content | null> {
      const [copy, [there]] = await Promise.all([find(content), contentsAt(dir, [path])]);
      const kind = copy?.endsWith(SEALED) ? SEALED : "";
      if (copy && isCopied(there!.content)) await link(copy, join(folder, nameOf(there!.content) + kind)).catch(() => {});
      return there!.content;
    },

    /** Returns the current state of the paths of these changes. */
    async statesOf(
      dir: string,
      changes: readonly (readonly [path: string, Pick<Change, "before" | "after" | "others">])[],
    ): Promise<State[]> {
      const states = await contentsAt(
        dir,
        changes.map(([path]) => path),
      );
      for (const [at, [path, change]] of changes.entries()) {
        const state = states[at]!;
        state.content = await recognise(state.content, knownContents(change), join(dir, path));
      }
      return states;
    },

    /** Stores the hashes of images that a task left, while the files exist. */
    async note(dir: string, changes: ChangesByPath) {
      const pictures = [...changes].filter(([, { after }]) => isCopied(after));
      const found = await contentsAt(
        dir,
        pictures.map(([path]) => path),
      );
      let room = MAX_COPIED_BYTES;
      for (const [at, [path, { after }]] of pictures.entries()) {
        if (!isCopied(after) || !sameContent(found[at]!.content, after) || sizeIn(after) > room) continue;
        room -= sizeIn(after);
        await sumOf(after, join(dir, path)).catch(() => null);
      }
    },

    /**
     * Creates backups. Returns the paths of files without one, because of the size limits or an error. Files that the call names have
     * priority, then small files.
     */
    async keepAll(files: readonly Endangered[]): Promise<string[]> {
      if (files.length === 0) return [];
      const present = await names();
      const size = ({ content }: Endangered) => sizeIn(content);
      const ordered = [...files].sort((a, b) => Number(b.isNamed) - Number(a.isNamed) || size(a) - size(b));
      let free = await usableBytes(folder);
      let room = MAX_COPIED_BYTES;
      const lost = new Set<Endangered>();
      const wanted: Endangered[] = [];
      for (const file of ordered) {
        const isThere = present.has(nameOf(file.content));
        if (!isThere && (size(file) > room || size(file) > free)) {
          lost.add(file);
          continue;
        }
        room -= size(file);
        if (isThere) continue;
        free -= size(file);
        wanted.push(file);
        // A file with two names needs only one backup.
        present.add(nameOf(file.content));
      }
      for (let at = 0; at < wanted.length; at += COPIES_AT_ONCE) {
        const batch = wanted.slice(at, at + COPIES_AT_ONCE);
        const kept = await Promise.all(batch.map(({ content, file }) => keep(content, file)));
        for (const [index, file] of batch.entries()) if (!kept[index]) lost.add(file);
      }
      return ordered.filter((file) => lost.has(file)).map(({ path }) => path);
    },

    /** Returns a function that tells whether a content has a backup. */
    async all(): Promise<HasCopy> {
      const present = await names();
      return (content) => present.has(nameOf(content));
    },

    removeAll: () => rm(folder, { recursive: true, force: true }),

    /** Deletes backups that no change needs any more. */
    async tidy(changes: TaskChanges) {
      const present = await readdir(folder).catch(() => []);
      if (present.length === 0) return;
      const needed = new Set(contentsOf(changes).filter(isCopied).map(nameOf));
      const left = present.filter((name) => !needed.has(name.split(".")[0]!));
      // In parallel: there may be thousands, and the list of changes waits for this.
      await Promise.all(left.map((name) => rm(join(folder, name), { force: true })));
    },
  };
}

export type FileBackups = ReturnType<typeof createFileBackups>;
export type HasCopy = (content: Content | null) => boolean;

/** Returns the disk space in bytes that new backups may use. */
async function usableBytes(folder: string): Promise<number> {
  const free = await freeBytesAt(dirname(dirname(folder)));
  return Math.max(free - LOW_DISK_BYTES, free * LOW_DISK_SHARE);
}

async function mayBeSecret(file: string, size: number): Promise<boolean> {
  if (looksSecret(file)) return true;
  const handle = await open(file);
  const startOf = async (length: number) => {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(Math.min(length, size)), { position: 0 });
    return buffer.subarray(0, bytesRead);
  };
  try {
    if ((await startOf(NUL_CHECK_BYTES)).includes(0)) return false;
    return looksSecret("", (await startOf(SEARCHED_BYTES)).toString("latin1")) !== null;
  } finally {
    await handle.close();
  }
}
