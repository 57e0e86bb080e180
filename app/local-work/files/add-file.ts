import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { lstat, stat, utimes } from "node:fs/promises";
import { parse } from "node:path";
import { Readable } from "node:stream";
import type { Result } from "../../bridge/records.ts";
import { replaceFile, writeFileAtomic } from "../../common/atomic-write.ts";
import { decodeText } from "../../common/decode-text.ts";
import { containsPrivateKey } from "../../common/private-keys.ts";
import { badFileName } from "./file-operations.ts";
import { type ExactPath, failure, makeFoldersFor, refuse, resolveItem } from "./resolve-path.ts";

/** Folder for files that come with a message to a running task. Websites and commits leave it out. */
const ATTACHED = [".velmo", "attached"];
/** The usual mode of project files, because a web server must be able to read copies of them. */
const MODE = 0o644;
/** Number of bytes that are searched for a private key. */
const KEY_FILE_BYTES = 1024 * 1024;
/** Maximum length of a file name in bytes. Leaves space for a number and for the suffix of the temporary file. */
const MAX_NAME_BYTES = 230;

export type Source = { path: string } | { bytes: Buffer };

const contentOf = (source: Source, signal?: AbortSignal): Readable =>
  "path" in source ? createReadStream(source.path, { highWaterMark: KEY_FILE_BYTES, signal }) : Readable.from([source.bytes]);

async function digestOf(source: Source): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of contentOf(source)) hash.update(chunk);
  return hash.digest("hex");
}

async function isSameFile(path: string, source: Source): Promise<boolean> {
  const there = await lstat(path);
  const size = "path" in source ? (await stat(source.path)).size : source.bytes.length;
  return there.isFile() && there.size === size && (await digestOf({ path })) === (await digestOf(source));
}

async function holdsPrivateKey(source: Source): Promise<boolean> {
  let start = Buffer.of();
  // The content is read in chunks of this size.
  for await (const chunk of contentOf(source)) {
    start = chunk.subarray(0, KEY_FILE_BYTES);
    break;
  }
  return containsPrivateKey(decodeText(start, true)?.text ?? start.toString("latin1"));
}

/** Returns the name without characters that some operating system doesn't allow. The project may be used on any of them. */
function allowedName(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  const plain = name.replace(/[<>:"/\\|?*\x00-\x1f]/g, "_").replace(/^\s+|[\s.]+$/g, "");
  const { name: stem, ext } = parse(plain);
  const letters = [...stem];
  while (letters.length > 1 && Buffer.byteLength(letters.join("") + ext) > MAX_NAME_BYTES) letters.pop();
  const fitting = letters.join("") + ext;
  return badFileName(fitting) === null ? fitting : `_${fitting}`;
}

/** Creates the folder for attached files. Replaces a link in place of its `.gitignore`, which may lead out of the project. */
async function makeAttachedFolder(dir: string): Promise<void> {
  const list = [...ATTACHED, ".gitignore"];
  await makeFoldersFor(dir, list);
  const at = await resolveItem(dir, list);
  if (!at.ok || (at.exists && (await lstat(at.abs)).isFile())) return;
  writeFileAtomic(at.abs, "*\n", { mode: MODE });
}

type Options = {
  /** The file belongs to a message to a running task. */
  isAttached?: boolean;
  /** Stops the copy. */
  signal?: AbortSignal;
  /** Runs `write`, which creates the file at `path`. Not called if an identical file is there. */
  create?: (path: ExactPath, write: () => Promise<void>) => Promise<void>;
  /** Receives the folders that were created for the file. */
  onFolders?: (folders: readonly ExactPath[]) => void;
};

/**
 * Copies a file of the person into a folder, with its modification time, and returns its path there. `name` may contain folders. Adds a
 * number to the name if another file has it.
 */
export async function addFile(
  dir: string,
  name: unknown,
  source: Source,
  { isAttached = false, signal, create = (_path, write) => write(), onFolders }: Options = {},
): Promise<Result<{ path: string }>> {
  if (typeof name !== "string" || !name) return refuse("Give it a name.");
  const inside = name.split("/").map(allowedName);
  const folders = [...(isAttached ? ATTACHED : []), ...inside.slice(0, -1)];
  const { name: stem, ext } = parse(inside.at(-1)!);
  try {
    const from = "path" in source ? await stat(source.path) : null;
    if (from && !from.isFile()) return refuse("That is not a file.");
    if (await holdsPrivateKey(source)) return refuse(`${name} holds a private key, so it was not attached.`);
    if (isAttached) await makeAttachedFolder(dir);
    signal?.throwIfAborted();
    const made = await makeFoldersFor(dir, [...folders, stem]);
    onFolders?.(made);
    for (let count = 1; ; count++) {
      const path = [...folders, count === 1 ? `${stem}${ext}` : `${stem} ${count}${ext}`];
      const at = await resolveItem(dir, path);
      if (!at.ok) return at;
      if (!at.exists) {
        const keepTime = async (copy: string) => {
          if (from) await utimes(copy, from.atime, from.mtime);
        };
        await create(path, () =>
          replaceFile(at.abs, contentOf(source, signal), { mode: MODE, overwrite: false, beforeMove: keepTime }),
        );
      } else if (!(await isSameFile(at.abs, source))) continue;
      return { ok: true, path: path.join("/") };
    }
  } catch (error) {
    return refuse(failure(`${name} could not be copied`, error));
  }
}
