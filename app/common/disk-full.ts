import { statfs } from "node:fs/promises";

/** Whether an error was caused by a full disk or quota. Also checks the messages of external programs. */
export function isDiskFull(error: unknown): boolean {
  const { code, message } = error as NodeJS.ErrnoException;
  return (
    code === "ENOSPC" || code === "EDQUOT" || /no space left|disk quota|disk is full|SQLITE_FULL|wrote only \d+ of/i.test(message)
  );
}

/** Returns the error message for the person. */
export const errorText = (error: unknown): string =>
  isDiskFull(error) ? "The disk is full. Free some space, then try again." : (error as Error).message;

/** Free disk space in bytes below which the disk counts as nearly full. Backups of large files leave this much free. */
export const LOW_DISK_BYTES = 1024 * 1024 * 1024;
/** Returns the free disk space in bytes. Infinity if the system doesn't report it: then the operation itself may fail. */
export const freeBytesAt = (folder: string): Promise<number> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => Number.POSITIVE_INFINITY,
  );
