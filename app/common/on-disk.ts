import { statSync } from "node:fs";

function kindOf(path: string) {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}
/** Whether a path leads to a folder, links followed; false also for one that can't be looked at. */
export const isFolder = (path: string): boolean => kindOf(path)?.isDirectory() ?? false;
export const isFile = (path: string): boolean => kindOf(path)?.isFile() ?? false;
