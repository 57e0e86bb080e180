import { setTimeout as sleep } from "node:timers/promises";
import { originalFs } from "./original-fs.ts";

const RETRIES = 6;

/**
 * Returns the delay before the next attempt in ms, or null to give up. Antivirus scanners and indexers lock files briefly, mostly on
 * Windows.
 */
function retryDelay(error: unknown, retry: number, retries = RETRIES): number | null {
  const code = (error as NodeJS.ErrnoException).code ?? "";
  return retry <= retries && ["EPERM", "EACCES", "EBUSY"].includes(code) ? 25 * retry : null;
}

/** Runs a synchronous file operation and retries it while the file is locked. Blocks the event loop. */
export function retryBusy<Result>(operation: () => Result, retries = RETRIES): Result {
  for (let retry = 1; ; retry++) {
    try {
      return operation();
    } catch (error) {
      const wait = retryDelay(error, retry, retries);
      if (wait === null) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait);
    }
  }
}

/** Number of retries for folders: an antivirus scan of many new programs takes seconds. */
export const FOLDER_RETRIES = 20;

/** Renames a file or folder, and retries while it or its content is locked. */
export async function renameWhenFree(from: string, to: string, retries = RETRIES): Promise<void> {
  for (let retry = 1; ; retry++) {
    try {
      return await originalFs.promises.rename(from, to);
    } catch (error) {
      const wait = retryDelay(error, retry, retries);
      if (wait === null) throw error;
      await sleep(wait);
    }
  }
}
