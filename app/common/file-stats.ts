import { closeSync, openSync, readdirSync, readSync, realpathSync, statSync } from "node:fs";

/** Returns the stats of a path (following symbolic links), or null if it doesn't exist. */
export function statOrNull(path: string) {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}
export const isFolder = (path: string): boolean => statOrNull(path)?.isDirectory() ?? false;
export const isFile = (path: string): boolean => statOrNull(path)?.isFile() ?? false;
/** Modification time as a Unix timestamp in ms. 0 if the path doesn't exist. */
export const modifiedAt = (path: string): number => statOrNull(path)?.mtimeMs ?? 0;

/** Resolves symbolic links. Returns the path unchanged if it doesn't exist. */
export function realFolder(dir: string): string {
  try {
    return realpathSync(dir);
  } catch {
    return dir;
  }
}

/** Lists the names in a folder. Empty if it can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Reads up to `length` bytes from the start of a file. Returns null if it can't be read. */
export function readStart(file: string, length: number): Buffer | null {
  try {
    const handle = openSync(file, "r");
    try {
      const start = Buffer.alloc(length);
      return start.subarray(0, readSync(handle, start, 0, length, 0));
    } finally {
      closeSync(handle);
    }
  } catch {
    return null;
  }
}
