import { statSync } from "node:fs";

/** When a file was changed, in milliseconds since 1970; 0 for one that isn't there. */
export function modifiedAt(path: string): number {
  try {
    return statSync(path).mtimeMs;
  } catch {
    return 0;
  }
}
