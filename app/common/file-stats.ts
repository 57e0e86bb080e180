import { readdirSync, realpathSync, statSync } from "node:fs";

/** What a path leads to, links followed; null where nothing can be found. */
export function statOrNull(path: string) {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}
export const isFolder = (path: string): boolean => statOrNull(path)?.isDirectory() ?? false;
export const isFile = (path: string): boolean => statOrNull(path)?.isFile() ?? false;
/** When it was changed, in milliseconds since 1970; 0 where nothing is. */
export const modifiedAt = (path: string): number => statOrNull(path)?.mtimeMs ?? 0;

/** Where a folder really lies, with no link on the way; as it is named where nothing is. */
export function realFolder(dir: string): string {
  try {
    return realpathSync(dir);
  } catch {
    return dir;
  }
}

/** The names in a folder; none where it can't be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
