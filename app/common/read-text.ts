import { readFileSync, statSync } from "node:fs";

/** Larger files would block the event loop. */
const MAX_BYTES = 2 * 1024 * 1024;

/** Returns the text of a small file. Empty if it's missing, unreadable or larger than `MAX_BYTES`. */
export function readText(path: string): string {
  try {
    const about = statSync(path);
    // Reading a named pipe or a device could block forever.
    return about.isFile() && about.size <= MAX_BYTES ? readFileSync(path, "utf8") : "";
  } catch {
    return "";
  }
}
