import { statfs } from "node:fs/promises";

/** Whether something failed for want of room, also by the words of a program that wrote it. */
export function isDiskFull(error: unknown): boolean {
  const { code, message } = error as NodeJS.ErrnoException;
  return (
    code === "ENOSPC" || code === "EDQUOT" || /no space left|disk quota|disk is full|SQLITE_FULL|wrote only \d+ of/i.test(message)
  );
}

/** A failure in words for people. */
export const errorText = (error: unknown): string =>
  isDiskFull(error) ? "The disk is full. Free some space, then try again." : (error as Error).message;

/** How much room a folder's disk has left. Where the system doesn't say, the work itself may find out. */
export const freeBytesAt = (folder: string): Promise<number> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize,
    () => Number.POSITIVE_INFINITY,
  );
