/** What a folder's path says. */
import { basename, isAbsolute, join, resolve, sep } from "node:path";

/** A folder's identity: two paths are one folder exactly when their keys are equal. */
export function folderKey(dir: unknown): string {
  const path = resolve(typeof dir === "string" ? dir : "");
  return process.platform === "win32" ? path.toLowerCase() : path;
}

export const sameFolder = (a: string, b: string) => folderKey(a) === folderKey(b);

/** Whether they have files in common: they are one, or one lies in the other. */
export function foldersOverlap(a: string, b: string): boolean {
  const [one, other] = [a, b].map((dir) => join(folderKey(dir), sep)) as [string, string];
  return one.startsWith(other) || other.startsWith(one);
}

/** Whether a path can be taken as it stands. One that can't is refused, never resolved into another folder. */
export function isPlainAbsoluteFolder(dir: unknown): dir is string {
  return typeof dir === "string" && !dir.includes("\0") && isAbsolute(dir) && !dir.split(/[\\/]/).includes("..");
}

/**
 * What the coding engine would read as other characters in a path, such as "%20", and so work in another folder; null when it
 * takes the path as it stands.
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
