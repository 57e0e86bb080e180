/** What a folder's path says. */
import { basename, isAbsolute, resolve } from "node:path";

/** A folder's identity: two paths are one folder exactly when their keys are equal. */
export function folderKey(dir: unknown): string {
  const path = resolve(typeof dir === "string" ? dir : "");
  return process.platform === "win32" ? path.toLowerCase() : path;
}

export const sameFolder = (a: string, b: string) => folderKey(a) === folderKey(b);

/** Whether a path can be taken as it stands. One that can't is refused, never resolved into another folder. */
export function isPlainAbsoluteFolder(dir: unknown): dir is string {
  return typeof dir === "string" && !dir.includes("\0") && isAbsolute(dir) && !dir.split(/[\\/]/).includes("..");
}

export const folderName = (dir: string) => basename(dir) || dir;
