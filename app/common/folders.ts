/** Compares and validates folder paths. */
import { basename, isAbsolute, join, resolve, sep } from "node:path";

/** Returns a key that is equal for different spellings of the same path. */
export function folderKey(dir: unknown): string {
  const path = resolve(typeof dir === "string" ? dir : "");
  return process.platform === "win32" ? path.toLowerCase() : path;
}

export const sameFolder = (a: string, b: string) => folderKey(a) === folderKey(b);

/** Whether the folders are the same or one contains the other. */
export function foldersOverlap(a: string, b: string): boolean {
  const [one, other] = [a, b].map((dir) => join(folderKey(dir), sep)) as [string, string];
  return one.startsWith(other) || other.startsWith(one);
}

/** Whether the path is absolute and contains no "..". Other paths are rejected instead of being resolved to another folder. */
export function isPlainAbsoluteFolder(dir: unknown): dir is string {
  return typeof dir === "string" && !dir.includes("\0") && isAbsolute(dir) && !dir.split(/[\\/]/).includes("..");
}

/**
 * Returns the part of a path that the coding engine would decode, such as "%20". It would then work in another folder. Null if the path is
 * safe.
 */
export function misreadPart(dir: string): string | null {
  try {
    if (decodeURIComponent(dir) === dir) return null;
  } catch {
    return null;
  }
  return /(?:%[\da-f]{2})+/i.exec(dir)?.[0] ?? null;
}

export const folderName = (dir: string) => basename(dir) || dir;
