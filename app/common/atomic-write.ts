import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { link, open, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { renameWhenFree, retryBusy } from "./retry-busy.ts";

const temporaryFor = (file: string) => `${file}.${process.pid}.tmp`;

/**
 * Writes a small file atomically: readers see either the old or the new content. Only this user can read the file, unless `mode` says
 * otherwise. If it throws, the old file is unchanged.
 */
export function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  { mode = 0o600, retries }: { mode?: number; retries?: number } = {},
) {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = temporaryFor(file);
  try {
    // A temporary file left by a crash may have other permissions.
    rmSync(temporary, { force: true });
    writeFileSync(temporary, data, { mode, flag: "wx", flush: true });
    retryBusy(() => renameSync(temporary, file), retries);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // Report the first error: it contains the cause.
    }
    throw error;
  }
}

type Replacement = {
  mode?: number;
  temporary?: string;
  /** Called when the new content is on disk, before the rename. If it throws, the old file is unchanged. */
  beforeMove?: (temporary: string) => Promise<void>;
  /** If false, fails with EEXIST instead of replacing an existing file. */
  overwrite?: boolean;
};

/** Asynchronous version of `writeFileAtomic` for large content, which may be streamed. The folder must exist. */
export async function replaceFile(
  file: string,
  data: Uint8Array | Iterable<string> | AsyncIterable<Uint8Array>,
  { mode = 0o600, temporary = temporaryFor(file), beforeMove, overwrite = true }: Replacement = {},
) {
  const handle = await open(temporary, "wx", mode);
  try {
    try {
      await handle.writeFile(data);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await beforeMove?.(temporary);
    if (!overwrite && (await linkNew(temporary, file))) return await rm(temporary, { force: true });
    await renameWhenFree(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** Creates a hard link, which never overwrites a file. Returns false if the file system doesn't support hard links. */
async function linkNew(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    return false;
  }
}
