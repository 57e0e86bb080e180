import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { link, open, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { renameWhenFree, retryBusy } from "./retry-busy.ts";

const temporaryFor = (file: string) => `${file}.${process.pid}.tmp`;

/**
 * Writes a small file whole: a reader sees the old content or the new, never half. Readable by this user alone unless `mode`
 * says otherwise. When it returns, the content is in place; when it throws, the old file is as it was.
 */
export function writeFileAtomic(
  file: string,
  data: string | Uint8Array,
  { mode = 0o600, retries }: { mode?: number; retries?: number } = {},
) {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = temporaryFor(file);
  try {
    // What a crashed run left behind would keep its own permissions.
    rmSync(temporary, { force: true });
    writeFileSync(temporary, data, { mode, flag: "wx", flush: true });
    retryBusy(() => renameSync(temporary, file), retries);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // The first error says more.
    }
    throw error;
  }
}

type Replacement = {
  mode?: number;
  temporary?: string;
  /** Runs when the new content is whole on disk, just before it takes its place. Throwing leaves the old file as it was. */
  beforeMove?: (temporary: string) => Promise<void>;
  /** False: fail with EEXIST instead of replacing something. */
  overwrite?: boolean;
};

/** `writeFileAtomic` for large content, which may come in pieces: nothing in it holds the event loop. The folder must exist. */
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

/** False where the disk knows no hard links, the only move that never replaces anything. */
async function linkNew(from: string, to: string): Promise<boolean> {
  try {
    await link(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") throw error;
    return false;
  }
}
