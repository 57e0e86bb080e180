import { setTimeout as sleep } from "node:timers/promises";
import { originalFs } from "./original-fs.ts";

const RETRIES = 6;

/** How long to wait before trying a refused file operation again, or null to give up: a virus scan or an indexer holds a file only briefly. */
function patience(error: unknown, retry: number, retries = RETRIES): number | null {
  const code = (error as NodeJS.ErrnoException).code ?? "";
  return retry <= retries && ["EPERM", "EACCES", "EBUSY"].includes(code) ? 25 * retry : null;
}

/** Does a small file operation at once, again while the file is busy, and holds the event loop meanwhile. */
export function retryBusy<Result>(operation: () => Result, retries = RETRIES): Result {
  for (let retry = 1; ; retry++) {
    try {
      return operation();
    } catch (error) {
      const wait = patience(error, retry, retries);
      if (wait === null) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait);
    }
  }
}

/** A virus scan takes seconds for a folder of new programs. */
export const FOLDER_RETRIES = 20;

/** Gives a file or folder another name, as soon as nobody holds it or anything in it. */
export async function renameWhenFree(from: string, to: string, retries = RETRIES): Promise<void> {
  for (let retry = 1; ; retry++) {
    try {
      return await originalFs.promises.rename(from, to);
    } catch (error) {
      const wait = patience(error, retry, retries);
      if (wait === null) throw error;
      await sleep(wait);
    }
  }
}
